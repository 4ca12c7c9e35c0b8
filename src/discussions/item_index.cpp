/*
 * Keeps one fixed-length record per item in bucket files of 100 slots and hands the records out as
 * copies. idx_read_item and item_is_valid load whole buckets into a cache ordered by last use;
 * idx_read_item_no_cache looks there but loads nothing. idx_write_item changes the file first,
 * then the cached copy, then the count and date in the head. idx_open stands before the reads and
 * writes of a file and renews older forms, so the rest of the code knows one layout. The open
 * files, the cache and the last error are shared by all callers.
 */
#include "discussions/item_index.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <list>
#include <set>
#include <unordered_map>

#include "base/bytes.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/ini.h"
#include "discussions/expire.h"
#include "discussions/group_index.h"
#include "discussions/item_files.h"
#include "discussions/item_find.h"

namespace {

constexpr int file_version = 103;
constexpr int undated_version = 102;  // its head ends after the count
// The head uses 16 of its 36 bytes, and encode_head fills the rest with zeros. The undated one is
// three numbers of four bytes.
constexpr size_t head_bytes = 36, undated_head_bytes = 12;
constexpr size_t bucket_bytes = item_idx_size * idx_item_bytes;

// A bucket expires by its date, and holds up all later ones. So a date that somebody has made up counts only this far.
constexpr time_t max_date_ahead_s = 24 * 60 * 60;

std::string last_error;
bucket_files files;

// Item 1234 is in bucket 1234 / 100 + 100 = 112 and there in slot 34, so its record starts 34
// record lengths behind the head.
size_t slot_offset(int n) {  // behind the head
    return size_t(n % item_idx_size) * idx_item_bytes;
}

// ---- Bucket files

std::string encode_head(const idx_header& head) {
    std::string bytes(head_bytes, '\0');
    put_be32(&bytes[0], file_version);
    put_be32(&bytes[4], idx_item_bytes);
    put_be32(&bytes[8], head.num_items);
    put_be32(&bytes[12], uint32_t(head.bucket_date));
    return bytes;
}

struct stored_head {
    int version;
    size_t item_size;
    idx_header head;
    size_t bytes;  // that it takes in the file

