#include "messages/umsg_forward.h"

#include <algorithm>
#include <unordered_map>

#include "base/lib_date.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/lib_wrap.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/chan_share.h"
#include "core/encrypt_lib.h"
#include "core/identity.h"
#include "core/ini.h"
#include "outbox/email.h"
#include "outbox/mime_writer.h"
#include "outbox/smtp_words.h"
#include "users/online.h"
#include "users/user_create.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr int burst_pause_s = 300;
constexpr size_t bursts_kept = 100;  // beyond these, the ones that are over are dropped
constexpr size_t min_phone_digits = 3;

// ---- The mail

struct mail_head {
    std::string envelope;  // where it goes: an address, with or without a name
    std::string to, from, subject;
};

// A reminder bears the name of the first sender, and a transcript that of a room or of the other one in a talk. They
// know nothing of it, and need not have written what it says. To an outside address goes only what somebody sends.
bool is_from_its_sender(const umessage_parameters& request) {
    const bool is_copy_of_old = request.reminder_created || request.transcript_type != transcript_kind::none;
    return !is_copy_of_old || request.to_uid == outside_uid;
}

std::string header_lines(const mail_head& head, const umessage_parameters& request) {
    std::string lines = mime_address_header("From", head.from) + "\n" + mime_address_header("To", head.to) + "\n";
    if (request.from_hid == host_id() && is_from_its_sender(request))
        if (const std::string address = user_is_answered_at(request.from_uid, lib_extract_email(head.from));
            !address.empty())
            lines += mime_address_header("Reply-To", address) + "\n";
    if (!str_contains(head.to, head.envelope)) lines += mime_address_header("CC", head.envelope) + "\n";
    lines += mime_text_header("Subject", head.subject) + "\n";
    lines += "Date: " + lib_web_date_at(request.send_time != 0 ? request.send_time : time_now()) + "\n";
    if (request.priority != 0)
        lines += mime_text_header("X-Priority", str_format("%d (%s)", request.priority > 0 ? 2 : 4,
                                                           lib_priority_name(request.priority))) +
                 "\n";
    return lines;
}

// The desktop client puts a signature of its own before each file of a signed message.
std::vector<email_attachment> mail_attachments(const umessage_parameters& request) {
    std::vector<email_attachment> files;
    for (const umessage_attachment& each : request.attachments) {
        const size_t skipped = request.signature.empty() ? 0 : encrypt_lib_extract_signature(each.data);
        files.push_back({each.name, each.content_type, std::string_view(each.data).substr(skipped)});
    }
    return files;
}

int who_hears_of_failure(const umessage_parameters& request) {
    if (!is_from_its_sender(request)) return request.to_uid;
    return request.from_hid == host_id() ? std::max(request.from_uid, 0) : 0;
}

int who_pays(const umessage_parameters& request) {
    if (!is_from_its_sender(request)) return request.to_uid;
    return request.from_hid == host_id() && request.from_uid >= 0 ? request.from_uid : strangers_pay;
}

email_options terms_of(const umessage_parameters& request) {
    return {.passes = request.email_count,
            .give_bounces = ini_true(setting::give_user_email_bounces),
            .sender_uid = who_hears_of_failure(request),
            .payer = who_pays(request)};
}

bool umsg_send_email(const mail_head& head, const umessage_parameters& request, email_options terms,
                     std::string_view text, std::span<const email_attachment> files) {
    const std::string recipient = lib_extract_email_bf_do(head.envelope, text_buffer_size);
    const bool is_one_word = std::ranges::all_of(recipient, [](unsigned char c) { return c > ' '; });
    if (!is_one_word || request.email_count >= smtp_max_parlevo_count()) return false;
    terms.recipient = recipient;
    const std::string body = lib_break_long_lines(lib_wrap_message(text)) + "\r\n";
    const std::string charset = files.empty() ? mime_charset_headers(body) : "";
    return email_queue(header_lines(head, request) + charset + "\n" + body, terms, files);
}

bool umsg_send_email(const mail_head& head, const umessage_parameters& request) {
    return umsg_send_email(head, request, terms_of(request), request.text, mail_attachments(request));
}

enum class name_is { plain, quoted };

// A name that would be read as an address, or as several, is always quoted.
std::string named_address(std::string_view display, const std::string& address, name_is form) {
    const std::string name = outside_header_value(str_until(display, "<"));
    if (form == name_is::plain && name.find_first_of("\"\\,;:@>()[]") == name.npos) return name + " <" + address + ">";
    return lib_format_email(str_without(name, "\\"), address);
}

