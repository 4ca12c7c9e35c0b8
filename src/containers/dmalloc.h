// dmalloc.h: the debug allocator, for raw blocks that change hands between modules. It guards both ends of a block,
// counts, and with its list on knows who allocated each live block, so that misuse and leaks name their origin.
// Only the main process keeps books. What standard containers hold does not pass through here.
#pragma once

#include <new>
#include <source_location>
#include <string_view>
#include <type_traits>

constexpr long dmalloc_largest_size = 100 << 20;

// Blocks are aligned to 8 bytes only. Null, with an error logged, for a negative size or one above the largest.
// Out of memory, or over the cap, the program crashes on purpose so that a report is written.
void* d_malloc(long size, bool zero = true, std::source_location where = std::source_location::current());
// Null for null. Every empty text is one shared byte: it may be freed, but not written to.
char* d_strdup(const char* text, std::source_location where = std::source_location::current());
char* d_strdup(std::string_view text, std::source_location where = std::source_location::current());
// Null when it fails; the old block is then still the caller's. A null block is fatal.
void* d_realloc(void* block, long size, std::source_location where = std::source_location::current());
// With the list on, a foreign, freed or overrun block aborts the program.
void d_free(void* block, std::source_location where = std::source_location::current());

// A plain record in a block of its own, for d_free.
template <typename Record>
Record* d_new(const Record& value, std::source_location where = std::source_location::current()) {
    static_assert(alignof(Record) <= 8 && std::is_trivially_destructible_v<Record>);
    return new (d_malloc(sizeof value, false, where)) Record(value);
}

// Without guards, books or crashes: null when there is no memory.
void* real_malloc(long size);  // zeroed
char* real_strdup(const char* text);
void real_free(void* block);

void dmalloc_use_list(bool on);  // on at program start; once off it stays off
bool d_malloc_list_using();
void dmalloc_log_calls(bool on);                   // every call goes to the test log
void dmalloc_set_max_allow_allocated(long bytes);  // 0: no cap; it holds only while the list is on

long dmalloc_tot_allocated();   // bytes, guards included; -1 with the list off
long dmalloc_peak_allocated();  // since dmalloc_peak_clear; -1 with the list off
void dmalloc_peak_clear();
int dmalloc_num_blocks();
// From now on a `new` that finds no memory ends the process as d_malloc does. Either calls `last_words` first.
void dmalloc_handle_new(void (*last_words)());

void dmalloc_guard_check();  // with the list on: reports every damaged block, and aborts if there was one
void d_check();              // the leak report at shutdown, of these blocks alone
