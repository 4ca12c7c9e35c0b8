// signup.h: making an account from a form, for a visitor, an administrator or somebody who invites.
#pragma once

#include <functional>
#include <string_view>

#include "users/user_check.h"

struct chan;

// A record with the defaults and the typed name, to check before a user id is spent on it.
Uinf signup_trial(std::string_view typed_name);
user_result signup_name_free(const Uinf& trial);

// Goes on once it is known whether the external authentication programs have a user of that name, whom a new account
// would overwrite or lock out. The request may be parked for that; without such programs it goes on at once.
void signup_ask_outside(chan& c, std::string_view name, const std::function<void(const user_result& is_free)>& go_on);

void signup_undo(const Uinf& user);  // for an account that was made, but could not be completed
