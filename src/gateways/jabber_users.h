// jabber_users.h: our users' accounts at the gateways: one entry for each user and gateway.
//
// Owns the entries and their file work/tu.dat (docs/formats.md). An entry stays where it is until it is deleted.
// What happens to one is in jabber_register.h, jabber_contacts.h and jabber_messages.h.
#pragma once

#include <ctime>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/lib_text.h"
#include "users/online.h"

struct jabber_contact {
    std::string name;  // "12345@icq"
    int state = presence_unknown;
    bool subscribed = false;  // the gateway has confirmed that it reports his presence
};

// The numbers go to the desktop client.
enum class transport_status { not_connected = 0, connecting = 1, connected = 2 };

struct transport_user {
    // Stored
    std::string user_name;             // of our user
    std::string domain, suffix, name;  // of the gateway
    std::string account, password;     // on the other network
    bool registered = false;           // the gateway has accepted those
    bool available_sent = false;       // the last presence that it got from us
    bool removal_pending = false;      // it has been asked to forget them, and has not answered yet

    int record_index = 0;
    bool subscribe_all = true;

    transport_status status = transport_status::not_connected;
    std::optional<std::string> failure;  // why it is not connected; none while the first attempt lasts
    time_t connecting_since = 0, connected_at = 0;

    // What holds presence back
    bool offline_pending = false;  // the gateway still has him online from before our restart
    time_t wait_end = 0;           // 0: he is not waiting
    int retry_interval_s = 0;
    time_t last_reg_request = 0, last_correction = 0;

    std::vector<jabber_contact> contacts;
    text_map<size_t> contact_at;  // by the name's jabber_fold
    bool contacts_loaded = false;
    bool contacts_subscribed = false;  // since he last went offline
};

// ---- Finding. Names, domains and suffixes match in any case.

// Two of our users may have one name to a gateway ("Ärger" and "ärger"): then the first to have an account there keeps
// it, and the other gets none.
transport_user* jabber_transport_find_user(std::string_view user_name, std::string_view domain);
transport_user* jabber_transport_find_uid_by_suffix(int uid, std::string_view suffix);  // none that is being removed
std::vector<transport_user*> jabber_get_transports_for_user(int uid);
bool jabber_transport_is_used(std::string_view domain);  // anybody has an account there
void jabber_transport_users_for_each(const std::function<void(transport_user&)>& visit);  // which deletes none

int jabber_user_to_uid(const transport_user& entry);  // 0 when no user has that name any more

// ---- Changing. What the disk refuses is logged, and written again by jabber_transport_remove_invalid_entries.

transport_user& jabber_transport_user_add(std::string_view user_name, std::string_view domain);  // not yet saved
void jabber_transport_user_save(const transport_user& entry);
void jabber_transport_user_delete_entry(transport_user& entry);

// ---- The file

void jabber_transport_users_load();
void jabber_transport_remove_invalid_entries();  // writes it anew, if it has deleted records or lacks a change
void jabber_free_transport_users();

constexpr size_t transport_user_record_bytes = 500;

std::string jabber_transport_user_to_bf(const transport_user& entry);  // fields that do not fit are cut
std::optional<transport_user> jabber_transport_user_parse(std::string_view record);
