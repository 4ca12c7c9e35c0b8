#include "messages/umsg_change.h"

#include <algorithm>

#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "messages/reminder.h"
#include "messages/umsg_count.h"
#include "messages/umsg_deliver.h"
#include "messages/umsg_files.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/user_prefs.h"

namespace {

constexpr time_t day_s = 86'400;

// When it was last changed, but a reminder keeps its due time and a sent copy, until the trash, its send time.
time_t new_index_time(const umsg_slot& before, const umsg_change& change) {
    const bool stays_outside_trash = !before.trash && !change.trash;
    const bool keeps_time =
        before.type == umsg_type::reminder || (before.type == umsg_type::sent && stays_outside_trash);
    if (change.read == false && before.read && stays_outside_trash) return keeps_time ? before.time : 0;
    if (change.time > 0) return change.time;
    return keeps_time ? before.time : time_now();
}

umsg_slot changed_slot(const umsg_slot& before, const umsg_change& change) {
    umsg_slot after = before;
    if (change.remove) {
        after.live = false;
        return after;
    }
    after.read = change.read.value_or(before.read);
    after.marked = change.marked.value_or(before.marked);
    after.replied = change.replied.value_or(before.replied);
    after.trash = change.trash.value_or(before.trash);
    after.folder_num = std::clamp(change.folder.value_or(before.folder_num), 0, umsg_max_folder);
    if (after != before || change.time != 0) after.time = new_index_time(before, change);
    return after;
}

bool is_pending_reminder(const umsg_slot& slot) {
    return slot.live && !slot.trash && slot.type == umsg_type::reminder;
}

// One change, made to one message of a store after another.
class store_edit {
public:
    // Made before any bucket is open: the first look at a summary after a crash opens them all anew.
    store_edit(int uid, const umsg_change& change, bool automatic = false)
        : uid_(uid), change_(change), automatic_(automatic), user_(umsg_log_user_short(uid)) {
        (void)umsg_get_summary(uid);
    }

    void apply(umsg_bucket& bucket, int mid);
    umsg_outcome finish();  // until then the summary's first ids may name messages that have left their kind

private:
    void log(int mid, const umsg_slot& before, const umsg_slot& after) const;

