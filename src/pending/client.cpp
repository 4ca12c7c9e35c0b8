/*
 * Answers for the desktop client as if no package existed: version 0, empty names and nullopt
 * where a path would be. Page code can therefore call these functions freely, while requests for
 * the commands themselves mostly end in cmd_not_built.
 */
#include "pending/client.h"

#include "base/lib_misc.h"
#include "core/chan.h"
#include "pending/not_built.h"
#include "web/chains.h"
#include "web/reply.h"
#include "web/tpl.h"

bool winclient_newversion_check() {
    return false;
}
void winclient_create() {}
void winclient_free() {}
void cmd_tell_new_version_clear() {}

void cmd_listen_check(chan& c) {
    cmd_not_built(c);
}
void cmd_update_data(chan& c) {
    cmd_not_built(c);
}
void cmd_brand_data(chan& c) {
    // Has to be set before tpl_show, which renders the page with it.
    tpl_set_on("ver20g", c.client_version >= lib_version_to_int("2.0g"));
    tpl_show("brand.htm");
}
void cmd_set_winclient_download_info(const tpl_setter&) {}
std::string winclient_latest_short_name2() {
    return "";
}
int winclient_latest_version() {
    return 0;
}
std::optional<std::string> winclient_match(std::string_view) {
    return std::nullopt;
}
std::string winclient_name_translate(std::string_view) {
    return "";
}
std::optional<std::string> winclient_create_for_user(std::string_view, const std::optional<std::string>&) {
    return std::nullopt;
}
std::optional<std::string> winclient_create_silent_install(std::string_view, std::string_view, std::string_view, bool) {
    return std::nullopt;
}

// Reports success without looking at either flag, and the two functions after it add nothing to
// that reply.
void cmd_s_info(chan&, bool, bool) {
    cmd_hprint_success();
}
void cmd_server_data(chan&) {}
void cmd_waiting_data(chan&) {}

namespace {

// Just listen_check leads to a function of its own. Both s_info rows go to cmd_not_built, so a
// request by that name does not get the success reply of cmd_s_info.
const command_table commands{
    {chain::no_user, 35, "cmd_get_server_info", match::exact, cmd_not_built},
    {chain::update, 2, "cmd_update_data", match::exact, cmd_not_built},
    {chain::update, 5, "s_info", match::exact, cmd_not_built},
    {chain::any_user, 5, "listen_check", match::either, cmd_listen_check},
    {chain::local_user, 10, "get_quota_used", match::either, cmd_not_built},
    {chain::local_user, 44, "cmd_update_data", match::either, cmd_not_built},
    {chain::local_user, 154, "s_info", match::exact, cmd_not_built},
};

}  // namespace
