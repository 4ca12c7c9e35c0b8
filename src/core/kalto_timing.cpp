// kalto_timing.cpp: reports of slow work. With one thread, whatever is slow makes everybody wait.
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/identity.h"
#include "core/kalto.h"
#include "core/lib_active.h"

namespace {

constexpr size_t max_command_name = 99;

struct {
    std::string name;
    bool is_read = false;
    int chan_id = 0;
    int64_t start_ms = 0;
} command;

struct {
    bool background = false;
    int64_t start_ms = 0;
} pass;

}  // namespace

void kalto_time_cmd_start(bool is_read, int chan_id) {
    command.name.clear();
    command.is_read = is_read;
    command.chan_id = chan_id;
    command.start_ms = lib_milli_time();
}

void kalto_set_cmd(std::string_view name) {
    command.name = utf8_cut(name, max_command_name);
}

void kalto_set_cmd_if_not_set(std::string_view name) {
    if (command.name.empty()) kalto_set_cmd(name);
}

void kalto_time_cmd_end() {
    const int64_t took_ms = lib_milli_time() - command.start_ms;
    const char* name = command.name.c_str();
    if (took_ms >= kalto_warning_time_difference()) {
        wmsg("Took %s milli-seconds to process command (%s) on chan %d\n", lib_comma(took_ms).c_str(), name,
             command.chan_id);
        wmsg("Try raising the Parlevo server priority in case this is caused by other programs using the CPU on this "
             "machine. e.g. 'ps -ax | grep parlevosvr' to find the Parlevo server process id, then use 'renice -5 "
             "process_id' to give Parlevo a higher priority.\n");
    }
    if (!command.is_read || command.name.empty()) return;
    const bool routine = command.name.starts_with("Accept on port") || command.name.starts_with("Link ");
    const print_fn log = routine ? dmsg2 : pmsg2;
    LOG_FROM_HERE(log, "Command (%s) (%d) took %s milli-seconds\n", name, command.chan_id, lib_comma(took_ms).c_str());
}

void kalto_timing_start(bool background) {
    pass = {background, lib_milli_time()};
}

void kalto_timing_end() {
    const int64_t took_ms = lib_milli_time() - pass.start_ms;
    if (took_ms < kalto_warning_time_difference()) return;
    imsg("Either we took a long time to process the last batch of %s, didn't get a chance to run, or time has gone "
         "forward (%s milli-seconds elapsed since last check)\n",
         pass.background ? "background operations" : "requests", lib_comma(took_ms).c_str());
}
