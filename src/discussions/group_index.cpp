/*
 * Holds the groups in maps and writes changes through to groups.dat. group_init fills the tables
 * from the file, and the finders, counts and scans then answer from them. A write goes to the disk
 * first, then through gindex_add_entry or gindex_update_one, which keep names and counts in step,
 * and last to the other servers through other_servers. Deletion takes steps: a record is marked
 * deleted, gindex_remove_one takes it out of memory, and group_deleted_remove later copies the
 * file without it. All of this works on the one static object groups.
 */
#include "discussions/group_index.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <unordered_map>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/safe_file.h"
#include "core/kalto.h"
#include "core/vars.h"
#include "discussions/record_file.h"

namespace {

// Fills the first four bytes of groups.dat, which is why the records begin at group_scan_start.
constexpr int32_t file_version = 100;
constexpr int days_sent_max = 9999;
constexpr size_t max_dead_records = 50'000;  // when groups.dat need not wait for the daily compaction

struct gindex {
    gdat record;
    int64_t offset = 0;    // in groups.dat
    uint64_t written = 0;  // higher is later
};

using namesakes = std::vector<gindex*>;

// The other maps point into by_id. An unordered_map does not move its elements when it grows, so
// these pointers hold until the entry is erased. An entry must therefore leave by_offset and the
// name lists before it leaves by_id.
struct group_tables {
    std::unordered_map<uint64_t, gindex> by_id;  // owns the entries
    std::map<int64_t, gindex*> by_offset;
    text_map<namesakes> by_title, by_just_title;
    text_map_nocase<namesakes> by_nntp_name;
    std::unordered_map<int, int> count_of_host;
    group_counts local_counts;
    uint64_t last_written = 0;

