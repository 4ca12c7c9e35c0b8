// The commands about a user's own preferences. Those about the site's defaults are in cmd_default_prefs.cpp.
#include "users/cmd_prefs.h"

#include "base/lib_misc.h"
#include "core/chan.h"
#include "core/identity.h"
#include "users/friends.h"
#include "users/online.h"
#include "users/pref_form.h"
#include "users/upcalls.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

void set_gateway_texts() {
    const std::string program = kalto_program_name();
    const char* name = program.c_str();
    const std::string friends_ref = cmd_ref("cmd_friends2", "&is_changing=true");
    // clang-format off
    tpl_set("jabber_intro_msg1", lang_stringf("You can use %s to communicate with users using other instant messaging applications. However, in order to do so you must have an existing account with each of the servers you wish to communicate with. By supplying your name and password here, the %s server will automatically connect you to the relevant server whenever you connect to %s. In this way, you will be able to see when your friends using these other protocols are online and send and receive instant messages from them.", name, name, name));
    tpl_set("jabber_intro_msg2", lang_stringf("The reason you need to supply an existing name and password for each of these protocols is that these protocols are not openly available to anyone. So %s must pretend to be a client for each of protocols by logging in to your existing account.", name));
    tpl_set("jabber_intro_msg3", lang_get("Once you have entered your name and password below, click 'Save Changes' to connect. The status of your connection will be displayed on this page."));
    tpl_set("jabber_intro_msg4", lang_get("Friend Notes"));
    tpl_set("jabber_intro_msg5", lang_stringf("1) After you have specified your account name and password below, then you can add gateway friends (ICQ, MSN, etc) from the <a href=\"%s\">Change Friends</a> page. To import your existing contact lists you must use the %s Windows client.", friends_ref.c_str(), name));
    tpl_set("jabber_intro_msg6", lang_stringf("2) When adding gateway friends is it possible that their online status may not show up correctly when you first add them if they were already on your friends list in the previous application you used. In this case log out and log in to %s and their correct status should show up within a few seconds.", name));
    // clang-format on
}

bool friends_list_is_affected(const pref_set& before, const pref_set& after) {
    return user_pref_true(before, "hide_aged_friends") != user_pref_true(after, "hide_aged_friends") ||
           user_pref_get(before, "hide_aged_friends_time") != user_pref_get(after, "hide_aged_friends_time") ||
           (!user_pref_true(before, "update_friend_names") && user_pref_true(after, "update_friend_names"));
}

// Changes the current user's preferences. What depends on them follows only when they are on the disk.
bool change_own_prefs(void (*change)(pref_set&)) {
    const int uid = cmd_cur_uid();
    const pref_set before = user_prefs_get(uid);
    pref_set after = before;
    change(after);
    user_pref_set(after, "num_ugroups", user_pref_get(before, "num_ugroups"));  // it holds him to a limit
    if (!user_prefs_save(after)) return false;

    if (form_def("is_check_email")) check_email_prefs_updated(uid, user_state_get(host_id(), uid));
    if (friends_list_is_affected(before, after)) user_reload_friends(uid);
    return true;
}

void cmd_save_prefs(chan& c) {
    if (!local_check()) return;
    if (form_def("is_default_prefs")) return cmd_save_default_prefs_old(c);
    cmd_prefs_outcome(user_set_show_features(cmd_cur_hid(), cmd_cur_uid()) && change_own_prefs(cmd_get_prefs_from_form),
                      lang_get("Preferences Saved"));
    cmd_prefs(c);
}

void cmd_set_prefs(chan&) {
    if (!local_check()) return;
    if (!change_own_prefs(cmd_get_prefs_from_client)) return cmd_ok_lang(false, prefs_not_saved);
    cmd_ok_lang(true, "Preferences Saved");
}

void cmd_reload_prefs(chan& c) {
    const friend_prefs tell = user_get_friend_prefs(cmd_cur_local_uid());
    cmd_hprint_success();
    hprintf("online_tellme %s\r\n", tell.online ? "true" : "false");
    hprintf("offline_tellme %s\r\n", tell.offline ? "true" : "false");
    user_hprintf_prefs(cmd_cur_local_uid(), c.client_version);
}

void cmd_restore_default_prefs(chan& c) {
    if (!local_check()) return;
    const bool saved = change_own_prefs(user_prefs_restore_defaults);
    if (saved) check_email_prefs_updated(cmd_cur_uid(), user_state_get(host_id(), cmd_cur_uid()));
    if (c.client) return saved ? cmd_reload_prefs(c) : cmd_ok_lang(false, prefs_not_saved);
    cmd_prefs_outcome(saved, lang_get("Your preferences are back at their defaults"));
    cmd_prefs(c);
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
    {chain::local_user, 6, "reload_prefs", match::either, cmd_reload_prefs},
    {chain::local_user, 38, "restore_default_prefs", match::exact, cmd_restore_default_prefs},
    {chain::local_user, 39, "cmd_set_prefs", match::either, cmd_set_prefs},
    {chain::local_user, 95, "cmd_save_prefs", match::either, cmd_save_prefs},
    {chain::local_user, 96, "cmd_prefs", match::either, cmd_prefs},
    {chain::local_user, 150, "cmd_save_friend_prefs", match::either, cmd_save_friend_prefs},
};

}  // namespace

void cmd_prefs(chan&) {
    if (!local_check()) return;
    const int uid = cmd_cur_uid();
    tpl_set("accept_email_address", user_accepts_email_address(uid));
    user_tpl_set_prefs2(uid);
    check_email_tpl_set(uid, false);
    user_tpl_set_show_features(uid);
    gateways_prefs_tpl_set(uid);
    set_gateway_texts();
    tpl_show("prefs.htm");
}

void cmd_prefs_outcome(bool saved, std::string_view message) {
    tpl_set("message", saved ? message : lang_get(prefs_not_saved));
    tpl_set_on("is_failure", !saved);
}
