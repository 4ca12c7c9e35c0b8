// Finding the phrases in one file: in C++ source by the calls that translate, elsewhere by their $$ marks.
#include <algorithm>
#include <charconv>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "web/lang_phrases.h"
#include "web/lang_table.h"

namespace {

enum class phrase_kind { plain, format, either };

struct translating_call {
    std::string_view name;
    phrase_kind kind;
};

constexpr translating_call server_calls[] = {
    {"lang_get", phrase_kind::plain},      {"lang_getf", phrase_kind::format},  {"lang_nsprintf", phrase_kind::format},
    {"lang_stringf", phrase_kind::format}, {"cmd_ok_lang", phrase_kind::plain}, {"cmd_ok_langf", phrase_kind::format},
    {"lang_mark", phrase_kind::either},
};

constexpr translating_call client_calls[] = {
    {"lang_get", phrase_kind::plain},    {"alang_get", phrase_kind::plain},  {"LangAnsiStringf", phrase_kind::format},
    {"alang_getf", phrase_kind::format}, {"lang_getf", phrase_kind::format}, {"lang_stringf", phrase_kind::format},
    {"lang_record", phrase_kind::plain},
};

// The names of the time entries in the client's phrase file, which no phrase may take.
constexpr std::string_view bad_phrases[] = {"time_am", "time_pm", "time_sep", "time_24"};

struct scan_position {
    const std::string& file;
    int line_number;
    std::string_view line;
};

void lang_build_error(const scan_position& at, const char* message) {
    const bool is_client_translator =
        at.file.starts_with("cl/") && lib_stri_begins_with(lib_file_name(at.file), "Lang");
    if (is_client_translator || str_contains(at.line, "||percent_used||%")) return;
    wmsg("Error parsing %s line %d: %s [%s]\n", at.file.c_str(), at.line_number, message, std::string(at.line).c_str());
}

void add_found(phrase_list& list, const scan_position& at, const std::string& phrase, phrase_kind kind,
               phrase_use use) {
    if (!phrase.empty() && kind != phrase_kind::either && (kind == phrase_kind::format) != str_contains(phrase, "%"))
        lang_build_error(at, "Wrong format type phrase");
    lang_phrase_add(list, phrase, use);
}

// C++ source. It is read as tokens, not as lines: the formatter is free to break a call anywhere, and what looks like
// a comment or a call inside a literal is none.

enum class token_kind { word, literal, raw_literal, other };

struct token {
    token_kind kind;
    std::string_view text;  // of a literal: what stands between its quotes
    int line_number;
};

bool is_word_character(char c) {
    return ascii_isalnum(c) || c == '_';
}

// The length of the word or number with which the code begins. The apostrophes of 1'000 open no character literal.
size_t word_length(std::string_view code) {
    const bool is_number = ascii_isdigit(code[0]);
    return std::ranges::find_if_not(code, [&](char c) { return is_word_character(c) || (is_number && c == '\''); }) -
           code.begin();
}

// Where the quote with which the code begins is closed, or else its line ends.
size_t closing_quote(std::string_view code) {
    size_t at = 1;
    while (at < code.size() && code[at] != code[0] && code[at] != '\n') at += code[at] == '\\' ? 2 : 1;
    return std::min(at, code.size());
}

struct lexeme {
    size_t length;  // may reach beyond the end of the code
    token_kind kind = token_kind::other;
    std::string_view text;  // empty for white space and comments
};

lexeme next_lexeme(std::string_view code) {
    const auto find = [&](std::string_view end, size_t from) { return std::min(code.find(end, from), code.size()); };
    if (lib_isspace(code[0])) return {1};
    if (code.starts_with("//")) return {find("\n", 2)};
    if (code.starts_with("/*")) return {find("*/", 2) + 2};
    if (code.starts_with("R\"") && str_contains(code, "(")) {
        const size_t start = find("(", 2) + 1;
        const std::string closing = ")" + std::string(code.substr(2, start - 3)) + '"';
        const size_t end = find(closing, start);
        return {end + closing.size(), token_kind::raw_literal, code.substr(start, end - start)};
    }
    if (code[0] == '"') return {closing_quote(code) + 1, token_kind::literal, code.substr(1, closing_quote(code) - 1)};
    if (code[0] == '\'') return {closing_quote(code) + 1, token_kind::other, code.substr(0, 1)};
    if (is_word_character(code[0])) return {word_length(code), token_kind::word, code.substr(0, word_length(code))};
    return {1, token_kind::other, code.substr(0, 1)};
}

std::vector<token> tokens_of(std::string_view code) {
    std::vector<token> tokens;
    for (int line_number = 1; !code.empty();) {
        const lexeme next = next_lexeme(code);
        if (next.kind != token_kind::other || !next.text.empty()) tokens.push_back({next.kind, next.text, line_number});
        const std::string_view taken = code.substr(0, next.length);
        line_number += std::ranges::count(taken, '\n');
        code.remove_prefix(taken.size());
    }
    return tokens;
}

// Takes the escape whose backslash has just been read, and gives it as a phrase file can hold it.
std::string take_escape(std::string_view& rest) {
    constexpr std::string_view letters = "abfnrtv", characters = "\a\b\f\n\r\t\v";
    const bool is_hex = rest.starts_with('x');
    const std::string_view digits = is_hex ? rest.substr(1) : rest.substr(0, 3);
    unsigned code = 0;
    const auto number = std::from_chars(digits.data(), digits.data() + digits.size(), code, is_hex ? 16 : 8);
    if (number.ec == std::errc()) {
        rest.remove_prefix(number.ptr - rest.data());
        return slash_encode(std::string(1, static_cast<char>(code)));
    }
    const char letter = rest[0];
    rest.remove_prefix(1);
    if (letter == '\n') return "";
    if (letter == '"') return "\\\"";
    const size_t known = letters.find(letter);
    return slash_encode(std::string(1, known == letters.npos ? letter : characters[known]));
}

std::string phrase_of(const token& literal) {
    if (literal.kind == token_kind::raw_literal) return slash_encode(literal.text);
    std::string phrase;
    for (std::string_view rest = literal.text; !rest.empty();) {
        const text_halves escape = str_cut(rest, '\\');
        phrase += escape.before;
        rest = escape.after;
        if (!rest.empty()) phrase += take_escape(rest);
    }
    return phrase;
}

// The literals of the first argument that has any of its own: both of `many ? "a" : "b"`, and adjacent ones as one.
// The tokens begin behind the call's opening parenthesis.
std::vector<std::string> phrases_of_call(std::span<const token> tokens) {
    std::vector<std::string> phrases;
    int depth = 0;
    bool after_literal = false;
    for (const token& each : tokens) {
        const bool is_literal =
            depth == 0 && (each.kind == token_kind::literal || each.kind == token_kind::raw_literal);
        if (is_literal && !after_literal) phrases.emplace_back();
        if (is_literal) phrases.back() += phrase_of(each);
        after_literal = is_literal;
        if (each.kind != token_kind::other) continue;
        if (str_contains("([{", each.text)) depth++;
        if (str_contains(")]}", each.text)) depth--;
        if (depth < 0 || (depth == 0 && each.text == "," && !phrases.empty())) break;
    }
    return phrases;
}

// ---- Templates

void scan_marked_line(phrase_list& list, const scan_position& at, phrase_use use) {
    constexpr std::string_view mark = "$$";
    for (size_t start = at.line.find(mark); start != at.line.npos;) {
        start += mark.size();
        const size_t end = at.line.find(mark, start);
        if (end == at.line.npos) lang_build_error(at, "No matching phrase terminator");
        add_found(list, at, slash_encode(at.line.substr(start, end - start)), phrase_kind::plain, use);
        start = end == at.line.npos ? end : at.line.find(mark, end + mark.size());
    }
}

}  // namespace

