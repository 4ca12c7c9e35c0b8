// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "account/cmd_friends.h"
#include "admin/admin_rights.h"
#include "admin/delete_tree.h"
#include "mail_news/email.h"
#include "messages/cmd_msg.h"
#include "messages/sendmsg.h"
#include "messages/umsg_broadcast.h"
#include "messages/umsg_change.h"
#include "messages/umsg_deliver.h"
#include "messages/umsg_summary.h"
#include "pending/conversation.h"
#include "pending/discussions.h"
#include "pending/federation.h"
#include "pending/mail_news.h"
