// jabber.h: the Jabber gateways as a whole: their start, timers and end, and what they hear of our users.
//
// Users reach other networks through gateway servers that speak Jabber. Towards those this server is a Jabber server
// itself, on which every user has an address. jabber_stream.h carries the stanzas; this file hands each to its module.
#pragma once

// ---- For the shell

void jabber_init();
void jabber_ini_loaded();
void jabber_idle();  // once a second
void jabber_every_minute();
void jabber_free_all();

// ---- For gateways.h. They do nothing while the gateways are off.

void jabber_user_login(int uid);
void jabber_user_state_set(int uid, int state);
void jabber_user_prefs_changed(int uid);
void jabber_user_friends_changed(int uid);
