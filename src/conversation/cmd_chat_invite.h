// cmd_chat_invite.h: inviting people to a chat room, and ignoring them in it.
#pragma once

#include "users/user_check.h"

// The current user invites a user, or the members of a user group, to a room of this server.
user_result cmd_chat_invite2(int gid, int hid, int id, bool is_ugroup);

// By his mark in that room, and without one by his ignore list.
bool cmd_is_ignoring_user(int gid, int hid, int uid, int other_hid, int other_uid);
