// lib_file.h: whole files, copies, version heads, scratch files, checksums and free space.
// What is here also sees the files in memory (mfile.h), unless it says otherwise; dlib.h has the plain disk tests.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/mfile.h"

int64_t lib_file_size(const std::string& path);  // 0 when it is missing
int64_t lib_ofile_size(const mfile& file);       // of a real file, without what is still buffered; 0 on failure
bool lib_exists_old(const std::string& path);    // whether it can be opened for reading
int64_t lib_file_size_old(const std::string& path);

constexpr size_t whole_file_max_bytes = 100 << 20;  // the most that is held in memory

// The whole file; nothing when it cannot be read or is larger than that.
std::optional<std::string> lib_file_read(const std::string& path);
std::optional<std::string> lib_file_read2(const std::string& path, bool through_layer);  // false: the disk's only
// Replaces the file on the disk; on failure the old one stays.
[[nodiscard]] bool lib_file_write(const std::string& path, std::string_view bytes);
[[nodiscard]] bool lib_file_copy(const std::string& from, const std::string& to);
// With `in_memory`, the copy of a file in memory stays there too when there is room.
[[nodiscard]] bool lib_file_copy2(const std::string& from, const std::string& to, bool in_memory);

bool lib_show_file(const std::string& path, print_fn print);       // all of it in one call
bool lib_show_file_text(const std::string& path, print_fn print);  // line by line, each ended by CR LF

std::string_view lib_file_name(std::string_view path);  // what follows the last "/" or "\"; a view into path
std::string lib_file_name_only(std::string_view path);  // the same with "_" for every blank, "&", "$", "+" and "-"

// The format version at the head of a data file: four bytes big-endian, or a decimal line. 0 when there is none.
int32_t lib_version_bin_read(mfile& file);
int32_t lib_version_text_read(mfile& file);
bool lib_version_bin_write(mfile& file, int32_t version);
bool lib_version_text_write(mfile& file, int32_t version);
// Create the file, holding only its head, unless it exists.
[[nodiscard]] bool lib_version_bin_add_if_not_there(const std::string& path, int32_t version);
[[nodiscard]] bool lib_version_text_add_if_not_there(const std::string& path, int32_t version);

// work/file0.tmp to file9.tmp in turn, removed first: the path is the caller's until ten more are handed out.
std::string lib_temp_file();

struct temp_file {
    std::string path;
    mfile file;
};
// A new file that only our user can read, named as the pattern with a number in place of its last "%d".
std::optional<temp_file> lib_mktemp(std::string_view pattern, const char* mode);

int32_t lib_checksum2(std::string_view bytes);  // the sum that the desktop client checks downloads with
int32_t lib_checksum(const std::string& path);  // 0 when it cannot be read
int lib_disk_free_mb();                         // of the data directory, at most 100,000,000; -1 when unknown
