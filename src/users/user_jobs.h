// user_jobs.h: work on all users at once: reporting them to the master server, deleting unused accounts, and following
// a change of our host id. A _continue does one step of a background job, and is false when there was none to do.
#pragma once

#include <optional>

#include "users/uinfo.h"

void user_register(const Uinf& u);  // sends one of our users to the master, if there is a link
void user_register_all_begin();     // all whose latest change the master has not confirmed
bool user_register_all_continue();
// Marks all our users as changed; with `start`, begins to send them. False when one could not be written.
bool users_register(bool start);
std::optional<int> users_register_some(int first_uid);  // one step of that; where to go on, 0 at the end

// As the settings delete_accounts_not_used and delete_accounts_never_used say; never administrators, guests and users
// who are logged in. After more than seven days down, or a jump of the clock that long, accounts only look unused: the
// job then rests until the next start, unless the setting delete_accounts_force is on.
void users_delete_aged_init();  // at the start, while vars.last_time is still that of the last run
void users_delete_aged_begin();
bool users_delete_aged_continue();
bool user_del_aged_testing();  // a switch for tests that lifts the least ages; off in a release

// At the start, before the table is loaded. It may be run again after it has failed or was interrupted.
[[nodiscard]] bool user_change_hid(int old_hid, int new_hid);
