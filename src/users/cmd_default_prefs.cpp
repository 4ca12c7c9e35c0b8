// The administrator's commands about the site's default preferences; declared in cmd_prefs.h.
#include <deque>
#include <memory>
#include <vector>

#include "base/lib_misc.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/kalto.h"
#include "core/tollmere.h"
#include "users/cmd_prefs.h"
#include "users/loggedin_news.h"
#include "users/pref_form.h"
#include "users/pref_table.h"
#include "users/user_prefs.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// ---- Giving all users a value. That is a file for each, so on a large server it is a background job.

constexpr int users_per_step = 100;
constexpr int longest_wait_s = 3600;  // of the administrator's request; the job goes on without it

// One job, shared by the queue and by the request that waits for it. It lives until both have let
// go of it.
struct pref_push {
    std::vector<std::pair<int, std::string>> values;  // by position
    int chan_id = 0;                                  // of the request that waits for the end; 0: none does
    int next_uid = 1;                                 // 0: done
    int updated = 0, failed = 0;
};

// Only the front one is worked on. Two jobs may hold the same preference, and the newer value has
// to be written last.
std::deque<std::shared_ptr<pref_push>> pushes;  // oldest first

void push_to_user(pref_push& push, const Uinf& user) {
    tmsg("cmd_save_pref(%d,%d)\n", user.uid, static_cast<int>(push.values.size()));
    pref_set prefs = user_prefs_get(user.uid);
    bool changed = false;
    for (const auto& [position, value] : push.values) changed |= user_pref_set_num(prefs, position, value);
    // Preferences that could not be read are not saved, as that would replace the user's file with
    // a set that lacks his own values. A user who has the values already counts neither as updated
    // nor as failed.
    if (prefs.unreadable || (changed && !user_prefs_save(prefs))) {
        push.failed++;
    } else if (changed) {
        push.updated++;
        // Sent only after the save, so that a client which reloads gets the new values.
        user_xmsg_add(user.hid, user.uid, "reload_prefs", "reload_prefs");
    }
}

void push_step(pref_push& push) {
    const auto visit = [&push](const Uinf& user) {
        push_to_user(push, user);
        return true;
    };
    // The result is where the next step begins, and 0 ends the job.
    push.next_uid = user_for_each_local(visit, false, push.next_uid, users_per_step);
}

// An unfinished job is reported first, since its counts are not final yet. After that a single
// failure decides the message, however many users were updated.
std::string push_report(const pref_push& push) {
    if (push.next_uid) return lang_get("Default Preferences Saved (existing users are still being updated)");
    if (push.failed)
        return lang_stringf("Default Preferences Saved, but those of %d local users could not be updated", push.failed);
    return lang_stringf("Default Preferences Saved (and updated for %d of %d local users)", push.updated,
                        user_num_local());
}

// Picks the preferences whose "select_" field came with the form, such as select_use_chat_rooms
// for use_chat_rooms. The values come from `defaults`, not from the form, so users get what was
// really stored.
pref_push push_from_form(const pref_set& defaults) {
    pref_push push;
    for (const pref_row& row : pref_table()) {
        if (!form_def("select_" + std::string(row.name))) continue;
        tmsg("select on pref [%s]\n", row.name);
        push.values.emplace_back(row.position, user_pref_get_num(defaults, row.position));
    }
    return push;
}

// ---- The page with a row for each preference

void cmd_default_prefs(chan&) {
    if (!cmd_root_check()) return;
    tpl_set_callback(user_default_prefs_cb);
    // clang-format off
    if (cur.is_zelvik_client)
        tpl_set("top_help", lang_get("This page is for changing the preferences for any future users. Preferences for both the web browser and windows client are listed here. You can also change preference values for all existing users. (updating preferences for all existing users is very slow on systems with more than about 500 users.) \n\nChanging preferences for existing users may not work if the user is currently editing their preferences and has yet to save them. For windows client versions prior to 1.3d, it will not work if they are logged in and do anything that might update their preferences before logging out."));
    // clang-format on
    tpl_set("is_default_prefs_page", "true");
    tpl_show("default_prefs.htm");
}

