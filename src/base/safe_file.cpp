#include "base/safe_file.h"

#include <fcntl.h>
#include <sys/select.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/emsg.h"

namespace {

constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
constexpr size_t piece_bytes = 64 * 1024;  // what is gathered for one write, or asked for in one read
constexpr int low_numbers_for_files = 32;  // few are open at once, but for files that somebody takes his time to read

// Always false, so that a function can end with it.
bool failure(const char* what, const std::string& path) {
    int reason = errno;
    emsg("Could not %s {%s} - %s\n", what, path.c_str(), strerror(reason));
    errno = reason;
    return false;
}

int open_flags(open_for use) {
    switch (use) {
    case open_for::reading: return O_RDONLY;
    case open_for::updating: return O_RDWR;
    case open_for::creating: return O_RDWR | O_CREAT;
    case open_for::starting: return O_RDWR | O_CREAT | O_EXCL;
    }
    return O_RDONLY;
}

// Sockets need the numbers that select can serve. Where the limit for open files is low, a file keeps such a one.
int out_of_the_way_of_sockets(int fd) {
    if (fd < low_numbers_for_files || fd >= FD_SETSIZE) return fd;
    const int high = fcntl(fd, F_DUPFD_CLOEXEC, FD_SETSIZE);
    if (high < 0) return fd;
    close(fd);
    return high;
}

bool write_all(int fd, int64_t offset, std::string_view bytes) {
    while (!bytes.empty()) {
        ssize_t written = pwrite(fd, bytes.data(), bytes.size(), offset);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return false;
        bytes.remove_prefix(written);
        offset += written;
    }
    return true;
}

// Replacing a symbolic link would cut it off from the file it stands for.
std::string followed(const std::string& path) {
    struct stat status;
    char target[PATH_MAX];
    bool is_link = lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
    return is_link && realpath(path.c_str(), target) ? target : path;
}

// A rename is on the disk only when its directory is.
bool sync_directory_of(const std::string& path) {
    size_t slash = path.rfind('/');
    disk_file directory(slash == path.npos ? "." : path.substr(0, slash + 1), open_for::reading);
    return directory && directory.sync();
}

}  // namespace

disk_file::disk_file(std::string path, open_for use, mode_t mode_if_new) : path_(std::move(path)) {
    if (use == open_for::starting) unlink(path_.c_str());
    fd_ = open(path_.c_str(), open_flags(use) | O_CLOEXEC, mode_if_new);
    bool just_missing = errno == ENOENT && !(open_flags(use) & O_CREAT);
    if (fd_ < 0 && !just_missing) failure("open", path_);
    fd_ = out_of_the_way_of_sockets(fd_);
}

disk_file::disk_file(disk_file&& other) noexcept : path_(std::move(other.path_)), fd_(std::exchange(other.fd_, -1)) {}

disk_file& disk_file::operator=(disk_file&& other) noexcept {
    std::swap(path_, other.path_);
    std::swap(fd_, other.fd_);
    if (other && &other != this) (void)other.close();
    return *this;
}

disk_file::~disk_file() {
    if (fd_ >= 0) (void)close();  // a failure is in the log
}

int64_t disk_file::size() const {
    struct stat status;
    if (fd_ < 0) return -1;
    if (fstat(fd_, &status) == 0) return status.st_size;
    failure("find the size of", path_);
    return -1;
}

std::optional<size_t> disk_file::read_some(int64_t offset, void* bytes, size_t count) const {
    if (fd_ < 0) return std::nullopt;
    size_t total = 0;
    while (total < count) {
        ssize_t got = pread(fd_, static_cast<char*>(bytes) + total, count - total, offset + total);
        if (got == 0) break;
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) {
            failure("read", path_);
            return std::nullopt;
        }
        total += got;
    }
    return total;
}

bool disk_file::read_at(int64_t offset, void* bytes, size_t count) const {
    return read_some(offset, bytes, count) == count;
}

std::optional<std::string> disk_file::read_at(int64_t offset, size_t count) const {
    std::optional<std::string> bytes = read_up_to(offset, count);
    if (bytes && bytes->size() < count) bytes.reset();
    return bytes;
}

std::optional<std::string> disk_file::read_up_to(int64_t offset, size_t count) const {
    if (count > piece_bytes) {
        int64_t end = size();
        if (end < 0 || offset < 0) return std::nullopt;
        count = std::min<size_t>(count, std::max<int64_t>(end - offset, 0));
    }
    std::string bytes(count, '\0');
    std::optional<size_t> got = read_some(offset, bytes.data(), count);
    if (!got) return std::nullopt;
    bytes.resize(*got);
    return bytes;
}

bool disk_file::write_at(int64_t offset, std::string_view bytes, int64_t old_size) {
    if (old_size < 0) return false;
    if (write_all(fd_, offset, bytes)) return true;
    int reason = errno;
    if (size() > old_size) (void)truncate(old_size);
    errno = reason;
    return failure("write", path_);
}

bool disk_file::write_at(int64_t offset, std::string_view bytes) {
    return write_at(offset, bytes, size());
}

