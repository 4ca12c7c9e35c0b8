#include "client/cmd_client.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "account/cmd_friends.h"
#include "account/cmd_user.h"
#include "account/invite.h"
#include "account/todo.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "base/refusal.h"
#include "base/safe.h"
#include "client/winclient.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/vars.h"
#include "discussion_pages/cmd_group_search.h"
#include "discussions/group_find.h"
#include "gateways/icqm.h"
#include "gateways/jabber_transports.h"
#include "messages/cmd_msg.h"
#include "messages/sendmsg.h"
#include "messages/umsg.h"
#include "messages/umsg_deliver.h"
#include "messages/umsg_forward.h"
#include "messages/umsg_summary.h"
#include "user_groups/ugroup_rights.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/user_create.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/client_language.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// The first clients that take:
constexpr int compact_status_version = 1501;  // 1.5a, the line "vv"
constexpr int always_checked_version = 2004;  // 2.0d, the listen check with every status
constexpr int compact_data_version = 2007;    // 2.0g, the line "ser_data"

int num_told_recently = 0;

std::string numbers(std::initializer_list<int64_t> values) {
    std::string fields;
    for (const int64_t value : values) fields += (fields.empty() ? "" : ":") + std::to_string(value);
    return fields;
}

void write_line(std::string_view key, std::string_view value) {
    hprint(std::string(key) + " " + std::string(value) + "\r\n");
}

// ---- A newer client

bool offers_new_version(chan& c, bool counted) {
    return c.client && c.client_version < winclient_latest_version() && !winclient_latest_short_name2().empty() &&
           cmd_tell_new_version(counted, c);
}

void tell_of_new_version(void (*tell)(std::string_view name, std::string_view value)) {
    const std::string file = winclient_latest_short_name2();
    if (file.empty()) return;
    tell("new_version_file_name", file);
    tell("new_version_ref", "/files/" + file);
    tell("new_version_ver", lib_int_to_version(winclient_latest_version()));
}

// ---- The status

// Whether the client listens as its session says.
refusal check_listening(const loggedin_entry* session) {
    const int state = session ? session->listen_port : listen_none;
    const std::optional<listen_offer> offer = sendmsg_form_find_lport();
    if (!offer && state <= 0) return {};
    if (!offer) return str_format("You should be listening on port %d", state);
    if (session && sendmsg_match(*session, *offer, form_find_int("ctok"), form_find("ips"))) return {};
    switch (state) {
    case listen_expired: return "Your were auto-logged out.";
    case listen_failed: return str_format("I couldn't connect to port %d last time I tried", offer->port);
    case listen_restarted: return "Server has been restarted";
    case listen_none: return str_format("You were not listening on port %d at login time", offer->port);
    default: return "Listen parameters don't match";
    }
}

bool can_add_all_friends() {
    return user_num_local() < ini_get_int(setting::user_max_add_all_friends);
}

bool can_create_users() {
    return cur.user.isroot && cmd_root_can_create_accounts();
}

void write_status_lines(const Uinf* user, double quota_used) {
    if (quota_used >= 0) hprintf("quota_used %1.0f\r\n", quota_used);
    const std::pair<const char*, bool> rights[] = {
        {"create_groups", user_can_create_groups(user)},
        {"create_chats", user_can_create_chats(user)},
        {"create_global_groups", user_can_create_global_groups(user)},
        {"create_global_chats", user_can_create_global_chats(user)},
        {"broadcast", user_can_broadcast(cmd_cur_uid())},
        {"can_modify_account", user_can_modify_account(user)},
        {"create_ugroups", user_can_create_ugroups(user)},
        {"add_all_friends_enabled", can_add_all_friends()},
        {cur.user.isroot ? "is_root" : "is_root2", uinfo_isroot(user)},
        {"can_create_users", can_create_users()},
    };
    for (const auto& [name, has] : rights)
        if (has) write_line(name, "true");
}

void write_compact_status(const Uinf* user, double quota_used) {
    const bool networked = !kalto_is_stand_alone();
    const bool pulls_news = ini_def(setting::pull_host), serves_news = ini_true(setting::nntp_listen);
    const std::string fields = numbers({
        user_can_create_groups(user),
        user_can_create_chats(user),
        networked && user_can_create_global_groups(user),
        networked && user_can_create_global_chats(user),
        user_can_broadcast(cmd_cur_uid()),
        user_can_modify_account(user),
        user_can_create_ugroups(user),
        can_add_all_friends(),
        uinfo_isroot(user) && cur.user.isroot,
        uinfo_isroot(user) && !cur.user.isroot,
        can_create_users(),
        pulls_news,
        serves_news,
        pulls_news || serves_news,
        ini_true(setting::check_email_enabled),
        icq_enabled(),
        umsg_last_valid_at_time(cmd_cur_uid()),
        std::max<int64_t>(user_get_quota(cmd_cur_uid()), 0) / 1024,
        kalto_show_group_search_options(),
    });
    hprintf("vv %1.0f:%s\r\n", quota_used, fields.c_str());
}

