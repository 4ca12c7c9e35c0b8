// cmd_login.h: the door: the session check of every request, the login page, logging in and logging out.
//
// Every way in ends in a check of users/user_login.h, and so in a password or the word of an external program; what a
// session's token is worth without its address or its cookie is decided in session_check.cpp alone.
#pragma once

#include <string>
#include <string_view>

struct chan;
struct loggedin_entry;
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

struct session_token {
    int hid = 0, uid = 0, number = 0;
};
session_token cmd_request_token();  // the field "tok"; what it lacks is 0

bool session_needs_cookie(const chan& c);  // a browser's; from elsewhere it always does
// A browser keeps the cookie back when a page of another site leads here, as those of joined servers do, and on the
// plain port when it came over HTTPS. So a page of ours must ask for the same once more, at this address. Empty when
// that would change nothing.
std::string session_second_address(const chan& c);
// Makes the user current, with the variables of his pages. The session, if any, is the connection's from now on.
void session_enter(chan& c, Uinf& user, loggedin_entry* session, int token_num);

// ---- The login page. The variables "message" (bad news), "notice" (good news) and "user" may be set before.

void cmd_login(chan& c);
// At the address that a site had before it stood behind a proxy that encrypts, browsers refuse the cookie of a login.
// True when this has answered with the same page's address at the proxy.
bool cmd_login_moves_on(chan& c);
void cmd_login_cached(chan& c);
std::string cmd_login_ref(std::string_view next_page);  // the front page, and after the login "cmd=..."
std::string cmd_login_next_page();   // the field after_login_page, if its command only shows something
std::string cmd_login_asked_page();  // this request's own page, as such a field: its command and what that shows
// With another session than the request's. A guest's account is the next visitor's by then.
bool cmd_is_logged_in_elsewhere(int hid, int uid);
void cmd_login_refused(chan& c, std::string_view reason);  // the page again, or a failure for the desktop client
void cmd_show_web_page(const char* page);                  // one that is the same for the desktop client
void cmd_nocmd(chan& c);                                   // the answer to a request that no chain took

// ---- Logging in. The reply is the main frame, the desktop client's login data, or the reason why not.

bool cmd_may_log_in_from(const chan& c);           // by the setting local_users_from
[[nodiscard]] bool cmd_login_address_ok(chan& c);  // the same; when he may not, it has answered
void cmd_login_do(chan& c, std::string_view name, std::string_view password);  // as if they had been typed
std::string cmd_remembered_name(const chan& c);  // of the last user who asked this browser to keep him logged in
bool cmd_is_remembered(const chan& c);  // that user, or the one who logs in, need not type his password here again
bool cmd_check_cookie_login(chan& c);   // true when a remembered login was tried, and has written the reply

// ---- What the folders above show at a login. Each part is named by a static object in its own file.

enum class login_place {
    guest_links,  // on the login page: the ways in for guests
    client_data,  // the desktop client's answer
    main_frame,   // the browser's
};
struct login_part {
    login_part(login_place place, void (*show)(chan& c));
};
void login_show(login_place place, chan& c);

// ---- Logging out

void cmd_logout(chan& c);
void cmd_call_logout();  // a page that sends the whole window there

int form_get_time_diff();  // how many seconds the sender's clock (u_day, u_hour, u_min, u_sec) is ahead; else 0
