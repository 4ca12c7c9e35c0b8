// console_password.h: who may log in to the console. Owns admin.dat (docs/formats.md) and what was last read from it.
// While there is no console password, the administrator of the companion mail server may log in with his own.
#pragma once

#include <string>
#include <string_view>

constexpr std::string_view console_user = "zovav";
constexpr size_t console_max_password = 138;  // bytes; with the user name it just fits the longest Basic header we take

std::string admin_password_file();
void cmd_web_admin_load_password();  // a missing or empty file leaves the known password in force; an unreadable one
                                     // closes the console
bool console_has_password();         // loads it, unless one is known
// False for an empty or too long password too. After a failure the old one stays.
[[nodiscard]] bool cmd_admin_save_password(const std::string& password);
void cmd_web_admin_free();

bool tollmere_admin_exists();
bool tollmere_admin_check(std::string_view user, const std::string& password);

// No users, no password, no mail server: a new installation, which belongs to whoever comes first.
bool console_is_unclaimed();
bool console_credentials_fit(std::string_view user, const std::string& password);  // reads admin.dat anew
