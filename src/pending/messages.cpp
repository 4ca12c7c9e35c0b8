#include "pending/messages.h"

bool umessage_addf5(const umessage_parameters&) {
    return false;
}
bool user_auto_del_testing() {
    return false;
}
bool umsg_testing() {
    return false;
}
bool cmd_recent_message_testing() {
    return false;
}
void reminder_init() {}
void reminder_process() {}
void reminder_exit() {}
void umsg_broadcast_init() {}
void umsg_broadcast_free() {}
void cmd_msg_recent_free_check() {}
void cmd_msg_recent_free_all() {}
void user_loggedin_del_old_messages_begin() {}
bool user_loggedin_del_old_messages_continue() {
    return false;
}
