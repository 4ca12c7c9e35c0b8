// mail_text.h: a mail or an article in memory, as header lines and a body; and the one way in which what others have
// written is made readable here: out of its transfer coding, into UTF-8, and with its files taken off.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "web/extract.h"

struct mail_text {
    std::vector<std::string> headers;  // each with its continuation lines, LF between them
    std::string body;
};

mail_text mail_parse(std::string_view text);   // lines end in LF or CR LF; the body stays as it is
std::string mail_join(const mail_text& mail);  // the headers end in LF

// ---- Headers. Names have no colon, and are compared in any case.

std::string_view header_name(std::string_view header);  // "" for a line that is no header
std::string header_value(std::string_view header);      // on one line, without blanks around it
bool header_is_one_of(std::string_view header, std::span<const std::string_view> names);

bool mail_has_header(const mail_text& mail, std::string_view name);
std::string mail_header(const mail_text& mail, std::string_view name);  // the first; "" when there is none
void mail_drop_headers(mail_text& mail, std::span<const std::string_view> names);
void mail_drop_header(mail_text& mail, std::string_view name);
// In the place of the first, and instead of all others; else at the end. The value may be outside text.
void mail_set_header(mail_text& mail, std::string_view name, std::string_view value);

// "Name <address>" with quotes around a name that would otherwise be read as several addresses.
std::string mail_quote_name(std::string_view mailbox);

// ---- What comes in

constexpr size_t mail_max_attachments = 10;
constexpr size_t mail_max_header_bytes = 256 * 1024;  // for those who take a mail or an article to obey

struct received_mail {
    mail_text text;  // valid UTF-8; the body has CR LF line ends
    std::vector<mail_attachment> attachments;
};

// Encoded words are decoded in the subject and in names. What is not UTF-8 and declares no character set that we know
// is taken for Western European. Of a text that is HTML the words are shown, and the page is among the files. Of a
// text above mail_max_text_bytes the beginning is shown, and the whole is the first file, as it came. When there were
// too many files, the end of the text says so.
received_mail mail_decode(std::string_view raw);

// A text that is too long for its place is attached as a file of this name, and what is shown ends with the note.
std::string mail_body_file_name();
constexpr std::string_view mail_truncated_note = "\r\n[Message was too long so it has been truncated]\r\n";
