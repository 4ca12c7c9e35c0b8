// The rules that choose among the mails of a mailbox:
//
//     rules     = "not " rules  |  "(" rules ")" [" and " rules | " or " rules]  |  condition
//     condition = "*"  |  header ":" text that its value holds, in any case
#include <algorithm>

#include "base/lang_get.h"
#include "base/lib_text.h"
#include "mail_news/mailbox_account.h"
#include "outbox/mail_text.h"
#include "web/lang.h"

namespace {

constexpr int most_groups = 19, deepest_nesting = 4;
constexpr const char* translated_headers[] = {lang_mark("subject:"), lang_mark("from:"), lang_mark("to:")};

bool is_word(std::string_view text, const char* word) {
    return equal_nocase(text, word) || equal_nocase(text, lang_get(word));
}

std::string value_of(const mail_text& mail, std::string_view name) {
    if (name.empty()) return "";
    if (!mail_has_header(mail, name))
        for (const char* header : translated_headers)
            if (is_word(std::string(name) + ":", header)) return mail_header(mail, str_until(header, ":"));
    return mail_header(mail, name);
}

bool check_email_rule_match(std::string_view condition, const mail_text& mail) {
    if (condition.empty() || condition.starts_with('*')) return true;
    auto [name, pattern, has_colon] = str_cut(condition, ':');
    const std::string value = has_colon ? value_of(mail, name) : "";
    if (pattern.starts_with(' ')) pattern.remove_prefix(1);
    return !value.empty() && (pattern == "*" || strstri(value, pattern));
}

// Where the parenthesis with which the text begins is closed; npos when it is not.
size_t group_end(std::string_view text) {
    int depth = 0;
    for (size_t at = 0; at < text.size(); at++)
        if ((depth += (text[at] == '(') - (text[at] == ')')) == 0) return at;
    return text.npos;
}

bool check_email_match_rules(std::string_view rules, const mail_text& mail) {
    rules = str_trim_left(rules, " ");
    if (const text_halves first = str_cut(rules, ' '); first.found && is_word(first.before, lang_mark("not")))
        return !check_email_match_rules(first.after, mail);
    if (!rules.starts_with('(')) return check_email_rule_match(rules, mail);

    const size_t end = group_end(rules);
    if (end == rules.npos) return false;
    const bool group = check_email_match_rules(rules.substr(1, end - 1), mail);
    const auto [word, rest, has_rest] = str_cut(str_trim_left(rules.substr(std::min(end + 2, rules.size())), " "), ' ');
    if (has_rest && is_word(word, lang_mark("and"))) return group && check_email_match_rules(rest, mail);
    if (has_rest && is_word(word, lang_mark("or"))) return group || check_email_match_rules(rest, mail);
    return group;
}

bool is_too_intricate(std::string_view rules) {
    int depth = 0;
    for (const char c : rules)
        if ((depth += (c == '(') - (c == ')')) > deepest_nesting) return true;
    return std::ranges::count(rules, '(') > most_groups;
}

}  // namespace

bool check_email_match_msg(std::string_view rules, const mail_text& mail) {
    return !is_too_intricate(rules) && check_email_match_rules(rules, mail);
}
