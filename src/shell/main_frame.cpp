#include "shell/main_frame.h"

#include <algorithm>
#include <map>
#include <utility>

#include "account/auto_login.h"
#include "account/cmd_friends.h"
#include "account/cmd_login.h"
#include "account/cmd_user.h"
#include "account/session_vars.h"
#include "admin/cmd_advert.h"
#include "base/emsg.h"
#include "base/lib_text.h"
#include "client/cmd_client.h"
#include "conversation/talk.h"
#include "core/chan.h"
#include "core/tollmere.h"
#include "discussion_pages/cmd_group_sub.h"
#include "hosts/hosts.h"
#include "messages/cmd_msg.h"
#include "messages/msg_page.h"
#include "messages/umsg_summary.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/popauth.h"
#include "users/user_create.h"
#include "users/user_login.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/sounds.h"
#include "web/tpl.h"

namespace {

// The preference web_show_page: which page he had last.
constexpr std::string_view last_page = "web_show_page";
constexpr int last_page_messages = 1;

bool prefers(std::string_view preference) {
    return user_value_true(cmd_cur_uid(), preference);
}

// ---- How the session's frame was opened

// These end up in a site's scripts.
bool is_window_path(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return ascii_isalnum(c) || c == '_' || c == '.'; });
}
bool is_plain_test(std::string_view text) {
    return text.find_first_of("<\"'`;(\\\r\n") == text.npos;
}

struct frame_text {
    std::string_view field;
    std::string loggedin_entry::*kept;
    size_t max_bytes;
    bool (*acceptable)(std::string_view text) = nullptr;  // null: it is checked where it is used
};

constexpr frame_text frame_texts[] = {
    {"after_logout_page", &loggedin_entry::after_logout_page, 199},
    {"override_dot_top", &loggedin_entry::override_dot_top, 49, is_window_path},
    {"override_main_name", &loggedin_entry::override_main_name, 49, is_window_path},
    {"override_check_main_window", &loggedin_entry::override_check_main_window, 149, is_plain_test},
};

void keep_frame_choices(loggedin_entry& session) {
    session.hide_menu = form_def("hide_menu_and_friends");
    session.new_window = form_def("new_window");
    for (const frame_text& each : frame_texts) {
        const std::string_view text = utf8_cut(form_find(each.field), each.max_bytes);
        session.*each.kept = !each.acceptable || each.acceptable(text) ? text : "";
    }
    loggedin_write(session);
}

// Every request for the frame makes its choices anew, so the address by which it is reloaded repeats them.
std::string frame_address() {
    std::string address = cmd_ref("cmd_main_frame");
    const auto repeat = [&](std::string_view field) {
        if (form_def(field)) address.append("&").append(field).append("=").append(ref_encode(form_find(field)));
    };
    for (const char* field : {"hide_menu_and_friends", "new_window", "window_title", "show_groups"}) repeat(field);
    for (const frame_text& each : frame_texts) repeat(each.field);
    return address;
}

// ---- The menu, which the frame shows and renews

void set_user_vars() {
    tpl_set("my_display", cur.user.display);
    tpl_set_int("my_hid", cur.user.hid);
    tpl_set_int("my_uid", cur.user.uid);
}

void set_message_vars() {
    const umsg_summary& messages = umsg_get_summary(cmd_cur_uid());
    tpl_set_on("new_messages", messages.num_unread > 0);
    tpl_set_if("unread_count", messages.num_unread > 0, std::to_string(messages.num_unread));
    tpl_set_int("last_message", messages.last_mid);
}

uint64_t digest_of(const std::vector<open_talk>& talks) {
    uint64_t digest = 0;
    for (const open_talk& each : talks)
        for (const int number : {each.id, each.unread}) digest = digest * 1'000'003 + number;
    return digest;
}

