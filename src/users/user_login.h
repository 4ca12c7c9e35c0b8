// user_login.h: whether a name and a password belong together, and the count of failures that stops guessing.
// The password is ours to compare, or a POP3 server's or an external program's to judge: then the request is parked.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/refusal.h"
#include "users/uinfo.h"
#include "web/cmd.h"

// The POP3 server or the external programs are in charge of his account, or would be of a new one. They are never of
// an invited user's or a guest's: a namesake there is somebody else.
bool user_checked_elsewhere(maybe_user user);

// The name of the account that belongs to a typed name: in lower case and, where passwords are checked elsewhere,
// translated as a name that comes from there.
std::string user_login_name(std::string_view typed);
// The way back: the name that he may type, also where another server is asked with just that.
std::string user_name_to_type(const Uinf& user);
// The user of this server who logs in with that name; null when nobody does. For every name that a person, a file or
// a setting gives: uinfo_find_name knows only the names of accounts.
Uinf* user_find_login(std::string_view typed);

// ---- Checks. Each calls its handler once: at once, or when the answer has come and the request is current again.
// A name that is accepted elsewhere gets its account at the first visit.

struct login_result {
    Uinf* user = nullptr;  // accepted
    std::string message;   // why not, not encoded. A wrong name and a wrong password are not told apart.
    std::string password;  // the one that was accepted; empty for a guest
};
using login_handler = std::function<void(const login_result&)>;

// For a new session: guests may come in too.
void user_login(std::string_view name, std::string_view password, chan& c, const login_handler& handler);
// For one request, or a connection that does not speak HTTP.
void user_password_check(std::string_view name, std::string_view password, chan& c, bool check_ban,
                         const login_handler& handler);
// For a new session: asks the external programs whose cookie this is.
void user_cookie_login(std::string_view cookie, chan& c, const login_handler& handler);
// Asks the external programs whether they know the name.
void ext_auth_lookup(std::string_view name, chan& c, const wait_handler_fn& handler);

const std::string& user_get_pass(const Uinf& user);  // "" when it is held elsewhere
bool user_is_banned(const Uinf& user);               // external programs decide that themselves, for their users

// ---- Failures, by origin and name in any case. After ten, each within ten minutes of the last, that pair is refused.

std::string pass_fail_address(chan& c);  // of who sends this request (visitor_address in core/visitor.h)
std::string pass_fail_origin(chan& c);   // the same, and behind a proxy elsewhere " " and the one that it names
refusal user_pass_failed_recently(chan& c, std::string_view name);
bool pass_fail_recent(std::string_view origin, std::string_view name);  // asking prolongs a block
bool pass_fail_add(std::string_view origin, std::string_view name);     // false when the pair is too long to keep
// For those who check elsewhere: the password of this parked request was wrong. Counts under the right name.
void user_login_failed(chan& waiting);
void pass_fail_free();
