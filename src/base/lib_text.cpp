#include "base/lib_text.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <climits>
#include <cstdlib>

#include "base/emsg.h"
#include "base/wild.h"

namespace {

constexpr std::string_view blanks = " \t";
constexpr std::string_view line_ends = "\r\n";
constexpr size_t longest_match_text = 4990;
constexpr size_t longest_match_pattern = 100;

bool same_letter(char a, char b) {
    return ascii_lower(a) == ascii_lower(b);
}

// Gives the first `length` bytes of `rest` and drops them together with the separator behind them, if there is one.
std::string_view take(std::string_view& rest, size_t length) {
    std::string_view piece = rest.substr(0, length);
    rest.remove_prefix(std::min(piece.size() + 1, rest.size()));
    return piece;
}

bool parse_numbers(std::string_view& rest, std::initializer_list<int*> numbers) {
    for (int* number : numbers) {
        text_piece token = token_next(rest, blanks);
        if (!token) return false;
        *number = str_to_int(*token);
    }
    return true;
}

// The hashes take bytes as signed and wrap at 32 bits.
uint32_t signed_byte(char c) {
    return uint32_t(static_cast<signed char>(c));
}

int magnitude_modulo(uint32_t bits, int n) {
    return int(std::abs(int64_t(int32_t(bits))) % n);
}

}  // namespace

bool equal_nocase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, same_letter);
}

bool lib_stri_begins_with(std::string_view text, std::string_view prefix) {
    return equal_nocase(text.substr(0, prefix.size()), prefix);
}

bool lib_stri_ends_with(std::string_view text, std::string_view suffix) {
    return text.size() >= suffix.size() && equal_nocase(text.substr(text.size() - suffix.size()), suffix);
}

int strcmpnc(std::string_view a, std::string_view b) {
    auto [in_a, in_b] = std::ranges::mismatch(a, b, same_letter);
    int byte_a = in_a == a.end() ? 0 : static_cast<unsigned char>(ascii_lower(*in_a));
    int byte_b = in_b == b.end() ? 0 : static_cast<unsigned char>(ascii_lower(*in_b));
    return byte_a - byte_b;
}

int strncmpnc(std::string_view a, std::string_view b, size_t n) {
    int order = strcmpnc(a.substr(0, n), b.substr(0, n));
    if (order == 0) return a.size() < n ? -1 : 0;
    return order < 0 ? -1 : 1;
}

int strnicmp2(std::string_view text, std::string_view prefix) {
    return strncmpnc(text, prefix, prefix.size());
}

std::optional<size_t> strstri(std::string_view text, std::string_view part) {
    return text.empty() ? std::nullopt : strstrnc(text, part);
}

std::optional<size_t> strstrnc(std::string_view text, std::string_view part) {
    if (part.empty()) return 0;
    // The cases of a letter differ in one bit. Comparing both ends without it rules out nearly every place.
    const auto alike = [](char a, char b) { return ((a ^ b) & ~0x20) == 0; };
    const size_t last = part.size() - 1;
    for (size_t at = 0; at + last < text.size(); at++)
        if (alike(text[at], part[0]) && alike(text[at + last], part[last]) &&
            equal_nocase(text.substr(at, last + 1), part))
            return at;
    return std::nullopt;
}

bool lib_match(std::string_view list, std::string_view text) {
    text = text.substr(0, longest_match_text);
    dmsg("lib_match([%.*s],[%.*s])\n", int(list.size()), list.data(), int(text.size()), text.data());
    const std::string lower_text = str_lower(text);
    bool result = false;
    while (text_piece element = strtok_alt2(list, ',')) {
        bool excludes = element->starts_with('!');
        std::string pattern = str_lower(element->substr(0, longest_match_pattern).substr(excludes));
        if (match_wild(pattern, lower_text)) result = !excludes;
    }
    return result;
}

std::string str_lower(std::string_view text) {
    std::string result(text);
    for (char& c : result) c = ascii_lower(c);
    return result;
}

std::string str_upper(std::string_view text) {
    std::string result(text);
    for (char& c : result) c = ascii_upper(c);
    return result;
}

