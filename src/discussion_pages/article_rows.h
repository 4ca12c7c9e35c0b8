// article_rows.h: the rows of a list of articles, and the words with which pages name an article.
#pragma once

#include <string>

#include "discussion_pages/article_list.h"

// These two are for row callbacks.
// All that is known of each article, as the desktop client and a site's own templates take it.
void cmd_thread_show(const article_view& view, const thread_list& rows, bool all_open);
// The rows of g_list.htm, where a thread is one row unless there is reason to show its replies.
void article_rows_show(const article_list& list, article_choice open);

std::string article_author(const idx_item& item);  // his name, without an address
std::string article_from(const idx_item& item);    // as he signed it; visitors get the name alone
std::string article_subject(const idx_item& item);
int article_indent(const thread_node& row);   // its depth, as far as a narrow page can show it
bool article_is_new(const thread_node& row);  // the current user has neither read nor written it
