// lib_mail.h: the header blocks of mail and news, and e-mail addresses.
// A header block ends at its first empty line. Names are compared without case, at the start of a line; a
// continuation line is never joined to the line before it.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Headers of a file, on the disk or in memory; nothing, or false, when it cannot be opened.
// Names are given with their colon. An absent header is empty, of two the later counts, and values are cut at 4,999.
std::optional<std::vector<std::string>> lib_get_headers(const std::string& path,
                                                        std::span<const std::string_view> names);

struct mail_headers {
    std::string from, subject, message_id, date, references, in_reply_to, newsgroups;
};
std::optional<mail_headers> get_headers2(const std::string& path);
inline constexpr auto& get_headers = get_headers2;

// Every line that holds a colon, continuation lines too. The value lacks only the first blank after the colon.
bool lib_for_each_header(const std::string& path,
                         const std::function<void(std::string_view name, std::string_view value)>& visit);

// Headers of a text. A last line without LF does not count, and a value lacks only its first blank or tab.
struct header_values {
    std::vector<std::string> values;  // one for each name, cut at 300; of two headers the later counts
    bool complete;                    // false when the text ended in the middle of a header line
};
header_values lib_bf_headers(std::string_view block, std::span<const std::string_view> names);
// The first header of that name, whose colon may be left out; cut at `len`.
std::optional<std::string> get_ahead(std::string_view block, std::string_view name, size_t len = SIZE_MAX);

// Addresses. A line is  "Name" <a@b.c>,  Name <a@b.c>,  a@b.c (Name)  or a bare address.
// Only its first size - 1 characters are looked at, 4,999 where no size is given.
std::string lib_extract_email(std::string_view line);  // the bare address
std::string lib_extract_email_bf(std::string_view line, size_t size);
std::string lib_extract_email_bf_do(std::string_view line, size_t size);  // all within < >, else the whole line
std::string lib_extract_email_name(std::string_view line);                // without quotes or a "<": the whole line
std::string lib_extract_email_name_bf(std::string_view line, size_t size);
std::string lib_fix_email(std::string_view line);                               // <a@b.c>
bool lib_email_compare(std::string_view a, std::string_view b);                 // the same address, case included
std::string lib_format_email(std::string_view name, std::string_view address);  // always a single line
bool lib_email_valid(std::string_view text);                                    // an "@" and no blank
bool lib_is_email_address(std::string_view text);  // the bare address has an "@" and a "." after it
bool lib_is_local_part(std::string_view text);     // may stand before the "@" as it is; not with a letter outside ASCII

std::string lib_shorten_file_name(std::string_view name, size_t max_bytes);  // before its extension
std::string lib_tidy_attach_name(std::string_view name);  // fit to be a file's name: "_" for ? / \ and in "." or ".."
int lib_count_lines(std::string_view text);               // an unfinished last line counts
