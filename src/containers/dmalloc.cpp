#include "containers/dmalloc.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/safe.h"

namespace {

// What the platform hands out:  | "guarding" | the caller's bytes | "guarding" |
constexpr std::string_view guard = "guarding";
constexpr long guard_size = guard.size();
constexpr long both_guards = 2 * guard_size;

constexpr long suspicious_size = 50 << 20;
constexpr size_t most_listed_blocks = 30000;
constexpr long most_shown_bytes = 50;
constexpr size_t report_reserve_bytes = 2 << 20;

struct listing {
    char* block;  // the caller's address, as everywhere in this file
    long size;
    std::source_location where;
    long serial;
};

struct {
    bool list_on = true;
    bool log_calls = false;
    long cap_bytes = 0;

    int blocks = 0, peak_blocks = 0;
    long bytes = 0, peak_bytes_ever = 0, peak_bytes = 0;  // known only with the list
    long serial = 0;
    long mallocs = 0, strdups = 0, empty_strdups = 0, reallocs = 0, frees = 0;
} books;

void (*before_the_end)() = [] {};

char shared_empty_text[1];

// Never destroyed: the destructors of other files' statics may still free blocks.
std::unordered_map<const void*, listing>& list() {
    static auto& blocks = *new std::unordered_map<const void*, listing>;
    return blocks;
}

std::vector<listing> list_oldest_first() {
    std::vector<listing> all;
    for (const auto& [block, entry] : list()) all.push_back(entry);
    std::ranges::sort(all, {}, &listing::serial);
    return all;
}

[[noreturn]] void dmalloc_crash() {
    before_the_end();
    emsg("Intentionally crashing now since we would probably crash soon anyway.\n");
    imsg("before NULL pointer ref\n");
    std::raise(SIGSEGV);  // its handler writes the crash report
    std::abort();
}

// The heap is damaged: end without a crash report, but not without the lines that say why.
[[noreturn]] void give_up() {
    std::fflush(nullptr);
    std::abort();
}

std::string dmalloc_lib_comma(long number) {
    std::string text = std::to_string(number);
    for (long at = std::ssize(text) - 3; at > 0; at -= 3) text.insert(at, ",");
    return text;
}

[[noreturn, gnu::cold]] void crash_over_cap(long size, const char* call, std::source_location where) {
    emsg("In %s:%d, intentionally failing %s(%s bytes).\n", FILE_AND_LINE(where), call,
         dmalloc_lib_comma(size).c_str());
    emsg("This is because using %s bytes of memory over %d blocks\n", dmalloc_lib_comma(books.bytes).c_str(),
         books.blocks);
    emsg("Maximum allowed according to max_memory_allocation setting is %s bytes\n",
         dmalloc_lib_comma(books.cap_bytes).c_str());
    dmalloc_crash();
}

void enforce_cap(long size, long replaced_bytes, const char* call, std::source_location where) {
    if (books.list_on && books.cap_bytes != 0 && books.bytes - replaced_bytes + size + both_guards > books.cap_bytes)
        crash_over_cap(size, call, where);
}

// Turns what the platform returned into the caller's address.
char* with_guards(void* memory, long size) {
    if (!memory) return nullptr;
    char* block = static_cast<char*>(memory) + guard_size;
    std::memcpy(block - guard_size, guard.data(), guard_size);
    std::memcpy(block + size, guard.data(), guard_size);
    return block;
}

char* memory_of(void* block) {
    return static_cast<char*>(block) - guard_size;
}

bool guards_intact(const listing& entry) {
    const char* head = entry.block - guard_size;
    const char* tail = entry.block + entry.size;
    if (std::string_view(head, guard_size) == guard && std::string_view(tail, guard_size) == guard) return true;
    emsg("Overwritten guard memory (%p) (%ld bytes) %s:%d [%.8s] [%.8s] (%.*s)\n", entry.block, entry.size,
         FILE_AND_LINE(entry.where), head, tail, int(std::min(entry.size, most_shown_bytes)), entry.block);
    return false;
}

// What only the list needs is "cold": kept out of line, so that a call without the list stays close to malloc's speed.
[[gnu::cold, gnu::noinline]] void enlist(char* block, long size, std::source_location where) {
    books.bytes += size + both_guards;
    books.peak_bytes = std::max(books.peak_bytes, books.bytes);
    books.peak_bytes_ever = std::max(books.peak_bytes_ever, books.bytes);
    if (list().size() < most_listed_blocks) {
        list()[block] = {block, size, where, books.serial++};
        return;
    }
    emsg("DMalloc failed - wanted to use too much memory when in malloc listing mode.\n");
    dmalloc_use_list(false);
}

inline void book(char* block, long size, long& calls, std::source_location where) {
    calls++;
    books.peak_blocks = std::max(books.peak_blocks, ++books.blocks);
    if (books.list_on) enlist(block, size, where);
}

const listing* find_listing(const void* block) {
    auto found = list().find(block);
    return found == list().end() ? nullptr : &found->second;
}

void unlist(listing entry) {
    books.bytes -= entry.size + both_guards;
    list().erase(entry.block);
}

[[gnu::cold, gnu::noinline]] void release_listed(void* block, std::source_location where) {
    const listing* entry = find_listing(block);
    if (!entry) {
        emsg("Invalid free for pointer %p %s:%d\n", block, FILE_AND_LINE(where));
        emsg("contents %s\n", "not shown: the memory may not be ours");
        give_up();
    }
    if (books.log_calls) tmsg("In %s:%d free(%p (%ld))\n", FILE_AND_LINE(where), block, entry->size);
    if (!guards_intact(*entry)) give_up();
    explicit_bzero(block, entry->size);
    unlist(*entry);
}

}  // namespace

