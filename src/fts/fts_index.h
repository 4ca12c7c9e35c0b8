// fts_index.h: the index as the indexer holds it, which alone writes it: adding items, and the hash files.
//
// Postings gather in memory and are written word by word: first the new blocks at the end of the posting file, then
// the slots and links that lead to them, then the word records. So neither a reader nor a kill ever finds a link to
// nowhere, and an item that is added again after a kill only has some postings twice, which a search merges.
// After a write has failed, nothing more is written.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fts/fts_options.h"
#include "fts/fts_table.h"
#include "fts/fts_words.h"

struct fts_index {
    fts_options options;
    fts_xtable xtable;
    fts_word_table words;
    int total_items = 0;
    int total_stored = 0;  // the count in groups.fts
    bool failed = false;

    struct cached_posting {
        uint32_t word;  // its place
        fts_posting posting;
    };
    std::vector<cached_posting> cache;  // in the order of arrival
    fts_document document;              // the item being added
};

fts_index fts_index_open(const fts_options& options);  // `failed` when what is there cannot be read

void fts_add3(fts_index& index, int gid, int number, std::string_view text);

// These are false once the index has failed.
bool fts_cache_write(fts_index& index);  // postings, word records and the count of items
bool fts_index_write(fts_index& index);  // that, and then the hash files
bool fts_hash_files_current(const fts_index& index);

// ---- For the rewrite

// Appends a block that holds these postings, with room for more, and makes it the one that the word goes on in.
// `block_offset` is where it will lie in the file.
void fts_append_block(std::string& bytes, int64_t block_offset, fts_word_record& word,
                      std::span<const fts_posting> postings, bool with_day);
std::string fts_total_line(int total_items);  // of groups.fts