    // Our deleted groups whose removal is not finished. They are no longer in by_id, but
    // compaction keeps their records.
    std::map<int, gdat> being_removed;  // by gid
    size_t dead_records = 0;            // in the file
    disk_file file;                     // opened at the first write
};

group_tables groups;
// constinit has it ready before any constructor runs, so a static group_link_is in another source
// file can fill it whatever the order of initialization.
constinit group_link other_servers{};

// hid takes the upper 32 bits and gid the lower: hid 2 and gid 5 give 0x200000005. The casts to
// uint32_t keep a negative gid from spreading its sign bits over the hid.
uint64_t key_of(int hid, int gid) {
    return uint64_t{uint32_t(hid)} << 32 | uint32_t(gid);
}

gindex* gindex_get_by_id(int hid, int gid) {
    const auto found = groups.by_id.find(key_of(hid, gid));
    return found == groups.by_id.end() ? nullptr : &found->second;
}

bool is_local(const gdat& group) {
    return group.hid == host_id();
}

// ---- Keeping the tables in step with the entries

template <class table>
void list_name(table& names, const std::string& name, gindex& entry, bool listed) {
    // Most lookups rely on this: a group without a news name has "" for it, and is simply not
    // listed there.
    if (name.empty()) return;
    namesakes& entries = names[name];
    if (listed) return entries.push_back(&entry);
    std::erase(entries, &entry);
    if (entries.empty()) names.erase(name);
}

// The names are worked out from entry.record, so unlisting has to happen while the record is still
// the one that was listed. Otherwise the old names would keep a pointer to the entry.
void list_names(gindex& entry, bool listed) {
    list_name(groups.by_title, entry.record.title, entry, listed);
    list_name(groups.by_just_title, gdat_just_title(entry.record), entry, listed);
    list_name(groups.by_nntp_name, gdat_nntp_name(entry.record), entry, listed);
}

// With sign 1 a record is added to the counts, with -1 it is taken off. A change takes off the old
// record and adds the new one, so marking a group deleted lowers the counts by itself, as a
// deleted record adds nothing.
void count(const gdat& group, int sign) {
    if (group_isdeleted(group)) return;
    groups.count_of_host[group.hid] += sign;
    if (!is_local(group)) return;
    group_counts& counts = groups.local_counts;
    (group_ischat(group) ? counts.chats : counts.discussions) += sign;
    if (group_isworldwide(group)) counts.worldwide += sign;
    if (!group_ischat(group)) counts.items += sign * group_get_num_items_int(group);
}

// Names and counts are derived from the record, so they go first. The last line destroys the
// entry, and the reference is dead afterwards.
void forget(gindex& entry) {
    list_names(entry, false);
    count(entry.record, -1);
    groups.by_offset.erase(entry.offset);
    groups.by_id.erase(key_of(entry.record.hid, entry.record.gid));
}

void gindex_add_entry(gdat group, int64_t offset) {
    // If the file has two live records of one id, the later one wins. The earlier loses its entry,
    // though its record stays in the file.
    if (gindex* earlier = gindex_get_by_id(group.hid, group.gid)) forget(*earlier);
    gindex& entry = groups.by_id[key_of(group.hid, group.gid)];
    entry = {std::move(group), offset, ++groups.last_written};
    // Offsets arrive in rising order, both when the file is read and when a record is appended, so
    // the end is the right hint.
    groups.by_offset.emplace_hint(groups.by_offset.end(), offset, &entry);
    count(entry.record, 1);
    list_names(entry, true);
}

void gindex_update_one(gindex& entry, gdat group) {
    // Both kinds of short name depend on the title and on whether it begins with a news name. If
    // neither changed, the lists can stay as they are, since they hold pointers and not copies.
    const bool renamed =
        group.title != entry.record.title || group_isnntp_name(group) != group_isnntp_name(entry.record);
    if (renamed) list_names(entry, false);
    count(entry.record, -1);
    entry.record = std::move(group);
    entry.written = ++groups.last_written;
    count(entry.record, 1);
    if (renamed) list_names(entry, true);
    if (group_isdeleted(entry.record)) groups.dead_records++;
}

// So that no new group gets the id of a stored one, whatever has become of the counter.
bool raise_last_gid(const gdat& group) {
    // True tells the caller that vars must be saved. With last_gid 7, a stored gid 12 raises it to
    // 12, and the next one read, say 9, changes nothing.
    if (!is_local(group) || group.gid <= vars.last_gid) return false;
    vars.last_gid = group.gid;
    return true;
}

template <class table>
std::optional<gdat> find_name(const table& names, std::string_view name, bool include_remote, int except_gid) {
    const auto found = names.find(name);
    if (found == names.end()) return std::nullopt;
    const gindex* latest = nullptr;
    // Ours pass unless excepted, others' only with include_remote, and deleted ones not at all.
    // After a start, `written` follows the order of the file, so among namesakes the one further
    // back wins until another is changed.
    for (const gindex* entry : found->second) {
        const bool passes = is_local(entry->record) ? entry->record.gid != except_gid : include_remote;
        if (passes && !group_isdeleted(entry->record) && (!latest || entry->written > latest->written)) latest = entry;
    }
    return latest ? std::optional(latest->record) : std::nullopt;
}

// ---- The file

std::string group_file_path() {
    return file_root("groups.dat");
}

disk_file& open_file(open_for use) {
    // The handle is kept, so `use` counts only while no file is open. An open that failed is tried
    // again at the next write.
    if (!groups.file) groups.file = disk_file(group_file_path(), use);
    return groups.file;
}

// Every record, dead ones too. A missing file has none.
bool group_file_read(const record_visitor& visit) {
    const std::string path = group_file_path();
    const disk_file file(path, open_for::reading);
    return file ? records_read(file, group_scan_start, gdat_size, visit) : errno == ENOENT;
}

// Of a file that is there. It is read all the same: what it has of groups should not be lost.
bool group_file_has_head() {
    const disk_file file(group_file_path(), open_for::reading);
    const std::optional<std::string> head = file ? file.read_up_to(0, group_scan_start) : std::nullopt;
    // A file that cannot be opened or read, or that is shorter than the head, passes too. Only a
    // full head with another version is reported.
    return !head || head->size() < size_t(group_scan_start) || record_get_int(*head, 0) == file_version;
}

file_replacement group_file_replacement() {
    return file_replacement(group_file_path(), {.temp_path = file_root("groups.new"), .sync = true});
}

// ---- The other servers

void tell_other_servers(gdat before, gdat group) {
    // Both records are copies, so they may be altered here, and they outlast the entry if sending
    // leads to its removal. Days are capped in both: a change from 12000 to 20000 is 9999 in
    // either and does not count as a difference.
    group.days = std::min(group.days, days_sent_max);
    // To the others, a group of ours that stops being world-wide is the same as a deleted one. The
    // copy sent says so; the stored record is not marked deleted.
    if (is_local(group) && group_isworldwide(before) && !group_isworldwide(group)) {
        imsg("Group %d is now local - telling other servers that it is deleted\n", group.gid);
        group.flags.set(group_flag::deleted);
        group.flags.set(group_flag::isworld);
        return other_servers.send(group);
    }
    before.days = std::min(before.days, days_sent_max);
    // What send_update covers is made equal in both. If they then match, nothing else has changed
    // and the short message is enough; a new title, for example, still needs the whole record.
    before.min = group.min;
    before.max = group.max;
    before.tot = group.tot;
    before.users = group.users;
    for (const group_flag state : {group_flag::uptodate, group_flag::deleted})
        before.flags.set(state, group.flags.has(state));
    (before == group ? other_servers.send_update : other_servers.send)(group);
}

bool host_is_at_limit(int hid) {
    // With an allowance of 20, the host that uses 20 is at its limit. An empty optional compares
    // below any int, so a host whose allowance is unknown counts as being there too.
    return kalto_ismaster() && get_groups_used_by(hid) >= group_allowance(hid);
}

}  // namespace

