/*
 * Takes items out of a group and settles what hangs on them. Single, thread and author deletions
 * all end in idx_del_item2, which marks the record dead, lowers the count, relinks the neighbours
 * and then does the follow-up work in item_deleted. Expiry removes a whole bucket's texts and
 * index instead and shares only that follow-up work. Author purges and expiry stop when their turn
 * is over and go on later from purge.next or the group's first item number.
 */
#include "discussions/item_delete.h"

#include <algorithm>

#include "base/dlib.h"
#include "base/lib_path.h"
#include "discussions/expire.h"
#include "discussions/group.h"
#include "discussions/ifile.h"
#include "discussions/item_fts.h"
#include "discussions/item_index.h"
#include "discussions/item_moderation.h"
#include "discussions/item_rating.h"
#include "discussions/item_text.h"
#include "users/current_user.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/turns.h"

namespace {

// What every item that goes leaves to be done, however it goes.
void item_deleted(int gid, const idx_item& item, const std::string& who) {
    item_uncount_for_author(item);
    gmsg(log_id::actions, "Article %d:%d. Deleted by %s\n", gid, item.number, who.c_str());
    if (item.offset >= 0) expire_log(gid, item.number);  // a plain chat line was never indexed
    item_fix_first_accepted(gid, item.number);
}

// Where that neighbour's link leads to the item, it leads past it from now on.
void bridge(int gid, const idx_item& item, int neighbour, int idx_item::*link) {
    // The member pointer lets one function serve both directions. When 15 goes from the thread 10,
    // 15, 22, the first call turns 10's next from 15 to 22, and the second turns 22's prev from 15
    // to 10.
    std::optional<idx_item> other = neighbour > 0 ? idx_read_item(gid, neighbour) : std::nullopt;
    if (!other || (*other).*link != item.number) return;
    (*other).*link = item.*link;
    (void)idx_write_item(gid, *other);  // in the log; a link to a deleted item only ends a walk early
}

struct deletion {
    std::string who;
    bool with_files = true;
    bool clear_links = false;  // of the dead record
};

// The record comes first: when that fails, nothing has happened.
bool idx_del_item2(int gid, const idx_item& item, const deletion& how) {
    idx_item dead = item;
    dead.length = 0;
    // Otherwise the dead record keeps its links, and a walk that reads dead records too can get
    // past it.
    if (how.clear_links) dead.next = dead.prev = 0;
    if (!idx_write_item(gid, dead)) return false;
    group_lower_tot(gid, 1);
    bridge(gid, item, item.prev, &idx_item::next);
    bridge(gid, item, item.next, &idx_item::prev);
    item_deleted(gid, item, how.who);
    if (how.with_files && !item.fids.empty()) ifile_delete_all(gid, item.fids);
    return true;
}

bool idx_del_item(int gid, int n, const deletion& how) {
    const std::optional<idx_item> item = idx_read_item(gid, n);
    return item && idx_del_item2(gid, *item, how);
}

bool is_by(const item_purge& purge, const idx_item& item) {
    // Ids decide when both are above 0. Otherwise the name must match, and items with user ids are
    // passed over, so a user who merely has the same name as the sender loses nothing.
    if (purge.hid > 0 && purge.uid > 0) return item_is_from(item, purge.hid, purge.uid);
    const bool by_user = item.from_hid > 0 && item.from_uid > 0;
    return !by_user && !item.from.empty() && item.from == purge.name;
}

// A bucket that is gone already was deleted by a run that was killed before it could note that.
bool has_expired(int gid, int bucket, time_t cut_off) {
    // An index file that exists but whose header cannot be read counts as not expired, which stops
    // item_expire at that bucket.
    if (const std::optional<idx_header> head = idx_get_header(gid, bucket)) return head->bucket_date < cut_off;
    return !lib_exists(file_item_idx(gid, bucket));
}

}  // namespace

bool item_del(int gid, int n) {
    return idx_del_item(gid, n, {.who = cmd_cur_user(), .with_files = false});
}

bool item_del_with_files(int gid, int n) {
    return idx_del_item(gid, n, {.who = cmd_cur_user()});
}

int item_del_attachments(int gid, int n) {
    const std::optional<idx_item> item = idx_read_item(gid, n);
    if (!item || item->fids.empty()) return 0;
    ifile_delete_all(gid, item->fids);
    return int(item->fids.size());
}

