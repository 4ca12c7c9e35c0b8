#include "containers/pair.h"

#include <cstring>
#include <utility>

#include "base/emsg.h"
#include "containers/dmalloc.h"
#include "containers/zmalloc.h"

namespace {

struct {
    long in_filled_lists = 0, entries_compared = 0, in_empty_lists = 0;
} lookups;

// The link that points to the newest entry of that name; without one, the null at the end of the list.
pair*& link_to(pair*& list, const char* name) {
    pair** link = &list;
    while (*link && std::strcmp((*link)->name, name) != 0) link = &(*link)->next;
    return *link;
}

void free_first(pair*& list) {
    pair* entry = std::exchange(list, list->next);
    for (char* text : {entry->name, entry->value, entry->extra})
        if (text) d_free(text);
    d_free(entry);
}

}  // namespace

pair* pair_add(pair*& list, const char* name, const char* value, std::source_location where) {
    return pair_add2(list, name, value, nullptr, where);
}

pair* pair_add2(pair*& list, const char* name, const char* value, const char* extra, std::source_location where) {
    return list = d_new(pair{d_strdup(name, where), d_strdup(value, where), d_strdup(extra, where), list}, where);
}

bool pair_set(pair*& list, const char* name, const char* value, std::source_location where) {
    pair* entry = link_to(list, name);
    if (!entry)
        pair_add(list, name, value, where);
    else if (std::strcmp(entry->value, value) != 0)
        d_free(std::exchange(entry->value, d_strdup(value, where)));
    return !entry;
}

void pair_del(pair*& list, const char* name) {
    if (pair*& link = link_to(list, name)) free_first(link);
}

void pair_free(pair* list) {
    while (list) free_first(list);
}

pair* rpair_add(region* r, pair*& list, const char* name, const char* value) {
    void* piece = rmalloc_aligned2(r, sizeof(pair));
    return list = new (piece) pair{rstrdup(r, name), rstrdup(r, value), nullptr, list};
}

bool rpair_set(region* r, pair*& list, const char* name, const char* value) {
    pair* entry = link_to(list, name);
    if (!entry)
        rpair_add(r, list, name, value);
    else if (std::strcmp(entry->value, value) != 0)
        entry->value = rstrdup(r, value);
    return !entry;
}

const char* pair_find(const pair* list, const char* name) {
    const char* value = pair_find2(list, name);
    return value ? value : "";
}

const char* pair_find2(const pair* list, const char* name) {
    (list ? lookups.in_filled_lists : lookups.in_empty_lists)++;
    for (; list; list = list->next) {
        lookups.entries_compared++;
        if (std::strcmp(list->name, name) == 0) return list->value;
    }
    return nullptr;
}

int pair_list_length(const pair* list) {
    int length = 0;
    for (; list; list = list->next) length++;
    return length;
}

void pair_copy(const pair* from, pair*& to) {
    for (; from; from = from->next) pair_add2(to, from->name, from->value, from->extra);
}

void pair_reverse(pair*& list) {
    for (pair* rest = std::exchange(list, nullptr); rest;) {
        pair* entry = std::exchange(rest, rest->next);
        entry->next = std::exchange(list, entry);
    }
}

void pair_show(const pair* list) {
    for (; list; list = list->next) imsg("Show (%s) (%s) \n", list->name, list->value);
}

void pair_log() {
    dmsg("pair_log(%ld,%ld,%ld)\n", lookups.in_filled_lists, lookups.entries_compared, lookups.in_empty_lists);
}

void int_list_add(int_list*& list, int value) {
    if (!list) list = new int_list;
    list->push_back(value);
}

void int_list_free(int_list*& list) {
    delete std::exchange(list, nullptr);
}

void lib_list_free(std::span<char*> texts) {
    for (char*& text : texts) d_free(std::exchange(text, nullptr));
}
