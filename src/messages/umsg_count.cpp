#include "messages/umsg_count.h"

#include <algorithm>

#include "base/disk_use.h"
#include "base/lib_time.h"

namespace {

bool is_unread(const umsg_state& m) {
    return !m.trash && !m.read;
}
bool is_draft(const umsg_state& m) {
    return !m.trash && m.type == umsg_type::draft;
}
bool is_reminder(const umsg_state& m) {
    return !m.trash && m.type == umsg_type::reminder;
}

struct counter {
    int umsg_counters::*count;
    bool (*holds)(const umsg_state&);
};

constexpr counter counters[] = {
    {&umsg_counters::num_tot, umsg_any_state},
    {&umsg_counters::num_unread, is_unread},
    {&umsg_counters::num_trash, umsg_kind_trash.holds},
    {&umsg_counters::num_marked, [](const umsg_state& m) { return !m.trash && m.marked; }},
    {&umsg_counters::num_reminders, is_reminder},
    {&umsg_counters::num_drafts, is_draft},
};

constexpr umsg_kind kinds[stale_firsts().size()] = {
    {&umsg_counters::first_unread_id, nullptr, is_unread},
    {&umsg_counters::first_other_id, nullptr, [](const umsg_state& m) { return is_draft(m) || is_reminder(m); }},
    umsg_kind_read,
    umsg_kind_sent,
    umsg_kind_trash,
};

void add(umsg_counters& summary, int mid, const umsg_state& state, int step) {
    for (const counter& each : counters)
        if (each.holds(state)) summary.*each.count += step;
    if (is_unread(state) && mid >= summary.num_unread_online_from) summary.num_unread_online += step;
}

void set_first(umsg_counters& summary, const umsg_kind& kind, int mid, time_t time) {
    summary.*kind.first_id = mid;
    if (kind.first_time) summary.*kind.first_time = time;
}

void find_first(int uid, umsg_counters& summary, const umsg_kind& kind) {
    const int from = summary.*kind.first_id;
    set_first(summary, kind, 0, 0);
    umsg_walk_up(uid, from, summary.last_mid, kind.holds, [&](umsg_bucket& bucket, int mid) {
        set_first(summary, kind, mid, bucket.slot(mid).time);
        return false;
    });
}

void count_bucket(int uid, umsg_counters& summary, const umsg_bucket& bucket) {
    for (int mid = bucket.first_mid(); mid <= bucket.last_mid(); mid++) {
        const umsg_slot slot = bucket.slot(mid);
        if (slot.live || slot.offset > 0) summary.last_mid = std::max(summary.last_mid, mid);
        if (!slot.live) continue;
        umsg_count_in(summary, mid, slot);
        for (int n = 0; n < slot.num_attachments; n++)
            summary.quota_used += disk_use(file_user_attachment_name(uid, mid, n));
    }
    summary.quota_used += bucket.size();
}

}  // namespace

void umsg_count_in(umsg_counters& summary, int mid, const umsg_slot& slot) {
    add(summary, mid, slot, 1);
    for (const umsg_kind& each : kinds)
        if (each.holds(slot) && (summary.*each.first_id == 0 || summary.*each.first_id > mid))
            set_first(summary, each, mid, slot.time);
}

stale_firsts umsg_count_out(umsg_counters& summary, int mid, const umsg_slot& slot) {
    add(summary, mid, slot, -1);
    stale_firsts stale;
    for (size_t i = 0; i < stale.size(); i++) stale[i] = summary.*kinds[i].first_id == mid;
    return stale;
}

void umsg_rescan(int uid, umsg_counters& summary, stale_firsts stale) {
    for (size_t i = 0; i < stale.size(); i++)
        if (stale[i]) find_first(uid, summary, kinds[i]);
}

void umsg_bucket_changed(umsg_summary& summary, int mid) {
    const size_t bucket = std::min<size_t>(mid / bucket_slots, max_bucket_times - 1);
    summary.last_change = time_now();
    if (bucket >= summary.bucket_times.size()) summary.bucket_times.resize(bucket + 1, summary.last_change);
    summary.bucket_times[bucket] = summary.last_change;
}

umsg_counters umsg_recount(int uid, const umsg_counters& before) {
    umsg_counters summary = before;
    for (const counter& each : counters) summary.*each.count = 0;
    for (const umsg_kind& each : kinds) set_first(summary, each, 0, 0);
    summary.num_unread_online = 0;
    summary.quota_used = 0;

    umsg_buckets_forget(uid);
    for (const int first_mid : umsg_buckets_on_disk(uid)) {
        if (const bucket_ptr bucket = umsg_bucket_open(uid, first_mid)) {
            bucket->mend();
            count_bucket(uid, summary, *bucket);
        } else if (umsg_bucket_exists(uid, first_mid)) {
            summary.last_mid =
                std::max(summary.last_mid, first_mid + bucket_slots - 1);  // any of its ids may be in use
        }
    }
    return summary;
}

int umsg_summary_first_mid(const umsg_counters& summary) {
    int first = std::min(summary.last_mid, INT32_MAX - 1) + 1;
    for (const umsg_kind& each : kinds)
        if (summary.*each.first_id > 0) first = std::min(first, summary.*each.first_id);
    return first;
}
