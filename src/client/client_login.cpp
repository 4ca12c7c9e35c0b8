// The desktop client's side of a session: what it is given at login, and where it listens for pushed messages.
#include <algorithm>

#include "account/cmd_login.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "client/cmd_client.h"
#include "conversation/cmd_ugroup_list.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/tcplib.h"
#include "discussion_pages/cmd_group_sub.h"
#include "messages/sendmsg.h"
#include "users/loggedin.h"
#include "users/user_line.h"
#include "users/user_prefs.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// When there is none, it has answered.
loggedin_entry* client_session(const chan& c) {
    if (c.loggedin && c.loggedin->client_version > 0 && c.client && c.token_num != 0) return c.loggedin;
    cmd_ok_lang(false, "Invalid Request");
    return nullptr;
}

// From 127.0.0.1 come only programs of this machine, which can reach its ports without us. Behind any other address of
// ours there is a proxy, whose visitors cannot.
bool may_be_called(const chan& c, const std::string& address, int port) {
    if (c.head && c.head->through_proxy) return false;
    if (address != "127.0.0.1") return !tcp_is_own_address(address);
    return std::ranges::none_of(chan_getlist(), [&](const chan* each) { return each->listen_port == port; });
}

// We call only the address that the request came from, and only when the client knows it as its own: behind a
// router it is not, and nobody can have us call somebody else.
bool take_listen_port(loggedin_entry& session, chan& c) {
    const std::optional<listen_offer> offer = sendmsg_form_find_lport();
    const std::vector<std::string> his_addresses = token_split2(form_find("ips"), ' ');
    if (!offer || std::ranges::count(his_addresses, chan_remote_ip(c)) == 0 ||
        !may_be_called(c, chan_remote_ip(c), offer->port))
        return false;
    user_assign_update_chan(session, nullptr, &c);
    session.listen_port = offer->port;
    session.listen_ssl = offer->ssl;
    session.listen_address = chan_remote_ip(c);
    session.listen_token = form_find_int("ctok");
    loggedin_write(session);
    return true;
}

void cmd_noupdates(chan& c) {
    loggedin_entry* session = client_session(c);
    if (!session) return;
    user_assign_update_chan(*session, nullptr, &c);
    session->listen_port = listen_none;
    tpl_show("updates.htm");
}

void cmd_sub_data(chan& c, bool skip_listen_check) {
    if (!cmd_s_info(c, false, skip_listen_check)) return;
    tpl_set_callback(cmd_sub_rows());
    const bool takes_ugroups = cur.is_zelvik_client && cur.zelvik_client_version >= lib_version_to_int("1.1r");
    tpl_set_on("is_ugroups", takes_ugroups);
    if (takes_ugroups) tpl_set_callback_sub(cmd_ugroup_list_cb);
    tpl_show2("sub_data.htm");
}

void cmd_sub_data_checked(chan& c) {
    cmd_sub_data(c, false);
}

void cmd_login_data(chan& c) {
    loggedin_entry* session = client_session(c);
    if (!session) return;
    take_listen_port(*session, c);
    const Uinf& user = *c.user;
    const std::string& certificate = uinfo_gets(user, user_text::certificate);
    tpl_set_int("my_hid", user.hid);
    tpl_set_int("my_uid", user.uid);
    tpl_set("my_details", uinfo_to_file2(user, {.public_only = true, .detailed = true}));
    tpl_set_int("certificate_checksum", certificate.empty() ? 0 : lib_checksum2(certificate));
    tpl_set_on("repeat_login", session->repeat_login);
    tpl_set_on("is_called", session->listen_port > 0);
    tpl_set_on("should_listen", users_num_online() > ini_get_int(setting::client_listen_threshold));
    tpl_set_callback([] {
        for (const std::string& gid : ini_multi(setting::client_open_group_window)) {
            tpl_set("gid", gid);
            tpl_show_cb();
        }
    });
    tpl_show("login_data.htm");
    user_hprintf_prefs(user.uid, c.client_version);
    cmd_server_data(c);
    cmd_sub_data(c, true);
    cmd_waiting_data(c);
}

const command_table commands{
    {chain::update, 6, "cmd_sub_data", match::either, cmd_sub_data_checked},
    {chain::local_user, 43, "cmd_updates", match::either, cmd_updates},
    {chain::local_user, 45, "cmd_noupdates", match::either, cmd_noupdates},
    {chain::local_user, 152, "cmd_login_data", match::either, cmd_login_data},
    {chain::local_user, 153, "cmd_sub_data", match::either, cmd_sub_data_checked},
};

const login_part answer(login_place::client_data, cmd_login_data);

}  // namespace

void cmd_updates(chan& c) {
    loggedin_entry* session = client_session(c);
    if (!session) return;
    if (!take_listen_port(*session, c)) {
        const bool is_held = cmd_keep_for_pushes(c);
        user_assign_update_chan(*session, is_held ? &c : nullptr, &c);
        session->listen_port = listen_none;
        if (is_held) c.update_listener = c.keep_alive = true;
    }
    tpl_set_on("is_called", session->listen_port > 0);
    tpl_set_on("is_held", c.update_listener);
    tpl_show("updates.htm");
    cmd_waiting_data(c);
}
