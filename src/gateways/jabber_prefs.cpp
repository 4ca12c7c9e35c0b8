#include "gateways/jabber_prefs.h"

#include <algorithm>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "gateways/jabber_register.h"
#include "gateways/jabber_stanza.h"
#include "gateways/jabber_transports.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr int fields_per_account = 5;

// By transport_status.
constexpr const char* status_words[] = {lang_mark("Not Connected"), lang_mark("Connecting..."), lang_mark("Connected")};

// The networks' own pages come and go, so the link leads to the help, where a site can name those of today.
std::string sign_up_address(std::string_view name) {
    const bool is_public = equal_nocase(name, "ICQ") || equal_nocase(name, "MSN") ||
                           lib_stri_begins_with(name, "Yahoo") || lib_stri_begins_with(name, "AIM");
    return is_public ? tpl_get("cur_help_dir") + "/gateways.htm#account" : "";
}

std::string jabber_tidy_suffix(std::string_view suffix) {
    return str_replace(suffix, "@", "_");
}

// While he is being connected, why the last attempt failed.
std::string reason_for(const transport_user& entry) {
    return entry.status == transport_status::not_connected ? jabber_transport_user_fail_login_msg(entry)
                                                           : entry.failure.value_or("");
}

jabber_account as_configured(jabber_account account) {
    if (const jabber_transport* gateway = jabber_transport_find_suffix(account.suffix)) {
        account.domain = gateway->domain;
        account.name = gateway->name;
        account.subscribe_all = gateway->subscribe_all;
    }
    return account;
}

}  // namespace

bool jabber_user_allowed(int uid) {
    const Uinf* user = uinfo_find(host_id(), uid);
    return user_can_use_jabber_gateways(user) && jabber_username_ok(uinfo_user(user));
}

std::vector<jabber_account> jabber_get_user_prefs(int uid) {
    if (!jabber_user_allowed(uid)) return {};
    const std::vector<std::string> field = lib_fields_decode(user_value_get(uid, "jabber_gateways"), '|');
    const int step = field.empty() ? 0 : str_to_int(field[0]);
    if (step < fields_per_account) return {};

    std::vector<jabber_account> accounts;
    // What stands behind the last "|" is no field: it is empty, or was cut off by the preference's limit.
    for (size_t at = 1; at + fields_per_account < field.size(); at += step) {
        jabber_account each = as_configured({field[at], field[at + 1], field[at + 2], field[at + 3], field[at + 4]});
        const auto same_gateway = [&](const jabber_account& other) { return equal_nocase(other.domain, each.domain); };
        if (!each.domain.empty() && std::ranges::none_of(accounts, same_gateway)) accounts.push_back(std::move(each));
    }
    return accounts;
}

void jabber_transports_tpl_cb(int uid) {
    const std::vector<jabber_account> accounts = jabber_get_user_prefs(uid);
    for (const jabber_transport& gateway : jabber_transports()) {
        const transport_user* entry = jabber_transport_find_uid_by_suffix(uid, gateway.suffix);
        const auto account = std::ranges::find_if(
            accounts, [&](const jabber_account& each) { return equal_nocase(each.suffix, gateway.suffix); });
        const bool is_refused = !entry && account != accounts.end();
        tpl_set("tr_description", lang_oget(gateway.name));
        tpl_set("tr_create_ref", sign_up_address(gateway.name));
        tpl_set("tr_suffix", jabber_tidy_suffix(gateway.suffix));
        tpl_set("tr_address_end", gateway.suffix);
        tpl_set("tr_user_text", lang_oget(gateway.user_label));
        tpl_set("tr_pass_text", lang_oget(gateway.password_label));
        tpl_set("tr_user", entry ? entry->account : is_refused ? account->account : "");
        tpl_set("tr_pass", "");
        tpl_set("tr_status", entry ? lang_get(status_words[int(entry->status)]) : "");
        tpl_set("tr_status2", is_refused ? lang_get("To this gateway your user name is the same as another user's")
                              : entry    ? reason_for(*entry)
                                         : "");
        tpl_show_cb();
    }
}

std::string jabber_parse_form_values() {
    const std::vector<jabber_account> stored = jabber_get_user_prefs(cmd_cur_local_uid());
    std::string accounts;
    for (const jabber_transport& gateway : jabber_transports()) {
        const std::string field = "tr_" + jabber_tidy_suffix(gateway.suffix);
        const std::string account = form_find(field + "_user");
        if (account.empty()) continue;
        std::string password = form_find(field + "_pass");
        for (const jabber_account& old : stored)
            if (password.empty() && equal_nocase(old.suffix, gateway.suffix) && old.account == account)
                password = old.password;
        accounts += "|" + lib_string_encode(gateway.suffix) + "||" + lib_string_encode(account) + "|" +
                    lib_string_encode(password) + "|";
    }
    return accounts.empty() ? "" : std::to_string(fields_per_account) + "|" + accounts;
}
