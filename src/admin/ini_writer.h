// ini_writer.h: changes the settings file of a running server, and reloads it.
//
// The file is the only source of the values that are not being changed. So a save keeps what has been edited by hand
// or waits for a restart, and never writes down what only the command line says.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/refusal.h"
#include "core/setting.h"

// What a form holds in place of a stored password. When it comes back, the password stays.
constexpr const char* ini_unchanged_password = "(unchanged)";

// The new values of some settings: one each, but any number for a repeatable one.
using ini_changes = std::map<setting, std::vector<std::string>>;

// Both replace the file whole, give every setting that lacked one a line with its help and default, and reload. If the
// server can still be reached they keep a copy as parlevosvr.ini.backup. After a refusal, such as of an empty path or
// domain, file and settings are as they were.
[[nodiscard]] refusal cmd_ini_save(const ini_changes& changes);
// From the request's fields, named like the settings (name_1, name_2... for a repeatable one). A setting changes if its
// field is there, or a field is_<name>, as for a box that is not ticked; with the field is_must_exist only the latter
// counts.
[[nodiscard]] refusal cmd_ini_save_form();

void cmd_reload_settings();  // kalto_ini_reload from within a request

ini_changes install_default_english_replace_words();  // "contact" for "friend", "forum" for "discussion"
