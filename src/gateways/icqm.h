// icqm.h: the ICQ gateway. A user who has an ICQ account in his preferences is logged in to ICQ while he is logged in
// here; his friends whose address is a number and "@icq" are his contacts there.
//
// Owns a record for each such user. The protocol is icq.h; messages are in icqm_messages.h. The gateway works only
// when it was on at the start; while a reload has it switched off, everything here stands still.
#pragma once

#include <ctime>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/tcplib.h"

struct icq_session;

// No public server speaks this version any more, so the address is one that is reserved for examples.
inline host_and_port icq_login_server{"192.0.2.1", 4000};

bool icq_enabled();  // the setting of that name is on, and jabber_gateways_enabled is off

// Of "12345@icq" or "Name <12345@icq>"; 0 for any other address, and while the gateway is off.
int icqm_num_from_email(std::string_view address);
std::string icqm_create_email(unsigned number);

// ---- For the shell

void icqm_init();
void icqm_every_second();
void icqm_free_all();

// ---- For gateways.h

void icqm_user_login(int uid);
void icqm_user_logout(int uid);
void icqm_user_set_state(int uid, int state);
void icqm_user_friends_changed(int uid);
void icqm_user_prefs_changed(int uid);
int icqm_get_state(int uid, int number);  // presence_unknown when that is no contact of his

// ---- For icqm_messages.h

struct icqm_account {
    int number = 0;
    std::string password, display;
    bool operator==(const icqm_account&) const = default;
};

struct icqm_contact {
    std::string display;
    int state;
};

struct icqm_user {
    int uid;
    icqm_account account;
    std::unordered_map<unsigned, icqm_contact> contacts = {};  // by number
    icq_session* session = nullptr;                            // from a login attempt to its refusal
    bool password_wrong = false;
    time_t connected_since = 0, next_attempt = 0;
};

bool icqm_running();
icqm_user* icqm_find_user(int uid);  // null also while the gateway is off
bool icqm_is_connected(const icqm_user& user);