void lang_phrase_add(phrase_list& list, const std::string& phrase, phrase_use use) {
    if (phrase.empty() || std::ranges::count(bad_phrases, phrase) > 0) return;
    const auto [known, is_new] = list.positions.try_emplace(slash_decode(phrase), list.phrases.size());
    if (is_new) list.phrases.push_back({phrase});
    std::string& letters = list.phrases[known->second].letters;
    letters = lang_usage_of(letters + static_cast<char>(use));
}

void lang_scan_source(phrase_list& list, const std::string& file, std::string_view code, phrase_use use) {
    using call_table = std::span<const translating_call>;
    const call_table calls = use == phrase_use::client ? call_table(client_calls) : call_table(server_calls);
    const std::vector<std::string> lines = line_split(code);
    const std::vector<token> tokens = tokens_of(code);
    for (size_t i = 0; i + 1 < tokens.size(); i++) {
        const token &name = tokens[i], &next = tokens[i + 1];
        if (name.kind != token_kind::word || next.kind != token_kind::other || next.text != "(") continue;
        const auto call = std::ranges::find(calls, name.text, &translating_call::name);
        if (call == calls.end()) continue;
        for (const std::string& phrase : phrases_of_call(std::span(tokens).subspan(i + 2)))
            add_found(list, {file, name.line_number, lines[name.line_number - 1]}, phrase, call->kind, use);
    }
}

void lang_scan_template(phrase_list& list, const std::string& file, std::string_view text, phrase_use use) {
    const bool has_comments = use != phrase_use::server;  // a mail has none
    std::string joined;
    for (int line_number = 1; const auto line = line_next(text); line_number++) {
        if (has_comments && line->starts_with('#') && !line->starts_with("##")) continue;
        joined += *line;
        if (line->ends_with('\\')) {
            joined.pop_back();
            if (!text.empty()) continue;
        }
        scan_marked_line(list, {file, line_number, joined}, use);
        joined.clear();
    }
}
