#include "users/user_login.h"

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/tollmere.h"
#include "users/ex_auth.h"
#include "users/guest.h"
#include "users/popauth.h"
#include "users/user_create.h"
#include "users/user_import.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

login_result wrong_password() {
    return {.message = lang_get("Invalid user or password")};
}

login_result banned() {
    return {.message = lang_stringf("You have been banned from %s", lib_program_name().c_str())};
}

bool is_his_password(const Uinf& user, std::string_view password) {
    const std::string& stored = user_get_pass(user);
    return !stored.empty() && secret_equal(password, stored);
}

// ---- Checks elsewhere

// Where names are mail addresses, a-b@c and a@b-c would be one account: it belongs to the one that it reads back as.
bool names_one_account(std::string_view typed) {
    const text_halves address = str_cut(typed, '@');
    if (!address.found || !ini_authent_uses_full_email_address()) return true;
    return kalto_is_valid_domain(address.after) && equal_nocase(user_hyphen_to_at(user_login_name(typed)), typed);
}

login_result first_visit(const std::string& name) {
    Uinf wanted{.hid = host_id()};
    uinfo_sets(wanted, user_text::user, name);
    if (const user_result fit = uinfo_check_name(wanted); !fit.ok) return {.message = fit.text};
    Uinf* user = user_create(name);
    return {.user = user, .message = user ? "" : lang_get("Your account could not be created")};
}

// The word of the other side counts only for the accounts that it is in charge of.
login_result accepted_elsewhere(std::string_view typed, std::string_view password, std::string_view fields,
                                bool check_ban) {
    const std::string name = user_login_name(typed);
    Uinf* known = uinfo_find_name(host_id(), name);
    if (!user_checked_elsewhere(known) || !names_one_account(typed)) return wrong_password();
    if (known && check_ban && user_is_banned(*known)) return banned();

    std::optional<ext_auth_silence> silence;  // or our defaults would replace what the program knows of him
    if (!known) silence.emplace();
    login_result result = known ? login_result{.user = known} : first_visit(name);
    if (!result.user) return result;
    if (!fields.empty()) {
        Uinf changed = *result.user;
        user_parse_authent_values(changed, fields);
    }
    if (!known) user_create_finish(*result.user);
    result.password = password;
    return result;
}

using answer_reader = std::function<login_result(std::string_view text)>;

// After a check has been queued. A connection that does not speak HTTP has no request to be made current again.
void await_answer(chan& c, std::string_view name, const answer_reader& accepted, const login_handler& handler) {
    imsg("auth login on chan %d\n", c.id);
    const auto answered = [accepted, handler](bool ok, std::string_view text) {
        handler(ok ? accepted(text) : login_result{.message = std::string(text)});
    };
    const int timeout_s = ini_get_time(setting::auth_pop_timeout);
    if (c.type == chan_type::http)
        return wait_park(c, timeout_s, 0, name, [answered](const wait_answer& a) { answered(a.ok, a.text); });
    wait_park(c, timeout_s, 0, name, nullptr);
    c.wait_raw_handler = [answered](chan&, bool ok, std::string_view text) { answered(ok, text); };
}

login_result too_many_waiting() {
    return {.message = lang_get("Too many pending authentications")};
}

void check_elsewhere(std::string_view name, std::string_view password, Uinf* user, chan& c, bool check_ban,
                     const login_handler& handler) {
    if (!auth_word_ok(name)) return handler({.message = lang_get("User name contains invalid characters")});
    if (!auth_word_ok(password)) return handler({.message = lang_get("Password contains invalid characters")});
    if (name.empty() || password.empty() || !names_one_account(name)) return handler(wrong_password());
    const bool by_pop = auth_is_pop();
    if (by_pop && ini_true(setting::pass_disk_cache) && user && is_his_password(*user, password)) {
        imsg("Using cached pop password\n");
        return handler({.user = user, .password = std::string(password)});
    }
    // A program gets auth_append added to any name, so one that was typed with it would be another user's there.
    const std::string asked = by_pop ? std::string(name) : ext_auth_translate_name(name, false);
    if (!auth_check_que(asked, password, c.id, c.fd >= 0 ? chan_remote_ip(c) : "")) return handler(too_many_waiting());
    const auto accepted = [by_pop, check_ban, typed = std::string(name),
                           secret = std::string(password)](std::string_view text) {
        return accepted_elsewhere(typed, secret, by_pop ? "" : text, check_ban);
    };
    await_answer(c, name, accepted, handler);
}