void show_push(chan& c, const pref_push& push) {
    tpl_set("message", push_report(push));
    tpl_set_on("is_failure", push.failed > 0);
    cmd_default_prefs(c);
}

// Does the first step at once, so that a small site has its answer without waiting. What is left
// goes into the queue for user_prefs_push_continue, and the request is parked until the end or the
// time-out.
void push_and_answer(chan& c, const std::shared_ptr<pref_push>& push) {
    if (pushes.empty()) push_step(*push);  // else it would overtake one with older values
    if (push->next_uid == 0) return show_push(c, *push);
    pushes.push_back(push);
    kalto_continue_begin();
    if (!cmd_cur_chan()) return show_push(c, *push);  // a command from the command file cannot wait
    push->chan_id = c.id;
    // The callback holds the job by a shared pointer, since the queue drops it before the answer
    // is made. After a time-out next_uid is not 0 yet, and the page says that users are still
    // being updated.
    wait_park(c, longest_wait_s, 0, "", [push](const wait_answer&) {
        push->chan_id = 0;  // after a time-out the connection may come to wait for something else
        show_push(*cmd_cur_chan(), *push);
    });
}

void cmd_save_default_prefs(chan& c) {
    if (!cmd_root_check()) return;
    tmsg("cmd_save_default_prefs()\n");
    const bool saved = cmd_save_default_prefs_with_prefix("");
    // Read again after the save, so that the job carries the stored values. When the save failed,
    // nothing is given to the users.
    const auto push = std::make_shared<pref_push>(push_from_form(user_prefs_get(site_defaults_uid)));
    if (saved && !push->values.empty()) return push_and_answer(c, push);
    cmd_prefs_outcome(saved, lang_get("Default Preferences Saved"));
    cmd_default_prefs(c);
}

// ---- The users' own page, showing the site's defaults

void cmd_default_prefs_old(chan&) {
    if (!cmd_root_check()) return;
    tpl_set("accept_email_address", ini_smtp_user_base() + "username@" + kalto_domain());
    user_tpl_set_prefs2(site_defaults_uid);
    tpl_set("is_default_prefs", "true");
    tpl_show("prefs.htm");
}

// The two commands that only show a page may be called from any page. The one that saves does not
// ask for that.
const command_table commands{
    {chain::local_user, 97, "cmd_default_prefs", match::either, cmd_default_prefs_old, sent_from::any_page},
    {chain::local_user, 98, "cmd_default_prefs_new", match::either, cmd_default_prefs, sent_from::any_page},
    {chain::local_user, 99, "cmd_save_default_prefs", match::either, cmd_save_default_prefs},
};

}  // namespace

// The form's fields are laid over the stored defaults, not over an empty set.
void cmd_save_default_prefs_old(chan& c) {
    if (!cmd_root_check()) return;
    pref_set defaults = user_prefs_get(site_defaults_uid);
    cmd_get_prefs_from_form(defaults);
    cmd_prefs_outcome(user_prefs_save(defaults), lang_get("Preferences Saved"));
    cmd_default_prefs_old(c);
}

// Checks no right, so the caller has to do it first, as cmd_save_default_prefs does.
bool cmd_save_default_prefs_with_prefix(std::string_view prefix) {
    dmsg("cmd_save_default_prefs_with_prefix()\n");
    pref_set defaults = user_prefs_get(site_defaults_uid);
    cmd_get_all_prefs_from_form(defaults, prefix);
    return user_prefs_save(defaults);
}

// True whenever there was a step to do, also when it was the last one. Only a call that finds the
// queue empty gives false.
bool user_prefs_push_continue() {
    if (pushes.empty()) return false;
    // A copy of the pointer, because pop_front would otherwise destroy a job that nobody waits for
    // before its report is written.
    const std::shared_ptr<pref_push> push = pushes.front();
    push_step(*push);
    if (push->next_uid) return true;
    pushes.pop_front();
    imsg("%s\n", push_report(*push).c_str());
    // Wakes the parked request, whose callback shows the final report. After a time-out chan_id is
    // 0, and the report goes to the log only.
    if (push->chan_id) wait_command_results(push->chan_id, 0, true, true, "");
    return true;
}
