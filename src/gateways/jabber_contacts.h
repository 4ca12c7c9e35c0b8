// jabber_contacts.h: a user's contacts behind a gateway, and their presence. They are those of his friends whose
// address ends in the gateway's suffix; his list of friends also keeps which of them the gateway has confirmed.
#pragma once

#include "gateways/jabber_users.h"
#include "gateways/xml.h"

// From the friends on his session, so none while he is not logged in. Those who stay keep their state.
void jabber_transport_user_load_contacts(transport_user& entry);
void jabber_transport_user_check_contacts_loaded(transport_user& entry);

void jabber_transport_contacts_lost(transport_user& entry);  // nobody reports their presence any more

void jabber_transport_subscribe_contacts_now(const transport_user& entry);         // asks for their presence
void jabber_transport_clear_all_friends_subscribed_status(transport_user& entry);  // for another account

void jabber_contact_presence(transport_user& entry, xml_element presence);  // no error
int jabber_presence_pak_to_state(const xml_element& presence);

int jabber_get_state(int uid, std::string_view address);  // presence_unknown when that is no contact of his

std::string_view jabber_suffix_of(std::string_view address);  // from the first "@" on; "" without one
// "12345@icq" as the gateway knows him; "" when no Jabber address can hold that name.
std::string jabber_contact_address(const transport_user& entry, std::string_view address);
std::string jabber_sender_address(const transport_user& entry, const xml_element& stanza);  // the other way round
