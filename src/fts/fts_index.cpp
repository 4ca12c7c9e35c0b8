/*
 * Gathers the postings of added items in memory and writes them out word by word, into chains of
 * blocks that keep empty slots for later ones. Opening loads the word table; each added item puts
 * its words' postings into the cache; a cache write groups them by word, plans all changes and
 * then carries them out. The hash files are derived from the table afterwards. A word's place in
 * the table gives its offset in words.fts, so places must not change. Once `failed` is set,
 * nothing more is cached or written.
 */
#include "fts/fts_index.h"

#include <algorithm>
#include <cerrno>

#include "base/bytes.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"

namespace {

// Every word in the cache costs a write or two, however many postings it has there.
constexpr size_t max_cached_postings = 1'000'000;
constexpr int min_spare_slots = 4;
// Patches up to a page apart share a write. A run takes no further patch once it has reached
// max_run_bytes, so it can exceed that by one gap and one patch.
constexpr int64_t page_bytes = 4096, max_run_bytes = 256 * 1024;
constexpr size_t records_per_page = page_bytes / fts_word_record_bytes;  // between changed ones, written along

// Returns false so that callers can pass it straight on.
bool give_up(fts_index& index) {
    emsg("Writing the index failed, fts will now die\n");
    index.failed = true;
    return false;
}

// A record that a kill has cut short is overwritten by the next new word.
bool fts_read_words(fts_index& index) {
    // No file yet means an empty index. Any other failure has to fail the whole index, since new
    // words added to an incomplete table would be written over old records.
    const disk_file file(fts_dir(index.options, "words.fts"), open_for::reading);
    if (!file) return errno == ENOENT;
    const std::optional<std::string> bytes = file.read_up_to(0);
    if (!bytes) return false;
    if (bytes->size() % fts_word_record_bytes != 0) emsg("Couldn't read word in word file\n");
    for (size_t at = 0; at + fts_word_record_bytes <= bytes->size(); at += fts_word_record_bytes)
        index.words.add(fts_word_record_decode(bytes->data() + at));
    return true;
}

// Totals are appended line by line, so the last one counts: after total_items:40:40 and
// total_items:57:57 the result is 57. Without such a line it is 0.
int fts_read_groups(const fts_options& options) {
    int total_items = 0;
    for (line_reader lines(fts_dir(options, "groups.fts")); const std::optional<std::string_view> line = lines.next();)
        if (const std::vector<std::string> fields = str_fields(*line, ':');
            fields.size() >= 3 && fields[0] == "total_items")
            total_items = str_to_int(fields[2]);
    return total_items;
}

// ---- Writing the cache

struct patch {
    int64_t offset;
    std::string bytes;
};

struct chain_writes {
    // The size before this write: offsets below it are old slots, and new_blocks starts exactly
    // there.
    int64_t file_end;
    std::string new_blocks;       // go to the end of the file
    std::vector<patch> in_place;  // postings into empty slots, and links over end markers
    std::vector<uint32_t> words;  // the places of those that have changed, in order
};

// Fills the empty slots of the word's last block first and puts the rest into one new block. With
// 4 slots free and 6 postings, 4 go in place, `next` moves on to the end marker, a link replaces
// that marker in the same patch, and 2 go into the new block. A new word has `next` and `free` at
// -1, so it gets a block and no link.
void fts_cache_write_one(chain_writes& writes, fts_word_record& word, std::span<const fts_posting> postings,
                         bool with_day) {
    // A file that has been cut short no longer has the word's block.
    if (word.next < 0 || word.next >= writes.file_end) word = {.word = word.word};
    // fts_add3 looks only at the stored count, so more than the limit may have gathered in the
    // cache. With a count of 29,998 and 5 postings, the oldest 2 are kept.
    postings = postings.first(std::min<size_t>(postings.size(), std::max(fts_count_max - word.count, 0)));
    const size_t fitting = std::min<size_t>(postings.size(), std::max<int>(word.free, 0));

    patch slots{word.next};
    for (const fts_posting& each : postings.first(fitting)) fts_slot_append(slots.bytes, each, with_day);
    word.next += int32_t(slots.bytes.size());
    word.free = int16_t(word.free - fitting);
    word.count = int16_t(word.count + fitting);

    if (fitting < postings.size()) {
        const int64_t block_offset = writes.file_end + std::ssize(writes.new_blocks);
        // Has to come before fts_append_block, which sets `next` to a slot in the new block.
        if (word.next >= 0) fts_slot_append(slots.bytes, fts_link_to(int32_t(block_offset)), with_day);
        fts_append_block(writes.new_blocks, block_offset, word, postings.subspan(fitting), with_day);
    }
    if (!slots.bytes.empty()) writes.in_place.push_back(std::move(slots));
}

// Empties the cache into the word table and into what has to be written.
chain_writes plan_writes(fts_index& index, int64_t file_end) {
    std::vector<fts_word_entry>& entries = index.words.entries;
    chain_writes writes{file_end};
    uint32_t total = 0;
    // A counting sort by word, which keeps the order of arrival. Words with 2 and 3 postings start
    // at 0 and 2 in by_word; once it is filled, their last_cached are 2 and 5, so each word's
    // range begins num_cached before that.
    for (uint32_t place = 0; place < entries.size(); place++) {
        if (entries[place].num_cached == 0) continue;
        writes.words.push_back(place);
        entries[place].last_cached = total;  // from here on, where its next one goes in by_word
        total += entries[place].num_cached;
    }
    writes.new_blocks.reserve((total + total / 2 + writes.words.size() * (min_spare_slots + 1)) * fts_slot_bytes(true));
    std::vector<fts_posting> by_word(total);
    for (const auto& [place, posting] : index.cache) by_word[entries[place].last_cached++] = posting;
    index.cache.clear();

    for (const uint32_t place : writes.words) {
        fts_word_entry& entry = entries[place];
        const std::span postings = std::span(by_word).subspan(entry.last_cached - entry.num_cached, entry.num_cached);
        fts_cache_write_one(writes, entry.record, postings, index.options.index_time);
        // This also voids last_cached, which has been an index into by_word and no longer one into
        // the cache.
        entry.num_cached = 0;
    }
    return writes;
}

// Those that lie close together go in one write, with what stands between them: nobody else writes there.
bool write_patches(disk_file& file, std::vector<patch>& patches, int64_t file_end) {
    // The patches come in the order of words, which says nothing about their offsets.
    std::ranges::sort(patches, {}, &patch::offset);
    std::string run;
    for (auto first = patches.begin(), next = first; first != patches.end(); first = next) {
        int64_t end = first->offset;
        // The first patch always fits, so each round moves on. With 9 bytes at 1000, a patch at
        // 3000 joins the run, and one at 6000, 4991 bytes on, starts another.
        for (; next != patches.end() && next->offset - end <= page_bytes && end - first->offset < max_run_bytes; ++next)
            end = std::max(end, next->offset + std::ssize(next->bytes));
        run.resize(size_t(end - first->offset));
        // A patch on its own fills the whole run. With more of them, the bytes between must be
        // read first, or the write would put zeros over other words' postings.
        if (next - first > 1 && !file.read_some(first->offset, run.data(), run.size())) return false;
        for (auto each = first; each != next; ++each) each->bytes.copy(&run[each->offset - first->offset], run.size());
        if (!file.write_at(first->offset, run, file_end)) return false;
    }
    return true;
}

bool write_postings(disk_file& file, chain_writes& writes) {
    const int64_t new_end = writes.file_end + std::ssize(writes.new_blocks);
    // Records and links hold 32-bit offsets. The plan has already cast them, but nothing of it has
    // been written yet.
    if (new_end > INT32_MAX) {
        emsg("{%s} has reached its greatest size\n", file.path().c_str());
        return false;
    }
    // The order matters: the patches contain links into the new blocks, and the caller writes the
    // word records only after the file has closed without an error.
    return file.write_at(writes.file_end, writes.new_blocks, writes.file_end) &&
           write_patches(file, writes.in_place, new_end) && file.close();
}

// Every new word is among the changed ones, so the file grows without a gap.
bool write_word_records(fts_index& index, const std::vector<uint32_t>& places) {
    disk_file file(fts_dir(index.options, "words.fts"), open_for::creating);
    for (size_t i = 0; i < places.size();) {
        const size_t first = places[i];
        // Runs go on over gaps of up to 4096 / 24 = 170 places. Places 10, 100 and 500 make two
        // writes, 10 to 100 and 500 alone; the unchanged records between are written again from
        // the table.
        while (++i < places.size() && places[i] - places[i - 1] <= records_per_page) {
        }
        std::string bytes;
        for (size_t place = first; place <= places[i - 1]; place++)
            fts_word_record_append(bytes, index.words.entries[place].record);
        if (!file.write_at(int64_t(first * fts_word_record_bytes), bytes)) return false;
    }
    return file.close();
}

bool fts_append_total(fts_index& index) {
    if (index.total_items == index.total_stored) return true;
    index.total_stored = index.total_items;
    return file_append(fts_dir(index.options, "groups.fts"), fts_total_line(index.total_items));
}

}  // namespace

