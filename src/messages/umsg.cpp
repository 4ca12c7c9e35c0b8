// Storing and fetching one message.
#include "messages/umsg.h"

#include <algorithm>

#include "base/disk_use.h"
#include "base/lib_time.h"
#include "messages/umsg_count.h"
#include "messages/umsg_summary_file.h"

namespace {

// The index line of a bucket has a single digit for the type, so a greater number would not fit
// there.
constexpr int highest_type = 9;

// A bucket that is missing or cannot be opened gives an empty slot, which looks like an id that
// was never used.
umsg_slot slot_of(int uid, int mid) {
    const bucket_ptr bucket = umsg_bucket_open(uid, mid);
    return bucket ? bucket->slot(mid) : umsg_slot();
}

// An index line holds one time: the send time of a sent message, the arrival time of any other. A
// 0 there becomes the present time in the caller's message too.
void make_storable(umsg& message) {
    message.type = static_cast<umsg_type>(std::clamp(static_cast<int>(message.type), 0, highest_type));
    message.folder_num = std::clamp(message.folder_num, 0, umsg_max_folder);
    time_t& index_time = message.type == umsg_type::sent ? message.send_time : message.arrival_time;
    if (index_time == 0) index_time = time_now();
}

}  // namespace

std::optional<umsg> umsg_read(int uid, int mid) {
    const bucket_ptr bucket = umsg_bucket_open(uid, mid);
    return bucket ? bucket->read(mid) : std::nullopt;
}

int umsg_nextid(int uid) {
    const umsg_summary& summary = umsg_get_summary(uid);
    if (summary.unreadable) return -1;
    if (summary.last_mid < umsg_highest_mid) {
        const umsg_slot next = slot_of(uid, summary.last_mid + 1);
        // A deleted message keeps its offset in the index, so its id does not pass for a new one
        // here.
        if (!next.live && next.offset == 0) return summary.last_mid + 1;
        umsg_summary_catch_up(uid, umsg_change_summary(uid));  // it is older than the buckets, as from a backup
    }
    int& last_mid = umsg_change_summary(uid).last_mid;
    // Once the ids are used up the search begins again near the bottom. It passes over live
    // messages only, so ids of deleted ones are then used again.
    if (last_mid >= umsg_highest_mid) last_mid = 1;
    while (slot_of(uid, last_mid + 1).live) last_mid++;
    return last_mid + 1;
}

int64_t umsg_new_files_use(int uid, int mid) {
    constexpr int64_t directory_and_summary = 2 * disk_block_bytes;
    return umsg_bucket_open(uid, mid) ? 0 : disk_use_of(umsg_bucket::records_at) + directory_and_summary;
}

bool umsg_write_to_file(umsg& message, int uid) {
    umsg_summary& summary = umsg_change_summary(uid);
    if (summary.unreadable || message.mid <= 0 || message.attachments.size() > umsg_max_attachments) return false;
    bucket_ptr bucket = umsg_bucket_open(uid, message.mid);
    // 0 stands for a bucket that is made here: a failed append removes its file again, and a
    // successful one charges the index to the quota as well.
    const int64_t size_before = bucket ? bucket->size() : 0;
    if (!bucket) bucket = umsg_bucket_create(uid, message.mid);
    if (!bucket || bucket->is_live(message.mid)) return false;

    make_storable(message);
    if (!bucket->append(message)) {
        if (size_before == 0) umsg_bucket_remove(uid, message.mid);
        return false;
    }
    // The summary is changed after the bucket has taken the message, so a refused write leaves its
    // counts as they were.
    summary.last_mid = std::max(summary.last_mid, message.mid);
    summary.quota_used += bucket->size() - size_before;
    umsg_count_in(summary, message.mid, bucket->slot(message.mid));
    umsg_bucket_changed(summary, message.mid);
    return true;
}

bool umsg_testing() {
    return false;
}
