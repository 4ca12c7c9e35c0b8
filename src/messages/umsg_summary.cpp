#include "messages/umsg_summary.h"

#include <algorithm>
#include <deque>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/virus_scan.h"
#include "messages/umsg_count.h"
#include "messages/umsg_files.h"
#include "messages/umsg_summary_file.h"
#include "users/user_rights.h"
#include "web/reply.h"
#include "web/turns.h"

namespace {

constexpr int keep_unused_s = 300;
constexpr int saving_turns = 10;  // of each second; what is left waits for the next

struct cached_summary {
    umsg_summary summary;
    time_t last_used = 0;
};

std::unordered_map<int, cached_summary> summaries;

// The stores whose msg.sum may be behind their buckets. One that is among them without being in memory was left so by
// an earlier run. The file names them all, and perhaps some that have been saved since.
struct {
    std::unordered_set<int> uids;
    std::deque<int> queue;  // the same in the order of saving; likewise perhaps more
    disk_file file;
    bool loaded = false;
    bool saving = false;  // turns are being taken
} unsaved;

std::string unsaved_path() {
    return file_work("msg_unsaved.dat");
}

bool add_unsaved(int uid) {
    if (!unsaved.uids.insert(uid).second) return false;
    unsaved.queue.push_back(uid);
    return true;
}

void load_unsaved() {
    if (std::exchange(unsaved.loaded, true)) return;
    unsaved.file = disk_file(unsaved_path(), open_for::creating);
    line_reader lines(unsaved_path());
    while (const auto line = lines.next()) {
        if (const int uid = str_to_int(*line); uid != 0 && lines.line_complete()) add_unsaved(uid);
        // A line that a crash cut short would swallow the next. With no file to note in, note_unsaved has another way.
        if (!lines.line_complete() && !unsaved.file.truncate(lines.line_start())) unsaved.file = {};
    }
}

// A failure does not stop the change: a full disk is when messages must be deleted.
void note_unsaved(int uid) {
    if (add_unsaved(uid) && !unsaved.file.append(std::to_string(uid) + "\n")) umsg_cut_summary(uid);
}

void shorten_unsaved_file() {
    if (unsaved.uids.empty()) {
        (void)unsaved.file.truncate(0);
        return;
    }
    std::string lines;
    for (const int uid : unsaved.uids) lines += std::to_string(uid) + "\n";
    if (file_replace(unsaved_path(), lines)) unsaved.file = disk_file(unsaved_path(), open_for::creating);
}

// Saves the next `left` of the queue, and counts them down. One that cannot be saved now waits behind the others.
void save_unsaved(const turn& time, size_t& left) {
    while (left > 0 && !unsaved.queue.empty()) {
        const int uid = unsaved.queue.front();
        unsaved.queue.pop_front();
        if (!umsg_save_summary(uid)) unsaved.queue.push_back(uid);
        left--;
        if (time.is_over()) return;
    }
    left = 0;
}

void save_unsaved_in_turns() {
    load_unsaved();
    if (unsaved.queue.empty() || std::exchange(unsaved.saving, true)) return;
    turns_begin([left = unsaved.queue.size(), turns_left = saving_turns](const turn& time) mutable {
        save_unsaved(time, left);
        unsaved.saving = left > 0 && --turns_left > 0;
        if (!unsaved.saving) shorten_unsaved_file();
        return unsaved.saving;
    });
}

// The summary is in the table already, where the conversion's writes find it.
void load(int uid, umsg_summary& summary) {
    load_unsaved();
    const summary_file found = umsg_read_summary(uid, summary);
    summary.unreadable = found == summary_file::unreadable;
    if (summary.unreadable || (found == summary_file::whole && !unsaved.uids.contains(uid))) return;

    if (found != summary_file::missing || !umsg_buckets_on_disk(uid).empty()) {
        imsg("Counting the messages of user %d anew\n", uid);
        if (found == summary_file::missing && uid != broadcast_store_uid)
            summary.last_bid = umsg_get_summary(broadcast_store_uid).last_mid;
        umsg_summary_catch_up(uid, summary);
        note_unsaved(uid);
    } else {
        unsaved.uids.erase(uid);  // he has nothing, and may have been deleted
    }
    if (found == summary_file::missing && umsg_has_old_format(uid)) summary.unreadable = !umsg_convert_format(uid);
}

umsg_summary& summary_of(int uid) {
    const auto [place, is_new] = summaries.try_emplace(uid);
    cached_summary& cached = place->second;
    cached.last_used = time_now_last();
    if (is_new) load(uid, cached.summary);
    return cached.summary;
}

[[gnu::format(printf, 1, 2)]] void print_to_reply(const char* format, ...) {
    va_list args;
    va_start(args, format);
    hprint(str_vformat(format, args));
    va_end(args);
}

}  // namespace

