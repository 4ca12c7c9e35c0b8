// guest_links.h: the ways in that a site offers to guests, as variables and rows of a page: the chat rooms, discussions
// and private talks (online support) that the settings guest_login_... name.
#pragma once

#include <string_view>

// guest_free: a guest's account is to be had. Rows line3 for the rooms and discussions (guest_login_gid,
// guest_login_title, guest_login_is_chat), and line4 for the talks, with the variables below.
void cmd_login_set_guest_to_group_refs();

// The target is a user, by id or name, or "g" and the id of a user group. Sets guest_login_talk_ followed by id,
// isgroup, name, available, state, online_message and offline_message, each with the suffix. False for an unknown one.
bool cmd_login_set_guest_to_talk_refs_do(std::string_view target, std::string_view suffix);
