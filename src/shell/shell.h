// shell.h: the life of the server process: start-up, the main loop with its timed hooks and background jobs,
// the settings reload and the clean shutdown. Each of those is one list of calls, whose order matters:
//
//     kalto_init.cpp    start-up            kalto_reload.cpp  control files, role, reload
//     kalto_run.cpp     loop and hooks      kalto_free.cpp    shutdown
//
// main() in kalto_main.cpp calls kalto_init and kalto_run. Of the other folders only the administration calls up here.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

// ---- Start-up and shutdown ----

// Makes this process the installation's server, short of the main loop. False: it must not run, and has said why.
// With detach, the calling process ends with status 0 and its child returns.
[[nodiscard]] bool kalto_init(bool detach);
// The setting "priority" is for platforms with priority classes; here that is left to nice and renice.
constexpr void kalto_check_priority(std::string_view /*priority*/) {}
bool kalto_check_testing();  // false, with warnings, when this build has a test switch on

void kalto_run();   // the main loop; returns after the clean shutdown
void kalto_free();  // the clean shutdown

// ---- Timed hooks and background jobs ----

void kalto_idle();  // runs the hooks that are due
// The daily jobs, and on Wednesdays the weekly ones, when forced, or when their hour has come since the last time, at
// the earliest an hour after the start.
void kalto_check_daily(bool forced);
bool kalto_may_delete_old();  // not for a day after the clock has leapt ahead
void kalto_continue();        // one step of the first job that has work
void kalto_status_log();      // one block of figures to the statistics log

// Rebuilds the client downloads, sound piles and help pages when forced or when a source of theirs is newer than
// the last build. True when it did.
bool kalto_build_files(bool forced);
// The newest modification time of the matching files and of the directories below one, "cache" and ".*" left out.
time_t kalto_check_files_recursive(const std::string& directory, const std::string& pattern);
bool sounds_build();  // lists anew and writes sounds/<language>.dat for the desktop client; false when one failed

// ---- Control files and reload ----

bool kalto_should_reload();  // whether the marker was there; it is removed
bool kalto_should_fast_reload();
bool kalto_receive_cmd();  // runs the command file, if there is one, and removes it

// Reads the settings again and has every module follow them. A fast reload leaves the client downloads alone.
void kalto_ini_reload_do(bool fast);
void kalto_ini_reload();
void kalto_log_settings();          // all values into the info log, unknown names into the error log
void kalto_ini_load_done();         // what follows every load of the settings, the first one too, and needs no data
void kalto_data_load_done();        // at the start: what follows the settings and needs data
void kalto_tollmere_ini_changed();  // makes authentication and the SMTP listener follow the companion mail server
void kalto_reload();                // decides the role from the setting "master" and the slave table
