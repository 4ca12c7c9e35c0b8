/*
 * Stores attachments as two parts that must agree: a data file for each, and a record of fixed
 * size in the index of the group. Adding takes a new id from the group, places the bytes and then
 * appends the record; removing deletes the bytes and then leaves the record out of a rewritten
 * index. Changes to existing records go through index_rewrite, which shows them to a callback and
 * replaces the index as a whole, while a single lookup searches the sorted index on disk. The
 * group's disk use is adjusted along the way.
 */
#include "discussions/ifile.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/disk_use.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/virus_scan.h"
#include "discussions/expire.h"
#include "discussions/group.h"
#include "discussions/item_access.h"
#include "discussions/item_index.h"
#include "discussions/record_file.h"
#include "hosts/hosts.h"
#include "web/lang.h"

namespace {

// The first stands in the head of the index and is checked by index_open; the second is written
// into each record, and ifile_decode does not look at it.
constexpr int32_t index_version = 102, record_version = 100;
constexpr size_t head_size = 8;
constexpr int expire_at_once = 500;
// Both the shortening in add_file and the field in the record use this limit, so a name that was
// shortened is not cut a second time.
constexpr size_t max_name_bytes = 60;

struct number_field {
    size_t offset;
    int32_t ifile_rec::*value;
};
constexpr size_t fid_at = 4, time_at = 72;
// Encoding and decoding both walk this table, so the two cannot disagree about an offset. `time`
// is handled apart, since a time_t does not fit the member pointer's type. A changed offset makes
// existing indexes unreadable unless index_version changes too.
constexpr number_field number_fields[] = {
    {fid_at, &ifile_rec::fid},  {8, &ifile_rec::item},    {16, &ifile_rec::from_hid},
    {20, &ifile_rec::from_uid}, {24, &ifile_rec::to_hid}, {28, &ifile_rec::to_uid},
};

struct text_field {
    size_t offset, max;
    std::string ifile_rec::*value;
};
// Each field has more room than its maximum: 108 + 99 ends at 207, and the next begins at 208. The
// last begins at 388 and has the 80 bytes up to the record's end at 468.
constexpr text_field text_fields[] = {
    {108, 99, &ifile_rec::from_name},
    {208, 99, &ifile_rec::message},
    {308, max_name_bytes, &ifile_rec::name},
    {388, 60, &ifile_rec::content_type},
};

// ---- The index

std::string index_head() {
    return record_head({index_version, ifile_rec_size});
}

// Not open when there is none, and errno is ENOENT then. One of another version is set aside.
disk_file index_open(int gid, open_for use) {
    const std::string path = file_ifile_idx(gid);
    disk_file file(path, use);
    const std::optional<std::string> version = file ? file.read_at(0, 4) : std::nullopt;
    // A file that is not open, or from which no version can be read, as when it was just created,
    // is returned as it is.
    if (!version || record_get_int(*version, 0) == index_version) return file;
    imsg("Found old ifile version %d\n", record_get_int(*version, 0));
    imsg("Renaming to %s_old\n", path.c_str());
    // The old name is free now, so opening again creates a new index, or fails with ENOENT when it
    // was only to be read.
    if (rename(path.c_str(), (path + "_old").c_str()) == 0) return disk_file(path, use);
    emsg("Could not rename (%s) %s\n", path.c_str(), strerror(errno));
    return {};
}

bool index_read(int gid, const std::function<void(ifile_rec)>& visit) {
    const disk_file file = index_open(gid, open_for::reading);
    // No index means no files yet, which counts as read in full. Any other failure is reported, so
    // that index_rewrite does not take it for an empty index.
    if (!file) return errno == ENOENT;
    return records_read(file, head_size, ifile_rec_size,
                        [&](std::string_view record, int64_t) { visit(ifile_decode(record)); });
}

// `keep` may change the record, and is false for one that goes. An index that would be the same is left alone.
bool index_rewrite(int gid, const std::function<bool(ifile_rec&)>& keep) {
    std::string bytes = index_head();
    bool changed = false;
    const bool whole = index_read(gid, [&](const ifile_rec& stored) {
        // The callback works on a copy, so that the comparison below can tell whether it changed
        // anything.
        ifile_rec file = stored;
        const bool kept = keep(file);
        if (kept) bytes += ifile_encode(file);
        changed = changed || !kept || file != stored;
    });
    // An index that could not be read to its end is never replaced, as the records not reached
    // would be lost. True when nothing had to change, also if no record matched.
    return whole && (!changed || file_replace(file_ifile_idx(gid), bytes, {.temp_path = file_ifile_idx_new(gid)}));
}

// Ids rise with every upload, so the index is sorted by them.
std::optional<ifile_rec> index_search(const disk_file& file, int fid) {
    // Looks in low..high - 1. A file of 1,412 bytes has (1,412 - 8) / 468 = 3 records; with ids 3,
    // 5 and 9, the search for 9 reads record 1, moves low to 2 and finds it there. An empty file
    // gives -8 / 468, which is 0 in whole numbers, and a piece of a record at the end is not
    // counted.
    int64_t low = 0, high = (file.size() - int64_t{head_size}) / int64_t{ifile_rec_size};
    while (low < high) {
        const int64_t middle = (low + high) / 2;
        const std::optional<std::string> record =
            file.read_at(int64_t{head_size} + middle * int64_t{ifile_rec_size}, ifile_rec_size);
        if (!record) break;
        const int found = record_get_int(*record, fid_at);
        if (found == fid) return ifile_decode(*record);
        if (found < fid)
            low = middle + 1;
        else
            high = middle;
    }
    return std::nullopt;
}

// ---- The data files

// `place` puts the bytes at the path; `take_back` undoes that. The bytes come first, so no record is without them.
int add_file(int gid, ifile_rec details, const std::function<bool(const std::string&)>& place,
             const std::function<bool(const std::string&)>& take_back) {
    details.fid = group_fadditem(gid);
    if (details.fid < 1) return -1;
    details.time = time_now();
    details.name = lib_shorten_file_name(lib_file_name_only(details.name), max_name_bytes);
    const std::string path = file_ifile_n(gid, details.fid);
    lib_mkdir(path);
    if (!place(path)) {
        emsg("Could not store the attachment (%s)\n", path.c_str());
        return -1;
    }
    imsg("ifile_add_idx %d\n", details.fid);
    disk_file index = index_open(gid, open_for::creating);
    // Closing is part of the test, because a failed write may show only then. Without a record the
    // bytes must not stay, so they go back to where they came from, or are deleted if that fails.
    if (!records_append(index, index_head(), ifile_encode(details)) || !index.close()) {
        if (!take_back(path)) unlink(path.c_str());
        return -1;
    }
    // Counted only now that the record is stored, so the failures above have nothing to take off
    // again.
    expire_faddbytes(gid, disk_use(path));
    robot_virus_scan(path);
    return details.fid;
}

// Before its record, so that a full disk gets the room for the new index. True also when it was gone.
bool remove_data(int gid, int fid) {
    const std::string path = file_ifile_n(gid, fid);
    // Measured before the unlink, since afterwards there is nothing left to measure.
    const int64_t use = disk_use(path);
    if (unlink(path.c_str()) == 0) {
        imsg("ifile_delete: deleted (%s)\n", path.c_str());
        expire_faddbytes(gid, -use);
        return true;
    }
    if (errno == ENOENT) return true;
    emsg("Could not delete (%s) %s\n", path.c_str(), strerror(errno));
    return false;
}

// The name as the last step of a link. It is only for show, and must not change what the link means.
std::string link_name(const ifile_rec& file) {
    std::string name;
    for (const char c : lib_tidy_attach_name(file.name)) {
        const bool plain = ascii_isalnum(c) || str_contains("._~", std::string_view(&c, 1));
        // The cast keeps a byte above 127 from being widened as a negative number: "é" in UTF-8
        // becomes "%C3%A9". A hyphen is not among the plain characters and becomes "%2D".
        name += plain ? std::string(1, c) : str_format("%%%02X", uint8_t(c));
    }
    return name;
}

std::string direct_link(int gid, const ifile_rec& file) {
    return str_format("/files/%d/%d/%s", gid, file.fid, link_name(file).c_str());
}

}  // namespace

