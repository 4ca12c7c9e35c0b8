// sub.h: the groups and chat rooms, of any server, to which a user of ours has subscribed: sub.dat in his directory,
// and while he is logged in also loggedin_entry::subs. This is his side of a membership; the group's is member.h.
// Also here: the groups to which every new user is subscribed (autosub.cpp).
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "discussions/member_record.h"
#include "web/turns.h"

struct Uinf;

struct sub_rec {
    int32_t hid = 0, gid = 0;  // the group
    int32_t last_item = 0;     // the last that he has seen
    bool sendmail = false, send_im = false, auto_open = false;
    bool delete_it = false;  // only in the file: no list that comes from here has such a record

    bool operator==(const sub_rec&) const = default;
};

// ---- Reading

std::vector<sub_rec> sub_get(int uid);   // oldest first
std::vector<sub_rec> sub_read(int uid);  // from the file, for a login
std::optional<sub_rec> sub_find(int uid, int hid, int gid);
int sub_last_seen(int uid, int hid, int gid);  // 0 without a subscription
bool sub_get_auto_open(int uid, int hid, int gid);

// ---- Changing. True when it is stored, also if it was before.

constexpr int keep_last_item = -1;

// Makes, changes or (with delete_it) ends a subscription. The server of a user who is not ours is told through the
// must-tell queue; the group must be ours then.
bool sub_do(int user_hid, int uid, int group_hid, int gid, const group_choices& choices,
            int last_item = keep_last_item);
// The same for many groups of one of our users, who may be new to any of them: all in one write, or none.
bool sub_do_all(int uid, std::span<const sub_rec> changes);
bool sub_set_email(int uid, int hid, int gid, bool on);  // false without a subscription

// Both sides of the membership in each of our groups in a list such as "3,7,12". His choices stay, where he had any.
void groups_join_list(const Uinf& user, std::string_view gids);

void sub_del_all(int uid);         // his memberships end too
turn_work sub_leave_all(int uid);  // the same of a user whose account is gone; a second call goes on with it
bool sub_change_hid(int uid, int old_hid, int new_hid);  // false on failure; a user without subscriptions is none

// ---- Automatic subscriptions, kept in autosub.dat

void autosub_load();
bool autosub_check(int hid, int gid);
bool autosub_check_open(int hid, int gid);                    // and it opens by itself
bool autosub_set(int hid, int gid, bool on, bool auto_open);  // false: it holds, but could not be saved
void autosub_do(int uid);                                     // for a new user
bool autosub_change_hid(int old_hid, int new_hid);
