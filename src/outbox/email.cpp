// Mails made of their pieces or of a template.
#include "outbox/email.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_wrap.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "outbox/mime_writer.h"
#include "web/content_type.h"
#include "web/lang.h"

namespace {

constexpr int line_width = 75;

std::string wrapped(std::string_view text) {
    return lib_break_long_lines(lib_split_to_lines3(text, line_width, "", 0, -1, ""));
}

std::string header_lines(std::string_view from, std::string_view to, std::string_view subject,
                         std::string_view reply_to = {}) {
    return mime_address_header("To", to) + "\n" + mime_address_header("From", from) + "\n" +
           (reply_to.empty() ? "" : mime_address_header("Reply-To", reply_to) + "\n") +
           mime_text_header("Subject", subject) + "\n";
}

bool queue_mail(std::string_view mail, email_options options, std::span<const email_attachment> files = {}) {
    options.give_bounces = ini_true(setting::give_email_bounces);
    return email_queue(mail, options, files);
}

bool queue_text(const std::string& header, std::string_view text, const email_options& options) {
    return queue_mail(header + mime_charset_headers(text) + "\n" + wrapped(text), options);
}

// What stands before, between and after the first two marks.
struct marked_text {
    std::string_view before, inside, after;
};

std::optional<marked_text> find_marked(std::string_view text, std::string_view mark) {
    const size_t open = text.find(mark);
    if (open == text.npos) return std::nullopt;
    const size_t begin = open + mark.size(), close = text.find(mark, begin);
    if (close == text.npos) return std::nullopt;
    return marked_text{text.substr(0, open), text.substr(begin, close - begin), text.substr(close + mark.size())};
}

std::string with_variables(std::string_view line, std::span<const email_variable> variables) {
    std::string filled;
    while (const auto name = find_marked(line, "||")) {
        filled += name->before;
        const auto variable = std::ranges::find(variables, name->inside, &email_variable::name);
        if (variable != variables.end()) filled += str_until(variable->value, "\r\n");
        line = name->after;
    }
    return filled.append(line);
}

std::string encoded_header(std::string_view line) {
    const auto [name, value, found] = str_cut(line, ':');
    if (!found || lib_isspace(line.front())) return std::string(line);
    const auto encode = equal_nocase(name, "subject") ? mime_text_header : mime_address_header;
    return encode(name, str_trim_left(value));
}

}  // namespace

bool email_message(std::string_view from, std::string_view to, std::string_view subject, std::string_view text,
                   email_privacy privacy, std::optional<int> sender_uid, std::string_view reply_to) {
    return queue_text(header_lines(from, to, subject, reply_to), text,
                      {.privacy = privacy, .sender_uid = sender_uid, .payer = sender_uid.value_or(system_pays)});
}

bool email_answer(std::string_view to, std::string_view subject, std::string_view text) {
    return queue_text(header_lines(kalto_email_from(), to, subject), text, {.payer = strangers_pay});
}

bool email_message_with_attachment(std::string_view from, std::string_view to, std::string_view subject,
                                   std::string_view text, const email_attachment& file, email_privacy privacy) {
    return queue_mail(header_lines(from, to, subject) + "\n" + wrapped(text) + "\n", {.privacy = privacy}, {&file, 1});
}

bool email_message_with_file(std::string_view from, std::string_view to, std::string_view subject,
                             std::string_view text, const std::string& path) {
    if (path.empty()) return email_message(from, to, subject, text);
    const std::optional<std::string> data = lib_file_read(path);
    const std::string name = lib_file_name_only(path);
    return data && email_message_with_attachment(from, to, subject, text, {name, lib_content_type(name), *data});
}

bool email_manager(std::string_view subject, std::string_view text) {
    return email_manager_with_file(subject, text, "");
}

bool email_manager_with_file(std::string_view subject, std::string_view text, const std::string& path) {
    if (!ini_def(setting::manager)) return false;
    const std::string body = "This message was automatically sent by your " + kalto_program_name() + " server at\n" +
                             hosts_get_local_full_append("") + "\n\n" + std::string(text);
    // An alert must not be lost for want of its report.
    return email_message_with_file(kalto_email_from(), ini_get(setting::manager), subject, body,
                                   lib_exists_old(path) ? path : "");
}

bool email_template(std::string_view name, std::span<const email_variable> variables, email_privacy privacy) {
    const std::optional<std::string> text = lib_file_read(file_email(name));
    if (!text) {
        emsg("Can't send email - %s does not exist\n", std::string(name).c_str());
        return false;
    }

    std::string header, body;
    bool in_header = true, has_type = false;
    for (std::string_view rest = *text; const text_piece line = line_next(rest);) {
        const std::string filled = with_variables(email_lang_replace(*line), variables);
        if (!in_header)
            body += wrapped(filled + "\n");
        else if (line->empty())
            in_header = false;
        else if (!filled.empty())
            header += encoded_header(filled) + "\n";
        has_type |= in_header && lib_stri_begins_with(filled, "content-type:");
    }
    if (!has_type) header += mime_charset_headers(body);
    return queue_mail(header + "\n" + body + "\n", {.privacy = privacy});
}

bool email_passwd(std::string_view address, std::string_view user_name, std::string_view password, bool new_account) {
    const std::string location = kalto_ref(), program = kalto_program_name(), sender = kalto_email_from();
    const email_variable variables[] = {
        {"to_email", address},  {"from_email", sender},    {"server_location", location},
        {"password", password}, {"program_name", program}, {"user_name", user_name},
    };
    return email_template(new_account ? "email_password_new.txt" : "email_password_old.txt", variables,
                          email_privacy::secret);
}

std::string email_lang_replace(std::string_view line) {
    const auto phrase = find_marked(line, "$$");
    if (!phrase) return std::string(line);
    return std::string(phrase->before).append(lang_oget(phrase->inside)).append(phrase->after);
}

std::string file_email(std::string_view name) {
    return file_root("email/" + std::string(name));
}
