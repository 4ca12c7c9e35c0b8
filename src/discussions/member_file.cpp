// members.dat and the groups that are held in memory: finding, storing and upkeep. Joining is in member_join.cpp.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <list>
#include <memory>
#include <set>
#include <unordered_map>
#include <utility>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "discussions/group_index.h"
#include "discussions/member.h"
#include "discussions/record_file.h"
#include "users/user_table.h"

namespace {

constexpr size_t head_size = 4;  // it holds the size of a record

// Of a group that is known, each member's place in the file is in memory. The records are large: they come as they are
// asked for, and when there are too many, the groups that were used longest ago lose theirs. The last few keep all.
constexpr size_t cache_max_records = 40'000, cache_max_members = 1'000'000, cache_max_groups = 5'000;
constexpr size_t cache_min_groups = 4;

// Nobody here can tell whether another server's users exist. Those of ours and those added by hand are not limited.
constexpr size_t max_members_of_host = 60'000;

using member_records = std::vector<std::unique_ptr<member_struct>>;

struct group_members {
    int gid = 0;
    bool usable = true;                         // else the file is damaged: nobody is a member, and nothing is written
    member_records records;                     // as in the file; null for one that is not in memory
    size_t in_memory = 0;                       // how many are
    std::unordered_map<uint64_t, size_t> live;  // by user_key: where his record is
    std::unordered_map<uint64_t, size_t> left;  // likewise, of one who has left: it is his again when he comes back
    std::set<size_t> moderators;                // likewise, in the order of the file
    std::unordered_map<int, size_t> of_host;    // how many records there are of each server's users
};

std::list<group_members> cache;  // the one used last comes first
std::unordered_map<int, std::list<group_members>::iterator> cache_by_gid;
size_t cached_members = 0, cached_records = 0;

std::vector<int> groups_to_clean;  // the next one last

uint64_t user_key(int hid, int uid) {
    return uint64_t{uint32_t(hid)} << 32 | uint32_t(uid);
}

// ---- The file

auto keep_in(member_records& records) {
    return [&](member_struct member) { records.push_back(std::make_unique<member_struct>(std::move(member))); };
}

bool write_all(int gid, const member_records& records) {
    file_replacement file(file_members(gid), {.temp_path = file_members_new(gid)});
    file.write(record_head({member_size}));
    for (const auto& member : records) file.write(member_encode(*member));
    return file.commit();
}

// 0 when the head makes no sense. Converting a file by a damaged head would destroy it.
size_t record_size_of(int32_t head, int64_t file_size) {
    if (head == int32_t{member_size}) return member_size;
    if (head == 100) return 200;  // before there were marks
    if (head == 101) return 332;  // with the read marks only
    return head > 101 && (file_size - int64_t{head_size}) % head == 0 ? size_t(head) : 0;
}

enum class reading { done, damaged, failed };

// Hands over each record. A missing file has none. One of an older form is converted first.
reading read_all(int gid, const std::function<void(member_struct)>& visit) {
    const std::string path = file_members(gid);
    const disk_file file(path, open_for::reading);
    if (!file) return errno == ENOENT ? reading::done : reading::failed;
    const std::optional<std::string> head = file.read_up_to(0, head_size);
    if (!head) return reading::failed;
    if (head->size() < head_size) return reading::done;
    const size_t record_size = record_size_of(record_get_int(*head, 0), file.size());
    if (record_size == 0) {
        emsg("Invalid member file (%s)\n", path.c_str());
        return reading::damaged;
    }
    const auto read = [&](const std::function<void(member_struct)>& take) {
        return records_read(file, head_size, record_size,
                            [&](std::string_view record, int64_t) { take(member_decode(record)); });
    };
    if (record_size == member_size) return read(visit) ? reading::done : reading::failed;
    member_records records;
    if (!read(keep_in(records)) || !write_all(gid, records)) return reading::failed;
    for (const auto& record : records) visit(*record);
    return reading::done;
}

bool write_one(disk_file& file, size_t index, const member_struct& member) {
    return file && file.overwrite(int64_t(head_size + index * member_size), member_encode(member));
}

// ---- The cache

void forget_records(group_members& members) {
    if (members.in_memory == 0) return;
    for (auto& record : members.records) record.reset();
    cached_records -= std::exchange(members.in_memory, 0);
}

void cache_drop(int gid) {
    const auto found = cache_by_gid.find(gid);
    if (found == cache_by_gid.end()) return;
    cached_members -= found->second->records.size();
    cached_records -= found->second->in_memory;
    cache.erase(found->second);
    cache_by_gid.erase(found);
}

void cache_trim() {
    while (cache.size() > cache_min_groups && (cached_members > cache_max_members || cache.size() > cache_max_groups))
        cache_drop(cache.back().gid);
    auto oldest = cache.rbegin();
    for (size_t left = cache.size(); left > cache_min_groups && cached_records > cache_max_records; left--)
        forget_records(*oldest++);
}

void note_records(group_members& members, size_t more) {
    members.in_memory += more;
    cached_records += more;
    cache_trim();
}

void note_place(group_members& members, size_t index, const member_struct& member) {
    auto& places = member.delete_it ? members.left : members.live;
    const bool is_his = places.emplace(user_key(member.hid, member.uid), index).second;
    if (is_his && member.moderator && !member.delete_it) members.moderators.insert(index);
}

// Null for an unknown group, and when its file cannot be read just now.
group_members* member_cache_get(int gid) {
    if (!group_local(gid)) return nullptr;
    if (const auto found = cache_by_gid.find(gid); found != cache_by_gid.end()) {
        cache.splice(cache.begin(), cache, found->second);
        return &cache.front();
    }
    group_members members{.gid = gid};
    const reading result = read_all(gid, [&](const member_struct& member) {
        note_place(members, members.records.size(), member);
        members.records.emplace_back();
        members.of_host[member.hid]++;
    });
    if (result == reading::failed) return nullptr;
    members.usable = result == reading::done;

    cached_members += members.records.size();
    cache.push_front(std::move(members));
    cache_by_gid[gid] = cache.begin();
    cache_trim();
    return &cache.front();
}

// Of the group that was asked for last. Null when it cannot be read just now.
member_struct* record_at(group_members& members, size_t index) {
    std::unique_ptr<member_struct>& record = members.records[index];
    if (!record) {
        const disk_file file(file_members(members.gid), open_for::reading);
        const auto bytes = file.read_at(int64_t(head_size + index * member_size), member_size);
        if (!bytes) return nullptr;
        record = std::make_unique<member_struct>(member_decode(*bytes));
        note_records(members, 1);
    }
    return record.get();
}

// The same with all its records in memory.
group_members* member_cache_get_all(int gid) {
    group_members* members = member_cache_get(gid);
    if (!members || members->in_memory == members->records.size()) return members;
    member_records records;
    if (read_all(gid, keep_in(records)) != reading::done || records.size() != members->records.size()) return nullptr;
    for (size_t index = 0; index < records.size(); index++)
        if (!members->records[index]) members->records[index] = std::move(records[index]);
    note_records(*members, records.size() - members->in_memory);
    return members;
}

// ---- Storing. Memory follows the file.

bool replace_record(group_members& members, size_t index, const member_struct& member, disk_file& file) {
    member_struct* stored = record_at(members, index);
    if (!stored) return false;
    if (member == *stored) return true;
    if (!file) file = disk_file(file_members(members.gid), open_for::updating);
    if (!write_one(file, index, member)) return false;
    (stored->delete_it ? members.left : members.live).erase(user_key(stored->hid, stored->uid));
    members.moderators.erase(index);
    *stored = member;
    note_place(members, index, member);
    return true;
}

// Those who have left count until the daily clean-up, or one after the other would fill the file.
bool has_room_for(const group_members& members, const member_struct& newcomer) {
    if (newcomer.hid == host_id() || newcomer.is_explicit) return true;
    const auto his = members.of_host.find(newcomer.hid);
    if (his == members.of_host.end() || his->second < max_members_of_host) return !kalto_disk_refusal();
    imsg("Group %d takes no more members of host %d\n", members.gid, newcomer.hid);
    return false;
}

bool append_record(group_members& members, const member_struct& member) {
    const std::string path = file_members(members.gid);
    if (members.records.empty()) lib_mkdir(path);
    disk_file file(path, open_for::creating);
    const std::optional<int64_t> offset = records_append(file, record_head({member_size}), member_encode(member));
    const bool stored = offset && file.close();
    if (offset && (!stored || *offset != int64_t(head_size + members.records.size() * member_size))) {
        cache_drop(members.gid);  // the file is not what memory says
    } else if (stored) {
        members.records.push_back(std::make_unique<member_struct>(member));
        members.of_host[member.hid]++;
        cached_members++;
        note_place(members, members.records.size() - 1, member);
        note_records(members, 1);
    }
    return stored;
}

member_struct as_stored(member_struct member) {
    member.display = stringwidth(member.display, member_display_max);
    member.email = stringwidth(member.email, member_email_max);
    return member;
}

}  // namespace

