// federation.h: stand-ins for the Jabber and ICQ gateways.
#pragma once

#include <string>
#include <string_view>

#include "core/chan.h"
#include "messages/umsg_deliver.h"

// Gateways
void jabber_init();
void jabber_ini_loaded();
void jabber_idle();
void jabber_every_minute();
void jabber_delayed_message_free_all_and_deliver_now();
void jabber_free_all();
void icqm_init();
void icqm_init_test();
void icqm_ini_loaded();
void icqm_every_second();
void icqm_lookup_cache_clear();
void icqm_free_all();
void jabber_user_friends_changed(int uid);
void icqm_user_friends_changed(int uid);
int jabber_get_state(int uid, std::string_view address);  // of a contact of that user; presence_unknown for none
int icqm_get_state(int uid, int number);
int icqm_num_from_email(std::string_view address);  // 0 for any other address, and while the gateway is off

// What the gateways hear of presence and preferences, and their part of the preference page
bool icq_enabled();
void icqm_user_set_state(int uid, int state);
void icqm_user_prefs_changed(int uid);
void jabber_user_state_set(int uid, int state);
void jabber_user_prefs_changed(int uid);
void jabber_transports_tpl_cb(int uid);
std::string jabber_parse_form_values();  // the new value of the preference jabber_gateways

// What the gateways hear of sessions
void icqm_user_login(int uid);
void icqm_user_logout(int uid);
void jabber_user_login(int uid);
void jabber_user_logout(int uid);

// Messages to other servers and networks
bool jabber_is_jabber_user(int uid, std::string_view address);
umessage_result jabber_send_message(int uid, std::string_view address, const umessage_parameters& request);
// When it has gone out, cmd_send_icq_message_cb tells later whether it has arrived.
umessage_result icqm_send_message(int uid, int number, const umessage_parameters& request, int chan_id,
                                  int delivery_id);
