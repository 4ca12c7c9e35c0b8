// cmd_group_forum.h: what a group says about itself, and the public pages under /forums.
#pragma once

#include <string_view>

struct chan;

void cmd_web_forum_do(chan& c);  // for the path "forums" and all below it
// Rows with mod_name and mod_ref. The group is its number, or the template variable that holds it.
void cmd_group_moderators_cb(std::string_view group);
