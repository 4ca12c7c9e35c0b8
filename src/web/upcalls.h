// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "admin/cmd_manager.h"
#include "pending/account.h"
#include "pending/admin.h"
#include "pending/client.h"
#include "pending/discussion_pages.h"
#include "pending/discussions.h"
#include "pending/federation.h"
#include "pending/messages.h"
#include "pending/users.h"
#include "pending/web.h"
#include "users/online.h"
#include "users/pref_table.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
