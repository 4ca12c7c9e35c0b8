// pgroups.h: permission groups, from which users take their rights and their quota. Kept in permission_groups.dat.
// A group is a Uinf: its uid is the group's id, its display name the group's name. Pointers to groups last until the
// groups are next loaded, saved or deleted: keep the id instead.
#pragma once

#include <vector>

#include "users/uinfo.h"

constexpr size_t max_pgroups = 100;

// After a load that could not read the file, no group can be made and nothing is saved.
void user_pgroups_load();                // without the file there are none
[[nodiscard]] bool user_pgroups_save();  // and loads them again: after a failure they are as the file has them
void user_pgroups_free();

std::vector<Uinf*> user_permissions_get_list();
Uinf* user_pgroup_find(int id);
int user_pgroup_next_id();           // never that of a deleted group, which its users still carry
int default_pgroup();                // the id of the group for new users; 0 when there is none
int default_create_invite_pgroup();  // of the group for invited users, else of the default group

// In memory, until user_pgroups_save.
Uinf* user_pgroup_find_or_create(int id);  // null for an id below 1, and beyond max_pgroups
bool user_pgroup_delete(int id);
void user_pgroup_set_default(int id);   // 0 for none
void user_pgroup_set_default2(int id);  // the group for invited users

// Where his rights stand: the group of a user of ours; else, also for "None", for a user of another server and for
// nobody, the default group; and only when there is no default group, his own record.
maybe_user user_get_pgroup(maybe_user u);

void uinfo_copy_permissions(const Uinf& from, Uinf& to);  // the group, and the fields that a group would decide
