// The encodings for records, URLs, scripts and mail; those for pages are in lib_html.cpp.
#include "base/lib_encode.h"

#include <algorithm>

#include "base/escapes.h"
#include "base/lib_text.h"
#include "base/safe.h"

namespace {

constexpr escape_table record_escapes = {{'\n', "\\n"}, {'\r', "\\r"}, {':', "\\c"}, {'|', "\\b"}, {'\\', "\\\\"}};
constexpr escape_table bar_escapes = {{'\r', "\310"}, {'\n', "\311"}, {'|', "\312"}};
constexpr escape_table bar_unescapes = {{'\310', "\r"}, {'\311', "\n"}, {'\312', "|"}};
constexpr escape_table script_escapes = {{'\\', "\\\\"}, {'"', "\\\""}, {'\r', "\\r"}, {'\n', "\\n"}};
constexpr escape_table c_escapes = script_escapes.with({{'\f', "\\f"}, {'\b', "\\b"}, {'\t', "\\t"}, {'\'', "\\'"}});

constexpr std::string_view ellipsis = "...";

// The character that a backslash and `letter` stand for in a record.
char record_unescape(char letter) {
    switch (letter) {
    case 'n': return '\n';
    case 'r': return '\r';
    case 'c': return ':';
    case 'b': return '|';
    // The escaped backslash itself is decoded here, along with letters that have no meaning of
    // their own.
    default: return '\\';
    }
}

void append_hex(std::string& out, std::string_view mark, unsigned char byte) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    out += mark;
    out += digits[byte / 16];
    out += digits[byte % 16];
}

}  // namespace

std::string lib_string_encode(std::string_view text) {
    return record_escapes.apply(text);
}

std::string lib_line_encode(std::string_view text, size_t size) {
    size_t taken = 0;
    // Counts in written how long the encoded form gets. A step adds at most 2 and starts only at
    // size - 4 or below, so the end is at most size - 2: 8 for a size of 10. Adding 3 on the left,
    // instead of subtracting it from size, keeps a tiny size from wrapping round; up to 3 the
    // result is empty.
    for (size_t written = 0; taken < text.size() && written + 3 < size; taken++)
        written += record_escapes[text[taken]] ? 2 : 1;
    return lib_string_encode(utf8_cut(text, taken));
}

std::string lib_string_encode2(std::string_view text) {
    return lib_line_encode(text, text_buffer_size - 1);
}

std::string lib_string_decode(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    // Each round consumes an escape whole, so an escaped backslash followed by an "n" stays those
    // two characters and does not become a line feed. A lone backslash at the very end has no
    // partner: it stops the loop and is kept.
    for (size_t at; (at = text.find('\\')) != text.npos && at + 1 < text.size(); text.remove_prefix(at + 2))
        result.append(text, 0, at).push_back(record_unescape(text[at + 1]));
    result += text;
    return result;
}

std::string lib_string_decode_old(std::string_view text) {
    return lib_string_decode(text);
}

std::string lib_line_decode(std::string_view text) {
    return lib_string_decode(text);
}

std::optional<std::string> strtok_alt_and_decode(std::string_view& rest, char separator) {
    text_piece field = strtok_alt2(rest, separator);
    if (!field) return std::nullopt;
    return lib_string_decode(*field);
}

std::vector<std::string> lib_fields_decode(std::string_view record, char separator, size_t n) {
    // The record is split before its fields are decoded. In the other order a separator that was
    // escaped inside a field would split that field.
    std::vector<std::string> fields = str_fields(record, separator, n);
    for (std::string& field : fields)
        if (str_contains(field, "\\")) field = lib_string_decode(field);
    return fields;
}

std::string bar_encode(std::string_view text) {
    return bar_escapes.apply(text);
}

std::string bar_decode(std::string_view text) {
    return bar_unescapes.apply(text);
}

bool lib_should_ref_encode(char c) {
    return !ascii_isalnum(c);
}

std::string lib_encode(std::string_view text) {
    std::string result;
    for (char c : text) {
        // The blank has to be tested first, because lib_should_ref_encode is true for it as well:
        // "a b&c" becomes "a+b%26c".
        if (c == ' ')
            result += '+';
        else if (lib_should_ref_encode(c))
            append_hex(result, "%", c);
        else
            result += c;
    }
    return result;
}

std::string make_c_string(std::string_view text) {
    return c_escapes.apply(text);
}

std::string make_c_string2(std::string_view text) {
    std::string result;
    for (char c : text) {
        if (const char* escape = script_escapes[c])
            result += escape;
        else if (static_cast<unsigned char>(c) < ' ' || c == '\x7F')
            append_hex(result, "\\x", c);
        else
            result += c;
    }
    return result;
}

std::string encode_base64(std::string_view data) {
    constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    // Filled with "=" beforehand, so the padding is simply what the loop and the last step do not
    // overwrite. The single byte "A" gives 16 from its upper six bits and 16 from the two left
    // over, moved up by four: "QQ==".
    std::string result((data.size() + 2) / 3 * 4, '=');
    auto out = result.begin();
    uint32_t bits = 0;
    int pending = 0;  // the low bits that are not written yet
    for (unsigned char byte : data) {
        bits = bits << 8 | byte;
        for (pending += 8; pending >= 6; pending -= 6) *out++ = alphabet[bits >> (pending - 6) & 63];
    }
    if (pending > 0) *out = alphabet[bits << (6 - pending) & 63];
    return result;
}

std::string lib_truncate(std::string_view text, size_t n) {
    return stringwidth(text, n);
}

std::string lib_to_len(std::string_view text, size_t n) {
    return n > ellipsis.size() ? lib_make_length(text, n) : std::string(text);
}

std::string lib_make_length(std::string_view text, size_t n) {
    // A text that fits is left whole, and so is one with an n too small for the dots. "abcdefgh"
    // with an n of 6 keeps three bytes and becomes "abc...".
    if (n < ellipsis.size() || n >= text.size()) return std::string(text);
    return lib_truncate(text, n - ellipsis.size()).append(ellipsis);
}