std::string ifile_encode(const ifile_rec& file) {
    // Starts as zeros, so the bytes between the fields have a fixed value.
    std::string record(ifile_rec_size, '\0');
    record_put_int(record, 0, record_version);
    record_put_int(record, time_at, file.time);
    for (const number_field& field : number_fields) record_put_int(record, field.offset, file.*field.value);
    for (const text_field& field : text_fields) record_put_text(record, field.offset, field.max, file.*field.value);
    return record;
}

ifile_rec ifile_decode(std::string_view bytes) {
    const std::string record = record_of_size(bytes, ifile_rec_size);
    ifile_rec file;
    file.time = record_get_int(record, time_at);
    for (const number_field& field : number_fields) file.*field.value = record_get_int(record, field.offset);
    for (const text_field& field : text_fields) file.*field.value = record_get_text(record, field.offset, field.max);
    return file;
}

refusal ifile_room_check(int gid, int64_t bytes, int64_t use_of_others) {
    // What counts is the room that the bytes take on disk, while the message names their plain
    // number. An empty refusal means that there is room.
    if (expire_fcan_add(use_of_others + disk_use_of(bytes), gid)) return {};
    return lang_stringf(
        "Attachment (%s bytes) would use too much disk space. Suggest server administrator increase the filespace "
        "setting.",
        lib_number(bytes).c_str());
}

