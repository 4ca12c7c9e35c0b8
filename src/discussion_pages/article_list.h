// article_list.h: a page of a group's list as the current request asks for it: alone, or beside what is open.
// It reads the reader's choices, has the scan made, and gives the page its variables and rows.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "discussion_pages/article_scan.h"

struct chan;

// ---- Which list. Every link and form of these pages carries it along.

struct article_view {
    int gid = 0;
    int page_top = 0;                                         // 0: the newest
    std::vector<std::pair<std::string, std::string>> filter;  // the fields of a search and of one-time filters
};
article_view article_view_from_form(int gid);

// For a visitor these are paths under /forums.
std::string article_list_ref(const article_view& view);
std::string article_ref(const article_view& view, int n);
std::string article_thread_ref(const article_view& view, int n);
// What the field "back" names: the "item" n, its "thread", or else the list.
std::string article_back_ref(int gid, int n);

// ---- The reader's choices

// Stores those that the request brings. False, and answered, when the disk refuses.
[[nodiscard]] bool cmd_check_group_options_changing(int gid);
bool cmd_show_group_recent_first();
bool cmd_user_thread_items();
bool cmd_group_show_ratings(int gid);
double cmd_items_min_rating(int gid);  // the lowest average that he wants to see; -1 for any

// ---- The list

enum class paging { stay, older, newer, newest };

struct article_list {
    article_view view;
    article_scan scan;                      // for a browser its rows are in the order in which they are shown
    int top_number = 0, bottom_number = 0;  // the articles at its ends, as they are shown
    int page_bottom = 0;
};

int article_page_size();

// The request may be parked before `show` is called, and then its variables are gone. He has passed disc_check.
void article_scan_make(chan& c, article_query query, const std::function<void(article_scan&)>& show);
void article_list_make(chan& c, int gid, paging move, const std::function<void(article_list&)>& show);
// The same for the list beside an article, where `show` gets null when he wants none there.
void article_list_make_beside(chan& c, int gid, const std::function<void(article_list*)>& show);

// Marks the article as read, if that is a browser's user, and has the list know it.
void article_mark_read(int gid, int n, article_list* list);

// What is open beside the list: one article, or all of a thread.
struct article_choice {
    int number = 0, thread_id = 0;
};
// The variables of the group, of the reader's choices and of the view, and those of g_list.htm with its rows (msg).
// The list, which may be null, must outlast the page.
void article_list_set_page(const article_view& view, const article_list* list, article_choice open);
