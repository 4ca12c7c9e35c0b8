#include "pending/web.h"

#include "web/chains.h"
#include "web/reply.h"
#include "web/request.h"

void cmd_set_fixed_vars() {}
void set_language_vars() {}
void set_global_vars(chan& c) {
    cmd_read_client(c);
}
void cmd_tpl_standard_set() {}
void cmd_free_popup_sub_cache() {}

void cmd_not_built(chan&) {
    cmd_ok(false, "That is not part of this build of the server");
}
void host_cmd_not_built(chan&) {
    hprint("0 That is not part of this build of the server\r\n");
}

namespace {

const command_table commands{
    {chain::no_user, 8, "get_language", match::either, cmd_not_built},
    {chain::update, 1, "r_popup_sub", match::exact, cmd_not_built},
    {chain::local_user, 2, "quick_menu", match::either, cmd_not_built},
    {chain::local_user, 100, "cmd_main_frame", match::either, cmd_not_built},
    {chain::local_user, 102, "cmd_waiting", match::either, cmd_not_built},
    {chain::local_user, 103, "r_popup_sub", match::either, cmd_not_built},
    {chain::local_user, 111, "cmd_top", match::either, cmd_not_built},
    {chain::local_user, 112, "cmd_list_groups", match::either, cmd_not_built},
    {chain::local_user, 113, "cmd_main_window", match::either, cmd_not_built},
    {chain::local_user, 116, "u_invite", match::either, cmd_not_built},
    {chain::local_user, 168, "cmd_update", match::either, cmd_not_built},
};

}  // namespace
