#include "pending/admin.h"

#include "pending/not_built.h"

bool cmd_admin_save_password(const std::string&) {
    return not_built("The administrator's console");
}
void cmd_web_admin_free() {}
void cmd_generate_help_files() {}
void cmd_set_help_vars() {}
void cmd_show_ad() {}
void ad_init() {}
void ad_reload() {}
void ad_free() {}

install_result install_do() {
    not_built("The installer");
    return install_result::failed;
}
bool install_do_fast(const std::string&, const std::string&, const std::string&) {
    return not_built("The installer");
}
bool install_uninstall(bool, const std::string&) {
    return not_built("The installer");
}
bool install_test() {
    return not_built("The installer");
}
bool install_startup_add() {
    return not_built("The installer");
}
bool install_startup_remove() {
    return not_built("The installer");
}
bool check_dir_changes(const std::string&, const std::string&, const std::string&, int, int, bool) {
    return not_built("The listing of template changes");
}
void install_log_complete_setup_msg() {}
