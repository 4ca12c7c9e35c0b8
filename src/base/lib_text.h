// lib_text.h: comparing, searching, cutting, splitting and hashing texts. Nothing here keeps state or fails.
// Texts are UTF-8, lengths are bytes, and case means the letters A to Z only.
// A std::string_view that comes out is a piece of the one that went in, and lives no longer.
// Formatting is in safe.h, escaping in lib_encode.h, reading lines from files in lib_lines.h.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// ---- Characters

constexpr bool ascii_isdigit(char c) {
    return c >= '0' && c <= '9';
}
constexpr char ascii_lower(char c) {
    return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c;
}
constexpr char ascii_upper(char c) {
    return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c;
}
constexpr bool ascii_isalpha(char c) {
    return ascii_lower(c) >= 'a' && ascii_lower(c) <= 'z';
}
constexpr bool ascii_isalnum(char c) {
    return ascii_isalpha(c) || ascii_isdigit(c);
}
constexpr bool lib_isspace(char c) {
    return c == ' ' || c == '\t' || c == '\r' || c == '\n';
}

constexpr std::string_view white_space = " \t\r\n";

// Comparing and searching with case; std::string_view has these as members too.

constexpr bool equal(std::string_view a, std::string_view b) {
    return a == b;
}
constexpr bool str_contains(std::string_view text, std::string_view part) {
    return text.find(part) != text.npos;
}
constexpr bool lib_starts_with(std::string_view text, std::string_view prefix) {
    return text.starts_with(prefix);
}
constexpr bool lib_ends_with(std::string_view text, std::string_view suffix) {
    return text.ends_with(suffix);
}
constexpr bool lib_str_begins_with(std::string_view text, std::string_view prefix) {
    return text.starts_with(prefix);
}
constexpr bool lib_str_begins_with_n(std::string_view a, std::string_view b, size_t n) {
    return a.substr(0, n) == b.substr(0, n);
}

// ---- Comparing and searching without case

bool equal_nocase(std::string_view a, std::string_view b);
bool lib_stri_begins_with(std::string_view text, std::string_view prefix);
bool lib_stri_ends_with(std::string_view text, std::string_view suffix);
int strcmpnc(std::string_view a, std::string_view b);             // below, at or above 0; bytes count from 0 to 255
int strncmpnc(std::string_view a, std::string_view b, size_t n);  // a prefix test: 0 only when both have n bytes
int strnicmp2(std::string_view text, std::string_view prefix);    // 0 when text begins with prefix

// Where `part` first stands. An empty part stands at 0; only strstrnc finds it in an empty text too.
std::optional<size_t> strstri(std::string_view text, std::string_view part);
std::optional<size_t> strstrnc(std::string_view text, std::string_view part);

// Tests text against a comma list of wildcard patterns, "!" before one that excludes. The last pattern that matches
// decides; none, or an empty list, is no. A blank after a comma belongs to the pattern.
bool lib_match(std::string_view list, std::string_view text);

// ---- Changing

std::string str_lower(std::string_view text);
std::string str_upper(std::string_view text);
std::string str_replace(std::string_view text, std::string_view from, std::string_view to);  // every occurrence
std::string str_without(std::string_view text, std::string_view chars);                      // every one of the chars
std::string lib_remove_quotes(std::string_view text);                                        // the double ones
bool lib_replace_end_with(std::string& text, std::string_view suffix);  // keeps the length; false when too short

// ---- Cutting

std::string_view str_trim(std::string_view text, std::string_view chars = white_space);
std::string_view str_trim_left(std::string_view text, std::string_view chars = white_space);
std::string_view str_trim_right(std::string_view text, std::string_view chars = white_space);

size_t lib_first_pos_in(std::string_view text, std::string_view chars);     // text.size() when none of them occurs
std::string_view str_until(std::string_view text, std::string_view chars);  // what stands before that position

struct text_halves {
    std::string_view before, after;
    bool found;  // false: `before` is the whole text
};
text_halves str_cut(std::string_view text, char separator);  // at the first one

