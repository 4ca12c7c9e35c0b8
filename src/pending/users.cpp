#include "pending/users.h"

#include "core/ini.h"
#include "pending/not_built.h"
#include "web/chains.h"
#include "web/lang.h"

Uinf* uinfo_find(int, int, bool) {
    return nullptr;
}
Uinf* uinfo_find_name(int, std::string_view, bool) {
    return nullptr;
}
const std::string& uinfo_display(const Uinf& user) {
    return user.display;
}
int users_num_total() {
    return 0;
}
void uinfo_hash_load() {}
void uinfo_hash_free() {}
void uinfo_clear() {}
void users_file_close() {}
void user_change_hid(int, int) {}
void user_del_list_free() {}
void user_post_list_free() {}
void user_add_to_all_friends_init() {}

void user_init() {}
void user_fields_read() {}
void user_fields_free() {}
void user_create_option_values() {}
void user_free_option_values() {}
void user_pgroups_load() {}
void user_pgroups_free() {}

void user_prefs_init_defaults() {}
void user_prefs_free_full() {}
void user_pref_cache_clear() {}
void user_ini_loaded() {}
void user_free_all() {}
bool user_prefs_build_client_file() {
    tool_not_built("the preference table");
}

void user_clear_chan(chan&) {}
void loggedin_expire() {}
void loggedin_tell_ini_reloaded() {}
void user_exit() {}
void user_state_free() {}
void pass_fail_free() {}
void online_trim() {}
void online_save_history_all_check() {}
void online_leaveall() {}
void online_free_all() {}
void local_online_free() {}

void user_status_log(print_fn) {}
bool user_del_aged_testing() {
    return false;
}

void auth_run() {}
bool auth_waiting() {
    return false;
}
void auth_ini_loaded() {}
void auth_free() {}
void ex_kill_all() {}
void uinfo_ext_auth_fields_init() {}
void uinfo_ext_auth_fields_free() {}
void user_auth_translate_init() {}
void user_auth_translate_free() {}
void pop_open() {}
void pop_idle() {}

void users_delete_aged_begin() {}
bool users_delete_aged_continue() {
    return false;
}
void users_clean_begin() {}
bool users_clean_continue() {
    return false;
}
void user_register_all_begin() {}
bool user_register_all_continue() {
    return false;
}

bool user_can_use_discussions(const Uinf*) {
    return ini_true(setting::use_discussions);
}
bool user_can_use_chat_rooms(const Uinf*) {
    return ini_true(setting::use_chat_rooms);
}
bool user_can_use_instant_messages(const Uinf*) {
    return ini_true(setting::use_instant_messages);
}
bool user_can_use_user_groups(const Uinf*) {
    return ini_true(setting::use_user_groups) && ini_true(setting::use_instant_messages);
}
bool user_can_use_todo_feature(const Uinf*) {
    return ini_true(setting::use_todo);
}
std::optional<std::string> user_get_user_value(std::string_view) {
    return {};
}
int users_num_online() {
    return 0;
}
int users_num_total_local() {
    return 0;
}
int user_state_num_online() {
    return 0;
}
int user_state_num_idle() {
    return 0;
}

bool user_value_true(int, std::string_view) {
    return false;
}
std::string user_get_pref_value(std::string_view) {
    return "";
}
std::string user_get_default_pref_value(std::string_view) {
    return "";
}
void user_for_each_pref(const std::function<void(std::string_view, std::string_view, bool, std::string_view)>&) {}

loggedin_entry* loggedin_user_find(int, int) {
    return nullptr;
}

bool uinfo_isroot(const Uinf&) {
    return false;
}
const std::string& uinfo_language(const Uinf&) {
    return lang_name(0);
}
int uinfo_template_set(const Uinf&) {
    return 0;
}
int uinfo_time_diff(const Uinf&) {
    return 0;
}

namespace {

const command_table commands{
    {chain::local_user, 6, "reload_prefs", match::either, cmd_not_built},
    {chain::local_user, 38, "restore_default_prefs", match::exact, cmd_not_built},
    {chain::local_user, 39, "cmd_set_prefs", match::either, cmd_not_built},
    {chain::local_user, 95, "cmd_save_prefs", match::either, cmd_not_built},
    {chain::local_user, 96, "cmd_prefs", match::either, cmd_not_built},
    {chain::local_user, 97, "cmd_default_prefs", match::either, cmd_not_built},
    {chain::local_user, 98, "cmd_default_prefs_new", match::either, cmd_not_built},
    {chain::local_user, 99, "cmd_save_default_prefs", match::either, cmd_not_built},
    {chain::local_user, 150, "cmd_save_friend_prefs", match::either, cmd_not_built},
};

}  // namespace

user_result user_add_one_do(const std::string&, const std::string&) {
    return {false, not_built("users")};
}
user_import user_add_do(const std::string&, bool) {
    return {.reason = not_built("users")};
}
bool uinfo_add_bulk(const std::string&, int, int, bool) {
    return false;
}
bool user_make_admin(const std::string&) {
    return false;
}
bool users_register() {
    return false;
}
void user_state_set(int, int, int) {}
