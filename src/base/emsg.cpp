/*
 * Builds each report once in a stack buffer, masks secrets in it and hands the finished line to
 * the trace ring, the console and the logs that its entry point lists. A log's file is opened by
 * the first line that needs it, closed once it passes its size limit, and its old copies are
 * shifted by renaming. Lines reach a file only after lib_set_main_thread, a configuration with a
 * path and imsg_set_enabled(true). The settings, open files and mode flags are plain globals
 * without a lock. Code that runs inside a log call reports its own trouble with console, because a
 * log call there could come back to the same file.
 */
#include "base/emsg.h"

#include <pthread.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "base/dfile.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/pf_snprintf.h"
#include "base/trace_ring.h"

namespace {

constexpr int default_old_copies = 5, most_old_copies = 10'000;
constexpr int64_t default_max_bytes = 1 << 20, largest_max_bytes = 500 << 20;
constexpr size_t line_chars = 1987, warning_chars = 1985, data_chars = 19'987, traffic_chars = 99'897;
constexpr int rename_retries = 50, rename_retry_ms = 100;

enum class log_kind {
    ordinary,
    serious,  // always on, and stamped with the year
    per_run,  // every run begins a new file
};

struct log_row {
    const char* name;
    log_kind kind = log_kind::ordinary;
};

// Indexed by log_id, as are logs and the settings texts: row n configures logs[n], so a row must
// stand at the number of its id.
constexpr log_row log_rows[log_count] = {
    {"error", log_kind::serious},
    {"info", log_kind::per_run},
    {"debug", log_kind::per_run},
    {"tcp_info"},
    {"tcp_data"},
    {"stats"},
    {"users"},
    {"actions"},
    {"email_in"},
    {"email_out"},
    {"ex_process"},
    {"discussion"},
    {"chat"},
    {"talk"},
    {"messages"},
    {"warning", log_kind::serious},
};

struct log_config {
    bool on = true;
    std::string path;  // empty: nothing is written
    int num_old = default_old_copies;
    int64_t max_size = default_max_bytes;
    bool cycle_at_open = false;
    bool flush = true;
    std::string (*time_stamp)() = lib_datetime_with_millis;
};

// Off until imsg_ini_reload or imsg_init gives it a configuration. cur_size is counted as text is
// put, so that no line has to ask the disk.
struct log_file {
    log_config config = {.on = false};
    FILE* file = nullptr;  // opened by the first line
    int64_t cur_size = 0;
    bool just_cycled = false;
    bool open_failed_reported = false;
};

// Never destroyed: the destructors of other modules' objects log while the program ends.
auto& logs = *new std::array<log_file, log_count>;
bool is_main_process = false;
bool logging_enabled = false;
bool is_testing = false;
bool install_mode = false;
bool has_console = true;

log_file& log_of(log_id id) {
    return logs[static_cast<size_t>(id)];
}

[[gnu::format(printf, 1, 2)]] void console(const char* format, ...) {
    va_list args;
    va_start(args, format);
    vprintf(format, args);
    va_end(args);
    fflush(stdout);
}

void echo(std::string_view line) {
    if (has_console) console("%s: %.*s", lib_time_with_millis().c_str(), static_cast<int>(line.size()), line.data());
}

// ---- Writing

void close_log(log_file& log) {
    if (log.file) real_fclose(log.file);
    log.file = nullptr;
}

// With cycle_at_open the old file is moved away first and "w" begins an empty one; otherwise lines
// are appended and the count starts from the size on disk.
bool open_log(log_file& log) {
    const log_config& config = log.config;
    if (config.path.empty()) return false;
    // An open that fails line after line must not push the old copies out.
    if (config.cycle_at_open && lib_exists(config.path)) general_cycle_logs(config.path, config.num_old);
    // A full file that could not be moved away counts as empty, or every line would wait for the rename again.
    log.cur_size = config.cycle_at_open || log.just_cycled ? 0 : lib_disk_file_size(config.path);
    log.just_cycled = false;

    const char* mode = config.cycle_at_open ? "w" : "a";
    log.file = real_fopen(config.path, mode);
    // exchange sets the flag and returns its old value, so only the first failure of a log is
    // shown. A later success does not clear it; imsg_init does.
    if (!log.file && !std::exchange(log.open_failed_reported, true))
        console("can not log - fopen(\"%s\",\"%s\") failed\n", config.path.c_str(), mode);
    return log.file;
}

// The log, ready for writing; null when its lines are dropped.
log_file* begin_write(log_id id) {
    // The check comes before log_of, which indexes the array with the id as it is.
    if (!logging_enabled || !gmsg_log_enabled(id)) return nullptr;
    log_file& log = log_of(id);
    return log.file || open_log(log) ? &log : nullptr;
}

// A line that the disk refuses is lost: there is no other place to report that.
void put(log_file& log, std::string_view text) {
    fwrite_unlocked(text.data(), 1, text.size(), log.file);
    log.cur_size += std::ssize(text);
}

// The limit is tested after the whole line is in, so a line is never split between two files. With
// a limit of 1,048,576 bytes, a file of just that size stays open and the next line closes it. A
// log with cycle_at_open is only closed here, since open_log will move it; doing both would shift
// the copies twice.
void end_write(log_file& log) {
    if (log.config.flush || install_mode) fflush(log.file);
    if (log.cur_size <= log.config.max_size) return;
    close_log(log);
    log.just_cycled = true;
    if (!log.config.cycle_at_open) general_cycle_logs(log.config.path, log.config.num_old);
}

// The text must bring its own line end, as build_line sees to for most callers.
void write_stamped(log_id id, std::string_view text) {
    log_file* log = begin_write(id);
    if (!log) return;
    put(*log, log->config.time_stamp());
    put(*log, " ");
    put(*log, text);
    end_write(*log);
}

// Each line gets a line end, also a last one that had none. With double_dots, ".x" is written as
// "..x", so a line with a single "." can mark the end of a text.
void write_raw(log_id id, std::string_view text, bool double_dots) {
    log_file* log = begin_write(id);
    if (!log) return;
    while (auto line = line_next(text)) {
        if (double_dots && line->starts_with('.')) put(*log, ".");
        put(*log, *line);
        put(*log, "\n");
    }
    end_write(*log);
}

// ---- Building a line

// Callers log a failure first and look at errno afterwards.
class errno_keeper {
public:
    ~errno_keeper() { errno = kept_; }

private:
    // Read when the object is made, so declare it before any call that may change errno.
    int kept_ = errno;
};

struct line_form {
    std::string_view prefix;
    size_t max_chars = line_chars;
    bool end_line = true;
};

// The longest prefix, "WARNING: ", takes 9 of the 13 extra characters, the line end and the
// terminator one each. Check this sum before lengthening a prefix.
constexpr size_t buffer_for(size_t chars) {
    return chars + 13;  // the prefix, the line end and the terminator
}

// The notice passes through build_line and so through this function again: its wording must be one
// that secret_mask leaves alone, or the calls would not end. It is logged before the line that it
// is about.
void mask(std::span<char> text) {
    if (secret_mask(text)) dmsg2("Chopping password\n");
}

// The buffer must have buffer_for(max_chars) bytes. The min keeps the length inside it if
// pf_format reports more than it was allowed to write. A text cut at the limit loses its own line
// end and gets a new one here, which may replace the terminator, so use the returned view with its
// length. Masking comes last, over prefix and text together.
[[gnu::format(printf, 3, 0)]] std::string_view build_line(char* buffer, const line_form& form, const char* format,
                                                          va_list args) {
    size_t length = form.prefix.copy(buffer, form.prefix.size());
    length += std::min(pf_format(buffer + length, form.max_chars, format, args), form.max_chars);
    if (form.end_line && (length == 0 || buffer[length - 1] != '\n')) buffer[length++] = '\n';
    mask({buffer, length});
    return {buffer, length};
}

bool any_enabled(const log_list& list) {
    return std::ranges::any_of(list, gmsg_log_enabled);
}

enum class echoed { never, always, as_progress, when_testing };

struct entry_point {
    log_list logs;
    echoed on_console = echoed::never;
    line_form form = {};
};

bool wants_echo(echoed when) {
    return when == echoed::when_testing ? !install_mode && is_testing : when != echoed::never;
}

// max_chars sizes the stack buffer and must not be below the limit in entry.form; only traffic
// lines need the large one of 99,910 bytes. The line is built even when every log is off, because
// the trace ring keeps it.
template <size_t max_chars = line_chars>
[[gnu::format(printf, 2, 0)]] void enter(const entry_point& entry, const char* format, va_list args) {
    if (!lib_is_main_thread()) return;
    errno_keeper keeper;
    bool to_console = wants_echo(entry.on_console);
    line_form form = entry.form;
    // Most debug and traffic lines reach only the ring, which keeps just their beginning.
    if (!to_console && !any_enabled(entry.logs)) form.max_chars = std::min(form.max_chars, trace_width());

    char buffer[buffer_for(max_chars)];
    std::string_view line = build_line(buffer, form, format, args);
    trace(line);
    if (entry.on_console == echoed::as_progress && install_mode)
        console("%.*s", static_cast<int>(line.size()), line.data());
    else if (to_console)
        echo(line);
    for (log_id id : entry.logs) write_stamped(id, line);
}

// Contents go neither to the trace ring nor to the console, so nothing is formatted when all
// listed logs are off. The line end is left to write_raw, which ends each line itself.
[[gnu::format(printf, 3, 0)]] void enter_data(const log_list& list, bool double_dots, const char* format,
                                              va_list args) {
    if (!lib_is_main_thread() || !any_enabled(list)) return;
    errno_keeper keeper;
    char buffer[buffer_for(data_chars)];
    std::string_view text = build_line(buffer, {.max_chars = data_chars, .end_line = false}, format, args);
    for (log_id id : list) write_raw(id, text, double_dots);
}

[[gnu::format(printf, 2, 0)]] void enter_routed(const log_list& list, const char* format, va_list args) {
    if (!lib_is_main_thread() || !any_enabled(list)) return;
    errno_keeper keeper;
    char buffer[buffer_for(line_chars)];
    std::string_view line = build_line(buffer, {}, format, args);
    for (log_id id : list) {
        // An actions log that is off passes nothing on to info or the console.
        if (id == log_id::actions && gmsg_log_enabled(id)) {
            write_stamped(log_id::info, line);
            echo(line);
        }
        write_stamped(id, line);
    }
}

// ---- Configuring

bool is_yes(std::string_view word, std::string_view own_word) {
    // Every other word counts as no, even "yes".
    return equal_nocase(word, own_word) || equal_nocase(word, "true") || word == "1";
}

// Words are read by position, so a later one needs all those before it; an empty text leaves the
// defaults. For "off 0 0 no" the clamps give a limit of 1 byte and 1 old copy, and flush is false.
log_config read_config(const log_row& row, const std::string& text, bool debug) {
    log_config config = {.path = file_root("log/") + row.name + ".log", .cycle_at_open = row.kind == log_kind::per_run};
    std::vector<std::string> words = token_split(text, white_space);
    if (words.size() > 0) config.on = is_yes(words[0], "on");
    if (words.size() > 1) config.max_size = std::clamp<int64_t>(lib_bytes_parse(words[1]), 1, largest_max_bytes);
    if (words.size() > 2) config.num_old = std::clamp(str_to_int(words[2]), 1, most_old_copies);
    if (words.size() > 3) config.flush = is_yes(words[3], "flush");

    // These come after the words in order to override them: debug turns on and flushes every log,
    // and a serious log cannot be switched off, though its flush word still counts.
    if (debug) config.on = config.flush = true;
    if (row.kind == log_kind::serious) {
        config.on = true;
        config.time_stamp = lib_dateyeartime_with_millis;
    }
    return config;
}

void announce(const char* name, const log_config& config) {
    if (config.on)
        imsg("Log %s is on. Size=%s Num=%d Flush=%d\n", name, lib_bytes_string(config.max_size).c_str(), config.num_old,
             config.flush);
    else
        imsg("Log %s is off\n", name);
}

void save_copy(const std::string& from, const std::string& to) {
    if (!lib_file_copy(from, to)) console("Could not copy [%s] to [%s]\n", from.c_str(), to.c_str());
}

using enum log_id;

constexpr entry_point error_entry = {{error, warning, info, debug}, echoed::always, {"ERROR: "}};
// The limit is two below that of errors because the prefix is two longer: 9 + 1,985 and 7 + 1,987
// both make 1,994 characters.
constexpr entry_point warning_entry = {{warning, info, debug}, echoed::always, {"WARNING: ", warning_chars}};
constexpr entry_point info_entry = {{info, debug}};
constexpr entry_point debug_entry = {debug};
constexpr entry_point status_entry = {{info, debug, stats}};
constexpr entry_point connection_entry = {{tcp_info, tcp_data, debug}};
constexpr entry_point traffic_entry = {tcp_data, echoed::never, {"", traffic_chars}};
constexpr entry_point progress_entry = {{info, debug}, echoed::as_progress};
constexpr entry_point test_entry = {debug, echoed::when_testing};

}  // namespace

