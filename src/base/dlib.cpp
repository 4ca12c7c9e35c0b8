#include "base/dlib.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <optional>
#include <thread>

#include "base/dfile.h"
#include "base/emsg.h"
#include "base/flock.h"
#include "base/lib_text.h"
#include "base/phrases.h"

namespace {

constexpr mode_t directory_mode = 0770, lock_file_mode = 0700;
constexpr int most_number_chars = 47;
constexpr size_t split_chars = 4999;

int process_lock = -1;

// The process id of whoever holds that lock; 0 when he lives in another container.
std::optional<pid_t> lock_holder(const std::string& path) {
    const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0) return {};
    struct flock whole_file = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
    const bool held = fcntl(fd, F_GETLK, &whole_file) == 0 && whole_file.l_type != F_UNLCK;
    close(fd);
    return held ? std::optional(std::max(whole_file.l_pid, 0)) : std::nullopt;
}

std::optional<struct stat> status_of(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? std::optional(status) : std::nullopt;
}

}  // namespace

bool lib_exists(const std::string& path) {
    return status_of(path).has_value();
}

bool lib_is_dir(const std::string& path) {
    auto status = status_of(path);
    return status && S_ISDIR(status->st_mode);
}

bool lib_is_file(const std::string& path) {
    auto status = status_of(path);
    return status && S_ISREG(status->st_mode);
}

bool lib_is_symlink(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

int64_t lib_disk_file_size(const std::string& path) {
    auto status = status_of(path);
    return status ? status->st_size : 0;
}

time_t lib_file_time(const std::string& path) {
    if (!has_path(path))
        wmsg("Tried lib_file_time(%s) - should always have path specified in filename\n", path.c_str());
    auto status = status_of(path);
    return status ? status->st_mtime : 0;
}

time_t lib_last_file_time(const std::vector<std::string>& paths) {
    time_t newest = 0;
    for (const std::string& path : paths) newest = std::max(newest, lib_file_time(path));
    return newest;
}

// A marker speaks by being there, so one that stays empty on a full disk has done its work.
bool file_create(const std::string& path) {
    int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (fd < 0) return false;
    if (write(fd, "x", 1) != 1) dmsg("Failed to write data to file {%s}\n", path.c_str());
    close(fd);
    return true;
}

void lib_mkdir(std::string_view path) {
    std::string directory(path.substr(0, path.find_last_of("/\\") + 1));
    std::ranges::replace(directory, '\\', '/');
    if (lib_is_dir(directory)) return;  // the usual case, since writers call this before every file they make
    for (size_t slash = directory.find('/', 2); slash != directory.npos; slash = directory.find('/', slash + 1))
        lib_mkdir_real(directory.substr(0, slash));
}

void lib_mkdir_real(const std::string& path) {
    mkdir(path.c_str(), directory_mode);
}

bool lib_get_process_lock(const std::string& path) {
    if (process_lock >= 0) return true;
    lib_mkdir(path);
    imsg("lib_get_process_lock(%s)\n", path.c_str());
    const int fd = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, lock_file_mode);
    if (fd >= 0 && lib_flock(fd, LOCK_EX | LOCK_NB)) {
        process_lock = fd;
        return true;
    }
    const int reason = errno;
    imsg("failed to %s (%s)\n", fd < 0 ? "open" : "flock", path.c_str());
    if (fd >= 0) close(fd);
    errno = reason;
    return false;
}

bool lib_process_lock_is_held(const std::string& path) {
    return lock_holder(path).has_value();
}

int lib_process_lock_holder(const std::string& path) {
    return lock_holder(path).value_or(0);
}

void lib_free_process_lock() {
    if (process_lock >= 0) close(process_lock);  // which unlocks
    process_lock = -1;
}

void lib_usleep(int microseconds) {
    std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
}

void lib_msleep(int milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

std::string strlwr(std::string text) {
    std::ranges::transform(text, text.begin(), ascii_lower);
    return text;
}

int stricmp(std::string_view a, std::string_view b) {
    for (size_t i = 0; i < a.size() && i < b.size(); i++) {
        auto x = static_cast<signed char>(ascii_lower(a[i])), y = static_cast<signed char>(ascii_lower(b[i]));
        if (x != y) return x < y ? -1 : 1;
    }
    return (a.size() > b.size()) - (a.size() < b.size());
}

int strnicmp(std::string_view a, std::string_view b, size_t count) {
    return stricmp(a.substr(0, count), b.substr(0, count));
}

std::string_view lib_chop_eol(std::string_view text) {
    return text.substr(0, text.find_first_of("\r\n"));
}

std::string_view lib_quote_skip(std::string_view text) {
    return text.substr(text.starts_with("> ") ? 2 : text.starts_with('>') ? 1 : 0);
}

int lib_atoi_trunc(std::string_view text, int count) {
    return atoi(std::string(text.substr(0, std::clamp(count, 0, most_number_chars))).c_str());
}

int lib_hash(std::string_view text, int buckets) {
    int64_t hash = 0, position = 0;
    for (char c : text.substr(0, text.find('>')))
        hash = (hash * 8 + static_cast<signed char>(c) * position++) % buckets;
    return static_cast<int>(std::abs(hash));
}

std::vector<std::string> lib_word_split_with_phrases(std::string_view text, size_t max_words, bool keep_empty) {
    return split_with_phrases(text.substr(0, split_chars), "\"'", max_words, keep_empty);
}
