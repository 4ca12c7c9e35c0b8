// The crash report, which begins with what the ring of the last log lines holds.
#include <execinfo.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "base/dfile.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/pf_snprintf.h"
#include "base/trace_ring.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/lib_active.h"
#include "core/lib_crash.h"

namespace {

constexpr size_t report_line_chars = 1998;
constexpr int most_frames = 64;

// Open only between crash_log_open and crash_log_close; at other times crash_log drops what it is
// given.
FILE* report = nullptr;

// "Mon Jan  5 09:05:03 2004" and a line feed.
std::string ctime_text(time_t time) {
    // ctime_r writes 26 bytes: 24 characters, the line feed and the terminating zero.
    char text[26];
    return ctime_r(&time, text) ? text : "\n";
}

void report_line(const trace_line& line) {
    // The precision of 24 cuts off ctime's line feed. The text is printed by its length, so it
    // needs no terminating zero, and an empty one still gets a line feed.
    crash_log("%s:%d %.24s %.*s%s", line.file, line.line, ctime_text(line.time).c_str(),
              static_cast<int>(line.text.size()), line.text.data(), line.text.ends_with('\n') ? "" : "\n");
}

const char* cause_of_death() {
    // Tested first, so that a server with both marks counts as terminated.
    if (lib_exists(file_work("did.terminate"))) return "Server Hung and Terminated";
    return lib_exists(file_work("did.hang")) ? "Server Hung" : "Server Crashed";
}

}  // namespace

void trace_log_all() {
    crash_log("valid times=%d\n", trace_has_exact_times());
    trace_each(report_line);
}

std::string crash_log_name(std::string_view suffix) {
    return file_root("log/crash.log").append(suffix);
}

void crash_log_open() {
    time_t now = time(nullptr);
    // A second call while a report is open leaves that report as it is.
    if (report) return;
    trace_pause(true);

    std::string path = crash_log_name(), build = kalto_build_info();
    std::string support = kalto_support_email(), program = kalto_program_name();
    emsg("Fatal Error in %s\n\n", build.c_str());
    emsg(
        "Please send the file %s to %s and we will fix this problem and give you a fixed version of %s as soon as possible\n",
        path.c_str(), support.c_str(), program.c_str());

    // Moved away before the new report is opened, since mode "w" would empty the file. One earlier
    // report is kept: rename replaces an older one.
    rename(path.c_str(), crash_log_name(".old").c_str());  // fails when there is no earlier report
    file_create(crash_log_name(".valid"));
    report = real_fopen(path, "w");

    crash_log("Fatal error running %s\n", build.c_str());
    crash_log("Error occured at %s\n", ctime_text(now).c_str());
    crash_log("Server started at %s\n", ctime_text(kalto_startup_time()).c_str());
    crash_log("%s\n", cause_of_death());
    crash_log("Please send this file (%s) to %s\n", path.c_str(), support.c_str());
    crash_log("and we will fix this problem and give you a fixed\n");
    crash_log("version of %s as soon as possible\n", program.c_str());
}

// Every piece is flushed at once: the process may not live to write the next.
void crash_log(const char* format, ...) {
    if (!report) return;
    char text[report_line_chars + 1];
    va_list args;
    va_start(args, format);
    pf_format(text, report_line_chars, format, args);
    va_end(args);
    fputs(text, report);
    fflush(report);
}

void crash_log_generate() {
    crash_log("\nIni file values follow:\n\n");
    // Passed through "%s", so that a percent sign in a value is not taken for a format.
    ini_log_values([](const std::string& line) { crash_log("%s", line.c_str()); });

    crash_log("\nTrace log follows:\n\n");
    trace_log_all();
    crash_log("\nEnd of Trace log\n");

    lib_active_log(smsg2);
    recent_usage_log(crash_log, 15, 10, 60, 99999, true);
    show_open_files_do(crash_log, crash_log, crash_log);
    lib_memory_log(crash_log);
}

void crash_log_close() {
    if (report) real_fclose(report);
    report = nullptr;
    // Done even without a report, since crash_log_open pauses the trace before it knows whether
    // the file can be opened.
    trace_pause(false);
}

// A frame reads "program(+0x1a2b) [address]"; addr2line turns the offset into a function.
std::optional<std::string> make_backtrace() {
    // A deeper stack loses its outermost frames, since backtrace begins with the innermost.
    void* frames[most_frames];
    int count = backtrace(frames, most_frames);
    char** names = count > 0 ? backtrace_symbols(frames, count) : nullptr;
    if (!names) return std::nullopt;
    std::string text;
    for (int i = 0; i < count; i++) text.append(names[i]).append("\n");
    // The names lie in the same block as the array of pointers, so this one call frees them all.
    free(names);
    return text;
}

void lib_bt() {
    std::optional<std::string> frames = make_backtrace();
    if (!frames) {
        emsg("failed to generate backtrace (%s)\n", "the platform gave no frames");
        return;
    }
    emsg("%s\n", frames->c_str());
    // One call for each frame, because a call formats at most 1998 characters, which 64 frames of
    // 32 characters would already exceed (2048).
    for (const std::string& frame : line_split(*frames)) crash_log("%s\n", frame.c_str());
}