// The whole body of a function that only hands its "..." on.
#define WITH_ARGS(call)                                                                                                \
    va_list args;                                                                                                      \
    va_start(args, format);                                                                                            \
    call;                                                                                                              \
    va_end(args)

// A flag that every fork clears, because asking for the process id would be a system call for each log line.
void lib_set_main_thread() {
    // The static makes the registration happen once, however often this is called; a fork handler
    // cannot be taken back, and a second call would add another.
    [[maybe_unused]] static int registered = pthread_atfork(nullptr, nullptr, [] { is_main_process = false; });
    is_main_process = true;
}

bool lib_is_main_thread() {
    return is_main_process;
}

void emsg2(const char* format, ...) {
    WITH_ARGS(enter(error_entry, format, args));
}

void wmsg2(const char* format, ...) {
    WITH_ARGS(enter(warning_entry, format, args));
}

void imsg2(const char* format, ...) {
    WITH_ARGS(enter(info_entry, format, args));
}

void dmsg2(const char* format, ...) {
    WITH_ARGS(enter(debug_entry, format, args));
}

void smsg2(const char* format, ...) {
    WITH_ARGS(enter(status_entry, format, args));
}

void cmsg2(const char* format, ...) {
    WITH_ARGS(enter(connection_entry, format, args));
}

