// watch_main.cpp: parlevowatch, the watchdog. The server starts it (shell/kalto_watch.h) and kills it before a clean
// stop. When the server is gone otherwise, it starts a new one and ends. When the server's heartbeat stands still,
// it sends SIGSEGV, so that the server leaves a crash report and is gone.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <string>
#include <vector>

#include "base/lib_spawn.h"
#include "watchdog/watch_log.h"

namespace {

constexpr int pass_interval_s = 5;
constexpr int second_chance_s = 15;  // for a server that the machine had only starved
constexpr int time_to_die_s = 20;

// The lines of the parameter file (docs/formats.md).
struct parameters {
    bool auto_restart = false;
    std::string pid_file, restart_command;
    int hang_timeout_s = 0;
    std::string heartbeat_file, die_marker, hang_marker, log_file, exit_marker;
};
constexpr size_t required_lines = 6, all_lines = 10;

parameters params;
std::string parameter_file, reload_marker;

pid_t watched_pid = 0;       // 0 until the pid file names one
time_t heartbeat_stamp = 0;  // the file's own time
time_t last_active = 0;      // when we saw that change; 0 while there is no heartbeat to judge by
time_t told_to_die = 0;

void print_usage() {
    printf("Parlevo Watch Version 1.0e (%s %s)\n", __DATE__, __TIME__);
    fputs(R"(Usage:
parlevowatch (params filename) (params reload filename)
params file format:
(auto restart, 0 or 1)
(pid file)
(run program)
hang timeout
hang active file
die file
hang create file
log file
(not used)
exit file
e.g:
1
/usr/local/parlevo/work/parlevo.pid
"/usr/local/parlevo/parlevosvr" -ini "/etc/parlevosvr.ini" -restart
300
/usr/local/parlevo/work/parlevo.active
/usr/local/parlevo/parlevo.die
/usr/local/parlevo/work/did.hang
/usr/local/parlevo/log/watch.log
/usr/local/parlevo/work/did.terminate
/usr/local/parlevo/parlevo.exit

Restarts the run program when the process in the pid file is gone.
When the hang active file has not been touched within the hang timeout, or the die file appears,
creates the hang create file and sends the process SIGSEGV.
While the exit file is there, an administrator is stopping the program, and it is not restarted.
After restarting program, this program terminates
)",
          stdout);
}

std::vector<std::string> read_lines(const std::string& path) {
    std::vector<std::string> lines;
    std::ifstream file(path);
    for (std::string line; getline(file, line);) lines.push_back(line.substr(0, line.find('\r')));
    return lines;
}

// Of the last change; 0 when the file is missing.
time_t file_time(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? status.st_mtime : 0;
}

bool take_marker(const std::string& path) {
    return unlink(path.c_str()) == 0;
}

// A file that is missing or incomplete changes nothing.
bool reload_params() {
    std::vector<std::string> lines = read_lines(parameter_file);
    if (lines.size() < required_lines) return false;
    lines.resize(all_lines);
    params = {atoi(lines[0].c_str()) != 0,
              lines[1],
              lines[2],
              atoi(lines[3].c_str()),
              lines[4],
              lines[5],
              lines[6],
              lines[7],
              lines[9]};
    watch_log_to(params.log_file);
    watch_log("load done\n");
    watch_log("pid=[%s]\n", params.pid_file.c_str());
    watch_log("run=[%s]\n", params.restart_command.c_str());
    watch_log("run=[%d]\n", params.hang_timeout_s);
    watch_log("runhang_active_file[%s]\n", params.heartbeat_file.c_str());
    watch_log("hang_create_file=[%s]\n", params.hang_marker.c_str());
    watch_log("reload_file=[%s]\n", reload_marker.c_str());
    return true;
}

pid_t server_pid() {
    const std::vector<std::string> lines = read_lines(params.pid_file);
    return lines.empty() ? 0 : atoi(lines[0].c_str());
}

void get_last_active_time() {
    const time_t stamp = file_time(params.heartbeat_file);
    watch_log("get_active_time(%ld,%ld)\n", stamp, heartbeat_stamp);
    if (stamp == heartbeat_stamp) return;
    heartbeat_stamp = stamp;
    last_active = time(nullptr);
}

