// The account page: showing it, saving it, and deleting the account.
#include "account/cmd_user.h"

#include "account/account_form.h"
#include "account/cmd_login.h"
#include "account/outcome.h"
#include "base/lib_misc.h"
#include "client/cmd_client.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/tollmere.h"
#include "core/vars.h"
#include "discussion_pages/cmd_group_sub.h"
#include "user_groups/ugroup_sync.h"
#include "users/current_user.h"
#include "users/friends.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/client_language.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

// Both ids must match, because users of different servers can have the same uid.
bool is_own(const Uinf& user) {
    return user.hid == cur.user.hid && user.uid == cur.user.uid;
}

// Either ground is enough: the user's own root right, or a request that runs as an administrator's
// command.
bool caller_is_admin() {
    return cur.user.isroot || cur.is_admin_cmd;
}

// The account that the fields "hid" and "uid" name, else his own. Null, and answered, when it is not his to change.
const Uinf* named_account() {
    // A missing "hid" means this server. Another server's id is refused before the uid is looked
    // at, so the search below can rely on host_id().
    if (form_def("hid") && form_find_int("hid") != host_id()) {
        cmd_ok_lang(false, "That user's account is on another server");
        return nullptr;
    }
    // Without a uid, or with his own, he gets his own account and needs no further right. For any
    // other uid the right is checked before the search, so that a caller without it gets the same
    // refusal whether or not the uid exists.
    if (!form_def("uid") || form_find_int("uid") == cur.user.uid) return own_account();
    if (!cmd_root_check()) return nullptr;
    const Uinf* user = uinfo_find(host_id(), form_find_int("uid"));
    if (!user) outcome_answer(outcome_no_such_user());
    return user;
}

// ---- The user groups whose messages he may switch on and off

friend_list switchable_ugroups(int uid) {
    // Both the page and the saving of its form start from this list. A row sent for a group that
    // the user may not see or switch therefore has no effect.
    friend_list groups = user_ugroups_read(uid);
    std::erase_if(groups, [](const friend_entry& group) {
        return group.hid != host_id() || !(group.flags & umember_flag::can_see) ||
               !(group.flags & umember_flag::can_change_receive);
    });
    return groups;
}

// Each round overwrites the same three variables and then prints one row, so tpl_show_cb has to
// come last in the loop.
void show_ugroups(const friend_list& groups) {
    for (const friend_entry& group : groups) {
        tpl_set_int("ugroup_id", group.uid);
        tpl_set("ugroup_name", group.display);
        tpl_set_on("ugroup_receives", group.flags & umember_flag::receive);
        tpl_show_cb();
    }
}

// The row of a group has its id for a number.
turn_work cmd_user_parse_ugroups_form_values(const Uinf& user) {
    // The choices are gathered here, while the fields are at hand, and the turns then work from
    // this list. An unticked box sends nothing, so c_i_N shows that the group was on the page at
    // all: c_i_12 with c_receive_12 ticked gives {12, true}, while a group without its c_i_N keeps
    // its setting.
    std::vector<std::pair<int, bool>> choices;
    for (const friend_entry& group : switchable_ugroups(user.uid))
        if (!form_findi("c_i", group.uid).empty())
            choices.emplace_back(group.uid, form_ticked("c_receive_" + std::to_string(group.uid)));
    return turns_for_each(std::move(choices), [user](const auto& choice) {
        ugroup_set_receive_flag(choice.first, user.hid, user.uid, uinfo_display(user), choice.second);
    });
}

// ---- Saving

void tell_of_change(const Uinf& before, const Uinf& after) {
    // Subscriptions hold both name and address, so a change of either is passed on to them. The
    // friends lists of those who watch this user are reloaded only for a new name. The last two
    // notices go out after every save, because other details may have changed.
    const bool renamed = uinfo_display(before) != uinfo_display(after);
    if (renamed || uinfo_email(before) != uinfo_email(after))
        cmd_update_sub_email(after.uid, uinfo_display(after), uinfo_email(after));
    if (renamed)
        for (const int watcher : local_online_get_interested(after.hid, after.uid)) user_reload_friends(watcher);
    user_tell_qmenu_reload(after.uid);
    user_xmsg_add2(after.hid, after.uid, 0, "reload_details", "reload_details", true);
}

