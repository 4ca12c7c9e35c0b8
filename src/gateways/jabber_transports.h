// jabber_transports.h: the Jabber gateways that the administrator offers, one for each line of the setting
// jabber_gateway. Owns their list, which is made anew at every load of the settings: keep no pointer into it.
#pragma once

#include <span>
#include <string>
#include <string_view>

struct jabber_transport {
    std::string domain;        // the server part of its contacts' Jabber addresses
    std::string connect_host;  // where it is reached: a name or an address, perhaps with ":port"
    std::string suffix;        // how its contacts' addresses end in a list of friends: "@icq"
    std::string name, user_label, password_label;
    bool subscribe_all;  // at every login it is asked for the presence of all contacts, not just of new ones
};

void jabber_transports_init();
void jabber_transports_free();

std::span<const jabber_transport> jabber_transports();
const jabber_transport* jabber_transport_find_suffix(std::string_view suffix);  // the first, in any case; or null
std::string jabber_server_host_fix(std::string_view domain);                    // its connect host, else the domain

// What follows "jg " in the desktop client's server data (docs/formats.md).
std::string jabber_default_transports_client_info();

// ---- For the installer and the settings page

// The values that a new installation gets, from index 0 on; "" behind the last. Their hosts are examples.
const char* install_jabber_gateway_default(int index);

// Defaults of earlier versions. While jabber_gateways_upgrade is on, a line with an old value is read as the new one.
struct jabber_upgrade {
    const char *old_value, *new_value;
};
std::span<const jabber_upgrade> jabber_upgrade_replace();
std::string jabber_get_ini_value(int index);  // a line of jabber_gateway as it is read
