// qmalloc.h: pools, which hold the hashed lists of qpair.h. Like a region (zmalloc.h), but the chunks double in size
// and come straight from the platform, and the pool's own record lies in the first: a small pool is one allocation.
// When the platform has no memory left the program ends, as it does for a standard container.
#pragma once

#include <source_location>
#include <string_view>

struct pool_chunk {
    pool_chunk* next;  // the data follows
};

struct pool {
    pool_chunk* first;
    pool_chunk* current;
    long released;    // what qfree and qfreestr were told
    long handed_out;  // the record itself included
    long free;        // bytes left in the current chunk
    long used;        // offset of the next piece in its data
    long chunk_size;  // of the current chunk
    long obtained;    // from the platform
    long first_chunk_size;
    std::source_location origin;
};

// The first chunk has twice the given size, and at least 2,000 bytes.
pool* qmalloc_new_do(long chunk_size, std::source_location where = std::source_location::current());

// Zeroed pieces, except those that are handed out a second time after qmalloc_free_blocks_do.
void* qmalloc(pool* p, long size);  // aligned to 8
void* qmalloc_unaligned(pool* p, long size);
// Null for null; an empty text is not copied, but is one shared byte.
const char* qstrdup(pool* p, const char* text);
const char* qstrdup(pool* p, std::string_view text);

void qfree(pool* p, long size);  // these two only count
void qfreestr(pool* p, const char* text);
long qtotal_leeked(const pool* p);

void qmalloc_free_blocks_do(pool* p);  // as it was when new, but for the count of released bytes
void qmalloc_free_all_do(pool* p);     // p itself is gone too
