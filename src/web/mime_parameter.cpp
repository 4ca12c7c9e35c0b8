#include "web/mime_parameter.h"

#include <vector>

#include "base/lib_text.h"
#include "web/charset.h"
#include "web/form.h"

namespace {

constexpr size_t max_header_bytes = 8000, most_pieces = 100;

struct parameter {
    std::string_view name;
    std::string value;
};

// A quoted text may go on in the next lines. One without its second quote ends with its line.
std::string take_quoted(std::string_view& rest) {
    rest.remove_prefix(1);
    std::string value;
    for (size_t at = 0; at < rest.size(); at++) {
        if (rest[at] == '"') {
            rest.remove_prefix(at + 1);
            return value;
        }
        if (rest[at] == '\\' && at + 1 < rest.size() && (rest[at + 1] == '"' || rest[at + 1] == '\\')) at++;
        if (rest[at] != '\r' && rest[at] != '\n') value += rest[at];
    }
    value = str_until(rest, "\r\n");
    rest.remove_prefix(value.size());
    return value;
}

// A word goes up to the next semicolon, and may have blanks in it, unless another parameter follows.
std::string take_word(std::string_view& rest) {
    std::string_view word = str_until(rest, ";\r\n");
    const size_t blank = word.find_first_of(" \t");
    if (word.find('=', std::min(blank, word.size())) != word.npos) word = word.substr(0, blank);
    rest.remove_prefix(word.size());
    return std::string(str_trim(word));
}

std::vector<parameter> parameters_of(std::string_view header) {
    std::vector<parameter> parameters;
    std::string_view rest = header.substr(0, max_header_bytes);
    while (true) {
        const size_t equals = rest.find('=');
        if (equals == rest.npos) return parameters;
        const std::string_view before = str_trim_right(rest.substr(0, equals));
        const size_t name_at = before.find_last_of("; \t\r\n");
        const std::string_view name = before.substr(name_at == before.npos ? 0 : name_at + 1);
        rest = str_trim_left(rest.substr(equals + 1));
        parameters.push_back({name, rest.starts_with('"') ? take_quoted(rest) : take_word(rest)});
    }
}

const std::string* find(const std::vector<parameter>& parameters, std::string_view name) {
    for (const parameter& each : parameters)
        if (equal_nocase(each.name, name)) return &each.value;
    return nullptr;
}

// Of the coded pieces the first begins with the character set and the language, each ended by an apostrophe.
struct coded_text {
    std::string_view charset;
    std::string bytes;

    void add(std::string_view piece, bool is_coded) {
        const text_halves set = str_cut(piece, '\''), language = str_cut(set.after, '\'');
        const bool names_charset = is_coded && charset.empty() && bytes.empty() && language.found;
        if (names_charset) charset = set.before;
        std::string text(names_charset ? language.after : piece);
        if (is_coded) unescape_url(text);
        bytes += text;
    }
};

}  // namespace

std::string mime_parameter(std::string_view header, std::string_view name) {
    const std::vector<parameter> parameters = parameters_of(header);
    const std::string starred = std::string(name) + "*";
    coded_text text;
    if (const std::string* whole = find(parameters, starred)) text.add(*whole, true);
    for (size_t n = 0; n < most_pieces && text.bytes.size() < max_header_bytes; n++) {
        const std::string numbered = starred + std::to_string(n);
        const std::string *coded = find(parameters, numbered + "*"), *plain = find(parameters, numbered);
        if (!coded && !plain) break;
        text.add(coded ? *coded : *plain, coded);
    }
    if (!text.bytes.empty()) return mime_to_utf8(text.bytes, text.charset).value_or(text.bytes);
    const std::string* plain = find(parameters, name);
    return plain ? *plain : "";
}
