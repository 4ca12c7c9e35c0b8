/*
 * Refuses the message commands and drops the work behind them. The two tables pair the names of
 * commands with cmd_not_built or host_cmd_not_built, which send the refusal. The push and send
 * functions report that nothing went out, so a caller must not count a message as delivered on
 * their account. Only the two functions for user names compute a result.
 */
#include "pending/messages.h"

#include "base/safe.h"
#include "pending/not_built.h"
#include "users/uinfo.h"
#include "web/chains.h"

bool cmd_recent_message_testing() {
    return false;
}
void reminder_init() {}
void reminder_process() {}
void reminder_exit() {}
// Nothing is kept here, so reminder_del has nothing to remove and reminder_process nothing to
// send, in whatever order they are called.
void reminder_add(int, int, time_t) {}
void reminder_del(int, int, time_t) {}
void cmd_msg_recent_free_check() {}
void cmd_msg_recent_free_all() {}

// The order turns round: hid is the first parameter but comes last in the text, so hid 3 and uid
// 25 give "25-3".
std::string cmd_full_username(int hid, int uid) {
    return str_format("%d-%d", uid, hid);
}
// Goes through cmd_full_username, so that both ways to a name keep the same form.
std::string cmd_full_username2(const Uinf& user) {
    return cmd_full_username(user.hid, user.uid);
}

// none and not displayed, since displayed would say that a client has shown the message and that
// it counts as read.
push_result send_updates_messages(const umsg&, int, int) {
    return push_result::none;
}
bool remote_send_messagef_background(const umessage_parameters&) {
    return false;
}

bool sendmsg_user(int, std::string_view) {
    return false;
}

namespace {

// Nothing refers to this table by name, so it can take effect only through its construction. When
// a command gets its real handler, its row must leave this table, or the name would stand in two.
// The rows for msg_chat_saying and for deleting attachments ask for match::exact, the others for
// match::either.
const command_table commands{
    {chain::any_user, 4, "msg_chat_saying", match::exact, cmd_not_built},
    {chain::any_user, 96, "u_send_message", match::either, cmd_not_built},
    {chain::local_user, 4, "cmd_remind_msg", match::either, cmd_not_built},
    {chain::local_user, 51, "read_old_messages", match::either, cmd_not_built},
    {chain::local_user, 56, "del_all_msg_attachments", match::exact, cmd_not_built},
    {chain::local_user, 57, "del_msg_attachment", match::exact, cmd_not_built},
    {chain::local_user, 60, "cmd_messages_page_down", match::either, cmd_not_built},
    {chain::local_user, 61, "cmd_messages_page_up", match::either, cmd_not_built},
    {chain::local_user, 62, "cmd_list_broadcasts", match::either, cmd_not_built},
    {chain::local_user, 63, "cmd_delete_msgs", match::either, cmd_not_built},
    {chain::local_user, 64, "cmd_trash_msgs", match::either, cmd_not_built},
    {chain::local_user, 65, "cmd_restore_msgs", match::either, cmd_not_built},
    {chain::local_user, 66, "cmd_empty_trash", match::either, cmd_not_built},
    {chain::local_user, 67, "cmd_resend_message", match::either, cmd_not_built},
    {chain::local_user, 68, "cmd_move_messages", match::either, cmd_not_built},
    {chain::local_user, 69, "delete_folder", match::either, cmd_not_built},
    {chain::local_user, 70, "cmd_messages_set_marked", match::either, cmd_not_built},
    {chain::local_user, 71, "cmd_messages_set_not_marked", match::either, cmd_not_built},
    {chain::local_user, 72, "cmd_messages_set_read", match::either, cmd_not_built},
    {chain::local_user, 73, "cmd_messages_set_not_read", match::either, cmd_not_built},
    {chain::local_user, 74, "cmd_delete_broadcasts", match::either, cmd_not_built},
    {chain::local_user, 78, "cmd_delete_msg", match::either, cmd_not_built},
    {chain::local_user, 79, "cmd_restore_msg", match::either, cmd_not_built},
    {chain::local_user, 80, "cmd_mark_msg", match::either, cmd_not_built},
    {chain::local_user, 81, "cmd_unmark_msg", match::either, cmd_not_built},
    {chain::local_user, 82, "cmd_msg_set_replied", match::either, cmd_not_built},
    {chain::local_user, 83, "cmd_msg_set_not_replied", match::either, cmd_not_built},
    {chain::local_user, 84, "cmd_reply_msg", match::either, cmd_not_built},
    {chain::local_user, 85, "cmd_forward_msg", match::either, cmd_not_built},
    {chain::local_user, 86, "show_msg", match::either, cmd_not_built},
    {chain::local_user, 87, "show_msg_content", match::either, cmd_not_built},
    {chain::local_user, 88, "msg_attachment", match::either, cmd_not_built},
    {chain::local_user, 89, "broadcast_attachment", match::either, cmd_not_built},
    {chain::local_user, 104, "cmd_messages", match::either, cmd_not_built},
    {chain::local_user, 105, "cmd_msg_set_read", match::either, cmd_not_built},
    {chain::local_user, 106, "cmd_msg_set_not_read", match::either, cmd_not_built},
    {chain::local_user, 108, "cmd_all_messages", match::either, cmd_not_built},
    {chain::local_user, 126, "r_msg_delete", match::either, cmd_not_built},
    {chain::local_user, 127, "r_msg_later", match::either, cmd_not_built},
    {chain::local_user, 128, "r_msg_respond", match::either, cmd_not_built},
    {chain::local_user, 141, "send_email", match::either, cmd_not_built},
    {chain::local_user, 142, "send_message_to", match::either, cmd_not_built},
    {chain::local_user, 143, "r_send_email", match::either, cmd_not_built},
    {chain::local_user, 144, "u_send_message2", match::either, cmd_not_built},
    {chain::local_user, 147, "cmd_broadcast", match::either, cmd_not_built},
};

// Host commands have neither a chain nor a number here. They need their own handler, as their
// refusal is a plain line written by hprint and not a reply made by cmd_ok.
const host_command_table host_commands{
    {"send_message", host_cmd_not_built},
    {"remote_chat_msg_say", host_cmd_not_built},
};

}  // namespace
