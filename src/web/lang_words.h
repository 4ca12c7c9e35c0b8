// lang_words.h: rules that change a word throughout the translations of one language, such as "friends" to
// "contacts". The loader collects them and applies them to each translation that it reads.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct word_rule {
    std::string word, replacement;
    bool match_case;
};

using word_rules = std::vector<word_rule>;

constexpr size_t max_word_rules = 10000;

// Both ignore a rule of any other form, and those beyond max_word_rules.
void replace_word_add(word_rules& rules, std::string_view rule, bool match_case);  // word rest, or "some words" rest
void replace_word_add_setting(word_rules& rules, std::string_view value);          // "word"->"replacement"

// Replaces whole words, but none inside a ||template variable|| or a name_of_a_setting. A capital first letter stays a
// capital.
std::string replace_word_check(const word_rules& rules, std::string_view text);

// The words of the setting english_replace_words, in an English text that is no phrase: a piece of a help page, or a
// setting's help. Tags, variables and file names stay as they are.
std::string site_words(std::string_view page);
