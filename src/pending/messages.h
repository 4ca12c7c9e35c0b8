// messages.h: stand-ins for instant messages, reminders and broadcasts.
// Until they are built, no message can be stored.
#pragma once

#include <ctime>
#include <string>
#include <vector>

struct Uinf;

struct Uinf;

struct umessage_attachment {
    std::string name, content_type, data;
};

struct umessage_parameters {
    int from_hid = 0, from_uid = 0;  // user id 0 is the system
    std::string from_display;
    int to_hid = 0, to_uid = 0;
    std::string to_display;
    std::string text;
    int priority = 0;
    time_t sent = 0;
    std::vector<umessage_attachment> attachments;
};

bool umessage_addf5(const umessage_parameters& message);
bool user_auto_del_testing();  // switches for tests, off in a release
bool umsg_testing();
bool cmd_recent_message_testing();
bool umsg_repair(Uinf& user);
void reminder_init();
void reminder_process();
void reminder_exit();
void umsg_broadcast_init();
void umsg_broadcast_free();
void cmd_msg_recent_free_check();
void cmd_msg_recent_free_all();
void user_loggedin_del_old_messages_begin();
bool user_loggedin_del_old_messages_continue();

std::string cmd_full_username(int hid, int uid);
std::string cmd_full_username2(const Uinf& user);

// What the user table asks of a user's store
int64_t umsg_quota_used(int uid);                         // bytes
bool umsg_change_hid(int uid, int old_hid, int new_hid);  // false on failure; a user without messages is none
