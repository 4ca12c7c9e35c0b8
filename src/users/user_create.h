// user_create.h: new accounts of this server, and the friends that everybody starts with.
//
//     if (Uinf* user = user_create3(name, password, false, false)) {
//         ... save a copy with what else is known of him ...
//         user_create_finish(*user);
//     }
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "users/user_check.h"
#include "web/turns.h"

int user_next_uid();  // spent for good, also across a crash; 0 when the disk refuses

// Saves a new user, with the e-mail address and display name that the settings make of his name, and gives the
// table's record. Null when the name is taken or the disk refuses; all other rules for names are the caller's.
// One who is `invited` gets the group for such users, and keeps his password here wherever the others' are checked.
Uinf* user_create3(std::string_view name, std::string_view password, bool guest, bool invited);
Uinf* user_create2(std::string_view name, bool guest);  // his password is held elsewhere, or he has none
Uinf* user_create(std::string_view name);

// The full name begins as the display name. Where the site has no such field it stays empty: he could not change it.
void user_begin_full_name(Uinf& user);
// After a change: the full name goes with the display name until another is given, or his articles keep his old one.
// One that was given stays, though it may read the same.
void user_keep_full_name(Uinf& user, const Uinf& before, bool is_given);

// Gives him his first friends, the site's preferences, and the broadcasts and subscriptions for newcomers.
void user_create_finish(const Uinf& user);

// ---- The users of the setting friends_of_all_users

void user_add_to_all_friends_init();  // after every load of the settings
// Puts them on the lists of the first 10,000 users, and counts those.
turn_work user_friends_of_all_do(const std::shared_ptr<int>& visited);
std::string user_friends_of_all_list();  // their display names

bool user_can_add_all_friends();  // the site is small enough for everybody to be everybody's friend
bool user_add_all_friends();      // and its default is that he is

// ---- Adding a friend to the list of one of our users, who is told if he is logged in

bool user_add_friend(int hid, int uid, int friend_hid, int friend_uid, std::string_view display,
                     std::string_view full_name);
bool user_add_friend_do_one(const Uinf& user, const Uinf& new_friend);
void user_add_friend_xmsg(int hid, int uid, int friend_hid, int friend_uid, std::string_view display,
                          std::string_view full_name);  // only tells his desktop client

// ---- Single facts about a user. "", false and 0 when there is none.

const std::string& user_value(int hid, int uid, user_text field);  // these three also know the deleted
std::string user_email(int hid, int uid);
const std::string& user_display(int hid, int uid);
user_result user_exists(std::string_view name);
bool user_can_broadcast(int uid);
int user_get_lang_num(std::string_view name);
