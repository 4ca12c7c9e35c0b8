// install_ini.h: the settings file of a new installation, and what an upgrade appends to an old one. Both work on the
// file in use (ini_file) and replace it whole.
#pragma once

#include "admin/install_files.h"

// Whether the companion mail server is here and checks our logins. Its administrators are then ours too, and the first
// account is like any other.
bool install_mail_server_checks_logins();

void install_ini(install_run& run);          // every setting, with its help, default and example
void install_upgrade_ini(install_run& run);  // the settings that it does not mention; no line of it changes
