// cmd_login.h: the door: the session check of every request, the login page, logging in and logging out.
#pragma once

#include <string>
#include <string_view>

#include "web/last_contact.h"

struct chan;
struct Uinf;

// ---- The session check

enum class session_check {
    none = 0,
    logged_in = 1,  // the user is current
    answered = 2,   // the check has written the reply, or has parked the request
};
session_check cmd_isloggedin(chan& c);         // by the field "tok", or for one request by auth_user and auth_pass
session_check cmd_remote_isloggedin(chan& c);  // when "tok" names another server
// Asks the current user's home server for his record again, and then runs the request's command anew.
void cmd_remote_user_refetch_details(chan& c);
void cmd_user_check_input_vars();  // stores the fields set_user_pref_NAME as the current user's preferences

// ---- The login page. The variables "message" (bad news), "notice" (good news) and "user" may be set before.

void cmd_login(chan& c);
void cmd_login_cached(chan& c);
void cmd_nocmd(chan& c);  // the answer to a request that no chain took

// ---- Logging in. The reply is the main frame, the desktop client's login data, or the reason why not.

void cmd_login_do(chan& c, std::string_view name, std::string_view password);  // as the form does: also after sign-up
bool cmd_check_cookie_login(chan& c);  // true when a remembered login was tried, and has written the reply
void cmd_login_data(chan& c);
void cmd_updates(chan& c);  // this connection, or the port that the request offers, gets the client's pushes

void cmd_logout(chan& c);
void cmd_call_logout();  // a page that sends the whole window there

int form_get_time_diff();  // how many seconds the sender's clock (u_day, u_hour, u_min, u_sec) is ahead; else 0
