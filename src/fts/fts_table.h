// fts_table.h: the indexer's table of all words, in the order of words.fts. A word keeps its place until a rewrite
// drops words, so the hash files stay right for the words that they know, whatever has happened since they were
// written.
#pragma once

#include <cstdint>
#include <vector>

#include "fts/fts_format.h"

struct fts_word_entry {
    fts_word_record record;
    uint32_t num_cached = 0;   // its postings that are not written yet
    uint32_t last_cached = 0;  // where the last of them stands in the cache
};

class fts_word_table {
public:
    std::vector<fts_word_entry> entries;

    uint32_t find_add(const fts_word& word);  // its place; a new word has no postings
    void add(const fts_word_record& record);  // one that was read

private:
    struct slot {
        fts_word word;
        uint32_t place = 0;  // one more than its place; 0: the slot is free
    };

    slot& slot_of(const fts_word& word);
    void make_room();

    std::vector<slot> slots_;  // open addressing; a power of two, and at most two thirds full
};
