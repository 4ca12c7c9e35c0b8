// What a killed server may have left half done: the head of a bucket, the count and the waiting mark of a group, the
// links of a thread, and the files of an item. The records themselves are the truth.
#include <algorithm>

#include "discussions/group_index.h"
#include "discussions/ifile.h"
#include "discussions/item_delete.h"
#include "discussions/item_index.h"
#include "discussions/item_moderation.h"
#include "web/turns.h"

namespace {

struct recount {
    std::vector<int> gids;  // still to do; the last one is being done
    int bucket = 0;         // the next of that group; 0 before its first
};

// A link to an item whose deletion was not completed leads past it.
void mend_links(int gid, const idx_item& item) {
    idx_item mended = item;
    for (const auto link : {&idx_item::prev, &idx_item::next})
        if (const std::optional<idx_item> other = idx_read_item2(gid, item.*link); other && !item_is_live(*other))
            mended.*link = (*other).*link;
    if (mended != item) (void)idx_write_item(gid, mended);
}

// A record above the last item is that of a post which was not completed.
void mend_bucket(const gdat& group, int bucket) {
    std::optional<std::vector<idx_item>> items = idx_read_bucket(group.gid, bucket);
    if (!items) return;
    int num_items = 0;
    time_t newest = 0;
    for (idx_item& item : *items) {
        if (item.number > group.max) {
            item.length = 0;
            if (idx_write_item(group.gid, item)) continue;
        }
        mend_links(group.gid, item);
        num_items++;
        newest = std::max(newest, item.date);
    }
    std::optional<idx_header> head = idx_get_header(group.gid, bucket);
    if (!head) return;
    head->num_items = num_items;
    if (head->bucket_date == 0) head->bucket_date = newest;
    (void)idx_set_header(group.gid, bucket, *head);
}

void mend_last_link(int gid) {
    const std::optional<idx_item> last = item_get_last(gid);
    std::optional<idx_item> before = last ? idx_read_item_no_cache(gid, last->prev) : std::nullopt;
    if (!before || before->next > 0) return;
    before->next = last->number;
    (void)idx_write_item(gid, *before);
}

// From the heads, which posts and deletions have kept right since each was mended.
void mend_counts(gdat group) {
    int total = 0;
    for (int bucket = item_bucket_of(group.min); group.min <= group.max && bucket <= item_bucket_of(group.max);
         bucket++)
        total += idx_get_header(group.gid, bucket).value_or(idx_header()).num_items;
    if (total != group.tot) {
        wmsg("Correcting the number of items in group %d from %d to %d\n", group.gid, group.tot, total);
        group.tot = total;
        (void)group_setrec(group);
    }
    const std::optional<idx_item> marked = idx_read_item_no_cache(group.gid, group.first_not_accepted);
    if (!marked || item_is_accepted(*marked)) item_fix_first_accepted(group.gid, group.first_not_accepted);
}

// One bucket, or the end of one group.
void recount_step(recount& job) {
    const gdat* group = group_local(job.gids.back());
    if (group) {
        job.bucket = std::max(job.bucket, item_bucket_of(group->min));
        if (job.bucket <= item_bucket_of(group->max + 1)) return mend_bucket(*group, job.bucket++);
        mend_counts(*group);
        if (group->fmax > 0) ifile_drop_deleted(group->gid);
    }
    job.gids.pop_back();
    job.bucket = 0;
}

}  // namespace

void item_recount_begin() {
    recount job{group_local_gids()};
    // At once: the next post would hide which item was the last.
    for (const int gid : job.gids) {
        mend_last_link(gid);
        ifile_drop_unposted(gid);
    }
    turns_begin([job](const turn& time) mutable {
        while (!job.gids.empty()) {
            recount_step(job);
            if (time.is_over()) break;
        }
        return !job.gids.empty();
    });
}
