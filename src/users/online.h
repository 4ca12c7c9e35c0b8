// online.h: presence: who is online, idle or offline, with which status message, and who is told of a change.
//
// The presence of our own users, and on the master that of all users, is part of their records. Any other server
// keeps what it has heard of other servers' users in a table of its own; how it hears of them is online_servers.h.
// Nothing here costs more with more users: a change touches one record and those who watch it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/reserved_ids.h"
#include "users/uinfo.h"

// The numbers stand in users.dat, and go to clients and other servers.
constexpr int presence_offline = uinfo_state_offline;
constexpr int presence_online = 2;
constexpr int presence_idle = 3;
constexpr int presence_unknown = 5;  // his server cannot be asked

constexpr bool presence_is_there(int state) {
    return state == presence_online || state == presence_idle;
}

constexpr int online_ago_unknown = -1;

// ---- Asking

int user_state_get(int hid, int uid);
// For friends an administrator's has its label in front.
std::string user_state_get_status_message(int hid, int uid, bool for_friends);
int user_state_get_online_ago(int hid, int uid);  // seconds; 0 while he is online; or online_ago_unknown
const char* user_state_string(int state);         // in the current language
// The seconds since he last came or went, at least 1; 0 when he never did; online_ago_unknown for nobody.
int cmd_online_ago(maybe_user u);

int user_state_num_online();  // of our own users
int user_state_num_idle();

// ---- Changing

// Saves a change and tells all who are concerned. seconds_ago is how long he has not been online. Without a message
// his status message stays; it ends before the first line end, "<" or ">". False when we should have his record and
// have none, or when the disk refuses: the state has changed even then, the message has not.
bool user_state_set3(int hid, int uid, int state, int seconds_ago, std::optional<std::string_view> message);
bool user_state_set2(int hid, int uid, int state, int seconds_ago);
bool user_state_set(int hid, int uid, int state);

// Tells his logged-in friends, his talks and the other servers; during the shutdown nobody.
void user_state_tell(int hid, int uid, int state, int seconds_ago, const std::string& message,
                     const std::string& friends_message);
void user_state_get_and_tell(int hid, int uid);  // the presence that he has

// ---- Which of our logged-in users watch whom. Adding twice is adding once.

void local_online_add_interest(int local_uid, int hid, int uid);
void local_online_del_interest(int local_uid, int hid, int uid);
std::vector<int> local_online_get_interested(int hid, int uid);  // a copy, as telling one may log another out

// A slave has the master report on a user of another server while somebody here watches him. These two count, so
// each add needs its del. On any other server they do nothing.
void user_state_add_interest(int hid, int uid);
void user_state_del_interest(int hid, int uid);

// ---- At shutdown

void local_online_free();
void user_state_free();
