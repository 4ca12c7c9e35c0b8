// jabber_register.h: the life of an account at a gateway. Registering hands the gateway the user's name and password
// on the other network; from then on his presence logs him in and out there. After an error, and after anything that
// the gateway needs time for, the entry waits, and sends nothing until jabber_each_user_every_5_seconds ends the wait.
#pragma once

#include "gateways/jabber_stream.h"
#include "gateways/jabber_users.h"

// ---- From the user's side

// Makes his entries match his preference jabber_gateways: registers, changes and unregisters.
void jabber_transport_parse_prefs(int uid);
void jabber_transport_user_state_changed(transport_user& entry, int state);
std::string jabber_transport_user_fail_login_msg(const transport_user& entry);  // "" while it is connected

// ---- From the gateway's

transport_user* jabber_entry_addressed(const xml_element& stanza);  // of its recipient, at the gateway that sent it
void jabber_refuse_unknown_recipient(xml_element stanza);

void jabber_registration_iq(transport_user& entry, xml_element iq, stanza_origin origin);  // may delete the entry
void jabber_gateway_presence(transport_user& entry, xml_element presence, stanza_origin origin);  // not a contact's
void jabber_registration_lost(transport_user& entry);  // the gateway does not know him: he registers again

// ---- Timers

void jabber_each_user_every_5_seconds();
void jabber_send_offline_after_restart();
void jabber_send_online_for_all_users();
