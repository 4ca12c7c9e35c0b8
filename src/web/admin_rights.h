// admin_rights.h: the guard of everything that only an administrator may do.
#pragma once

#include <string>

struct chan;

// True for the console, a direct command, and an administrator at an address of the setting admin_from who means it: a
// browser has to send it from a form of ours, unless the command only shows something.
// When it says no, it has answered.
[[nodiscard]] bool cmd_root_check();
// Only the last of that, for what somebody does in his own name.
[[nodiscard]] bool own_form_check();
[[nodiscard]] bool any_form_check();     // the form may stand on another site's page
bool is_from_own_form();                 // as own_form_check, but leaves the answer to the caller
void cmd_refuse_admin_address(chan& c);  // answers that, and how to admit his address