// ---- Checks here

login_result check_here(std::string_view password, Uinf* user, chan& c) {
    if (user && is_his_password(*user, password)) return {.user = user, .password = std::string(password)};
    if (!user) imsg("No such user\n");
    pass_fail_add(pass_fail_origin(c), uinfo_user(user));
    return wrong_password();
}

// Somebody who took such a name while guests were off is no guest.
bool asks_for_guest(std::string_view name) {
    if (ini_get_int(setting::guest_logins) <= 0 || !user_is_guest(name)) return false;
    const Uinf* owner = uinfo_find_name(host_id(), name);
    return !owner || uinfo_is_guest(owner);
}

}  // namespace

bool user_checked_elsewhere(maybe_user user) {
    return auth_using() && !uinfo_getf2(user, user_flag2::internal_auth_user) && !uinfo_is_guest(user);
}

std::string user_login_name(std::string_view typed) {
    if (!user_checked_elsewhere(uinfo_find_name(host_id(), typed))) return str_lower(typed);
    return str_lower(ext_auth_translate_name(typed, false));
}

Uinf* user_find_login(std::string_view typed) {
    return names_one_account(typed) ? uinfo_find_name(host_id(), user_login_name(typed)) : nullptr;
}

std::string user_name_to_type(const Uinf& user) {
    const std::string typed = ext_auth_translate_name(uinfo_user(user), true);
    const Uinf* found = user_checked_elsewhere(user) ? user_find_login(typed) : nullptr;
    return found && found->uid == user.uid ? typed : uinfo_user(user);
}

void user_login(std::string_view name, std::string_view password, chan& c, const login_handler& handler) {
    if (asks_for_guest(name)) return handler(user_guest_login(name, password, c));
    user_password_check(name, password, c, true, handler);
}

void user_password_check(std::string_view name, std::string_view password, chan& c, bool check_ban,
                         const login_handler& handler) {
    const std::string account = user_login_name(name);
    imsg("user_login(%s,***)\n", outside_header_value(account).c_str());
    Uinf* user = uinfo_find_name(host_id(), account);
    const bool elsewhere = user_checked_elsewhere(user);
    if (user && check_ban && user_is_banned(*user)) return handler(banned());
    if (refusal why = user || elsewhere ? user_pass_failed_recently(c, account) : std::nullopt)
        return handler({.message = *why});
    if (elsewhere) return check_elsewhere(name, password, user, c, check_ban, handler);
    handler(check_here(password, user, c));
}

void user_cookie_login(std::string_view cookie, chan& c, const login_handler& handler) {
    if (!auth_ex_cookie_check(cookie, c.id, chan_remote_ip(c))) return handler(too_many_waiting());
    const auto accepted = [](std::string_view text) {
        const text_halves words = str_cut(text, ' ');
        return accepted_elsewhere(words.before, str_until(words.after, " "), "", true);
    };
    await_answer(c, "", accepted, handler);
}

void ext_auth_lookup(std::string_view name, chan& c, const wait_handler_fn& handler) {
    if (auth_ex_lookup(name, c.id)) {
        imsg("auth login on chan %d\n", c.id);
        return wait_park(c, ini_get_time(setting::auth_pop_timeout), 0, name, handler);
    }
    const char* reason =
        auth_word_ok(name) ? lang_get("too many pending authentications") : "User name can not contain spaces";
    handler({.ok = false, .final = false, .arg = c.id, .request = std::string(name), .text = reason});
}

const std::string& user_get_pass(const Uinf& user) {
    const std::string& stored = uinfo_gets(user, user_text::pass);
    return stored == external_password ? uinfo_gets(nullptr, user_text::pass) : stored;
}

bool user_is_banned(const Uinf& user) {
    return uinfo_getf(user, user_flag::banned) && !(auth_is_external() && user_checked_elsewhere(user));
}
