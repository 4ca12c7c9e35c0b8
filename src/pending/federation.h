// federation.h: stand-ins for master and slave servers, the hosts table and the Jabber and ICQ gateways.
// Until they are built, no other server is known.
#pragma once

#include <string>
#include <string_view>

#include "core/chan.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"
#include "hosts/must_tell.h"
#include "messages/umsg_deliver.h"

// Server links
void slave_read(chan& c);   // a message from the master; answers to requests go to master_wait_results
void master_read(chan& c);  // a message from a slave
void slave_idle();
void master_idle();
void slave_recheck_ini_vals();
void slaves_load();
void slaves_free();
bool slaves_exist();
void slaves_check_max_groups();
bool slaves_resend_all();

// Groups between servers
struct gdat;
void send_group(const gdat& group);
void send_group_update(const gdat& group);
int get_max_groups_for(int hid);
int get_groups_used_by(int hid);
bool slave_isloggedin();
bool master_tellslave(int hid, std::string_view message, std::string_view data);

// Hosts and their queues
void hosts_reload_from_slaves();
void hosts_check_reload();
void dns_init();
void dns_free();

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

// Asking other servers, and being asked
chan* get_master_chan();
void slave_send_user_details(const Uinf& user);  // to the master, if there is a link
bool slave_send_dataid(chan& link, std::string_view message, int request_id, std::string_view data);
void tomaster_login_request(chan& c);  // these two answer on the connection themselves
void tomaster_login_now(chan& c);

// Presence between servers
bool slave_send_data(chan& link, std::string_view message, std::string_view data);
void slave_tellusabout(int hid, int uid, bool want);
void slave_usertomaster(int hid, int uid, int state, int seconds_ago, std::string_view message);
void master_usertoslave(int slave_hid, int hid, int uid, int state, int seconds_ago, std::string_view message);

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