    // Both must fit: a file of version 103 can still hold shorter or longer records, which
    // idx_open then converts or sets aside.
    bool is_current() const { return version == file_version && item_size == idx_item_bytes; }
};

std::optional<stored_head> read_head(const disk_file& file) {
    char bytes[head_bytes] = {};
    // A file shorter than the head leaves zeros in the rest of the buffer; the tests of got below
    // decide whether enough was there.
    const std::optional<size_t> got = file.read_some(0, bytes, head_bytes);
    if (!got) return {};
    const int version = int(get_be32(bytes)), num_items = int(get_be32(bytes + 8));
    const size_t item_size = get_be32(bytes + 4);
    if (version == file_version && item_size > 0 && got == head_bytes)
        return stored_head{version, item_size, {num_items, int32_t(get_be32(bytes + 12))}, head_bytes};
    // A bucket without a date gets the present time, which convert writes into its new head, so
    // its age counts from the conversion. Without records such a file is shorter than 36 bytes,
    // hence the lower limit.
    if (version == undated_version && item_size > 0 && got >= undated_head_bytes)
        return stored_head{version, item_size, {num_items, time_now()}, undated_head_bytes};
    emsg("idx Old version=%d in {%s}\n", version, file.path().c_str());
    return {};
}

// Gives a file of an older form today's head and records of today's length.
bool convert(const bucket_file& old, const stored_head& stored) {
    const std::string& path = old.file.path();
    if (stored.item_size < idx_item_bytes)
        emsg("Old idx file (item size was %d, but is now %d) - resizing\n", int(stored.item_size), int(idx_item_bytes));
    const std::optional<std::string> records = old.file.read_up_to(int64_t(stored.bytes));
    if (!records) return false;
    std::string bytes = encode_head(stored.head);
    // An incomplete record at the end is dropped. Shorter records are filled up with zeros; longer
    // ones went to set_aside, so the difference cannot fall below zero.
    for (size_t at = 0; at + stored.item_size <= records->size(); at += stored.item_size)
        bytes.append(*records, at, stored.item_size).append(idx_item_bytes - stored.item_size, '\0');
    if (!file_replace(path, bytes, {.temp_path = path + "_tmp"})) return false;
    expire_addbytes(old.gid, std::ssize(bytes) - old.size);
    return true;
}

// Records longer than ours are those of a later release, and nothing of them may be lost.
bool set_aside(const bucket_file& old, const stored_head& stored) {
    const std::string& path = old.file.path();
    emsg("Old idx file (item size was %d, but is now %d) - renaming to _old\n", int(stored.item_size),
         int(idx_item_bytes));
    // With the name free, the second try of idx_open makes a new file or finds none, depending on
    // create.
    if (rename(path.c_str(), (path + "_old").c_str()) == 0) return true;
    emsg("Could not rename {%s} - %s\n", path.c_str(), strerror(errno));
    return false;
}

// Null, with item_err, on failure; errno is ENOENT when there only is no such file.
bucket_file* idx_open(int gid, int bucket, bool create) {
    if (bucket_file* open = files.find(gid, bucket)) return open;
    const std::string path = file_item_idx(gid, bucket);
    bucket_file* opened = files.open(gid, bucket, path, create);
    if (!opened) return nullptr;

    bool renewed = false;
    if (opened->size == 0) {  // new, or left by a server that was killed when it had just made it
        if (opened->write_at(0, encode_head({}))) return opened;
    } else if (const std::optional<stored_head> stored = read_head(opened->file); !stored) {
        errno = EINVAL;
    } else if (stored->is_current()) {
        opened->head = stored->head;
        return opened;
    } else {
        renewed = stored->item_size > idx_item_bytes ? set_aside(*opened, *stored) : convert(*opened, *stored);
    }
    // The reason is taken before the close, which could change errno.
    item_set_err(str_format("Can't open (%s) (%s) ", path.c_str(), strerror(errno)));
    files.close(gid, bucket);
    // The closed handle belonged to the file before it was replaced or renamed. Now convert has
    // left a current head, or set_aside a free name, so the second call does not fail for the same
    // reason.
    if (renewed) return idx_open(gid, bucket, create);
    // With ENOENT here, read_slots would take an unusable file for an empty bucket.
    errno = EIO;
    return nullptr;
}

bool write_head(bucket_file& file, const idx_header& head) {
    // file.head changes only after the write has succeeded. After a failure it still differs from
    // the wanted head, so the next call tries again.
    if (head == file.head) return true;
    if (!file.write_at(0, encode_head(head))) return false;
    file.head = head;
    return true;
}

// The slots that the file has; none when it is missing.
std::optional<std::string> read_slots(int gid, int bucket) {
    const bucket_file* file = idx_open(gid, bucket, false);
    // A missing file is an empty bucket; every other error is a failure. errno must still be the
    // one that idx_open left.
    if (!file) return errno == ENOENT ? std::optional(std::string()) : std::nullopt;
    return file->file.read_up_to(head_bytes, std::min<size_t>(bucket_bytes, file->size - head_bytes));
}

// ---- The cache: whole buckets, as they are on the disk

struct cached_bucket {
    int gid, bucket;
    std::string slots;

