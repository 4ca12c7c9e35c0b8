// cmd_user.h: a user's account as pages: signing up, changing and deleting it, and what others see of it.
#pragma once

#include <string>
#include <string_view>

#include "users/user_check.h"

struct chan;

// ---- Signing up

bool cmd_root_can_create_accounts();          // accounts are made here at all
bool cmd_users_can_create_accounts();         // the settings allow it to visitors
user_result cmd_can_create_account(chan& c);  // and also to this visitor
bool cmd_can_fetch_password();                // a forgotten password can be mailed

// ---- The account page. The caller has made sure that the current user may see that account.

// With is_admin it has the fields that only administrators change.
void cmd_user_setup(const Uinf& user, bool is_new, bool is_admin);
bool cmd_must_setup(const Uinf& user);  // his account came from outside, and he has yet to fill in his details
// Saves the form into the account that its field "uid" names. False when it has answered with a failure.
bool admin_setuser();
user_result account_delete(const Uinf& user);  // unless the current user may not, or it is the first account

// ---- A user as others see him

// The address of his page; "" for the user id 0. For the desktop client "hid:uid:display".
std::string cmd_user_ref(int hid, int uid, std::string_view display);
std::string cmd_user_html_ref(int hid, int uid, std::string_view display);  // a whole <a> element
void cmd_user_list(chan& c);  // the page of the user whom the fields "hid" and "uid" name

// Sets the variable to as much of his record's line as the current user may see.
void cmd_tpl_set_user_details3(std::string_view variable, const Uinf& user, int client_version, int time_adjust = 0);
std::string cmd_user_post_rating_info(const Uinf& user);  // "" while too few of his articles are rated
std::string cmd_pgroup_text(const Uinf& user);            // the name of his permission group
// The seconds since he was last connected, whatever presence he showed: at least 1; 0 for never, -1 for nobody.
int cmd_online_ago_real(maybe_user user);
