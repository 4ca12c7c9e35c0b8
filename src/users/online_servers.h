// online_servers.h: presence between the servers of one installation. The server links call it.
//
// A slave asks the master for those users of other servers whom its own users watch (user_state_add_interest in
// online.h). The master notes who asked for whom, and relays each change. Presence travels as the lines of the data
// message "user_states" (docs/formats.md).
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct chan;
struct Uinf;

// ---- The message

std::string user_state_line(int hid, int uid, int state, int seconds_ago, std::string_view message);  // with its LF
std::string user_state_lines_with_hid(int hid);     // all users of that server who are not offline
void user_state_apply_line(std::string_view line);  // one that is too short is ignored

// ---- On the master

bool online_tellme(int server_hid, int hid, int uid, bool add);  // whether that server is told of him from now on
std::vector<int> online_servers_interested(int hid, int uid);
void user_state_expire(int server_hid);  // that slave is lost: its users are offline, which is not saved
void user_state_expire_one(Uinf& user);  // the same for one record of the table
void online_free_all();

// ---- On a slave

bool user_state_is_watched(int hid, int uid);
void user_state_set_name(int hid, int uid, std::string_view display);  // of one who is watched
std::string user_state_get_name(int hid, int uid);                     // "" when it is not known
void user_state_request_updates(const chan* master_link);  // after logging in there, for all who are watched
void user_state_expire_remote();                           // the master is lost: nothing is known of anybody elsewhere
