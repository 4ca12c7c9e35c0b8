// admin_rights.h: the guard of everything that only an administrator may do.
#pragma once

#include <string>

struct chan;

// True for the console, a direct command, and an administrator at an address of the setting admin_from.
// When it says no, it has answered.
[[nodiscard]] bool cmd_root_check();
void cmd_refuse_admin_address(chan& c);  // answers that, and how to admit his address