fts_index fts_index_open(const fts_options& options) {
    fts_index index{options, fts_table_init(options)};
    index.failed = !fts_read_words(index);
    index.total_items = index.total_stored = fts_read_groups(options);
    imsg("Total items in database %d\n", index.total_items);
    return index;
}

void fts_add3(fts_index& index, int gid, int number, std::string_view text) {
    imsg("fts_add(%d,%d)\n", gid, number);
    if (!fts_validgid(index.options, gid) || number < 0) {
        emsg("Item %d:%d cannot be indexed: max_groups is %d\n", gid, number, index.options.max_groups);
        return;
    }
    // Done before the item's first posting, so that item_begin stays valid throughout the item.
    // The cache may therefore exceed its limit by one item's postings.
    if (index.failed || (index.cache.size() >= max_cached_postings && !fts_cache_write(index))) return;
    fts_read_document(index.options, index.xtable, text, index.document);
    const time_t date = index.document.date > 0 ? index.document.date : time_now();

    const size_t item_begin = index.cache.size();
    for (const auto& [word, weight] : index.document.words) {
        const uint32_t place = index.words.find_add(word);
        fts_word_entry& entry = index.words.entries[place];
        if (entry.record.count >= fts_count_max) continue;
        // The item has this word already, so its posting gets the further weight instead of a
        // second posting: 120 and 100 make 200, the maximum. num_cached is tested first because
        // last_cached means nothing without it.
        if (entry.num_cached > 0 && entry.last_cached >= item_begin) {
            uint8_t& score = index.cache[entry.last_cached].posting.score;
            score = uint8_t(std::min(score + weight, fts_score_max));
            continue;
        }
        entry.num_cached++;
        entry.last_cached = uint32_t(index.cache.size());
        index.cache.push_back({place, {number, uint16_t(gid), uint16_t(date / fts_day_s), uint8_t(weight)}});
    }
    if (!index.document.words.empty()) index.total_items++;
}

