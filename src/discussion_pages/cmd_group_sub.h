// cmd_group_sub.h: the groups and chat rooms to which a user has subscribed, as the rows of a page.
#pragma once

#include <string_view>
#include <vector>

#include "discussions/group_record.h"
#include "discussions/sub.h"

struct chan;
struct loggedin_entry;

struct listed_group {
    gdat group;
    sub_rec sub;
};
using sub_list = std::vector<listed_group>;

// The current user's: the discussions and then the rooms, each by title. Where the site has no search for groups, all
// that he may read. Sets no_groups, no_discussions and no_chatrooms.
sub_list create_sub_list();
// Rows of the kind sub for all, line3 for the discussions and line4 for the rooms.
void cmd_tpl_set_sub_rows(sub_list list);
void cmd_check_show_groups();  // both, for a request with the field "show_groups"

// For the menu: rows of the kind line2 with menu_group_..., and their sum as new_articles.
void cmd_tpl_set_menu_groups();
// Whether articles have come or gone in one of his discussions since this was last asked. Costs nothing while no group
// has changed.
bool cmd_subscriptions_changed(loggedin_entry& session);

void cmd_sub_data(chan& c, bool skip_listen_check);                                      // for the desktop client
void cmd_update_sub_email(int uid, std::string_view display, std::string_view address);  // in all his groups
