// lib_crash.h: the life and death of the process: which process is the main one, detaching, signals, and the report
// log/crash.log with the last hundred log lines that a fault leaves behind.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// Goes on in a new process without a terminal, which is the main one now (base/emsg.h); the old one ends with status 0.
// The process lock is not inherited.
[[nodiscard]] bool lib_detach();

// Faults lead to sig_dump and SIGTERM to sig_term; SIGPIPE, SIGABRT and SIGUSR1 are ignored.
void sig_init();
[[noreturn]] void sig_dump(int signal);  // lib_error_cleanup, then death by SIGSEGV, within a minute in any case
void sig_term(int signal);               // asks for a clean stop; a second SIGTERM ends the process at once
// Logs that a SIGTERM has come, once. A handler cannot safely do that, so the main loop calls this when it ends.
void sig_log_term();
// Writes the report, marks the crash for the next start, kills the children that die with us and saves the settings
// file.
void lib_error_cleanup(int code);

// How to kill a child that must not outlive a crash. The file that owns it has one in its unnamed namespace:
//     const dies_with_us program{robot_free};
struct dies_with_us {
    explicit dies_with_us(void (*kill)());
};

std::string crash_log_name(std::string_view suffix = "");  // log/crash.log; ".old" is the one before, ".valid" a marker
void crash_log_open();                                     // the ring stands still until the report is closed
[[gnu::format(printf, 1, 2)]] void crash_log(const char* format, ...);
void crash_log_generate();
void trace_log_all();  // the ring of the last log lines (base/trace_ring.h), oldest first
void crash_log_close();
std::optional<std::string> make_backtrace();  // the calling stack, a frame to a line
void lib_bt();                                // the same into the error log and the report

// Crashes on request, to try all this out.
void lib_crash();
void lib_crash2();      // three calls deeper
void lib_crash_test();  // when `test_value` is 10 to 19
void lib_test();        // at start: logs the free disk space