bool fts_cache_write(fts_index& index) {
    if (index.failed) return false;
    if (!index.cache.empty()) {
        pmsg("FTS: Writing cache...%d \n", int(index.cache.size()));
        disk_file file(fts_point_path(index.options), open_for::creating);
        const int64_t file_end = file.size();
        if (file_end < 0) return give_up(index);
        // From here on the cache is empty and the table describes the new state, so a write that
        // fails cannot be tried again and the index has to give up.
        chain_writes writes = plan_writes(index, file_end);
        if (!write_postings(file, writes) || !write_word_records(index, writes.words)) return give_up(index);
    }
    return fts_append_total(index) || give_up(index);
}

bool fts_index_write(fts_index& index) {
    if (!fts_cache_write(index)) return false;
    imsg("fts_index_write()\n");
    // hash1 holds where each bucket's list begins in hash2, and each list ends with -1. If the
    // first bucket has two words and the second none, their lists take 12 and 4 bytes, and hash1
    // begins 0, 12, 16.
    std::vector<std::string> lists(fts_buckets);  // oldest word first, as those are the most common
    for (size_t place = 0; place < index.words.entries.size(); place++)
        append_be32(lists[fts_hash(index.words.entries[place].record.word)], uint32_t(place * fts_word_record_bytes));
    std::string hash1, hash2;
    for (const std::string& list : lists) {
        append_be32(hash1, uint32_t(hash2.size()));
        hash2 += list;
        append_be32(hash2, uint32_t(-1));
    }
    // The size of hash2.fts tells whether the two are current, so it comes last.
    return (file_replace(fts_dir(index.options, "hash1.fts"), hash1) &&
            file_replace(fts_dir(index.options, "hash2.fts"), hash2)) ||
           give_up(index);
}

// Only new words make the hash files stale, as the offsets of the others stay. hash2 has 4 bytes
// for each word and each bucket's end: 10 words make 4 * (10 + 20,000) = 80,040.
bool fts_hash_files_current(const fts_index& index) {
    const size_t words = index.words.entries.size();
    return words == 0 ||
           (lib_disk_file_size(fts_dir(index.options, "hash1.fts")) == 4 * fts_buckets &&
            lib_disk_file_size(fts_dir(index.options, "hash2.fts")) == int64_t(4 * (words + fts_buckets)));
}

void fts_append_block(std::string& bytes, int64_t block_offset, fts_word_record& word,
                      std::span<const fts_posting> postings, bool with_day) {
    if (word.first < 0) word.first = int32_t(block_offset);
    word.next = int32_t(block_offset + postings.size() * fts_slot_bytes(with_day));
    word.count = int16_t(word.count + postings.size());
    // The count already includes these postings, so they weigh double, and a fast-growing word
    // gets more room: a count of 99 after adding 50 leaves 149 / 5 - 1 = 28 empty slots.
    word.free = int16_t(std::max((word.count + int(postings.size())) / 5 - 1, min_spare_slots));

    for (const fts_posting& each : postings) fts_slot_append(bytes, each, with_day);
    for (int i = 0; i < word.free; i++) fts_slot_append(bytes, fts_empty_slot, with_day);
    fts_slot_append(bytes, fts_end_marker, with_day);
}

// fts_read_groups takes the last of the two numbers.
std::string fts_total_line(int total_items) {
    return str_format("total_items:%d:%d\n", total_items, total_items);
}
