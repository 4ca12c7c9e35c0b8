/*
 * Gives the account commands a place in the command chains while their pages do not exist: every
 * row of the table leads to cmd_not_built. The two functions that other code calls directly are
 * defined as well, one doing nothing and the other giving the same answer as the table, so their
 * callers link and run unchanged.
 */
#include "pending/account.h"

#include "pending/not_built.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/tpl.h"

// Ignores its argument and has no effect, so it can be called at any time and any number of times.
void invite_code_free_old(bool) {}

namespace {

// Nothing here refers to the table by name, so it takes effect through its construction at program
// start. A row holds chain, number, command name, way of matching and handler. The numbers of a
// chain are spread over several tables: in local_user, 52 and 54 are here while 53 is a chat
// command, so a new row needs a number that is free in all of them. The same name may stand in two
// chains, as r_friends_add does with 82 and 119.
const command_table commands{
    {chain::no_user, 9, "cmd_newuser", match::either, cmd_not_built},
    {chain::no_user, 11, "r_newuser", match::either, cmd_not_built},
    {chain::no_user, 16, "cmd_fetch_password", match::either, cmd_not_built},
    {chain::no_user, 27, "get_state", match::either, cmd_not_built},
    {chain::any_user, 82, "r_friends_add", match::either, cmd_not_built},
    {chain::any_user, 83, "r_search_user_up", match::either, cmd_not_built},
    {chain::any_user, 84, "r_search_user_down", match::either, cmd_not_built},
    {chain::any_user, 85, "r_search_user", match::either, cmd_not_built},
    {chain::any_user, 86, "r_search_user2", match::either, cmd_not_built},
    {chain::local_user, 3, "cmd_set_friend", match::either, cmd_not_built},
    {chain::local_user, 36, "cmd_search_friends", match::either, cmd_not_built},
    {chain::local_user, 37, "update_details", match::exact, cmd_not_built},
    {chain::local_user, 47, "user_list", match::either, cmd_not_built},
    {chain::local_user, 52, "todo", match::exact, cmd_not_built},
    {chain::local_user, 54, "save_todo", match::exact, cmd_not_built},
    {chain::local_user, 55, "set_status_message", match::exact, cmd_not_built},
    {chain::local_user, 75, "cmd_delete_friends", match::either, cmd_not_built},
    {chain::local_user, 76, "cmd_delete_friends2", match::either, cmd_not_built},
    {chain::local_user, 77, "cmd_save_friends", match::either, cmd_not_built},
    {chain::local_user, 90, "u_ignore_add", match::either, cmd_not_built},
    {chain::local_user, 91, "u_ignore_del", match::either, cmd_not_built},
    {chain::local_user, 92, "cmd_invite_user", match::either, cmd_not_built},
    {chain::local_user, 93, "r_invite_user", match::either, cmd_not_built},
    {chain::local_user, 94, "r_invite_user_send_email", match::either, cmd_not_built},
    {chain::local_user, 114, "set_contacted", match::exact, cmd_not_built},
    {chain::local_user, 115, "u_modify", match::either, cmd_not_built},
    {chain::local_user, 118, "u_friends_add", match::either, cmd_not_built},
    {chain::local_user, 119, "r_friends_add", match::either, cmd_not_built},
    {chain::local_user, 120, "u_friends_del", match::either, cmd_not_built},
    {chain::local_user, 121, "del_friend", match::either, cmd_not_built},
    {chain::local_user, 122, "cmd_friends", match::either, cmd_not_built},
    {chain::local_user, 123, "cmd_friends2", match::either, cmd_not_built},
    {chain::local_user, 124, "cmd_add_all_friends", match::either, cmd_not_built},
    {chain::local_user, 125, "add_friend_and_do", match::exact, cmd_not_built},
    {chain::local_user, 132, "cmd_setup", match::either, cmd_not_built},
    {chain::local_user, 135, "r_setuser", match::either, cmd_not_built},
    {chain::local_user, 145, "r_delete_user", match::either, cmd_not_built},
    {chain::local_user, 151, "user_setup_data", match::exact, cmd_not_built},
    {chain::local_user, 155, "cmd_newuser_admin", match::either, cmd_not_built},
    {chain::local_user, 156, "r_newuser_admin", match::either, cmd_not_built},
    {chain::local_user, 157, "cmd_state_idle", match::either, cmd_not_built},
    {chain::local_user, 158, "cmd_state_not_idle", match::either, cmd_not_built},
    {chain::local_user, 159, "cmd_set_state", match::either, cmd_not_built},
    {chain::local_user, 160, "cmd_set_state_new", match::either, cmd_not_built},
};

}  // namespace

// The weak definition yields to an ordinary one of the same name at link time, without a duplicate
// symbol error, and serves when there is none. Such a replacement reaches direct callers only: row
// 122 of the table names cmd_not_built itself and would have to be changed separately.
[[gnu::weak]] void cmd_friends(chan& c) {
    cmd_not_built(c);
}