// The rest of this reply is in the language that he has just chosen.
void take_own_language(const Uinf& user) {
    // This takes the stored record and not the edited copy, so it has to come after uinfo_save.
    cmd_set_cur_inf(uinfo_find(user.hid, user.uid));
}

// `user` is a copy of his record, which takes what the form has.
user_result save_form(Uinf& user, account_editor editor) {
    // An administrator skips this test; everybody else must pass it before a field is read.
    if (!editor.is_admin && !account_may_modify(user))
        return {false, lang_get("You are not allowed to change your account")};
    // account_form_read writes into `user`, so the old values have to be copied first for
    // tell_of_change to compare.
    const Uinf before = user;
    user_result valid = account_form_read(user, editor);
    // The check sees the record as filled in from the form. Nothing is stored until both steps
    // succeed, and after a refusal `user` still has what was typed, for the caller to show again.
    if (valid.ok) valid = account_form_check(user, editor);
    if (!valid.ok) return valid;

    // Only the owner's own save marks the setup as done. When an administrator saves the account
    // of somebody else, the flag stays as it was.
    if (is_own(user)) uinfo_setf(user, user_flag::done_setup, true);
    if (!uinfo_save(user, true)) return outcome_not_saved();
    gmsg({log_id::users, log_id::actions}, "%s changed the account %d (%s)\n", cmd_cur_user().c_str(), user.uid,
         uinfo_user(user).c_str());
    tell_of_change(before, user);
    if (is_own(user)) take_own_language(user);
    return {true, lang_get("User details saved")};
}

// The account is saved at once, the group switches follow in turns, and the answer is given in the
// closing function. That function has its own copies of the user and the outcome, so it does not
// depend on the locals here.
void save_and_show(chan& c, const Uinf& stored, bool as_admin) {
    Uinf user = stored;
    // Has to be read before save_form, which puts the new language into the same copy.
    const std::string language_before = uinfo_gets(user, user_text::language);
    const user_result saved = save_form(user, {.is_admin = as_admin});
    const bool new_language = uinfo_gets(user, user_text::language) != language_before;
    // After a refused save the work is a function that does nothing, so the groups stay as they
    // are and the closing function still answers.
    const turn_work rest = saved.ok ? cmd_user_parse_ugroups_form_values(user) : [](const turn&) { return false; };
    cmd_change_in_turns(c, rest, [&c, user, saved, new_language, as_admin] {
        if (outcome_needs_page(saved)) return cmd_user_setup(user, false, as_admin);
        if (!saved.ok || !is_own(user)) return;
        // His desktop client keeps these from the login: its phrases, and such as whether he must still fill in the
        // form.
        if (new_language) cmd_maybe_language_data(c);
        cmd_server_data(c);
    });
}

void r_setuser(chan& c) {
    const Uinf* user = named_account();
    // An administrator changes somebody else's account as administrator. His own he changes like
    // any user, unless the form has the field "is_admin_page".
    if (user) save_and_show(c, *user, caller_is_admin() && (!is_own(*user) || form_def("is_admin_page")));
}

// Goes to the caller's own account whatever uid the form has, and never with the administrator's
// fields.
void cmd_update_details(chan& c) {
    if (const Uinf* user = own_account()) save_and_show(c, *user, false);
}

void cmd_setup(chan&) {
    if (const Uinf* user = own_account()) cmd_user_setup(*user, false, false);
}

void cmd_u_modify(chan&) {
    if (const Uinf* user = named_account()) cmd_user_setup(*user, false, caller_is_admin());
}

// ---- Deleting

