// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "conversation/cmd_chat_invite.h"
#include "discussion_pages/cmd_group_lib.h"
#include "federation/link_groups.h"
#include "federation/master.h"
#include "federation/slave.h"
#include "mail_news/nntp_article.h"
#include "mail_news/pull_queue.h"
#include "outbox/email.h"
#include "outbox/mime_writer.h"
#include "outbox/smtp_words.h"
