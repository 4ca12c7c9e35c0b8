// mfile.h: streams on files, real or in memory. An "m" in a writing mode ("wbm") keeps a short-lived work file in
// memory; every later open, rename, removal, copy or size query of that path finds it there, whatever its mode.
// At most ten are kept: when room is needed, the closed one that was used longest ago goes to the disk.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <source_location>
#include <string>
#include <string_view>

struct mem_file;

// An open file, closed when the object goes. Whoever wrote to it calls mem_fclose, which tells whether all arrived.
// Every function below takes one that is not open, and then does nothing.
class mfile {
public:
    enum class closing { by_register, plainly, never };  // as the stream came: from my_fopen, from elsewhere, on loan

    mfile() = default;
    explicit mfile(std::shared_ptr<mem_file> cached) : cached_(std::move(cached)) {}
    mfile(FILE* stream, closing how) : stream_(stream), closing_(how) {}
    static mfile borrow(FILE* stream) { return {stream, closing::never}; }  // stdout or stderr: closing only flushes
    mfile(mfile&& other) noexcept;
    mfile& operator=(mfile&& other) noexcept;
    ~mfile();

    explicit operator bool() const { return stream_ || cached_; }
    FILE* stream() const { return stream_; }            // of a real file, for fseek, fflush and fileno; else null
    mem_file* cached() const { return cached_.get(); }  // of a file in memory; else null

private:
    friend bool mem_fclose(mfile& file, std::source_location where);

    FILE* stream_ = nullptr;
    closing closing_ = closing::never;
    std::shared_ptr<mem_file> cached_;
};

// Modes are fopen's. A file in memory can be open only once at a time, is read from its start and written at its end.
// When a real file cannot be opened, errno says why. Other programs never inherit the file.
mfile mem_fopen(const std::string& path, const char* mode,
                std::source_location where = std::source_location::current());
// False when the close or any earlier write failed. A file in memory stays there.
[[nodiscard]] bool mem_fclose(mfile& file, std::source_location where = std::source_location::current());

// The next line, of any length, with its line end as it stands in the file. False when nothing is left.
bool mem_getline(mfile& file, std::string& line);
char* mem_fgets(char* buffer, int size, mfile& file);  // as fgets; the buffer is emptied first
size_t mem_fread(void* items, size_t size, size_t count, mfile& file);
bool mem_feof(const mfile& file);  // in memory: as soon as all is read; on the disk: once a read has met the end

bool mem_fputs(std::string_view bytes, mfile& file);
size_t mem_fwrite(const void* items, size_t size, size_t count, mfile& file);
[[gnu::format(printf, 2, 3)]] int mem_fprintf(mfile& file, const char* format, ...);
[[gnu::format(printf, 2, 0)]] int mem_vfprintf(mfile& file, const char* format, va_list arguments);

// True when done. Both refuse an open file in memory. Removing one leaves a disk file of the same name alone.
bool mem_remove(const std::string& path, std::source_location where = std::source_location::current());
// A file in memory goes to the disk under its new name, unless `keep_in_memory`; if that fails it stays as it was.
[[nodiscard]] bool mem_rename(const std::string& from, const std::string& to, bool keep_in_memory = false,
                              std::source_location where = std::source_location::current());

void mem_set_max_files(int count);  // 0 to 10; files above the limit leave one by one as new ones are asked for
inline bool mem_file_is_real(const mfile& file) {
    return !file.cached();
}
std::optional<int64_t> mem_file_size(const std::string& path);    // nothing when no such file is in memory
std::optional<std::string> mem_file_get_data(const mfile& file);  // all it holds; nothing for a real file
bool mem_file_copy(const mfile& from, const std::string& to);     // memory to memory; false when that cannot be
void mem_file_read(const std::string& path);                      // brings a disk file into memory, if there is room

// Write to the disk and forget; false when the file was not in memory, or had to stay there.
bool mfile_to_disk(mfile& file);  // closes it
bool mfile_name_to_disk(const std::string& path);
bool mem_file_flush_all();  // true when none is left
void mfile_show();          // at a clean stop: reports what is left in memory as errors, and drops it