// Only a stranger's name has his address in it. Elsewhere it is what somebody likes to be called.
std::string from_line(const umessage_parameters& request, name_is form) {
    const bool is_his = is_from_its_sender(request);
    if (is_his && request.from_uid < 0) return request.from_display;
    const std::string address = is_his ? umsg_get_from_email(request.from_hid, request.from_uid) : "";
    return named_address(request.from_display, address.empty() ? user_site_sends_from() : address, form);
}

// The names of all who got the message are no list of addresses.
std::string recipient_name(const umessage_parameters& request, const std::string& his_own) {
    return request.to_display.empty() || str_contains(request.to_display, ",") ? his_own : request.to_display;
}

std::string subject_of(const umessage_parameters& request, bool to_phone) {
    return request.subject.empty() && !to_phone ? user_outgoing_subject() : request.subject;
}

std::string sender_for_log(const umessage_parameters& request) {
    return umsg_log_user(request.from_hid, request.from_uid, request.from_display);
}

// ---- To an outside address

umessage_result send_to_mailbox(const umessage_parameters& request) {
    const std::string& address = request.address;
    const std::string to = recipient_name(request, address);
    if (!umsg_send_email({address, to, from_line(request, name_is::quoted), subject_of(request, false)}, request))
        return {delivery::failed, lang_stringf("Failed to send email to [%s]", address.c_str())};
    gmsg(log_id::actions, "Instant Message as email from %s to \"%s\"\n", sender_for_log(request).c_str(),
         address.c_str());
    return {delivery::emailed, lang_stringf("Sent email to %s", address.c_str())};
}

umessage_result send_to_phone(const umessage_parameters& request) {
    // A negative setting is for gateways that put the sender's address before the text.
    int limit = ini_get_int(setting::phone_max_length);
    if (limit < 0) limit = -limit - static_cast<int>(umsg_get_from_email(request.from_hid, request.from_uid).size());
    const int length = static_cast<int>(utf8_length(request.text));
    if (length > limit)
        return {delivery::failed,
                lang_stringf("Maximum length for SMS (phone) messages is %d characters. Your message is %d characters.",
                             limit, length)};

    const char* number = request.address.c_str();
    const std::optional<std::string> gateway = user_phone_to_email(request.address);
    if (!gateway) return {delivery::failed, lang_stringf("Sorry - can't send to that phone number (%s)", number)};
    if (!umsg_send_email({*gateway, *gateway, from_line(request, name_is::quoted), subject_of(request, true)}, request))
        return {delivery::failed, lang_stringf("Failed to send to phone number email address (%s)", gateway->c_str())};
    return {delivery::phoned, lang_stringf("Sent to phone number %s via email to %s", number, gateway->c_str())};
}

// An address ends at its first blank, but a number is written with some: "021 777888".
std::string user_phone_clean(std::string_view address) {
    return lib_extract_email(str_without(address, ini_get(setting::phone_remove)));
}

// ---- Copies for the recipient

struct burst {
    time_t last = 0;
    int count = 0;
};

// Counts a copy by mail, unless he has had his share since the last pause.
bool user_forward_to_email_add(int uid) {
    static std::unordered_map<int, burst> bursts;
    const auto is_over = [](const burst& each) { return time_now() - each.last > burst_pause_s; };
    if (bursts.size() >= bursts_kept && !bursts.contains(uid))
        std::erase_if(bursts, [&](const auto& entry) { return is_over(entry.second); });

    burst& his = bursts[uid];
    if (is_over(his)) his.count = 0;
    if (his.count >= ini_get_int(setting::max_user_email_out)) {
        tmsg("Not forwarding to email - too many recent forwardings\n");
        return false;
    }
    his = {time_now(), his.count + 1};
    return true;
}

// True when all of the message has gone. When the sender has no room in the queue for its files, the rest takes some of
// the recipient's, and says where they are.
bool send_copy(const mail_head& head, const umessage_parameters& request, int uid, bool replaces_message) {
    email_options terms = terms_of(request);
    terms.sender_uid = uid;
    terms.forwarded = replaces_message ? email_forwarded::instead : email_forwarded::copy;
    if (!umsg_check_room(request, 1))
        return umsg_send_email(head, request, terms, request.text, mail_attachments(request));

    terms.payer = uid;
    const chan_charge nobodys_address(std::shared_ptr<chan_caller>{});
    if (request.attachments.empty()) return umsg_send_email(head, request, terms, request.text, {});
    terms.forwarded = email_forwarded::copy;
    const lang_scope his_language(uinfo_gets(uinfo_find(host_id(), uid), user_text::language));
    const std::string note =
        lang_stringf("The files of this message could not be mailed. You find them at %s", kalto_ref().c_str());
    (void)umsg_send_email(head, request, terms, request.text + "\n\n" + note, {});
    return false;
}

