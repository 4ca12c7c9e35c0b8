#include "core/kalto_alert.h"

#include <utility>

#include "base/disk_use.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lang_get.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/ini.h"

namespace {

constexpr int64_t megabyte = 1024 * 1024;
constexpr int64_t small_item_bytes = 10'000;
constexpr int64_t large_item_margin_mb = 5;
constexpr int64_t account_or_group_bytes = 5 * disk_block_bytes;  // large, so that messages still have room after them
constexpr int disk_alert_distance_s = 60;
constexpr int64_t inodes_per_mb = megabyte / disk_block_bytes;
constexpr const char* disk_advice = "until minimum free disk space is restored.\n\n"
                                    "You can change the minimum value with the min_free_disk_space setting.\n";

struct {
    bool checking = false;  // there is a minimum, and the free space is known
    bool ok = true;
    int64_t spare_mb = 0;  // free space above the minimum at the last check
    int64_t minimum_mb = 0;
    int64_t promised = 0;  // bytes of what may have taken room since
    bool asked = true;     // since the last check
    bool warned = false;   // since space was last plentiful
    time_t last_error = 0, last_warning = 0;
} disk;

bool must_accept_next_message = false;  // an alert is on its way, perhaps about the disk

struct disk_room {
    int free_mb;
    std::string reason;  // when the inodes are what is short: the manager will find free space
};

// Each free inode is worth the block that a file at least counts, so that small files cannot take them all.
disk_room free_room() {
    const int free_mb = lib_disk_free_mb();
    const int64_t inodes = disk_free_inodes();
    if (inodes / inodes_per_mb >= free_mb) return {free_mb, ""};
    return {int(inodes / inodes_per_mb),
            str_format("The disk has room for only %ld more files, which count as 4 KB each.\n\n", inodes)};
}

bool disk_alert_is_due(time_t& last) {
    if (time_now() <= last + disk_alert_distance_s) return false;
    last = time_now();
    return true;
}

void report_full_disk(const disk_room& room, int64_t minimum_mb) {
    if (!disk_alert_is_due(disk.last_error)) return;
    const std::string text = str_format("Free disk space has dropped below minimum of %ld MB to %d MB.\n\n%s"
                                        "Message sending has been disabled %s",
                                        minimum_mb, room.free_mb, room.reason.c_str(), disk_advice);
    emsg("%s", text.c_str());
    kalto_alert_manager(alert_kind::error, text);
}

void report_low_disk(const disk_room& room, int64_t minimum_mb) {
    if (!disk_alert_is_due(disk.last_warning)) return;
    const std::string text = str_format("Free disk space is currently %d MB.\n\n%s"
                                        "If free space drops below %ld MB, message sending will be disabled %s",
                                        room.free_mb, room.reason.c_str(), minimum_mb, disk_advice);
    wmsg("%s", text.c_str());
    kalto_alert_manager(alert_kind::warning, text);
}

void measure_disk(print_fn log) {
    const disk_room room = free_room();
    disk.promised = 0;
    const int64_t minimum = ini_get_bytes64(setting::min_free_disk_space);
    disk.checking = room.free_mb >= 0 && minimum > 0;
    if (!disk.checking) return;

    const int64_t minimum_mb = minimum / megabyte;
    LOG_FROM_HERE(log, "Free Disk Space=%d MB  Minimum for sending messages=%ld MB\n", room.free_mb, minimum_mb);
    disk.minimum_mb = minimum_mb;
    disk.spare_mb = room.free_mb - minimum_mb;
    const bool was_ok = std::exchange(disk.ok, disk.spare_mb >= 0);
    if (!disk.ok) {
        if (was_ok) report_full_disk(room, minimum_mb);
    } else if (disk.spare_mb >= minimum_mb) {
        disk.warned = false;
    } else if (!std::exchange(disk.warned, true)) {
        report_low_disk(room, minimum_mb);
    }
}

// While nobody asks, the disk is measured only once an hour, and another program may have filled it since.
bool disk_guard_applies() {
    const bool may_be_stale = !std::exchange(disk.asked, true);
    if (!disk.checking || must_accept_next_message) return false;
    if (may_be_stale) measure_disk(dmsg2);
    return true;
}

}  // namespace

void kalto_check_disk_space(bool forced) {
    if (!forced && !disk.asked) return;
    disk.asked = false;
    measure_disk(imsg2);
}

bool kalto_disk_space_ok() {
    if (!disk_guard_applies()) return true;
    if (!disk.ok) measure_disk(dmsg2);
    return disk.ok;
}

refusal kalto_disk_refusal(int64_t growth) {
    if (kalto_disk_space_ok() && kalto_disk_space_ok_to_add(account_or_group_bytes + growth)) return {};
    return lang_get("Server free disk space is too low. Try again later.");
}

bool kalto_disk_space_ok_to_add(int64_t bytes) {
    if (!disk_guard_applies()) return true;
    const int64_t margin_mb = bytes > small_item_bytes ? large_item_margin_mb : 0;
    const auto fits = [&] { return bytes / megabyte <= disk.spare_mb - disk.promised / megabyte - margin_mb; };
    if (!fits()) measure_disk(dmsg2);
    if (!fits()) return false;
    disk.promised += bytes;  // a second is long enough for many
    return true;
}

bool kalto_disk_takes_file(const std::string& path, int64_t bytes) {
    if (bytes > small_item_bytes) {
        const int64_t growth = bytes - lib_disk_file_size(path);
        return growth <= 0 || (kalto_disk_space_ok() && kalto_disk_space_ok_to_add(growth));
    }
    const int64_t growth = disk_use_of(bytes) - disk_use(path);
    if (growth <= 0 || !disk_guard_applies()) return true;
    const auto fits = [] { return disk.spare_mb - disk.promised / megabyte >= -disk.minimum_mb / 2; };
    if (!fits()) measure_disk(dmsg2);
    if (!fits()) return false;
    disk.promised += growth;
    return true;
}

void kalto_lift_disk_guard(bool lifted) {
    must_accept_next_message = lifted;
}

void kalto_did_crash() {
    file_create(file_root(end_marker::crash));
}

void kalto_did_malloc_fail() {
    file_create(file_root(end_marker::malloc_fail));
}

void kalto_did_hang() {
    file_create(file_root(end_marker::hang));
}

void kalto_did_hang_and_term() {
    file_create(file_root(end_marker::terminate));
}

bool kalto_is_hanging() {
    return lib_exists(file_root(end_marker::hang));
}
