// kalto.h: what any folder may ask about the running server: its versions, its role, whether it is stopping, and how
// slow work is reported. The shell (shell/shell.h), which starts, runs and stops the server, sets this state.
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

// ---- Start and end ----

time_t kalto_startup_time();
void kalto_set_started();

void main_setexit();  // the loop ends after its current step; safe in a signal handler
bool main_is_exiting();
bool kalto_is_freeing();  // the shutdown has begun: modules may be gone already
void kalto_set_freeing();
[[noreturn]] void kalto_exit();  // aborts

// ---- Background jobs ----

void kalto_continue_begin();  // call before starting one: the loop stops waiting until all are done
bool kalto_is_continuing();
void kalto_continue_end();  // no job has work left

// ---- Timing: slow work is reported in the logs ----

// Around one piece of work for a channel; whoever learns what that work is names it in between.
void kalto_time_cmd_start(bool is_read, int chan_id);
void kalto_set_cmd(std::string_view name);
void kalto_set_cmd_if_not_set(std::string_view name);
void kalto_time_cmd_end();

// Around a whole pass over the channels, or (background) over the timed hooks.
void kalto_timing_start(bool background);
void kalto_timing_end();

// ---- Role among several servers ----

enum class server_role { stand_alone, master, slave };

void kalto_set_role(server_role role);
bool kalto_ismaster();
bool kalto_isslave();
bool kalto_is_stand_alone();
