#include "pending/admin.h"

#include "account/cmd_user.h"
#include "admin/admin_rights.h"
#include "base/lib_misc.h"
#include "pending/not_built.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/reply.h"
#include "web/request.h"

bool cmd_admin_save_password(const std::string&) {
    tool_not_built("the administrator's console");
}
void cmd_admin_user_modify_do(chan&, int uid) {
    const Uinf* user = uinfo_find(host_id(), uid);
    if (cmd_root_check()) user ? cmd_user_setup(*user, false, true) : cmd_ok_lang(false, "No such user");
}
void cmd_web_admin_free() {}
void cmd_generate_help_files() {}
void cmd_set_help_vars() {}
void cmd_show_ad() {}
void cmd_tpl_set_image() {}
void ad_init() {}
void ad_reload() {}
void ad_free() {}

bool install_do() {
    tool_not_built("the installer");
}
bool install_do_fast(const std::string&, const std::string&, const std::string&) {
    tool_not_built("the installer");
}
bool install_uninstall(bool, const std::string&) {
    tool_not_built("the installer");
}
bool install_test() {
    tool_not_built("the installer");
}
bool install_startup_add() {
    tool_not_built("the installer");
}
bool install_startup_remove() {
    tool_not_built("the installer");
}
bool check_dir_changes(const std::string&, const std::string&, const std::string&, int, int, bool) {
    tool_not_built("the listing of template changes");
}

void cmd_web_admin(chan& c) {
    cmd_web_admin_check(c, true);
}
void cmd_ad_file(chan& c) {
    cur.reply.not_found = true;
    cmd_not_built(c);
}
void cmd_help(chan& c) {
    cur.reply.not_found = true;
    cmd_not_built(c);
}
void cmd_help_free() {}
bool cmd_web_admin_check(chan& c, bool show) {
    if (!show) return false;
    cmd_set_admin_authenticate();
    cmd_not_built(c);
    return false;
}

namespace {

const command_table commands{
    {chain::no_user, 12, "ad_ref", match::either, cmd_not_built},
    {chain::no_user, 13, "ad_ref2", match::either, cmd_not_built},
    {chain::no_user, 15, "ad_show", match::either, cmd_not_built},
    {chain::no_user, 19, "admin_set_password", match::either, cmd_not_built},
    {chain::no_user, 22, "cmd_show_ad_href", match::either, cmd_not_built},
    {chain::no_user, 29, "cmd_slave_register", match::either, cmd_not_built},
    {chain::no_user, 30, "r_slave_register", match::either, cmd_not_built},
    {chain::no_user, 33, "cmd_start_config_save", match::either, cmd_not_built},
    {chain::no_user, 34, "cmd_start_config_save2", match::either, cmd_not_built},
    {chain::no_user, 36, "cmd_xini_reload", match::either, cmd_not_built},
    {chain::any_user, 14, "cmd_new_ad", match::either, cmd_not_built},
    {chain::local_user, 7, "main_config", match::either, cmd_not_built},
    {chain::local_user, 11, "cmd_set_permissions", match::either, cmd_not_built},
    {chain::local_user, 13, "cmd_get_permissions", match::either, cmd_not_built},
    {chain::local_user, 14, "cmd_admin_user_auth", match::either, cmd_not_built},
    {chain::local_user, 15, "cmd_admin_user_manage", match::either, cmd_not_built},
    {chain::local_user, 16, "cmd_admin_edit_group", match::either, cmd_not_built},
    {chain::local_user, 17, "cmd_admin_edit_chat", match::either, cmd_not_built},
    {chain::local_user, 18, "cmd_admin_members_add", match::either, cmd_not_built},
    {chain::local_user, 19, "cmd_admin_members_set", match::either, cmd_not_built},
    {chain::local_user, 20, "cmd_admin_group_members", match::either, cmd_not_built},
    {chain::local_user, 21, "cmd_ugroup_save_admin", match::either, cmd_not_built},
    {chain::local_user, 22, "cmd_admin_groups", match::either, cmd_not_built},
    {chain::local_user, 23, "cmd_admin_ugroups", match::either, cmd_not_built},
    {chain::local_user, 24, "cmd_admin_ugroup", match::either, cmd_not_built},
    {chain::local_user, 25, "cmd_admin_new_group", match::either, cmd_not_built},
    {chain::local_user, 26, "cmd_admin_new_chat", match::either, cmd_not_built},
    {chain::local_user, 27, "cmd_admin_delete_group", match::either, cmd_not_built},
    {chain::local_user, 28, "cmd_admin_delete_chat", match::either, cmd_not_built},
    {chain::local_user, 29, "cmd_admin_save_group_changes", match::either, cmd_not_built},
    {chain::local_user, 30, "cmd_admin_save_chat_changes", match::either, cmd_not_built},
    {chain::local_user, 31, "admin_user_modify", match::either, cmd_not_built},
    {chain::local_user, 32, "cmd_admin_status", match::either, cmd_not_built},
    {chain::local_user, 40, "cmd_main_config", match::either, cmd_not_built},
    {chain::local_user, 41, "cmd_quick_config", match::either, cmd_not_built},
    {chain::local_user, 42, "cmd_config_save", match::either, cmd_not_built},
    {chain::local_user, 162, "cmd_quick_config_save", match::either, cmd_not_built},
    {chain::local_user, 163, "cmd_quick_config_save2", match::either, cmd_not_built},
    {chain::local_user, 164, "cmd_auth_config_save", match::either, cmd_not_built},
    {chain::local_user, 165, "cmd_online_support_config_save", match::either, cmd_not_built},
    {chain::local_user, 166, "cmd_client_config_save", match::either, cmd_not_built},
    {chain::local_user, 167, "cmd_web_config_save", match::either, cmd_not_built},
    {chain::admin_user, 1, "cmd_admin_user_fields", match::either, cmd_not_built},
    {chain::admin_user, 2, "cmd_admin_save_user_fields", match::either, cmd_not_built},
    {chain::admin_user, 3, "cmd_ini_reload", match::either, cmd_not_built},
    {chain::admin_user, 5, "cmd_quick_ini_reload", match::either, cmd_not_built},
    {chain::admin_user, 9, "cmd_admin_other", match::either, cmd_not_built},
    {chain::admin_user, 10, "cmd_admin_client", match::either, cmd_not_built},
    {chain::admin_user, 11, "cmd_admin_web", match::either, cmd_not_built},
    {chain::admin_user, 12, "cmd_admin_logs", match::either, cmd_not_built},
    {chain::admin_user, 13, "cmd_admin_online_support_setup", match::either, cmd_not_built},
    {chain::admin_user, 14, "cmd_show_log", match::either, cmd_not_built},
    {chain::admin_user, 15, "cmd_show_error_log", match::either, cmd_not_built},
    {chain::admin_user, 16, "cmd_slaves_reload", match::either, cmd_not_built},
    {chain::admin_user, 17, "cmd_slaves", match::either, cmd_not_built},
    {chain::admin_user, 19, "cmd_slave_save", match::either, cmd_not_built},
};

}  // namespace

void cmd_pull_renumber() {
    command_not_built("the news pull");
}
