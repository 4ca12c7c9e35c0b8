#include "shell/kalto_watch.h"

#include <unistd.h>

#include <utility>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"

namespace {

constexpr const char* parameter_file = "work/parlevowatch.ini";
constexpr const char* reload_marker = "work/parlevowatch.ini.reload";

pid_t kalto_watch_pid = 0;
bool pid_file_written = false, parameters_written = false;

// An old id that stayed would tell the watchdog that this server is dead.
void write_pid_file() {
    const std::string path = file_root(control_file::pid);
    pid_file_written = file_replace(path, str_format("%d\n", getpid()));
    if (!pid_file_written) mem_remove(path);
}

// Unless it runs. It ends at once without its parameters; those of an earlier run will do.
void start_watchdog() {
    const std::string program = file_root("parlevowatch"), parameters = file_root(parameter_file);
    if (spawn_isalive(kalto_watch_pid) || !lib_exists(parameters) || !lib_exists(program)) return;
    imsg("Starting [%s]\n", program.c_str());
    kalto_watch_pid = lib_spawn_exec(program, {program, parameters, file_root(reload_marker)});
}

// A double quote in a path needs a mark, or it would end the word.
std::string quoted_word(const std::string& path) {
    return '"' + str_replace(path, "\"", "\\\"") + '"';
}

}  // namespace

void kalto_watch_reload(bool starting) {
    const std::string lines[] = {
        ini_true(setting::error_auto_restart) ? "1" : "0",
        file_root(control_file::pid),
        quoted_word(file_root("parlevosvr")) + " -ini " + quoted_word(ini_file()) + " -restart",
        std::to_string(ini_get_time(setting::error_hang_timeout)),
        file_root(control_file::heartbeat),
        file_root(control_file::die),
        file_root(end_marker::hang),
        file_root("log/watch.log"),
        file_root(end_marker::terminate),
        file_root(control_file::exit),
    };
    std::string text;
    for (const std::string& line : lines) text += line + "\n";
    parameters_written = file_replace(file_root(parameter_file), text);
    if (starting) return;
    if (parameters_written) file_create(file_root(reload_marker));
    start_watchdog();
}

void kalto_watch_start() {
    write_pid_file();
    kalto_watch_reload(true);
    start_watchdog();
}

void kalto_watch_retry() {
    if (!pid_file_written) write_pid_file();
    if (!parameters_written) kalto_watch_reload(kalto_watch_pid == 0);
    start_watchdog();
}

void kalto_watch_kill() {
    if (kalto_watch_pid > 0) spawn_kill(std::exchange(kalto_watch_pid, 0));
}
