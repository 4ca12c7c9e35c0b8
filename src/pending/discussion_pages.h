// discussion_pages.h: stand-ins for the pages of groups and articles.
// Until they are built, nothing is rated.
#pragma once

#include <string_view>

struct chan;
struct ifile_rec;

void cmd_group_moderators_cb(std::string_view group);  // its number, or the template variable that holds it

void cmd_daily_rate_rec_init(int slots);
void cmd_daily_rate_rec_clear();
void cmd_daily_rate_rec_free();

void cmd_web_forum_do(chan& c);
bool user_can_read_ifile(int gid, const ifile_rec& file, int hid, int uid);  // -1, -1: a visitor