void cdmsg2(const char* format, ...) {
    WITH_ARGS(enter<traffic_chars>(traffic_entry, format, args));
}

void pmsg2(const char* format, ...) {
    WITH_ARGS(enter(progress_entry, format, args));
}

void tmsg2(const char* format, ...) {
    WITH_ARGS(enter(test_entry, format, args));
}

void gmsg(log_list list, const char* format, ...) {
    WITH_ARGS(enter_routed(list, format, args));
}

void gmsg_data(log_list list, const char* format, ...) {
    WITH_ARGS(enter_data(list, true, format, args));
}

void gmsg_data2(log_list list, const char* format, ...) {
    WITH_ARGS(enter_data(list, false, format, args));
}

void gmsg_text(log_id log, std::string_view text) {
    constexpr size_t piece_bytes = 16'000;  // what one call is sure to take whole
    while (!text.empty()) {
        std::string_view piece = utf8_cut(text, piece_bytes);
        // write_raw ends every piece with a line end, so a piece that is not the last is cut back
        // to its last full line. Of 20,000 bytes with a line end at index 15,990 and none from
        // there to 16,000, the first piece takes 15,991. A single line longer than a piece is
        // still broken.
        if (const size_t end = piece.rfind('\n'); piece.size() < text.size() && end != piece.npos)
            piece = piece.substr(0, end + 1);
        gmsg_data(log, "%.*s", static_cast<int>(piece.size()), piece.data());
        text.remove_prefix(piece.size());
    }
    gmsg_data2(log, ".\n");
}