// ---- The server's data

bool must_setup() {
    return cmd_cur_inf() && cmd_must_setup(*cmd_cur_inf());
}

const std::string& cmd_admin_email() {
    return ini_get(ini_def(setting::support_email) ? setting::support_email : setting::manager);
}

std::string limits_and_features(const Uinf* user) {
    const std::string before_name = numbers({
        ini_get_bytes(setting::max_file_size),
        umessage_max_text_bytes,
        umsg_max_attachments,
        must_setup(),
        cmd_can_invite_users(),
        kalto_is_stand_alone(),
        kalto_users_can_send_email(),
        kalto_accepts_email_instant_messages(),
        user_phone_gateways_exist(),
        ini_true(setting::reject_blank_articles),
        ini_true(setting::fts_enabled),
    });
    const std::string behind_name = numbers({
        ini_true(setting::ad_click_confirm),
        kalto_allow_outgoing_discussion_email(),
        ini_get_int(setting::fts_min_substring_length),
        ini_true(setting::users_can_choose_features),
        user_can_use_instant_messages(user),
        user_can_use_user_groups(user),
        user_can_use_user_groups(user),  // twice: clients count the fields
        user_can_use_discussions(user),
        user_can_use_chat_rooms(user),
        ini_get_int(setting::encryption_default),
        ini_true(setting::ignore_users_enabled),
        ini_true(setting::jabber_gateways_enabled) && user_can_use_jabber_gateways(user),
        ini_get_int(setting::default_ugroup_filter_index),
        ini_get_int(setting::guest_logins) > 0,
    });
    return before_name + ":" + lib_string_encode(kalto_local_name()) + ":" + behind_name;
}

void write_compact_server_data(int client_version) {
    write_line("ser_data", limits_and_features(cmd_cur_inf()));
    write_line("server_info", kalto_server_info());
    write_line("to_filter_list", ugroup_filter_options(true, 0));
    if (client_version < version_24c())
        write_line("ae", cmd_admin_email());
    else
        write_line("sd", lib_string_encode(ini_get(setting::manager)) + ":" +
                             lib_string_encode(ini_get(setting::support_email)) + ":" +
                             numbers({ini_true(setting::ads_in_main_window), ini_true(setting::ads_in_chat_rooms), 1,
                                      !ini_true(setting::show_find_groups)}));
    cmd_hprintf_group_categories();
}

void show_server_data() {
    tpl_set("server_version", kalto_program_version());
    tpl_set_int("max_file_size", ini_get_bytes(setting::max_file_size));
    tpl_set_int("max_msg_size", umessage_max_text_bytes);
    tpl_set_int("max_attachments", umsg_max_attachments);
    tpl_set_on("must_setup", must_setup());
    cmd_tpl_set_group_categories();
    tpl_set("to_filter_list", ugroup_filter_options(true, 0));
    tpl_show("server_data.htm");
}

// ---- Updates

// Each is handed over once.
void r_xmsg_cb(loggedin_entry* session) {
    if (!session) return;
    for (const client_update& update : std::exchange(session->updates, {})) {
        tpl_set("xmsg_name", update.key);
        tpl_set("xmsg_data", update.data);
        tpl_show_cb();
    }
}

// ---- Commands

// A browser has no template for their answers.
bool client_check(const chan& c) {
    if (!c.client) cmd_ok_lang(false, "Invalid Request");
    return c.client;
}

void cmd_status(chan& c) {
    cmd_s_info(c, true, false);
}

void cmd_get_quota_used(chan&) {
    if (!local_check()) return;
    const double used = user_quota_percent_used(cmd_cur_uid());
    cmd_ok(true, used < 0 ? "" : str_format("%1.0f", used));
}

void cmd_get_server_info(chan& c) {
    imsg("cmd_get_server_info()\n");
    if (!client_check(c)) return;
    if (offers_new_version(c, false)) cmd_tpl_set_new_version();
    tpl_set_on("can_create", cmd_can_create_account(c).ok);
    tpl_set("languages", str_join(lang_language_list(), ","));
    tpl_set("pop_host", ini_get(setting::auth_pop_host));
    tpl_set_on("guest_logins",
               ini_get_int(setting::guest_logins) > 0 && !ini_true(setting::guest_logins_for_online_support_only));
    tpl_show("server_info.htm");
    cmd_brand_data(c);
}

void cmd_get_language_data(chan& c) {
    const std::string& name = form_find("lang_name");
    if (!lang_set(name)) return cmd_okf(false, "No such language (%s)\n", cmd_echo(name).c_str());
    cmd_language_data(form_find_int("lang_version"), true);
    cmd_brand_data(c);
}

