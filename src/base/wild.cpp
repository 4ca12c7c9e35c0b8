#include "base/wild.h"

namespace {

// Takes a set off the front of the pattern, which begins after its "[". A set that is never closed holds nothing.
bool take_set(std::string_view& pattern, char wanted) {
    bool negated = pattern.starts_with('^');
    if (negated) pattern.remove_prefix(1);
    size_t close = pattern.find(']', 1);  // a "]" that comes first is a member
    if (close == pattern.npos) return false;
    std::string_view set = pattern.substr(0, close);
    pattern.remove_prefix(close + 1);

    auto value = [](char c) { return static_cast<signed char>(c); };
    bool member = false;
    for (size_t i = 0; i < set.size(); i++) {
        if (set[i] == '-' && i > 0 && i + 1 < set.size()) {
            member |= value(set[i - 1]) <= value(wanted) && value(wanted) <= value(set[i + 1]);
            i++;
        } else {
            member |= set[i] == wanted;
        }
    }
    return member != negated;
}

// Takes what stands for one character off the front of the pattern.
bool take_one(std::string_view& pattern, char wanted) {
    char first = pattern.front();
    pattern.remove_prefix(1);
    if (first == '?') return true;
    if (first == '[') return take_set(pattern, wanted);
    if (first != '\\') return first == wanted;
    if (!pattern.starts_with(wanted)) return false;
    pattern.remove_prefix(1);
    return true;
}

}  // namespace

// Only the last star is ever tried again, so a pattern from outside costs no more than the two lengths multiplied.
wild_result domatch(std::string_view text, std::string_view pattern) {
    bool after_star = false;
    std::string_view retry_text, retry_pattern;
    while (!text.empty() || !pattern.empty()) {
        if (pattern.starts_with('*')) {
            pattern.remove_prefix(1);
            if (pattern.empty()) break;
            after_star = true;
            retry_text = text;
            retry_pattern = pattern;
        } else if (text.empty()) {
            return wild_result::text_too_short;
        } else if (!pattern.empty() && take_one(pattern, text.front())) {
            text.remove_prefix(1);
        } else if (after_star) {
            retry_text.remove_prefix(1);
            text = retry_text;
            pattern = retry_pattern;
        } else {
            return wild_result::mismatch;
        }
    }
    return wild_result::match;
}

bool match_wild(std::string_view pattern, std::string_view text) {
    return domatch(text, pattern) == wild_result::match;
}