bool disk_file::overwrite(int64_t offset, std::string_view bytes) {
    return write_at(offset, bytes, INT64_MAX);
}

std::optional<int64_t> disk_file::append(std::string_view bytes) {
    int64_t end = size();
    return write_at(end, bytes, end) ? std::optional(end) : std::nullopt;
}

bool disk_file::truncate(int64_t size) {
    return fd_ >= 0 && (ftruncate(fd_, size) == 0 || failure("set the size of", path_));
}

bool disk_file::sync() {
    return fd_ >= 0 && (fsync(fd_) == 0 || failure("sync", path_));
}

bool disk_file::close() {
    return fd_ >= 0 && (::close(std::exchange(fd_, -1)) == 0 || failure("close", path_));
}

bool file_append(const std::string& path, std::string_view bytes, mode_t mode_if_new) {
    disk_file file(path, open_for::creating, mode_if_new);
    return file.append(bytes) && file.close();
}

bool file_replace(const std::string& path, std::string_view bytes, const replace_options& options) {
    file_replacement replacement(path, options);
    replacement.write(bytes);
    return replacement.commit();
}

file_replacement::file_replacement(const std::string& path, const replace_options& options)
    : path_(followed(path)), sync_(options.sync) {
    struct stat old;
    bool has_old = stat(path_.c_str(), &old) == 0;
    if (has_old && !S_ISREG(old.st_mode)) {
        emsg("Could not replace {%s} - it is not a regular file\n", path_.c_str());
        return;
    }
    std::optional<mode_t> mode = options.mode;
    if (!mode && has_old) mode = old.st_mode & 07777;

    // Made with its final mode, so that a secret is never open to others, not even for a moment.
    temp_ = disk_file(options.temp_path.empty() ? path_ + ".tmp" : options.temp_path, open_for::starting,
                      mode.value_or(0666));
    if (!temp_) return;
    // A tool that root runs must not take a file away from the server's user.
    if (options.for_directory_owner) has_old = stat((path_.substr(0, path_.rfind('/') + 1) + ".").c_str(), &old) == 0;
    bool owner_kept = !has_old || geteuid() != 0 || fchown(temp_.fd(), old.st_uid, old.st_gid) == 0;
    if (!owner_kept || (mode && fchmod(temp_.fd(), *mode) != 0))
        wmsg("Could not set the owner or mode of {%s} - %s\n", temp_.path().c_str(), strerror(errno));
}

file_replacement::~file_replacement() {
    discard();
}

void file_replacement::discard() {
    if (!temp_) return;
    unlink(temp_.path().c_str());
    temp_ = {};
}

void file_replacement::write_through(std::string_view bytes) {
    if (temp_ && !bytes.empty() && !temp_.append(bytes)) discard();
}

void file_replacement::write(std::string_view bytes) {
    size_ += std::ssize(bytes);
    if (buffered_.size() + bytes.size() > piece_bytes) {
        write_through(buffered_);
        buffered_.clear();
    }
    if (bytes.size() >= piece_bytes)
        write_through(bytes);
    else
        buffered_ += bytes;
}

bool file_replacement::commit() {
    write_through(buffered_);
    if (!temp_) return false;
    disk_file written = std::move(temp_);
    bool replaced = (!sync_ || written.sync()) && written.close() &&
                    (rename(written.path().c_str(), path_.c_str()) == 0 || failure("replace", path_));
    if (!replaced) unlink(written.path().c_str());
    if (replaced && sync_) sync_directory_of(path_);  // whatever it says, readers find the new content now
    return replaced;
}

line_reader::line_reader(const std::string& path, int64_t offset)
    : file_(path, open_for::reading), buffer_offset_(offset), failed_(!file_ && errno != ENOENT) {}

// Drops what was handed out and reads on; false at the end of the file.
bool line_reader::read_more() {
    if (!file_ || failed_) return false;
    buffer_.erase(0, taken_);
    buffer_offset_ += std::exchange(taken_, 0);

    size_t kept = buffer_.size();
    buffer_.resize(kept + piece_bytes);
    std::optional<size_t> got = file_.read_some(buffer_offset_ + kept, &buffer_[kept], piece_bytes);
    buffer_.resize(kept + got.value_or(0));
    failed_ = !got;
    return got > 0u;
}

std::optional<std::string_view> line_reader::next() {
    size_t feed = buffer_.find('\n', taken_);
    while (feed == buffer_.npos) {
        size_t searched = buffer_.size() - taken_;
        if (!read_more()) break;
        feed = buffer_.find('\n', searched);
    }
    if (failed_ || taken_ == buffer_.size()) return std::nullopt;

    complete_ = feed != buffer_.npos;
    line_start_ = line_end();
    std::string_view line = std::string_view(buffer_).substr(taken_, feed - taken_);
    taken_ += line.size() + complete_;
    if (complete_ && line.ends_with('\r')) line.remove_suffix(1);
    if (line_start_ == 0 && line.starts_with(byte_order_mark)) line.remove_prefix(byte_order_mark.size());
    return line;
}
