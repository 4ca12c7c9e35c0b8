#include "containers/qmalloc.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace {

constexpr long smallest_chunk_size = 1000;
constexpr long header_size = sizeof(pool_chunk);

void add_chunk(pool& p, long piece_size) {
    p.chunk_size = p.free = std::max(2 * p.chunk_size, piece_size);
    p.used = 0;
    long bytes = header_size + p.chunk_size;
    p.obtained += bytes;
    auto* chunk = new (std::memset(operator new(bytes), 0, bytes)) pool_chunk{};
    (p.current ? p.current->next : p.first) = chunk;
    p.current = chunk;
}

void* qmalloc2(pool& p, long size, long alignment) {
    long gap = -p.used & (alignment - 1);
    p.used += gap;
    p.free -= gap;
    if (size >= p.free) add_chunk(p, size);
    char* piece = reinterpret_cast<char*>(p.current) + header_size + p.used;
    p.used += size;
    p.free -= size;
    p.handed_out += size;
    return piece;
}

void free_chunks(pool_chunk* chunk) {
    while (chunk) operator delete(std::exchange(chunk, chunk->next));
}

}  // namespace

pool* qmalloc_new_do(long chunk_size, std::source_location where) {
    pool early{.chunk_size = std::max(chunk_size, smallest_chunk_size), .origin = where};
    void* piece = qmalloc(&early, sizeof early);
    early.first_chunk_size = early.chunk_size;
    return new (piece) pool(early);
}

void* qmalloc(pool* p, long size) {
    return qmalloc2(*p, size, 8);
}

void* qmalloc_unaligned(pool* p, long size) {
    return qmalloc2(*p, size, 1);
}

const char* qstrdup(pool* p, const char* text) {
    return text ? qstrdup(p, std::string_view(text)) : nullptr;
}

const char* qstrdup(pool* p, std::string_view text) {
    if (text.empty()) return "";
    auto* copy = static_cast<char*>(qmalloc_unaligned(p, std::ssize(text) + 1));
    copy[text.copy(copy, text.size())] = 0;
    return copy;
}

void qfree(pool* p, long size) {
    p->released += size;
}

void qfreestr(pool* p, const char* text) {
    if (text) qfree(p, long(std::strlen(text)) + 1);
}

long qtotal_leeked(const pool* p) {
    return p ? p->released : 0;
}

void qmalloc_free_blocks_do(pool* p) {
    free_chunks(std::exchange(p->first->next, nullptr));
    p->current = p->first;
    p->chunk_size = p->first_chunk_size;
    p->handed_out = p->used = sizeof *p;
    p->free = p->chunk_size - p->used;
    p->obtained = header_size + p->chunk_size;
}

void qmalloc_free_all_do(pool* p) {
    free_chunks(p->first);
}
