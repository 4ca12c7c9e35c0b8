// cmd_reports.h: the plain-text reports among the manager commands (cmd_manager.h). Each writes the current request's
// reply; the caller has checked the right to see it.
#pragma once

void cmd_status();  // uptime, build, load and memory, with the next three
void cmd_user_status();
void cmd_group_status();
void cmd_connection_status();
void cmd_performance();  // the load of the last day
void cmd_im_stats();     // messages of each day, as far back as the actions log goes
void cmd_list_users();
