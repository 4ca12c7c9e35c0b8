// lib_active.h: signs of life. The heartbeat that the watchdog looks at, and a day's history of how busy the main
// loop was, for the status log, the administrator's pages and the crash report.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

#include "base/emsg.h"

// Rewrites work/parlevo.active when more than `interval_s` have passed. 0 removes it: "do not judge me now".
void lib_crash_on_hang_enabled(int interval_s);
void lib_touch_file(const std::string& path);
bool lib_active_record(const std::string& path);  // replaces the file by the time, in decimal seconds
[[noreturn]] void lib_hang();                     // the administrator's test of the watchdog

void lib_active_start();  // begins an interval
void lib_sleep_start();   // around every wait of the main loop
void lib_sleep_end();
// Ends the interval, adds it to the history, and prints it with the totals that are due, memory and open files.
void lib_active_log(print_fn print);

void recent_usage_add(double active_percent, double cpu_percent, double seconds);
// Prints the `latest` entries and the totals over the newest window1, window2 and window3 of them. Without
// `with_times` a total is printed only when its window has just been filled anew.
void recent_usage_log(print_fn print, int latest, int window1, int window2, int window3, bool with_times);
void lib_memory_log(print_fn print);
double lib_clock_usage();  // percent of one processor used since the previous call

timespec nano_time();                                 // the time of day, in whole microseconds
void lib_active_add(timespec& sum, timespec added);   // leaves the nanoseconds between 0 and 999,999,999
std::string lib_hour_mins_sec_millis(timespec time);  // local time as 08:47:01.123
int64_t lib_milli_time();                             // for measuring: it starts anywhere and never goes back
int32_t lib_power(int32_t base, int exponent);        // wraps at 32 bits
