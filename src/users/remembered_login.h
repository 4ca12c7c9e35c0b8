// remembered_login.h: "keep me logged in". The browser keeps a random key; the user's file remembered.dat keeps the
// key's digest, and his password locked with the key. Neither alone tells anything, and the two together make an
// ordinary login, which meets every check of one, also that of a POP3 server or an external program.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// The key for the browser; "" when the disk refuses. A user's ten newest are kept, each for a year.
std::string remembered_login_add(int uid, std::string_view password);
std::optional<std::string> remembered_login_password(int uid, std::string_view key);
void remembered_login_forget(int uid, std::string_view key);
void remembered_login_forget_all(int uid);
