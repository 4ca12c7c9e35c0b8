// gateways.h: the gateways to other messaging networks: one call for each thing that they must hear of a user,
// whichever kind is on. There are two: Jabber gateway servers (jabber.h) and, in their place, ICQ
// spoken by this server itself (icqm.h).
#pragma once

#include <string_view>

void gateways_user_login(int uid);  // his friends are on his session by now
void gateways_user_logout(int uid);
void gateways_user_state_set(int uid, int state);
void gateways_user_friends_changed(int uid);
void gateways_user_prefs_changed(int uid);

// The presence of one of his friends who is only an address; offline when no gateway knows that one.
int gateways_contact_state(int uid, std::string_view address);
