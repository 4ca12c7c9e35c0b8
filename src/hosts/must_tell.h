// must_tell.h: host commands that must reach their server even if it is down for days. Each server has a queue in
// work/host_tell_<hid>.dat (docs/formats.md). Its commands go one at a time and in order; any answer, a refusal too,
// completes one. When an answer is lost the command comes again, so its handler should bear being run twice.
#pragma once

#include <cstddef>
#include <ctime>
#include <string_view>

// For each server: what a busy day makes, when every article is told of for hundreds of subscribers. It is in memory
// too.
constexpr size_t hosts_must_tell_max_entries = 100'000, hosts_must_tell_max_bytes = 64 << 20;

// The data are fields as hosts_request takes them. True when the command is on the disk. False, with a line in the
// log, for our own id, an unknown one, a full queue or a full disk.
bool hosts_must_tell(int hid, std::string_view command, std::string_view data);

void hosts_must_tell_init();   // after hosts_load: reads the queues and sends nothing
void hosts_must_tell_retry();  // every five minutes
void hosts_must_tell_save();   // writes again the files that the disk refused
void hosts_must_tell_free();
void hosts_must_tell_debug();
time_t hosts_must_tell_expire_time();  // what was queued before it is given up
