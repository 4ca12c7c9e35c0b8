// outcome.h: how the commands about a user's own account begin and end.
#pragma once

#include "base/refusal.h"
#include "users/user_check.h"

// False, and answered, for a guest who has come for online support: he is not to learn who else has an account.
[[nodiscard]] bool people_check();
// The current user's record. Null, and answered, for such a guest, the console and a user of another server.
const Uinf* own_account();

user_result outcome_not_saved();  // the disk has refused
refusal outcome_unless_saved(bool saved);
user_result outcome_not_mailed();
user_result outcome_no_such_user();

// The desktop client gets the standard answer, and the result is false. For a browser the text becomes the variable
// "notice" or "message" of the page that the caller goes on to show.
bool outcome_needs_page(const user_result& outcome);
void outcome_answer(const user_result& outcome);  // the standard answer, for either
