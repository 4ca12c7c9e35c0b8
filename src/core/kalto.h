// kalto.h: the life of the server process: start-up, the main loop with its timed hooks and background jobs,
// the settings reload and the clean shutdown. Each of those is one list of calls, whose order matters:
//
//     kalto_init.cpp    start-up            kalto_reload.cpp  control files, role, reload
//     kalto_run.cpp     loop and hooks      kalto_free.cpp    shutdown
//
// main() in kalto_main.cpp calls kalto_init and kalto_run; the rest is for anybody.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

// ---- Versions, in the form that lib_version_to_int reads ----

constexpr const char* kalto_program_version() {
    return "2.9e";
}
// The oldest desktop client that a user of this server may have, and that a visitor from another server may have.
constexpr const char* kalto_win_program_version_required_local() {
    return "0.4c";
}
constexpr const char* kalto_win_program_version_required_any_user() {
    return "0.4b";
}
// The oldest master that a slave accepts, and the oldest slave that a master accepts.
constexpr const char* kalto_master_version_required() {
    return "1.5s";
}
constexpr const char* kalto_slave_version_required() {
    return "1.5s";
}
constexpr bool kalto_is_beta_version() {
    return false;
}
constexpr bool kalto_is_service() {
    return false;
}

// ---- The files through which other processes reach a running server, relative to the data directory ----

namespace control_file {
constexpr const char* lock = "work/Parlevo.now";  // never open it: closing any descriptor of it drops the lock
constexpr const char* pid = "work/parlevo.pid";
constexpr const char* heartbeat = "work/parlevo.active";
constexpr const char* reload = "work/parlevo.reload";
constexpr const char* fast_reload = "work/parlevo.fast_reload";
constexpr const char* command = "work/parlevo.cmd";
constexpr const char* reply = "work/parlevo.reply";
constexpr const char* service = "work/parlevo.svc";
constexpr const char* exit = "parlevo.exit";
constexpr const char* die = "parlevo.die";
constexpr size_t max_command = 4999;  // characters in the one line of the command file
}  // namespace control_file

// ---- Start-up and shutdown ----

// Makes this process the installation's server, short of the main loop. False: it must not run, and has said why.
// With detach, the calling process ends with status 0 and its child returns.
[[nodiscard]] bool kalto_init(bool detach);
time_t kalto_startup_time();
// The setting "priority" is for platforms with priority classes; here that is left to nice and renice.
constexpr void kalto_check_priority(std::string_view /*priority*/) {}

void kalto_run();   // the main loop; returns after the clean shutdown
void kalto_free();  // the clean shutdown

void main_setexit();  // the loop ends after its current step; safe in a signal handler
bool main_is_exiting();
bool kalto_is_freeing();         // the shutdown has begun: modules may be gone already
[[noreturn]] void kalto_exit();  // aborts

// ---- Timed hooks and background jobs ----

void kalto_idle();  // runs the hooks that are due
// The daily jobs, and on Wednesdays the weekly ones, when their hour has come or when forced.
void kalto_check_daily(bool forced);
void kalto_continue_begin();  // call before starting a background job: the loop stops waiting until all are done
void kalto_continue();        // one step of the first job that has work

// Rebuilds the client downloads, sound piles and help pages when forced or when a source of theirs is newer than
// the last build. True when it did.
bool kalto_build_files(bool forced);
// The newest modification time of the matching files and of the directories below one, "cache" and ".*" left out.
time_t kalto_check_files_recursive(const std::string& directory, const std::string& pattern);

// ---- Timing: slow work is reported in the logs ----

// Around one piece of work for a channel; whoever learns what that work is names it in between.
void kalto_time_cmd_start(bool is_read, int chan_id);
void kalto_set_cmd(std::string_view name);
void kalto_set_cmd_if_not_set(std::string_view name);
void kalto_time_cmd_end();

// Around a whole pass over the channels, or (background) over the timed hooks.
void kalto_timing_start(bool background);
void kalto_timing_end();

// ---- Control files and reload ----

bool kalto_should_reload();  // whether the marker was there; it is removed
bool kalto_should_fast_reload();
bool kalto_receive_cmd();  // runs the command file, if there is one, and removes it

// Reads the settings again and has every module follow them. A fast reload leaves the client downloads alone.
void kalto_ini_reload_do(bool fast);
void kalto_ini_reload();
void kalto_log_settings();   // all values into the info log, unknown names into the error log
void kalto_ini_load_done();  // the hooks that follow every load, the first one too

// ---- Role among several servers ----

void kalto_reload();  // decides it from the setting "master" and the slave table
bool kalto_ismaster();
bool kalto_isslave();
bool kalto_is_stand_alone();
