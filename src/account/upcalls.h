// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "admin/cmd_admin_users.h"
#include "client/cmd_client.h"
#include "client/winclient.h"
#include "conversation/cmd_talk_start.h"
#include "conversation/cmd_ugroup.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_members.h"
#include "discussion_pages/cmd_group_sub.h"
#include "discussions/group_index.h"
#include "mail_news/check_email.h"
#include "messages/cmd_msg.h"
#include "messages/sendmsg.h"
#include "messages/umsg_summary.h"
#include "outbox/email.h"
#include "shell/main_frame.h"
#include "shell/site_vars.h"
