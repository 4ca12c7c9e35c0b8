// cmd_ugroup_list.h: the current user's own list of user groups, as rows of other pages.
#pragma once

// Sets is_ugroups, is_personal_ugroups and is_public_ugroups.
void cmd_ugroup_list_vars();
void cmd_ugroup_list_cb();  // the rows of ugroup_list.htm: his personal groups, then the public ones
