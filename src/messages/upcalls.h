// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "admin/admin_rights.h"
#include "mail_news/email.h"
#include "mail_news/mime_writer.h"
#include "mail_news/smtp_words.h"
#include "pending/conversation.h"
#include "pending/discussion_pages.h"
#include "pending/federation.h"
