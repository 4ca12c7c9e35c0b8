// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "client/cmd_client.h"
#include "conversation/cmd_chat_push.h"
#include "conversation/cmd_ugroup_list.h"
#include "federation/link_groups.h"
#include "mail_news/pull.h"
#include "shell/main_frame.h"