// Works on a copy, since masking changes the text in place. The line is not cut to a length and
// does not enter the trace ring.
void gmsg_log(log_id log, std::string_view text) {
    if (!lib_is_main_thread() || !gmsg_log_enabled(log)) return;
    errno_keeper keeper;
    std::string line(text);
    mask(line);
    write_stamped(log, line);
}

void gmsg_log_all(std::string_view text) {
    for (int n = 0; n < log_count; n++) gmsg_log(static_cast<log_id>(n), text);
}

void emsg_log(std::string_view text) {
    gmsg_log(log_id::error, text);
}

// The cast turns a negative id into a huge number, so one comparison rejects both ends of the
// range. True does not mean that lines reach the disk: logging may be disabled or the path empty.
bool gmsg_log_enabled(log_id log) {
    return static_cast<unsigned>(log) < log_count && log_of(log).config.on;
}

bool log_info() {
    return gmsg_log_enabled(log_id::info);
}

bool log_debug() {
    return gmsg_log_enabled(log_id::debug);
}

bool log_info_flush() {
    return log_info() && log_of(log_id::info).config.flush;
}

bool log_debug_flush() {
    return log_debug() && log_of(log_id::debug).config.flush;
}

void imsg_ini_reload(const log_settings& settings) {
    lib_mkdir(file_root("log/"));
    is_testing = settings.testing;
    trace_set_exact_times(settings.debug);
    // All logs are configured before the first announce, which itself logs through imsg. A file
    // that is open stays so, and its new limit and flush setting apply from the next line.
    for (int n = 0; n < log_count; n++) logs[n].config = read_config(log_rows[n], settings.logs[n], settings.debug);
    for (int n = static_cast<int>(log_id::debug); n <= static_cast<int>(log_id::messages); n++)
        announce(log_rows[n].name, logs[n].config);
}

