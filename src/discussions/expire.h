// expire.h: the disk space that the items and the files of our groups take, its two caps (the settings itemspace and
// filespace), and the expiry that keeps it below them. The totals are kept in diskuse.dat and counted anew at each
// start. Recount and expiry take turns with the requests. A megabyte is 1,000,000 bytes here.
#pragma once

#include <cstdint>
#include <ctime>
#include <string_view>

#include "base/emsg.h"

// ---- Whoever writes or removes a group's i_* or f_* file asks first, and reports the change of its size afterwards.

// Near a cap a group gets only a part of what the others leave. Without its id: whether there is room at all.
bool expire_can_add(int64_t bytes, int gid = 0);  // items
bool expire_fcan_add(int64_t use, int gid = 0);   // files, each as disk_use counts it (disk_use.h); so too below
void expire_addbytes(int gid, int64_t bytes);
void expire_faddbytes(int gid, int64_t use);

// What is older than this may go from a group that keeps things for `days`. At 0 percent that is the whole period; at
// 100, only the setting min_expire is left of it.
time_t expire_get_expire_time(int days, int percent);

int expire_parse_space(std::string_view text);  // "2 GB" as megabytes; 100 when it names no size
void expire_showuse(print_fn print);

// ---- The server's hooks

void expire_read_bytes();                       // at the start,
void group_scandisk(bool last_stop_was_clean);  // then the recount; after a crash also of each group's items
void expire_ini_reloaded();
void expire_check();  // every minute: expires while a total is above 70 % of its cap
void expire_daily();  // expires every group by its own days
void expire_flush_bytes();
