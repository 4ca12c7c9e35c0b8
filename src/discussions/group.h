// group.h: the life of a group: made and changed from a form, its items and files numbered, deleted.
// A gid without a host id is that of a group of this server.
#pragma once

#include <optional>
#include <string>

#include "base/emsg.h"
#include "discussions/group_index.h"

// ---- Making and changing

struct group_add_result {
    int gid = -1;  // -1: nothing was stored, and `error` says why in the user's language
    std::string error;
};
constexpr int new_group = -1;
// The options are the fields of group_info, "usenet" (the news name) and "ugroup". A flag that is absent goes off,
// "isgroup" too. The form of the news name and the user's right to do this are the caller's to check.
group_add_result group_add(const group_options& options, int gid = new_group);

// Once, after an upgrade: marks the groups that an administrator had given a name like webmaster, while anybody could.
void group_mark_named_by_admin();

int group_last_gid();  // the last id given out

// ---- Numbers for items and files. -1 for an unknown group, or when the disk refuses.

int group_get_next_id(int gid);  // the number that the next item gets; item_put_tof takes it
int group_fadditem(int gid);

bool group_setmin(int gid, int n);             // after expiry: items below n are gone. It never goes down.
bool group_lower_tot(int gid, int num_items);  // after items were deleted

// ---- Reading. 0 or nothing for an unknown group.

struct item_range {
    int min, max, tot;
};
std::optional<item_range> group_getrange(int hid, int gid);
int group_get_upto(int hid, int gid);  // its last item, `max`; not the field `upto`
int group_getdays(int hid, int gid);
int group_first_not_accepted(int hid, int gid);  // put right first, when that item is gone
bool group_show_ratings(int gid);
void group_debug_scan(int gid, print_fn print);  // the thread links of all its items

// ---- What others keep in the record. False for an unknown group, or when the disk refuses.

bool group_set_users(int gid, int count);
bool group_setupto(int hid, int gid, int n);  // the field `upto`
bool group_set_thread_upto(int hid, int gid, int n);
int group_get_thread_upto(int hid, int gid);
bool group_set_nntp_offset(int gid, int n);  // so that its last item is article n; false too unless n is above `max`

// ---- Deleting

// The group is gone at once; the items and members of one of ours follow in turns. False as above.
bool group_delete(int hid, int gid);
void group_resume_deletions();  // at the start: those that a stop has cut short
// Daily, in turns: deletes the chat rooms that are empty and not persistent, then compacts groups.dat.
void group_trim_empty();

// ---- Whole servers (group_hosts.cpp)

bool group_change_hid(int old_hid, int new_hid);            // at the start, before group_init
void host_clear_up_to_date(int hid);                        // a master has lost that slave
void group_remote_clear_up_to_date();                       // at the start, and when a slave has lost its master
void group_delete_last_groups_of_host(int hid, int count);  // the newest; he is told "group_rejected" of each
void group_delete_all_groups_of_host(int hid);
