// zmalloc.h: regions, for many small pieces that are thrown away together. A piece is cut off the newest chunk and
// never given back alone. Chunks come from the debug allocator. Owns one shared region, behind the z functions.
#pragma once

#include <source_location>

struct region_chunk {
    char* data;
    region_chunk* next;
};

struct region {
    region_chunk* first;
    region_chunk* current;
    long released;    // what rfree and rfreestr were told; a statistic only
    long free;        // bytes left in the current chunk
    long used;        // offset of the next piece in it
    long chunk_size;  // of the next chunk; a larger piece raises it for good
    long total;       // bytes held in chunks
};

region* rmalloc_new(long chunk_size, std::source_location where = std::source_location::current());

// Zeroed pieces; null only for a size that d_malloc refuses.
void* rmalloc(region* r, long size);
void* rmalloc_aligned(region* r, long size);   // to 4 bytes
void* rmalloc_aligned2(region* r, long size);  // to 8: for records with pointers
// Null for null; an empty text is not copied, but is one shared byte that nobody may write to.
char* rstrdup(region* r, const char* text);
char* qnstrdup(region* r, const char* text, long n);  // at most n characters

void rfree(region* r, long size);  // these two only count
void rfreestr(region* r, const char* text);
long rtotal_leeked(const region* r);

// All three take null.
void rfree_old_data(region* r);  // frees every chunk but the newest, which goes on filling
void rfreedata(region* r);       // frees every chunk; the region can be used again
void rfreeall(region* r);

// The same on the shared region, which is made when it is first needed.
void zmalloc_init();
void* zmalloc(long size);
void* zmalloc_aligned(long size);
void* zmalloc_aligned2(long size);
char* zstrdup(const char* text);
void zfree(long size);
void zfreestr(const char* text);
long ztotal_leeked();
void zfreeall();

// At start-up: stores a pointer and a double in pieces of a region of its own and logs their addresses, as progress
// when the setting test_value is above 1. With test_value 20 the pieces are not aligned.
void zmalloc_test(int test_value);
