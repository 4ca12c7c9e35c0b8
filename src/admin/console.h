// console.h: the administrator's console at the path "admin": its login by HTTP Basic credentials, the page on which a
// new installation gets its password, and the running of its commands. It has no account, session or token.
#pragma once

#include <optional>
#include <string>
#include <string_view>

struct chan;

void cmd_web_admin(chan& c);  // the route

// Whether the request carries the console's password. Every request to the console is checked without `show` when it
// is decoded, so only a check with `show` answers, and only that one counts a failure.
bool cmd_web_admin_check(chan& c, bool show);

struct basic_credentials {
    std::string user, password;
};
std::optional<basic_credentials> cmd_web_admin_decode_basic(std::string_view header);
