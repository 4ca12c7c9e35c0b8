#include "pending/users.h"

#include "core/ini.h"
#include "pending/not_built.h"
#include "web/chains.h"
#include "web/lang.h"

void user_add_to_all_friends_init() {}

void user_clear_chan(chan&) {}
void loggedin_expire() {}
void loggedin_tell_ini_reloaded() {}
void user_exit() {}
void pass_fail_free() {}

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

int users_num_online() {
    return 0;
}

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
