#include "pending/users.h"

#include "core/ini.h"
#include "pending/not_built.h"
#include "web/chains.h"
#include "web/lang.h"

void user_add_to_all_friends_init() {}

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

void auth_run() {}
bool auth_waiting() {
    return false;
}
void auth_ini_loaded() {}
void auth_free() {}
void ex_kill_all() {}
void uinfo_ext_auth_fields_init() {}
void uinfo_ext_auth_fields_free() {}
void pop_open() {}
void pop_idle() {}

std::optional<std::string> user_get_user_value(std::string_view) {
    return {};
}
int users_num_online() {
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

int user_next_uid() {
    return 0;
}
bool user_create(std::string_view) {
    return false;
}
bool user_create3(std::string_view, std::string_view, bool, bool) {
    return false;
}
void user_create_finish(const Uinf&) {}
bool user_is_guest(std::string_view) {
    return false;
}
void user_logout2(int, int) {}
void loggedin_tell_friend_deleted(int, int) {}

void user_state_get_and_tell(int, int) {}
void user_pref_cache_clear_one(int) {}

bool auth_using() {
    return false;
}
bool auth_is_external() {
    return false;
}
bool users_in_same_domain(const Uinf&, const Uinf&) {
    return true;
}
bool uinfo_save_to_external_process(const Uinf*, Uinf&) {
    return false;
}
std::string uinfo_ext_auth_translate_ext_name(std::string_view their_name) {
    return std::string(their_name);
}
std::string_view uinfo_ext_auth_true_word() {
    return "true";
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

bool user_state_set(int, int, int) {
    return false;
}
