/*
 * Finds a word's place in `entries` by probing slots from a hash of its first twelve bytes. Both
 * ways of adding call make_room before slot_of, whose search ends only at the word or a free slot.
 */
#include "fts/fts_table.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr size_t first_slots = 1024;

// fts_hash, which the files fix, is far too crowded for a table that is asked for every word of every text.
size_t spread(const fts_word& word) {
    uint64_t front;
    uint32_t back;
    memcpy(&front, word.data(), sizeof front);
    memcpy(&back, word.data() + sizeof front, sizeof back);
    const uint64_t mixed = (front ^ back * 0xC2B2AE3D27D4EB4Full) * 0x9E3779B97F4A7C15ull;
    return size_t((mixed ^ mixed >> 32) * 0x9E3779B97F4A7C15ull >> 32);
}

}  // namespace

fts_word_table::slot& fts_word_table::slot_of(const fts_word& word) {
    for (size_t at = spread(word);; at++) {
        slot& each = slots_[at & (slots_.size() - 1)];
        if (each.place == 0 || memcmp(each.word.data(), word.data(), word.size()) == 0) return each;
    }
}

void fts_word_table::make_room() {
    // With 1024 slots, 682 entries fit, as 3 * 682 is 2046; the next one doubles the slots. Where
    // a word stands depends on their number, so the used ones are placed anew.
    if (3 * (entries.size() + 1) <= 2 * slots_.size()) return;
    const std::vector<slot> old = std::exchange(slots_, std::vector<slot>(std::max(2 * slots_.size(), first_slots)));
    for (const slot& each : old)
        if (each.place != 0) slot_of(each.word) = each;
}

uint32_t fts_word_table::find_add(const fts_word& word) {
    make_room();
    slot& found = slot_of(word);
    if (found.place == 0) {
        entries.push_back({{.word = word}});
        found = {word, uint32_t(entries.size())};
    }
    return found.place - 1;
}

void fts_word_table::add(const fts_word_record& record) {
    make_room();
    // A repeated word gets an entry too, which keeps places in step with the order read; its slot
    // stays with the first.
    entries.push_back({record});
    if (slot& found = slot_of(record.word); found.place == 0) found = {record.word, uint32_t(entries.size())};
}