std::string str_replace(std::string_view text, std::string_view from, std::string_view to) {
    std::string result;
    for (size_t at; !from.empty() && (at = text.find(from)) != text.npos; text.remove_prefix(at + from.size()))
        result.append(text, 0, at).append(to);
    result += text;
    return result;
}

std::string str_without(std::string_view text, std::string_view chars) {
    std::string result(text);
    std::erase_if(result, [chars](char c) { return chars.find(c) != chars.npos; });
    return result;
}

std::string lib_remove_quotes(std::string_view text) {
    return str_without(text, "\"");
}

bool lib_replace_end_with(std::string& text, std::string_view suffix) {
    if (text.size() < suffix.size()) return false;
    text.replace(text.size() - suffix.size(), suffix.size(), suffix);
    return true;
}

std::string_view str_trim(std::string_view text, std::string_view chars) {
    return str_trim_right(str_trim_left(text, chars), chars);
}

std::string_view str_trim_left(std::string_view text, std::string_view chars) {
    return text.substr(std::min(text.find_first_not_of(chars), text.size()));
}

std::string_view str_trim_right(std::string_view text, std::string_view chars) {
    return text.substr(0, text.find_last_not_of(chars) + 1);  // npos + 1 is 0
}

size_t lib_first_pos_in(std::string_view text, std::string_view chars) {
    return std::find_first_of(text.begin(), text.end(), chars.begin(), chars.end()) - text.begin();
}

std::string_view str_until(std::string_view text, std::string_view chars) {
    return text.substr(0, lib_first_pos_in(text, chars));
}

text_halves str_cut(std::string_view text, char separator) {
    size_t at = text.find(separator);
    std::string_view before = take(text, at);
    return {before, text, at != text.npos};
}

std::string_view utf8_cut(std::string_view text, size_t n) {
    if (text.size() <= n) return text;
    auto leading_ones = [text](size_t at) { return size_t(std::countl_one(static_cast<unsigned char>(text[at]))); };
    // A byte with one leading 1 continues a character; a character's first byte has as many as it has bytes.
    size_t first = n;
    while (first > 0 && n - first < 3 && leading_ones(first) == 1) first--;
    bool splits = first + leading_ones(first) > n;
    return text.substr(0, splits ? first : n);
}

size_t utf8_length(std::string_view text) {
    return size_t(std::ranges::count_if(text, [](char byte) { return (byte & 0xc0) != 0x80; }));
}

std::string stringwidth(std::string_view text, size_t n) {
    return std::string(utf8_cut(text, n));
}

int str_to_int(std::string_view text) {
    return int(std::clamp<int64_t>(str_to_int64(text), INT_MIN, INT_MAX));
}

int64_t str_to_int64(std::string_view text) {
    text = str_trim_left(text, " \t\r\n\v\f");
    bool negative = text.starts_with('-');
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    int64_t number = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc::result_out_of_range)
        return negative ? INT64_MIN : INT64_MAX;
    return number;
}

int lib_is_num(std::string_view text) {
    return std::ranges::all_of(text, ascii_isdigit) ? str_to_int(text) : -1;
}

bool parse_line2(std::string_view text, int& a, int& b) {
    return parse_numbers(text, {&a, &b});
}

bool parse_line3(std::string_view text, int& a, int& b, int& c) {
    return parse_numbers(text, {&a, &b, &c});
}

bool parse_line4(std::string_view text, int& a, int& b, int& c, int& d) {
    return parse_numbers(text, {&a, &b, &c, &d});
}

bool parse_line5(std::string_view text, int& a, int& b, int& c, int& d, int& e) {
    return parse_numbers(text, {&a, &b, &c, &d, &e});
}

bool parse_line6(std::string_view text, int& a, int& b, int& c, int& d, int& e, int& f) {
    a = b = c = d = e = f = 0;
    if (!parse_numbers(text, {&a, &b, &c, &d, &e})) return false;
    parse_numbers(text, {&f});
    return true;
}

numbered_reply ok_split(std::string_view line) {
    text_piece number = token_next(line, white_space);
    text_piece rest = token_next(line, line_ends);
    if (!number || !rest) return {0, "Could not parse result"};
    return {str_to_int(*number), std::string(*rest)};
}

