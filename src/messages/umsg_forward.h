// umsg_forward.h: instant messages that leave the server as mail: to an outside address, to a phone through a
// gateway, or as the copy that a recipient has asked for. Owns the limit on such copies.
// A message that has passed through mail too often is not mailed again.
#pragma once

#include "messages/umsg_deliver.h"

// ---- For the delivery, which has checked the request

umessage_result umsg_send_outside(const umessage_parameters& request);  // to its address, which is no user's name
// Whether so many mails with the request's text and files find room in the queue. Ask before the first is sent.
refusal umsg_check_room(const umessage_parameters& request, size_t mails);
// Mails the user a copy if his preferences ask for one. A result when that copy takes the place of the message.
std::optional<delivery> umsg_forward_copy(const umessage_parameters& request, int uid);

// ---- Mail

std::string umsg_get_from_email(int hid, int uid);           // where replies to that user go; "" for a stranger
std::string user_outgoing_subject();                         // of a mail whose message has none
bool user_match_outgoing_subject(std::string_view subject);  // in any of our languages

// ---- Phones, by the settings phone_gateway and phone_remove

bool user_phone_gateways_exist();  // and mail can be sent
bool user_is_phone_number(std::string_view address);
std::optional<std::string> user_phone_to_email(std::string_view number);  // nothing when no gateway serves it