    std::string_view slot(int n) const {  // empty beyond the end of the file
        // substr throws when it starts behind the end, hence the limit: with 10 slots stored, slot
        // 50 starts at the end and comes out empty.
        return std::string_view(slots).substr(std::min(slot_offset(n), slots.size()), idx_item_bytes);
    }
};

// by_key points into the list, whose iterators stay good while other entries come, go or move.
// bytes is the sum of cache_cost over the list, so a cost is taken off before a bucket changes and
// added again afterwards.
struct {
    std::list<cached_bucket> buckets;  // the one used last comes first
    std::unordered_map<uint64_t, std::list<cached_bucket>::iterator> by_key;
    size_t bytes = 0;
} cache;

uint64_t cache_key(int gid, int bucket) {
    // Group 2 and bucket 101 give 2 * 2^32 + 101 = 8589934693. The casts to 32 bits keep a
    // negative bucket from spilling into the group's half.
    return uint64_t(uint32_t(gid)) << 32 | uint32_t(bucket);
}

size_t cache_cost(const cached_bucket& cached) {  // even an empty one takes room
    // Missing buckets are cached as empty ones. If they cost nothing, they could pile up without a
    // limit.
    return std::max(cached.slots.size(), idx_item_bytes);
}

// Leaves the order of use as it is, so single reads and writes do not keep a bucket in the cache.
cached_bucket* cache_peek(int gid, int bucket) {
    const auto found = cache.by_key.find(cache_key(gid, bucket));
    return found == cache.by_key.end() ? nullptr : &*found->second;
}

void cache_drop(int gid, int bucket) {
    const auto found = cache.by_key.find(cache_key(gid, bucket));
    if (found == cache.by_key.end()) return;
    // The list entry goes before the map entry, because the iterator that leads to it is stored in
    // the map.
    cache.bytes -= cache_cost(*found->second);
    cache.buckets.erase(found->second);
    cache.by_key.erase(found);
}

void cache_check_size() {
    const size_t limit = size_t(std::max<int64_t>(ini_get_bytes64(setting::group_index_memory_cache), 0));
    // One bucket stays even above the limit: cache_get returns a pointer to the front one right
    // after this check.
    while (cache.bytes > limit && cache.buckets.size() > 1)
        cache_drop(cache.buckets.back().gid, cache.buckets.back().bucket);
}

// The pointer is good until the cache next changes. A failed read is not kept, so the next call
// tries the disk again.
const cached_bucket* cache_get(int gid, int bucket) {
    if (const auto found = cache.by_key.find(cache_key(gid, bucket)); found != cache.by_key.end()) {
        cache.buckets.splice(cache.buckets.begin(), cache.buckets, found->second);
        return &cache.buckets.front();
    }
    std::optional<std::string> slots = read_slots(gid, bucket);
    if (!slots) return nullptr;
    cache.buckets.push_front({gid, bucket, std::move(*slots)});
    cache.by_key[cache_key(gid, bucket)] = cache.buckets.begin();
    cache.bytes += cache_cost(cache.buckets.front());
    cache_check_size();
    return &cache.buckets.front();
}

void cache_update(int gid, int n, std::string_view record) {
    cached_bucket* cached = cache_peek(gid, item_bucket_of(n));
    // A bucket that is not cached needs nothing: its next read finds the new record in the file.
    if (!cached) return;
    cache.bytes -= cache_cost(*cached);
    // The item may lie behind the end known so far. With 10 slots cached, a write to slot 12 makes
    // 13, and slots 10 and 11 are zeros.
    cached->slots.resize(std::max(cached->slots.size(), slot_offset(n) + idx_item_bytes));
    record.copy(&cached->slots[slot_offset(n)], idx_item_bytes);
    cache.bytes += cache_cost(*cached);
    cache_check_size();
}

// ---- Records

// A record above the group's last item is that of a post which was never completed.
bool in_range(int gid, int n) {
    const gdat* group = group_local(gid);
    // n > 0 is tested by itself because the group's first number may be below 1 until
    // count_in_group raises it.
    return group && n > 0 && n >= group->min && n <= group->max;
}

idx_item decode_slot(std::string_view bytes, int n) {
    idx_item item = idx_item_decode(bytes);
    // The number comes from the place in the bucket, not from the stored bytes.
    item.number = n;
    return item;
}

std::optional<idx_item> if_live(std::optional<idx_item> item, int n) {
    if (item && item_is_live(*item)) return item;
    item_set_err(str_format("IDX empty or deleted item %d\n", n));
    return {};
}

std::optional<idx_item> read_one_slot(int gid, int n) {
    if (const cached_bucket* cached = cache_peek(gid, item_bucket_of(n))) return decode_slot(cached->slot(n), n);
    const bucket_file* file = idx_open(gid, item_bucket_of(n), false);
    if (!file) return {};
    const int64_t offset = int64_t(head_bytes + slot_offset(n));
    // A slot behind the end is an empty record and no error; idx_write_item relies on that when a
    // new item makes the file longer.
    if (offset >= file->size) return decode_slot("", n);
    if (const std::optional<std::string> bytes = file->file.read_up_to(offset, idx_item_bytes))
        return decode_slot(*bytes, n);
    item_set_err(str_format("IDX Read of %d:%d failed %s", gid, n, strerror(errno)));
    return {};
}

}  // namespace

const std::string& item_err() {
    return last_error;
}

void item_set_err(std::string reason) {
    last_error = std::move(reason);
}

std::optional<idx_item> idx_read_item2(int gid, int n) {
    const cached_bucket* cached = in_range(gid, n) ? cache_get(gid, item_bucket_of(n)) : nullptr;
    if (!cached) return {};
    return decode_slot(cached->slot(n), n);
}

std::optional<idx_item> idx_read_item(int gid, int n) {
    return if_live(idx_read_item2(gid, n), n);
}

