// group_index.h: all groups, ours and those of other servers: in memory, and in step with groups.dat.
//
// Reading never touches the disk. To change a group, take a copy, change it and give it back:
//
//     if (std::optional<gdat> group = group_getrec(host_id(), gid)) {
//         group->days = 30;
//         if (!group_setrec(*group)) ...
//     }
//
// A pointer that comes from here is good until a group is deleted or the file compacted, and sees every change made
// meanwhile. Another server's group that its owner has deleted stays until the next compaction, with
// group_isdeleted; the finders, searches and scans pass over it.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "discussions/group_record.h"

void group_init();  // reads groups.dat
void gindex_free_all();

// ---- By id

std::optional<gdat> group_getrec(int hid, int gid);
const gdat* group_getrec_fast(int hid, int gid);  // no copy; null when there is no such group
const gdat* group_local(int gid);                 // the same for one of ours

// ---- Writing. False: unknown group, or the disk refused; then memory and file are as they were.

// An unchanged record is neither written nor sent. With `tell`, the other servers hear of the change.
[[nodiscard]] bool group_setrec(const gdat& group);
[[nodiscard]] bool group_setrec2(const gdat& group, bool tell);
// One that may be new. A master refuses that of a slave who is at his limit, and tells him "group_rejected".
[[nodiscard]] bool group_addrec(const gdat& group);
bool group_send_to_other_servers(int hid, int gid, bool update_only);  // false: unknown

// ---- By name. Of several, the one that was written last. Titles are compared exactly, news names in any case.
// `except_gid` is one of ours that is passed over.

std::optional<gdat> group_find_full_title(std::string_view title, bool include_remote);
std::optional<gdat> group_find_just_title(std::string_view title, bool include_remote, int except_gid = -1);
std::optional<gdat> group_find_nntp_title(std::string_view name, bool include_remote, int except_gid = -1);  // not ""

// ---- All of them

std::vector<const gdat*> gindex_get(bool local);  // ours or all others', newest first
std::vector<int> group_local_gids();              // oldest first: for a walk in turns, which finds each anew
int gindex_count_of_host(int hid);                // without the deleted
int get_groups_used_by(int hid);                  // the world-wide ones of a server

struct group_counts {
    int chats = 0, discussions = 0, worldwide = 0;
    int64_t items = 0;  // in the discussions
};
const group_counts& group_local_counts();
uint64_t group_change_count();  // rises whenever a group is added, changed or deleted

// A scan in file order that can be put down and taken up again, of all servers' groups:
//     for (int64_t at = group_scan_start; const gdat* group = group_scan_next(at);) ...
// After its end, the position gives only groups that have been added since.
constexpr int64_t group_scan_start = 4;
const gdat* group_scan_next(int64_t& position);

// ---- The other servers

// How they are told of a group. The link between the servers, which stands above, names its functions in one static
// object (federation/link_groups.cpp).
struct group_link {
    void (*send)(const gdat& group);          // the whole record
    void (*send_update)(const gdat& group);   // only its counters, and whether it is up to date or deleted
    void (*tell_rejected)(int hid, int gid);  // its server has too many
    std::optional<int> (*allowance)(int hid);
};
struct group_link_is {  // as command_table in web/chains.h
    explicit group_link_is(const group_link& link);
};
void group_tell_rejected(int hid, int gid);
std::optional<int> group_allowance(int hid);  // world-wide groups; nothing while we cannot ask the master

// ---- The steps of group_delete, group_trim_empty and group_change_hid

// Takes a group whose record says that it is deleted out of memory. One of ours is then "being removed" until
// gindex_removal_done: its record stays in the file, so that the next start can finish what a stop has cut short.
void gindex_remove_one(int hid, int gid);
std::vector<gdat> gindex_being_removed();
void gindex_removal_done(int gid);

// Compacts groups.dat: daily, and when very many groups were deleted since. On failure it stays as it was.
bool group_deleted_remove();
// Before group_init: passes every record of the file through `change`, and keeps the result unless that fails.
bool group_file_rewrite(const std::function<bool(gdat&)>& change);
