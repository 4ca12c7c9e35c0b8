#include "users/user_table.h"

#include <sys/mman.h>

#include <algorithm>
#include <bitset>
#include <deque>
#include <map>
#include <memory>
#include <memory_resource>
#include <span>
#include <unordered_map>

#include "base/lib_file.h"
#include "base/lib_fold.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "core/ini.h"
#include "core/vars.h"
#include "hosts/hosts.h"
#include "users/loggedin.h"

namespace {

constexpr int page_size = 1024, part_size = 32;
constexpr size_t first_region_bytes = 1 << 20;
constexpr int search_step_parts = 256;
constexpr int min_hash_num = 10'000, max_hash_num = 1'000'000'000;
constexpr int max_users_reserved = 10'000'000;
constexpr int empty_sub_file_bytes = 4;  // its version word

constexpr user_text searched_fields[] = {user_text::user, user_text::display, user_text::name, user_text::email};

// One bit for each pair of neighbouring characters in a text, whatever their case. A user who lacks a bit of the text
// searched for cannot contain it, and a search passes him without reading his record.
using letter_pairs = std::bitset<256>;

// Ids are handed out one after the other, so a page of neighbouring ids is as quick as an array, and keeps the users in
// the order in which they are walked. It is made in parts, since another server may name any number of stray ids.
struct page_part {
    std::array<Uinf*, part_size> users{};
    std::array<letter_pairs, part_size> pairs;  // of their searched fields
};
struct page {
    std::array<page_part*, page_size / part_size> parts{};

    page_part*& part_of(int uid) { return parts[uid % page_size / part_size]; }
};
struct page_id {
    int hid, number;
    auto operator<=>(const page_id&) const = default;
};

// Memory for which the system is asked to use its large pages. In small ones, being given the memory for a million
// users takes longer than reading them.
struct large_pages : std::pmr::memory_resource {
    static constexpr size_t page_bytes = 2 << 20;

