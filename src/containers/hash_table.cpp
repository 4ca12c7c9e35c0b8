#include "containers/hash_table.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/safe.h"

struct hash_table {
    std::vector<linked_list> buckets;
};

namespace {

void link_between(linked_list& list, linked_list_node* node, linked_list_node* prev, linked_list_node* next) {
    node->prev = prev;
    node->next = next;
    (prev ? prev->next : list.first) = node;
    (next ? next->prev : list.last) = node;
    list.count++;
}

void take_out(linked_list& list, linked_list_node* node) {
    (node->prev ? node->prev->next : list.first) = node->next;
    (node->next ? node->next->prev : list.last) = node->prev;
    list.count--;
}

}  // namespace

linked_list* linked_list_new() {
    return new linked_list;
}

void linked_list_add_entry(linked_list* list, void* element) {
    link_between(*list, new linked_list_node{element}, nullptr, list->first);
}

void linked_list_add_entry_to_end(linked_list* list, void* element) {
    link_between(*list, new linked_list_node{element}, list->last, nullptr);
}

void linked_list_delete_entry(linked_list* list, linked_list_node* node) {
    take_out(*list, node);
    delete node;
}

void* linked_list_find(linked_list* list, const void* key, element_match_fn match, bool move_to_front) {
    for (linked_list_node* node = list ? list->first : nullptr; node; node = node->next) {
        if (!match(node->element, key)) continue;
        if (move_to_front && node->prev) {
            take_out(*list, node);
            link_between(*list, node, nullptr, list->first);
        }
        return node->element;
    }
    return nullptr;
}

void linked_list_trim_to_length(linked_list* list, int n, element_fn free_fn) {
    if (!list || list->count <= n) return;
    linked_list_node* node = list->first;
    for (int kept = 0; kept < n; kept++) node = node->next;
    while (node) {
        if (free_fn) free_fn(node->element);
        linked_list_delete_entry(list, std::exchange(node, node->next));
    }
}

void linked_list_free(linked_list* list) {
    linked_list_free_fn(list, nullptr);
}

void linked_list_free_fn(linked_list* list, element_fn free_fn) {
    linked_list_trim_to_length(list, 0, free_fn);
    delete list;
}

void linked_list_show(const linked_list* list, const char* name, element_fn show_fn) {
    if (!list) return tmsg("list %s is NULL\n", name);
    tmsg("List %s: Length=%d first=%p last=%p\n", name, list->count, list->first, list->last);
    for (const linked_list_node* node = list->first; node; node = node->next) {
        tmsg("Entry=%p: prev=%p next=%p\n", node, node->prev, node->next);
        show_fn(node->element);
    }
}

hash_table* hash_table_new(int buckets) {
    return new hash_table{std::vector<linked_list>(buckets)};
}

void hash_table_add_entry(hash_table* table, int bucket, void* element) {
    linked_list_add_entry(&table->buckets[bucket], element);
}

void* hash_table_find(hash_table* table, int bucket, const void* key, element_match_fn match, bool move_to_front) {
    return table ? linked_list_find(&table->buckets[bucket], key, match, move_to_front) : nullptr;
}

linked_list_node* hash_table_list_start(const hash_table* table, int bucket) {
    return table ? table->buckets[bucket].first : nullptr;
}

void hash_table_trim_to_length(hash_table* table, int bucket, int n, element_fn free_fn) {
    if (table) linked_list_trim_to_length(&table->buckets[bucket], n, free_fn);
}

void hash_table_free(hash_table* table) {
    hash_table_free_fn(table, nullptr);
}

void hash_table_free_fn(hash_table* table, element_fn free_fn) {
    if (!table) return;
    for (linked_list& list : table->buckets) linked_list_trim_to_length(&list, 0, free_fn);
    delete table;
}

void hash_table_print_info(const hash_table* table, int classes) {
    if (!table || classes < 1) return;
    std::vector<int> buckets_of_length(classes);
    for (const linked_list& list : table->buckets) buckets_of_length[std::min(list.count, classes - 1)]++;
    for (int length = 0; length < classes; length++)
        if (buckets_of_length[length] > 0) tmsg("%d of size %d\n", buckets_of_length[length], length);
}

void hash_table_show(const hash_table* table, element_fn show_fn) {
    if (!table) return;
    const int size = int(table->buckets.size());
    tmsg("**** Hash Table. Hash-Num=%d\n", size);
    for (int bucket = 0; bucket < size; bucket++)
        if (table->buckets[bucket].count > 0)
            linked_list_show(&table->buckets[bucket], str_format("Hash %d", bucket).c_str(), show_fn);
    tmsg("---- End Hash Table. Hash-Num=%d\n", size);
}