// The functions are called without a check for null, so the link has to supply all four.
group_link_is::group_link_is(const group_link& link) {
    other_servers = link;
}

void group_tell_rejected(int hid, int gid) {
    other_servers.tell_rejected(hid, gid);
}

std::optional<int> group_allowance(int hid) {
    return other_servers.allowance(hid);
}

void group_init() {
    gindex_free_all();
    bool raised = false;
    int damaged = 0;
    const bool whole = group_file_read([&](std::string_view record, int64_t offset) {
        gdat group = gdat_decode(record);
        if (group.hid < 1 || group.gid < 1) return void(damaged++);
        // Stands before the test for deletion, so that the ids of deleted records still in the
        // file are not given out again either. `|=` makes the call for every record, where `||`
        // would stop after the first raise.
        raised |= raise_last_gid(group);
        if (!group_isdeleted(group)) return gindex_add_entry(std::move(group), offset);
        groups.dead_records++;
        if (is_local(group)) groups.being_removed[group.gid] = group;
    });
    // A counter above 0 shows that groups were once created, so a missing file is then no first
    // start.
    if (vars.last_gid > 0 && !lib_exists(group_file_path()))
        emsg("%s is missing, though there were groups. Stop the server and restore it from a backup\n",
             group_file_path().c_str());
    if (!whole) emsg("%s could not be read to its end: groups may be missing\n", group_file_path().c_str());
    if (damaged > 0 || !group_file_has_head())
        emsg("%s is damaged: %d of its records are no groups. Restore it from a backup\n", group_file_path().c_str(),
             damaged);
    // Removal goes by gid alone. A gid that also has a live record is therefore struck from the
    // list.
    std::erase_if(groups.being_removed, [](const auto& dead) { return group_local(dead.first) != nullptr; });
    if (raised) vars_save();
    pmsg("Read %d groups from group database\n", int(groups.by_id.size()));
}

void gindex_free_all() {
    groups = {};
}

std::optional<gdat> group_getrec(int hid, int gid) {
    const gdat* group = group_getrec_fast(hid, gid);
    return group ? std::optional(*group) : std::nullopt;
}

const gdat* group_getrec_fast(int hid, int gid) {
    const gindex* entry = gindex_get_by_id(hid, gid);
    return entry ? &entry->record : nullptr;
}

const gdat* group_local(int gid) {
    return group_getrec_fast(host_id(), gid);
}

