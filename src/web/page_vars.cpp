// The variables that change with the request. Those of the installation and the language are in site_vars.cpp.
#include "web/page_vars.h"

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/upcalls.h"

namespace {

constexpr size_t max_window_name_bytes = 4998;
// The frame's other two, main_frame and main_frame2, lose their "_" and so cannot come about.
constexpr std::string_view own_windows[] = {"kalto", "menu", "middle"};

constexpr time_t day_s = 24 * 60 * 60;

// ---- The browser

struct browser_flag {
    std::string_view variable;
    bool head::*flag;
};

constexpr browser_flag browser_flags[] = {
    {"isns4", &head::is_netscape4}, {"isns4+", &head::is_netscape4}, {"isns6", &head::is_mozilla5},
    {"isns4+", &head::is_mozilla5}, {"islinux", &head::is_linux},    {"ismsie", &head::is_msie},
    {"ismsie4", &head::is_msie4},   {"ismac", &head::is_mac},        {"isopera", &head::is_opera},
    {"is_unix", &head::is_unix},
};

// For a site's old templates; no browser of today understands the last column, and our pages use neither.
struct script_fragment {
    std::string_view variable, for_msie, for_others;
};

constexpr script_fragment script_fragments[] = {
    {"show", "'visible'", "'show'"},
    {"hide", "'hidden'", "'hide'"},
    {"layer", "span", "layer"},
    {"layerinfo", "style=\"position:absolute; visibility:hidden\"", "visibility='hide'"},
    {"style", "style.", ""},
    {"document", "", "document."},
    {"cmd_back", "history.back()", "back()"},
    {"ns_layers", "all", "layers"},
};

void set_browser_vars(chan& c) {
    tpl_set("self_ref", hosts_self_ref(c.ssl));
    tpl_set_on("is_ssl", c.ssl);
    for (const browser_flag& each : browser_flags)
        if (c.head && *c.head.*each.flag) tpl_set_on(each.variable, true);
    if (c.fd >= 0) tpl_set("from_ip", chan_remote_ip(c));
    if (cur.user.hid != host_id()) return;
    tpl_set_on("is_local_user", true);
    tpl_set_on("recent_ad_click", uinfo_ad_clicked_recently(cur.user.inf));
}

// ---- The session's links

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

// ---- Dates to choose from

template <typename Text>
std::string options(int first, int last, int selected, Text text_of) {
    std::string html;
    for (int value = first; value <= last; value++) {
        const std::string option = str_format("<option %s value=\"%d\">%s</option>",
                                              value == selected ? "selected" : "", value, text_of(value).c_str());
        if (html.size() + option.size() > reply_max_text) break;
        html += option;
    }
    return html;
}

calendar_day day_of(time_t time) {
    const tm local = lib_localtime(time);
    return {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday};
}

}  // namespace

void set_global_vars(chan& c) {
    if (!c.update_request) set_browser_vars(c);
    cmd_read_client(c);
}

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
    tpl_set_on("hide_menu_and_friends", c->loggedin && c->loggedin->hide_menu);
    cmd_tpl_browser_type_vars_set(*c);
}

void cmd_set_state_vars() {
    const int state = cur.user.inf ? user_state_get(cur.user.hid, cur.user.uid) : presence_unknown;
    tpl_set_on("is_online", state == presence_online);
    tpl_set_on("is_idle", state == presence_idle);
    tpl_set_on("is_offline", state == presence_offline);
}

void cmd_tpl_browser_type_vars_set(const chan& c) {
    if (!c.head) return;
    for (const script_fragment& each : script_fragments)
        tpl_set(each.variable, c.head->is_msie ? each.for_msie : each.for_others);
}

void cmd_tpl_reset() {
    tpl_set("tok", cur.user.token);
    tpl_set("gid", form_find("gid"));
    tpl_set("hid", form_find("hid"));
}

void cmd_tpl_host_set(int hid) {
    tpl_set("host_data", hid == host_id() ? "" : hosts_get_data(hid));
}

void cmd_set_date_options(std::string_view prefix, int day, int month, int year, int first_year) {
    const auto digits = [](int number) { return std::to_string(number); };
    tpl_set2(prefix, "_day_options", options(1, 31, day, digits));
    tpl_set2(prefix, "_mon_options", options(1, 12, month, lang_month_name));
    tpl_set2(prefix, "_year_options", options(first_year, lib_get_tomorrow().year, year, digits));
}

calendar_day lib_get_today() {
    return day_of(time_now());
}

calendar_day lib_get_tomorrow() {
    return day_of(time_now() + day_s);
}

std::string cmd_winname(std::string_view name) {
    std::string safe(name.substr(0, max_window_name_bytes));
    std::ranges::replace_if(
        safe, [](char c) { return !ascii_isalnum(c); }, 'x');
    return std::ranges::find(own_windows, safe) == std::end(own_windows) ? safe : safe + "_";
}
