// deflate.h: compression into the raw format of RFC 1951, and the checksum that goes with it in a ZIP archive.
// deflate.cpp finds what repeats; deflate_blocks.h codes it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

struct deflated {
    std::string bytes;
    bool is_useless = false;  // the input is one block, and no longer than `bytes`: better keep it as it is
    bool is_text = false;     // a guess from the first block
};

// Levels go from 1 (fast) to 9 (small); any other is taken for the nearest. The input must be shorter than 2 GB.
deflated mzip_deflate(std::string_view input, int level);

uint32_t mzip_crc32(uint32_t crc, std::string_view bytes);  // continues `crc`, which is 0 at the start
