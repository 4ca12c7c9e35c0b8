#include "mail_news/pull_thread.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "discussions/group.h"
#include "discussions/item_find.h"
#include "discussions/item_index.h"
#include "discussions/item_text.h"
#include "mail_news/mail_text.h"
#include "web/turns.h"

namespace {

constexpr int items_done_again = 100;
constexpr int no_item = -1;

// A neighbour that is gone needs no link.
bool set_link(int gid, int n, int idx_item::*link, int to) {
    std::optional<idx_item> item = n > 0 ? idx_read_item(gid, n) : std::nullopt;
    if (!item) return true;
    *item.*link = to;
    return idx_write_item(gid, *item);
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

// Takes the item out of the chain of its old thread, and puts it into that of `member`; of none when that is no_item.
bool move_to_thread(int gid, idx_item& item, int member) {
    if (!set_link(gid, item.prev, &idx_item::next, item.next) || !set_link(gid, item.next, &idx_item::prev, item.prev))
        return false;
    find_place(gid, item, member);
    return set_link(gid, item.prev, &idx_item::next, item.number) &&
           set_link(gid, item.next, &idx_item::prev, item.number);
}

// False when the disk refuses.
bool thread_item(int gid, int n) {
    std::optional<idx_item> item = idx_read_item(gid, n);
    const std::optional<std::string> text = item ? item_get_item(gid, *item) : std::nullopt;
    const std::string references = text ? mail_header(mail_parse(*text), "References") : "";
    if (references.empty()) return true;

    int root = no_item, parent = no_item, thread = n;
    for (const std::string& id : token_split(references, " \t,")) {
        const std::optional<idx_item> named = idx_read_item(gid, item_find_mid(gid, id));
        if (!named || named->number == n || item_thread_id(*named) == n) continue;
        parent = named->number;
        if (root != no_item) continue;
        root = parent;
        thread = item_thread_id(*named);  // a newsreader may have left out the oldest references
    }
    if (thread == item_thread_id(*item) && std::max(parent, 0) == std::max(item->reply_to, 0)) return true;

    if (thread != item_thread_id(*item) && !move_to_thread(gid, *item, root)) return false;
    item->reply_to = parent;
    item->original = thread == n ? no_item : thread;
    item->thread_id = thread;
    return idx_write_item(gid, *item);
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
