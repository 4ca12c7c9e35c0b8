// cmd_ugroup.h: the pages of user groups, for browsers and the desktop client: one group (cmd_ugroup.cpp), its save
// (cmd_ugroup_save.cpp), and a user's own list with search and joining (cmd_ugroup_list.cpp).
// With `admin` they are pages of the administration, whose caller has checked that right.
#pragma once

#include <string_view>

#include "user_groups/ugroup.h"

struct chan;

void cmd_get_ugroup(chan& c, bool admin);
void cmd_new_ugroup(chan& c, bool admin);
void cmd_ugroup_save(chan& c, bool admin);
void cmd_ugroup_search(chan& c, bool admin);
void r_ugroup_adding(chan& c, bool admin);  // the ticked rows of a search for users become members

// ---- Between those three files

// False, and answered, when the site or his permission group denies him user groups.
[[nodiscard]] bool ugroup_feature_check();
void cmd_ugroup_message(chan& c, bool ok, bool admin, std::string_view text);  // an answer in place of a page
void cmd_ugroup(chan& c, const ugroup& group, const umember_list& list, bool saved, bool admin);
void cmd_ugroup_show(chan& c, int ugid, bool saved, bool admin);  // the same for a stored one
[[nodiscard]] bool cmd_ugroup_join2(chan& c);                     // false, and answered, when he is refused
const umember* umember_find_me(const umember_list& list);         // the current user's entry, or null

// The rights of a member in the order of the desktop client's row, and the names of their fields.
struct umember_field {
    const char* name;
    uint32_t flag;
};
constexpr umember_field umember_fields[] = {
    {"c_del", umember_flag::deleted},
    {"c_receive", umember_flag::receive},
    {"c_can_see", umember_flag::can_see},
    {"c_can_send_to", umember_flag::can_send_to},
    {"c_can_find", umember_flag::can_find},
    {"c_can_view_members", umember_flag::can_view_members},
    {"c_can_change_receive", umember_flag::can_change_receive},
    {"c_can_remove_self", umember_flag::can_remove_self},
    {"c_can_change_ugroup", umember_flag::can_change_ugroup},
};
// Those that a member gives or takes away together.
constexpr uint32_t umember_admin_flags = umember_flag::can_view_members | umember_flag::can_change_receive |
                                         umember_flag::can_remove_self | umember_flag::can_change_ugroup;

// Which flags of that member the current user may change, `deleted` among them. `manages`: he may change the group.
uint32_t umember_changeable(const ugroup& group, const umember& member, bool manages);
uint32_t ugroup_changeable(const ugroup& group, bool manages);  // and which flags of the group
