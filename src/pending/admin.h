// admin.h: stand-ins for the installer.
// Until they are built, nothing can be installed.
#pragma once

#include <string>

bool install_do();  // true when this process is to go on and become the server
bool install_do_fast(const std::string& a, const std::string& b, const std::string& c);
bool install_uninstall(bool unasked, const std::string& expected_path);
bool install_test();
bool install_startup_add();
bool install_startup_remove();
bool check_dir_changes(const std::string& old_dir, const std::string& new_dir, const std::string& changes_file,
                       int match_lines, int look_ahead, bool from_command_line);
