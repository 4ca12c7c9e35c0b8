// cmd_group_search.h: finding groups and chat rooms, and the names of their categories.
#pragma once

#include <string>

struct chan;

// This server's groups: the public discussions for visitors, or with `as_admin` all of both kinds.
void cmd_web_forums_list(chan& c, bool as_admin);

std::string cmd_group_search_ref();  // to the search whose fields the current form repeats

void cmd_tpl_set_group_categories();  // category1 to category6
void cmd_hprintf_group_categories();  // the desktop client's line