void imsg_set_enabled(bool on) {
    logging_enabled = on;
}

void imsg_console_gone() {
    has_console = false;
}

void imsg_flush() {
    for (log_file& log : logs)
        if (log.file) fflush(log.file);
}

void imsg_close() {
    for (log_file& log : logs) {
        close_log(log);
        // Without this the next line would move this run's file away and begin a new one.
        // gmsg_close leaves the flag alone, so a per-run log closed there does start afresh.
        log.config.cycle_at_open = false;
    }
}

void gmsg_close(log_id log) {
    close_log(log_of(log));
}

const std::string& imsg_getfile() {
    return log_of(log_id::info).config.path;
}

const std::string& emsg_getfile() {
    return log_of(log_id::error).config.path;
}

// Takes the paths from the configuration, so imsg_ini_reload must have run. The first line written
// to a per-run log would move away the very file that is to be saved.
void imsg_copy_logs(const std::string& name) {
    std::string directory = file_root("log/" + name + "/");
    lib_mkdir(directory);
    console("Server not shutdown last time. Backing up log files to %s\n", directory.c_str());
    for (const log_file& log : logs) {
        const std::string& path = log.config.path;
        if (log.config.on && lib_exists(path)) save_copy(path, directory + std::string(lib_file_name(path)));
    }
    for (const char* other : {"watch.log", "crash.log"}) {
        std::string from = file_root("log/") + other, to = directory + other;
        console("Copying [%s] to [%s]\n", from.c_str(), to.c_str());
        if (lib_file_size(from) > 0) save_copy(from, to);
    }
}

void imsg_init() {
    for (log_file& log : logs) {
        close_log(log);
        // The assignment replaces the whole entry, file pointer included, hence the close before
        // it. The config named here starts from log_config's own defaults, where on is true, and
        // its empty path drops the lines until imsg_setfile.
        log = {.config = {.cycle_at_open = true, .time_stamp = lib_dateyeartime_with_millis}};
    }
}

void imsg_setfile(const std::string& path) {
    for (log_file& log : logs) close_log(log);
    log_of(log_id::info).config.path = path;
}

void imsg_set_install(bool on) {
    install_mode = on;
}

bool imsg_is_install() {
    return install_mode;
}

// Runs inside a log call, so it goes past the file layer, which logs.
void general_cycle_logs(const std::string& path, int count) {
    if (path.empty()) return;
    // Goes from the oldest copy to the newest, so that each target is vacated before it is needed.
    // With a count of 3, path1 becomes path2, path0 becomes path1 and path becomes path0; the
    // former path2 is lost. A count below 1 is taken as 1, and a copy that does not exist is
    // passed over without waiting.
    for (int i = std::max(count, 1) - 1; i >= 0; i--) {
        std::string older = path + std::to_string(i);
        remove(older.c_str());
        rename_safe(i == 0 ? path : path + std::to_string(i - 1), older);
    }
}

bool rename_safe(const std::string& from, const std::string& to) {
    if (rename(from.c_str(), to.c_str()) == 0) return true;
    if (errno == EACCES || errno == EPERM || errno == EROFS)
        return false;  // for good, and this may be every line's wait
    for (int retry = 1; retry <= rename_retries; retry++) {
        // Waiting cannot help once the source is gone, and a target that exists is not to be
        // replaced by a retry.
        if (!lib_exists(from) || lib_exists(to)) return false;
        lib_msleep(rename_retry_ms);
        if (rename(from.c_str(), to.c_str()) != 0) continue;
        console("WARNING: rename(%s,%s) succeeded after a %d attempts\n", from.c_str(), to.c_str(), retry + 1);
        return true;
    }
    console("WARNING: rename(%s,%s) failed after %d attempts\n", from.c_str(), to.c_str(), rename_retries);
    return false;
}
