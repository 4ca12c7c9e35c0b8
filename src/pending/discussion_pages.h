// discussion_pages.h: stand-ins for the pages of groups and articles.
// Until they are built, nothing is rated.
#pragma once

void cmd_daily_rate_rec_init(int slots);
void cmd_daily_rate_rec_clear();
void cmd_daily_rate_rec_free();