bool wants_copy(int uid, const umessage_parameters& request) {
    const auto prefers = [&](std::string_view name) { return user_value_true(uid, name); };
    if (request.type == umsg_type::draft || request.type == umsg_type::reminder) return false;
    return user_can_use_instant_messages(uinfo_find(host_id(), uid)) && prefers("forward_to_email") &&
           (user_state_get(host_id(), uid) == presence_offline || prefers("forward_to_email_online")) &&
           (request.priority > 0 || !prefers("forward_to_email_high_only")) &&
           (request.type != umsg_type::sent || prefers("forward_to_email_sent"));
}

}  // namespace

umessage_result umsg_send_outside(const umessage_parameters& request) {
    const bool is_mailbox = str_contains(request.address, "@"), may_send = kalto_users_can_send_email();
    if (is_mailbox && may_send) return send_to_mailbox(request);
    if (is_mailbox) return {delivery::failed, lang_get("Can't send to email addresses on this system.")};
    if (may_send && user_is_phone_number(request.address)) return send_to_phone(request);
    return {delivery::failed, lang_stringf("Unknown user name (%s)", request.address.c_str())};
}

refusal umsg_check_room(const umessage_parameters& request, size_t mails) {
    int64_t file_bytes = 0;
    for (const umessage_attachment& each : request.attachments) file_bytes += std::ssize(each.data);
    return mail_room_check(who_pays(request), int64_t(mails) * mail_room_bytes(std::ssize(request.text), file_bytes));
}

std::optional<delivery> umsg_forward_copy(const umessage_parameters& request, int uid) {
    if (!kalto_users_can_send_email() || !wants_copy(uid, request)) return std::nullopt;
    const std::string chosen = user_value_get(uid, "forward_to_email_address");
    const bool to_phone = user_is_phone_number(chosen);
    const std::string address = to_phone ? user_phone_to_email(chosen).value_or("") : lib_extract_email(chosen);
    if (address.empty() || (!to_phone && !(str_contains(address, "@") && user_forward_to_email_add(uid))))
        return std::nullopt;

    const std::string to =
        named_address(recipient_name(request, user_display(host_id(), uid)), address, name_is::plain);
    gmsg(log_id::actions, "Instant Message as email from %s to [%s] as [%s]\n", sender_for_log(request).c_str(),
         to.c_str(), request.to_display.c_str());
    const bool replaces_message = user_value_true(uid, "forward_to_email_delete");
    const mail_head head{address, to, from_line(request, name_is::plain), subject_of(request, to_phone)};
    if (!send_copy(head, request, uid, replaces_message) || !replaces_message) return std::nullopt;
    return to_phone ? delivery::phoned : delivery::emailed;
}

std::string umsg_get_from_email(int hid, int uid) {
    const Uinf* user = hid == host_id() ? uinfo_find(hid, uid) : nullptr;
    if (!user) return "";
    return user_accepts_email_messages(uid) ? user_accepts_email_address(uid) : user_sends_from(uid, uinfo_email(user));
}

std::string user_outgoing_subject() {
    return lang_oget(ini_get(setting::instant_message_email_subject));
}

bool user_match_outgoing_subject(std::string_view subject) {
    bool found = false;
    lang_for_each([&](int) {
        found |= subject == lang_stringf("%s Instant Message", kalto_program_name().c_str()) ||
                 (!subject.empty() && subject == user_outgoing_subject());
    });
    return found;
}

bool user_phone_gateways_exist() {
    return kalto_can_send_email() &&
           std::ranges::any_of(ini_multi(setting::phone_gateway),
                               [](const std::string& line) { return !str_trim(line).empty(); });
}

bool user_is_phone_number(std::string_view address) {
    const std::string number = user_phone_clean(address);
    const size_t digits = std::ranges::count_if(number, ascii_isdigit);
    return digits >= min_phone_digits && number.find_first_not_of("0123456789+*") == number.npos;
}

// A gateway is the end of its addresses and the prefixes that it serves; it is given numbers with the first of them.
std::optional<std::string> user_phone_to_email(std::string_view number) {
    const std::string clean = user_phone_clean(number);
    for (const std::string& gateway : ini_multi(setting::phone_gateway)) {
        const std::vector<std::string> words = token_split(gateway, white_space);
        for (size_t i = 1; i < words.size(); i++)
            if (clean.starts_with(words[i])) return words[1] + clean.substr(words[i].size()) + words[0];
    }
    return std::nullopt;
}
