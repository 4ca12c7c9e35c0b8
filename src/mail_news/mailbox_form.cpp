#include "mail_news/mailbox_form.h"

#include <algorithm>
#include <array>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/ini.h"
#include "mail_news/check_email.h"
#include "mail_news/mailbox_account.h"
#include "users/online.h"
#include "users/pref_sections.h"
#include "users/user_prefs.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/tpl.h"

namespace {

std::string to_dummy(const std::string& password) {
    return std::string(password.size(), '#');
}

std::vector<check_email_account> listed_accounts(const pref_set& prefs) {
    std::vector<check_email_account> accounts;
    for (int slot = 1; slot <= check_email_slots; slot++) {
        const std::string& value = user_pref_get(prefs, check_email_slot_name(slot));
        if (!value.empty() && !value.starts_with(removed_account)) accounts.push_back(check_email_from_pref(value));
    }
    return accounts;
}

void check_email_hprint(const char* name, const check_email_account& account) {
    const std::string fields = str_format("%s:%s:%s:%d:%d:%d:%d:%d:%s:", lib_string_encode(account.host).c_str(),
                                          lib_string_encode(account.user).c_str(), to_dummy(account.password).c_str(),
                                          account.enabled, account.notify_offline, account.send_full_message,
                                          account.interval_s, account.imap, lib_string_encode(account.rules).c_str());
    hprintf("%s %s\r\n", name, lib_string_encode(fields).c_str());
}

struct page_field {
    const char* name;
    std::string value;
};

std::array<page_field, 8> page_fields(const check_email_account& account) {
    const auto checked = [](bool on) { return on ? "checked" : ""; };
    return {{{"host", account.host},
             {"user", account.user},
             {"pass", to_dummy(account.password)},
             {"match", account.rules},
             {"enabled", checked(account.enabled)},
             {"notify_offline", checked(account.notify_offline)},
             {"send_full_message", checked(account.send_full_message)},
             {"interval", std::to_string(account.interval_s)}}};
}

void set_page_variables(std::vector<check_email_account> entries) {
    const int accounts = static_cast<int>(entries.size());
    if (accounts < check_email_slots) entries.push_back(default_ce());
    std::string options, values;
    for (int i = 0; i < std::ssize(entries); i++) {
        const std::string label = i < accounts ? entries[i].host + " - " + entries[i].user
                                               : str_format("<%s>", lang_get("Add Email Account"));
        str_appendf(options, "<option value=\"ce_%d\"%s>%s</option>\r\n", i + 1, i == 0 ? " selected" : "",
                    lib_html_encode(label).c_str());
        for (const auto& [name, value] : page_fields(entries[i])) {
            str_appendf(values, "<input type=hidden name=\"ce_%s_%d\" id=\"ce_%s_%d\" value=\"%s\">\r\n", name, i + 1,
                        name, i + 1, lib_html_encode(value).c_str());
            tpl_set(str_format("ce_%s_%d", name, i), value);
            if (i == 0) tpl_set2("ce_", name, value);
        }
    }
    tpl_set("ce_options", options);
    tpl_set("ce_values", values);
}

void read_fields(check_email_account& account, int position) {
    const auto field = [position](const char* name) { return form_findi(name, position); };
    account.host = field("ce_host");
    account.user = field("ce_user");
    if (field("ce_pass") != to_dummy(account.password)) account.password = field("ce_pass");
    account.rules = field("ce_match");
    account.enabled = !field("ce_enabled").empty();
    account.notify_offline = !field("ce_notify_offline").empty();
    account.send_full_message = !field("ce_send_full_message").empty();
    account.interval_s = std::max(str_to_int(field("ce_interval")), ini_get_int(setting::check_email_min_interval));
}

const preference_section_row mailboxes({
    .show = check_email_tpl_set,
    .take =
        [](pref_set& prefs, bool) {
            if (form_def("is_check_email")) check_email_tpl_get(prefs);
        },
    .saved =
        [](int uid, bool all) {
            if (all || form_def("is_check_email")) check_email_prefs_updated(uid, user_state_get(host_id(), uid));
        },
});

}  // namespace

void check_email_tpl_set(int uid, bool for_client) {
    if (!ini_true(setting::check_email_enabled)) return;
    const std::vector<check_email_account> accounts = listed_accounts(user_prefs_get(uid));
    if (!for_client) return set_page_variables(accounts);
    hprintf("pref_ce_enabled %d\r\n", check_email_slots);
    check_email_hprint("pref_ce_default", default_ce());
    for (const check_email_account& account : accounts) check_email_hprint("pref_ce_value", account);
}

void check_email_tpl_get(pref_set& prefs) {
    if (!ini_true(setting::check_email_enabled)) return;
    std::vector<check_email_account> accounts = listed_accounts(prefs);
    accounts.resize(check_email_slots);
    for (int slot = 1; slot <= check_email_slots; slot++) {
        check_email_account& account = accounts[slot - 1];
        read_fields(account, slot);
        const std::string name = check_email_slot_name(slot);
        if (!account.host.empty())
            user_pref_set(prefs, name, check_email_to_pref(account));
        else if (!user_pref_get(prefs, name).empty())
            user_pref_set(prefs, name, removed_account);
    }
}
