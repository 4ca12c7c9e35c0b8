// zip_directory.h: the records of a ZIP archive that say what it holds: reading and checking them, and writing them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/zip.h"

class disk_file;

struct zip_entry {
    uint16_t made_by = 0, needed = 0, flags = 0, method = 0;
    uint32_t time = 0;  // as MS-DOS has it, the date in the upper half
    uint32_t crc = 0, compressed_size = 0, size = 0;
    uint16_t first_disk = 0, internal_attributes = 0;
    uint32_t external_attributes = 0;
    uint32_t offset = 0;  // of its local header
    std::string name, extra, comment;
};

struct zip_directory {
    std::vector<zip_entry> members;
    std::string comment;
    int64_t start = 0;  // in the file; the members' data ends there
};

// Also compares each member's local header with its entry. What is wrong goes to the log of warnings.
[[nodiscard]] zip_result readzipfile(const disk_file& archive, zip_directory& directory);

std::string zip_local_header(const zip_entry& member);            // without an extra field
std::string zip_directory_bytes(const zip_directory& directory);  // with the end record

void zipwarn(const std::string& text);
