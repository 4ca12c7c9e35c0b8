// conversation.h: stand-ins for chat rooms, talks and user groups.
// Until they are built, there are none.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct chan;
struct Uinf;

void talk_idle();
void talk_check_present();
void talk_free_all();

// What presence and the rooms' members ask for
constexpr size_t talk_max_before_split = 19'000;  // bytes; a longer transcript becomes an attachment
void talk_tell_state(int hid, int uid, int state);
// idle_seconds is -1 for an arrival or a departure.
void send_update_present(int gid, int hid, int uid, const std::string& display, const std::string& full_name,
                         bool present, int idle_seconds);

// What sessions and the links for guests ask
void talk_lost_connection(int talk_id, int hid, int uid);
int talk_request_style(int talk_id);  // 0: the partner is asked as soon as the talk begins
// Pushes a request that has been queued to the recipient's desktop client.
void cmd_send_talk_request(int from_hid, int from_uid, std::string_view from_display, int talk_id, int hid, int uid);
bool ugroup_can_take_talk(int ugid, int from_hid, int from_uid, std::string_view from_display);  // one of its members
