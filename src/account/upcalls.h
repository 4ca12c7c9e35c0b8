// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "messages/umsg_summary.h"
#include "pending/client.h"
#include "pending/conversation.h"
#include "pending/discussion_pages.h"
#include "pending/discussions.h"
#include "pending/mail_news.h"
