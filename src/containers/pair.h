// pair.h: short lists of name and value, newest first, in blocks of the debug allocator or in a region. A list is the
// pointer to its first entry; null is the empty list. Names may repeat, and a lookup finds the newest, by walking.
#pragma once

#include <source_location>
#include <span>
#include <vector>

struct region;

struct pair {
    char* name;
    char* value;
    char* extra;  // or null
    pair* next;
};

// The list keeps copies of the texts. The set functions give true when they added the name.
pair* pair_add(pair*& list, const char* name, const char* value,
               std::source_location where = std::source_location::current());
pair* pair_add2(pair*& list, const char* name, const char* value, const char* extra,
                std::source_location where = std::source_location::current());
bool pair_set(pair*& list, const char* name, const char* value,
              std::source_location where = std::source_location::current());
void pair_del(pair*& list, const char* name);  // the newest of that name
void pair_free(pair* list);

// A list of these goes with its region: never pair_set, pair_del or pair_free it.
pair* rpair_add(region* r, pair*& list, const char* name, const char* value);
bool rpair_set(region* r, pair*& list, const char* name, const char* value);

const char* pair_find(const pair* list, const char* name);   // "" when it is absent
const char* pair_find2(const pair* list, const char* name);  // null when it is absent
int pair_list_length(const pair* list);
void pair_copy(const pair* from, pair*& to);  // onto the head of `to`, so in reverse order
void pair_reverse(pair*& list);

void pair_show(const pair* list);  // into the info log
void pair_log();                   // into the debug log: what the lookups have cost so far

using int_list = std::vector<int>;
void int_list_add(int_list*& list, int value);  // at the end; makes the list of a null
void int_list_free(int_list*& list);

void lib_list_free(std::span<char*> texts);  // d_frees each and leaves null in its place
