// guest.h: the accounts that visitors use without having one: guest1, guest2 and so on, each wiped and made anew from
// the template account "guest" when it is handed out. Only an account flagged as a guest's is ever one of these;
// somebody who took such a name while guests were off keeps it.
#pragma once

#include <ctime>
#include <string_view>

#include "users/user_login.h"

int user_guest_num(std::string_view name);  // 12 for "Guest12", 0 for "guest", -1 for other names
bool user_is_guest(std::string_view name);  // a numbered one, or the word for guest in any of our languages
bool user_guest_choose_test();              // one is free now, or would be for whoever sends this request
// The template, made when it is first needed; null while there are no users, and where somebody else has its name.
const Uinf* user_guest_template();
// Whether who has this account now surely had it then, too. Only a guest's goes from one to the next, so whatever gives
// somebody a right or a message because of who he was asks here. After a start, all guests count as new.
bool user_had_account(int hid, int uid, time_t then);

// Without a password a free account, perhaps in the place of another guest, or the one that the name numbers. With the
// setting guest_admin_password, from an administrator's address, the template or the numbered one.
login_result user_guest_login(std::string_view name, std::string_view password, chan& c);
