#include "watchdog/watch_log.h"

#include <sys/stat.h>

#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "base/emsg.h"
#include "base/safe.h"

namespace {

constexpr off_t max_log_bytes = 100'000;

std::string log_path;

}  // namespace

void watch_log_to(const std::string& path) {
    log_path = path;
}

void watch_log(const char* format, ...) {
    if (log_path.empty()) return;
    struct stat status;
    if (stat(log_path.c_str(), &status) == 0 && status.st_size > max_log_bytes)
        rename(log_path.c_str(), (log_path + ".old").c_str());

    va_list arguments;
    va_start(arguments, format);
    const std::string text = str_vformat(format, arguments);
    va_end(arguments);

    FILE* file = fopen(log_path.c_str(), "ae");
    if (!file) return;
    const time_t now = time(nullptr);
    fprintf(file, "%.24s: %s", ctime(&now), text.c_str());
    fclose(file);
}

// What base/lib_spawn.cpp would log in the server goes to the standard output here.
#define PRINTING_ENTRY_POINT(name)                                                                                     \
    void name(const char* format, ...) {                                                                               \
        va_list arguments;                                                                                             \
        va_start(arguments, format);                                                                                   \
        vprintf(format, arguments);                                                                                    \
        va_end(arguments);                                                                                             \
        fflush(stdout);                                                                                                \
    }
PRINTING_ENTRY_POINT(emsg2)
PRINTING_ENTRY_POINT(imsg2)
PRINTING_ENTRY_POINT(dmsg2)