// The first n bytes, or up to three fewer where that would split a character. The way to keep a limit on a text.
std::string_view utf8_cut(std::string_view text, size_t n);
std::string stringwidth(std::string_view text, size_t n);  // the same as a copy
size_t utf8_length(std::string_view text);                 // in characters

// ---- Numbers

// As atoi: white space, a sign, digits; 0 without digits. A number too large gives the largest of the type.
int str_to_int(std::string_view text);
int64_t str_to_int64(std::string_view text);
int lib_is_num(std::string_view text);  // the number when there are only digits (0 for none), else -1

// Numbers between blanks and tabs, stored as they are read; false when one is missing.
bool parse_line2(std::string_view text, int& a, int& b);
bool parse_line3(std::string_view text, int& a, int& b, int& c);
bool parse_line4(std::string_view text, int& a, int& b, int& c, int& d);
bool parse_line5(std::string_view text, int& a, int& b, int& c, int& d, int& e);
bool parse_line6(std::string_view text, int& a, int& b, int& c, int& d, int& e, int& f);  // all 0 first; f optional

struct numbered_reply {
    int number;
    std::string rest;
};
numbered_reply ok_split(std::string_view line);  // "12 text"; {0, "Could not parse result"} when a half is missing

// ---- Splitting a whole text

// Every field, empty ones too: "a||b|" has four. The empty text has none. At most n, as a text from outside can be all
// separators; the rest is dropped.
std::vector<std::string> str_fields(std::string_view text, char separator, size_t n = SIZE_MAX);
std::string str_join(std::span<const std::string> pieces, std::string_view separator);

// The tokens between runs of separators, never an empty one. At most n - 1 of them; the rest is dropped.
std::vector<std::string> token_split(std::string_view text, std::string_view separators, size_t n = SIZE_MAX);
std::vector<std::string> token_split2(std::string_view text, char separator, size_t n = SIZE_MAX);

std::vector<std::string> line_split(std::string_view text);  // every line that line_next gives
std::string get_word(std::string_view line, int k);          // between blanks and tabs, from 0; "" beyond the last
std::string lib_line_value(std::string_view line);           // what follows the first word, up to the line end

// Walking a text without copying it. Each takes its piece off the front of `rest` and gives nothing at the end:
//     while (auto line = line_next(rest)) ...

using text_piece = std::optional<std::string_view>;

text_piece token_next(std::string_view& rest, std::string_view separators);  // as token_split, and one separator after
text_piece strtok_alt(std::string_view& rest, std::string_view separators);  // fields; an empty last one is not given
text_piece strtok_alt2(std::string_view& rest, char separator);              // the same
text_piece line_next(std::string_view& rest);                                // to a LF, without the CRs before it
text_piece line_split_old(std::string_view& rest);                           // to a CR or LF; skips empty lines
text_piece get_line(std::string_view& rest);                                 // to a LF, CR, CR LF, CR CR or CR CR LF
text_piece get_line_lf(std::string_view& rest);  // to a LF, keeping a CR; an unfinished line stays in `rest`

// ---- Hashing

// Bucket numbers from 0 to n - 1. Stored tables depend on the formulas.
int str_hash(std::string_view text, int n);
int str_hash_old(std::string_view text, int n);  // ignores case
int str_hash2(std::string_view text, int n);     // ignores case
int str_hash3(std::string_view text, int n);

// Keyed at random for each process, so that nobody can choose texts that collide. So a table has no order to rely on.
struct text_hash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const;
};
struct text_hash_nocase {
    using is_transparent = void;
    size_t operator()(std::string_view text) const;
};
struct text_equal_nocase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return equal_nocase(a, b); }
};

// Tables whose find, contains and count take a std::string_view as it is.
template <typename Value>
using text_map = std::unordered_map<std::string, Value, text_hash, std::equal_to<>>;
template <typename Value>
using text_map_nocase = std::unordered_map<std::string, Value, text_hash_nocase, text_equal_nocase>;
