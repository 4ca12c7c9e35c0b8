#include "discussions/expire.h"

#include <algorithm>
#include <map>
#include <memory>
#include <set>

#include "base/dir.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/chan_share.h"
#include "core/ini.h"
#include "discussions/group.h"
#include "discussions/ifile.h"
#include "discussions/item_delete.h"
#include "discussions/item_fts.h"
#include "users/rooms.h"
#include "web/turns.h"

namespace {

constexpr int64_t megabyte = 1'000'000;
constexpr int default_cap_mb = 100, megabytes_per_g = 1024;
constexpr int max_days = 9'999, day_s = 86'400;
constexpr int percent_step = 33;
constexpr int pause_after_full_check_s = 1'800;

// The items, or the files.
struct space {
    const char* name;
    setting cap_setting;
    bool (*expire_some)(int gid, int percent, const turn& time);  // true when more is left in that group
    const char *check_name, *checking, *usage_name;               // in the log

    int64_t total = 0;
    int64_t recounted = 0;         // while the recount runs: in the groups that it has been to
    int64_t recounted_bytes = 0;   // the same without the rest of each file's last block
    std::map<int, int64_t> taken;  // of the last part of the room, by group
    std::map<std::shared_ptr<chan_caller>, int64_t> taken_today;  // likewise, by address
    int cap_mb = default_cap_mb;
    bool in_check = false;
    time_t last_full_check_time = 0;
};

bool expire_some_items(int gid, int percent, const turn& time) {
    const bool more = item_expire(gid, percent, time);
    if (!more && log_debug()) group_debug_scan(gid, dmsg2);
    return more;
}

bool expire_some_files(int gid, int percent, const turn&) {
    return ifile_expire(gid, percent);
}

space items{"item", setting::itemspace, expire_some_items, "Expire", "checking", "usage"};
space files{"file", setting::filespace, expire_some_files, "FExpire", "fchecking", "file usage"};
space* const spaces[] = {&items, &files};

bool totals_read = false;
std::set<int> not_recounted;

int whole_mb(int64_t bytes) {
    return int(bytes / megabyte);
}

int rest_bytes(int64_t bytes) {
    return int(bytes % megabyte);
}

std::string diskuse_path() {
    return file_root("diskuse.dat");
}

// ---- The last part of the room, 30 %. Of what the others leave of it no group gets more than half, and no address
// more than three quarters in a day, so there is always some for the next. What was there before is not held against a
// group: a site may have a single large one.

// Where it begins. A cap of less than 4 MB has no such part.
int64_t last_part_begin(const space& kind) {
    return (kind.cap_mb - int64_t{kind.cap_mb} * 3 / 10 + 1) * megabyte;
}

// How many of the next bytes lie in it.
int64_t in_last_part(const space& kind, int64_t bytes) {
    const int64_t before_it = last_part_begin(kind) - kind.total;
    return before_it > 0 ? std::max<int64_t>(bytes - before_it, 0) : bytes;
}

// Never more than is in use of it: what others have given back since is free for all.
template <class taker>
int64_t taken_by(const space& kind, const std::map<taker, int64_t>& taken, const taker& who) {
    const auto his = taken.find(who);
    const int64_t in_use = std::max<int64_t>(kind.total - last_part_begin(kind), 0);
    return his == taken.end() ? 0 : std::min(his->second, in_use);
}

void count_taken(space& kind, int gid, int64_t bytes) {
    if (kind.total + bytes < last_part_begin(kind)) {
        kind.taken.clear();
        kind.taken_today.clear();
        return;
    }
    const int64_t more = in_last_part(kind, bytes);
    kind.taken[gid] = taken_by(kind, kind.taken, gid) + more;
    if (const auto payer = chan_payer()) kind.taken_today[payer] = taken_by(kind, kind.taken_today, payer) + more;
}

// Without a group, whether there is any room.
bool can_add(const space& kind, int64_t bytes, int gid) {
    int64_t kept_for_others = 0;
    if (gid > 0) {
        const int64_t more = in_last_part(kind, bytes);
        kept_for_others = std::max(kept_for_others, taken_by(kind, kind.taken, gid) + more);
        if (const auto payer = chan_payer())
            kept_for_others = std::max(kept_for_others, (taken_by(kind, kind.taken_today, payer) + more) / 3);
    }
    return whole_mb(kind.total + bytes + kept_for_others) <= kind.cap_mb;
}

void add_bytes(space& kind, int gid, int64_t bytes) {
    count_taken(kind, gid, bytes);
    kind.total = std::max<int64_t>(kind.total + bytes, 0);  // until the recount it may be too low
    if (not_recounted.contains(gid)) return;
    kind.recounted += bytes;
    kind.recounted_bytes += bytes;
}

// ---- The recount

void recount_group(int gid, bool after_crash) {
    items.recounted += wild_find(file_group(gid, "i_*.*")).total_bytes;
    const wild_list attached = wild_find(file_group(gid, "f_*.*"));
    files.recounted += attached.total_use;
    files.recounted_bytes += attached.total_bytes;
    if (after_crash) group_set_users(gid, int(online_start(gid).size()));
}

// A total of an earlier release has the bytes of the files, and not their blocks.
bool is_plausible(const space& kind) {
    return kind.total >= kind.recounted_bytes && kind.total <= kind.recounted;
}

void log_comparison(const space& kind) {
    const bool same = kind.total == kind.recounted;
    const print_fn print = &kind == &files && !is_plausible(kind) ? emsg2 : imsg2;
    print("Total group %s was %d MB %d bytes, %s %d MB, %d bytes\n", kind.usage_name, whole_mb(kind.total),
          rest_bytes(kind.total), same ? "and is still" : "but now", whole_mb(kind.recounted),
          rest_bytes(kind.recounted));
}

void recount_done(bool compare) {
    imsg("Scandisk completed\n");
    for (space* kind : spaces) {
        if (compare) log_comparison(*kind);
        kind->total = kind->recounted;
    }
    expire_showuse(imsg2);
}

// ---- Expiry

// One kind in every group.
struct expiry_pass {
    const space* kind;
    int percent = 0;
    std::vector<int> gids = group_local_gids();
    size_t next = 0;
};

// False when it has come to its end.
bool pass_continue(expiry_pass& pass, const turn& time) {
    while (pass.next < pass.gids.size()) {
        if (!pass.kind->expire_some(pass.gids[pass.next], pass.percent, time)) pass.next++;
        if (pass.next < pass.gids.size() && time.is_over()) return true;
    }
    return false;
}

int target_mb(const space& kind) {
    return int(int64_t{kind.cap_mb} * 7 / 10);
}

// After a pass of a check: whether a harder one follows.
bool needs_harder_pass(space& kind, int percent) {
    if (!ini_true(setting::expire_more_than_group_settings)) return false;
    if (percent >= 100) kind.last_full_check_time = time_now();
    return percent < 100 && whole_mb(kind.total) > target_mb(kind);
}

void check_space(space& kind) {
    if (kind.in_check || whole_mb(kind.total) <= target_mb(kind)) return;
    if (time_now() - kind.last_full_check_time < pause_after_full_check_s) {
        imsg("Not %s since we checked not long ago\n", kind.checking);
        return;
    }
    imsg("%s started, usage now %d MB of %d MB. Will expire down to %d MB\n", kind.check_name, whole_mb(kind.total),
         kind.cap_mb, target_mb(kind));
    kind.in_check = true;
    turns_begin([&kind, pass = expiry_pass{&kind}](const turn& time) mutable {
        while (!pass_continue(pass, time)) {
            if (!needs_harder_pass(kind, pass.percent)) {
                imsg("Expire finished, usage now %d MB of %d MB\n", whole_mb(kind.total), kind.cap_mb);
                kind.in_check = false;
                expire_flush_bytes();
                return false;
            }
            pass = {&kind, std::min(pass.percent + percent_step, 100)};
        }
        return true;
    });
}

}  // namespace