    int uid_;
    umsg_change change_;
    bool automatic_;
    std::string user_;
    stale_firsts stale_;
    umsg_outcome outcome_;
};

void store_edit::apply(umsg_bucket& bucket, int mid) {
    const umsg_slot before = bucket.slot(mid);
    if (!before.live) return;
    const umsg_slot after = changed_slot(before, change_);
    outcome_.count++;
    outcome_.time = after.time;
    if (after == before) return;

    umsg_summary& summary = umsg_change_summary(uid_);
    if (summary.unreadable || !bucket.set_slot(mid, after)) {
        outcome_.ok = false;
        return;
    }
    log(mid, before, after);
    stale_ |= umsg_count_out(summary, mid, before);
    umsg_bucket_changed(summary, mid);
    if (after.live) {
        umsg_count_in(summary, mid, after);
    } else {  // a kill from here on leaves files that nobody finds, but never a message without its files
        for (int n = 0; n < before.num_attachments; n++) umsg_remove_file(uid_, mid, n);
        if (bucket.live_count() == 0 && umsg_bucket_remove(uid_, mid)) user_file_quota_add(uid_, -bucket.size());
    }
    if (is_pending_reminder(before) && !is_pending_reminder(after)) reminder_del(uid_, mid, before.time);
    if (!is_pending_reminder(before) && is_pending_reminder(after)) reminder_add(uid_, mid, after.time);
}

umsg_outcome store_edit::finish() {
    if (stale_.any()) umsg_rescan(uid_, umsg_change_summary(uid_), stale_);
    return outcome_;
}

void store_edit::log(int mid, const umsg_slot& before, const umsg_slot& after) const {
    const char* user = user_.c_str();
    if (!after.live)
        gmsg(umsg_logs, "Instant Message. User %s - %s message #%d\n", user,
             before.trash ? "empty from trash" : "delete", mid);
    if (after.read != before.read)
        gmsg(umsg_logs, "Instant Message. User %s - set message #%d as %s\n", user, mid,
             after.read ? "read" : "unread");
    if (after.trash != before.trash)
        gmsg(umsg_logs, "Instant Message. User %s - %s%s message #%d\n", user, automatic_ ? "auto-" : "",
             after.trash ? "trash" : "restore from trash", mid);
    if (after.folder_num != before.folder_num)
        gmsg(umsg_logs, "Instant Message. User %s - moved message #%d to folder %d\n", user, mid, after.folder_num);
}

// ---- Sweeps

void add_outcome(umsg_sweep& sweep, const umsg_outcome& some) {
    sweep.outcome = {sweep.outcome.ok && some.ok, sweep.outcome.count + some.count};
}

bool sweep_on(umsg_sweep& sweep, const state_test& wanted, const slot_visitor& visit, const turn& time) {
    sweep.next_mid = umsg_walk_up(sweep.uid, sweep.next_mid, sweep.last_mid, wanted, visit, time);
    return sweep.next_mid != 0;
}

bool change_all(umsg_sweep& sweep, const state_test& wanted, store_edit edit, const turn& time) {
    const auto apply = [&](umsg_bucket& bucket, int mid) {
        edit.apply(bucket, mid);
        return true;
    };
    const bool more = sweep_on(sweep, wanted, apply, time);
    add_outcome(sweep, edit.finish());
    return more && sweep.outcome;
}

struct age_rule {
    const char *preference, *days_preference, *notice;
    time_t umsg_age_limits::*limit;
    const umsg_kind& kind;
    umsg_change change;
};

const age_rule age_rules[] = {
    {"auto_del_read", "auto_del_read_time", "del_read", &umsg_age_limits::read, umsg_kind_read, {.trash = true}},
    {"auto_del_sent", "auto_del_sent_time", "del_sent", &umsg_age_limits::sent, umsg_kind_sent, {.trash = true}},
    {"auto_del_trash", "auto_del_trash_time", "del_trash", &umsg_age_limits::trash, umsg_kind_trash, {.remove = true}},
};

// From the first of the rule's kind on, up to one that is not older than the limit or is protected. What it changes
// leaves that kind, so the next turn begins where this one ends.
bool change_older(umsg_sweep& sweep, const age_rule& rule, time_t limit, const turn& time) {
    const umsg_summary& summary = umsg_get_summary(sweep.uid);
    if (const time_t oldest = summary.*rule.kind.first_time; oldest <= 0 || oldest >= limit) return false;
    store_edit edit(sweep.uid, rule.change, true);
    const auto apply = [&](umsg_bucket& bucket, int mid) {
        const umsg_slot slot = bucket.slot(mid);
        if (slot.time >= limit || (slot.marked && !slot.trash)) return false;
        edit.apply(bucket, mid);
        return true;
    };
    sweep.next_mid = summary.*rule.kind.first_id;
    const bool more = sweep_on(sweep, rule.kind.holds, apply, time);
    add_outcome(sweep, edit.finish());
    return more && sweep.outcome;
}

void tell_client(int uid, const umsg_age_limits& limits) {
    for (const age_rule& rule : age_rules)
        if (limits.*rule.limit > 0) user_xmsg_add(host_id(), uid, rule.notice, std::to_string(limits.*rule.limit));
}

std::vector<int> users_to_tidy;  // the next one last

umsg_outcome modify_and_tell(int uid, int mid, const umsg_change& change, const char* notice, bool notify) {
    const umsg_outcome outcome = umsg_modify_one(uid, mid, change);
    if (outcome && notify) user_xmsg_add(host_id(), uid, notice, std::to_string(mid));
    return outcome;
}

// The recipients too: a draft, a delayed message or a reply to all would go to whoever has the old id now.
void renumber(umsg& message, int old_hid, int new_hid) {
    if (message.from_hid == old_hid) message.from_hid = new_hid;
    std::vector<std::string> hids = str_fields(message.real_to_hid, ',');
    std::ranges::replace(hids, std::to_string(old_hid), std::to_string(new_hid));
    message.real_to_hid = str_join(hids, ",");
}

}  // namespace

umsg_outcome umsg_modify_list(int uid, std::span<const int> mids, const umsg_change& change) {
    store_edit edit(uid, change);
    bool all_opened = true;
    for (const int mid : mids) {
        if (const bucket_ptr bucket = umsg_bucket_open(uid, mid))
            edit.apply(*bucket, mid);
        else if (mid > 0 && umsg_bucket_exists(uid, mid))
            all_opened = false;
    }
    umsg_outcome outcome = edit.finish();
    outcome.ok &= all_opened;
    return outcome;
}

umsg_outcome umsg_modify_one(int uid, int mid, const umsg_change& change) {
    return umsg_modify_list(uid, {&mid, 1}, change);
}

umsg_outcome umsg_set_read(int uid, int mid, bool read) {
    return umsg_modify_one(uid, mid, {.read = read});
}

umsg_outcome umsg_set_read_between(int uid, int first_mid, int last_mid) {
    umsg_sweep sweep(uid);
    sweep.next_mid = std::max(sweep.next_mid, first_mid);
    sweep.last_mid = std::min(sweep.last_mid, last_mid);
    const auto is_unread = [](const umsg_state& message) { return !message.read; };
    change_all(sweep, is_unread, store_edit(uid, {.read = true}), turn());
    return sweep.outcome;
}

umsg_outcome umsg_set_read_time(int uid, int mid, time_t time) {
    return umsg_modify_one(uid, mid, {.time = time});
}

umsg_outcome umsg_update_marked(int uid, int mid, bool marked) {
    return umsg_modify_one(uid, mid, {.marked = marked});
}

umsg_outcome umsg_update_replied(int uid, int mid, bool replied) {
    return umsg_modify_one(uid, mid, {.replied = replied});
}

