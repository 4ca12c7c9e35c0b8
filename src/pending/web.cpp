#include "pending/web.h"

#include "pending/not_built.h"
#include "web/chains.h"
#include "web/request.h"

void cmd_set_fixed_vars() {}
void set_language_vars() {}
void set_global_vars(chan& c) {
    cmd_read_client(c);
}
void cmd_tpl_standard_set() {}
void cmd_free_popup_sub_cache() {}

namespace {

const command_table commands{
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
