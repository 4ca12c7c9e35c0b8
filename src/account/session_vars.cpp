#include "account/session_vars.h"

#include "account/cmd_user.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "users/current_user.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/cmd.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// ---- Links

enum class link_to { this_server, home_server };

struct session_link {
    std::string_view variable;
    link_to server;
    std::string_view after_token;
    std::string_view before_token = "?tok=";
};

constexpr link_to here = link_to::this_server, home = link_to::home_server;

constexpr session_link session_links[] = {
    {"kalto_ref", here, ""},
    {"base_ref", here, ""},
    {"vref", here, ""},
    {"main_frame_ref", here, "&cmd=cmd_main_frame"},
    {"old_messages_ref", here, "&cmd=read_old_messages&try_others=true&message_search_match_all=checked"},
    {"todo_ref", here, "&cmd=todo"},
    {"popup_ref", here, "", "?cmd=r_popup_sub&tok="},
    {"friends_ref", here, "", "?cmd=cmd_friends&tok="},
    {"friends2_ref", here, "", "?cmd=cmd_friends2&tok="},
    {"main_ref", home, "&cmd=cmd_list_groups&message_search_match_all=checked"},
    {"quick_ref", home, "&cmd=quick_menu"},
    {"search_user_ref", home, "&cmd=r_search_user&default_sort_by=6"},
    {"change_friends_ref", home, "&cmd=cmd_friends2&is_changing=true"},
    {"ft_search_ref", home, "&cmd=ft_search"},
    {"search_ugroup_ref", home, "&cmd=cmd_ugroup_search"},
    {"list_groups_ref", home, "&cmd=cmd_list_groups"},
    {"list_ugroups_ref", home, "&cmd=cmd_ugroup_list"},
    {"logout_ref", home, "&cmd_logout=Logout"},
    {"setup_ref", home, "&cmd=cmd_setup"},
    {"main_config_ref", home, "&cmd=main_config"},
    {"quick_config_ref", home, "&cmd=cmd_quick_config"},
};

// The field is a whole query, so "&", "=" and "%" keep their meaning; but nothing in it may end an attribute.
std::string query_from_outside(std::string_view query) {
    constexpr std::string_view marks = "&=%+-._~,:/@*";
    std::string safe;
    for (const char c : query) safe += ascii_isalnum(c) || marks.find(c) != marks.npos ? std::string(1, c) : c2x(c);
    return safe;
}

std::string first_page_query(const std::string& asked) {
    if (!asked.empty()) return query_from_outside(asked);
    // It is the start page that sends a newcomer to his account.
    if (cmd_use_discussions() || cmd_use_chat_rooms() || (cur.user.inf && cmd_must_setup(*cur.user.inf)))
        return "cmd=cmd_main_window&message_search_match_all=checked";
    return "cmd=read_old_messages&try_others=true&message_search_match_all=checked";
}

void set_links(const std::string& program) {
    const std::string home_program = cur.user.hid == host_id() ? program : hosts_get(cur.user.hid);
    std::string text;  // one buffer for them all
    const auto set = [&](const session_link& link) {
        text.assign(link.server == home ? home_program : program).append(link.before_token).append(cur.user.token);
        tpl_set(link.variable, text.append(link.after_token));
    };
    for (const session_link& link : session_links) set(link);

    const std::string& first_page = form_find("after_login_page");
    set({"after_login_ref", home, "&" + first_page_query(first_page)});
    set({"main2_ref", home, "&cmd=cmd_main2&after_login_page=" + ref_encode(first_page)});
    set({"search_group_ref", home,
         ini_true(setting::show_find_groups) ? "&cmd=r_search_group" : "&cmd=cmd_list_groups"});
    if (cur.user.local && user_can_create_ugroups(cur.user.inf))
        set({"create_ugroup_ref", home, "&cmd=cmd_new_ugroup"});
    tpl_set_cmd("send_message_ref", "send_message_to");

    tpl_set("admin_program", program);
}

// The console has no session: whatever page it shows, its links and forms lead back to it.
void set_console_links() {
    tpl_set("vref", "admin?");
    tpl_set("admin_program", "admin");
    tpl_set("base_ref", "/admin?");
    tpl_set("action", "/admin");
}

// ---- The rest of the session

void set_token_vars(const std::string& program) {
    const std::string& short_token = cur.user.short_token;
    tpl_set("tok", cur.user.token);
    tpl_set("tok_short", short_token);
    tpl_set("js_ref", program + (short_token.empty() ? "?cmd_get_js2=" : "?tok=" + short_token + "&cmd_get_js="));
}

void set_date_vars() {
    const tm now = lib_localtime_user(time_now());
    tpl_set("date_now_long", lang_date_string(now, true));
    tpl_set("date_now_short", lang_date_string(now, false));
    tpl_set("time_now", lang_time_string(now));
}

void set_rights_vars() {
    const request_user& user = cur.user;
    tpl_set_on("add_all_friends_enabled", user_num_local() < ini_get_int(setting::user_max_add_all_friends));
    tpl_set_on("can_create_groups", user_can_create_groups(user.inf));
    tpl_set_on("can_create_chats", user_can_create_chats(user.inf));
    tpl_set_on("admin", user.isroot);
    tpl_set_on("root", user.isroot);
    tpl_set_on("root2", user.isroot2 && !user.isroot);
    tpl_set_on("is_administrator", user.isroot || user.isroot2);
}

void chan_vars_reset(chan& c) {
    dmsg("Reseting standard vars on chan %d\n", c.id);
    if (!c.head) imsg("Warning - chanel head is NULL\n");
    // The token depends on the kind of client, and the variables on the user. A visitor keeps his language.
    cmd_read_client(c);
    if (cur.is_admin_cmd) return cmd_tpl_standard_set();
    if (!c.user) return set_global_vars(c);
    cmd_set_cur_chan(c);
    cmd_tpl_standard_set();
}

const wait_resume_hook resume{chan_vars_reset};

}  // namespace

void cmd_tpl_standard_set() {
    chan* c = cur.chan;
    const std::string program = hosts_get_local();
    if (c) set_global_vars(*c);
    set_token_vars(program);
    if (c && c->update_request) return;

    cmd_set_state_vars();
    set_date_vars();
    set_links(program);
    if (cur.is_admin_cmd) set_console_links();
    set_rights_vars();
    if (!c) return;
    if (cur.user.hid == host_id()) tpl_set_on("recent_ad_click", uinfo_ad_clicked_recently(cur.user.inf));
    tpl_set_on("hide_menu_and_friends", c->loggedin && c->loggedin->hide_menu);
    cmd_tpl_browser_type_vars_set(*c);
}

void cmd_set_state_vars() {
    const int state = cur.user.inf ? user_state_get(cur.user.hid, cur.user.uid) : presence_unknown;
    tpl_set_on("is_online", state == presence_online);
    tpl_set_on("is_idle", state == presence_idle);
    tpl_set_on("is_offline", state == presence_offline);
}
