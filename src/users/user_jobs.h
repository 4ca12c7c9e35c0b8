// user_jobs.h: work on all users at once: deleting unused accounts, and following a change of our host id.
#pragma once

#include <functional>

// As the settings delete_accounts_not_used and delete_accounts_never_used say; never administrators, guests and users
// who are logged in. After more than seven days down, or a jump of the clock that long, accounts only look unused: the
// job then rests until the next start, unless the setting delete_accounts_force is on.
void users_delete_aged_init();  // at the start, while vars.last_time is still that of the last run
void users_delete_aged_begin();
bool users_delete_aged_continue();  // one step; false when there was none to do
bool user_del_aged_testing();       // a switch for tests that lifts the least ages; off in a release

// At the start, before the table is loaded. It may be run again after it has failed or was interrupted. change_stores
// does the same in what other folders keep of each user; it is false on failure.
[[nodiscard]] bool user_change_hid(int old_hid, int new_hid, const std::function<bool(int uid)>& change_stores);
