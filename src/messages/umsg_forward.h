// umsg_forward.h: instant messages that leave the server as mail: to an outside address, to a phone through a
// gateway, or as the copy that a recipient has asked for. Owns the gateway list and the limit on such copies.
#pragma once

#include "messages/umsg_deliver.h"

struct umsg_mail_head {
    std::string envelope;  // where it goes: an address, with or without a name
    std::string to, from, subject;
};

// Queues the message as mail. False also when it has passed through mail too often, or the address is unfit.
[[nodiscard]] bool umsg_send_email(const umsg_mail_head& head, const umessage_parameters& request);
std::string umsg_get_from_email(int hid, int uid);  // where replies to that user go; "" for a stranger

std::string user_outgoing_subject();                         // of a mail whose message has none
bool user_match_outgoing_subject(std::string_view subject);  // in any of our languages

// ---- Phones

void umsg_phone_gateways_create();  // from the settings, whenever they are loaded
bool user_phone_gateways_exist();   // and mail can be sent
bool user_is_phone_number(std::string_view address);
std::optional<std::string> user_phone_to_email(std::string_view number);  // nothing when no gateway serves it

// ---- Copies for the recipient

struct umsg_forward {
    std::string address;
    bool is_phone = false;
    bool instead_of_storing = false;
};

// Where the user's preferences send a copy of such a message now. A copy by mail is counted against his limit.
std::optional<umsg_forward> umsg_send_as_email(int uid, int priority, umsg_type type);
