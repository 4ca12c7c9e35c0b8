#include "mail_news/pull_thread.h"

#include <algorithm>
#include <map>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "discussions/group.h"
#include "discussions/item_find.h"
#include "discussions/item_index.h"
#include "discussions/item_text.h"
#include "outbox/mail_text.h"
#include "web/turns.h"

namespace {

constexpr int items_done_again = 100;   // what they answer may have come a pull later
constexpr size_t most_references = 50;  // the nearest; an article may name thousands
constexpr size_t most_relatives = 300;  // looked at for one article
constexpr int no_item = -1;

// A neighbour that is gone needs no link.
bool set_link(int gid, int n, int idx_item::*field, int to) {
    std::optional<idx_item> item = n > 0 ? idx_read_item(gid, n) : std::nullopt;
    if (!item) return true;
    *item.*field = to;
    return idx_write_item(gid, *item);
}

bool link(int gid, int before, int after) {
    return set_link(gid, before, &idx_item::next, after) && set_link(gid, after, &idx_item::prev, before);
}

// Sets the item's own links to its place, by number, in the chain that `member` belongs to.
void find_place(int gid, idx_item& item, int member) {
    item.prev = item.next = no_item;
    const bool forward = member < item.number;
    int& passed = forward ? item.prev : item.next;
    int& ahead = forward ? item.next : item.prev;
    for (std::optional<idx_item> at = idx_read_item(gid, member); at;) {
        if ((at->number < item.number) != forward) {
            ahead = at->number;
            return;
        }
        passed = at->number;
        const int further = forward ? at->next : at->prev;
        const bool leads_on = further > 0 && further != item.number && (further > at->number) == forward;
        at = leads_on ? idx_read_item(gid, further) : std::nullopt;
    }
}

// Makes the item an answer to `parent` in the thread of `root`; with no_item for both, the start of its own. Its new
// thread_id is written last: without that, the next pull finds the move still to be made, and makes it again.
bool set_thread(int gid, idx_item item, int root, int parent) {
    // The root need not be the first of its thread: a newsreader may have left out the oldest references.
    const int thread = root == no_item ? item.number : item_original(gid, root);
    const bool moves = thread != item_thread_id(item);
    if (!moves && std::max(parent, 0) == std::max(item.reply_to, 0)) return true;
    if (moves) {
        if (!link(gid, item.prev, item.next)) return false;
        find_place(gid, item, root);
        if (!link(gid, item.prev, item.number) || !link(gid, item.number, item.next)) return false;
    }
    item.reply_to = parent;
    item.original = thread == item.number ? no_item : thread;
    item.thread_id = thread;
    return idx_write_item(gid, item);
}

std::vector<std::string> references_of(int gid, int n) {
    std::vector<std::string> ids =
        token_split(mail_header(mail_parse(item_get(gid, n).value_or("")), "References"), " \t,");
    if (ids.size() > most_references) ids.erase(ids.begin(), ids.end() - most_references);
    return ids;
}

enum class kinship { none, answers, disk_refused };
using relatives = std::map<int, kinship>;  // by number: what has been found out

// Whether `named` answers n, itself or through others. An article that came after its own answers has been taken for
// one of them, because it has their subject: on the way up it gets its own thread. Who is met again on that way is in a
// circle, and counts as an answer, as does whoever is one too many.
kinship kinship_of(int gid, int named, int n, relatives& known) {
    const auto [relative, is_new] = known.emplace(named, kinship::answers);
    kinship& found = relative->second;
    if (!is_new || known.size() > most_relatives) return found;
    const std::optional<idx_item> item = idx_read_item(gid, named);
    if (!item || item->reply_to <= 0) return found = kinship::none;
    if (item->number > n && item->reply_to < item->number && references_of(gid, named).empty())
        return found = set_thread(gid, *item, no_item, no_item) ? kinship::none : kinship::disk_refused;
    if (item->reply_to == n) return found;
    return found = kinship_of(gid, item->reply_to, n, known);
}

// False when the disk refuses.
bool thread_item(int gid, int n) {
    const std::vector<std::string> references = references_of(gid, n);
    relatives known;
    int root = no_item, parent = no_item;
    for (const std::string& id : references) {
        const int named = item_find_mid(gid, id);
        if (named == n || !idx_read_item(gid, named)) continue;
        const kinship found = named > n ? kinship_of(gid, named, n, known) : kinship::none;
        if (found == kinship::disk_refused) return false;
        if (found == kinship::answers) continue;  // two that name each other
        parent = named;
        if (root == no_item) root = parent;
    }
    const std::optional<idx_item> item = idx_read_item(gid, n);
    if (!item) return true;
    // Without references it stays with what it answers, which may have moved.
    if (references.empty()) return item->reply_to <= 0 || set_thread(gid, *item, item->reply_to, item->reply_to);
    return set_thread(gid, *item, root, parent);
}

}  // namespace

void pull_thread_group(int gid) {
    const gdat* group = group_local(gid);
    if (!group || group->thread_upto >= group->max || group->max <= group->min) return;
    const int first = std::max(group->thread_upto - items_done_again, group->min), last = group->max;
    tmsg("pull_thread_group %d from %d to %d\n", gid, first, last);
    turns_begin([gid, last, n = first](const turn& time) mutable {
        do {
            if (!thread_item(gid, n)) return false;  // the next pull tries again
        } while (++n <= last && !time.is_over());
        if (n <= last) return true;
        if (group_set_thread_upto(host_id(), gid, last)) group_send_to_other_servers(host_id(), gid, true);
        return false;
    });
}
