// cmd_group_members.h: the members of the group or chat room in the field "gid". With `as_admin` the caller has checked
// the right, and the pages are the administrator's.
#pragma once

struct chan;

void r_members(chan& c, bool as_admin);
void r_members_set(chan& c, bool as_admin);     // saves the rows that were sent
void cmd_members_add(chan& c, bool as_admin);   // the search for users,
void r_members_adding(chan& c, bool as_admin);  // and where it hands its ticked rows
