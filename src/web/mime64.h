// mime64.h: the codings of mail and news: base64, quoted-printable, uuencode, encoded words.
// Pure functions; the transfer decoders take one line at a time and give bytes.
#pragma once

#include <cstdio>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

class mfile;

constexpr size_t base64_line_width = 60;

// Empty for a character outside the alphabet. A single character after the last group (a line end) is ignored, and
// a last group that lacks its padding gives the bytes that it holds.
std::optional<std::string> decode_base64(std::string_view text);
std::optional<std::string> decode_uu(std::string_view line);  // empty when it holds less than it announces
// The line comes without its line end; the result ends in CR LF unless the line ends in a soft break.
std::string decode_quoted_printable(std::string_view line);

int hex_digit(char digit);  // 0 for anything that is no hexadecimal digit
char hex_char(char high, char low);

// A header value with its encoded words (=?charset?Q?...?=) decoded into UTF-8, fit to stand in one header line:
// control characters become blanks. A word in a character set that we do not know stays as it is, and so does all that
// comes after some 5,000 bytes.
std::string decode_iso(std::string_view value);
std::string decode_iso_q(std::string_view text);  // the bytes of a Q word's text
std::string decode_iso_b(std::string_view text);  // those of a B word's; "" when it does not decode

// Base64 in lines: the output gets every line and then, in a call of its own, "\r\n". No data, no line.
using base64_output = std::function<void(std::string_view)>;
void base64_encode4(std::string_view data, const base64_output& output, size_t width);
void base64_encode3(std::string_view data, const base64_output& output);  // lines of base64_line_width
[[nodiscard]] bool base64_encode2(std::string_view data, mfile& file);    // those lines into an open file
[[nodiscard]] bool base64_encode(FILE* in, FILE* out);  // a whole stream, in lines ended by LF; closes both
