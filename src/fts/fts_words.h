// fts_words.h: from a text to the words that stand for it in the index, with their weights. A query goes the same way,
// so it finds what was written as it is written. Texts are UTF-8; the capitals of Latin-1 are folded like A to Z, and
// inverted marks, typographic quotes, dashes and spaces part words as their ASCII kin do.
#pragma once

#include <array>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fts/fts_format.h"
#include "fts/fts_options.h"

// What each byte becomes in a word; 0 for one that ends it.
using fts_xtable = std::array<char, 256>;
fts_xtable fts_table_init(const fts_options& options);

struct fts_fixed_word {
    fts_word word;
    bool accepted;  // it is neither too short nor too long to be indexed
};
fts_fixed_word fts_fix_word(const fts_xtable& table, std::string_view token);

std::string fts_fold(std::string_view text);  // only the change to lower case

struct fts_weighted_word {
    fts_word word;
    int weight;
};
struct fts_document {
    time_t date = 0;                       // of its Date header; 0 without a valid one
    std::vector<fts_weighted_word> words;  // one for each occurrence
};
// Of header lines, an empty line and a body. `document` is reused for its memory.
void fts_read_document(const fts_options& options, const fts_xtable& table, std::string_view text,
                       fts_document& document);

// ---- Queries. What stands between double quotes is one term; characters joined to an opening quote are dropped.

constexpr size_t fts_max_terms = 20;

std::vector<std::string> split_terms(std::string_view text);      // where texts are split into tokens
std::vector<std::string> fts_split_terms(std::string_view text);  // a pattern for groups: at commas, stops and blanks
// Whether the title, or one of its words, fits one of the wildcard patterns. No pattern at all lets every title pass.
bool fts_title_matches(const std::vector<std::string>& patterns, std::string_view title);
