// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "admin/unpile.h"
#include "pending/account.h"
#include "pending/admin.h"
#include "pending/client.h"
#include "pending/conversation.h"
#include "pending/discussion_pages.h"
#include "pending/discussions.h"
#include "pending/federation.h"
#include "pending/mail_news.h"
#include "pending/messages.h"
#include "pending/users.h"
#include "web/cmd.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