    void* do_allocate(size_t bytes, size_t) override {
        void* block = std::pmr::new_delete_resource()->allocate(bytes, page_bytes);
        madvise(block, bytes, MADV_HUGEPAGE);
        return block;
    }
    void do_deallocate(void* block, size_t bytes, size_t) override {
        std::pmr::new_delete_resource()->deallocate(block, bytes, page_bytes);
    }
    bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

struct user_table {
    large_pages source;
    std::pmr::monotonic_buffer_resource region{first_region_bytes, &source};
    std::pmr::monotonic_buffer_resource parts_region{first_region_bytes, &source};  // side by side for a search
    std::pmr::deque<Uinf> records{&region};  // also of those who have left the table: somebody may point at them
    std::pmr::map<page_id, page> pages{&region};
    // Under name_key. Deleted users may share a name with the living.
    std::pmr::unordered_multimap<size_t, Uinf*> by_name{&region};
    std::pmr::unordered_multimap<size_t, Uinf*> by_display{&region};  // under display_key
    std::pmr::unordered_multimap<size_t, Uinf*> by_email{&region};    // under the hash of the address; only ours
    std::unordered_map<int, int> max_uid;                             // for each host id
    int total = 0, total_local = 0;
    int first_local_uid = -1;
};

std::unique_ptr<user_table> table = std::make_unique<user_table>();

page_id page_of(int hid, int uid) {
    return {hid, uid / page_size};
}

// The same for names that are alike.
size_t name_key(int hid, std::string_view name) {
    return text_hash()(str_fold(name)) + hid;
}

void add_pairs(letter_pairs& pairs, std::string_view text) {
    const auto code = [text](size_t at) { return static_cast<unsigned char>(ascii_lower(text[at])); };
    for (size_t at = 1; at < text.size(); at++) pairs[(code(at - 1) * 37 + code(at)) % pairs.size()] = true;
}

page_part& part_for(const Uinf& user) {
    page_part*& part = table->pages[page_of(user.hid, user.uid)].part_of(user.uid);
    if (!part) part = std::pmr::polymorphic_allocator<>(&table->parts_region).new_object<page_part>();
    return *part;
}

void note_pairs(const Uinf& user) {
    letter_pairs& pairs = part_for(user).pairs[user.uid % part_size];
    pairs.reset();
    for (const user_text field : searched_fields) add_pairs(pairs, user.strs[int(field)]);
}

void count(const Uinf& user, int change) {
    if (uinfo_deleted(user)) return;
    table->total += change;
    if (uinfo_is_local(user)) table->total_local += change;
}

size_t display_key(std::string_view name) {
    return text_hash()(str_fold(name));
}

size_t email_key(const Uinf& user) {
    return text_hash_nocase()(uinfo_email(user));
}

bool has_another_full_name(const Uinf& user) {
    const std::string &name = uinfo_name(user), &display = uinfo_display(user);
    return !name.empty() && name != display && str_fold(name) != str_fold(display);
}

void link_names(Uinf& user) {
    table->by_name.emplace(name_key(user.hid, uinfo_user(user)), &user);
    if (!uinfo_display(user).empty()) table->by_display.emplace(display_key(uinfo_display(user)), &user);
    if (has_another_full_name(user)) table->by_display.emplace(display_key(uinfo_name(user)), &user);
    if (uinfo_is_local(user) && !uinfo_email(user).empty()) table->by_email.emplace(email_key(user), &user);
}

void unlink(std::pmr::unordered_multimap<size_t, Uinf*>& index, size_t key, const Uinf& user) {
    const auto [first, last] = index.equal_range(key);
    const auto found = std::find_if(first, last, [&](const auto& entry) { return entry.second == &user; });
    if (found != last) index.erase(found);
}

void unlink_names(const Uinf& user) {
    unlink(table->by_name, name_key(user.hid, uinfo_user(user)), user);
    unlink(table->by_display, display_key(uinfo_display(user)), user);
    if (has_another_full_name(user)) unlink(table->by_display, display_key(uinfo_name(user)), user);
    unlink(table->by_email, email_key(user), user);
}

void update(Uinf& stored, const Uinf& changed) {
    const bool renamed = uinfo_user(stored) != uinfo_user(changed) || uinfo_display(stored) != uinfo_display(changed) ||
                         uinfo_name(stored) != uinfo_name(changed) || uinfo_email(stored) != uinfo_email(changed);
    count(stored, -1);
    if (renamed) unlink_names(stored);
    uinfo_zdup_changed(stored, changed);
    stored.file_pos = changed.file_pos;
    stored.line_size = changed.line_size;
    if (renamed) link_names(stored);
    note_pairs(stored);
    count(stored, 1);
}

void retire(Uinf& stored) {
    unlink_names(stored);
    part_for(stored).users[stored.uid % part_size] = nullptr;
}

void note_uid(const Uinf& user) {
    int& highest = table->max_uid[user.hid];
    highest = std::max(highest, user.uid);
}

bool leaves_the_table(const Uinf& user) {
    return uinfo_deleted(user) && uinfo_getf(user, user_flag::master_ok) &&
           (!uinfo_is_local(user) || lib_file_size(file_sub(user.uid)) <= empty_sub_file_bytes);
}

bool can_be_first(const Uinf* user) {
    return user && !uinfo_deleted(user) && !uinfo_is_guest(user);
}

// The page in which the walk stands, or the next one, to whose start the walk is then moved.
page* page_at(user_walk& walk) {
    walk.uid = std::max(walk.uid, 0);
    const page_id wanted = page_of(walk.hid, walk.uid);
    const auto found = table->pages.lower_bound(wanted);
    if (found == table->pages.end()) return nullptr;
    if (found->first != wanted) walk = {found->first.hid, found->first.number * page_size};
    return &found->second;
}

void advance(user_walk& walk) {
    walk = walk.uid == INT32_MAX ? user_walk{walk.hid + 1, 0} : user_walk{walk.hid, walk.uid + 1};
}

page_part* part_at(user_walk& walk) {
    while (page* current = page_at(walk)) {
        if (page_part* part = current->part_of(walk.uid)) return part;
        walk.uid |= part_size - 1;  // its last id
        advance(walk);
    }
    return nullptr;
}

// A search that reads every record mostly waits for the memory. So a record is sent for well before its turn, and its
// texts once it has come.
void fetch_ahead(std::span<Uinf* const> coming) {
    constexpr size_t records_ahead = 16, texts_ahead = 8;
    if (coming.size() <= records_ahead) return;
    for (const user_text field : searched_fields) {
        __builtin_prefetch(&coming[records_ahead]->strs[int(field)]);
        __builtin_prefetch(coming[texts_ahead]->strs[int(field)].data());
    }
}

bool contains(const Uinf& user, std::string_view part) {
    const auto has_part = [&](user_text field) { return strstri(user.strs[int(field)], part).has_value(); };
    return part.empty() || std::ranges::any_of(searched_fields, has_part);
}

}  // namespace

// ---- Finding

Uinf* uinfo_find(int hid, int uid, bool even_deleted) {
    const auto found = uid < 0 ? table->pages.end() : table->pages.find(page_of(hid, uid));
    const page_part* part = found == table->pages.end() ? nullptr : found->second.part_of(uid);
    Uinf* user = part ? part->users[uid % part_size] : nullptr;
    return even_deleted || !uinfo_deleted(user) ? user : nullptr;
}

Uinf* uinfo_find_name(int hid, std::string_view name, bool even_deleted) {
    Uinf* deleted = nullptr;
    for (auto [entry, last] = table->by_name.equal_range(name_key(hid, name)); entry != last; ++entry) {
        Uinf* user = entry->second;
        if (user->hid != hid || !equal_nocase(uinfo_user(user), name)) continue;
        if (!uinfo_deleted(user)) return user;
        if (even_deleted) deleted = user;
    }
    return deleted;
}

void user_for_each_named_like(std::string_view name, const std::function<bool(Uinf&)>& visit) {
    const std::string folded = str_fold(name);
    for (auto [entry, last] = table->by_name.equal_range(name_key(host_id(), name)); entry != last; ++entry) {
        Uinf& user = *entry->second;
        if (uinfo_is_local(user) && str_fold(uinfo_user(user)) == folded && !uinfo_deleted(user) && !visit(user))
            return;
    }
}

void user_for_each_displayed(std::string_view name, const std::function<bool(Uinf&)>& visit) {
    const std::string folded = str_fold(name);
    for (auto [entry, last] = table->by_display.equal_range(display_key(name)); entry != last; ++entry) {
        Uinf& user = *entry->second;
        const bool is_called = str_fold(uinfo_display(user)) == folded || str_fold(uinfo_name(user)) == folded;
        if (is_called && !uinfo_deleted(user) && !visit(user)) return;
    }
}

bool user_name_is_taken(std::string_view name) {
    bool is_taken = false;
    user_for_each_named_like(name, [&](const Uinf&) { return !(is_taken = true); });
    return is_taken;
}

void user_for_each_mailed_at(std::string_view address, const std::function<bool(Uinf&)>& visit) {
    for (auto [entry, last] = table->by_email.equal_range(text_hash_nocase()(address)); entry != last; ++entry) {
        Uinf& user = *entry->second;
        if (equal_nocase(uinfo_email(user), address) && !uinfo_deleted(user) && !visit(user)) return;
    }
}

std::optional<Uinf> uinfo_find_dup(int hid, int uid, bool even_deleted) {
    const Uinf* user = uinfo_find(hid, uid, even_deleted);
    return user ? std::optional(uinfo_dup(*user)) : std::nullopt;
}

int users_num_total() {
    return table->total;
}
int users_num_total_local() {
    return table->total_local;
}
int user_num_local() {
    return table->total_local;
}

int get_max_host_uid(int hid) {
    const auto found = table->max_uid.find(hid);
    return found == table->max_uid.end() ? 0 : found->second;
}

int user_first_local_uid() {
    return table->first_local_uid;
}

void user_refind_first_user() {
    table->first_local_uid = -1;
    const auto take = [](Uinf& user) {
        if (can_be_first(&user)) table->first_local_uid = user.uid;
        return table->first_local_uid > 0;
    };
    user_for_each_local(take, false, 1, 1);
    if (table->first_local_uid < 0 || can_be_first(uinfo_find(host_id(), vars.first_uid))) return;
    vars.first_uid = table->first_local_uid;
    vars_save();
}

void user_status_log(print_fn print) {
    print("%d users online. %d entries in the user database, %d of them local users\n", users_num_online(),
          table->total, table->total_local);
}

// ---- Walking

Uinf* user_walk_next(user_walk& walk) {
    while (page_part* part = part_at(walk)) {
        for (int slot = walk.uid % part_size; slot < part_size; slot++) {
            advance(walk);
            if (part->users[slot]) return part->users[slot];
        }
    }
    return nullptr;
}

bool user_search_step(user_walk& walk, std::string_view part, const std::function<void(Uinf&)>& visit) {
    letter_pairs wanted;
    add_pairs(wanted, part);
    std::vector<Uinf*> candidates;
    for (int parts = 0; parts < search_step_parts; parts++) {
        page_part* here = part_at(walk);
        if (!here) break;
        for (int slot = walk.uid % part_size; slot < part_size; slot++) {
            advance(walk);
            if (here->users[slot] && (here->pairs[slot] & wanted) == wanted) candidates.push_back(here->users[slot]);
        }
    }
    for (size_t n = 0; n < candidates.size(); n++) {
        fetch_ahead(std::span(candidates).subspan(n));
        if (contains(*candidates[n], part) && !uinfo_deleted(candidates[n])) visit(*candidates[n]);
    }
    return page_at(walk) != nullptr;
}

int user_for_each_local(const std::function<bool(Uinf&)>& visit, bool even_deleted, int start_uid, int max_calls) {
    dmsg("user_for_each_local(%d,%d,%d)\n", even_deleted, start_uid, max_calls);
    user_walk walk{host_id(), start_uid};
    int calls = 0;
    Uinf* user;
    while (uinfo_is_local(user = user_walk_next(walk)) && calls != std::max(max_calls, -1))
        if (even_deleted || !uinfo_deleted(user)) calls += visit(*user);
    const int next_uid = uinfo_is_local(user) ? user->uid : 0;
    dmsg("user_for_each_local made %d calls - next call will start from %d\n", calls, next_uid);
    return max_calls < 0 ? calls : next_uid;
}

// ---- For the loader and the save

bool uinfo_ids_valid(const Uinf& user) {
    return user.hid >= 0 && user.hid < INT32_MAX && user.uid > 0;
}

Uinf& uinfo_hash_add(Uinf user) {
    Uinf& added = table->records.emplace_back(std::move(user));
    added.pass_changed = false;
    part_for(added).users[added.uid % part_size] = &added;
    link_names(added);
    note_pairs(added);
    note_uid(added);
    count(added, 1);
    return added;
}

void uinfo_hash_set(Uinf user) {
    const bool leaves = leaves_the_table(user);
    if (Uinf* stored = uinfo_find(user.hid, user.uid, true)) {
        update(*stored, user);
        if (leaves) retire(*stored);
    } else if (leaves) {
        note_uid(user);
    } else {
        uinfo_hash_add(std::move(user));
    }
}

void uinfo_hash_reserve(int64_t users) {
    const int64_t room = std::min<int64_t>(std::max<int64_t>(users, user_hash_num()), max_users_reserved);
    table->by_name.reserve(room);
    table->by_display.reserve(room);
    table->by_email.reserve(room);
}

void uinfo_hash_free() {
    table = std::make_unique<user_table>();
}

int user_hash_num() {
    static const int number = std::clamp(ini_get_int(setting::user_hash_num), min_hash_num, max_hash_num);
    return number;
}

std::string cmd_full_username2(const Uinf& user) {
    return user.hid == host_id() ? uinfo_user(user) : uinfo_user(user) + "-" + hosts_getname(user.hid);
}

std::string cmd_full_username(int hid, int uid) {
    const Uinf* user = uinfo_find(hid, uid, true);
    return user ? cmd_full_username2(*user) : std::to_string(uid) + "-" + hosts_getname(hid);
}
