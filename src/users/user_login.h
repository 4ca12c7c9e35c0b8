// user_login.h: whether a name and a password belong together, and the count of failures that stops guessing.
// The password is ours to compare, or a POP3 server's or an external program's to judge: then the request is parked.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "web/cmd.h"

struct Uinf;

// The name of the account that belongs to a typed name: in lower case and, where passwords are checked elsewhere,
// translated as a name that comes from there.
std::string user_login_name(std::string_view typed);

// ---- Logging in

struct login_result {
    Uinf* user = nullptr;  // accepted
    bool asked = false;    // the check has gone elsewhere, and its handler writes the reply
    std::string message;   // why not, not encoded; empty for a wrong name or password, which are not told apart
};

// Also for guests. When the check goes elsewhere, on_answer gets the typed name as the request.
login_result user_login(std::string_view name, std::string_view password, chan& c, wait_handler_fn on_answer);

// The account of a name that was accepted elsewhere, made now if this is his first visit, with the fields that the
// answer brought. Refused when the account here is a guest's, is banned, or has a password of its own.
login_result user_login_accepted(std::string_view typed, std::string_view answer);

// ---- Checking a password without logging in. The handler is called once, at once or when the answer has come; its
// text is the reason, or after a check elsewhere what user_login_accepted takes.

using wait_raw_handler_fn = std::function<void(chan&, bool ok, std::string_view text)>;

void user_password_check(std::string_view name, std::string_view password, chan& c, bool check_ban,
                         const wait_handler_fn& handler);
// For a connection that does not speak HTTP.
void user_password_check(std::string_view name, std::string_view password, chan& c, bool check_ban,
                         const wait_raw_handler_fn& handler);
// Asks the external programs whether they know the name.
void ext_auth_lookup(std::string_view name, chan& c, const wait_handler_fn& handler);

const std::string& user_get_pass(const Uinf& user);  // "" when it is held elsewhere
bool user_is_banned(const Uinf& user);               // external programs decide that themselves, for their users

// ---- Failures, by address and name in any case. After ten, each within ten minutes of the last, that pair is refused.

std::optional<std::string> user_can_try_login(chan& c, const Uinf* user, bool check_ban);  // why he cannot
std::optional<std::string> user_pass_failed_recently(chan& c, std::string_view name);
bool pass_fail_recent(std::string_view address, std::string_view name);  // asking prolongs a block
bool pass_fail_add(std::string_view address, std::string_view name);     // false when the pair is too long to keep
// For those who check elsewhere: the password of this parked request was wrong. Counts under the right name.
void user_login_failed(chan& waiting);
void pass_fail_free();
