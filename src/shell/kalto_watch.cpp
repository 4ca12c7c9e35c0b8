#include "shell/kalto_watch.h"

#include <utility>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_spawn.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"

namespace {

constexpr const char* parameter_file = "work/parlevowatch.ini";
constexpr const char* reload_marker = "work/parlevowatch.ini.reload";

pid_t kalto_watch_pid = 0;

}  // namespace

void kalto_watch_reload(bool starting) {
    const std::string lines[] = {
        ini_true(setting::error_auto_restart) ? "1" : "0",
        file_root(control_file::pid),
        str_format("\"%s\" -ini \"%s\" -restart", file_root("parlevosvr").c_str(), ini_file().c_str()),
        std::to_string(ini_get_time(setting::error_hang_timeout)),
        file_root(control_file::heartbeat),
        file_root(control_file::die),
        file_root(end_marker::hang),
        file_root("log/watch.log"),
        file_root(end_marker::terminate),
    };
    std::string text;
    for (const std::string& line : lines) text += line + "\n";
    if (file_replace(file_root(parameter_file), text) && !starting) file_create(file_root(reload_marker));
}

void kalto_watch_start() {
    kalto_watch_reload(true);
    const std::string program = file_root("parlevowatch");
    imsg("Starting [%s]\n", program.c_str());
    kalto_watch_pid = lib_spawn_exec(program, {program, file_root(parameter_file), file_root(reload_marker)});
}

void kalto_watch_kill() {
    if (kalto_watch_pid > 0) spawn_kill(std::exchange(kalto_watch_pid, 0));
}
