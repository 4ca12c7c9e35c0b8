/*
 * Finds items of a group by message id, subject or thread. It holds a row of clues per group,
 * which clues_of completes from the index bucket by bucket; find_newest passes over clues whose
 * hash differs and lets the record decide on the rest. item_find_prepare fills rows ahead of time,
 * and item_find_note must hear of written records, or the rows go stale. Walking to a thread's end
 * follows the stored links instead.
 */
#include "discussions/item_find.h"

#include <algorithm>
#include <deque>
#include <unordered_map>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/identity.h"
#include "discussions/group_index.h"
#include "discussions/item_index.h"
#include "discussions/item_text.h"
#include "web/lang.h"
#include "web/turns.h"

namespace {

constexpr size_t max_clues = 4'000'000;  // of all groups together; beyond that, only the group in use keeps its own

// What tells, without its record, that an item is not the one looked for. All 0 for one that is not live.
struct clue {
    uint32_t message_id = 0, subject = 0;  // hashes
    int reply_to = 0;
};

struct group_clues {
    int first = 0;  // the item of clues[0]
    // clues[i] belongs to item first + i, gaps included. It is cut at the front as items expire
    // and grows at the back; num_clues must follow both.
    std::deque<clue> clues;

    int end() const { return first + int(clues.size()); }
};

std::unordered_map<int, group_clues> by_gid;
size_t num_clues = 0;

std::string_view without_reply_prefix(std::string_view subject) {
    const std::string_view prefix = lang_get("Re:");
    if (!lib_stri_begins_with(subject, prefix)) return subject;
    subject.remove_prefix(prefix.size());
    return subject.substr(subject.starts_with(' '));
}

uint32_t message_id_hash(std::string_view mid) {
    // The id is cut to the length limit of the record, so a long one hashes alike from either
    // side. Setting the lowest bit keeps the hash from being 0, which marks an item that is not
    // live: 6 becomes 7.
    return uint32_t(text_hash_nocase()(utf8_cut(mid, item_message_id_max))) | 1;
}

// Of its last word alone, which is the same with a reply prefix, in whatever language, and without.
uint32_t subject_hash(std::string_view subject) {
    // "Re: Green tea" and "Green tea" both hash "tea". For a single word find_last_of gives npos,
    // and npos + 1 is 0, so the whole text is taken.
    subject = str_trim_right(subject, " :");
    return uint32_t(text_hash()(subject.substr(subject.find_last_of(" :") + 1))) | 1;
}

clue clue_of(const idx_item& item) {
    if (!item_is_live(item)) return {};
    return {message_id_hash(item.message_id), subject_hash(item.subject), item.reply_to};
}

group_clues& clues_so_far(const gdat& group) {
    if (num_clues > max_clues && !by_gid.contains(group.gid)) item_find_forget_all();
    group_clues& known = by_gid[group.gid];
    // With first at 1, 500 clues and a new minimum of 201, 200 clues go. A minimum past the end
    // takes all 500 and no more.
    const int first = std::max(group.min, 1),
              num_expired = std::clamp(first - known.first, 0, known.end() - known.first);
    known.clues.erase(known.clues.begin(), known.clues.begin() + num_expired);
    known.first = first;
    num_clues -= num_expired;
    return known;
}

// One more bucket; false when those of all the group's items are there, as far as they can be read.
bool read_clues(const gdat& group, group_clues& known) {
    if (known.end() > group.max) return false;
    const int bucket = item_bucket_of(known.end()), unread = known.end();
    const std::optional<std::vector<idx_item>> items = idx_read_bucket(group.gid, bucket);
    const int last = std::min(group.max, rel_to_val(bucket) + item_idx_size - 1);
    // With first at 201 and 300 clues, unread is 501. If last is 550, the row grows to 350 clues
    // and num_clues by 50. New clues start as zeros and stay so when the bucket cannot be read, so
    // the walk still gets past it.
    known.clues.resize(last - known.first + 1);
    num_clues += last - unread + 1;
    if (items)
        for (const idx_item& item : *items)
            if (item.number >= unread && item.number <= last) known.clues[item.number - known.first] = clue_of(item);
    return true;
}

// Null for an unknown group.
const group_clues* clues_of(int gid) {
    const gdat* group = group_local(gid);
    if (!group) return nullptr;
    group_clues& known = clues_so_far(*group);
    while (read_clues(*group, known)) {
    }
    return &known;
}

// Goes backward from the newest, so the first hit is the answer. An equal hash only makes a
// candidate; its record is read then, and `fits` compares it.
template <class test>
int find_newest(int gid, uint32_t clue::*field, uint32_t hash, test fits) {
    const group_clues* known = clues_of(gid);
    if (!known) return -1;
    int n = known->end();
    for (auto each = known->clues.rbegin(); each != known->clues.rend(); ++each) {
        n--;
        if ((*each).*field != hash) continue;
        if (const std::optional<idx_item> item = idx_read_item_no_cache(gid, n); item && fits(*item)) return n;
    }
    return -1;
}

}  // namespace

