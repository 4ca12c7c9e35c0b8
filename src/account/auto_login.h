// auto_login.h: passing a user to another web application on this machine, or taking one from it, without a second
// login. The sender leaves a file in the receiver's work directory and sends the browser there with the file's name.
#pragma once

#include <string>
#include <string_view>

struct chan;

// A row callback of the menu, when the setting auto_login_links is on: application_ref and application_name.
void cmd_auto_login_links_cb();

// Redirects to `url`, after leaving the name and password in `work_dir`. $(server), $(parlevo_path) and $(workarea)
// are filled in; `extra` is added to the query.
void cmd_send_auto_login_do(chan& c, std::string_view url, std::string_view work_dir, std::string_view extra,
                            std::string_view name, std::string_view password);

void cmd_del_old_auto_logins();                                         // the files that nobody came for
bool auto_login_test(const std::string& path, const std::string& key);  // prints what such a file holds

// Add the bytes of the key to those of the text, in turn, and take them off again.
std::string encrypt_pass(std::string_view text, std::string_view key);
std::string decrypt_pass(std::string_view text, std::string_view key);