void* d_malloc(long size, bool zero, std::source_location where) {
    if (size < 0) {
        emsg("In %s:%d, called malloc(%ld) !!!\n", FILE_AND_LINE(where), size);
        return nullptr;
    }
    if (size > suspicious_size) wmsg("In %s:%d, called malloc(%ld)\n", FILE_AND_LINE(where), size);
    if (size > dmalloc_largest_size) {
        emsg("In %s:%d, rejecting malloc(%ld)!!!\n", FILE_AND_LINE(where), size);
        return nullptr;
    }
    enforce_cap(size, 0, "malloc", where);
    char* block = with_guards(std::malloc(size + both_guards), size);
    if (!block) {
        emsg("In %s:%d, malloc(%ld) failed\n", FILE_AND_LINE(where), size);
        emsg("This is probably because your server does not have any free memory left!\n");
        emsg("Currently this program is using %d memory blocks\n", books.blocks);
        if (books.list_on) emsg("Currently this program has %ld bytes of memory allocated\n", books.bytes);
        dmalloc_crash();
    }
    if (books.log_calls) tmsg("In %s:%d malloc(%ld)=%p\n", FILE_AND_LINE(where), size, block);
    if (zero) std::memset(block, 0, size);
    if (lib_is_main_thread()) book(block, size, books.mallocs, where);
    return block;
}

char* d_strdup(const char* text, std::source_location where) {
    return text ? d_strdup(std::string_view(text), where) : nullptr;
}

char* d_strdup(std::string_view text, std::source_location where) {
    if (text.empty()) {
        books.empty_strdups++;
        return shared_empty_text;
    }
    long size = std::ssize(text) + 1;
    enforce_cap(size, 0, "strdup", where);
    char* block = with_guards(std::malloc(size + both_guards), size);
    if (block) block[text.copy(block, text.size())] = 0;
    if (!lib_is_main_thread()) return block;
    if (!block) {
        emsg("In %s:%d, strdup() failed - could not allocate %ld bytes\n", FILE_AND_LINE(where), size);
        dmalloc_crash();
    }
    if (books.log_calls) tmsg("In %s:%d, strdup(%ld bytes)=%p\n", FILE_AND_LINE(where), size, block);
    book(block, size, books.strdups, where);
    return block;
}

void* d_realloc(void* block, long size, std::source_location where) {
    if (!block) {
        emsg("In %s:%d, realloc(NULL) called\n", FILE_AND_LINE(where));
        dmalloc_crash();
    }
    if (block == shared_empty_text || size < 0) return d_malloc(size, true, where);
    if (!lib_is_main_thread()) return with_guards(std::realloc(memory_of(block), size + both_guards), size);

    const listing* old = books.list_on ? find_listing(block) : nullptr;
    if (books.list_on && !old) {
        emsg("In %s:%d, realloc(%p,%ld) on invalid pointer\n", FILE_AND_LINE(where), block, size);
        return nullptr;
    }
    enforce_cap(size, old ? old->size + both_guards : 0, "realloc", where);
    const auto old_address = reinterpret_cast<uintptr_t>(block);  // still fit for a log line when the block has moved
    char* moved = with_guards(std::realloc(memory_of(block), size + both_guards), size);
    if (!moved) {
        emsg("In %s:%d, realloc(%lx,%ld) failed\n", FILE_AND_LINE(where), old_address, size);
        return nullptr;
    }
    if (books.log_calls && old)
        tmsg("In %s:%d, realloc(%lx (was %ld bytes),%ld)=%p\n", FILE_AND_LINE(where), old_address, old->size, size,
             moved);
    else if (books.log_calls)
        tmsg("In %s:%d, realloc(%lx,%ld)=%p\n", FILE_AND_LINE(where), old_address, size, moved);
    if (old) unlist(*old);
    books.blocks--;
    book(moved, size, books.reallocs, where);
    return moved;
}

