// check_email.h: looks into the mailboxes (mailbox_account.h) of the users who are not offline, each at its own
// interval, and tells them of new mail by instant message. Owns the times at which the checks are due.
#pragma once

#include <string>

void check_email_do();  // every second: begins the checks that are due, as far as there are connections for them
void check_email_free_all();

void check_email_state_change(int uid, int old_state, int new_state);
void check_email_prefs_updated(int uid, int state);  // his accounts may have changed; `state` is his presence
// At every login: gives a user who never had an account his first.
void check_email_apply_default(int uid, const std::string& name, const std::string& password, const std::string& email);
