// member.h: the members of this server's groups, kept in each group's members.dat.
//
// The groups used last are held in memory, and a user is found there without a search. A record is live unless it
// has delete_it. A membership has two sides: this record on the group's server, and the subscription on the user's
// (sub.h); whoever changes one changes the other. What a member may do is member_rights.h; his marks, member_marks.h.
#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "discussions/member_record.h"

// ---- Finding. An unknown group has no members.

std::optional<member_struct> member_find(int gid, int hid, int uid);  // his live record, even a temporary one
// The same without a copy, or null. Good only until the next call that deals with members.
const member_struct* member_peek(int gid, int hid, int uid);
const member_struct* member_joined(int gid, int hid, int uid);  // likewise, but not a temporary one
// In any case. Of several: the first who takes mail, else the last; one who has left only when there is no other.
std::optional<member_struct> member_find_email(int gid, std::string_view address);
std::optional<member_struct> member_find_email_fix(int gid, std::string_view from_line);  // "Ann <ann@example.org>"

// Hands each live record to `visit`, in file order, temporary ones too. It must not deal with members itself.
void member_each(int gid, const std::function<void(const member_struct&)>& visit);
// Copies of them; with `wanted`, only those, and it must not deal with members either. A record is large.
std::vector<member_struct> member_list(int gid, const std::function<bool(const member_struct&)>& wanted = {});
std::vector<member_struct> member_moderators(int gid);  // those who have joined

// ---- Storing. True when the file holds it, also if it did before; false for an unknown group, a failed write, or a
// newcomer whose server has too many members there.

// As the record of its user. Unless `marking`, the read marks that are stored stay.
bool member_add(int gid, const member_struct& member, bool marking = false);
// Hands each live record to `change`, which must not deal with members itself, and writes those that it has changed.
bool member_change_all(int gid, const std::function<void(member_struct&)>& change);

struct member_user {
    int hid, uid;
    std::string_view display, email;
};
struct member_rights {
    bool can_post = false, can_add = false, can_mod = false, banned = false, moderator = false;
};

// These make a member of him, who may then read even a private group: the caller has checked that this is allowed.
bool member_local(int gid, const member_user& user, const group_choices& choices, const member_rights& rights);
bool member_local_ban(int gid, int hid, int uid, std::string_view display);
// With the rights that he has, or else the group's defaults. One who is banned, or may not post where others may, does
// not get rid of that by leaving: his record stays, unsubscribed, unless `force`.
bool member_local_default(int gid, const member_user& user, const group_choices& choices, bool force = false);
// For a group of any server. Another's is only asked, through the must-tell queue, and only for one of our users.
bool member_do_default(int group_hid, int gid, const member_user& user, const group_choices& choices,
                       bool force = false);

// ---- Upkeep

void member_del_all(int gid);  // of a deleted group
bool member_change_hid(int gid, int old_hid, int new_hid);
bool member_remove_deleted(int gid);  // drops those who have left, and temporary records that are stale
void member_remove_begin();           // daily: that for all groups,
bool member_remove_continue();        // one in each step; false when there was none to do
void member_cache_free();
