// cmd_chat_push.h: what desktop clients hear of a chat room without asking. A client subscribes to a room or a talk
// with cmd_changes on a connection that it keeps open, gets the present state as the answer, and then every change.
// The lines are in docs/formats.md.
#pragma once

#include <string>

struct chan;

void cmd_changes(chan& c);    // subscribes the connection to the room "gid", or else to the talk "tid"
void cmd_chat_data(chan& c);  // answers with the lines of the room "gid", and who is in it

// Pushes the newest line of a room of this server to the listeners who may see it.
void cmd_push_gid(int gid);
// To the listeners who are shown the room's users. idle_seconds is -1 for an arrival or a departure.
void send_update_present(int gid, int hid, int uid, const std::string& display, const std::string& full_name,
                         bool present, int idle_seconds);
