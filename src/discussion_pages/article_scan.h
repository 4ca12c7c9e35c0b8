// article_scan.h: choosing the articles, or the files, of one page of a group's list.
//
// A filter may pass over a million articles before the page is full, so the scan goes in turns (web/turns.h). It needs
// no request: all that it asks about its reader is in its query.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "discussions/item_access.h"
#include "discussions/thread.h"

struct turn;

// ---- Words to look for, in any case

struct search_words {
    std::vector<std::string> words;
    bool match_all = false;
};
search_words cmd_search_start(std::string_view text, bool match_all);      // takes the first ten
bool cmd_search_match(const search_words& search, std::string_view text);  // without words, every text does

// ---- The scan

struct article_filter {
    bool show_read = true;
    bool only_waiting = false;  // for a moderator
    bool unread_threads_only = false, watched_only = false, show_ignored = false;
    search_words search;
    double min_rating = -1;  // articles with a lower average are left out
};
bool cmd_item_min_rating_test(double min_rating, const idx_item& item);  // true: it is left out

struct article_query {
    int gid = 0;
    item_viewer viewer;
    article_filter filter;
    bool files = false;   // positions are the ids of files, and a row is a file with its article
    int start = 0;        // the first position to look at; one outside the group's range counts as the nearest
    bool upward = false;  // towards the newer ones
    int page_size = 0;
};

struct article_scan {
    explicit article_scan(article_query wanted);

    article_query query;
    thread_list rows;     // the last one taken is the first
    bool isless = false;  // more would follow above the page,
    bool ismore = false;  // and below it
    bool rating_hid_some = false;

    int first = 0, last = 0;  // the range
    int position = 0;
    bool turned = false;  // it only looks for one more, on the other side of the start
};
bool article_scan_turn(article_scan& scan, const turn& time);  // false when it is complete

int article_position(const thread_node& row);

// The thread of that article, as far as the viewer may see it and at most 500 each way; the latest is the first.
thread_list article_thread(int gid, const idx_item& item, const item_viewer& viewer, double min_rating);
