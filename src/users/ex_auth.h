// ex_auth.h: what users and their fields are called by an external authentication program, and the "set" line that
// tells it of a change made here. The programs themselves are in ex_pool.h, the requests to them in popauth.h.
#pragma once

#include <string>
#include <string_view>

struct Uinf;

void uinfo_ext_auth_fields_init();  // after every load of the settings
void uinfo_ext_auth_fields_free();

// ---- Fields. A name without a translation is the same on both sides.

std::string uinfo_ext_auth_translate_ext_name(std::string_view their_name);
std::string uinfo_ext_auth_translate_parlevo_name(std::string_view own_name);
std::string_view uinfo_ext_auth_true_word();  // the program's value of a flag that is on

// ---- User names

std::string ext_auth_translate_name(std::string_view name, bool outward);  // outward: ours into the program's

// Where user names are mail addresses, they are stored with a hyphen for the at sign.
std::string user_hyphen_to_at(std::string_view name);

struct user_and_domain {
    std::string user, domain;  // the domain is empty unless user names are mail addresses
};
user_and_domain user_domain_split(std::string_view name);
bool users_in_same_domain(const Uinf& a, const Uinf& b);

// ---- Writing back

// For every save: `old` is the table's record, null for a new account. True when the program had to be told; nobody
// waits for its answer. Clears changed.pass_changed then.
bool uinfo_save_to_external_process(const Uinf* old, Uinf& changed);

// While one lives, the program is told of no save: for an account that is half made, or that it has given us itself.
class ext_auth_silence {
public:
    ext_auth_silence();
    ~ext_auth_silence();
    ext_auth_silence(const ext_auth_silence&) = delete;
    ext_auth_silence& operator=(const ext_auth_silence&) = delete;
};
