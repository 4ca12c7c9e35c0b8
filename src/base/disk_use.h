// disk_use.h: what a stored file counts wherever the space for files is limited: in a user's quota and in the groups'
// filespace. Whole blocks, and one even when it is empty, as every file takes an inode too. A limit holds only if all
// who ask for room, count a file, take it off or count anew do so with these.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

constexpr int64_t disk_block_bytes = 4096;

constexpr int64_t disk_use_of(int64_t file_bytes) {
    return std::max<int64_t>((file_bytes + disk_block_bytes - 1) / disk_block_bytes, 1) * disk_block_bytes;
}

int64_t disk_use(const std::string& path);  // 0 when it is missing

// Of the data directory. INT64_MAX where the file system sets no limit, or does not tell.
int64_t disk_free_inodes();