const member_struct* member_peek(int gid, int hid, int uid) {
    group_members* members = member_cache_get(gid);
    if (!members) return nullptr;
    const auto found = members->live.find(user_key(hid, uid));
    return found == members->live.end() ? nullptr : record_at(*members, found->second);
}

std::optional<member_struct> member_find(int gid, int hid, int uid) {
    const member_struct* member = member_peek(gid, hid, uid);
    return member ? std::optional(*member) : std::nullopt;
}

std::optional<member_struct> member_find_email(int gid, std::string_view address) {
    const group_members* members = address.empty() ? nullptr : member_cache_get_all(gid);
    if (!members) return std::nullopt;
    const auto has_left = [](const member_struct& member) { return member.delete_it || member.temporary; };
    const member_struct* best = nullptr;
    for (const auto& member : members->records) {
        if (!equal_nocase(member->email, address)) continue;
        if (!best || (has_left(*best) == has_left(*member) ? !best->sendmail : has_left(*best))) best = member.get();
    }
    return best ? std::optional(*best) : std::nullopt;
}

std::optional<member_struct> member_find_email_fix(int gid, std::string_view from_line) {
    return member_find_email(gid, str_trim(lib_fix_email(from_line), "<>"));
}

void member_each(int gid, const std::function<void(const member_struct&)>& visit) {
    if (const group_members* members = member_cache_get_all(gid))
        for (const auto& member : members->records)
            if (!member->delete_it) visit(*member);
}

