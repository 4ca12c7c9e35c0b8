// ugroup_rights.h: what members and strangers may do with a user group, and the presence filters of a message to one.
// `me` is the entry of whoever acts, null for a stranger. That administrators may do everything is left to the pages.
#pragma once

#include "user_groups/ugroup.h"

// ---- Rights

bool ugroup_is_official(const ugroup& group);  // without an owner, or an administrator's
bool ugroup_is_member(int ugid, int hid, int uid, bool receivers_only);
bool ugroup_can_send_to(int ugid, int hid, int uid);
bool ugroup_can_view_members(int ugid, int hid, int uid);
// Whether there is such a group and he may read its name: he may open its page, it answers visitors, or he is a member
// who is to know of it. Without a login hid and uid are 0. A group answers that stands in guest_login_private_talks,
// and an administrator's, if others know of it: links to such a one may stand on any site.
bool ugroup_is_known_to(int ugid, int hid, int uid);

uint32_t umember_default_flags(const umember_list& list);
bool umember_can_change_ugroup(const umember* me);  // its settings, its members and their rights
bool umember_can_remove_self(const umember* me);
bool umember_can_view(const ugroup& group, const umember* me);
bool umember_can_view_members(const ugroup& group, const umember* me, const umember_list& list);

// ---- Filters: 0 is everybody

constexpr int ugroup_max_filter = 5;

std::string ugroup_filter(int filter);  // its name, translated
bool ugroup_state_filter_match(int state, int filter);
std::string ugroup_filter_options(bool for_client, int selected);  // <option>s, or the names between commas
std::string ugroup_display3(std::string_view name, int filter);    // "Sales (Online Recipients)"
