// cmd_group_sub.h: the groups and chat rooms to which a user has subscribed, as the rows of a page.
#pragma once

#include <string_view>
#include <vector>

#include "discussions/group_record.h"
#include "discussions/sub.h"
#include "web/tpl.h"

struct chan;
struct loggedin_entry;

struct listed_group {
    gdat group;
    sub_rec sub;
    bool is_subscribed = true;  // or only listed because he may read it
};
using listed_groups = std::vector<listed_group>;

// The current user's: the discussions and then the rooms, each by title. Where the site has no search for groups, all
// that he may read.
listed_groups cmd_listed_groups();
// Those as rows of the kind sub, line3 only the discussions and line4 the rooms; no_groups, no_discussions,
// no_chatrooms.
void cmd_tpl_set_sub_rows();
void cmd_check_show_groups();                   // the same, for a request with the field "show_groups"
void cmd_tpl_set_group_row(const gdat& group);  // what every list says of a group

// For the menu: rows of the kind line2 with menu_group_..., and their sum as new_articles.
void cmd_tpl_set_menu_groups();
// Whether articles have come or gone in one of his discussions since this was last asked. Costs nothing while no group
// has changed.
bool cmd_subscriptions_changed(loggedin_entry& session);

tpl_callback cmd_sub_rows();               // one for each of cmd_listed_groups, with its data for a desktop client
void cmd_show_subscribed_groups(chan& c);  // the page of them
void cmd_update_sub_email(int uid, std::string_view display, std::string_view address);  // in all his groups
