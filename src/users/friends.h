// friends.h: the lists that each user of this server keeps: his friends, those whom he ignores, his user groups.
//
// Owns friends.dat, ignore.dat and ugroups.dat (docs/formats.md). A `uid` on its own is that of the list's owner, who
// need not be logged in. Whatever saves a list also brings his session up to date: its copy, whose presence he
// watches, the friends in his frame, the gateways. All changes are false when the disk refuses, and have then changed
// nothing.
#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

struct Uinf;

// The flags of a friend. Those of a user group are its member flags.
constexpr uint32_t friend_tell_online = 1;  // he is announced even when the preferences say that friends are not
constexpr uint32_t friend_tell_offline = 2;
constexpr uint32_t friend_renamed = 4;  // the owner chose the display name, which therefore does not follow his

struct friend_entry {
    int hid = 0;
    int uid = 0;  // outside_uid for a contact who is no user; the group's id in a list of user groups
    std::string display;
    std::string address;  // of a user, his full user name
    uint32_t flags = 0;
    int hot_key = 0;  // the desktop client's
    time_t last_contacted = 0;
    int by_ugroup = 0;  // 1: an ordinary user's user group has put him there
    int spare = 0;
    int subscribed = 0;  // 1: his gateway has confirmed that it reports his presence
};

using friend_list = std::vector<friend_entry>;

constexpr size_t max_contacts = 1000;  // that forms and user groups put on a list of friends or ignored users

// ---- Lists in memory. Users are told apart by their ids, other contacts by their bare addresses in any case.

friend_entry friend_temp_create2(int hid, int uid, std::string_view display,
                                 std::string_view address);  // contacted now
friend_entry friend_of_user(const Uinf& user);               // by the names in his record
friend_entry user_list_create_entry(int hid, int uid, std::string_view display);
friend_entry user_list2_create_entry(int hid, int ugid, uint32_t flags, std::string_view name);

bool friend_is(const friend_entry& entry, int hid, int uid, std::string_view address);
// His account has been deleted, as far as we know: anybody may take his names.
bool friend_is_gone(const friend_entry& entry);
const friend_entry* user_list_find(std::span<const friend_entry> list, int hid, int uid, std::string_view address = "");
friend_entry* user_list_find(friend_list& list, int hid, int uid, std::string_view address = "");

// For asking a list about many.
class contact_set {
public:
    explicit contact_set(std::span<const friend_entry> list);
    bool add(const friend_entry& entry);  // false when the contact is there already

private:
    std::set<std::tuple<int, int, std::string>> contacts_;
};

void user_list_set2(friend_list& list, friend_entry entry);  // in the place of the same contact, else at the end
// One who is there already keeps his flags, and a name that the owner gave him.
void friends_list_add(friend_list& list, int hid, int uid, std::string_view display, std::string_view address);

// ---- Friends

friend_list user_friends_read(int uid);     // from the file; empty without one
friend_list user_friends_begin(int uid);    // the same for a new session: those who are gone leave the list
friend_list* user_friends_read2(int uid);   // the session's; null when he is not logged in
friend_list user_friends_current(int uid);  // the session's, else the file's
bool user_is_friend(int uid, int friend_hid, int friend_uid, std::string_view address);

// The friend's name of today, unless the owner has given him another or wants no names to change.
std::string friend_shown_name(int uid, const friend_entry& entry);
// With those names and sorted by them; without the long absent, if his preferences say so.
friend_list user_get_sorted_friends(int uid, bool with_hidden = false);

[[nodiscard]] bool user_friends_write(int uid, friend_list list);
// Reads, changes and saves. A file that cannot be read is left alone.
[[nodiscard]] bool user_friends_change(int uid, const std::function<void(friend_list&)>& change);
[[nodiscard]] bool user_friends_add(int uid, int friend_hid, int friend_uid, std::string_view display,
                                    std::string_view address);
[[nodiscard]] bool user_friends_del(int uid, int friend_hid, int friend_uid);

// Many with one write, at the end, or none when all are there already. His desktop client is told of each who is new.
struct friends_batch {
    int uid;
    friend_list wanted;
};
friends_batch user_add_friends_begin(int uid);
void user_add_friends_do_one(friends_batch& batch, int hid, int uid, std::string_view display,
                             std::string_view address);
// Those for whom a list of `longest` has no room are left out.
[[nodiscard]] bool user_add_friends_end(const friends_batch& batch, size_t longest = SIZE_MAX);

// When that contact is a friend. The time is kept to the minute, so that a conversation costs few writes.
void user_friend_contacted(int uid, int friend_hid, int friend_uid, std::string_view address, time_t when);

void user_reload_friends(int uid);   // his session reads the file again, and his client is told to ask for the list
void user_friends_changed(int uid);  // tells those who follow his list
[[nodiscard]] bool user_friends_change_hid(int uid, int old_hid, int new_hid);  // in his friends and ignore lists

// The presence of any contact; that of an address is what the owner's gateways know.
int friend_state_get(int uid, int friend_hid, int friend_uid, std::string_view address);
// One friend as the desktop client is told of him (docs/formats.md). Without a line end.
std::string cmd_friend_data_msg2(int hid, int uid, std::string_view display, std::string_view full_name,
                                 int client_version);

// ---- Those whom he ignores

friend_list user_ignore_read(int uid);
[[nodiscard]] bool user_ignore_change(int uid, const std::function<void(friend_list&)>& change);
// Never while the setting ignore_users_enabled is off. A sender who is no user is known by `display`, his address.
bool user_is_ignoring(int uid, int other_hid, int other_uid, std::string_view display);

// ---- His user groups: hid, the group's id, its name as `display`, his member flags

constexpr size_t max_user_ugroups = 1000;
constexpr size_t max_foreign_ugroups = 900;  // beyond these, a list takes only groups of this server

friend_list user_ugroups_read(int uid);
[[nodiscard]] bool user_ugroups_save(int uid, std::span<const friend_entry> list);  // the first max_user_ugroups
std::optional<friend_entry> user_ugroup_find(int uid, int hid, int ugid);
// One that is new to his list comes first, or else last. A full list takes none, and it is false.
[[nodiscard]] bool user_ugroup_set(int uid, int hid, int ugid, uint32_t flags, std::string_view name,
                                   bool first = true);
[[nodiscard]] bool user_ugroup_del(int uid, int hid, int ugid);
[[nodiscard]] bool user_ugroups_change_hid(int uid, int old_hid, int new_hid);
