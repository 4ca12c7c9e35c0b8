#include "account/invite.h"

#include <unordered_map>

#include "account/account_form.h"
#include "account/outcome.h"
#include "account/signup.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "client/winclient.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "core/tollmere.h"
#include "outbox/email.h"
#include "users/current_user.h"
#include "users/popauth.h"
#include "users/user_create.h"
#include "users/user_fields.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr int code_life_s = 60 * 60;
constexpr int code_letters = 16;
constexpr size_t text_max_bytes = 5000;
constexpr std::string_view user_mark = "**USER**", password_mark = "**PASSWORD**", address_mark = "**DOWNLOAD_URL**";

struct invite_code {
    std::string text;
    time_t expires = 0;
};

std::unordered_map<int, invite_code> codes;  // by the id of the user who invites

const std::string& code_for(int uid) {
    invite_code& code = codes[uid];
    if (code.text.empty()) code.text = lib_pass_new2(code_letters);
    code.expires = time_now() + code_life_s;
    return code.text;
}

user_result code_valid(int uid) {
    const auto code = codes.find(uid);
    if (code != codes.end() && code->second.text == form_find("invite_code")) return {true};
    return {false, lang_get("This invitation has expired, or has been sent already")};
}

// Null, and answered, when he may not invite.
const Uinf* inviter() {
    const Uinf* user = own_account();
    if (!user || (cmd_can_invite_users() && kalto_can_send_email())) return user;
    cmd_ok_lang(false, "You are not allowed to invite users");
    return nullptr;
}

std::string usual_text(const Uinf& from) {
    return lang_stringf("Hello,\n\nI have made an account for you on %s.\n\nAddress: **DOWNLOAD_URL**\n"
                        "User name: **USER**\nPassword: **PASSWORD**\n\n%s",
                        kalto_program_name().c_str(), uinfo_display(from).c_str());
}

void show_form(const Uinf& from, bool as_sent) {
    tpl_set("invite_code", code_for(from.uid));
    for (const char* option : {"add_friend", "add_me"}) tpl_set_on(option, !as_sent || form_ticked(option));
    for (const char* field : {"email", "user"}) tpl_set_if(field, as_sent, form_find(field));
    tpl_set_on("named_by_address", auth_is_pop());
    tpl_set("text", as_sent ? form_find("text") : usual_text(from));
    tpl_show("invite.htm");
}

void cmd_invite_user(chan&) {
    if (const Uinf* from = inviter()) show_form(*from, false);
}

// ---- Sending

std::string form_address() {
    return account_clean_text(form_find("email"));
}

// Without a name of its own the account is called like the mailbox. A POP3 server cannot be asked whether a name is
// one of its users': beside one, the account is called like the whole address, whose owner alone gets the password.
std::string form_name() {
    if (auth_is_pop()) return str_lower(form_address());
    const std::string name = account_clean_text(form_find("user"));
    return name.empty() ? std::string(str_until(form_address(), "@")) : name;
}

Uinf form_account() {
    Uinf trial = signup_trial(form_name());
    if (auth_is_pop()) uinfo_sets(trial, user_text::user, form_name());  // not translated into one of its names
    return trial;
}

bool is_pop_mailbox(const std::string& address) {
    const std::string suffix = str_lower(ini_get(setting::auth_append));
    return auth_is_pop() &&
           ((!suffix.empty() && address.ends_with(suffix)) || kalto_is_valid_domain(str_cut(address, '@').after));
}

user_result check_form(const Uinf& from, const Uinf& trial) {
    const std::string& text = form_find("text");
    const auto fits = [](const std::string& value, user_text field) {
        return std::ssize(value) < u_info_str[int(field)].max_len;
    };
    const user_result checks[] = {
        code_valid(from.uid),
        account_address_valid(form_address()),
        {fits(form_address(), user_text::email) && fits(form_name(), user_text::user) && text.size() <= text_max_bytes,
         lang_get("The address, the user name or the text is too long")},
        {!is_pop_mailbox(str_lower(form_address())),
         lang_stringf("%s needs no invitation: the password of that mailbox works here", form_address().c_str())},
        uinfo_check_name(trial),
        signup_name_free(trial),
        {str_contains(text, password_mark), lang_get("Leave **PASSWORD** in the text: the password is put there")},
    };
    for (const user_result& check : checks)
        if (!check.ok) return check;
    return {true};
}

