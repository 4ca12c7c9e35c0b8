// dbuf.h: texts that grow inside blocks of the debug allocator, for a result that is handed on as such a block.
// Anywhere else a std::string with str_appendf (safe.h) does the same.
// What would take a text beyond the allocator's largest block is not appended, and an error is logged.
#pragma once

#include <source_location>
#include <string_view>

struct dbuf {
    char* buf;  // capacity + 1 bytes, terminated at len. To keep it, d_free the record in place of dbuf_free.
    int capacity;
    int len;
    int grow_min;
};

dbuf* dbuf_new(std::source_location where = std::source_location::current());
dbuf* dbuf_new_size(int size, std::source_location where = std::source_location::current());  // null if refused
void dbuf_free(dbuf* b);                                                                      // takes null

// Each returns b. The text may move; what is appended may be a piece of it.
dbuf* dbuf_add(dbuf* b, std::string_view text);
dbuf* dbuf_addl(dbuf* b, const void* bytes, int n);
dbuf* dbuf_addc(dbuf* b, int c);
[[gnu::format(printf, 2, 3)]] dbuf* dbuf_addf(dbuf* b, const char* fmt, ...);  // at most 4,998 characters a call
char* dbuf_bf(dbuf* b);                                                        // the text, until the next append

// Grows a text of d_strdup, or makes one of a null. False when there was no room; the text is then unchanged.
bool str_append(char*& text, std::string_view more, std::source_location where = std::source_location::current());
