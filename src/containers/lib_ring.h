// lib_ring.h: texts that cost no allocation and need no freeing, and building a text inside a caller's buffer.
// Owns two rings of slots. A result in a slot is overwritten by the 100th take after it (the 10th in the big ring),
// wherever in the program that happens: use it at once or copy it. What is to be kept comes from str_format (safe.h).
#pragma once

#include <source_location>
#include <string_view>

#include "base/safe.h"

constexpr int big_text_buffer_size = 60000;

char* get_tmp_bf();      // the next slot of text_buffer_size bytes, as its last user left it
char* get_big_tmp_bf();  // the next slot of big_text_buffer_size bytes

// Results in a slot, cut silently.
[[gnu::format(printf, 1, 2)]] const char* stringf(const char* fmt, ...);      // at most 4,998 characters
[[gnu::format(printf, 1, 2)]] const char* big_stringf(const char* fmt, ...);  // at most 59,998
const char* strtmp(std::string_view text);                                    // at most 4,999
const char* lib_tmp_copy(std::string_view text);                              // the same
const char* int_to_str(int value);

// Into a buffer of text_buffer_size bytes; they return it.
[[gnu::format(printf, 2, 3)]] char* bf_stringf(char* buf, const char* fmt, ...);
char* bf_int_to_str(char* buf, int value);

// buf needs room for the sign, the digits and the terminator: 12 bytes in base 10. Bases 2 to 36.
char* itoa(int value, char* buf, int base);
char* int_to_str_bf(int value, char* buf);

// Appends; they return their first argument. strcatf adds up to 4,998 characters and trusts the caller to have room;
// strncatf keeps the whole text within n - 1 characters.
[[gnu::format(printf, 2, 3)]] char* strcatf(char* dst, const char* fmt, ...);
[[gnu::format(printf, 3, 4)]] char* strncatf(char* dst, int n, const char* fmt, ...);

// Appends at a write position, which moves on to the new terminator. `end` is the last byte that may be written.
[[gnu::format(printf, 4, 5)]] char* strncatf2(char* start, int size, char*& pos, const char* fmt, ...);
char* strncat2(char* start, int size, char*& pos, std::string_view src);
char* strncat3(char* end, char*& pos, std::string_view src);

// Blocks for d_free (dmalloc.h), holding at most n characters; null when the allocator refuses.
// nstrdup and strdupf give the allocator's shared empty text for an empty text, lib_strndup always a block.
char* nstrdup(const char* text, int n, std::source_location where = std::source_location::current());
char* lib_strndup(const char* text, int n, std::source_location where = std::source_location::current());
[[gnu::format(printf, 1, 2)]] char* strdupf(const char* fmt, ...);  // at most 4,998 characters
