// ugroup.h: the user groups of this server: named lists of recipients, each member with rights of his own.
//
// Owns ugroups.dat, whose records are all held in memory, and each group's members.txt, of which the recently used
// are (docs/formats.md). It checks no right (ugroup_rights.h) and tells nobody (ugroup_sync.h). Every change is false
// when the disk refuses, and has then changed nothing.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/reserved_ids.h"

// ---- Groups

namespace ugroup_flag {
constexpr uint32_t is_public = 1 << 0;             // somebody other than the owner sees or finds it
constexpr uint32_t non_members_can_find = 1 << 1;  // and may join, and have the default member's rights
constexpr uint32_t is_auto_sub = 1 << 2;
constexpr uint32_t deleted = 1 << 3;
constexpr uint32_t is_add_friends = 1 << 4;               // its receivers become each other's friends
constexpr uint32_t is_restricted_communication = 1 << 5;  // its receivers may write only to its members
}  // namespace ugroup_flag

constexpr size_t ugroup_max_name = 199;

struct ugroup {
    std::string name;
    int hid = 0, ugid = 0;  // ugid is 0 until it is stored
    uint32_t flags = 0;
    uint32_t reserved = 0;
    int creator = 0;  // the owner, a user of this server; below 1 for none

    bool operator==(const ugroup&) const = default;
};

const ugroup* ugroup_get(int ugid);         // null when there is none; good until that group is deleted or compacted
const std::map<int, ugroup>& ugroup_all();  // by id
std::string ugroup_display(int ugid);       // its name; "" when there is none
ugroup ugroup_create_temp(std::string_view name);
[[nodiscard]] bool ugroup_set(const ugroup& group);  // one that is stored; with the flag `deleted` it is gone at once
[[nodiscard]] bool ugroup_add(const ugroup& group);  // or a new one, whose id comes from ugroup_next_id
int ugroup_next_id();                                // never the same twice; 0 when the disk refuses

// ---- Members

namespace umember_flag {
constexpr uint32_t receive = 1 << 0;
constexpr uint32_t can_see = 1 << 1;  // the group stands in his own list
constexpr uint32_t can_find = 1 << 2;
constexpr uint32_t can_send_to = 1 << 3;
constexpr uint32_t can_view_members = 1 << 4;
constexpr uint32_t can_change_receive = 1 << 5;
constexpr uint32_t can_remove_self = 1 << 6;
constexpr uint32_t can_change_ugroup = 1 << 8;
constexpr uint32_t nested_group = 1 << 9;  // the member is a user group, and uid is its id
constexpr uint32_t changed = 1 << 10;      // these two are marks of an edit, and never stored
constexpr uint32_t deleted = 1 << 11;
constexpr uint32_t personal = 1 << 12;  // the group is a list that only he knows of
constexpr uint32_t creator = 1 << 13;

constexpr uint32_t of_creator =
    can_see | can_find | can_send_to | can_view_members | can_change_receive | can_change_ugroup | creator;
}  // namespace umember_flag

constexpr uint32_t with_flags(uint32_t flags, uint32_t which, bool on) {
    return on ? flags | which : flags & ~which;
}

constexpr int umember_default_uid = 0;  // his flags are those of strangers and newcomers; he receives nothing
constexpr size_t umember_max_display = 99;
constexpr size_t ugroup_max_members = 10'000;

struct umember {
    int hid = 0, uid = 0;
    std::string display;  // of one who is only an address, that address
    uint32_t flags = 0;

    bool receives() const { return (flags & umember_flag::receive) && uid != umember_default_uid; }
};

// Members in the order of their file, found without a search.
class umember_list {
public:
    auto begin() const { return members_.begin(); }
    auto end() const { return members_.end(); }
    auto begin() { return members_.begin(); }  // through these, change only flags
    auto end() { return members_.end(); }
    size_t size() const { return members_.size(); }

    // Addresses are told apart by `display`, whatever their hid; all others by their ids.
    const umember* find(int hid, int uid, std::string_view display = "") const;
    umember* find(int hid, int uid, std::string_view display = "");
    umember& add(umember member);  // at the end

private:
    std::vector<umember> members_;
    std::map<std::pair<int, int>, size_t> by_id_;
    std::map<std::string, size_t> by_address_;
};

umember umember_create(int hid, int uid, std::string_view display, uint32_t flags);  // cuts the display to one line
umember ugroup_create_default_member();
umember_list ugroup_create_temp_members(int hid, int uid, std::string_view display);  // default member and owner

// Null when the group has no list that can be read. Good until the next call of this or of umembers_save.
const umember_list* ugroup_members_get(int ugid);
// The flags of a member who is a user (uid above 0). Quick for any number of groups.
std::optional<uint32_t> ugroup_user_flags(int ugid, int hid, int uid);
// Host id and user id of those who receive, in their order; no addresses, and no groups within it.
std::vector<std::pair<int, int>> ugroup_receiving_users(int ugid);
// The first ugroup_max_members of those who are not marked as deleted. Saving none removes the file.
[[nodiscard]] bool umembers_save(int ugid, const umember_list& list);

// ---- Life cycle

[[nodiscard]] bool ugroups_change_hid(int old_hid, int new_hid);  // before ugroup_init; may be run again
void ugroup_init();
void ugroup_remove_deleted();  // every minute: compacts the file
void ugroup_free();
void umembers_cache_free();
