// must_tell.h: host commands that must reach their server even if it is down for days. Each server has a queue in
// work/host_tell_<hid>.dat (docs/formats.md). Its commands go one at a time and in order; any answer, a refusal too,
// completes one. When an answer is lost the command comes again, so its handler should bear being run twice. A server
// that takes a command and then says nothing is left alone for a minute: once it wakes up it carries out every copy.
//
// Files that go with a command lie in work/ beside the queues, one copy for all the commands that bring it. The queue's
// limit counts them too, but they never take the place of a command: what finds no room is named in the text instead.
// When the other server cannot take them, the command goes once more without.
#pragma once

#include <cstddef>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "core/chan.h"

// For each server: what a busy day makes, when every article is told of for hundreds of subscribers. It is in memory
// too. One address gets half of what the others leave.
constexpr size_t hosts_must_tell_max_entries = 100'000, hosts_must_tell_max_bytes = 64 << 20;

struct told_file {
    std::string_view name, content_type, data;
};

// The data are fields as hosts_request takes them. True when the command is on the disk. False, with a line in the
// log, for our own id, an unknown one, a full queue or a full disk.
bool hosts_must_tell(int hid, std::string_view command, std::string_view data,
                     const std::vector<told_file>& files = {});

// For whoever first asks the server himself, and queues what it leaves unanswered. Once it has done that, and until it
// answers, the next command would only have to wait behind the others.
void hosts_must_tell_unanswered(int hid);
bool hosts_must_tell_is_stuck(int hid);

// What a command with files needs of the folders above, which know its form. They fill it in with before_main.
struct must_tell_callbacks {
    void (*send)(int request_id, int hid, std::string_view data, const std::vector<told_file>& files,
                 const web_result_callback& on_result) = nullptr;
    // The data of the command that goes instead of one whose files were refused.
    std::string (*without_files)(std::string_view data, const std::vector<std::string>& names) = nullptr;
};
inline constinit must_tell_callbacks must_tell_upper;

void hosts_must_tell_init();   // after hosts_load: reads the queues and sends nothing
void hosts_must_tell_retry();  // every five minutes
void hosts_must_tell_save();   // writes again the files that the disk refused
void hosts_must_tell_free();
void hosts_must_tell_debug();
time_t hosts_must_tell_expire_time();  // what was queued before it is given up
