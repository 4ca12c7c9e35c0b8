// fts_format.h: the records of the index files (docs/formats.md), and reading a word's chain of postings.
//
//     hash1.fts -> hash2.fts -> words.fts -> pointx.fts
//     a bucket     its words    one word     the items that hold it
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class disk_file;

// ---- Words

constexpr size_t fts_word_bytes = 12;
using fts_word = std::array<char, fts_word_bytes>;  // filled up with zeros

fts_word fts_word_of(std::string_view text);  // its first twelve bytes
std::string_view fts_word_text(const fts_word& word);

constexpr int fts_buckets = 20'000;
int fts_hash(const fts_word& word);  // its bucket

constexpr size_t fts_word_record_bytes = 24;
constexpr int fts_count_max = 30'000;  // a word that has reached it gets no more postings

struct fts_word_record {
    int32_t first = -1;  // the offset of its first block; -1: it has no postings
    int32_t next = -1;   // of the slot for its next posting: an empty one, or the end marker when there is none
    int16_t free = -1;   // empty slots from there on
    int16_t count = -1;  // one less than its postings
    fts_word word = {};

    bool operator==(const fts_word_record&) const = default;
};

void fts_word_record_append(std::string& bytes, const fts_word_record& record);
fts_word_record fts_word_record_decode(const char* bytes);

// ---- Postings

struct fts_posting {
    int32_t number = 0;  // of the item; in a link, the offset of the next block
    uint16_t gid = 0;
    uint16_t day = 0;  // since 1970
    uint8_t score = 0;

    bool operator==(const fts_posting&) const = default;
};

constexpr int fts_score_max = 200;
constexpr int fts_day_s = 86'400;

constexpr fts_posting fts_empty_slot{.number = 0, .gid = 0xFFFE};
constexpr fts_posting fts_link_to(int32_t offset) {
    return {.number = offset, .gid = 0xFFFF};
}
constexpr fts_posting fts_end_marker = fts_link_to(-1);

constexpr size_t fts_slot_bytes(bool with_day) {
    return with_day ? 9 : 7;
}
void fts_slot_append(std::string& bytes, const fts_posting& slot, bool with_day);

// Adds the word's postings to `postings`, oldest first, as long as `slots_left` lasts; links use it up too, so no
// damage can make this endless. False, after a line in the log, when the chain breaks off.
bool fts_read_chain(const disk_file& file, bool with_day, const fts_word_record& word, int& slots_left,
                    std::vector<fts_posting>& postings);
