// The commands about a user's own preferences. Those about the site's defaults are in cmd_default_prefs.cpp.
#include "users/cmd_prefs.h"

#include "base/lib_misc.h"
#include "core/chan.h"
#include "core/identity.h"
#include "users/friends.h"
#include "users/online.h"
#include "users/pref_form.h"
#include "users/pref_sections.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// Tells whether the friends list must be built again. Any change of hiding aged friends or of
// their age limit counts, but update_friend_names only when it is switched on: from false to true
// gives true, from true to false does not.
bool friends_list_is_affected(const pref_set& before, const pref_set& after) {
    return user_pref_true(before, "hide_aged_friends") != user_pref_true(after, "hide_aged_friends") ||
           user_pref_get(before, "hide_aged_friends_time") != user_pref_get(after, "hide_aged_friends_time") ||
           (!user_pref_true(before, "update_friend_names") && user_pref_true(after, "update_friend_names"));
}

// Changes the current user's preferences. What depends on them follows only when they are on the disk.
bool change_own_prefs(void (*change)(pref_set&), bool all) {
    // `change` works on a copy, because the state before is needed twice: for num_ugroups and for
    // the comparison of the friends settings.
    const int uid = cmd_cur_uid();
    const pref_set before = user_prefs_get(uid);
    pref_set after = before;
    change(after);
    user_pref_set(after, "num_ugroups", user_pref_get(before, "num_ugroups"));  // it holds him to a limit
    if (!user_prefs_save(after)) return false;

    pref_sections_saved(uid, all);
    if (friends_list_is_affected(before, after)) user_reload_friends(uid);
    return true;
}

// The choice of features comes first, and if it fails the other preferences are not tried. It
// saves the user's preferences itself, and change_own_prefs then reads them anew and so starts
// from that choice.
void cmd_save_prefs(chan& c) {
    if (!local_check()) return;
    if (form_def("is_default_prefs")) return cmd_save_default_prefs_old(c);
    cmd_prefs_outcome(user_set_show_features(cmd_cur_hid(), cmd_cur_uid()) &&
                          change_own_prefs(cmd_get_prefs_from_form, false),
                      lang_get("Preferences Saved"));
    cmd_prefs(c);
}

void cmd_set_prefs(chan&) {
    if (!local_check()) return;
    if (!change_own_prefs(cmd_get_prefs_from_client, false)) return cmd_ok_lang(false, prefs_not_saved);
    cmd_ok_lang(true, "Preferences Saved");
}

// Answers with lines for a client, first the two about friends and then the preferences. It does
// no local_check and takes its user from cmd_cur_local_uid.
void cmd_reload_prefs(chan& c) {
    const friend_prefs tell = user_get_friend_prefs(cmd_cur_local_uid());
    cmd_hprint_success();
    hprintf("online_tellme %s\r\n", tell.online ? "true" : "false");
    hprintf("offline_tellme %s\r\n", tell.offline ? "true" : "false");
    user_hprintf_prefs(cmd_cur_local_uid(), c.client_version);
}

// A client gets the restored values at once in the form of reload_prefs, a browser the page with a
// message. `all` is true here, as every preference may have changed and not just those of one
// form.
void cmd_restore_default_prefs(chan& c) {
    if (!local_check()) return;
    const bool saved = change_own_prefs(user_prefs_restore_defaults, true);
    if (c.client) return saved ? cmd_reload_prefs(c) : cmd_ok_lang(false, prefs_not_saved);
    cmd_prefs_outcome(saved, lang_get("Your preferences are back at their defaults"));
    cmd_prefs(c);
}

// The commands that change something are accepted from our own form only. The two that just show
// the preferences have no such condition.
const command_table commands{
    {chain::local_user, 6, "reload_prefs", match::either, cmd_reload_prefs},
    {chain::local_user, 38, "restore_default_prefs", match::exact, cmd_restore_default_prefs, sent_from::own_form},
    {chain::local_user, 39, "cmd_set_prefs", match::either, cmd_set_prefs, sent_from::own_form},
    {chain::local_user, 95, "cmd_save_prefs", match::either, cmd_save_prefs, sent_from::own_form},
    {chain::local_user, 96, "cmd_prefs", match::either, cmd_prefs},
};

}  // namespace

// Also ends the saving commands, so a message set by cmd_prefs_outcome appears on this page.
void cmd_prefs(chan&) {
    if (!local_check()) return;
    const int uid = cmd_cur_uid();
    tpl_set("accept_email_address", user_accepts_email_address(uid));
    user_tpl_set_prefs2(uid);
    user_tpl_set_show_features(uid);
    pref_sections_show(uid, false);
    tpl_show("prefs.htm");
}

// `message` must be translated already, while prefs_not_saved is only marked for translation and
// is looked up here. is_failure is set in both cases.
void cmd_prefs_outcome(bool saved, std::string_view message) {
    tpl_set("message", saved ? message : lang_get(prefs_not_saved));
    tpl_set_on("is_failure", !saved);
}
