// item_index.h: the index records of the local groups, in bucket files of 100 (i_<bucket>.idx). Owns the open files
// and the cache of buckets, whose size is the setting group_index_memory_cache. Records come out as copies, and
// reading one after the other costs one read of the disk for each hundred.
// Nothing here asks who may see an item: that is item_access.h.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <vector>

#include "base/emsg.h"
#include "discussions/item_record.h"

// Why the last operation on items failed, in the current language where a user may come to read it.
const std::string& item_err();
void item_set_err(std::string reason);

// Only numbers from the group's first to its last item exist; any may be asked for.
std::optional<idx_item> idx_read_item(int gid, int n);   // a live item
std::optional<idx_item> idx_read_item2(int gid, int n);  // a deleted one too, with length 0
// For single items here and there, as the hits of a search: does not push others out of the cache.
std::optional<idx_item> idx_read_item_no_cache(int gid, int n);
bool item_is_valid(int gid, int n);              // it is live
std::optional<idx_item> item_get_last(int gid);  // the item with the group's last number, when it is live

// Into the slot of item.number. Keeps the bucket's count and date, the disk use and the cache.
[[nodiscard]] bool idx_write_item(int gid, const idx_item& item);

void idx_close();  // the files; the next use opens them again
void idx_cache_free_all();
void idx_cache_log(print_fn print);

// ---- Buckets, for the store itself. These do not look at the group's record.

constexpr int item_idx_size = 100;  // slots in a bucket

constexpr int item_bucket_of(int n) {
    return n / item_idx_size + 100;
}
constexpr int rel_to_val(int bucket) {  // the number of its first slot
    return (bucket - 100) * item_idx_size;
}

struct idx_header {
    int num_items = 0;       // live ones
    time_t bucket_date = 0;  // of the newest item that was ever written into it

    bool operator==(const idx_header&) const = default;
};
std::optional<idx_header> idx_get_header(int gid, int bucket);  // nothing when there is no usable file
[[nodiscard]] bool idx_set_header(int gid, int bucket, const idx_header& head);
// Its live items in order, past the cache. A missing bucket has none; nothing when it cannot be read.
std::optional<std::vector<idx_item>> idx_read_bucket(int gid, int bucket);

void idx_delete(int gid, int bucket);  // the file, with what it adds to the disk use and the cache
