// users.h: stand-ins for the user table, permission groups, preferences, sessions, presence and authentication.
// Until they are built, there are no users.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

struct chan;

#include "base/emsg.h"

struct Uinf {
    int hid = 0, uid = 0;
    std::string display;
};

// The user table
Uinf* uinfo_find(int hid, int uid, bool even_deleted = false);
Uinf* uinfo_find_name(int hid, std::string_view name, bool even_deleted = false);
const std::string& uinfo_display(const Uinf& user);
int users_num_total();
void uinfo_hash_load();
void uinfo_hash_free();
void uinfo_clear();
void users_file_close();
void user_change_hid(int old_hid, int new_hid);
void user_del_list_free();
void user_post_list_free();
void user_add_to_all_friends_init();

// Fields and permission groups
void user_init();
void user_fields_read();
void user_fields_free();
void user_create_option_values();
void user_free_option_values();
void user_pgroups_load();
void user_pgroups_free();

// Preferences
void user_prefs_init_defaults();
void user_prefs_free_full();
void user_pref_cache_clear();
void user_ini_loaded();
void user_free_all();
bool user_prefs_build_client_file();

// Sessions, presence and rooms
void user_clear_chan(chan& c);  // the channel has closed, or is being freed
void loggedin_expire();
void loggedin_tell_ini_reloaded();
void user_exit();
void user_state_free();
void pass_fail_free();
void online_trim();
void online_save_history_all_check();
void online_leaveall();
void online_free_all();
void local_online_free();

void user_status_log(print_fn print);
bool user_del_aged_testing();  // a switch for tests, off in a release

// Authentication
void auth_run();
bool auth_waiting();
void auth_ini_loaded();
void auth_free();
void ex_kill_all();
void uinfo_ext_auth_fields_init();
void uinfo_ext_auth_fields_free();
void user_auth_translate_init();
void user_auth_translate_free();
void pop_open();
void pop_idle();

// Background jobs: _continue does one step, and is false when there was none to do
void users_delete_aged_begin();
bool users_delete_aged_continue();
void users_clean_begin();
bool users_clean_continue();
void user_register_all_begin();
bool user_register_all_continue();

// What templates read. The user is null when there is none: then the site's settings decide.
bool user_can_use_discussions(const Uinf* user);
bool user_can_use_chat_rooms(const Uinf* user);
bool user_can_use_instant_messages(const Uinf* user);
bool user_can_use_user_groups(const Uinf* user);
bool user_can_use_todo_feature(const Uinf* user);
std::optional<std::string> user_get_user_value(std::string_view field);  // of the current user
int users_num_online();
int users_num_total_local();
int user_state_num_online();
int user_state_num_idle();

constexpr int site_defaults_uid = -4;  // whose preferences apply where a user has not chosen
bool user_value_true(int uid, std::string_view preference);
std::string user_get_pref_value(std::string_view preference);  // of the current user
std::string user_get_default_pref_value(std::string_view preference);
void user_for_each_pref(const std::function<void(std::string_view name, std::string_view title, bool is_flag,
                                                 std::string_view built_in)>& visit);

struct loggedin_entry {
    std::string override_dot_top, override_main_name, override_check_main_window;
};
loggedin_entry* loggedin_user_find(int hid, int uid);

// What a request takes from its user's record
bool uinfo_isroot(const Uinf& user);
const std::string& uinfo_language(const Uinf& user);
int uinfo_template_set(const Uinf& user);
int uinfo_time_diff(const Uinf& user);  // seconds

// What the administrator's commands ask for
struct user_result {
    bool ok = false;
    std::string text;
};
struct user_import {
    bool ok = false;
    int added = 0, modified = 0;
    std::string reason;  // of a failure
};
user_result user_add_one_do(const std::string& name, const std::string& password);  // creates him, or sets his password
user_import user_add_do(const std::string& file, bool update);                      // "" is add_users.txt
bool uinfo_add_bulk(const std::string& base_name, int count, int cycle_size, bool create_dirs);
bool user_make_admin(const std::string& name);
bool users_register();
void user_state_set(int hid, int uid, int state);
