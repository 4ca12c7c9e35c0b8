// umsg_count.h: how the index lines of a store add up to its summary, one by one as they change or all anew.
// For the store's own files only.
#pragma once

#include <bitset>

#include "messages/umsg_bucket.h"
#include "messages/umsg_summary.h"

// A kind of message of which the summary knows the first.
struct umsg_kind {
    int umsg_counters::*first_id;
    time_t umsg_counters::*first_time;  // null where none is kept
    bool (*holds)(const umsg_state&);
};

inline constexpr umsg_kind umsg_kind_read = {
    &umsg_counters::first_read_id, &umsg_counters::first_read_time,
    [](const umsg_state& m) { return !m.trash && m.read && m.type == umsg_type::received; }};
inline constexpr umsg_kind umsg_kind_sent = {&umsg_counters::first_sent_id, &umsg_counters::first_sent_time,
                                             [](const umsg_state& m) { return !m.trash && m.type == umsg_type::sent; }};
inline constexpr umsg_kind umsg_kind_trash = {&umsg_counters::first_trash_id, &umsg_counters::first_trash_time,
                                              [](const umsg_state& m) { return m.trash; }};

// The kinds whose first message has left them, so that the summary's first id is only where to begin looking.
using stale_firsts = std::bitset<5>;

void umsg_count_in(umsg_counters& summary, int mid, const umsg_slot& slot);
stale_firsts umsg_count_out(umsg_counters& summary, int mid, const umsg_slot& slot);
void umsg_rescan(int uid, umsg_counters& summary, stale_firsts stale);

constexpr size_t max_bucket_times = 20'000;
void umsg_bucket_changed(umsg_summary& summary, int mid);

// All that the index lines tell: the numbers of messages, the first ids, the bytes used. last_mid is only raised.
// It also mends what a crash has left of the buckets.
umsg_counters umsg_recount(int uid, const umsg_counters& before);