bool is_overdue() {
    return last_active > 0 && time(nullptr) - last_active > params.hang_timeout_s;
}

// False without a heartbeat file: the server is reloading or stopping, and wants no judgement. False too on a disk that
// has turned read-only: it may serve on, though its heart is not seen to beat. Only a change shows such a disk, so the
// time of the last reading is set.
bool can_be_touched(const std::string& path) {
    const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_NOW}, {.tv_sec = 0, .tv_nsec = UTIME_OMIT}};
    return utimensat(AT_FDCWD, path.c_str(), times, 0) == 0;
}

bool server_hangs() {
    if (!can_be_touched(params.heartbeat_file)) {
        last_active = 0;
        return false;
    }
    get_last_active_time();
    const time_t now = time(nullptr);
    watch_log("was=%ld is=%ld dif=%ld\n", last_active, now, now - last_active);
    if (!is_overdue()) return false;

    watch_log("Looks like it's hung - waiting %d seconds...\n", second_chance_s);
    for (int waited_s = 0; waited_s < second_chance_s; waited_s++) {
        sleep(1);
        watch_log(".\n");
    }
    get_last_active_time();
    const bool hangs = is_overdue();
    watch_log(hangs ? "Yep - it's hung\n" : "No - it's going again now\n");
    return hangs;
}

// The marker comes before the signal: the server's crash report reads it.
void kill_hung_program(pid_t pid) {
    unlink(params.heartbeat_file.c_str());
    std::ofstream(params.hang_marker) << 'x';
    watch_log("Sending SIGSEGV (%d) to process %d\n", SIGSEGV, pid);
    kill(pid, SIGSEGV);
    told_to_die = time(nullptr);
}

// No second signal follows: the server's crash handler ends it within a minute, and may still be writing.
void note_slow_death() {
    const time_t waited_s = time(nullptr) - told_to_die;
    watch_log("Instructed to die %ld seconds ago\n", waited_s);
    if (waited_s <= time_to_die_s) return;
    watch_log("Terminating it now...\n");
    told_to_die = 0;
}

enum class finding { server_is_there, server_is_gone, another_server, installation_is_gone };

finding watch_once() {
    if (take_marker(reload_marker)) reload_params();
    const pid_t pid = server_pid();
    if (pid <= 0) {
        if (access(parameter_file.c_str(), F_OK) != 0 && errno == ENOENT) return finding::installation_is_gone;
        watch_log("Nothing to check\n");
        return finding::server_is_there;
    }
    if (watched_pid == 0) watched_pid = pid;
    if (pid != watched_pid) return finding::another_server;
    watch_log("checking pid=%d\n", pid);
    if (!spawn_pid_isalive(pid)) return finding::server_is_gone;
    if (told_to_die) note_slow_death();
    if (take_marker(params.die_marker) || server_hangs()) kill_hung_program(pid);
    return finding::server_is_there;
}

void restart_server() {
    watch_log("Failed to find it - restarting server (%s)\n", params.restart_command.c_str());
    if (!params.auto_restart) return;
    if (access(params.exit_marker.c_str(), F_OK) == 0) {
        watch_log("Not restarting it, since an administrator has stopped it\n");
        return;
    }
    unlink(params.pid_file.c_str());
    unlink(params.heartbeat_file.c_str());
    lib_spawn_exec_alt(params.restart_command);
}

}  // namespace

int main(int argc, char** argv) {
    lib_open_standard_files();
    if (argc != 3) {
        print_usage();
        return 0;
    }
    parameter_file = argv[1];
    reload_marker = argv[2];
    if (!reload_params()) {
        printf("Failed to load paramters\n");
        return 0;
    }

    finding found;
    while ((found = watch_once()) == finding::server_is_there) sleep(pass_interval_s);

    if (found == finding::installation_is_gone) return 0;
    if (found == finding::another_server) {
        watch_log("Ending now since another server runs, with a watchdog of its own\n");
        return 0;
    }
    restart_server();
    watch_log("Ending now since main server stopped\n");
    return 0;
}
