// A plain e-mail from a user to any address, apart from his messages.
#include "account/outcome.h"
#include "base/emsg.h"
#include "base/lib_mail.h"
#include "base/lib_text.h"
#include "core/identity.h"
#include "messages/msg_page.h"
#include "messages/umsg_forward.h"
#include "outbox/email.h"
#include "users/current_user.h"
#include "users/uinfo.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// The one of his account, or the one at which this server takes mail for him.
std::string own_address() {
    const std::string address = user_sends_from(cmd_cur_uid(), uinfo_email(cmd_cur_inf()));
    return address.empty() ? umsg_get_from_email(cmd_cur_hid(), cmd_cur_uid()) : address;
}

// If it returns false the request has had its answer, and the callers must write nothing more.
bool may_mail_or_answer() {
    if (!people_check()) return false;
    if (kalto_users_can_send_email()) return true;
    cmd_ok_lang(false, "Can't send to email addresses on this system.");
    return false;
}

// Takes recipient, subject and text from the request, so a refused mail comes back as it was
// typed. The sender is set anew to the user's own address.
void show_form(std::string_view problem) {
    tpl_set("problem", problem);
    tpl_set("from", own_address());
    for (const char* field : {"to", "subject"}) tpl_set(field, form_find(field));
    msg_set_text(form_find("text"));
    tpl_show2("email.htm");
}

bool is_plain_address(const std::string& text) {
    return lib_is_email_address(text) && lib_extract_email(text) == text && text.find_first_of(",;<>\"") == text.npos;
}

// Returns an empty refusal once the mail has been handed over, else the reason for the user.
// Nothing is sent before all checks have passed.
refusal send_mail(const std::string& from, const std::string& to) {
    std::string text = form_find("text");
    // Done before the checks, so that the length measured is that of the text that is sent.
    convert_crlf(text);
    if (!is_plain_address(from)) return lang_get("Your account has no valid e-mail address to send from.");
    // Two senders are allowed: the address that own_address gives, and the one at which the user
    // accepts mail.
    if (!equal_nocase(from, own_address()) && !equal_nocase(from, user_accepts_email_address(cmd_cur_uid())))
        return lang_stringf("%s is not your e-mail address", from.c_str());
    if (!is_plain_address(to)) return lang_stringf("Invalid e-mail address (%s)", to.c_str());
    if (refusal why = umessage_text_check(text)) return why;
    if (refusal why = mail_room_check(cmd_cur_uid(), mail_room_bytes(std::ssize(text)))) return why;
    if (const Uinf* sender = cmd_cur_inf(); uinfo_is_guest(sender))
        if (refusal why = user_guest_mail_check(*sender, 1)) return why;
    if (!email_message(lib_format_email(cur.user.display, from), to, form_find("subject"), text,
                       email_privacy::ordinary, cmd_cur_uid(), user_is_answered_at(cmd_cur_uid(), from)))
        return lang_stringf("Failed to send email to [%s]", to.c_str());
    gmsg(log_id::actions, "Email from %s to \"%s\"\n", cmd_cur_user().c_str(), to.c_str());
    return {};
}

void cmd_send_email(chan&) {
    if (may_mail_or_answer()) show_form("");
}

void r_send_email(chan&) {
    if (!may_mail_or_answer()) return;
    const std::string to(str_trim(form_find("to")));
    std::string from(str_trim(form_find("from")));
    // The account's address may be one the user can't send from. own_address then puts the address
    // at this server in its place, and send_mail does not refuse it.
    if (from.empty() || equal_nocase(from, uinfo_email(cmd_cur_inf()))) from = own_address();
    // A desktop client gets the reason as a line, a browser the form again with its fields filled.
    if (refusal why = send_mail(from, to)) return cur.is_zelvik_client ? cmd_ok(false, *why) : show_form(*why);
    cmd_ok_langf(true, "Sent email to %s", cmd_echo(to).c_str());
}

// Only the command that sends is bound to the server's own form; the one that shows the empty form
// changes nothing.
const command_table commands{
    {chain::local_user, 141, "send_email", match::exact,  // a choice for a group's notices has that name too
     for_user<cmd_send_email>},
    {chain::local_user, 143, "r_send_email", match::either, for_user<r_send_email>, sent_from::own_form},
};

}  // namespace