bool expire_can_add(int64_t bytes, int gid) {
    return can_add(items, bytes, gid);
}

bool expire_fcan_add(int64_t use, int gid) {
    return can_add(files, use, gid);
}

void expire_addbytes(int gid, int64_t bytes) {
    add_bytes(items, gid, bytes);
}

void expire_faddbytes(int gid, int64_t use) {
    add_bytes(files, gid, use);
}

time_t expire_get_expire_time(int days, int percent) {
    const int64_t period = int64_t{std::min(days, max_days)} * day_s;
    const int64_t age =
        std::max<int64_t>(period / 100 * (100 - std::min(percent, 100)), ini_get_time(setting::min_expire));
    dmsg("expiring items older than %lld seconds\n", static_cast<long long>(age));
    return std::max<time_t>(time_for_expiry() - age, 1);
}

int expire_parse_space(std::string_view text) {
    text = str_trim_left(text);
    const std::string number(text.substr(0, text.find_first_not_of("0123456789.")));
    const bool gigabytes = lib_stri_begins_with(str_trim_left(text.substr(number.size())), "g");
    const double size = strtod(number.c_str(), nullptr) * (gigabytes ? megabytes_per_g : 1);
    return size == 0 ? default_cap_mb : int(std::clamp<double>(size, 1, INT32_MAX));
}

