// emsg.h: the sixteen logs under log/, and the entry points through which everything reports what it does.
// Lines are masked for secrets before anything sees them. Only the main process logs; a forked child is silent.
// The indexer and the watchdog link their own entry points in place of emsg.cpp.
#pragma once

#include <array>
#include <concepts>
#include <string>
#include <string_view>

enum class log_id {
    error = 0,
    info = 1,
    debug = 2,
    tcp_info = 3,
    tcp_data = 4,
    stats = 5,
    users = 6,
    actions = 7,
    email_in = 8,
    email_out = 9,
    ex_process = 10,
    discussion = 11,
    chat = 12,
    talk = 13,
    messages = 14,
    warning = 15,
};
constexpr int log_count = 16;

// The logs that one line goes to, in the order in which they are written: {log_id::messages, log_id::actions}.
// The packed form of the same list is 714: two decimal digits for each log, read from the right.
class log_list {
public:
    template <std::same_as<log_id>... ids>
    constexpr log_list(ids... logs) : logs_{logs...}, count_(sizeof...(logs)) {}
    constexpr log_list(int packed) {
        for (; packed > 0; packed /= 100)
            if (packed % 100 < log_count) logs_[count_++] = static_cast<log_id>(packed % 100);
    }

    constexpr const log_id* begin() const { return logs_.data(); }
    constexpr const log_id* end() const { return logs_.data() + count_; }

private:
    std::array<log_id, 5> logs_{};
    size_t count_ = 0;
};

// Where a report goes: an entry point below, the crash report, a page.
typedef void (*print_fn)(const char* format, ...) __attribute__((format(printf, 1, 2)));

// The main process is the one that logs and keeps books on memory and files. None is before main has said so, nor a
// forked child.
void lib_set_main_thread();
bool lib_is_main_thread();

// The position of the log call that is being made, for the crash report.
inline const char* lm_file = "";
inline int lm_line = 0;

// Each cuts its text at 1,987 characters, ends the line, and keeps it for the crash report even if no log is on.
// errno is left as it was.
[[gnu::format(printf, 1, 2)]] void emsg2(const char* format, ...);   // "ERROR: ": console, error, warning, info, debug
[[gnu::format(printf, 1, 2)]] void wmsg2(const char* format, ...);   // "WARNING: ": console, warning, info, debug
[[gnu::format(printf, 1, 2)]] void imsg2(const char* format, ...);   // info, debug
[[gnu::format(printf, 1, 2)]] void dmsg2(const char* format, ...);   // debug
[[gnu::format(printf, 1, 2)]] void smsg2(const char* format, ...);   // status: info, debug, stats
[[gnu::format(printf, 1, 2)]] void cmsg2(const char* format, ...);   // connections: tcp_info, tcp_data, debug
[[gnu::format(printf, 1, 2)]] void cdmsg2(const char* format, ...);  // traffic, up to 99,897 characters: tcp_data
[[gnu::format(printf, 1, 2)]] void pmsg2(const char* format, ...);   // progress: console, info, debug
[[gnu::format(printf, 1, 2)]] void tmsg2(const char* format, ...);   // debug, and the console while `testing` is on

// What callers use: the same, with their position noted.
#define LOG_FROM_HERE(entry, ...) (lm_file = __FILE__, lm_line = __LINE__, entry(__VA_ARGS__))
#define emsg(...) LOG_FROM_HERE(emsg2, __VA_ARGS__)
#define wmsg(...) LOG_FROM_HERE(wmsg2, __VA_ARGS__)
#define imsg(...) LOG_FROM_HERE(imsg2, __VA_ARGS__)
#define dmsg(...) LOG_FROM_HERE(dmsg2, __VA_ARGS__)
#define smsg(...) LOG_FROM_HERE(smsg2, __VA_ARGS__)
#define cmsg(...) LOG_FROM_HERE(cmsg2, __VA_ARGS__)
#define cdmsg(...) LOG_FROM_HERE(cdmsg2, __VA_ARGS__)
#define pmsg(...) LOG_FROM_HERE(pmsg2, __VA_ARGS__)
#define tmsg(...) LOG_FROM_HERE(tmsg2, __VA_ARGS__)

// One stamped line to each listed log that is on. A line for the actions log also goes to info and the console.
[[gnu::format(printf, 2, 3)]] void gmsg(log_list logs, const char* format, ...);
// Contents of messages and mail, up to 19,987 characters, without stamps. gmsg_data doubles a "." that begins a line.
[[gnu::format(printf, 2, 3)]] void gmsg_data(log_list logs, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void gmsg_data2(log_list logs, const char* format, ...);
void gmsg_text(log_id log, std::string_view text);  // of any length, as gmsg_data, and then a line with only "."
// A ready text, stamped; no line end is added.
void gmsg_log(log_id log, std::string_view text);
void gmsg_log_all(std::string_view text);
void emsg_log(std::string_view text);

// Whether a log is on: for callers who must work to build their line.
bool gmsg_log_enabled(log_id log);
inline bool tlog_enabled(log_id log) {
    return gmsg_log_enabled(log);
}
bool log_info();
bool log_debug();
bool log_info_flush();  // on, and flushed at every line
bool log_debug_flush();

// What the settings file says of the logs. A log's text is "on 1MB 3 flush"; missing words leave the defaults.
struct log_settings {
    std::array<std::string, log_count> logs;  // by log_id
    bool debug = false;                       // all are on and flushed
    bool testing = false;                     // tmsg reaches the console
};

void imsg_ini_reload(const log_settings& settings);  // configures every log; open files stay open
void imsg_set_enabled(bool on);  // until it is on, lines reach only the console and the crash report
void imsg_console_gone();        // after detaching: lines are no longer made for it
void imsg_flush();
void imsg_close();  // the next line reopens its file, for appending
void gmsg_close(log_id log);
const std::string& imsg_getfile();  // the info log's path
const std::string& emsg_getfile();  // the error log's path
// Saves the logs of a run that did not stop cleanly in log/<name>/. Call it before logging is enabled.
void imsg_copy_logs(const std::string& name);

// The installer and the command-line tools.
void imsg_init();                            // every log on and flushed, none with a file
void imsg_setfile(const std::string& path);  // gives the info log this file; "" for none
void imsg_set_install(bool on);              // progress lines go to the console bare, and every line is flushed
bool imsg_is_install();

// Moves path to path0, path0 to path1 and so on, keeping `count` old copies.
void general_cycle_logs(const std::string& path, int count);
// Renames; while `from` exists and `to` does not, it keeps trying for five seconds.
bool rename_safe(const std::string& from, const std::string& to);
