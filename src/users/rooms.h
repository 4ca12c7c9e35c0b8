// rooms.h: who is present in each chat room of this server. Kept in memory only: a start finds all rooms empty.
//
// Arrivals, departures and idle times are announced to the room, and whoever leaves gets his transcript. Either may
// close a connection and so make somebody else leave: keep no pointer to a member across such a call. When many leave
// at once most of them are announced, and get their transcripts, later, between other requests.
#pragma once

#include <compare>
#include <ctime>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct chan;

struct member_id {
    int hid, uid;

    auto operator<=>(const member_id&) const = default;
};

struct online_entry {
    int hid = 0, uid = 0;
    std::string display, full_name;
    chan* push_chan = nullptr;  // null for a browser that polls; whoever closes it calls online_leave
    bool shows_users = false;   // he may see who is present

    time_t entered = 0;
    int enter_point = 0;  // the room's last item at that time: he sees those after it
    int leave_point = 0;  // its last one when he left
    time_t last_heard = 0;
    time_t idle_since = 0;  // 0: he is not idle

    std::map<member_id, bool> ignores;  // in this room, whatever his ignore list says
};

// How many are present with him; nothing when the room is full. Of one who is present already, only the time when he
// was last heard changes, and his connection if one is given.
std::optional<int> online_enter(int gid, int hid, int uid, std::string_view display, std::string_view full_name,
                                chan* push_chan, bool shows_users);
// `then`, perhaps only later, gets the message id of his transcript; 0 for none.
void online_leave(int gid, int hid, int uid, std::function<void(int transcript)> then = {});
void online_leave_everywhere(int hid, int uid);
void online_write_transcripts(int hid, int uid);  // those of rooms that he has left, and has not got yet
// Now and then: those without a connection who were silent for chat_timeout leave, and, in turns, those who may not be
// there.
void online_trim(bool (*may_enter)(int gid, int hid, int uid) = nullptr);
void online_leaveall();          // at shutdown: transcripts, but no announcements
bool online_is_in_use(int gid);  // somebody is present, or has yet to get his transcript

std::vector<member_id> online_start(int gid);  // newest first: for a walk, which finds each anew
const online_entry* online_find(int gid, int hid, int uid);
std::string online_display(int gid, int hid, int uid);  // these two are "" and 0 when he is not present
int online_get_enter_point(int gid, int hid, int uid);

// These two are false when he is not present.
bool online_set_idle_time(int gid, int hid, int uid, int seconds);  // 0: he is active again
bool online_ignore(int gid, int hid, int uid, int other_hid, int other_uid, bool ignoring);

enum class room_ignoring { not_said = 0, yes = 1, no = 2 };
room_ignoring online_is_ignoring(int gid, int hid, int uid, int other_hid, int other_uid);
// By his mark in that room, and without one by his ignore list.
bool cmd_is_ignoring_user(int gid, int hid, int uid, int other_hid, int other_uid);