void set_talk_vars() {
    const std::vector<open_talk> talks = talk_open_ones(cmd_cur_hid(), cmd_cur_uid());
    if (cur.chan->loggedin) cur.chan->loggedin->talks_digest = digest_of(talks);
    int unread = 0;
    for (const open_talk& each : talks) unread += each.unread;
    tpl_set_if("talks_unread", unread > 0, std::to_string(unread));
    tpl_set_callback5([talks] {
        for (const open_talk& each : talks) {
            tpl_set_cmd("talk_ref", "cmd_talk", "&tid=%d", each.id);
            tpl_set_int("talk_id", each.id);
            tpl_set("talk_partner", each.partner);
            tpl_set_if("talk_unread", each.unread > 0, std::to_string(each.unread));
            tpl_show_cb();
        }
    });
}

void set_menu_vars() {
    const Uinf* user = cmd_cur_inf();
    set_user_vars();
    set_message_vars();
    cmd_set_state_vars();
    tpl_set("my_status", uinfo_gets(user, user_text::status_message));
    if (prefers("play_sound"))
        tpl_set_alt("message_sound", user_value_get(cmd_cur_uid(), "play_sound_name"), sounds_default());
    tpl_set_on("f_create_groups", user_can_create_groups(user));
    tpl_set_on("f_create_chats", user_can_create_chats(user));
    tpl_set_on("can_broadcast", user_can_broadcast(cmd_cur_uid()));
    tpl_set_on("can_create_user", cur.user.isroot && cmd_root_can_create_accounts());
    tpl_set_on("can_modify", user_can_modify_account(user));
    for (const char* preference : {"friends_window", "friends_frame", "menu_at_top"})
        tpl_set_on(preference, prefers(preference));

    const bool webmail = authent_is_tollmere() && !tollmere_get_setting("g_parlevo_links").empty();
    tpl_set_on("show_webmail_link", webmail);
    tpl_set_on("show_brindle_link", webmail && !tollmere_get_setting("g_brindle_links").empty());
    tpl_set_callback(r_friends_cb);
    tpl_set_callback1(cmd_auto_login_links_cb);
    cmd_tpl_set_menu_groups();
    set_talk_vars();
}

void cmd_quick_menu(chan&) {
    if (!local_check()) return;
    set_menu_vars();
    tpl_show2("q_menu.htm");
}

// ---- The poll

// The answer when there is nothing new, by language and template set.
std::map<std::pair<int, int>, std::string> popup_sub_cache;

// For everybody: so nothing of this request or its user may get into it.
std::string cmd_create_popup_sub_cache() {
    tpl_clear();
    tpl_clear_input();
    const request_user user = std::exchange(cur.user, {});
    std::string page = tpl_show_text("popup_sub.htm");
    cur.user = user;
    dmsg("popup_cache=[%s]\n", page.c_str());
    return page;
}

void show_no_news() {
    const auto [kept, is_first] = popup_sub_cache.try_emplace({lang_current_num(), lang_cur_tpl_num()});
    if (is_first) kept->second = cmd_create_popup_sub_cache();
    hprint(kept->second);
}

// Turns what waits for the session into variables; false when nothing does. Messages wait until they are read.
bool take_news(loggedin_entry& session) {
    bool any = false;
    const auto announce = [&](const char* flag, const char* link, const char* command, const char* extra = "") {
        tpl_set_on(flag, true);
        tpl_set_cmd2(cmd_cur_hid(), link, command, "%s", extra);
        any = true;
    };
    if (!session.popup.empty()) {
        tpl_set("friend_updates", std::exchange(session.popup, {}));
        any = true;
    }
    const uint64_t talks = digest_of(talk_open_ones(session.hid, session.uid));
    const bool talks_changed = std::exchange(session.talks_digest, talks) != talks;
    if (std::exchange(session.qmenu_reload, false) || talks_changed)
        announce("do_qmenu_reload", "qmenu_ref", "quick_menu");
    if (std::exchange(session.friends_reload, false) && (prefers("friends_frame") || prefers("friends_window")))
        announce("do_friends_reload", "friends_ref", "cmd_friends");
    if (cmd_subscriptions_changed(session)) announce("do_articles_reload", "qmenu_ref", "quick_menu");
    const std::optional<user_request> request = user_getrequest(session);
    if (request) cmd_tpl_set_request(*request);
    if (request || umsg_get_summary(session.uid).num_unread_online > 0) {
        dmsg("is_message\n");
        announce("is_message", "messages_ref", "cmd_messages", "&no_set_read=true");
        set_message_vars();
    }
    return any;
}

