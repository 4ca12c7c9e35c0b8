// users.h: stand-ins for preferences, sessions, presence and authentication.
// Until they are built, nobody is logged in.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

struct chan;

#include "users/uinfo.h"

void user_add_to_all_friends_init();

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

// Authentication
void auth_run();
bool auth_waiting();
void auth_ini_loaded();
void auth_free();
void ex_kill_all();
void uinfo_ext_auth_fields_init();
void uinfo_ext_auth_fields_free();
void pop_open();
void pop_idle();

// What templates read
std::optional<std::string> user_get_user_value(std::string_view field);  // of the current user
int users_num_online();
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

// What the administrator's commands ask for
bool user_state_set(int hid, int uid, int state);

// What the user table asks of accounts and sessions,
int user_next_uid();
bool user_create(std::string_view name);
bool user_create3(std::string_view name, std::string_view password, bool guest, bool invited);
void user_create_finish(const Uinf& user);
bool user_is_guest(std::string_view name);
void user_logout2(int hid, int uid);
void loggedin_tell_friend_deleted(int hid, int uid);

// of presence and preferences,
void user_state_get_and_tell(int hid, int uid);
void user_pref_cache_clear_one(int uid);

// and of outside authentication
bool auth_using();
bool auth_is_external();
bool users_in_same_domain(const Uinf& a, const Uinf& b);
bool uinfo_save_to_external_process(const Uinf* stored, Uinf& changed);
std::string uinfo_ext_auth_translate_ext_name(std::string_view their_name);
std::string_view uinfo_ext_auth_true_word();
