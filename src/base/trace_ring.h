// trace_ring.h: the last log lines, kept in memory even when no log is on, for the report that a crash leaves behind.
// The entry points of emsg.h fill it, the crash report (core/lib_crash.h) reads it.
#pragma once

#include <cstddef>
#include <ctime>
#include <string_view>

struct trace_line {
    const char* file;  // who logged it
    int line;
    time_t time;
    std::string_view text;
};

void trace(std::string_view line);
void trace_set(bool enabled, size_t lines, size_t width);  // empties it; it begins as (true, 100, 200)
size_t trace_width();                                      // one more than the characters kept of a line
void trace_pause(bool on);                                 // it stands still while the report is written
void trace_each(void (*visit)(const trace_line& line));    // oldest first

// Whether every line asks the system for its time; else it has the time that the main loop saw last.
void trace_set_exact_times(bool on);
bool trace_has_exact_times();