std::optional<idx_item> idx_read_item_no_cache(int gid, int n) {
    return if_live(in_range(gid, n) ? read_one_slot(gid, n) : std::nullopt, n);
}

bool item_is_valid(int gid, int n) {
    const cached_bucket* cached = in_range(gid, n) ? cache_get(gid, item_bucket_of(n)) : nullptr;
    return cached && idx_item_bytes_live(cached->slot(n));
}

std::optional<idx_item> item_get_last(int gid) {
    const gdat* group = group_local(gid);
    // Without a group the number is 0, which in_range refuses.
    return idx_read_item_no_cache(gid, group ? group->max : 0);
}

bool idx_write_item(int gid, const idx_item& item) {
    const int n = item.number;
    // in_range is not asked here: a new item is written before count_in_group raises the group's
    // last number.
    bucket_file* file = n > 0 ? idx_open(gid, item_bucket_of(n), true) : nullptr;
    // The old record must be read before it is overwritten, since the count and the date depend on
    // the change. If it cannot be read, nothing is written.
    const std::optional<idx_item> old = file ? read_one_slot(gid, n) : std::nullopt;
    if (!old) return false;

    const std::string record = idx_item_encode(item);
    if (!file->write_at(int64_t(head_bytes + slot_offset(n)), record)) {
        item_set_err(str_format("IDX Write of %d:%d failed %s", gid, n, strerror(errno)));
        return false;
    }
    cache_update(gid, n, record);
    item_find_note(gid, item);

    idx_header head = file->head;
    // Live over deleted or empty adds 1, deleted over live takes 1 off, and live over live leaves
    // 40 at 40 + 1 - 1 = 40.
    head.num_items = std::max(head.num_items + item_is_live(item) - item_is_live(*old), 0);
    // New flags or links in a live item do not touch the date. A date ten days ahead counts as one
    // day ahead, and an older one does not set the bucket back.
    if (item_is_live(item) && (!item_is_live(*old) || item.date != old->date))
        head.bucket_date = std::max(head.bucket_date, std::min(item.date, time_now() + max_date_ahead_s));
    (void)write_head(*file, head);  // the record is stored; the failure is in the log, and a recount mends the head
    return true;
}

void idx_close() {
    files.close_all();
}

void idx_cache_free_all() {
    cache = {};
    item_find_forget_all();
}

void idx_cache_log(print_fn print) {
    std::set<int> gids;
    for (const cached_bucket& each : cache.buckets) gids.insert(each.gid);
    // The number of items is the memory divided by the record length. Empty slots count too, so it
    // is an upper limit.
    print("Group index cache: %d groups using %s memory for up to %s items\n", int(gids.size()),
          lib_bytes_string(int64_t(cache.bytes)).c_str(), lib_comma(int64_t(cache.bytes / idx_item_bytes)).c_str());
}

std::optional<idx_header> idx_get_header(int gid, int bucket) {
    const bucket_file* file = idx_open(gid, bucket, false);
    return file ? std::optional(file->head) : std::nullopt;
}

bool idx_set_header(int gid, int bucket, const idx_header& head) {
    // Does not create a file, so a missing bucket gives false.
    bucket_file* file = idx_open(gid, bucket, false);
    return file && write_head(*file, head);
}

std::optional<std::vector<idx_item>> idx_read_bucket(int gid, int bucket) {
    // The file is as new as the cached copy, since idx_write_item writes it first. A walk over
    // many buckets this way pushes nothing out of the cache.
    const std::optional<std::string> slots = read_slots(gid, bucket);
    if (!slots) return {};
    std::vector<idx_item> items;
    for (size_t slot = 0; slot * idx_item_bytes < slots->size(); slot++) {
        const std::string_view bytes = std::string_view(*slots).substr(slot * idx_item_bytes, idx_item_bytes);
        // Slot 34 of bucket 112 is item (112 - 100) * 100 + 34 = 1234. Deleted and empty slots are
        // left out, so a place in the list is not a slot.
        if (idx_item_bytes_live(bytes)) items.push_back(decode_slot(bytes, rel_to_val(bucket) + int(slot)));
    }
    return items;
}

void idx_delete(int gid, int bucket) {
    // Otherwise the cached records would outlive their file.
    cache_drop(gid, bucket);
    files.remove(gid, bucket, file_item_idx(gid, bucket));
}
