// install.h: installing, upgrading and removing a server from the console: the dialogues, and the order of their steps.
// Each is the whole work of a process. False: it was refused or is incomplete, and has said so. To cancel is no
// failure.
#pragma once

#include <optional>
#include <string>

bool install_do();  // asks everything
// `path` is the directory of a new installation, or the settings file of the one to upgrade.
bool install_do_fast(bool upgrade, bool replace_pages, const std::string& path);
// With an expected directory it asks nothing, and removes only an installation that is there.
bool install_uninstall(const std::optional<std::string>& expected);
bool install_set_startup(bool on);  // the entry that starts the server with the machine

constexpr bool install_test() {
    return true;
}  // this platform has nothing to try out beforehand
