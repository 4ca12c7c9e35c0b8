// discussion_pages.h: stand-ins for the pages of groups and articles.
// Until they are built, nothing is rated.
#pragma once

#include <string_view>

void cmd_group_moderators_cb(std::string_view group);  // its number, or the template variable that holds it

void cmd_daily_rate_rec_init(int slots);
void cmd_daily_rate_rec_clear();
void cmd_daily_rate_rec_free();
