// lib_encode.h: the forms a text takes in a stored record, a URL, a script and a page. Owns the smiley table.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Records. Fields in files and between servers stand between ":" or "|", one record to a line, so LF, CR, ":", "|"
// and the backslash are written \n, \r, \c, \b and \\. This is a stored format (docs/formats.md).

std::string lib_string_encode(std::string_view text);
std::string lib_line_encode(std::string_view text, size_t size);  // at most size - 2 characters, no half escape
std::string lib_string_encode2(std::string_view text);            // at most 4,997

// Three names for one rule. An unknown escape gives a backslash and loses its second character.
std::string lib_string_decode(std::string_view text);
std::string lib_string_decode_old(std::string_view text);
std::string lib_line_decode(std::string_view text);

// strtok_alt2 and str_fields (lib_text.h), with each field decoded.
std::optional<std::string> strtok_alt_and_decode(std::string_view& rest, char separator);
std::vector<std::string> lib_fields_decode(std::string_view record, char separator, size_t n = SIZE_MAX);

// CR, LF and "|" as the bytes 200, 201 and 202, and back. Only for text that holds none of those bytes.
std::string bar_encode(std::string_view text);
std::string bar_decode(std::string_view text);

// ---- URLs, scripts, mail

bool lib_should_ref_encode(char c);                 // all but letters and digits
std::string lib_encode(std::string_view text);      // a form value: "+" for a blank, else %XX
std::string make_c_string(std::string_view text);   // for either kind of quotes: \\ \" \' \r \n \f \b \t
std::string make_c_string2(std::string_view text);  // for double quotes: \\ \" \r \n, other control bytes as \x09
std::string encode_base64(std::string_view data);   // all of it, padded, on one line

// Pages. None of these encodes the single quote: the result belongs in text or in a double-quoted attribute.

std::string lib_quote_replace(std::string_view text);    // only "
std::string lib_textarea_encode(std::string_view text);  // " & < >
std::string lib_html_encode(std::string_view text);      // those and the backslash; LF becomes <br>, CR is dropped
std::string lib_html_encode2(std::string_view text);     // and blanks become &nbsp;
std::string lib_lf_to_br(std::string_view text);         // only the line ends

// lib_html_encode and lib_html_encode2 with links, and with smileys, the first 500, unless the server or the current
// user has switched them off.
std::string lib_html_replace(std::string_view text);
std::string lib_html_replace2(std::string_view text);

// The length of the link that text begins with; 0 when it begins with none.
size_t lib_get_link(std::string_view text);       // "http:"
size_t lib_get_www_link(std::string_view text);   // "www."
size_t lib_get_mail_link(std::string_view text);  // "mailto:" and an "@"

// "script tag not allowed" in place of a text that holds "<script". It does not make a text safe; encoding does.
std::string lib_script_fix(std::string_view text);

// ---- Shortening to at most n bytes, never inside a character.

std::string lib_truncate(std::string_view text, size_t n);
std::string lib_to_len(std::string_view text, size_t n);       // ending in "..."; an n up to 3 cuts nothing
std::string lib_make_length(std::string_view text, size_t n);  // the same, but an n of 3 gives "..."

// ---- Smileys

struct replacement {
    std::string from, to;
};
// At each position the first row whose `from` begins there is replaced, until that many are.
std::string lib_general_replace2(std::string_view text, std::span<const replacement> table, size_t most = SIZE_MAX);

// Reads smileys.txt anew; without the file there are none. reader_wants is asked for each text whether the page's
// reader wants to see them; without it he does.
void lib_smiley_init(bool (*reader_wants)() = nullptr);
void lib_smiley_add(std::string_view smiley, std::string_view html);  // ignored beyond the 100th
void lib_smiley_free();
int lib_smiley_count();
const std::string& lib_smiley_from(int i);
const std::string& lib_smiley_to(int i);
std::string lib_smiley_replace(std::string_view text);  // only the smileys, whatever the user prefers; encodes nothing
