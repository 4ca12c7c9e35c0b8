// messages.h: stand-ins for the message commands, reminders and pushes to desktop clients.
#pragma once

#include <string>

#include "messages/umsg_deliver.h"

struct Uinf;

bool cmd_recent_message_testing();  // a switch for tests, off in a release
void reminder_init();
void reminder_add(int uid, int mid, time_t due);
void reminder_del(int uid, int mid, time_t due);
void reminder_process();
void reminder_exit();
void cmd_msg_recent_free_check();
void cmd_msg_recent_free_all();

std::string cmd_full_username(int hid, int uid);
std::string cmd_full_username2(const Uinf& user);

// Pushes a message that is about to be stored to the user's desktop clients.
enum class push_result { none = 0, displayed = 1, pushed = 2 };  // displayed: an old client has shown it, so it is read
push_result send_updates_messages(const umsg& message, int hid, int uid);
bool remote_send_messagef_background(const umessage_parameters& request);  // queues it for the recipient's server
bool sendmsg_user(int uid, std::string_view text);                         // calls his desktop client on its own port
