#include "web/lang_words.h"

#include <algorithm>
#include <cstring>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "core/ini.h"

namespace {

// "&" belongs to its word: it marks the shortcut key in a caption of the desktop client. So does "_", in the name of a
// setting.
bool is_word_space(char c) {
    return !ascii_isalnum(c) && c != '&' && c != '_';
}

bool add_rule(word_rules& rules, std::string_view word, std::string_view replacement, bool match_case) {
    if (word.empty() || rules.size() >= max_word_rules) return false;
    rules.push_back({std::string(word), std::string(replacement), match_case});
    return true;
}

bool matches(const word_rule& rule, std::string_view text) {
    if (!(rule.match_case ? text.starts_with(rule.word) : lib_stri_begins_with(text, rule.word))) return false;
    return text.size() == rule.word.size() || is_word_space(text[rule.word.size()]);
}

std::string replacement_of(const word_rule& rule, std::string_view found) {
    if (rule.word == rule.replacement) return std::string(found);
    std::string text = rule.replacement;
    const bool capitalised = found[0] != rule.word[0] && found[0] == ascii_upper(rule.word[0]);
    if (capitalised && !text.empty()) text[0] = ascii_upper(text[0]);
    return text;
}

// Tries every rule once at the front of `rest`, each behind what the ones before it took. False when none matched.
bool apply_rules(const word_rules& rules, std::string_view& rest, std::string& out) {
    const size_t size_before = rest.size();
    for (const word_rule& rule : rules) {
        if (!matches(rule, rest)) continue;
        out += replacement_of(rule, rest.substr(0, rule.word.size()));
        rest.remove_prefix(rule.word.size());
    }
    return rest.size() != size_before;
}

// The length of what stands at the front and is no prose, else 0.
size_t other_than_prose(std::string_view text) {
    for (const auto& [open, close] : {std::pair{"<", ">"}, {"||", "||"}})
        if (text.starts_with(open)) {
            const size_t end = text.find(close, strlen(open));
            return end == text.npos ? text.size() : end + strlen(close);
        }
    const size_t dot = std::ranges::find_if(text, is_word_space) - text.begin();
    const bool is_file_name = dot + 1 < text.size() && text[dot] == '.' && ascii_isalnum(text[dot + 1]);
    return is_file_name ? dot : 0;
}

}  // namespace

void replace_word_add(word_rules& rules, std::string_view rule, bool match_case) {
    const bool quoted = rule.starts_with('"');
    const size_t word_start = quoted ? 1 : 0;
    const size_t word_end = quoted ? rule.find('"', 2) : rule.find(' ');
    if (word_end == rule.npos) return;
    const size_t rest_start = word_end + (quoted ? 2 : 1);
    if (rest_start >= rule.size()) return;
    if (add_rule(rules, rule.substr(word_start, word_end - word_start), rule.substr(rest_start), match_case))
        pmsg("replace_add(%s,%s)\n", rules.back().word.c_str(), rules.back().replacement.c_str());
}

void replace_word_add_setting(word_rules& rules, std::string_view value) {
    const std::vector<std::string> pieces = str_fields(value, '"');
    if (pieces.size() >= 5 && pieces[2] == "->") add_rule(rules, pieces[1], pieces[3], false);
}

std::string replace_word_check(const word_rules& rules, std::string_view text) {
    if (rules.empty()) return std::string(text);
    std::string out;
    bool in_variable = false, at_word_start = true;
    while (!text.empty()) {
        const bool at_bars = text.starts_with("||");
        if (at_bars) in_variable = !in_variable;
        if (at_word_start && !at_bars && !in_variable && apply_rules(rules, text, out)) continue;
        const size_t taken = at_bars ? 2 : 1;
        out += text.substr(0, taken);
        at_word_start = is_word_space(text[0]);
        text.remove_prefix(taken);
    }
    return out;
}

std::string site_words(std::string_view page) {
    word_rules rules;
    for (const std::string& value : ini_multi(setting::english_replace_words)) replace_word_add_setting(rules, value);
    if (rules.empty()) return std::string(page);
    std::string out;
    // A piece of a page may begin within a tag.
    if (const size_t bracket = page.find_first_of("<>"); bracket != page.npos && page[bracket] == '>') {
        out = page.substr(0, bracket);
        page.remove_prefix(bracket);
    }
    size_t prose = 0;  // what has been passed and not yet written
    bool at_word_start = true;
    while (prose < page.size()) {
        const size_t other = at_word_start || !ascii_isalnum(page[prose]) ? other_than_prose(page.substr(prose)) : 0;
        if (other == 0) {
            at_word_start = !ascii_isalnum(page[prose++]);
            continue;
        }
        out += replace_word_check(rules, page.substr(0, prose));
        out += page.substr(prose, other);
        page.remove_prefix(prose + other);
        prose = 0;
        at_word_start = true;
    }
    return out + replace_word_check(rules, page);
}
