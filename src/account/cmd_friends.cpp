// Showing the lists. The commands that change them are in friends_edit.cpp.
#include "account/cmd_friends.h"

#include "account/invite.h"
#include "account/outcome.h"
#include "base/lib_date.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "users/cmd_prefs.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/user_create.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

enum class friends_shown { all, present, absent };

void set_links(const friend_entry& entry) {
    const bool is_user = entry.uid != outside_uid;
    const std::string who = str_format("&hid=%d&uid=%d&display=%s", entry.hid, entry.uid,
                                       ref_encode(is_user ? entry.display : entry.address).c_str());
    const bool can_send = user_can_use_instant_messages(cur.user.inf);
    const char* page = is_user ? "user_list" : can_send ? "send_message_to" : "cmd_friends";
    tpl_set_cmd("friend_ref", page, "%s", who.c_str());
    tpl_set_cmd("send_ref", can_send ? "send_message_to" : page, "%s", who.c_str());
}

// The administrators' label travels untranslated, to all friends alike. A desktop client gets it as in its updates.
std::string shown_status(const friend_entry& entry) {
    std::string status = user_state_get_status_message(entry.hid, entry.uid, true);
    const std::string& label = ini_get(setting::append_admin_status_text);
    if (!cur.is_zelvik_client && (status == label || status.starts_with(label + ", ")))
        status.replace(0, label.size(), lang_oget(label));
    return status;
}

void show_friend(const friend_entry& entry, int state) {
    const int seconds_ago =
        entry.uid == outside_uid ? online_ago_unknown : user_state_get_online_ago(entry.hid, entry.uid);
    tpl_set_int("friend_hid", entry.hid);
    tpl_set_int("friend_uid", entry.uid);
    tpl_set("friend_display", entry.display);
    tpl_set("friend_full", entry.address);
    tpl_set_int("friend_state", state);
    tpl_set("friend_state_name", user_state_string(state));
    tpl_set("friend_status", shown_status(entry));
    tpl_set("friend_ago", friend_absence_text(uinfo_find(entry.hid, entry.uid), state, seconds_ago));
    tpl_set_int("friend_ago_seconds", seconds_ago);
    tpl_set_int("friend_flags", entry.flags);
    tpl_set_int("friend_hot_key", entry.hot_key);
    tpl_set_int("friend_contacted", entry.last_contacted);
    tpl_set_on("is_online", presence_is_there(state));
    const bool is_himself = entry.hid == cur.user.hid && entry.uid == cur.user.uid;
    tpl_set_on("friend_can_talk", presence_is_there(state) && entry.uid != outside_uid && !is_himself);
    set_links(entry);
    tpl_show_cb();
}

void show_friends(const friend_list& friends, friends_shown which) {
    for (const friend_entry& entry : friends) {
        const int state = friend_state_get(cur.user.uid, entry.hid, entry.uid, entry.address);
        if (which == friends_shown::all || presence_is_there(state) == (which == friends_shown::present))
            show_friend(entry, state);
    }
}

void set_page_vars(int uid) {
    const friend_prefs wanted = user_get_friend_prefs(uid);
    tpl_set_checked("online_check", wanted.online);
    tpl_set_checked("offline_check", wanted.offline);
    tpl_set_on("can_add_all_friends", user_can_add_all_friends());
    tpl_set_on("can_invite", cmd_can_invite_users() && kalto_can_send_email());
    tpl_set_callback_ignore(r_ignore_cb);
}

void cmd_save_friend_prefs(chan& c) {
    if (!local_check()) return;
    if (!user_set_friend_prefs(cmd_cur_uid(),
                               {.online = form_def("online_check"), .offline = form_def("offline_check")}))
        return cmd_ok_lang(false, prefs_not_saved);
    if (c.client) return cmd_ok_lang(true, "OK");
    cmd_friends(c);
}

const command_table commands{
    {chain::local_user, 122, "cmd_friends", match::either, cmd_friends},
    {chain::local_user, 123, "cmd_friends2", match::either, cmd_friends2},
    {chain::local_user, 150, "cmd_save_friend_prefs", match::either, cmd_save_friend_prefs, sent_from::own_form},
};

}  // namespace

void r_friends_cb() {
    if (const int uid = cmd_cur_local_uid(); uid > 0) show_friends(user_get_sorted_friends(uid), friends_shown::all);
}

void r_ignore_cb() {
    const int uid = cmd_cur_local_uid();
    if (uid <= 0 || !ini_true(setting::ignore_users_enabled)) return;
    const loggedin_entry* session = user_find_online(uid);
    for (const friend_entry& entry : session ? session->ignore : user_ignore_read(uid)) {
        tpl_set_int("ignore_hid", entry.hid);
        tpl_set_int("ignore_uid", entry.uid);
        tpl_set("ignore_display", entry.display);
        tpl_set("ignore_address", entry.address);
        tpl_show_cb();
    }
}

std::string friend_absence_text(maybe_user user, int state, int seconds_ago) {
    if (state != presence_offline || seconds_ago < 0 || uinfo_getf2(user, user_flag2::is_never_logged_in)) return "";
    if (seconds_ago < 60) return lang_get("Seen just now");
    return lang_stringf("Seen %s ago", lib_time_approx2(seconds_ago).c_str());
}

void cmd_friends(chan&) {
    const Uinf* user = own_account();
    if (!user) return;
    set_page_vars(user->uid);
    tpl_set_callback(r_friends_cb);
    tpl_show("friends.htm");
}

void cmd_friends2(chan&) {
    const Uinf* user = own_account();
    if (!user) return;
    set_page_vars(user->uid);
    const bool is_changing = tpl_reset("is_changing");
    const friend_list friends = user_get_sorted_friends(user->uid, is_changing);
    tpl_set_callback([&] { show_friends(friends, friends_shown::all); });
    tpl_set_callback1([&] { show_friends(friends, friends_shown::present); });
    tpl_set_callback2([&] { show_friends(friends, friends_shown::absent); });
    tpl_show("friends2.htm");
}
