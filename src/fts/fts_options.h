// fts_options.h: where the full-text index lies and how it is made. Server and indexer each read this for themselves,
// from fts/fts.conf and, for what that does not set, from their own settings.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

// By their numbers on the indexer's command line.
enum class fts_option {
    headers,
    item_words,
    word_max,
    word_total,
    index_time,
    max_groups,
    index_numbers,
    index_asian,
    index_all,
    log_level,
    min_substring_lengths,
    substring_lengths,
};
constexpr int fts_option_count = 12;

using fts_lookup = std::function<std::string(int option)>;  // "" when the program has no value for it

struct fts_options {
    std::string dir;  // <data>/fts

    std::vector<std::string> headers;  // the beginnings of the header lines that are indexed
    int item_words = 0;                // one more than this many tokens of a body are taken
    int word_max = 0;                  // a rewrite forgets a word that is in more than this percentage of the items
    int wtotal = 0;                    // the slots of one word that are read for a search, and kept by a rewrite
    bool index_time = false;           // postings have a day
    int max_groups = 0;                // group ids lie below it
    bool index_numbers = false;        // digits belong to words
    bool index_asian = false;          // so do the bytes above 127, and most punctuation
    size_t min_substring_length = 1;   // of a term that is looked for inside words
    std::vector<size_t> substring_lengths;  // of the parts of words that are indexed too
};

fts_options fts_read_ini(const std::string& dir, const fts_lookup& lookup);

std::string fts_dir(const fts_options& options, std::string_view name);  // the path of one of its files
std::string fts_point_path(const fts_options& options);                  // that of the postings

inline bool fts_validgid(const fts_options& options, int gid) {
    return gid >= 0 && gid < options.max_groups;
}
