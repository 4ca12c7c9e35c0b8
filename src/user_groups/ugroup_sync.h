// ugroup_sync.h: changes of a user group's members, with all that follows from them.
//
// A group's member list decides who receives and who may do what. Besides, every user has a list of his own groups
// (users/friends.h), which his pages show. This keeps the two in step, also between servers, and makes friends and
// restricts communication as the group asks.
#pragma once

#include <set>
#include <utility>

#include "base/refusal.h"
#include "user_groups/ugroup.h"
#include "web/turns.h"

struct Uinf;

// ---- Editing a list in memory

// Adds a member, or sets his display and, unless `keep`, his flags. True, and he is marked as changed, when he is new
// or his flags differ.
bool umembers_set(umember_list& list, int hid, int uid, std::string_view display, uint32_t flags, bool keep);

// ---- What follows from an edit. It is a file or more for each member, so these only put it into a queue.

// Those who receive now and did not `before` become friends of all receivers, if the group has is_add_friends. In an
// ordinary user's group only he takes part, and those who have him as a friend. With too many receivers nobody does,
// and it is false.
bool ugroup_queue_friends(const ugroup& group, const umember_list& before, const umember_list& now);
refusal ugroup_friends_refusal(const ugroup& group, const umember_list& list);  // why nobody does, if it asks for it
// Restricts those whom the group restricts now, and frees those whom it no longer does.
void ugroup_queue_restrictions(const ugroup& was, const umember_list& before, const ugroup& group,
                               const umember_list& now);
void ugroup_queue_tell(const ugroup& group, const umember& member);  // his own list, and his desktop client

bool ugroup_work_queue(const turn& now);  // for web/turns.h: false when the queue is empty

// ---- A member's own choice: whether he sees the group and, if he may choose that, whether he receives

// A stranger joins thereby, if he can find the group or with `force`. Gives his flags in the group; nothing when he is
// refused or the disk refuses.
std::optional<uint32_t> ugroup_member_set2(int ugid, std::string_view display, int hid, int uid, uint32_t flags,
                                           bool force);
// The same for a group of any server. Another server's is told when it can be reached.
[[nodiscard]] bool ugroup_member_set(int group_hid, int ugid, std::string_view display, int hid, int uid,
                                     uint32_t flags);

// ---- Whole changes. They check no right.

bool ugroup_set_receive_flag(int ugid, int hid, int uid, std::string_view display, bool on);
// The text holds ids between commas, each perhaps behind a name and "-". With `force` a member's rights are reset.
void ugroups_join_list(const Uinf& user, std::string_view text, bool force);
[[nodiscard]] bool ugroup_delete(int ugid);  // the caller works the queue
turn_work ugroup_leave_all(int uid);         // of a user whose account is being deleted
turn_work ugroup_leave_unseen(int uid);      // also those that his own list does not name, which it leaves as it is

using user_id = std::pair<int, int>;                          // his server's host id, and his own
void ugroup_forget_users(int ugid, std::set<user_id> users);  // members whose accounts are gone, on whatever server

// Counts the groups that a user of this server owns. False when he may own no more.
bool user_change_num_ugroups(int uid, int delta);
