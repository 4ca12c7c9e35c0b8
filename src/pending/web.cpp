#include "pending/web.h"

#include "pending/not_built.h"
#include "users/online.h"
#include "web/chains.h"
#include "web/main_frame.h"

void cmd_main_frame(chan& c) {
    cmd_not_built(c);
}
void cmd_free_popup_sub_cache() {}

// These give way to the real ones by themselves.
[[gnu::weak]] bool cmd_users_can_create_accounts() {
    return false;
}
[[gnu::weak]] bool user_phone_gateways_exist() {
    return false;
}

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
