// install_startup.h: how an installed server is started: its five scripts, the page that tells of them, and the entry
// that starts it with the machine.
#pragma once

#include "admin/install_files.h"

std::string install_script_name(const std::string& dest, const char* word);  // DEST/parlevosvr_start
// Those that are missing, and those that lead to another place. True when there were such: the installation has moved.
bool install_create_cmd_files(install_run& run);
void install_create_htm_files(install_run& run);  // Administrator_Help.htm
bool install_unix_start_now(const std::string& dest);

// An init script with its links, else two lines in rc.local. False when neither can be written; it has said what to do.
bool install_startup_add(const std::string& dest);
void install_startup_renew(const std::string& dest);   // an older version's entry gains what the machine needs by now
bool install_startup_remove(const std::string& dest);  // never that of another installation
