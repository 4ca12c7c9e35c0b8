#include "mail_news/mail_to_user.h"

#include <algorithm>

#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/parsedate.h"
#include "core/identity.h"
#include "mail_news/ingest.h"
#include "messages/msg_recipients.h"
#include "messages/umsg_deliver.h"
#include "messages/umsg_forward.h"
#include "user_groups/ugroup.h"
#include "users/user_rights.h"
#include "web/lang.h"

namespace {

constexpr size_t max_text_bytes = umessage_max_text_bytes - 1;
constexpr size_t shown_beside_file_bytes = 10'000;
constexpr size_t max_address_bytes = 199, max_subject_bytes = 4999;

// Answers are to go to the Reply-To address, under whichever name there is.
std::string sender_line(const mail_text& mail) {
    const std::string from = mail_header(mail, "From"), reply_to = mail_header(mail, "Reply-To");
    const auto has_name = [](const std::string& line) { return str_contains(line, "<") && !line.starts_with('<'); };
    if (reply_to.empty()) return from;
    if (has_name(reply_to) || !has_name(from)) return reply_to;
    return std::string(str_until(from, "<")) + lib_fix_email(reply_to);
}

int priority_of(const mail_text& mail) {
    if (!mail_has_header(mail, "X-Priority")) return 0;
    const int given = str_to_int(mail_header(mail, "X-Priority"));
    return given <= 2 ? 1 : given > 3 ? -1 : 0;
}

void set_text(umessage_parameters& message, std::string body) {
    if (body.size() <= max_text_bytes) {
        message.text = std::move(body);
    } else if (message.attachments.size() < umsg_max_attachments) {
        message.text = stringwidth(body, shown_beside_file_bytes) + "\r\n[" +
                       lang_get("This email message was too long to be converted to an instant message, so the "
                                "entire message is included as an attachment") +
                       "]\r\n";
        message.attachments.push_back({mail_body_file_name(), "text", std::move(body)});
    } else {
        message.text = stringwidth(body, max_text_bytes - mail_truncated_note.size()).append(mail_truncated_note);
    }
}

post_result check_file_sizes(const umessage_parameters& message) {
    for (const umessage_attachment& file : message.attachments)
        if (post_result checked = smtp_check_file_size(file.data); !checked) return checked;
    return {};
}

post_result not_accepted(int id) {
    return post_refused(lang_stringf("Recipient does not accept email messages (%d)", id));
}

}  // namespace

umessage_parameters smtp_message_of(const received_mail& mail, std::string_view to_display, int passes) {
    umessage_parameters message;
    message.from_hid = message.to_hid = host_id();
    message.from_uid = outside_uid;
    message.from_display = sender_line(mail.text);
    const std::string address = lib_extract_email(message.from_display);
    if (address.size() <= max_address_bytes && str_contains(address, "@")) message.from_username = address;
    message.to_display = to_display;
    message.real_to_hid = std::to_string(host_id());

    const std::string subject = mail_header(mail.text, "Subject");
    if (smtp_message_use_subject(subject)) message.subject = utf8_cut(subject, max_subject_bytes);
    message.priority = priority_of(mail.text);
    message.send_time = std::clamp<time_t>(parsedate(mail_header(mail.text, "Date")), 0, time_now());
    message.email_count = passes + 1;
    for (const mail_attachment& file : mail.attachments)
        message.attachments.push_back({file.name, file.type, file.data, file.stored_at});
    set_text(message, mail.text.body);
    return message;
}

post_result smtp_post_to_user(const received_mail& mail, int uid, std::string_view to_display, int passes, bool force) {
    if (!force && !user_accepts_email_messages(uid)) return not_accepted(uid);
    umessage_parameters message = smtp_message_of(mail, to_display, passes);
    if (post_result checked = check_file_sizes(message); !checked) return checked;
    message.to_uid = uid;
    message.real_to_uid = std::to_string(uid);
    const umessage_result result = umessage_addf5(message);
    if (result) return {};
    return {.ok = false, .try_later = result.disk_full, .error = result.text};
}

delivery_steps smtp_post_to_user_group(const received_mail& mail, int ugid, int passes) {
    if (!kalto_accepts_email_instant_messages()) return [ugid] { return not_accepted(ugid); };
    recipient_list members;
    ugroup_add_recipients(ugid, members);
    umessage_parameters message = smtp_message_of(mail, ugroup_display(ugid), passes);
    if (post_result checked = check_file_sizes(message); !checked) return [checked] { return checked; };
    message.real_to_uid = std::to_string(ugid);
    message.real_to_group = "1";

    return [message = std::move(message), members = std::move(members), next = size_t{0}, delivered = 0,
            disk_full = false]() mutable -> std::optional<post_result> {
        while (next < members.size()) {
            const umsg_recipient& member = members[next++];
            if (member.hid != host_id() || member.uid <= 0) continue;
            message.to_uid = member.uid;
            const umessage_result result = umessage_addf5(message);
            delivered += bool(result);
            disk_full |= result.disk_full;
            return std::nullopt;
        }
        if (delivered == 0)
            return post_result{.ok = false,
                               .try_later = disk_full,
                               .error = lang_get("Message could not be delivered to any recipients")};
        if (delivered == std::ssize(members)) return post_result();
        return post_refused(
            lang_stringf("Message was only delivered to %d out of %d possible members. Non local members "
                         "and email members can't be delivered to via email",
                         delivered, static_cast<int>(members.size())));
    };
}

bool smtp_message_use_subject(std::string_view subject) {
    for (const std::string_view prefix : {lang_get("Re:"), "Re:"}) {
        if (!lib_stri_begins_with(subject, prefix)) continue;
        subject = str_trim_left(subject.substr(prefix.size()));
        break;
    }
    return !subject.empty() && !user_match_outgoing_subject(subject);
}
