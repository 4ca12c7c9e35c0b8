// cmd_admin_users.h: the administrator's list of users and his page for one account. Both are the pages of
// src/account in their administrator's form.
#pragma once

struct chan;

// Shows that account, after saving or deleting it if the field "cmd" says r_setuser or r_delete_user.
void cmd_admin_user_modify_do(chan& c, int uid);
