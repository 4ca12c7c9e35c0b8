// msg_written.h: what our users have written to user groups of other servers. Such a server passes it on to the group's
// members, some of them here, and says who wrote it. For one of ours that is believed only if it is noted here.
//
// Owns work/msg_written.dat and .old (docs/formats.md), which hold at least the latest 50,000 notes.
#pragma once

#include <string>

#include "messages/umsg_deliver.h"

// Before it is sent, for it may come back before the answer does. Does nothing for what is not from one of ours to a
// group elsewhere.
void msg_written_note(const umessage_parameters& request);

std::string msg_written_digest(const umessage_parameters& request);  // of what its writer alone decides
bool msg_written_by(int uid, int group_hid, int ugid, const std::string& digest);
