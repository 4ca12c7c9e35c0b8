// hash_table.h: doubly linked lists of the caller's elements, and tables of such lists whose bucket the caller
// computes (str_hash in lib_text.h). Made for caches: a hit can move to the front and a list can be trimmed.
// The containers free only their own nodes, unless they are given a function for the elements.
#pragma once

struct linked_list_node {
    void* element;
    linked_list_node* prev;
    linked_list_node* next;
};

struct linked_list {
    linked_list_node* first = nullptr;
    linked_list_node* last = nullptr;
    int count = 0;
};

struct hash_table;

using element_fn = void (*)(void* element);
using element_match_fn = bool (*)(const void* element, const void* key);

// Adding and deleting need a list or table; everything else takes null as an empty one.
linked_list* linked_list_new();
void linked_list_add_entry(linked_list* list, void* element);  // at the head
void linked_list_add_entry_to_end(linked_list* list, void* element);
void linked_list_delete_entry(linked_list* list, linked_list_node* node);
void* linked_list_find(linked_list* list, const void* key, element_match_fn match, bool move_to_front);  // or null
void linked_list_trim_to_length(linked_list* list, int n, element_fn free_fn);  // keeps the first n
void linked_list_free(linked_list* list);
void linked_list_free_fn(linked_list* list, element_fn free_fn);
void linked_list_show(const linked_list* list, const char* name, element_fn show_fn);  // into the test log

hash_table* hash_table_new(int buckets);
void hash_table_add_entry(hash_table* table, int bucket, void* element);  // at the head
void* hash_table_find(hash_table* table, int bucket, const void* key, element_match_fn match, bool move_to_front);
linked_list_node* hash_table_list_start(const hash_table* table, int bucket);
void hash_table_trim_to_length(hash_table* table, int bucket, int n, element_fn free_fn);
void hash_table_free(hash_table* table);
void hash_table_free_fn(hash_table* table, element_fn free_fn);
// Into the test log: how many buckets have each length below `classes`, the longer ones counted with the last.
void hash_table_print_info(const hash_table* table, int classes);
void hash_table_show(const hash_table* table, element_fn show_fn);
