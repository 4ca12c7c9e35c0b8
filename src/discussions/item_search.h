// item_search.h: finding articles by their words, among those that one user may see.
#pragma once

#include <ctime>
#include <memory>
#include <string>
#include <vector>

#include "discussions/item_record.h"
#include "web/turns.h"

enum class search_field { anywhere = 0, subject = 1, author = 2 };
enum class search_order { score, date, group };

struct item_query {
    int hid = 0, uid = 0;  // who asks
    std::string words;     // what stands between double quotes is one term
    bool match_all = false, partial_words = false;
    search_field field = search_field::anywhere;
    std::string groups;        // wildcard patterns for their titles; empty for all
    bool exact_group = false;  // or else the title or news name of one
    time_t since = 0, before = 0;
    search_order order = search_order::score;
    int from = 0, count = 0;  // the ranks wanted, from 0
};

struct found_item {
    int gid;
    idx_item item;
    int score;
};

struct found_items {
    std::vector<found_item> items;
    bool is_more = false;
    int num_matches = 0;  // exact on the last page; before it, some that will not be shown may be counted
};

// Only accepted articles of discussion groups are found, never a chat line. `found` is complete when the work is done.
turn_work item_search(item_query query, const std::shared_ptr<found_items>& found);
