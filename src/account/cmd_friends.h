// cmd_friends.h: the current user's friends, and those whom he ignores, as pages and as rows of other pages.
// The lists themselves are in users/friends.h.
#pragma once

#include <string>

#include "users/uinfo.h"

struct chan;

// A row for each friend, by name: friend_hid, friend_uid, friend_display, friend_full (his user name or address),
// friend_state, friend_state_name, friend_status, friend_ago (a text), friend_ago_seconds, friend_flags,
// friend_hot_key, friend_contacted, friend_ref, send_ref, is_online.
void r_friends_cb();
void r_ignore_cb();  // ignore_hid, ignore_uid, ignore_display, ignore_address
// "" unless he is offline, and we know when he was last here. His record may be unknown.
std::string friend_absence_text(maybe_user user, int state, int seconds_ago);

// The variables "message" (bad news) and "notice" (good news) may be set before.
void cmd_friends(chan& c);
void cmd_friends2(chan& c);  // online and offline apart; with the field "is_changing", the form that edits them