void r_popup_sub(chan& c) {
    imsg("r_popup_sub(%d)\n", c.id);
    const bool news = c.loggedin && take_news(*c.loggedin);
    if (!news && !c.client && (!c.loggedin || c.loggedin->override_dot_top.empty())) return show_no_news();
    tpl_set_on("need_window_stuff", news);
    tpl_show2("popup_sub.htm");
}

void cmd_waiting(chan& c) {
    if (!c.loggedin) return;
    if (!c.client)
        cmd_readmsg(c);
    else if (c.client_listens)
        cmd_updates(c);
    else
        cmd_update_data(c);
}

// ---- The start page

bool has_unseen_messages(int uid) {
    if (!user_can_use_instant_messages(cmd_cur_inf()) || !prefers("use_instant_messages")) return false;
    const umsg_summary& s = umsg_get_summary(uid);
    return s.num_unread_seen_yet == 0 &&
           (s.num_unread > 0 || s.num_marked > 0 || s.num_reminders > 0 || s.num_drafts > 0);
}

const command_table commands{
    {chain::update, 1, "r_popup_sub", match::exact, r_popup_sub},
    {chain::local_user, 2, "quick_menu", match::either, cmd_quick_menu},
    {chain::local_user, 100, "cmd_main_frame", match::either, cmd_main_frame},
    {chain::local_user, 102, "cmd_waiting", match::either, cmd_waiting},
    {chain::local_user, 103, "r_popup_sub", match::either, r_popup_sub},
    {chain::local_user, 111, "cmd_top", match::either, cmd_main},
    {chain::local_user, 113, "cmd_main_window", match::either, cmd_main},
    {chain::local_user, 116, "u_invite", match::either, [](chan&) {}},
    {chain::local_user, 168, "cmd_update", match::either, [](chan&) { tpl_show2("update.htm"); }},
};

const login_part answer(login_place::main_frame, cmd_main_frame);

}  // namespace

void cmd_main_frame(chan& c) {
    cmd_check_show_groups();
    if (c.loggedin) keep_frame_choices(*c.loggedin);
    set_menu_vars();

    const std::string program = hosts_get_local();
    tpl_set("frame_ref", frame_address());
    tpl_set("popup_ref", program + "?cmd=r_popup_sub&tok=" + cur.user.token);
    tpl_set("update_ref", program + "?cmd=cmd_update&tok=" + cur.user.token);
    tpl_set("friends_ref", program + "?cmd=cmd_friends&tok=" + cur.user.token);

    const bool hide_menu = form_def("hide_menu_and_friends");
    tpl_set_on("hide_menu_and_friends", hide_menu);
    tpl_set_on("show_main2", !hide_menu && (prefers("show_menu") || prefers("show_friends_frame")));
    if (const Uinf* user = cmd_cur_inf(); user && !uinfo_is_guest(user))
        tpl_set("login_name", user_name_to_type(*user));
    tpl_set_on("is_remembered", cmd_is_remembered(c));
    tpl_set_on("pref_try_reconnect", cur.user.local && prefers("try_reconnect"));
    tpl_set_on("page_no_cache", query_num() == 0);
    tpl_reset("after_login_page");
    tpl_reset("window_title");
    tpl_show2("main_frame.htm");
}

void cmd_main(chan& c) {
    imsg("cmd_main() called\n");
    if (!local_check()) return;
    const int uid = cmd_cur_uid();
    if (const Uinf* user = cmd_cur_inf(); user && cmd_must_setup(*user)) {
        tpl_set("first_message", "true");
        return cmd_user_setup(*user, false, false);
    }
    if (has_unseen_messages(uid)) {
        user_value_set(uid, last_page, std::to_string(last_page_messages));
        umsg_change_summary(uid).num_unread_seen_yet = 1;
        umsg_save_summary(uid);
        cmd_read_old_messages2(c, msg_page::news);
    } else if (user_value_int(uid, last_page) == last_page_messages) {
        cmd_read_old_messages2(c, msg_page::all);
    } else {
        cmd_show_subscribed_groups(c);
    }
}

void cmd_free_popup_sub_cache() {
    popup_sub_cache.clear();
}
