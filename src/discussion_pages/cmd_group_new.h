// cmd_group_new.h: the form with which a discussion group is made and changed, and the pieces of it that the form of a
// chat room has too. With `as_admin` the caller has checked the right, and the pages are the administrator's.
#pragma once

#include <string>

#include "base/refusal.h"
#include "discussions/group_record.h"

struct chan;

void cmd_newgroup(chan& c, bool as_admin);
void cmd_group_mod_num_do(chan& c, int gid, bool as_admin);
// Saves the form. The group's id, and "msg" is set; or 0, and it has answered.
int r_newgroup_do(chan& c, bool as_admin);

// ---- For either kind of group

void cmd_tpl_set_group(const gdat& group);  // the form's variables, all but intro and ugroup_options
// ugroup_options: the user groups that this user may choose; for a uid below 1, the server's first 100.
// `selected` is 0 for none, and -1 asks him to choose.
void cmd_tpl_set_ugroup_options(int uid, int selected);
// Whether the group `gid` can be restricted to the user group that the form names.
refusal cmd_group_restriction_refusal(int gid);
void cmd_tpl_group_reset();  // after a refusal: the form's variables as they were sent, with the chosen user group

// The fields of group_info, and "ugroup" when there is "is_ugroup". A group that is changed keeps its days and its user
// group when the form has no place for them.
group_options cmd_group_options_from_form();
// What follows group_add: the intro, the creator's membership and an administrator's automatic subscription.
// False when the disk has refused one of them.
[[nodiscard]] bool cmd_group_save_rest(int gid, bool is_new);
