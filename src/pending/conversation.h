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
void ugroup_init();
void ugroup_create_filters();
void ugroup_remove_deleted();
void ugroup_free();
void ugroups_change_hid(int old_hid, int new_hid);

// What the user table asks
bool ugroup_is_member(int ugid, int hid, int uid, bool receivers_only);
void ugroups_join_list(const Uinf& user, std::string_view list, bool force);
void ugroup_del_all_ugroups_of_user(int uid);
bool user_ugroups_change_hid(int uid, int old_hid, int new_hid);  // false on failure; a user in no group is none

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
std::optional<std::string> ugroup_name(int ugid);
bool ugroup_can_take_talk(int ugid, int from_hid, int from_uid, std::string_view from_display);  // one of its members

// What the account pages ask
void r_ugroup_adding(chan& c, bool as_admin);
void ugroup_set_receive_flag(int ugid, int hid, int uid, std::string_view display, bool on);

// What sending a message asks about user groups
constexpr int ugroup_max_filter = 5;
struct umember {
    int hid, uid;  // uid 0 is the default member, -3 an address
    std::string display;
    bool receives, is_ugroup;
};
std::vector<umember> ugroup_members_get(int ugid);
bool ugroup_can_send_to(int ugid, int hid, int uid);
std::string ugroup_filter(int filter);  // its name
bool ugroup_state_filter_match(int state, int filter);
