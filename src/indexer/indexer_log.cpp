/*
 * Turns printf-style messages into timed lines of a log file that is rotated by size. A message
 * passes the level check first, so a suppressed one costs no formatting, and then goes through
 * log_data, which opens the file on the first line and again after each close. Lines stay in the
 * stream's buffer until a flush or a close. The path has to be set before the first message.
 */
#include "indexer/indexer_log.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_time.h"
#include "base/safe.h"

namespace {

constexpr int64_t max_log_bytes = 1'000'000;
constexpr size_t max_text_bytes = 990;

struct {
    std::string path;
    FILE* file = nullptr;
    int64_t bytes = 0;
    int level = 1;
} fts_log;

// Keeps two old copies.
void cycle() {
    log_close();
    // The older copy moves on first, or the second rename would overwrite it. Without the close,
    // the open stream would go on writing into the renamed file.
    rename((fts_log.path + "0").c_str(), (fts_log.path + "1").c_str());
    rename(fts_log.path.c_str(), (fts_log.path + "0").c_str());
}

// A line that cannot be written is dropped.
void log_data(std::string text) {
    if (!fts_log.file) {
        // Appending keeps what an earlier run left, so the count starts from that size.
        fts_log.bytes = lib_disk_file_size(fts_log.path);
        fts_log.file = fopen(fts_log.path.c_str(), "ae");
        if (!fts_log.file) return;
    }
    // A text of 1500 bytes keeps 989 and gets the newline as its 990th, so the next entry still
    // starts on its own line.
    if (text.size() > max_text_bytes) text.replace(max_text_bytes - 1, text.npos, "\n");
    const std::string line = lib_dateyeartime_with_millis() + " " + text;
    fts_log.bytes += int64_t(fwrite(line.data(), 1, line.size(), fts_log.file));
    if (fts_log.bytes > max_log_bytes) cycle();
}

}  // namespace

void set_log_name(const std::string& path) {
    lib_mkdir(path);
    fts_log.path = path;
}

void fts_set_log_level(int level) {
    fts_log.level = level;
    wmsg("log_level=%d\n", level);
}

void do_log_flush() {
    if (fts_log.file) fflush(fts_log.file);
}

void log_close() {
    if (fts_log.file) fclose(fts_log.file);
    fts_log.file = nullptr;
}

#define LOG_ENTRY_POINT(name, from_level)                                                                              \
    void name(const char* format, ...) {                                                                               \
        if (from_level > 0 && fts_log.level < from_level) return;                                                      \
        const int reason = errno;                                                                                      \
        va_list arguments;                                                                                             \
        va_start(arguments, format);                                                                                   \
        log_data(str_vformat(format, arguments));                                                                      \
        va_end(arguments);                                                                                             \
        errno = reason;                                                                                                \
    }
LOG_ENTRY_POINT(emsg2, 0)
LOG_ENTRY_POINT(wmsg2, 0)
LOG_ENTRY_POINT(pmsg2, 1)
LOG_ENTRY_POINT(imsg2, 1)
LOG_ENTRY_POINT(tmsg2, 1)
LOG_ENTRY_POINT(dmsg2, 2)
