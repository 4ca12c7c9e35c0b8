// cmd_group_items.h: the pages on which a group of this server is read: its list, one article, a whole thread.
// Each asks whether the current user may enter, and may park the request.
#pragma once

#include "discussion_pages/article_list.h"

void cmd_group_items_for(chan& c, int gid, paging move = paging::stay, bool show_options = false);
void cmd_thread_items_do(chan& c, int gid, int n);
void cmd_group_item_num(chan& c, int gid, int n);  // in cmd_group_item.cpp

void cmd_g_menu(int gid);  // what can be done with the group as a whole