const command_table commands{
    {chain::no_user, 8, "get_language", match::either, cmd_get_language_data},
    {chain::no_user, 35, "cmd_get_server_info", match::exact, cmd_get_server_info},
    {chain::update, 2, "cmd_update_data", match::exact, cmd_update_data},
    {chain::update, 5, "s_info", match::exact, cmd_status},
    {chain::first, "listen_check", match::exact, cmd_listen_check},
    {chain::any_user, 5, "listen_check", match::either, cmd_listen_check},
    {chain::local_user, 10, "get_quota_used", match::either, cmd_get_quota_used},
    {chain::local_user, 44, "cmd_update_data", match::either, cmd_update_data},
    {chain::local_user, 154, "s_info", match::exact, cmd_status},
};

}  // namespace

void cmd_listen_check(chan& c) {
    imsg("cmd_listen_check(%d)\n", c.id);
    if (c.client)
        hprint("+ OK\r\n");
    else
        cmd_ok_lang(true, "OK");
}

void cmd_update_data(chan& c) {
    if (!client_check(c)) return;
    cmd_hprint_success();
    cmd_waiting_data(c);
}

bool cmd_s_info(chan& c, bool full, bool skip_listen_check) {
    if (!local_check()) return false;
    if (!skip_listen_check && (full || c.client_version >= always_checked_version)) {
        if (refusal why = check_listening(c.loggedin)) {
            hprintf("result failure\r\nmessage %s\r\n", why->c_str());
            return false;
        }
    }
    const double quota_used = user_quota_percent_used(cmd_cur_uid());
    dmsg("quota_used=%1.1f\n", quota_used);

    const bool compact = c.client_version >= compact_status_version;
    if (full && compact) {
        hprint("+ OK\r\n");
    } else {
        cmd_hprint_success();
        write_line("server_info", kalto_server_info());
    }
    (compact ? write_compact_status : write_status_lines)(cmd_cur_inf(), quota_used);
    if (offers_new_version(c, true)) tell_of_new_version(write_line);
    return true;
}

void cmd_server_data(chan& c) {
    if (c.client_version >= compact_data_version)
        write_compact_server_data(c.client_version);
    else
        show_server_data();

    std::string audiences;
    using enum todo_audience;
    for (const todo_audience each : {only_me, local_users, everyone, friends})
        audiences += lib_string_encode(user_todo_vis_text(each)) + ":";
    write_line("todo_vis", audiences);
    write_line("jg", jabber_default_transports_client_info());
    if (ini_def(setting::client_run_external_program))
        write_line("run_external_program", lib_string_encode(ini_get(setting::client_run_external_program)));
}

void cmd_waiting_data(chan& c) {
    dmsg("cmd_update_data\n");
    const std::optional<user_request> request = c.loggedin ? user_getrequest(*c.loggedin) : std::nullopt;
    dmsg("user_getrequest returned %d\n", request.has_value());
    if (request) cmd_tpl_set_request(*request);
    tpl_set_callback(r_friends_cb);
    tpl_set_callback_ignore(r_ignore_cb);
    tpl_set_callback_sub([&c] { r_xmsg_cb(c.loggedin); });
    tpl_reset("small_update");
    tpl_show("update_data.htm");
    cmd_get_messages(c, form_find_int("msg_from"));
}

void cmd_brand_data(chan& c) {
    tpl_set_on("ver20g", c.client_version >= compact_data_version);
    tpl_show("brand.htm");
}

bool cmd_tell_new_version(bool counted, chan& c) {
    if (cur.user.isroot) return true;
    const time_t known_s = time_now() - vars.new_client_time;  // negative when the clock was ahead in an earlier run
    if (known_s >= 0 && known_s < ini_get_time(setting::delay_tell_upgrade)) {
        tmsg("not telling about upgrades yet\n");
        return false;
    }
    if (!counted || c.told_new_version) return true;
    if (num_told_recently >= ini_get_int(setting::max_tell_upgrade_per_minute)) return false;
    c.told_new_version = true;
    num_told_recently++;
    return true;
}

void cmd_tell_new_version_clear() {
    num_told_recently = 0;
}

void cmd_set_winclient_download_info(const tpl_setter& set) {
    const std::string name = winclient_latest_short_name2();
    if (name.empty() || !ini_true(setting::use_windows_client)) return;
    set("winclient_ref", "/files/" + name);
    set("winclient_filename", name);
    set("winclient_size", lib_number(winclient_size()) + " " + lang_get("bytes"));
    set("winclient_download_time", winclient_download_time());
    set("winclient_name", kalto_win_program_name());
    set("winclient_ver", lib_int_to_version(winclient_latest_version()));
    set("host_name", kalto_domain());
    set("host_port", std::to_string(kalto_port()));
    const std::string link = str_format("<a target='helpwin' href=\"/help/%s/%s/winabout.htm\">%s</a>",
                                        lang_current().c_str(), lang_get_tpl_name().c_str(),
                                        lang_stringf("%s Windows Client", kalto_program_name().c_str()).c_str());
    set("winclient_note", lang_stringf("For better performance try using the %s", link.c_str()));
}

void cmd_tpl_set_new_version() {
    tell_of_new_version(tpl_set);
}
