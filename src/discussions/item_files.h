// item_files.h: the bucket files that are kept open, and what they add to the disk use. For item_index and item_text.
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <string_view>

#include "base/safe_file.h"
#include "discussions/item_index.h"

struct bucket_file {
    int gid, bucket;
    disk_file file;
    int64_t size;     // nobody else writes to it
    idx_header head;  // of an index file, as it is on the disk

    // What makes the file longer is counted. After a failure it has its old length, and errno says why.
    [[nodiscard]] bool write_at(int64_t offset, std::string_view bytes);
};

// The ten files of one kind that were used last. A pointer to one is good until the next is opened.
class bucket_files {
public:
    bucket_file* find(int gid, int bucket);
    // With `create` the group's directory is made too. Null, with item_err, on failure; errno is ENOENT when the file
    // is only missing.
    bucket_file* open(int gid, int bucket, const std::string& path, bool create);
    void close(int gid, int bucket);
    void close_all() { files_.clear(); }
    void remove(int gid, int bucket, const std::string& path);  // closes and deletes it

private:
    std::list<bucket_file> files_;  // the one used last comes first
};
