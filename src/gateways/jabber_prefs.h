// jabber_prefs.h: the preference jabber_gateways, which holds a user's accounts (docs/formats.md), and its part of the
// preferences page.
#pragma once

#include <string>
#include <vector>

struct jabber_account {
    std::string domain, suffix, name;  // of the gateway; as the settings have them, if those know the suffix
    std::string account, password;
    bool subscribe_all = true;
};

bool jabber_user_allowed(int uid);                           // he has the right, and a name that fits into an address
std::vector<jabber_account> jabber_get_user_prefs(int uid);  // one for each domain; none when he is not allowed

void jabber_transports_tpl_cb(int uid);  // a row for each gateway: see prefs_gateways.htm
// The preference as the current user's form has it. An empty password field keeps that of an unchanged account.
std::string jabber_parse_form_values();