bool group_setrec(const gdat& group) {
    return group_setrec2(group, true);
}

bool group_setrec2(const gdat& group, bool tell) {
    gindex* entry = gindex_get_by_id(group.hid, group.gid);
    if (!entry) return false;
    dmsg("group_setrec(%d:%d:%s)\n", group.hid, group.gid, group.title.c_str());
    const std::string record = gdat_encode(group);
    gdat stored = gdat_decode(record);  // as a later start will read it
    // Compared after encoding and decoding, so a difference that the file cannot hold causes no
    // write.
    if (stored == entry->record) return true;

    disk_file& file = open_file(open_for::updating);
    // Disk before memory: if the write fails, the tables have not been touched.
    if (!file || !file.overwrite(entry->offset, record)) {
        emsg("Unable to update group data %d:%d\n", group.hid, group.gid);
        return false;
    }
    std::optional<gdat> before;
    // Either state being world-wide is enough, so the others also hear of a group that has just
    // become local. The copy is taken now because gindex_update_one overwrites the entry.
    if (tell && (group_isworldwide(stored) || group_isworldwide(entry->record))) before = entry->record;
    gindex_update_one(*entry, std::move(stored));
    if (before) tell_other_servers(std::move(*before), entry->record);
    return true;
}

bool group_addrec(const gdat& group) {
    if (gindex_get_by_id(group.hid, group.gid)) return group_setrec(group);
    // Reached only by an unknown id, so a host at its limit can still change the groups it has.
    if (host_is_at_limit(group.hid)) {
        group_tell_rejected(group.hid, group.gid);
        return false;
    }
    // Done before the append, so that the new offset belongs to the compacted file. With 80,000
    // groups in memory it waits for 80,000 dead records, with 10,000 for 50,000. A failure leaves
    // the old file in use, and the append goes on.
    if (groups.dead_records >= std::max(max_dead_records, groups.by_id.size())) (void)group_deleted_remove();
    const std::string record = gdat_encode(group);
    const std::optional<int64_t> offset =
        records_append(open_file(open_for::creating), record_head({file_version}), record);
    if (!offset) return false;
    gindex_add_entry(gdat_decode(record), *offset);
    if (group_isdeleted(group)) groups.dead_records++;
    if (raise_last_gid(group)) vars_save();
    other_servers.send(group);
    return true;
}

bool group_send_to_other_servers(int hid, int gid, bool update_only) {
    // A copy, because sending may lose a link and so change the tables.
    const std::optional<gdat> group = group_getrec(hid, gid);
    if (group) (update_only ? other_servers.send_update : other_servers.send)(*group);
    return group.has_value();
}

std::optional<gdat> group_find_full_title(std::string_view title, bool include_remote) {
    return find_name(groups.by_title, title, include_remote, -1);
}

std::optional<gdat> group_find_just_title(std::string_view title, bool include_remote, int except_gid) {
    return find_name(groups.by_just_title, title, include_remote, except_gid);
}

std::optional<gdat> group_find_nntp_title(std::string_view name, bool include_remote, int except_gid) {
    return find_name(groups.by_nntp_name, name, include_remote, except_gid);
}

std::vector<const gdat*> gindex_get(bool local) {
    const int our_hid = host_id();
    std::vector<const gdat*> list;
    // New records are appended and compaction keeps their order, so a higher offset means a newer
    // group. A changed group keeps its place.
    for (auto each = groups.by_offset.rbegin(); each != groups.by_offset.rend(); ++each)
        if ((each->second->record.hid == our_hid) == local) list.push_back(&each->second->record);
    return list;
}

std::vector<int> group_local_gids() {
    std::vector<int> gids;
    for (const gdat* group : gindex_get(true)) gids.push_back(group->gid);
    std::ranges::reverse(gids);
    return gids;
}

int gindex_count_of_host(int hid) {
    const auto found = groups.count_of_host.find(hid);
    return found == groups.count_of_host.end() ? 0 : found->second;
}