std::string item_make_mid(int hid, int gid, int n) {
    return str_format("<%d_%d_%d@%s>", hid, gid, n, kalto_domain().c_str());
}

std::string item_get_mid2(const idx_item& item, int gid) {
    if (item.message_id.empty()) return item_make_mid(host_id(), gid, item.number);
    // An id that reaches the limit may have been cut, so the full one is looked for in the text's
    // header.
    if (item.message_id.size() < item_message_id_max) return item.message_id;
    return item_text_header(item_get_item(gid, item).value_or(""), "Message-ID").value_or(item.message_id);
}

std::string item_get_mid(int gid, int n) {
    const std::optional<idx_item> item = idx_read_item(gid, n);
    return item ? item_get_mid2(*item, gid) : item_make_mid(host_id(), gid, n);
}

std::optional<item_place> item_parse_mid(std::string_view mid) {
    if (mid.size() < 2 || mid.front() != '<' || mid.back() != '>') return {};
    const text_halves halves = str_cut(mid.substr(1, mid.size() - 2), '@');
    if (!halves.found || halves.after != kalto_domain()) return {};
    const std::vector<std::string> numbers = str_fields(halves.before, '_', 4);
    // On host 7, "<7_12_340@domain>" with our own domain gives group 12 and number 340; on another
    // host it is refused.
    if (numbers.size() != 3 || lib_is_num(numbers[0]) != host_id()) return {};
    const item_place place{lib_is_num(numbers[1]), lib_is_num(numbers[2])};
    return place.gid > 0 && place.number > 0 ? std::optional(place) : std::nullopt;
}

int item_find_mid(int gid, std::string_view mid) {
    if (mid.empty() || !group_local(gid)) return -1;
    if (const std::optional<item_place> ours = item_parse_mid(mid); ours && ours->gid == gid) return ours->number;
    return find_newest(gid, &clue::message_id, message_id_hash(mid),
                       [&](const idx_item& item) { return equal_nocase(item_get_mid2(item, gid), mid); });
}

int item_find_subject(int gid, std::string_view subject) {
    subject = without_reply_prefix(subject);
    if (subject.empty()) return -1;
    return find_newest(gid, &clue::subject, subject_hash(subject),
                       [&](const idx_item& item) { return without_reply_prefix(item.subject) == subject; });
}

int item_original(int gid, int n) {
    const std::optional<idx_item> item = idx_read_item(gid, n);
    return item ? item_thread_id(*item) : -1;
}

int item_find_last_in_thread(int gid, int n) {
    int last = -1;
    // Dead records are read too, as their links may still lead on: from a deleted 15 whose next is
    // a live 22, the walk reaches 22.
    while (const std::optional<idx_item> item = idx_read_item2(gid, n)) {
        if (item_is_live(*item)) last = n;
        if (item->next <= n) break;  // links lead upward, so that no damage can make a loop of them
        n = item->next;
    }
    return last;
}

std::vector<int> item_get_replies_to(int gid, int n, size_t max) {
    std::vector<int> replies;
    // Dead items have a reply_to of 0 in their clues, so an n of 0 would match them.
    const group_clues* known = n > 0 ? clues_of(gid) : nullptr;
    if (!known) return replies;
    int number = known->first;
    for (const clue& each : known->clues) {
        if (replies.size() == max) break;
        if (each.reply_to == n && number != n && item_is_valid(gid, number)) replies.push_back(number);
        number++;
    }
    return replies;
}

void item_find_prepare() {
    turns_begin([gids = group_local_gids()](const turn& time) mutable {
        while (!gids.empty() && num_clues < max_clues) {
            const gdat* group = group_local(gids.back());
            // Reads one bucket a step. The group is looked up anew, as it may have gone since the
            // last turn, and leaves the list when it is gone or fully read.
            if (!group || !read_clues(*group, clues_so_far(*group))) gids.pop_back();
            if (time.is_over()) return true;
        }
        return false;
    });
}

void item_find_note(int gid, const idx_item& written) {
    const auto found = by_gid.find(gid);
    if (found == by_gid.end()) return;
    group_clues& known = found->second;
    // A number beyond the end is not noted, since that part of the row is still unread and comes
    // from its bucket later. A record that is no longer live turns its clue to zeros.
    if (written.number == known.end()) {
        known.clues.emplace_back();
        num_clues++;
    }
    if (written.number >= known.first && written.number < known.end())
        known.clues[written.number - known.first] = clue_of(written);
}

void item_find_forget_all() {
    by_gid.clear();
    num_clues = 0;
}
