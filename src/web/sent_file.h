// sent_file.h: a file on its way to a browser. It is read piece by piece, as the browser takes it, so that a thousand
// who fetch a large file, or never read it, cost the server a piece each. Those who fetch the same one share it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/safe_file.h"

struct sent_file {
    std::shared_ptr<const disk_file> file;
    int64_t from = 0, to = 0;  // what is still to be sent
    int32_t checksum = 0;      // lib_checksum2 of all that there was at first
};

// With strip_signature it begins behind the PKCS#7 block at the start of the file. Nothing, and errno, for a file that
// cannot be read.
std::optional<sent_file> sent_file_open(const std::string& path, bool strip_signature);

std::optional<std::string> sent_file_next(sent_file& file);  // the next piece; nothing when reading it fails
