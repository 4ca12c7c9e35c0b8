// cmd_group_rate.h: the stars that the current user gives to articles.
//
// A member's record remembers them only for a group's newest articles. So the ratings of the day are kept here too,
// and nobody can rate an older one twice in a day.
#pragma once

struct idx_item;

void cmd_tpl_set_rating_data(int gid, const idx_item& item);  // all that an article's page says about its stars
void cmd_daily_rate_rec_clear();                              // begins a new day
