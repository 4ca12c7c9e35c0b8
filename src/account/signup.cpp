// Signing up, and the password that is sent by mail: a new one, or a forgotten one.
#include "account/signup.h"

#include "account/account_form.h"
#include "account/cmd_login.h"
#include "account/cmd_user.h"
#include "account/outcome.h"
#include "admin/cmd_admin_users.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "outbox/email.h"
#include "users/ex_auth.h"
#include "users/popauth.h"
#include "users/user_create.h"
#include "users/user_login.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr int last_client_without_signup = 505;  // 0.5e
constexpr int password_mail_distance_s = 300;
constexpr size_t max_accounts_mailed = 5;

user_result name_taken(std::string_view name) {
    return {false, lang_stringf("The user name %s is taken. Choose another", std::string(name).c_str())};
}

bool mails_password(account_editor editor) {
    return !editor.is_admin && ini_true(setting::email_password);
}

// In the account's language, which need not be that of the page on which it was asked for.
bool send_password(const Uinf& user, std::string_view password, bool new_account) {
    const lang_scope his_language(uinfo_gets(user, user_text::language));
    return email_passwd(uinfo_email(user), uinfo_user(user), password, new_account);
}

// When it says no, it has answered.
bool may_sign_up(chan& c, account_editor editor) {
    if (editor.is_admin && !cmd_root_check()) return false;
    user_result allowed = editor.is_admin ? user_result{true} : cmd_can_create_account(c);
    if (!cmd_root_can_create_accounts())
        allowed = {false,
                   lang_get("Accounts are not created here. Log in with the name and password that you already have")};
    if (c.client && c.client_version <= last_client_without_signup)
        allowed = {false, lang_get("Your program is too old for that. Please upgrade it")};
    if (!allowed.ok) outcome_answer(allowed);
    return allowed.ok;
}

void cmd_newuser(chan& c, account_editor editor) {
    tpl_set("after_login_page", cmd_login_next_page());
    if (may_sign_up(c, editor)) cmd_user_setup(signup_trial(""), true, editor.is_admin);
}

user_result check_form(Uinf& trial, account_editor editor) {
    if (user_result read = account_form_read(trial, editor); !read.ok) return read;
    if (user_result is_free = signup_name_free(trial); !is_free.ok) return is_free;
    Uinf complete = trial;
    if (uinfo_display(complete).empty()) uinfo_sets(complete, user_text::display, uinfo_user(trial));
    if (mails_password(editor)) {
        if (uinfo_email(trial).empty())
            return {false, lang_get("Enter the e-mail address that your password is sent to")};
        uinfo_sets(complete, user_text::pass, lib_pass_new());
    }
    return account_form_check(complete, editor);
}

user_result create_account(const Uinf& trial, account_editor editor) {
    if (user_result is_free = signup_name_free(trial); !is_free.ok) return is_free;
    const bool may_fill_disk = editor.is_admin || user_first_local_uid() < 0;  // who is to mend it needs an account
    if (refusal why = may_fill_disk ? std::nullopt : kalto_disk_refusal()) return {false, *why};
    const std::string password = mails_password(editor) ? lib_pass_new() : uinfo_gets(trial, user_text::pass);
    std::optional<ext_auth_silence> until_complete(std::in_place);
    const Uinf* stored = user_create3(uinfo_user(trial), password, false, false);
    if (!stored) return outcome_not_saved();

    Uinf user = *stored;
    uinfo_sets(user, user_text::name, "");
    user_result result = account_form_read(user, editor);
    if (uinfo_name(user).empty()) user_begin_full_name(user);
    uinfo_setf(user, user_flag::done_setup, !editor.is_admin);
    if (result.ok && !uinfo_save(user, true)) result = outcome_not_saved();
    if (result.ok && mails_password(editor) && !send_password(user, password, true)) result = outcome_not_mailed();
    if (!result.ok) {
        signup_undo(user);
        return result;
    }
    until_complete.reset();
    user.pass_changed = true;
    uinfo_save_to_external_process(nullptr, user);
    user_create_finish(*stored);
    if (editor.is_admin) return {true, lang_stringf("The account %s has been created", uinfo_user(user).c_str())};
    if (!mails_password(editor)) return {true, lang_get("Your account has been created. You can log in now")};
    return {true, lang_stringf("Your account has been created. Your password has been sent to %s",
                               uinfo_email(user).c_str())};
}

void answer_signup(chan& c, const Uinf& trial, account_editor editor, const user_result& result) {
    if (!outcome_needs_page(result)) return;
    if (!result.ok) return cmd_user_setup(trial, true, editor.is_admin);
    if (editor.is_admin) return cmd_admin_user_modify_do(c, uinfo_find_name(host_id(), uinfo_user(trial))->uid);
    tpl_set("user", uinfo_user(trial));
    cmd_login(c);
}

void r_newuser(chan& c, account_editor editor) {
    tpl_set("after_login_page", cmd_login_next_page());
    if (!may_sign_up(c, editor)) return;
    Uinf trial = signup_trial(form_find("user"));
    if (const user_result checked = check_form(trial, editor); !checked.ok)
        return answer_signup(c, trial, editor, checked);
    signup_ask_outside(c, uinfo_user(trial), [&c, trial, editor](const user_result& is_free) {
        if (!may_sign_up(c, editor)) return;  // the request may have waited
        answer_signup(c, trial, editor, is_free.ok ? create_account(trial, editor) : is_free);
    });
}

// ---- A forgotten password

bool has_password_to_mail(const Uinf& user) {
    return !user_checked_elsewhere(user) && !user_get_pass(user).empty() && !uinfo_is_guest(user) &&
           !user_is_banned(user) && account_address_valid(uinfo_email(user)).ok;
}

