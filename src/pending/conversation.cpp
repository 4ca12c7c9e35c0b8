/*
 * Stands in for talks and chat rooms in three ways. Notifications and periodic calls have empty
 * bodies, questions get the answer that fits a server without any talk, and commands from
 * browsers, clients and other hosts are listed in two tables whose rows all report that the
 * feature is not built. No state is kept, so the calls need no particular order.
 */
#include "pending/conversation.h"

#include "pending/not_built.h"
#include "web/chains.h"

void talk_idle() {}
void talk_check_present() {}
void talk_free_all() {}

// There is no talk that a lost connection could end, so the ids are ignored.
void talk_lost_connection(int, int, int) {}
int talk_request_style(int) {
    return 0;
}
// The request is dropped without a sign to the caller, as the function returns nothing.
void cmd_send_talk_request(int, int, std::string_view, int, int, int) {}
// False for any group and sender, so no talk can be directed to a group.
bool ugroup_can_take_talk(int, int, int, std::string_view) {
    return false;
}

namespace {

// Some names stand in two chains, and the way of matching can differ: cmd_talk_refresh is exact as
// number 3 of the update chain, but either as number 2 of any_user. When a command gets a real
// handler, each of its rows has to be changed. The gaps in the numbers are partly filled by other
// tables; number 5 of any_user, for instance, is listen_check.
const command_table commands{
    {chain::no_user, 21, "cmd_guest_talk", match::either, cmd_not_built},
    {chain::update, 3, "cmd_talk_refresh", match::exact, cmd_not_built},
    {chain::update, 4, "cmd_chat_refresh", match::exact, cmd_not_built},
    {chain::any_user, 1, "cmd_talk", match::either, cmd_not_built},
    {chain::any_user, 2, "cmd_talk_refresh", match::either, cmd_not_built},
    {chain::any_user, 3, "cmd_chat_refresh", match::either, cmd_not_built},
    {chain::any_user, 6, "chat_invite", match::either, cmd_not_built},
    {chain::any_user, 7, "web_chat_invite", match::either, cmd_not_built},
    {chain::any_user, 8, "cmd_talk_him", match::either, cmd_not_built},
    {chain::any_user, 9, "cmd_talk_me", match::either, cmd_not_built},
    {chain::any_user, 10, "cmd_talk_say", match::either, cmd_not_built},
    {chain::any_user, 11, "cmd_talk_data", match::either, cmd_not_built},
    {chain::any_user, 12, "cmd_talk_listen", match::either, cmd_not_built},
    {chain::any_user, 13, "cmd_talk_saying", match::either, cmd_not_built},
    {chain::any_user, 35, "cmd_chat_users", match::either, cmd_not_built},
    {chain::any_user, 36, "cmd_chat_menu", match::either, cmd_not_built},
    {chain::any_user, 37, "cmd_chat_attach", match::either, cmd_not_built},
    {chain::any_user, 38, "cmd_chat_attach_cancel", match::either, cmd_not_built},
    {chain::any_user, 39, "cmd_chat_items", match::either, cmd_not_built},
    {chain::any_user, 40, "cmd_chat_said", match::either, cmd_not_built},
    {chain::any_user, 41, "cmd_chat_data", match::either, cmd_not_built},
    {chain::any_user, 42, "cmd_chat_config", match::either, cmd_not_built},
    {chain::any_user, 45, "chat_list", match::either, cmd_not_built},
    {chain::any_user, 68, "r_chat_list", match::either, cmd_not_built},
    {chain::any_user, 70, "cmd_chat_say", match::either, cmd_not_built},
    {chain::any_user, 88, "cmd_changes", match::either, cmd_not_built},
    {chain::any_user, 89, "cmd_nochanges", match::either, cmd_not_built},
    {chain::any_user, 90, "cmd_chat_idle", match::either, cmd_not_built},
    {chain::any_user, 91, "cmd_start_ignore", match::either, cmd_not_built},
    {chain::any_user, 92, "cmd_stop_ignore", match::either, cmd_not_built},
    {chain::local_user, 8, "chat_accept", match::exact, cmd_not_built},
    {chain::local_user, 9, "chat_delete", match::exact, cmd_not_built},
    {chain::local_user, 53, "save_chat_transcript", match::exact, cmd_not_built},
    {chain::local_user, 109, "cmd_request_accept", match::either, cmd_not_built},
    {chain::local_user, 110, "cmd_request_decline", match::either, cmd_not_built},
    {chain::local_user, 117, "u_talk", match::either, cmd_not_built},
    {chain::local_user, 129, "r_chat_list", match::either, cmd_not_built},
    {chain::local_user, 131, "cmd_newchat", match::either, cmd_not_built},
    {chain::local_user, 137, "r_newchat", match::either, cmd_not_built},
    {chain::local_user, 146, "r_random_chat", match::either, cmd_not_built},
    {chain::local_user, 148, "cmd_talk_leave", match::either, cmd_not_built},
    {chain::local_user, 149, "cmd_chat_leave", match::either, cmd_not_built},
};

// Commands from other hosts have neither chain nor number and need a handler of another kind. The
// chat_invite here is therefore independent of the row with the same name above.
const host_command_table host_commands{
    {"user_talk", host_cmd_not_built},   {"talk_decline", host_cmd_not_built}, {"talk_leave", host_cmd_not_built},
    {"chat_invite", host_cmd_not_built}, {"chat_leave", host_cmd_not_built},
};

}  // namespace

// Changes of state and presence go nowhere, so code that reports them needs no check of its own.
void talk_tell_state(int, int, int) {}
void send_update_present(int, int, int, const std::string&, const std::string&, bool, int) {}

// Nobody counts as ignored, so a caller that asks before it delivers something goes ahead.
bool cmd_is_ignoring_user(int, int, int, int, int) {
    return false;
}

void cmd_push_gid(int) {}  // nobody can listen to a room yet