void d_free(void* block, std::source_location where) {
    if (!block) dmsg("In %s:%d free(NULL)\n", FILE_AND_LINE(where));
    if (!block || block == shared_empty_text) return;
    if (lib_is_main_thread()) {
        if (books.list_on)
            release_listed(block, where);
        else if (books.log_calls)
            tmsg("In %s:%d free(%p)\n", FILE_AND_LINE(where), block);
        books.frees++;
        books.blocks--;
    }
    std::free(memory_of(block));
}

void* real_malloc(long size) {
    return size < 0 ? nullptr : std::calloc(1, size);
}

char* real_strdup(const char* text) {
    if (!text) return nullptr;
    return *text ? strdup(text) : shared_empty_text;
}

void real_free(void* block) {
    if (block != shared_empty_text) std::free(block);
}

void dmalloc_use_list(bool on) {
    if (on == books.list_on) return;
    if (on) {
        emsg("Can't enable malloc_listing after disabling it - must restart server\n");
        return;
    }
    books.list_on = false;
    list().clear();
    dmsg("Disabling malloc_listing after:\n");
    dmsg("number of calls to malloc:%ld strdup:%ld realloc:%ld free:%ld\n", books.mallocs, books.strdups,
         books.reallocs, books.frees);
}

bool d_malloc_list_using() {
    return books.list_on;
}

void dmalloc_log_calls(bool on) {
    books.log_calls = on;
}

void dmalloc_set_max_allow_allocated(long bytes) {
    books.cap_bytes = bytes;
}

long dmalloc_tot_allocated() {
    return books.list_on ? books.bytes : -1;
}

long dmalloc_peak_allocated() {
    return books.list_on ? books.peak_bytes : -1;
}

void dmalloc_peak_clear() {
    books.peak_bytes = books.bytes;
}

int dmalloc_num_blocks() {
    return books.blocks;
}

void dmalloc_handle_new(void (*last_words)()) {
    before_the_end = last_words;
    static void* for_the_report = std::malloc(report_reserve_bytes);
    std::set_new_handler([] {
        std::set_new_handler(nullptr);
        std::free(std::exchange(for_the_report, nullptr));
        emsg("operator new failed\n");
        emsg("This is probably because your server does not have any free memory left!\n");
        dmalloc_crash();
    });
}

void dmalloc_guard_check() {
    if (!books.list_on) return;
    dmsg("dmalloc_guard_checking()\n");
    bool intact = true;
    for (const listing& entry : list_oldest_first()) intact &= guards_intact(entry);
    if (!intact) give_up();
    dmsg("done dmalloc_guard_checking()\n");
}

void d_check() {
    imsg("Maximum number of allocated blocks %d\n", books.peak_blocks);
    if (books.list_on)
        pmsg("Maximum memory allocated was %ld KB over %d blocks\n", books.peak_bytes_ever / 1024, books.peak_blocks);
    pmsg("Number of calls to malloc:%ld strdup:%ld realloc:%ld free:%ld strdup(\"\"):%ld\n", books.mallocs,
         books.strdups, books.reallocs, books.frees, books.empty_strdups);
    for (const listing& entry : list_oldest_first())
        emsg("Unfreed memory (%p) (%ld bytes) %s:%d (%.*s)\n", entry.block, entry.size, FILE_AND_LINE(entry.where),
             int(std::min(guard_size + entry.size, most_shown_bytes)), memory_of(entry.block));
    if (books.blocks <= 0) {
        pmsg("All memory correctly freed\n");
        return;
    }
    emsg("%d unfreed memory blocks\n", books.blocks);
    if (!books.list_on) {
        emsg("Enable malloc_listing to see more details in future\n");
        return;
    }
    emsg("Total unfreed memory totals %ld bytes\n", books.bytes);
    emsg("%ld bytes of unfreed memory remains over %d blocks\n", books.bytes, books.blocks);
}
