#include "containers/zmalloc.h"

#include <algorithm>
#include <cstring>

#include "base/emsg.h"
#include "containers/dmalloc.h"

namespace {

constexpr long shared_chunk_size = 100'000;
constexpr int test_without_alignment = 20;

region* zmalloc_list = nullptr;
char shared_empty_text[1];

region* shared_region() {
    zmalloc_init();
    return zmalloc_list;
}

bool add_chunk(region& r, long piece_size) {
    long size = std::max(r.chunk_size, piece_size);
    auto* data = static_cast<char*>(d_malloc(size));
    if (!data) return false;
    region_chunk* chunk = d_new(region_chunk{data});
    (r.current ? r.current->next : r.first) = chunk;
    r.current = chunk;
    r.chunk_size = r.free = size;
    r.used = 0;
    r.total += size;
    return true;
}

void* rmalloc2(region& r, long size, long alignment) {
    if (size < 0) return nullptr;
    long gap = -r.used & (alignment - 1);
    r.used += gap;
    r.free -= gap;
    if (size >= r.free && !add_chunk(r, size)) return nullptr;
    char* piece = r.current->data + r.used;
    r.used += size;
    r.free -= size;
    return piece;
}

void free_chunks_before(region& r, const region_chunk* kept) {
    while (r.first != kept) {
        region_chunk* chunk = r.first;
        r.first = chunk->next;
        d_free(chunk->data);
        d_free(chunk);
    }
}

}  // namespace

region* rmalloc_new(long chunk_size, std::source_location where) {
    return d_new(region{.chunk_size = chunk_size}, where);
}

void* rmalloc(region* r, long size) {
    return rmalloc2(*r, size, 1);
}

void* rmalloc_aligned(region* r, long size) {
    return rmalloc2(*r, size, 4);
}

void* rmalloc_aligned2(region* r, long size) {
    return rmalloc2(*r, size, 8);
}

char* rstrdup(region* r, const char* text) {
    return text ? qnstrdup(r, text, long(std::strlen(text))) : nullptr;
}

char* qnstrdup(region* r, const char* text, long n) {
    if (!text) return nullptr;
    if (!*text) return shared_empty_text;
    long length = long(strnlen(text, std::max(n, 0L)));
    void* piece = rmalloc(r, length + 1);  // zeroed, so the terminator is there
    return piece ? static_cast<char*>(std::memcpy(piece, text, length)) : nullptr;
}

void rfree(region* r, long size) {
    r->released += size;
}

void rfreestr(region* r, const char* text) {
    if (text) rfree(r, long(std::strlen(text)) + 1);
}

long rtotal_leeked(const region* r) {
    return r ? r->released : 0;
}

void rfree_old_data(region* r) {
    if (!r || !r->current) return;
    free_chunks_before(*r, r->current);
    r->total = r->chunk_size;
}

void rfreedata(region* r) {
    if (!r) return;
    free_chunks_before(*r, nullptr);
    *r = {.chunk_size = r->chunk_size};
}

void rfreeall(region* r) {
    if (!r) return;
    rfreedata(r);
    d_free(r);
}

void zmalloc_init() {
    if (!zmalloc_list) zmalloc_list = rmalloc_new(shared_chunk_size);
}

void* zmalloc(long size) {
    return rmalloc(shared_region(), size);
}

void* zmalloc_aligned(long size) {
    return rmalloc_aligned(shared_region(), size);
}

void* zmalloc_aligned2(long size) {
    return rmalloc_aligned2(shared_region(), size);
}

char* zstrdup(const char* text) {
    return rstrdup(shared_region(), text);
}

void zfree(long size) {
    rfree(shared_region(), size);
}

void zfreestr(const char* text) {
    rfreestr(shared_region(), text);
}

long ztotal_leeked() {
    return rtotal_leeked(zmalloc_list);
}

void zfreeall() {
    rfreeall(zmalloc_list);
    zmalloc_list = nullptr;
}

void zmalloc_test(int test_value) {
    const bool aligned = test_value != test_without_alignment;
    const print_fn report = test_value > 1 ? pmsg2 : dmsg2;
    report("Alignment1=%d\n", 4);
    report("Alignment2=%d\n", 8);

    region* r = rmalloc_new(shared_chunk_size);
    const double number = 5.4;
    void* c1 = rmalloc(r, 1);
    void* ipp = std::memcpy(rmalloc2(*r, sizeof c1, aligned ? 4 : 1), &c1, sizeof c1);
    void* c2 = rmalloc(r, 1);
    void* dp = std::memcpy(rmalloc2(*r, sizeof number, aligned ? 8 : 1), &number, sizeof number);
    report("c1=%p ipp=%p c2=%p dp=%p\n", c1, ipp, c2, dp);
    rfreeall(r);
}