int ifile_add(int gid, const std::string& temp_path, ifile_rec details) {
    return add_file(
        gid, std::move(details), [&](const std::string& path) { return mem_rename(temp_path, path); },
        [&](const std::string& path) { return mem_rename(path, temp_path); });
}

int ifile_add_bytes(int gid, std::string_view bytes, ifile_rec details) {
    return add_file(
        gid, std::move(details), [&](const std::string& path) { return file_replace(path, bytes); },
        [](const std::string& path) { return unlink(path.c_str()) == 0; });
}

bool ifile_set_item(int gid, int fid, int item) {
    // All records are kept, and only the matching one is altered. An unknown fid leaves the index
    // as it is, and the result is still true.
    return index_rewrite(gid, [=](ifile_rec& file) {
        if (file.fid == fid) file.item = item;
        return true;
    });
}

std::optional<ifile_rec> ifile_get(int gid, int fid) {
    if (fid < 1 || !group_local(gid)) return std::nullopt;
    const disk_file file = index_open(gid, open_for::reading);
    return file ? index_search(file, fid) : std::nullopt;
}

std::vector<ifile_rec> ifile_list(int gid) {
    std::vector<ifile_rec> files;
    if (group_local(gid)) index_read(gid, [&](ifile_rec file) { files.push_back(std::move(file)); });
    return files;
}

std::string ifile_name(int gid, int fid) {
    return ifile_get(gid, fid).value_or(ifile_rec{}).name;
}

int64_t ifile_size(int gid, int fid) {
    // Asked of the disk, as the record holds no size.
    return lib_disk_file_size(file_ifile_n(gid, fid));
}

std::string ifile_ref(int gid, int fid) {
    const std::optional<ifile_rec> file = ifile_get(gid, fid);
    return file ? direct_link(gid, *file) : "";
}

std::string ifile_ref2(int gid, int fid, std::string_view token) {
    const std::optional<ifile_rec> stored = ifile_get(gid, fid);
    // For an unknown file the link still carries the right fid, with an empty name.
    const ifile_rec file = stored.value_or(ifile_rec{.fid = fid});
    // The direct link names no user, so with a token it is chosen only if the setting allows it
    // and the file can be read with -1 for both hid and uid. Without a token there is no session
    // to pass on, and it is the only choice.
    if (token.empty() ||
        (stored && ini_true(setting::direct_discussion_group_access) && user_can_read_ifile(gid, file, -1, -1)))
        return direct_link(gid, file);
    return str_format("%s/%s?tok=%s&cmd=cmd_read_file&gid=%d&fid=%d", hosts_get_local().c_str(),
                      link_name(file).c_str(), std::string(token).c_str(), gid, fid);
}