// When the first user goes, whoever signed up next would become the administrator.
user_result may_delete(const Uinf& user) {
    // Comes before the test for administrators, so it binds them too. Both the first uid in the
    // table and the remembered first_uid are protected.
    if (ini_first_user_admin() && (user.uid == user_first_local_uid() || user.uid == vars.first_uid))
        return {false, lang_get("The first account is the administrator's, and cannot be deleted")};
    // An administrator may delete any other account. A user may delete his own only if the setting
    // allows it and he is not a guest.
    if (caller_is_admin() || (ini_true(setting::users_delete_accounts) && !uinfo_is_guest(user))) return {true};
    return {false, lang_get("Only an administrator can delete your account")};
}

void cmd_delete_user(chan& c) {
    // Without this, named_account would take a request that lacks the uid to mean the caller's own
    // account, and that would be deleted.
    if (!form_def("uid")) return outcome_answer(outcome_no_such_user());
    const Uinf* user = named_account();
    if (!user) return;
    // The groups are left before the account goes, but only if the deletion is allowed; otherwise
    // a refused request would still cost the user his groups. The text of the refusal comes from
    // account_delete, which asks again.
    const turn_work leave = may_delete(*user).ok ? ugroup_leave_all(user->uid) : [](const turn&) { return false; };
    cmd_change_in_turns(c, leave, [&c, user, was_own = is_own(*user)] {
        const user_result deleted = account_delete(*user);
        // Whoever has just deleted his own account has no page to go back to, so he gets the login
        // page instead of the outcome.
        if (!deleted.ok || !was_own) return outcome_answer(deleted);
        if (outcome_needs_page(deleted)) cmd_login(c);
    });
}

const command_table commands{
    {chain::local_user, 37, "update_details", match::exact, cmd_update_details, sent_from::own_form},
    {chain::local_user, 115, "u_modify", match::either, cmd_u_modify, sent_from::any_page},
    {chain::local_user, 132, "cmd_setup", match::either, cmd_setup},
    {chain::local_user, 135, "r_setuser", match::either, r_setuser, sent_from::own_form},
    {chain::local_user, 145, "r_delete_user", match::either, cmd_delete_user, sent_from::own_form},
    {chain::local_user, 151, "user_setup_data", match::exact, cmd_setup},
};

}  // namespace

// A new user's page is done after the shared variables; what follows is only for user_setup.htm.
// The groups are read here, and the callback prints their rows while the template is being shown.
void cmd_user_setup(const Uinf& user, bool is_new, bool is_admin) {
    uinfo_tpl_set(user);
    account_form_set_rows(user, {.is_new = is_new, .is_admin = is_admin});
    tpl_set_on("is_new", is_new);
    tpl_set_on("is_admin_page", is_admin);
    if (is_new) return tpl_show("newuser.htm");

    tpl_set_on("is_own", is_own(user));
    tpl_set_on("can_modify", is_admin || account_may_modify(user));
    tpl_set_on("can_delete", may_delete(user).ok);
    tpl_set_callback2([groups = switchable_ugroups(user.uid)] { show_ugroups(groups); });
    tpl_show("user_setup.htm");
}

// The group switches are started without a closing function, because after success the answer is
// left to the caller. After a refusal the page appears again with what was typed.
bool admin_setuser() {
    const Uinf* stored = cmd_root_check() ? named_account() : nullptr;
    if (!stored) return false;
    Uinf user = *stored;
    const user_result result = save_form(user, {.is_admin = true});
    if (result.ok) turns_begin(cmd_user_parse_ugroups_form_values(user));
    if (!result.ok && outcome_needs_page(result)) cmd_user_setup(user, false, true);
    return result.ok;
}

// may_delete is asked here again, so the rule holds for callers who have not asked it themselves.
// The log line is written before the deletion, while there is still a record to take the name
// from.
user_result account_delete(const Uinf& user) {
    if (user_result allowed = may_delete(user); !allowed.ok) return allowed;
    gmsg({log_id::users, log_id::actions}, "%s is deleting the account %d (%s)\n", cmd_cur_user().c_str(), user.uid,
         uinfo_user(user).c_str());
    if (!user_del(user.hid, user.uid)) return {false, lang_get("Failed to delete user account")};
    return {true, lang_get("User account successfully deleted")};
}
