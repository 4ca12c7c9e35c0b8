// session_cookie.h: the cookies by which a browser shows that a session, or a remembered login, is its own.
//
// Browsers keep cookies for a host, whatever the port, and so also bring those of other sites on the machine. Ours have
// our ports and our number in their names. Earlier versions' names lack them: under such a name, or one from before a
// change of the ports, a cookie is ours if it fits, and else it counts for nothing and stays.
//
// A cookie that came encrypted is neither brought nor replaced without. So a session's has another name there.
#pragma once

#include <string>
#include <string_view>

struct chan;
struct loggedin_entry;

constexpr std::string_view remembered_cookie = "qz_pass";  // with site_cookie_name: the key of a remembered login
std::string site_cookie_name(std::string_view name);
bool site_cookie_is_kept(const chan& c);  // by the browser, if it is one for encrypted connections wherever we use them

bool session_cookie_fits(const loggedin_entry& session, const chan& c);
void session_cookie_give(const loggedin_entry& session, const chan& c);  // unless the browser shows it
void session_cookie_drop(int uid, const chan& c);
bool session_cookie_shown(int uid, const chan& c);  // a cookie for that user, of whatever site
bool session_cookie_shown_as_ours(int uid, const chan& c);

// Somebody else is logged in there, and a link has led him into this session, to write in it what is not for its user.
bool session_is_anothers_browser(const loggedin_entry& session, chan& c);
// The session that this browser is in already, from the same address; null when there is none.
loggedin_entry* session_of_browser(chan& c);
// Before a login of that user. People who share a computer leave their cookies there, until no server takes them all.
void session_cookies_drop_oldest(int uid, const chan& c);