int get_groups_used_by(int hid) {
    // For ours the world-wide ones are picked out; for another server every group known here
    // counts, unless deleted.
    return hid == host_id() ? group_local_counts().worldwide : gindex_count_of_host(hid);
}

const group_counts& group_local_counts() {
    return groups.local_counts;
}

uint64_t group_change_count() {
    // gindex_remove_one does not raise it, but the write that marked the group deleted already
    // has.
    return groups.last_written;
}

const gdat* group_scan_next(int64_t& position) {
    // The position is a file offset, and lower_bound goes on to the next group if the one there is
    // gone. Compaction moves records, so a position means something only until then.
    for (auto each = groups.by_offset.lower_bound(position); each != groups.by_offset.end(); ++each) {
        position = each->first + int64_t{gdat_size};
        if (!group_isdeleted(each->second->record)) return &each->second->record;
    }
    return nullptr;
}

void gindex_remove_one(int hid, int gid) {
    gindex* entry = gindex_get_by_id(hid, gid);
    if (!entry) return;
    // The record is copied before forget destroys it.
    if (is_local(entry->record)) groups.being_removed[gid] = entry->record;
    forget(*entry);
}

std::vector<gdat> gindex_being_removed() {
    std::vector<gdat> list;
    for (const auto& [gid, group] : groups.being_removed) list.push_back(group);
    return list;
}

void gindex_removal_done(int gid) {
    // From now on compaction may drop the record.
    groups.being_removed.erase(gid);
}

// The file is copied, not written from memory, which would drop what could not be read at the start.
bool group_deleted_remove() {
    if (groups.dead_records == 0) return true;
    // Not 0, which would make the daily call return above; and 1 is far below max_dead_records, so
    // group_addrec does not try again with every new group.
    groups.dead_records = 1;  // should this fail, the next day is soon enough
    file_replacement compacted = group_file_replacement();
    compacted.write(record_head({file_version}));
    std::map<int64_t, gindex*> moved;
    std::vector<gindex*> dead;
    const bool whole = group_file_read([&](std::string_view record, int64_t offset) {
        const gdat group = gdat_decode(record);
        // Looked up by offset, not by id: a record that is not in memory, such as a damaged one,
        // finds no entry and is still copied unless it is marked deleted.
        const auto indexed = groups.by_offset.find(offset);
        if (group_isdeleted(group) && !(is_local(group) && groups.being_removed.contains(group.gid))) {
            imsg("Removing deleted group %d:%d (%s) from groups.dat\n", group.hid, group.gid, group.title.c_str());
            if (indexed != groups.by_offset.end()) dead.push_back(indexed->second);
            return;
        }
        // The size before the write is the offset that the record is about to get.
        if (indexed != groups.by_offset.end()) moved.emplace_hint(moved.end(), compacted.size(), indexed->second);
        compacted.write(record);
    });
    // Each entry in memory must have been met in the file. One that was not would drop out of
    // by_offset below.
    if (!whole || moved.size() + dead.size() != groups.by_offset.size()) {
        emsg("%s is not compacted: it could not be read, or lacks groups\n", group_file_path().c_str());
        return false;
    }
    if (!compacted.commit()) return false;

    // The open handle belongs to the replaced file, and writes through it would be lost. The next
    // write opens the new one.
    groups.file = {};
    // Must come before the offsets change: forget erases by old offset, which in the new map may
    // belong to another group.
    for (gindex* entry : dead) forget(*entry);
    for (const auto& [offset, entry] : moved) entry->offset = offset;
    groups.by_offset = std::move(moved);
    groups.dead_records = groups.being_removed.size();
    return true;
}

bool group_file_rewrite(const std::function<bool(gdat&)>& change) {
    if (!lib_exists(group_file_path())) return true;
    file_replacement changed = group_file_replacement();
    changed.write(record_head({file_version}));
    bool ok = true;
    const bool whole = group_file_read([&](std::string_view record, int64_t) {
        gdat group = gdat_decode(record);
        // After the first failure no more records are changed, and the result is not committed.
        ok = ok && change(group);
        changed.write(gdat_encode(group));
    });
    return whole && ok && changed.commit();
}
