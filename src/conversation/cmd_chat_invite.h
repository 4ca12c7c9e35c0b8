// cmd_chat_invite.h: inviting people to a chat room.
#pragma once

#include "users/user_check.h"

// The current user invites a user, or the members of a user group, to a room of this server.
user_result cmd_chat_invite2(int gid, int hid, int id, bool is_ugroup);
