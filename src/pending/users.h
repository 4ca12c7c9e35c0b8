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

// Sessions, presence and rooms
void user_clear_chan(chan& c);  // the channel has closed, or is being freed
void loggedin_expire();
void loggedin_tell_ini_reloaded();
void user_exit();
void pass_fail_free();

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
int users_num_online();

struct loggedin_entry {
    std::string override_dot_top, override_main_name, override_check_main_window;
};
loggedin_entry* loggedin_user_find(int hid, int uid);

// What the user table asks of accounts and sessions,
int user_next_uid();
bool user_create(std::string_view name);
bool user_create3(std::string_view name, std::string_view password, bool guest, bool invited);
void user_create_finish(const Uinf& user);
bool user_is_guest(std::string_view name);
void user_logout2(int hid, int uid);
void loggedin_tell_friend_deleted(int hid, int uid);

// and of outside authentication
bool auth_using();
bool auth_is_external();
bool users_in_same_domain(const Uinf& a, const Uinf& b);
bool uinfo_save_to_external_process(const Uinf* stored, Uinf& changed);
std::string uinfo_ext_auth_translate_ext_name(std::string_view their_name);
std::string_view uinfo_ext_auth_true_word();
