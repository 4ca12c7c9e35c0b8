// user_table.h: all users in memory, ours and those known from other servers: finding, walking, saving, deleting.
//
// Owns the records. A pointer to one is good until the server stops: a save changes the record where it lies, and
// a deleted user who leaves the table stays readable, marked as deleted. Only counters and `state` are changed through
// such a pointer; everything else by saving a copy.
#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "users/uinfo.h"

// ---- Finding. Null when there is no such user.

Uinf* uinfo_find(int hid, int uid, bool even_deleted = false);
Uinf* uinfo_find_name(int hid, std::string_view name, bool even_deleted = false);  // in any case; the living first
void user_for_each_mailed_at(std::string_view address, const std::function<bool(Uinf&)>& visit);  // ours, until false

// Those whose name differs from that one in the case of letters only, in any alphabet; until false. No new account
// gets a user name that is like another's. But some of earlier releases have, and uinfo_find_name tells them apart.
void user_for_each_named_like(std::string_view name, const std::function<bool(Uinf&)>& visit);  // only ours
void user_for_each_displayed(std::string_view name, const std::function<bool(Uinf&)>& visit);  // or with that full name
bool user_name_is_taken(std::string_view name);
std::optional<Uinf> uinfo_find_dup(int hid, int uid, bool even_deleted = false);

int users_num_total();  // of all servers; neither count includes the deleted
int users_num_total_local();
int user_num_local();           // the same
int get_max_host_uid(int hid);  // the highest id seen of that server; 0 for none
int user_first_local_uid();     // the lowest of ours that is neither deleted nor a guest; -1 for none
void user_refind_first_user();  // after that user has gone; vars.first_uid follows when its user has gone too
void user_status_log(print_fn print);

// ---- Walking, by host id and then user id. Users may be saved, added and deleted between and during the steps.

struct user_walk {
    int hid = 0, uid = 0;  // the next step begins with the first user from here on
};

Uinf* user_walk_next(user_walk& walk);  // deleted users too; null at the end

// One step of a search, short enough for one pass of the main loop; false when it was the last. Visits the users,
// not deleted, whose user name, display name, full name or e-mail address contains `part`, in any case. The address
// may be one that the searcher must not see: the caller decides. An empty part finds everybody.
bool user_search_step(user_walk& walk, std::string_view part, const std::function<void(Uinf&)>& visit);

// Our own users from start_uid on, until visit has been true max_calls times. Gives the id at which to go on, 0 at
// the end; or, with a max_calls below 0, which is no limit, how often visit was true.
int user_for_each_local(const std::function<bool(Uinf&)>& visit, bool even_deleted = false, int start_uid = 1,
                        int max_calls = -1);

// ---- Saving. False when the disk refuses: file and table are then as they were.

// `changed` is the caller's copy, or a new user. local_change: the change was made here, and so is numbered and
// reported to the master; else the record came from another server, and is ignored when we have that version.
[[nodiscard]] bool uinfo_save(Uinf& changed, bool local_change);
// For counters: numbers the change and writes the table's own record, which the caller has changed. Tells nobody.
bool uinfo_save2(Uinf& stored);

// These are for our own users, and false for one who does not exist.
bool user_set_done_setup(int hid, int uid, bool done);
bool uinfo_inc_int_and_save(int uid, user_int field);
bool uinfo_ad_clicked(int uid);
bool uinfo_ad_clicked_recently(maybe_user u);
bool user_ad_clicked_recently(int uid);
double user_get_rating(maybe_user u);  // the average of his articles; 0 without ratings

void user_admin_changed(const Uinf& u);  // logs it, and has his friends told his status anew

// ---- Deleting

[[nodiscard]] bool uinfo_del(int hid, int uid);  // only marks the record, of any server
[[nodiscard]] bool user_del(int hid, int uid);   // one of ours, with his session, memberships and directory
bool user_delete_with_hid(int hid);              // marks all users of that server

// ---- For the loader and the save

bool uinfo_ids_valid(const Uinf& user);  // the table takes no others
Uinf& uinfo_hash_add(Uinf user);         // one who is not in the table
// Adds or updates, with the place of the line. A deletion that the master has confirmed takes the user out of the
// table, unless he is ours and still has subscriptions.
void uinfo_hash_set(Uinf user);
void uinfo_hash_reserve(int64_t users);  // makes room for that many, and at least for user_hash_num
void uinfo_hash_free();
int user_hash_num();  // the setting, within its bounds, as it was at the start

// The user name; for a user of another server with "-" and that server's name. The id stands in for an unknown name.
std::string cmd_full_username(int hid, int uid);
std::string cmd_full_username2(const Uinf& user);
