// account.h: stand-ins for sign-up and the pages of a user's own account.
// Until they are built, only an administrator makes accounts.
#pragma once

#include <string>

struct chan;

void invite_code_free_old(bool all);

void cmd_friends(chan& c);
