// cmd_talk_start.h: beginning a talk and bringing the partner in: with a user of this or another server, or with
// whoever of a user group is free, as a visitor does who asks for online support.
#pragma once

#include <optional>

struct talk_requester;

enum class member_pick {
    first,
    in_rotation,  // the one behind the last pick, of whichever group that was
};
// A user of this server who receives that user group's messages, is online and would take the talk.
std::optional<int> cmd_talk_pick_user_group_member(const talk_requester& from, int ugid, member_pick how);
