// link_users.h: users on the link between master and slave: their records, their presence, and searches for them.
// The master keeps the public part of every slave's users in its own table, and answers from there.
#pragma once

#include <string_view>

#include "federation/link.h"

struct Uinf;

// ---- For the users' own code. Without a link they do nothing.

void slave_send_user_details(const Uinf& user);
void slave_tellusabout(int hid, int uid, bool want);  // whether the master is to report his presence
void slave_usertomaster(int hid, int uid, int state, int seconds_ago, std::string_view message);
void master_usertoslave(int slave_hid, int hid, int uid, int state, int seconds_ago, std::string_view message);
void master_tell_name(const Uinf& user);  // the slaves who asked about him
void online_tellthem(int hid, int uid, int state, int seconds_ago, std::string_view message);  // all slaves who asked

// ---- False when the link does not take it.

bool user_state_send(chan& link, int hid, int uid, int state, int seconds_ago, std::string_view message);
bool user_state_send_all_with_hid(chan& link, int hid);  // all who are not offline

// ---- On the master

void master_users_begin(int slave_hid);   // it has logged in, and will say anew who is there and whom it watches
void master_users_forget(int slave_hid);  // it is lost: its users are offline, and it watches nobody

void master_set_user_states(chan& link, const link_message& message);
void tomaster_user_details(chan& link, const link_message& message);
void tomaster_user_updates(chan& link, const link_message& message);
void tomaster_user_search(chan& link, const link_message& message);
void tomaster_user_list(chan& link, const link_message& message);

// ---- On a slave

// After a restore from a backup the master still knows our users who are lost with it. Friends elsewhere go on writing
// to them, so their numbers must not go to others.
void slave_ask_for_lost_users(chan& link);
void toslave_lost_user(chan& link, const link_message& message);
void toslave_user_name(chan& link, const link_message& message);
void toslave_user_states(chan& link, const link_message& message);
void toslave_user_details_confirm(chan& link, const link_message& message);
void toslave_resend_users(chan& link, const link_message& message);
