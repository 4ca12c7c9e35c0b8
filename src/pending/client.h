// client.h: stand-ins for the downloads of the desktop client.
// Until they are built, there is no client package.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "web/page_vars.h"

struct chan;

bool winclient_newversion_check();
void winclient_create();
void winclient_free();
void cmd_tell_new_version_clear();

void cmd_listen_check(chan& c);
void cmd_update_data(chan& c);
void cmd_brand_data(chan& c);
void cmd_set_winclient_download_info(const tpl_setter& set);
std::string winclient_latest_short_name2();  // "" when there is no package
int winclient_latest_version();
std::optional<std::string> winclient_match(std::string_view name);  // the package that a request means by this name
std::string winclient_name_translate(std::string_view name);

// Each gives the path of a file built for one download, which the caller removes.
std::optional<std::string> winclient_create_for_user(std::string_view user, const std::optional<std::string>& password);
std::optional<std::string> winclient_create_silent_install(std::string_view user, std::string_view password,
                                                           std::string_view install_path, bool no_start);

// Pieces of the desktop client's login data
void cmd_s_info(chan& c, bool full, bool skip_listen_check);  // begins the answer
void cmd_server_data(chan& c);
void cmd_waiting_data(chan& c);  // what cmd_update_data answers, as the rest of another reply
