#include "mail_news/email_bounce.h"

#include "base/emsg.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/identity.h"
#include "core/tollmere.h"
#include "mail_news/mail_to_user.h"
#include "messages/umsg_deliver.h"
#include "outbox/email_queue.h"
#include "outbox/smtp_words.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/mime64.h"

namespace {

constexpr size_t max_report_chars = 4990, max_reply_chars = 1000;

// Our john need not be john@elsewhere.example, and must not read that one's mail.
bool is_somebody_else(const Uinf& user, std::string_view address, std::string_view domain) {
    const bool is_ours = domain.empty() || equal_nocase(domain, lib_host_name());
    return !is_ours && !equal_nocase(lib_extract_email(uinfo_email(user)), address);
}

const Uinf* local_sender(const queued_mail& mail) {
    if (mail.sender_uid) return uinfo_find(host_id(), *mail.sender_uid);
    const std::string address = lib_extract_email(mail.sender), prefix = ini_smtp_user_base();
    auto [name, domain, has_domain] = str_cut(address, '@');
    if (name.starts_with(prefix)) name.remove_prefix(prefix.size());
    const Uinf* user = user_of_numbered_address(name);
    if (!user) user = uinfo_find_name(host_id(), name);
    if (!user || is_somebody_else(*user, address, domain))
        user = ini_authent_uses_full_email_address()
                   ? uinfo_find_name(host_id(), std::string(name) + "-" + std::string(domain))
                   : nullptr;
    return mail_name_is_official(name) && !uinfo_isroot(user) ? nullptr : user;
}

// Reads the header block. The Subject line as a person would read it; "" when there is none, or it is empty.
std::string subject_line(record_reader& record) {
    std::string subject;
    bool in_subject = false;
    for (std::optional<std::string_view> line; (line = record.next()) && record.in_header();) {
        if (!lib_isspace(line->front())) in_subject = lib_stri_begins_with(*line, "subject:");
        if (in_subject) subject += *line;
    }
    return str_trim(str_cut(subject, ':').after).empty() ? "" : decode_iso(subject);
}

void append_original(std::string& report, const queued_mail& mail) {
    const auto append = [&](std::string_view line) {
        const bool fits = report.size() + line.size() < max_report_chars;
        report.append(fits ? line : "...").append("\n");
        return fits;
    };
    record_reader record(mail);
    const std::string subject = subject_line(record);
    if (!subject.empty() && !append(subject)) return;
    if (mail.secret || !append("")) return;
    while (const auto line = record.next())
        if (!append(line->substr(line->starts_with('.')))) return;
}

// He gets it even when he takes messages only from friends, or from none but the users here.
void tell(const Uinf& user, umessage_parameters message) {
    message.from_hid = host_id();
    message.from_uid =
        user_is_not_accepting(user.uid, host_id(), outside_uid, message.from_display, true) ? 0 : outside_uid;
    message.to_hid = user.hid;
    message.to_uid = user.uid;
    message.to_display = uinfo_user(&user);
    message.email_count = smtp_max_parlevo_count();  // a forward of it could bounce in turn, without end
    if (const umessage_result result = umessage_addf5(message); !result)
        wmsg("Could not tell %s that an email failed: %s\n", message.to_display.c_str(), result.text.c_str());
}

umessage_parameters forwarded_message(const queued_mail& mail) {
    std::string text;
    record_reader record(mail);
    while (const auto line = record.next()) text.append(line->substr(line->starts_with('.'))).append("\n");
    return smtp_message_of(mail_decode(text), "", never_mail_again);
}

}  // namespace

void email_bounce_message(const queued_mail& mail, std::string_view reply) {
    const Uinf* user = mail.give_bounces ? local_sender(mail) : nullptr;
    if (!user) return;

    const lang_scope his_language(uinfo_gets(user, user_text::language));
    umessage_parameters report;
    report.from_display = mail.recipient;
    const std::string &to = mail.recipient, reason(utf8_cut(reply, max_reply_chars));
    report.text = mail.forwarded == email_forwarded::no
                      ? lang_stringf("Your email message to %s could not be delivered. The outgoing email server "
                                     "reported the following error:\n%s\n\nOriginal message:\n\n",
                                     to.c_str(), reason.c_str())
                      : lang_stringf("A message could not be forwarded to %s. The outgoing email server "
                                     "reported the following error:\n%s\n\nOriginal message:\n\n",
                                     to.c_str(), reason.c_str());
    append_original(report.text, mail);
    if (mail.forwarded == email_forwarded::instead) tell(*user, forwarded_message(mail));  // it was kept nowhere else
    tell(*user, std::move(report));
}
