// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "discussions/group_find.h"
#include "federation/master.h"
#include "federation/slave.h"
#include "mail_news/smtp_server.h"
#include "shell/kalto_notice.h"
#include "users/loggedin.h"
#include "users/popauth.h"
#include "users/uinfo.h"
#include "web/cmd.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
