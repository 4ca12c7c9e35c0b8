// fts_search.h: answers a query from the index files, which stay open for the next. Each term reads at most `wtotal`
// postings, the oldest of its word; but a part of a word is looked for in the list of all words.
#pragma once

#include <ctime>
#include <functional>
#include <string>
#include <vector>

#include "fts/fts_options.h"

enum class fts_order { score = 1, date = 2, group = 3 };

struct fts_query {
    std::vector<std::string> terms;  // as the user wrote them; the first weighs most
    bool match_all = false;
    bool substring = false;        // a term that is long enough also matches inside words
    time_t since = 0, before = 0;  // taken as whole days, both included; 0 is no limit
    fts_order order = fts_order::score;
    int from = 0, to = 0;  // the ranks wanted, from 0, both included

    std::function<bool(int gid)> may_search;            // asked once for each group that has a hit
    std::function<bool(int gid, int number)> is_valid;  // asked in rank order, as far as `to` needs it
};

struct fts_hit {
    int gid, number;
    int score;  // an item that has more of the terms is given 200 for each term of the query, for each further one
    int day;    // since 1970; 0 in an index without days
};

struct fts_result {
    std::vector<fts_hit> hits;
    int num_matches = 0;  // of all ranks; those beyond `to` have not been asked whether they are valid
};

// In steps, so that the caller can serve others between them. Each does some of the work, and goes on until `is_over`
// says true. False when `result` is complete; until then it must stay where it is.
using fts_steps = std::function<bool(const std::function<bool()>& is_over)>;
fts_steps fts_search(const fts_options& options, fts_query query, fts_result& result);
void fts_search_release();  // closes the files, of which the indexer may have replaced some