std::vector<int> item_del_thread_for(int gid, int n, int max) {
    std::vector<int> deleted;
    const std::optional<idx_item> named = idx_read_item(gid, n);
    if (!named) return deleted;
    const std::string who = cmd_cur_user();
    for (const auto link : {&idx_item::prev, &idx_item::next}) {
        // Follows the copy read before the deletion, as the dead record has lost its links. Coming
        // back to n ends the walk, and so does an item that cannot be read or written.
        for (int other = (*named).*link; other != n && std::ssize(deleted) < max;) {
            const std::optional<idx_item> item = idx_read_item(gid, other);
            if (!item || !idx_del_item2(gid, *item, {.who = who, .clear_links = true})) break;
            deleted.push_back(other);
            other = (*item).*link;
        }
    }
    // Reads n anew, because bridging has changed its links since `named` was read. With max 3 and
    // three others deleted, n stays.
    if (std::ssize(deleted) < max && idx_del_item(gid, n, {.who = who})) deleted.insert(deleted.begin(), n);
    return deleted;
}

std::optional<item_purge> item_del_user_for(int gid, int n, int max) {
    const std::optional<idx_item> item = idx_read_item2(gid, n);
    if (!item || (item->from.empty() && (item->from_hid <= 0 || item->from_uid <= 0))) {
        item_set_err(item ? lang_get("Invalid sender") : lang_get("No such article"));
        return {};
    }
    return item_purge{gid, item->from_hid, item->from_uid, item->from, max, 1, cmd_cur_user(), {}};
}

bool item_del_all_from(item_purge& purge, const turn& time) {
    do {
        const gdat* group = group_local(purge.gid);
        if (!group) return false;
        purge.next = std::max(purge.next, group->min);
        if (purge.next > group->max || std::ssize(purge.deleted) >= purge.max) return false;
        // The number moves on whatever comes of it, so an item that cannot be deleted is not tried
        // again.
        const std::optional<idx_item> item = idx_read_item2(purge.gid, purge.next++);
        if (item && item_is_live(*item) && is_by(purge, *item) &&
            idx_del_item2(purge.gid, *item, {.who = purge.deleted_by}))
            purge.deleted.push_back(item->number);
    } while (!time.is_over());
    return true;
}

std::string item_numbers_text(const std::vector<int>& numbers) {
    std::string text;
    for (const int number : numbers) text.append(text.empty() ? "" : " ").append(std::to_string(number));
    return text;
}

bool item_expire(int gid, int percent, const turn& time) {
    const gdat* group = group_local(gid);
    if (!group) return false;
    const time_t cut_off = expire_get_expire_time(group->days, percent);
    do {
        const int bucket = item_bucket_of(group->min);
        if (group->min <= 0 || group->min > group->max || !has_expired(gid, bucket, cut_off)) return false;
        imsg("bucket (%d,%d) too old - deleting\n", gid, bucket);
        // The bucket goes before the first item number is raised. If a run is killed in between,
        // the next one finds no index file, which has_expired takes as expired, and raises the
        // number then.
        item_delete_bucket(gid, bucket);
        if (!group_setmin(gid, rel_to_val(bucket + 1))) return false;
    } while (!time.is_over());
    return true;
}

void item_delete_bucket(int gid, int bucket) {
    // The records must be read before their file goes. If they cannot be, the files are deleted
    // all the same, but nothing is counted down.
    std::vector<idx_item> items = idx_read_bucket(gid, bucket).value_or(std::vector<idx_item>());
    const gdat* group = group_local(gid);
    if (group) std::erase_if(items, [&](const idx_item& item) { return item.number > group->max; });
    imsg("item_delete_bucket(%d,%d) with %d items\n", gid, bucket, int(items.size()));

    // Texts go first: while the index is still there, a run that was cut short here finds the
    // bucket's header again and repeats the work.
    item_delete_texts(gid, bucket);
    idx_delete(gid, bucket);
    if (group) group_lower_tot(gid, int(items.size()));
    for (const idx_item& item : items) item_deleted(gid, item, "expire old items");
}

bool item_expire_testing() {
    return false;
}

bool item_change_hid(int gid, int from, int to, int old_hid, int new_hid) {
    bool all_changed = true;
    for (int bucket = item_bucket_of(std::max(from, 1)); bucket <= item_bucket_of(to); bucket++) {
        std::optional<std::vector<idx_item>> items = idx_read_bucket(gid, bucket);
        all_changed &= items.has_value();
        if (!items) continue;
        for (idx_item& item : *items) {
            if (item.from_hid != old_hid && item.to_hid != old_hid) continue;
            if (item.from_hid == old_hid) item.from_hid = new_hid;
            if (item.to_hid == old_hid) item.to_hid = new_hid;
            // A failure is remembered but does not stop the rest. A repeated run then changes only
            // the records that still have old_hid.
            all_changed &= idx_write_item(gid, item);
        }
    }
    return all_changed;
}
