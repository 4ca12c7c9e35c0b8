// tpl_list.h: the name/value list behind the fields of a request and every kind of template variable.
// A list owns copies of its texts. It is made to be filled and emptied again and again: its memory stays with it, so
// under a steady load setting a value allocates nothing. Names are compared exactly.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct pair;

struct tpl_entry {
    std::string name, value;
    size_t hash = 0;  // tpl_list_hash(name)
};

// Its fields belong to the functions below. A default-made list is empty; assigning one copies it.
struct tpl_list {
    std::deque<tpl_entry> entries;  // oldest first; those from `count` on wait to be used again
    std::vector<uint32_t> slots;    // open addressing: 0 free, else 1 + the index of a name's newest entry
    uint32_t count = 0;
};

// Takes one piece of output.
using tpl_print_fn = std::function<void(std::string_view text)>;
// Takes one variable: tpl_set, lang_tpl_set, ...
using tpl_setter = std::function<void(std::string_view name, std::string_view value)>;

void tpl_list_set(tpl_list& list, std::string_view name, std::string_view value);  // replaces the name's value
void tpl_list_add(tpl_list& list, std::string_view name, std::string_view value);  // hides it behind a further entry
void tpl_list_clear(tpl_list& list);

// The newest value of the name; null when it has none. Valid until that name is set again or the list is cleared.
const std::string* tpl_list_get(const tpl_list& list, std::string_view name);

// The same, for one name that is looked up in several lists or many times.
size_t tpl_list_hash(std::string_view name);
const std::string* tpl_list_get_hnum(const tpl_list& list, std::string_view name, size_t hash);

size_t tpl_list_length(const tpl_list& list);  // with hidden entries

// Calls visit(entry) for all entries, oldest first: cheaper than a scan where the order does not matter.
template <typename Visit>
void tpl_list_each(const tpl_list& list, Visit visit) {
    for (uint32_t i = 0; i < list.count; i++) visit(list.entries[i]);
}

// All entries in the order of every listing: by str_hash(name, 200), the newer first. Valid until the list is cleared.
std::vector<const tpl_entry*> tpl_list_scan(const tpl_list& list);

// Whether a field or variable of this name holds a password, whose value no log and no listing may show.
bool is_pass(std::string_view name);

std::string tpl_shown_value(std::string_view name, std::string_view value);  // the value, or for a password "***"

// One call with "name=[value]\n" for each entry.
void tpl_list_vars_show(const tpl_list& list, const tpl_print_fn& print);
void tpl_show_vars_list(const pair* list, const tpl_print_fn& print);
