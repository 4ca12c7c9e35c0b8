#include "mail_news/mailbox_account.h"

#include <algorithm>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/xlate.h"
#include "core/ini.h"
#include "users/popauth.h"

namespace {

constexpr size_t max_host_bytes = 99, max_login_bytes = 49, max_rules_bytes = 999;

std::string one_line(std::string_view text, size_t max_bytes) {
    return stringwidth(str_until(text, "\r\n"), max_bytes);
}

struct default_server {
    bool enabled = false, takes_user = true, takes_password = true;
    std::string host;
};

std::optional<default_server> find_default_server() {
    std::string_view given = ini_get(setting::check_email_default_server);
    if (given.empty()) {
        const std::string& domain = ini_get(setting::email_add);
        if (!domain.empty() && domain != "0" && domain != "1") return default_server{.host = domain};
        if (auth_is_pop()) return default_server{.host = ini_get(setting::auth_pop_host)};
        return {};
    }
    default_server server;
    for (bool* flag : {&server.enabled, &server.takes_user, &server.takes_password}) {
        const text_halves halves = str_cut(given, ' ');
        if (!lib_is_number(halves.before)) return {};
        *flag = str_to_int(halves.before) != 0;
        given = halves.after;
    }
    server.host = given;
    return given.empty() ? std::nullopt : std::optional(server);
}

}  // namespace

std::string check_email_slot_name(int slot) {
    return "check_email_" + std::to_string(slot);
}

std::string check_email_to_pref(const check_email_account& account) {
    std::string value = str_format("2|%d|%d|%d|%d|%d|%d|", account.enabled, account.from_defaults, account.interval_s,
                                   account.imap, account.notify_offline, account.send_full_message);
    const auto add = [&value](std::string_view field) { value.append(lib_string_encode(field)).append("|"); };
    const std::string user = one_line(account.user, max_login_bytes);
    add(one_line(account.host, max_host_bytes));
    add(user);
    add(xlate_encrypt_password(user, one_line(account.password, max_login_bytes), true));
    add(std::to_string(account.seen.size()));
    add(utf8_cut(str_replace(str_replace(account.rules, "\r", " "), "\n", " "), max_rules_bytes));
    for (const std::string& uidl : account.seen) add(uidl);
    return value;
}

check_email_account check_email_from_pref(std::string_view value) {
    value = value.substr(0, value.rfind('|') + 1);  // a field without its bar was cut short
    const auto text = [&value] { return strtok_alt_and_decode(value, '|').value_or(""); };
    const auto number = [&text] { return str_to_int(text()); };
    const int version = number();
    if (version != 1 && version != 2) return {};

    check_email_account account;
    account.enabled = number();
    account.from_defaults = number();
    account.interval_s = std::max(number(), ini_get_int(setting::check_email_min_interval));
    account.imap = number();
    account.notify_offline = number();
    account.send_full_message = number();
    account.host = one_line(text(), max_host_bytes);
    account.user = one_line(text(), max_login_bytes);
    account.password = one_line(xlate_decrypt_password(account.user, text(), true), max_login_bytes);
    if (version == 1) account.seen.push_back(text());
    const int count = version == 1 ? 0 : std::clamp(number(), 0, int{max_seen_uidls});
    account.rules = utf8_cut(text(), max_rules_bytes);
    for (int i = 0; i < count; i++) account.seen.push_back(text().substr(0, max_uidl_bytes));
    std::erase(account.seen, "");
    return account;
}

check_email_account default_ce() {
    check_email_account account{.enabled = true, .interval_s = 60};
    std::string_view rest = ini_get(setting::check_email_defaults);
    const auto take = [&rest](auto& field) {
        const text_halves halves = str_cut(rest, ' ');
        if (halves.found) field = str_to_int(halves.before);
        rest = halves.after;
    };
    take(account.interval_s);
    take(account.notify_offline);
    take(account.send_full_message);
    take(account.imap);
    account.rules = rest;
    return account;
}

std::optional<check_email_account> check_email_first_account(std::string_view name, std::string_view password,
                                                             std::string_view address) {
    check_email_account account = default_ce();
    account.from_defaults = true;
    if (const std::optional<default_server> server = find_default_server()) {
        if (server->takes_password && password.empty()) return {};
        account.enabled = server->enabled;
        account.host = server->host;
        if (server->takes_user) account.user = name;
        if (server->takes_password) account.password = password;
        return account;
    }
    const text_halves halves = str_cut(address, '@');
    if (!halves.found) return {};
    account.user = halves.before;
    account.host = halves.after;
    return account;
}
