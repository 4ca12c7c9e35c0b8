/*
 * Gives tests their surroundings: directories and small file systems that go with their objects,
 * whole-file reads and writes, text searches, and waiting with a deadline. Both writers go through
 * put, which throws on failure, while read_file answers a missing file with an empty string, and
 * the walk through /proc relies on that. A small_disk can be filled only once its mount has
 * succeeded. eventually polls against a time_limit, which notes the queueing times of threads at
 * its start and later takes off their growth.
 */
#include "support/scratch.h"

#include <fcntl.h>
#include <regex.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <thread>

namespace fs = std::filesystem;

namespace {

void put(const std::string& path, std::string_view bytes, std::ios::openmode mode) {
    // A bare file name has an empty parent path; made absolute first, it yields the working
    // directory.
    fs::create_directories(fs::absolute(path).parent_path());
    std::ofstream out(path, std::ios::binary | mode);
    out << bytes;
    // Buffered bytes may fail only when they are flushed, so the state is tested after closing.
    out.close();
    if (!out) throw std::runtime_error("cannot write " + path);
}

// Mounts of our own: directly as root, else inside a user namespace in which we keep our ids.
bool own_mounts() {
    if (unshare(CLONE_NEWNS) != 0) {
        // Read before the second unshare: in a new user namespace without a map, both would come
        // out as the overflow id.
        const std::string user = std::to_string(getuid()), group = std::to_string(getgid());
        if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
        // Linux lets an unprivileged process write gid_map only after setgroups has been denied.
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << user + " " + user + " 1";
        std::ofstream("/proc/self/gid_map") << group + " " + group + " 1";
    }
    // Without this, a mount made here could spread back to the namespace the process came from.
    return mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}

// How long each thread of a process, and of all below it, has been ready to run without running. Nothing where the
// system does not tell.
void add_queued_times(const std::string& process, std::map<std::string, std::chrono::nanoseconds>& times) {
    std::error_code gone;
    for (fs::directory_iterator thread("/proc/" + process + "/task", gone), end; thread != end;
         thread.increment(gone)) {
        int64_t ran = 0, queued = 0;
        // A file that cannot be read leaves both numbers at 0. The second one is the time spent
        // waiting on a run queue, in nanoseconds.
        std::istringstream(read_file(thread->path() / "schedstat")) >> ran >> queued;
        times[thread->path().filename()] = std::chrono::nanoseconds(queued);
        std::istringstream children(read_file(thread->path() / "children"));
        for (std::string child; children >> child;) add_queued_times(child, times);
    }
}

}  // namespace

scratch_dir::scratch_dir() : path_(fs::temp_directory_path() / "parlevo-test-XXXXXX") {
    // mkdtemp replaces the X's in place, so path_ holds the real name from here on.
    if (!mkdtemp(path_.data())) throw std::runtime_error("cannot make " + path_);
}

scratch_dir::~scratch_dir() {
    std::error_code ignored;
    if (std::getenv("PARLEVO_KEEP"))
        std::printf("kept %s\n", path_.c_str());
    else
        fs::remove_all(path_, ignored);
}

small_disk::small_disk(std::string directory, long kilobytes) : directory_(std::move(directory)) {
    const std::string options = "size=" + std::to_string(kilobytes) + "k";
    mounted_ = own_mounts() && mount("tmpfs", directory_.c_str(), "tmpfs", 0, options.c_str()) == 0;
}

small_disk::~small_disk() {
    if (mounted_) umount2(directory_.c_str(), MNT_DETACH);
}

void small_disk::fill(long leave_bytes) const {
    if (!mounted_) throw std::runtime_error("not filling the machine's own disk");
    // An old ballast would count as used room, so it goes before the free space is measured.
    free_ballast();
    const int fd = open((directory_ + "/ballast").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600);
    struct statvfs disk;
    // A running server may take a block between the question and the claim.
    while (fd >= 0 && fstatvfs(fd, &disk) == 0) {
        // With 250 free blocks of 4096 bytes and 4096 to leave, the claim is 1019904 bytes.
        // posix_fallocate returns its error instead of setting errno, and only ENOSPC leads to a
        // new measurement.
        const long bytes = long(disk.f_bavail * disk.f_frsize) - leave_bytes;
        if (bytes <= 0 || posix_fallocate(fd, 0, bytes) != ENOSPC) break;
    }
    close(fd);
}

void small_disk::free_ballast() const {
    fs::remove(directory_ + "/ballast");
}

std::string read_file(const std::string& path) {
    std::ostringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return std::move(bytes).str();
}

void write_file(const std::string& path, std::string_view bytes) {
    put(path, bytes, std::ios::trunc);
}

void append_file(const std::string& path, std::string_view bytes) {
    put(path, bytes, std::ios::app);
}

bool file_exists(const std::string& path) {
    return access(path.c_str(), F_OK) == 0;
}

std::string source_path(std::string_view name) {
    return SOURCE_DIR "/" + std::string(name);
}

std::string program_path(std::string_view name) {
    return PROGRAM_DIR "/" + std::string(name);
}

std::string auth_program(const std::string& dir) {
    const std::string program = dir + "/auth_program.sh";
    fs::copy_file(source_path("tests/users/auth_program.sh"), program, fs::copy_options::skip_existing);
    return program + " " + dir;
}

bool contains(std::string_view text, std::string_view part) {
    return text.find(part) != text.npos;
}

int count_of(std::string_view text, std::string_view part) {
    int count = 0;
    // Matches do not overlap: "aa" is found twice in "aaaa".
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + part.size())) ++count;
    return count;
}

std::optional<std::string> match_of(const std::string& text, const std::string& expression) {
    regex_t compiled;
    if (regcomp(&compiled, expression.c_str(), REG_EXTENDED | REG_NEWLINE) != 0)
        throw std::runtime_error("bad expression " + expression);
    regmatch_t found[2];
    const bool matched = regexec(&compiled, text.c_str(), 2, found, 0) == 0;
    regfree(&compiled);
    if (!matched) return std::nullopt;
    // The comparison serves as the index: 1 when the group took part in the match, 0 for the whole
    // match when its offset is -1.
    const regmatch_t& part = found[found[1].rm_so >= 0];
    return text.substr(part.rm_so, part.rm_eo - part.rm_so);
}

time_limit::time_limit(std::chrono::milliseconds limit) : start_(std::chrono::steady_clock::now()), limit_(limit) {
    add_queued_times("self", queued_before_);
}

bool time_limit::is_over() const {
    const auto passed = std::chrono::steady_clock::now() - start_;
    if (passed < limit_) return false;
    std::map<std::string, std::chrono::nanoseconds> queued;
    add_queued_times("self", queued);
    std::chrono::nanoseconds longest{};
    for (const auto& [thread, time] : queued) {
        const auto before = queued_before_.find(thread);
        longest = std::max(longest, before == queued_before_.end() ? time : time - before->second);
    }
    // Only the longest wait is taken off, since the waits of several threads may overlap. With a
    // limit of 30 s, 31 s passed and 2 s queued, 29 s count and the time is not over.
    return passed - longest >= limit_;
}

bool eventually(const std::function<bool()>& done, std::chrono::milliseconds limit) {
    const time_limit patience(limit);
    while (!done()) {
        if (patience.is_over()) return false;
        std::this_thread::sleep_for(20ms);
    }
    return true;
}
