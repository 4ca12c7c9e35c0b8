// users.h: stand-ins for outside authentication.
// Until it is built, all passwords are checked here.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

struct chan;

#include "users/uinfo.h"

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
bool auth_using();
bool auth_is_external();
bool users_in_same_domain(const Uinf& a, const Uinf& b);
bool uinfo_save_to_external_process(const Uinf* stored, Uinf& changed);
std::string uinfo_ext_auth_translate_ext_name(std::string_view their_name);
std::string_view uinfo_ext_auth_true_word();
