#include "discussions/robot.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/emsg.h"
#include "base/lib_spawn.h"
#include "core/ini.h"
#include "core/lib_crash.h"

namespace {

constexpr int max_restarts = 3;
constexpr int chunk_bytes = 4'999;

std::string command;  // the setting, as it was last acted on
spawned process;
int restarts = 0;
bool start_due = false;

void robot_start() {
    process = lib_spawn(command, {}, true);
    pmsg("robot_start(%s)=%d\n", command.c_str(), process.pid);
    if (!process) emsg("Could not spawn [%s] %.500s\n", command.c_str(), process.error.c_str());
}

void robot_stop() {
    if (!process) return;
    pmsg("robot_stop(%d)\n", process.pid);
    spawn_kill(process.pid);
    process = {};
}

void robot_restart() {
    robot_stop();
    if (restarts >= max_restarts) {
        emsg("Process [%s] has died %d times today - giving up\n", command.c_str(), max_restarts);
        return;
    }
    restarts++;
    wmsg("Restarting process [%s]\n", command.c_str());
    robot_start();
}

// Logs what is waiting in the pipe. False when the other end is closed and nothing was.
bool robot_read(int pipe) {
    int waiting = spawn_nready(pipe);
    if (waiting < 0) return false;
    while (waiting > 0) {
        char chunk[chunk_bytes];
        const ssize_t count = spawn_read(pipe, chunk, size_t(std::min(waiting, chunk_bytes)));
        if (count < 1) break;
        gmsg_log(log_id::ex_process, {chunk, size_t(count)});
        waiting -= int(count);
    }
    return true;
}

const dies_with_us program{robot_free};

}  // namespace

void robot_ini_loaded() {
    robot_restart_clear();
    if (ini_get(setting::external_process) == command) return;
    robot_stop();
    command = ini_get(setting::external_process);
    start_due = !command.empty();
    if (start_due) imsg("robot_add(%s)\n", command.c_str());
}

// Whether it lives is asked first, so that its last words are read. Its pipes may stay open in a child of its own.
void robot_poll() {
    if (std::exchange(start_due, false)) return robot_start();
    if (!process) return;
    const bool alive = spawn_isalive(process.pid);
    const bool output_open = robot_read(process.from_child);
    const bool errors_open = robot_read(process.from_child_err);
    if (!alive || !output_open || !errors_open) robot_restart();
}

void robot_restart_clear() {
    restarts = 0;
}

void robot_free() {
    imsg("robot_free()\n");
    robot_stop();
}