umsg_outcome umsg_restore(int uid, int mid) {
    return umsg_modify_one(uid, mid, {.trash = false});
}

umsg_outcome umsg_trash2(int uid, int mid, bool notify) {
    return modify_and_tell(uid, mid, {.trash = true}, "trash_msg", notify);
}

umsg_outcome umsg_delete2(int uid, int mid, bool notify) {
    return modify_and_tell(uid, mid, {.remove = true}, "del_msg", notify);
}

int64_t umsg_del_attachment(int uid, int mid, int n) {
    const bucket_ptr bucket = umsg_bucket_open(uid, mid);
    if (!bucket || !bucket->is_live(mid) || n < 0 || n >= bucket->slot(mid).num_attachments) return 0;
    return umsg_change_summary(uid).unreadable ? 0 : umsg_remove_file(uid, mid, n);
}

umsg_sweep::umsg_sweep(int owner)
    : uid(owner), next_mid(umsg_summary_first_mid(umsg_get_summary(owner))),
      last_mid(umsg_get_summary(owner).last_mid) {
    outcome.ok = !umsg_get_summary(owner).unreadable;
}

bool umsg_empty_trash(umsg_sweep& sweep, const turn& time) {
    return change_all(sweep, umsg_kind_trash.holds, store_edit(sweep.uid, {.remove = true}), time);
}

bool umsg_empty_folder(umsg_sweep& sweep, int folder, const turn& time) {
    const auto is_inside = [&](const umsg_state& message) { return message.folder_num == folder; };
    return change_all(sweep, is_inside, store_edit(sweep.uid, {.folder = 0}), time);
}

// The copies of broadcasts have no files of their own, and so lose none.
bool umsg_del_all_attachments(umsg_sweep& sweep, const turn& time) {
    const auto remove_all = [&](umsg_bucket& bucket, int mid) {
        for (int n = 0; n < bucket.slot(mid).num_attachments; n++) {
            const int64_t freed = umsg_del_attachment(sweep.uid, mid, n);
            if (freed > 0)
                imsg("deleting all attachments for user %d - remove(%s)\n", sweep.uid,
                     file_user_attachment_name(sweep.uid, mid, n).c_str());
            sweep.freed += freed;
        }
        return true;
    };
    return sweep_on(sweep, umsg_any_state, remove_all, time);
}

bool umsg_del_old(umsg_sweep& sweep, const umsg_age_limits& limits, const turn& time) {
    return std::ranges::any_of(
        age_rules, [&](const age_rule& rule) { return change_older(sweep, rule, limits.*rule.limit, time); });
}

void umsg_del_old_now(int uid, bool notify) {
    umsg_age_limits limits;
    for (const age_rule& rule : age_rules)
        if (user_value_true(uid, rule.preference))
            limits.*rule.limit = time_for_expiry() - user_value_int(uid, rule.days_preference) * day_s;
    turns_begin([limits, notify, sweep = umsg_sweep(uid)](const turn& time) mutable {
        if (umsg_del_old(sweep, limits, time)) return true;
        if (notify && sweep.outcome.count > 0) tell_client(sweep.uid, limits);
        return false;
    });
}

void user_loggedin_del_old_messages_begin() {
    if (users_to_tidy.empty()) users_to_tidy = loggedin_uids();
}

bool user_loggedin_del_old_messages_continue() {
    if (users_to_tidy.empty()) return false;
    const int uid = users_to_tidy.back();
    users_to_tidy.pop_back();
    if (loggedin_user_find(host_id(), uid)) umsg_del_old_now(uid, true);
    return true;
}

bool user_auto_del_testing() {
    return false;
}

bool umsg_change_hid(int uid, int old_hid, int new_hid) {
    if (umsg_get_summary(uid).unreadable) return false;
    const std::vector<int> buckets = umsg_buckets_on_disk(uid);
    if (buckets.empty()) return true;

    umsg_summary& summary = umsg_change_summary(uid);
    const int64_t quota_before = summary.quota_used;
    int written = 0;
    bool ok = true;
    for (const int first_mid : buckets) {
        const bucket_ptr bucket = umsg_bucket_open(uid, first_mid);
        if (!bucket) {
            // A file that ends within its index holds no message.
            const std::string path = file_msg_dat(uid, first_mid);
            if (lib_file_size(path) < umsg_bucket::records_at) continue;
            emsg("The host id cannot be changed in %s. Restore that file, or move it away\n", path.c_str());
            ok = false;
            continue;
        }
        const std::optional<int64_t> new_size = bucket->rewrite([&](umsg& message) {
            renumber(message, old_hid, new_hid);
            written++;
        });
        ok &= new_size.has_value();
        user_file_quota_add(uid, new_size.value_or(bucket->size()) - bucket->size());
    }
    pmsg("umsg_change_hid(%d) done %d/%d quota_mod=%ld\n", uid, written, summary.num_tot,
         summary.quota_used - quota_before);
    return umsg_save_summary(uid) && ok;
}

bool umsg_clear_deleted(int uid) {
    return umsg_change_hid(uid, 1, 1);
}