bool ifile_delete(int gid, int fid) {
    return ifile_delete_all(gid, {&fid, 1});
}

bool ifile_delete_all(int gid, std::span<const int32_t> fids) {
    if (fids.empty()) return true;
    bool all_gone = true;
    const bool rewritten = index_rewrite(gid, [&](const ifile_rec& file) {
        if (std::ranges::find(fids, file.fid) == fids.end()) return true;
        const bool gone = remove_data(gid, file.fid);
        all_gone = all_gone && gone;
        // A file that could not be deleted keeps its record, so that a later call finds it and can
        // try again. Ids without a record are not met here and count as gone.
        return !gone;
    });
    return rewritten && all_gone;
}

bool ifile_expire(int gid, int percent) {
    const gdat* group = group_local(gid);
    if (!group) return false;
    const time_t cutoff = expire_get_expire_time(group->days, percent);
    int too_old = 0;
    const bool rewritten = index_rewrite(gid, [&](const ifile_rec& file) {
        // Counting goes on past the limit, though those files are kept for now: of 620 that are
        // too old, the first 500 in the index go and too_old ends at 620, which tells the caller
        // that more are waiting. With exactly 500 the result is false.
        if (file.time >= cutoff || ++too_old > expire_at_once) return true;
        remove_data(gid, file.fid);
        return false;
    });
    // False as well when the index could not be replaced, so a caller that repeats while it is
    // true stops at a failure.
    return rewritten && too_old > expire_at_once;
}

// One whose bytes came, whole or in part, but no record, can only be the last.
void ifile_drop_unposted(int gid) {
    const gdat* group = group_local(gid);
    if (!group || group->fmax < 1) return;
    const disk_file index = index_open(gid, open_for::reading);
    // A missing index goes on as one without records. After any other failure we must stop: the
    // newest file would seem to have no record, and its bytes would be deleted.
    if (!index && errno != ENOENT) return;
    const int64_t records = index ? (index.size() - int64_t{head_size}) / int64_t{ifile_rec_size} : 0;
    ifile_rec newest;
    if (records > 0) {
        const std::optional<std::string> last =
            index.read_at(int64_t{head_size} + (records - 1) * int64_t{ifile_rec_size}, ifile_rec_size);
        if (!last) return;
        newest = ifile_decode(*last);
    }
    // With fmax 12 and 11 as the newest record, number 12 was given out but has no record now. If
    // it was deleted in the usual way, remove_data finds nothing and does no harm. With no records
    // at all, newest.fid is 0.
    if (newest.fid < group->fmax) {
        remove_data(gid, group->fmax);
        // The writing of the bytes may have been cut short before they got their final name.
        unlink((file_ifile_n(gid, group->fmax) + ".tmp").c_str());
    }
    // An item number above the group's max was never completed: with max 40, a file for item 41
    // goes. Looking at the newest record first spares reading the whole index in the usual case.
    if (newest.item <= group->max) return;
    index_rewrite(gid, [&](const ifile_rec& file) { return file.item <= group->max || !remove_data(gid, file.fid); });
}

// A deleted item still names its files. A record that is damaged or missing names none, and costs none.
void ifile_drop_deleted(int gid) {
    index_rewrite(gid, [gid](const ifile_rec& file) {
        const std::optional<idx_item> item = idx_read_item2(gid, file.item);
        // The item must be deleted and also list this file; one that does not name it is no reason
        // to remove the file.
        const bool deleted = item && !item_is_live(*item) && std::ranges::count(item->fids, file.fid) > 0;
        return !deleted || !remove_data(gid, file.fid);
    });
}

bool ifile_change_hid(int gid, int old_hid, int new_hid) {
    imsg("ifile_change_hid(%d)\n", gid);
    return index_rewrite(gid, [=](ifile_rec& file) {
        // Tested separately, because sender and recipient may both be on the server whose id
        // changes.
        if (file.from_hid == old_hid) file.from_hid = new_hid;
        if (file.to_hid == old_hid) file.to_hid = new_hid;
        return true;
    });
}
