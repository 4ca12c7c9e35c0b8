// safe_file.h: the ways to read and write stored data so that a full disk or a killed process loses nothing that was
// there. Every failure is logged here, once, with the path; the caller only acts on the result. A missing file
// that is not to be created is no error: errno is ENOENT then. Only the disk is seen, never a file in
// memory, and no directory is created. Other programs never inherit these files.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

enum class open_for {
    reading,
    updating,  // reading and writing a file that exists
    creating,  // the same, and an empty one is made when there is none
    starting,  // a new, empty file; whatever had that name is removed first
};

// A file that is read and written at given offsets, without a buffer. Closed when the object goes.
class disk_file {
public:
    disk_file() = default;
    disk_file(std::string path, open_for use, mode_t mode_if_new = 0666);
    disk_file(disk_file&& other) noexcept;
    disk_file& operator=(disk_file&& other) noexcept;
    ~disk_file();

    explicit operator bool() const { return fd_ >= 0; }
    int fd() const { return fd_; }
    const std::string& path() const { return path_; }
    int64_t size() const;  // -1 on failure

    // Exactly that many bytes. A file that ends before them fails too, without a line in the log.
    [[nodiscard]] bool read_at(int64_t offset, void* bytes, size_t count) const;
    std::optional<std::string> read_at(int64_t offset, size_t count) const;
    // As many as the file has there. A count far beyond its end costs nothing, so a stored length may be passed.
    std::optional<std::string> read_up_to(int64_t offset, size_t count = SIZE_MAX) const;
    std::optional<size_t> read_some(int64_t offset, void* bytes, size_t count) const;  // the same; how many

    // When a write that makes the file longer fails, the file is cut back to the length it had.
    [[nodiscard]] bool write_at(int64_t offset, std::string_view bytes);
    [[nodiscard]] bool write_at(int64_t offset, std::string_view bytes, int64_t old_size);  // saves asking for it
    [[nodiscard]] bool overwrite(int64_t offset, std::string_view bytes);  // bytes that are there: it cannot grow
    [[nodiscard]] std::optional<int64_t> append(std::string_view bytes);   // where the bytes begin
    [[nodiscard]] bool truncate(int64_t size);
    [[nodiscard]] bool sync();  // waits for the disk
    [[nodiscard]] bool close();

private:
    std::string path_;
    int fd_ = -1;
};

// Adds a record to the end of a file, which is made if need be: all of it or nothing.
[[nodiscard]] bool file_append(const std::string& path, std::string_view bytes, mode_t mode_if_new = 0666);

struct replace_options {
    std::optional<mode_t> mode;  // exactly these permissions; else the old file's, or the usual ones of a new file
    std::string temp_path;       // where the new content is written first; else the path with ".tmp" after it
    bool sync = false;           // wait for the disk, so that even a power cut leaves the old file or the new one
    bool for_directory_owner = false;  // when root writes it: it belongs to whoever owns its directory
};

// Replaces a whole file: readers, and a start after a crash, find all of the old content or all of the new.
[[nodiscard]] bool file_replace(const std::string& path, std::string_view bytes, const replace_options& options = {});

// The same for content that comes piece by piece. A failure is remembered and told by commit; without a commit
// that succeeds, the old file stays and nothing is left beside it.
class file_replacement {
public:
    explicit file_replacement(const std::string& path, const replace_options& options = {});
    file_replacement(const file_replacement&) = delete;
    file_replacement& operator=(const file_replacement&) = delete;
    ~file_replacement();

    explicit operator bool() const { return bool(temp_); }  // nothing has failed so far
    void write(std::string_view bytes);
    int64_t size() const { return size_; }  // the offset at which the next write lands
    [[nodiscard]] bool commit();

private:
    void write_through(std::string_view bytes);
    void discard();

    std::string path_;
    disk_file temp_;  // closed once anything has failed
    std::string buffered_;
    int64_t size_ = 0;
    bool sync_;
};

// The lines of a file, of any length:  for (line_reader lines(path); auto line = lines.next();) ...
// The byte order mark that some editors put at the start of a file is passed over.
class line_reader {
public:
    explicit line_reader(const std::string& path, int64_t offset = 0);

    bool is_open() const { return bool(file_); }
    // Without its LF or CR LF; valid until the next call. Nothing at the end of the file, or after a failure.
    std::optional<std::string_view> next();
    bool failed() const { return failed_; }  // a file that is there could not be read to its end

    // Of the line that next gave last:
    int64_t line_start() const { return line_start_; }
    int64_t line_end() const { return buffer_offset_ + static_cast<int64_t>(taken_); }  // where the next one starts
    bool line_complete() const { return complete_; }  // false for a last line without LF, as a cut file has

private:
    bool read_more();

    disk_file file_;
    std::string buffer_;
    int64_t buffer_offset_;  // of buffer_[0] in the file
    size_t taken_ = 0;       // bytes of the buffer that were handed out
    int64_t line_start_ = 0;
    bool complete_ = false;
    bool failed_ = false;
};
