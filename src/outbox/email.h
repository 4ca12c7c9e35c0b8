// email.h: sending mail. Every mail goes into one queue on the disk, from which it is sent to the relay in the
// background. So true means only that it is queued; a refusal comes back to a local sender as an instant message.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "outbox/mail_room.h"

struct chan;

// Whether the mail holds a password. Then its text is kept out of the logs, and out of the report of its failure.
enum class email_privacy { ordinary, secret };

// ---- Complete mails: header lines, an empty line, the body. Lines may be of any length and end in LF or CR LF.
// mime_writer.h has what it takes to write one.

// An instant message that its recipient gets by mail as well, or only so. He is the sender_uid, and alone hears when
// the relay refuses it. The return path is its author's all the same: mailboxes answer to that by themselves, and an "I
// am back on Monday" that came to the recipient would be forwarded, and answered, again and again.
enum class email_forwarded { no, copy, instead };

struct email_options {
    int passes = 0;              // how often its text has been through mail already
    bool give_bounces = false;   // the sender hears of a failure
    std::string_view recipient;  // the address that it goes to; when empty, that of the To line
    email_privacy privacy = email_privacy::ordinary;
    // The user who is to hear of it, or 0 for nobody. When it is not given, the From address is taken for his name.
    std::optional<int> sender_uid = {};
    int payer = system_pays;  // whose room it takes; without it the mail is not queued
    email_forwarded forwarded = email_forwarded::no;
};

struct email_attachment {
    std::string_view name, content_type, data;
};

// With files it becomes a multipart message, which is written to the queue as it is made.
bool email_queue(std::string_view mail, const email_options& options, std::span<const email_attachment> files = {});
// The same for a file, on the disk or in memory, which is left in place.
bool email_file2(const std::string& path, int passes, bool give_bounces, std::string_view recipient);
bool email_file(const std::string& path);  // bounces as the setting give_email_bounces says; so do all below

// ---- Mails made of their pieces. Addresses and subject may be outside text; the text is wrapped.

// A sender_uid pays for its place as well. Without reply_to answers go to `from`.
bool email_message(std::string_view from, std::string_view to, std::string_view subject, std::string_view text,
                   email_privacy privacy = email_privacy::ordinary, std::optional<int> sender_uid = {},
                   std::string_view reply_to = {});
// The system's answer to a mail from outside, which anybody may cause as often as he likes: strangers pay for its
// place.
bool email_answer(std::string_view to, std::string_view subject, std::string_view text);
bool email_message_with_attachment(std::string_view from, std::string_view to, std::string_view subject,
                                   std::string_view text, const email_attachment& file,
                                   email_privacy privacy = email_privacy::ordinary);
// An empty path is no file; one that cannot be read is a failure.
bool email_message_with_file(std::string_view from, std::string_view to, std::string_view subject,
                             std::string_view text, const std::string& path);

// False too when the setting "manager" is empty.
bool email_manager(std::string_view subject, std::string_view text);
bool email_manager_with_file(std::string_view subject, std::string_view text, const std::string& path);

// ---- Mails made of a template in email/, in the current language

struct email_variable {
    std::string_view name, value;
};

bool email_template(std::string_view name, std::span<const email_variable> variables,
                    email_privacy privacy = email_privacy::ordinary);
bool email_passwd(std::string_view address, std::string_view user_name, std::string_view password, bool new_account);
std::string email_lang_replace(std::string_view line);  // with its first $$phrase$$ translated
std::string file_email(std::string_view name);

// ---- The sender

void email_idle();              // every second: begins a conversation with the relay when mail is waiting
void email_recheck_ini_vals();  // after a reload: follows a change of the relay, and tries at once
