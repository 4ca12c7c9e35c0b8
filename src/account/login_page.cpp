// The login page, and the other pages for somebody who is not logged in.
#include <algorithm>

#include "account/cmd_login.h"
#include "account/cmd_user.h"
#include "account/command_route.h"
#include "account/session_cookie.h"
#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "users/cmd_prefs.h"
#include "users/guest.h"
#include "users/loggedin.h"
#include "users/popauth.h"
#include "users/user_prefs.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// The page after the login is asked for with the user's token, and a stranger may have written the link that names it.
// So only those that show something are passed on.
constexpr std::string_view showing_commands[] = {
    "cmd_main_window", "cmd_list_groups",  "read_old_messages", "show_msg",        "group_item",
    "group_items",     "cmd_thread_items", "cmd_post",          "send_message_to", "cmd_friends",
    "cmd_friends2",    "user_list",        "cmd_setup",         "cmd_prefs",       "todo",
};
constexpr std::string_view showing_fields[] = {"hid",         "uid",     "gid",      "mid",       "item",
                                               "thread_item", "display", "replying", "page_type", "discussions_only",
                                               "chats_only"};

bool only_shows(std::string_view query) {
    return std::ranges::all_of(str_fields(query, '&'), [](std::string_view field) {
        const text_halves halves = str_cut(field, '=');
        return halves.before == "cmd" ? std::ranges::count(showing_commands, halves.after) > 0
                                      : std::ranges::count(showing_fields, halves.before) > 0;
    });
}

void language_rows() {
    for (const std::string& name : lang_language_list()) {
        tpl_set("language_name", name);
        tpl_set("language_title", str_until(name, "("));
        tpl_set_on("is_current", name == lang_current());
        tpl_show_cb();
    }
}

void template_set_rows() {
    for (int set = 0; set < lang_num_templates(); set++) {
        tpl_set("template_name", lang_get_tpl_name_num(set));
        tpl_set("template_title", lang_get_tpl_display_num(set));
        tpl_set_on("is_current", set == lang_cur_tpl_num());
        tpl_show_cb();
    }
}

// Another login of his would end the session that he has in another tab.
void offer_own_session(chan& c) {
    const loggedin_entry* session = session_of_browser(c);
    if (!session || !tpl_get("message").empty()) return;  // nobody who was refused seems to be in
    tpl_set("own_session_name", session->display);
    tpl_set("own_session_ref",
            str_format("%s?tok=%d_%d_%d&amp;cmd=cmd_main_frame&amp;after_login_page=%s", hosts_get_local().c_str(),
                       session->hid, session->uid, session->token, ref_encode(cmd_login_next_page()).c_str()));
}

void set_choices(const chan& c) {
    tpl_set_on("many_languages", lang_num_languages() > 1);
    tpl_set_on("many_templates", lang_num_templates() > 1);
    tpl_set_if("chosen_language", form_def("lang"), lang_current());
    tpl_set_if("chosen_template", form_def("template"), lang_get_tpl_name());
    tpl_set_callback1(language_rows);
    tpl_set_callback2(template_set_rows);
    if (const std::string features = cookie_find(&c, "SHOW_FEATURES"); !features.empty())
        tpl_set("show_features_" + std::to_string(str_to_int(features)), "selected");
    else
        user_tpl_set_show_features(site_defaults_uid);
}

// The token is not compared: the page would tell a guesser that he has it right.
void cmd_relogin(chan& c) {
    const session_token token = cmd_request_token();
    const bool no_cookie = session_needs_cookie(c) && !c.client && !session_cookie_shown(token.uid, c);
    tpl_set("tok", form_find("tok"));
    tpl_set_on("bad_token", cmd_is_logged_in_elsewhere(token.hid, token.uid));
    if (c.client) return tpl_show("relogin.htm");
    tpl_set_on("no_cookie", no_cookie);
    tpl_set("relogin", "true");
    cmd_login(c);
}

const command_table commands{
    {chain::no_user, 3, "cmd_login", match::either, cmd_login},
    {chain::no_user, 14, "top_frame_error", match::either, [](chan&) { cmd_show_web_page("top_frame_error.htm"); }},
    {chain::no_user, 28, "relogin", match::exact, cmd_relogin},
    {chain::local_user, 50, "cmd_login_now", match::either, cmd_login_cached},
};

}  // namespace

// Browsers say whence a page is asked for where they take a cookie that is for HTTPS: there, also behind a proxy that
// does not show itself, and on this machine.
bool cmd_login_moves_on(chan& c) {
    const int port = ini_get_int(setting::port);
    const bool has_moved = ini_true(setting::using_https) && cmd_require_cookies() && kalto_port() != port;
    if (!has_moved || c.ssl || c.client || !c.head || c.head->post || c.head->through_proxy) return false;
    if (!c.head->fetch_site.empty() || c.head->host_port != port || !equal_nocase(c.head->host_name, kalto_domain()))
        return false;
    cur.reply.location = kalto_ref() + (c.head->query.empty() ? "/" : "/?" + c.head->query);
    return true;
}

void cmd_login(chan& c) {
    if (c.client) return tpl_show("relogin.htm");
    if (cmd_login_moves_on(c)) return;
    if (const std::string name = cmd_remembered_name(c); !name.empty() && !form_def("user")) {
        tpl_set("user", name);
        tpl_set("remember", "checked");
    }
    tpl_check_reset("remember");
    tpl_set("after_login_page", cmd_login_next_page());
    // Of those that are kept elsewhere none can be sent.
    tpl_set_on("can_fetch_password", cmd_can_fetch_password() && !auth_using());
    set_choices(c);
    offer_own_session(c);
    tpl_set_callback(cmd_login_test_cb);
    login_show(login_place::guest_links, c);
    tpl_show("login.htm");
}

void cmd_login_cached(chan& c) {
    imsg("cmd_login_cached(%d)\n", c.id);
    cmd_login(c);
}

std::string cmd_login_ref(std::string_view next_page) {
    return "/?after_login_page=" + ref_encode(next_page);
}

std::string cmd_login_next_page() {
    const std::string& page = form_find("after_login_page");
    return only_shows(page) ? page : "";
}

std::string cmd_login_asked_page() {
    const std::string& command = form_find("cmd");
    if (std::ranges::count(showing_commands, command) == 0) return "";
    std::string page = "cmd=" + command;
    for (const std::string_view field : showing_fields)
        if (form_def(field)) page.append("&").append(field).append("=").append(ref_encode(form_find(field)));
    return page;
}

bool cmd_is_logged_in_elsewhere(int hid, int uid) {
    return loggedin_user_find(hid, uid) && !uinfo_is_guest(uinfo_find(hid, uid));
}

void cmd_login_refused(chan& c, std::string_view reason) {
    if (c.client) return cmd_ok(false, reason);
    tpl_set("message", reason);
    cmd_login(c);
}

void cmd_show_web_page(const char* page) {
    cmd_set_client_mode(false);
    tpl_show(page);
}

void cmd_nocmd(chan& c) {
    cmd_request_error(c);
}