std::vector<member_struct> member_list(int gid, const std::function<bool(const member_struct&)>& wanted) {
    std::vector<member_struct> list;
    member_each(gid, [&](const member_struct& member) {
        if (!wanted || wanted(member)) list.push_back(member);
    });
    return list;
}

std::vector<member_struct> member_moderators(int gid) {
    std::vector<member_struct> list;
    if (group_members* members = member_cache_get(gid))
        for (const size_t index : members->moderators)
            if (const member_struct* member = record_at(*members, index); member && !member->temporary)
                list.push_back(*member);
    return list;
}

bool member_add(int gid, const member_struct& member, bool marking) {
    group_members* members = member_cache_get(gid);
    if (!members || !members->usable) {
        if (group_local(gid)) emsg("Can't add member - failed to open or create member file (%d)\n", gid);
        return false;
    }
    member_struct record = as_stored(member);
    if (marking) record.mark_time = time_now();
    auto place = members->live.find(user_key(member.hid, member.uid));
    if (place != members->live.end()) {
        const member_struct* stored = record_at(*members, place->second);
        if (!stored) return false;
        if (!marking) record.read = stored->read;
    } else {
        record.temporary |= marking;
        if (record.delete_it) return true;  // one who is no member has nothing to leave
        place = members->left.find(user_key(member.hid, member.uid));
        if (place == members->left.end()) return has_room_for(*members, record) && append_record(*members, record);
    }
    disk_file file;
    return replace_record(*members, place->second, record, file) && (!file || file.close());
}

bool member_change_all(int gid, const std::function<void(member_struct&)>& change) {
    group_members* members = member_cache_get_all(gid);
    if (!members || !members->usable) return false;
    disk_file file;
    for (size_t index = 0; index < members->records.size(); index++) {
        if (members->records[index]->delete_it) continue;
        member_struct member = *members->records[index];
        change(member);
        if (!replace_record(*members, index, as_stored(std::move(member)), file)) return false;
    }
    return !file || file.close();
}

// ---- Upkeep

void member_del_all(int gid) {
    cache_drop(gid);
    const std::string path = file_members(gid);
    if (unlink(path.c_str()) != 0 && errno != ENOENT) emsg("Could not delete (%s) %s\n", path.c_str(), strerror(errno));
}

// A damaged file does not stop the change: nobody is a member by it, under either id.
bool member_change_hid(int gid, int old_hid, int new_hid) {
    cache_drop(gid);
    member_records records;
    if (read_all(gid, keep_in(records)) == reading::failed) return false;
    for (const auto& member : records)
        if (member->hid == old_hid) member->hid = new_hid;
    return records.empty() || write_all(gid, records);
}

bool member_remove_deleted(int gid) {
    const gdat* group = group_local(gid);
    if (!group) return false;
    member_records records;
    if (read_all(gid, keep_in(records)) != reading::done) return false;
    const time_t cutoff = time_for_expiry() - ini_get_time(setting::items_read_expire);
    const size_t dropped = std::erase_if(records, [&](const auto& member) {
        if (member->temporary && member->declined) return !uinfo_find(member->hid, member->uid);
        return member->delete_it ||
               (member->temporary && (member->read.top < group->min || member->mark_time < cutoff));
    });
    if (dropped == 0) return true;
    imsg("member_remove_delete(%d): keeping %d, dropping %d\n", gid, int(records.size()), int(dropped));
    cache_drop(gid);
    return write_all(gid, records);
}

void member_remove_begin() {
    imsg("member_remove_begin\n");
    if (!groups_to_clean.empty()) return;
    groups_to_clean = group_local_gids();
    std::ranges::reverse(groups_to_clean);
}

bool member_remove_continue() {
    if (groups_to_clean.empty()) return false;
    member_remove_deleted(groups_to_clean.back());
    groups_to_clean.pop_back();
    return true;
}

void member_cache_free() {
    cache.clear();
    cache_by_gid.clear();
    cached_members = cached_records = 0;
}
