// account.h: stand-ins for login, sign-up and the pages of a user's own account.
// Until they are built, nobody can log in.
#pragma once

#include <string>

void invite_code_free_old(bool all);
void cmd_del_old_auto_logins();
bool auto_login_test(const std::string& path, const std::string& text);