const umsg_summary& umsg_get_summary(int uid) {
    return summary_of(uid);
}

umsg_summary& umsg_change_summary(int uid) {
    umsg_summary& summary = summary_of(uid);
    if (!summary.unreadable) note_unsaved(uid);
    return summary;
}

bool umsg_save_summary(int uid) {
    load_unsaved();
    if (!unsaved.uids.contains(uid)) return true;
    const umsg_summary& summary = summary_of(uid);
    if (summary.unreadable || (unsaved.uids.contains(uid) && !umsg_write_summary(uid, summary))) return false;
    unsaved.uids.erase(uid);
    return true;
}

void umsg_summary_logged_in(int uid) {
    const umsg_counters& before = umsg_get_summary(uid);
    umsg_counters after = before;
    after.num_unread_online = 0;
    after.num_unread_online_from = std::min(before.last_mid, INT32_MAX - 1) + 1;
    after.num_unread_seen_yet = 0;
    if (after != before) static_cast<umsg_counters&>(umsg_change_summary(uid)) = after;
}

int64_t user_get_quota_used(int uid) {
    return umsg_get_summary(uid).quota_used;
}

double user_quota_percent_used(int uid) {
    const int64_t quota = user_get_quota(uid);
    return quota > 0 ? 100.0 * user_get_quota_used(uid) / quota : -1;
}

void user_file_quota_add(int uid, int64_t bytes) {
    int64_t& used = umsg_change_summary(uid).quota_used;
    used = std::max<int64_t>(used + bytes, 0);  // it may come from a release that counted less for a file
}

time_t umsg_last_valid_at_time(int uid) {
    return umsg_get_summary(uid).last_change;
}

bool umsg_repair(int uid) {
    umsg_counters& summary = umsg_change_summary(uid);
    if (umsg_get_summary(uid).unreadable) return false;
    const umsg_counters before = summary;
    summary = umsg_recount(uid, before);
    summary.num_unread_online = before.num_unread_online;
    // New messages begin a bucket of their own, away from whatever called for the repair.
    if (summary.last_mid % bucket_slots != 0 && summary.last_mid < INT32_MAX - bucket_slots)
        summary.last_mid = bucket_first_mid(summary.last_mid) + bucket_slots;
    if (summary != before) {
        hprint("*** Summary has changed. Old Summary:\n");
        umsg_show_summary(before, print_to_reply);
        hprint("*** New Summary:\n");
        umsg_show_summary(summary, print_to_reply);
    }
    return umsg_save_summary(uid);
}

void umsg_idle() {
    save_unsaved_in_turns();
    umsg_buckets_close();
    const time_t unused_since = time_now() - keep_unused_s;
    std::erase_if(summaries, [&](const auto& entry) {
        const auto& [uid, cached] = entry;
        const bool drop = cached.summary.unreadable || (cached.last_used < unused_since && !unsaved.uids.contains(uid));
        if (drop) umsg_buckets_forget(uid);
        return drop;
    });
}

void umsg_forget(int uid) {
    virus_scan_forget(uid);
    umsg_buckets_forget(uid);
    summaries.erase(uid);
    unsaved.uids.erase(uid);
}

void umsg_free_all() {
    if (size_t left = unsaved.queue.size(); left > 0) {
        save_unsaved(turn(), left);
        shorten_unsaved_file();
    }
    umsg_buckets_close();
    for (const auto& entry : summaries) umsg_buckets_forget(entry.first);
    summaries.clear();
    unsaved = {};
}