std::unordered_map<int, time_t> password_mailed_at;  // by user id

bool was_just_mailed(int uid) {
    std::erase_if(password_mailed_at,
                  [](const auto& each) { return time_now() - each.second >= password_mail_distance_s; });
    return password_mailed_at.contains(uid);
}

// Who has forgotten his password may have forgotten his user name as well.
std::vector<const Uinf*> accounts_called(const std::string& typed) {
    if (const Uinf* user = user_find_login(typed)) return {user};
    std::vector<const Uinf*> found;
    if (!str_contains(typed, "@")) return found;
    const auto visit = [&](const Uinf& user) {
        const bool is_his = uinfo_is_local(user) && equal_nocase(uinfo_email(user), typed);
        if (is_his && found.size() < max_accounts_mailed) found.push_back(&user);
    };
    user_walk walk{.hid = host_id()};
    while (user_search_step(walk, typed, visit)) continue;
    return found;
}

// The answer does not tell whether there is such an account, nor whether it has had its mail already.
user_result mail_password(const std::string& typed) {
    for (const Uinf* user : accounts_called(typed)) {
        if (!has_password_to_mail(*user) || was_just_mailed(user->uid)) continue;
        if (!send_password(*user, user_get_pass(*user), false)) return outcome_not_mailed();
        password_mailed_at[user->uid] = time_now();
        gmsg(log_id::users, "Mailed the password of user %d (%s)\n", user->uid, uinfo_user(user).c_str());
    }
    if (auth_using())
        return {true, lang_stringf("If %s came here by an invitation, the password has been sent. Else ask the "
                                   "administrator for a new one",
                                   typed.c_str())};
    return {
        true,
        str_contains(typed, "@")
            ? lang_stringf("If an account has the address %s, its password has been sent there", typed.c_str())
            : lang_stringf("If the account %s has an e-mail address, its password has been sent there", typed.c_str())};
}

void cmd_fetch_password(chan& c) {
    if (!cmd_can_fetch_password())
        return cmd_ok_lang(false, "Passwords are not sent by e-mail here. Ask the administrator for a new one");
    const std::string name = account_clean_text(form_find("user"));
    if (name.empty()) return c.client ? outcome_answer(outcome_no_such_user()) : tpl_show("fetch_password.htm");
    const user_result result = mail_password(name);
    if (!outcome_needs_page(result)) return;
    // An address is seldom the name to log in with, which the mail tells.
    if (!result.ok || !str_contains(name, "@")) tpl_set("user", name);
    result.ok ? cmd_login(c) : tpl_show("fetch_password.htm");
}

constexpr account_editor visitor{.is_new = true}, administrator{.is_new = true, .is_admin = true};

const command_table commands{
    {chain::no_user, 9, "cmd_newuser", match::either, [](chan& c) { cmd_newuser(c, visitor); }},
    {chain::no_user, 11, "r_newuser", match::either, [](chan& c) { r_newuser(c, visitor); }},
    {chain::no_user, 16, "cmd_fetch_password", match::either, cmd_fetch_password},
    {chain::local_user, 155, "cmd_newuser_admin", match::either, [](chan& c) { cmd_newuser(c, administrator); },
     sent_from::any_page},
    {chain::local_user, 156, "r_newuser_admin", match::either, [](chan& c) { r_newuser(c, administrator); }},
};

}  // namespace

bool cmd_root_can_create_accounts() {
    return auth_is_external() ? ini_true(setting::external_authent_create_accounts) : !auth_is_pop();
}

bool cmd_users_can_create_accounts() {
    return cmd_root_can_create_accounts() && ini_true(setting::user_accounts);
}

user_result cmd_can_create_account(chan& c) {
    if (!cmd_users_can_create_accounts()) return {false, lang_get("Only an administrator can create an account here")};
    if (!cmd_may_log_in_from(c))
        return {false, lang_stringf("Accounts cannot be created from your address (%s)", chan_remote_ip(c).c_str())};
    if (ini_true(setting::email_password) && !kalto_can_send_email())
        return {false, lang_get("Accounts cannot be created now, as their passwords cannot be sent by e-mail")};
    return {true};
}

bool cmd_can_fetch_password() {
    return ini_true(setting::email_forgotten_password) && kalto_can_send_email();
}

Uinf signup_trial(std::string_view typed_name) {
    Uinf trial;
    uinfo_defaults(trial);
    uinfo_sets(trial, user_text::user, user_login_name(account_clean_text(typed_name)));
    return trial;
}

user_result signup_name_free(const Uinf& trial) {
    const std::string& name = uinfo_user(trial);
    const bool is_for_admins = mail_name_is_reserved(name) && user_first_local_uid() > 0;
    const bool is_kept = is_for_admins && !cur.user.isroot2 && !cur.is_admin_cmd;
    return is_kept || user_name_is_taken(name) ? name_taken(name) : user_result{true};
}

void signup_ask_outside(chan& c, std::string_view name, const std::function<void(const user_result&)>& go_on) {
    if (!auth_is_external()) return go_on({true});
    ext_auth_lookup(name, c, [go_on, name = std::string(name)](const wait_answer& answer) {
        if (answer.ok) return go_on(name_taken(name));
        go_on({auth_is_programs_refusal(answer.text), answer.text});
    });
}

void signup_undo(const Uinf& user) {
    if (!user_del(user.hid, user.uid))
        emsg("The unfinished account %d (%s) could not be deleted\n", user.uid, uinfo_user(user).c_str());
}
