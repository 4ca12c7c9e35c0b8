// account.h: stand-ins for login, sign-up and the pages of a user's own account.
// Until they are built, nobody can log in.
#pragma once

#include <string>

struct chan;

void invite_code_free_old(bool all);
void cmd_del_old_auto_logins();
bool auto_login_test(const std::string& path, const std::string& text);

// The session check of every request
enum class session_check {
    none = 0,       // or the request has been parked for a password check
    logged_in = 1,  // the user is current
    answered = 2,   // the check has written the reply, or has parked the request to ask the user's home server
};
session_check cmd_isloggedin(chan& c);
session_check cmd_remote_isloggedin(chan& c);
bool cmd_check_cookie_login(chan& c);
void cmd_user_check_input_vars();

// The login page, and the answer to a user's request that no chain took
void cmd_login(chan& c);
void cmd_login_cached(chan& c);
void cmd_nocmd(chan& c);

void cmd_friends(chan& c);
