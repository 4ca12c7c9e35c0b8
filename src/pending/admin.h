// admin.h: stand-ins for the administrator's console, the installer, help pages and adverts.
// Until they are built, nothing can be installed.
#pragma once

#include <string>

struct chan;

// Console, help and adverts
bool cmd_admin_save_password(const std::string& password);
void cmd_web_admin_free();
void cmd_generate_help_files();
void cmd_set_help_vars();
void cmd_tpl_set_image();  // the current advert, for the desktop client
void cmd_show_ad();
void ad_init();
void ad_reload();
void ad_free();
void cmd_admin_user_modify_do(chan& c, int uid);  // that user's account, as an administrator sees it

// Installer
bool install_do();  // true when this process is to go on and become the server
bool install_do_fast(const std::string& a, const std::string& b, const std::string& c);
bool install_uninstall(bool unasked, const std::string& expected_path);
bool install_test();
bool install_startup_add();
bool install_startup_remove();
bool check_dir_changes(const std::string& old_dir, const std::string& new_dir, const std::string& changes_file,
                       int match_lines, int look_ahead, bool from_command_line);
// Where a new site is set up. The console will be at "/admin"; until then there is the login page, for the first
// account.
constexpr const char* install_setup_path = "/";

// Routes. They only write: cmd_web sends the reply and ends the request.
void cmd_web_admin(chan& c);
void cmd_ad_file(chan& c);
void cmd_help(chan& c);
void cmd_help_free();
// Whether the request carries the console's password. Every request to the console is checked without `show` when it
// is decoded, so only a check with `show` answers, and only that one may count a failure.
bool cmd_web_admin_check(chan& c, bool show);

// Sections of the reports (admin/cmd_reports.h)

// Rows of the manager commands (admin/cmd_manager.h)
void cmd_pull_renumber();
