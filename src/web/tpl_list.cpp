/*
 * Keeps entries in the order they were added and finds them through a hash table of indexes.
 * Setting and adding share one routine, which makes room, probes for the name and then writes the
 * entry. Lookups use the same probe, while listings sort pointers to the entries and mask
 * passwords as they print. Clearing a list of moderate size only resets its count and slots, so
 * the next fill writes over the old entries.
 */
#include "web/tpl_list.h"

#include <algorithm>

#include "base/lib_text.h"
#include "base/outside.h"
#include "containers/pair.h"

namespace {

constexpr int listing_buckets = 200;
constexpr size_t min_slots = 64;

// What a cleared list keeps for its next use; one huge request must not hold on to its memory for good.
constexpr size_t kept_entries = 1000;
constexpr size_t kept_text_bytes = 4096;

// The slot that holds the name, or the free one where it would go. At least half of the slots are free.
size_t slot_of(const tpl_list& list, std::string_view name, size_t hash) {
    // Masking needs a slot count that is a power of two, hence 64 and then doubling. The table
    // must not be empty here: the mask would wrap round and index past its end.
    const size_t mask = list.slots.size() - 1;
    size_t slot = hash & mask;
    for (; list.slots[slot] != 0; slot = (slot + 1) & mask) {
        const tpl_entry& entry = list.entries[list.slots[slot] - 1];
        if (entry.hash == hash && entry.name == name) break;
    }
    return slot;
}

// Hidden entries count too. At 32 entries in 64 slots the table grows to 128, even if the call
// then only replaces a value.
void make_room_for_one(tpl_list& list) {
    if (list.count < list.slots.size() / 2) return;
    list.slots.assign(std::max(min_slots, list.slots.size() * 2), 0);
    // Oldest first, so that among entries of one name the newest is written last and keeps the
    // slot.
    for (uint32_t index = 0; index < list.count; index++) {
        const tpl_entry& entry = list.entries[index];
        list.slots[slot_of(list, entry.name, entry.hash)] = index + 1;
    }
}

void store(tpl_list& list, std::string_view name, std::string_view value, bool replace) {
    make_room_for_one(list);
    const size_t hash = tpl_list_hash(name);
    uint32_t& slot = list.slots[slot_of(list, name, hash)];
    if (slot == 0 || !replace) {
        tpl_entry& entry = list.count < list.entries.size() ? list.entries[list.count] : list.entries.emplace_back();
        entry.name = name;
        entry.hash = hash;
        // The raised count is the new entry's index plus one. For a repeated name this redirects
        // the slot, and the older entry stays in listings but is no longer found.
        slot = ++list.count;
    }
    list.entries[slot - 1].value = value;
}

void release_if_large(std::string& text) {
    // Clearing the string would keep its capacity; the swapped temporary frees it.
    if (text.capacity() > kept_text_bytes) std::string().swap(text);
}

std::string listing_line(const std::string& name, std::string_view value) {
    return name + "=[" + tpl_shown_value(name, value) + "]\n";
}

}  // namespace

void tpl_list_set(tpl_list& list, std::string_view name, std::string_view value) {
    store(list, name, value, true);
}

void tpl_list_add(tpl_list& list, std::string_view name, std::string_view value) {
    store(list, name, value, false);
}

void tpl_list_clear(tpl_list& list) {
    if (list.count == 0) return;
    if (list.count > kept_entries) {
        list = {};
        return;
    }
    for (uint32_t index = 0; index < list.count; index++) {
        release_if_large(list.entries[index].name);
        release_if_large(list.entries[index].value);
    }
    std::fill(list.slots.begin(), list.slots.end(), 0);
    list.count = 0;
}

size_t tpl_list_hash(std::string_view name) {
    return text_hash()(name);
}

const std::string* tpl_list_get(const tpl_list& list, std::string_view name) {
    return list.count == 0 ? nullptr : tpl_list_get_hnum(list, name, tpl_list_hash(name));
}

const std::string* tpl_list_get_hnum(const tpl_list& list, std::string_view name, size_t hash) {
    // A list that was never filled has no slots to probe.
    if (list.count == 0) return nullptr;
    const uint32_t slot = list.slots[slot_of(list, name, hash)];
    return slot == 0 ? nullptr : &list.entries[slot - 1].value;
}

size_t tpl_list_length(const tpl_list& list) {
    return list.count;
}

std::vector<const tpl_entry*> tpl_list_scan(const tpl_list& list) {
    std::vector<std::pair<int, const tpl_entry*>> placed;
    // Newest first, an order that the stable sort keeps within each bucket.
    for (uint32_t index = list.count; index-- > 0;)
        placed.emplace_back(str_hash(list.entries[index].name, listing_buckets), &list.entries[index]);
    std::stable_sort(placed.begin(), placed.end(), [](const auto& a, const auto& b) { return a.first < b.first; });

    std::vector<const tpl_entry*> entries;
    for (const auto& each : placed) entries.push_back(each.second);
    return entries;
}

bool is_pass(std::string_view name) {
    return secret_field_name(name);
}

std::string tpl_shown_value(std::string_view name, std::string_view value) {
    return std::string(is_pass(name) ? "***" : value);
}

void tpl_list_vars_show(const tpl_list& list, const tpl_print_fn& print) {
    for (const tpl_entry* entry : tpl_list_scan(list)) print(listing_line(entry->name, entry->value));
}

void tpl_show_vars_list(const pair* list, const tpl_print_fn& print) {
    for (; list; list = list->next) print(listing_line(list->name, list->value));
}
