#include "pending/discussion_pages.h"

void cmd_daily_rate_rec_init(int) {}
void cmd_daily_rate_rec_clear() {}
void cmd_daily_rate_rec_free() {}

void cmd_group_moderators_cb(std::string_view) {}
