// user_registration.h: a slave reports its users to the master, which answers searches for them. Each change is sent as
// it happens; what the master has not confirmed is sent again, in steps of a background job.
#pragma once

#include <optional>

#include "users/uinfo.h"

void user_register(const Uinf& u);  // sends one of our users to the master, if there is a link
void user_register_all_begin();     // all whose latest change the master has not confirmed
bool user_register_all_continue();  // one step; false when there was none to do
// Marks all our users as changed; with `start`, begins to send them. False when one could not be written.
bool users_register(bool start);
std::optional<int> users_register_some(int first_uid);  // one step of that; where to go on, 0 at the end