std::vector<std::string> str_fields(std::string_view text, char separator, size_t n) {
    std::vector<std::string> fields;
    if (!text.empty()) fields.resize(std::min<size_t>(std::ranges::count(text, separator) + 1, n));
    for (std::string& field : fields) field = take(text, text.find(separator));
    return fields;
}

std::string str_join(std::span<const std::string> pieces, std::string_view separator) {
    std::string result;
    for (const std::string& piece : pieces) {
        if (&piece != pieces.data()) result += separator;
        result += piece;
    }
    return result;
}

std::vector<std::string> token_split(std::string_view text, std::string_view separators, size_t n) {
    std::vector<std::string> tokens;
    while (text_piece token = token_next(text, separators)) {
        if (tokens.size() + 1 >= n) {
            dmsg("Too many tokens in this header line %lu %lu\n", tokens.size(), n);
            break;
        }
        tokens.emplace_back(*token);
    }
    return tokens;
}

std::vector<std::string> token_split2(std::string_view text, char separator, size_t n) {
    return token_split(text, {&separator, 1}, n);
}

std::vector<std::string> line_split(std::string_view text) {
    std::vector<std::string> lines;
    while (text_piece line = line_next(text)) lines.emplace_back(*line);
    return lines;
}

std::string get_word(std::string_view line, int k) {
    while (text_piece word = token_next(line, blanks))
        if (k-- <= 0) return std::string(*word);
    return "";
}

std::string lib_line_value(std::string_view line) {
    line.remove_prefix(lib_first_pos_in(line, blanks));
    return std::string(str_until(str_trim_left(line, blanks), line_ends));
}

text_piece token_next(std::string_view& rest, std::string_view separators) {
    rest = str_trim_left(rest, separators);
    return strtok_alt(rest, separators);
}

text_piece strtok_alt(std::string_view& rest, std::string_view separators) {
    if (rest.empty()) return std::nullopt;
    return take(rest, lib_first_pos_in(rest, separators));
}

text_piece strtok_alt2(std::string_view& rest, char separator) {
    if (rest.empty()) return std::nullopt;
    return take(rest, rest.find(separator));
}

text_piece line_next(std::string_view& rest) {
    text_piece line = strtok_alt2(rest, '\n');
    if (line) line = str_trim_right(*line, "\r");
    return line;
}

text_piece line_split_old(std::string_view& rest) {
    return token_next(rest, line_ends);
}

text_piece get_line(std::string_view& rest) {
    if (rest.empty()) return std::nullopt;
    std::string_view line = str_until(rest, line_ends);
    rest.remove_prefix(line.size());
    for (char optional_end : {'\r', '\r', '\n'})
        if (rest.starts_with(optional_end)) rest.remove_prefix(1);
    return line;
}

text_piece get_line_lf(std::string_view& rest) {
    size_t end = rest.find('\n');
    if (end == rest.npos) return std::nullopt;
    return take(rest, end);
}

int str_hash(std::string_view text, int n) {
    uint32_t hash = 0;
    for (char c : text) {
        hash = (hash << 4) + signed_byte(c);
        uint32_t top = hash & 0xF0000000;
        hash ^= top >> 24 ^ top;
    }
    return int(hash % uint32_t(n));
}

int str_hash_old(std::string_view text, int n) {
    uint32_t hash = 0;
    for (uint32_t i = 0; i < text.size(); i++) {
        uint32_t c = signed_byte(ascii_lower(text[i]));
        hash = 12437 * c * hash + c + 255313 + 11533 * i;
    }
    return magnitude_modulo(hash, n);
}

int str_hash2(std::string_view text, int n) {
    uint32_t hash = 0;
    for (char letter : text) {
        uint32_t c = signed_byte(ascii_lower(letter));
        hash = uint32_t(int32_t(12437 * c * hash + c + 255313) % n);
    }
    return magnitude_modulo(hash, n);
}

int str_hash3(std::string_view text, int n) {
    uint32_t sum = 0;
    for (uint32_t i = 0; i < text.size(); i++) sum += signed_byte(text[i]) * 8 * i;
    return magnitude_modulo(sum, n);
}