// Where he gets the desktop client, if we have one; else where he logs in.
std::string download_address() {
    const std::string package = winclient_latest_short_name2();
    return kalto_ref() + (package.empty() ? "/" : "/files/" + package);
}

bool mail_invitation(const Uinf& from, const Uinf& invited) {
    std::string text = str_replace(account_clean_text(form_find("text"), true), address_mark, download_address());
    text = str_replace(text, password_mark, uinfo_gets(invited, user_text::pass));
    text = str_replace(text, user_mark, uinfo_user(invited));
    const std::string subject =
        lang_stringf("%s invites you to %s", uinfo_display(from).c_str(), kalto_program_name().c_str());
    return email_message(kalto_email_from(), uinfo_email(invited), subject, text, email_privacy::secret);
}

user_result invite(const Uinf& from, const Uinf& trial) {
    if (user_result valid = check_form(from, trial); !valid.ok) return valid;  // the request may have waited
    if (refusal why = kalto_disk_refusal()) return {false, *why};
    const Uinf* stored = user_create3(uinfo_user(trial), lib_pass_new(), false, true);
    if (!stored) return outcome_not_saved();
    Uinf invited = *stored;
    uinfo_sets(invited, user_text::email, form_address());
    const bool saved = uinfo_save(invited, true);
    if (!saved || !mail_invitation(from, invited)) {
        signup_undo(invited);
        return saved ? outcome_not_mailed() : outcome_not_saved();
    }
    codes.erase(from.uid);
    gmsg({log_id::users, log_id::actions}, "%s invited %s as user %d\n", cmd_cur_user().c_str(),
         uinfo_email(invited).c_str(), invited.uid);
    user_create_finish(*stored);
    bool befriended = !form_ticked("add_friend") || user_add_friend_do_one(from, *stored);
    befriended &= !form_ticked("add_me") || user_add_friend_do_one(*stored, from);
    if (!befriended)
        return {true, lang_stringf("Your invitation has been sent to %s, but a list of friends could not be saved",
                                   uinfo_email(invited).c_str())};
    return {true, lang_stringf("Your invitation has been sent to %s", uinfo_email(invited).c_str())};
}

void answer_invitation(const Uinf& from, const user_result& result) {
    if (outcome_needs_page(result)) show_form(from, !result.ok);
}

void r_invite_user_send_email(chan& c) {
    const Uinf* from = inviter();
    if (!from) return;
    const Uinf trial = form_account();
    if (const user_result valid = check_form(*from, trial); !valid.ok) return answer_invitation(*from, valid);
    signup_ask_outside(c, uinfo_user(trial), [trial](const user_result& is_free) {
        // While the request waited he may have lost the right, his session or his account.
        if (const Uinf* still = inviter()) answer_invitation(*still, is_free.ok ? invite(*still, trial) : is_free);
    });
}

void r_invite_user(chan&) {
    cmd_ok_lang(false, "Your program is too old for that. Please upgrade it");
}

const command_table commands{
    {chain::local_user, 92, "cmd_invite_user", match::either, cmd_invite_user},
    {chain::local_user, 93, "r_invite_user", match::either, r_invite_user},
    {chain::local_user, 94, "r_invite_user_send_email", match::either, r_invite_user_send_email, sent_from::own_form},
};

}  // namespace

bool cmd_can_invite_users() {
    return ini_true(setting::invite_users) && !uinfo_is_guest(cur.user.inf) && user_can_invite_users(cur.user.inf);
}

void invite_code_free_old(bool all) {
    std::erase_if(codes, [all](const auto& code) { return all || code.second.expires < time_now(); });
}
