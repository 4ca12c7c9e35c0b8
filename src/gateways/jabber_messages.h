// jabber_messages.h: instant messages to and from contacts behind a Jabber gateway.
//
// Owns the names of strangers, as their vCards give them, and the messages that wait a few seconds for such a name.
#pragma once

#include "gateways/jabber_stream.h"
#include "messages/umsg_deliver.h"

// ---- Going out

// Whether the address ends in a gateway's suffix, even if this user has no account there.
bool jabber_is_jabber_user(int uid, std::string_view address);
// Success means that it is on its way. If it does not arrive, the sender gets a notice later.
umessage_result jabber_send_message(int uid, std::string_view address, const umessage_parameters& request);

// ---- Coming in

constexpr std::string_view jabber_id_lookup_name = "lookup_name";

void jabber_server_message(xml_element message, stanza_origin origin);  // bounces what cannot be delivered
void jabber_lookup_name_result(const xml_element& iq);

void delayed_messages_expire();  // once a second
void jabber_delayed_message_free_all_and_deliver_now();
void jabber_display_name_cache_clear();
