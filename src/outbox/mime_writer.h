// mime_writer.h: the form in which a mail or an article leaves: headers that are safe and in ASCII, a text whose
// character set is declared, and attached files in base64.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "outbox/email.h"

bool mime_is_ascii(std::string_view text);

// Header lines without their line end. The value may be outside text in UTF-8: control characters become blanks, and
// what is not ASCII becomes encoded words, folded with LF.
std::string mime_text_header(std::string_view name, std::string_view value);       // as Subject
std::string mime_address_header(std::string_view name, std::string_view address);  // as From: only its name is encoded

// The header lines, each ended by LF, that a plain mail with this body needs; none when it is all ASCII.
std::string mime_charset_headers(std::string_view body);

constexpr size_t mime_max_files = 10;

struct mime_options {
    bool dot_stuff = false;  // a line that begins with "." gets another
    bool with_head = true, with_body = true;
    std::span<const std::string_view> drop = {};    // headers to leave out, named with their colon
    std::string boundary = {};                      // one that is not in the text; when empty, a random one
    std::function<void(size_t n)> write_data = {};  // for files given without data: called where that of file n belongs
};

// Each with CR LF.
void mime_write_lines(const std::function<void(std::string_view)>& write, std::string_view text, bool dot_stuff);

// Writes a text (header lines, an empty line, the body) and the files as one multipart message, with CR LF.
// False when only the header was written: the text has no empty line, or no body was asked for.
bool nntp_to_mime(const std::function<void(std::string_view)>& write, std::string_view text,
                  std::span<const email_attachment> files, const mime_options& options = {});
