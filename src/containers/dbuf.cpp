#include "containers/dbuf.h"

#include <algorithm>
#include <cstring>

#include "base/safe.h"
#include "containers/dmalloc.h"

namespace {

constexpr int usual_start_size = 1000;

// Five times the room, but near the allocator's limit just what there is; beyond it, what is needed (and refused).
long grown_capacity(const dbuf& b, long needed) {
    long generous = b.capacity + std::max<long>(b.grow_min, 4L * b.capacity);
    return std::max(needed, std::min(generous, dmalloc_largest_size - 1));
}

}  // namespace

dbuf* dbuf_new(std::source_location where) {
    return dbuf_new_size(usual_start_size, where);
}

dbuf* dbuf_new_size(int size, std::source_location where) {
    size = std::max(size, 0);
    auto* text = static_cast<char*>(d_malloc(size + 1L, true, where));
    return text ? d_new(dbuf{.buf = text, .capacity = size, .grow_min = size}, where) : nullptr;
}

void dbuf_free(dbuf* b) {
    if (!b) return;
    d_free(b->buf);
    d_free(b);
}

dbuf* dbuf_add(dbuf* b, std::string_view text) {
    char* old = b->buf;
    long needed = b->len + std::ssize(text);
    if (needed > b->capacity) {
        long capacity = grown_capacity(*b, needed);
        auto* larger = static_cast<char*>(d_malloc(capacity + 1));
        if (!larger) return b;
        std::memcpy(larger, old, b->len);
        b->buf = larger;
        b->capacity = int(capacity);
    }
    b->len += int(text.copy(b->buf + b->len, text.size()));
    b->buf[b->len] = 0;
    if (b->buf != old) d_free(old);
    return b;
}

dbuf* dbuf_addl(dbuf* b, const void* bytes, int n) {
    return dbuf_add(b, std::string_view(static_cast<const char*>(bytes), std::max(n, 0)));
}

dbuf* dbuf_addc(dbuf* b, int c) {
    char byte = char(c);
    return dbuf_addl(b, &byte, 1);
}

dbuf* dbuf_addf(dbuf* b, const char* fmt, ...) {
    char scratch[text_buffer_size];
    PF_RETURN_WITH_ARGS(fmt, dbuf_addl(b, scratch, nvsprintf(scratch, sizeof scratch - 1, fmt, args)));
}

char* dbuf_bf(dbuf* b) {
    b->buf[b->len] = 0;
    return b->buf;
}

bool str_append(char*& text, std::string_view more, std::source_location where) {
    if (!text) {
        text = d_strdup(more, where);
        return text != nullptr;
    }
    size_t length = std::strlen(text);
    auto* larger = static_cast<char*>(d_realloc(text, long(length + more.size() + 2), where));
    if (!larger) return false;
    larger[length + more.copy(larger + length, more.size())] = 0;
    text = larger;
    return true;
}