void expire_showuse(print_fn print) {
    for (const space* kind : spaces)
        print("Total group %s storage %d mb %d bytes of %d mb (%sspace setting) maximum\n", kind->name,
              whole_mb(kind->total), rest_bytes(kind->total), kind->cap_mb, kind->name);
}

void expire_read_bytes() {
    totals_read = true;
    expire_ini_reloaded();
    line_reader lines(diskuse_path());
    if (!lines.is_open()) return;
    for (space* kind : spaces) {
        kind->total = str_to_int(lines.next().value_or("")) * megabyte;
        kind->total = std::max<int64_t>(kind->total + str_to_int(lines.next().value_or("")), 0);
    }
    expire_showuse(imsg2);
}

// Until it is through, the stored totals serve. What changes meanwhile is counted once: here, or by add_bytes.
void group_scandisk(bool last_stop_was_clean) {
    for (const int gid : group_local_gids()) not_recounted.insert(gid);
    for (const gdat& group : gindex_being_removed()) not_recounted.insert(group.gid);
    for (space* kind : spaces) kind->recounted = kind->recounted_bytes = 0;
    group_resume_deletions();
    turns_begin([last_stop_was_clean](const turn& time) {
        while (!not_recounted.empty()) {
            recount_group(not_recounted.extract(not_recounted.begin()).value(), !last_stop_was_clean);
            if (!not_recounted.empty() && time.is_over()) return true;
        }
        recount_done(last_stop_was_clean);
        return false;
    });
    if (!last_stop_was_clean) item_recount_begin();
}

void expire_ini_reloaded() {
    for (space* kind : spaces) kind->cap_mb = expire_parse_space(ini_get(kind->cap_setting));
}

void expire_check() {
    imsg("expire_check()\n");
    if (!not_recounted.empty()) return;  // nothing is deleted on the word of a total that may be stale
    for (space* kind : spaces) check_space(*kind);
}

void expire_daily() {
    imsg("expire_daily()\n");
    for (space* kind : spaces) kind->taken_today.clear();
    turns_begin([of_items = expiry_pass{&items}, of_files = expiry_pass{&files}](const turn& time) mutable {
        if (pass_continue(of_items, time) || pass_continue(of_files, time)) return true;
        expire_flush_bytes();
        expire_log_do();
        return false;
    });
}

void expire_flush_bytes() {
    if (!totals_read) expire_read_bytes();
    std::string text;
    for (const space* kind : spaces) text += str_format("%d\n%d\n", whole_mb(kind->total), rest_bytes(kind->total));
    if (!file_replace(diskuse_path(), text))
        wmsg("The disk use of the groups is not saved; the next start counts it anew\n");
}
