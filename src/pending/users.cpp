/*
 * Answers as if no outside authentication were set up: nothing waits, nothing is handed to another
 * process, and names pass through unchanged.
 */
#include "pending/users.h"

#include "core/ini.h"
#include "pending/not_built.h"
#include "web/chains.h"
#include "web/lang.h"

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

bool auth_using() {
    return false;
}
bool auth_is_external() {
    return false;
}
// True for any pair: without outside domains there is nothing to keep users apart.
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
