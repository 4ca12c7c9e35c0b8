#include "users/friends.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "gateways/gateways.h"
#include "users/guest.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/online_servers.h"
#include "users/user_create.h"
#include "users/user_notices.h"
#include "users/user_prefs.h"
#include "users/user_table.h"

namespace {

constexpr int contact_precision_s = 60;
constexpr int64_t day_s = 24 * 60 * 60;

// ---- The three files

constexpr std::string_view version_line = "100";

struct list_file {
    std::string_view name;
    std::string (*encode)(const friend_entry& entry);
    std::optional<friend_entry> (*decode)(std::string_view line);
};

std::string contact_encode(const friend_entry& e) {
    return str_format("%d|%d|%u|%d|%u|%d|%d|%d|%s|%s", e.hid, e.uid, e.flags, e.hot_key, uint32_t(e.last_contacted),
                      e.by_ugroup, e.spare, e.subscribed, lib_string_encode(e.display).c_str(),
                      lib_string_encode(e.address).c_str());
}

std::optional<friend_entry> contact_decode(std::string_view line) {
    std::vector<std::string> fields = lib_fields_decode(line, '|');
    if (fields.size() < 9) return {};
    fields.resize(10);
    return friend_entry{.hid = str_to_int(fields[0]),
                        .uid = str_to_int(fields[1]),
                        .display = std::move(fields[8]),
                        .address = std::move(fields[9]),
                        .flags = uint32_t(str_to_int64(fields[2])),
                        .hot_key = str_to_int(fields[3]),
                        .last_contacted = uint32_t(str_to_int64(fields[4])),
                        .by_ugroup = str_to_int(fields[5]),
                        .spare = str_to_int(fields[6]),
                        .subscribed = str_to_int(fields[7])};
}

std::string ugroup_encode(const friend_entry& e) {
    return str_format("%d|%d|%d|0|0|%s", e.hid, e.uid, int(e.flags), lib_string_encode(e.display).c_str());
}

std::optional<friend_entry> ugroup_decode(std::string_view line) {
    const std::vector<std::string> fields = lib_fields_decode(line, '|');
    if (fields.size() < 6) return {};
    return user_list2_create_entry(str_to_int(fields[0]), str_to_int(fields[1]), uint32_t(str_to_int64(fields[2])),
                                   fields[5]);
}

constexpr list_file friends_file{"friends.dat", contact_encode, contact_decode};
constexpr list_file ignore_file{"ignore.dat", contact_encode, contact_decode};
constexpr list_file ugroups_file{"ugroups.dat", ugroup_encode, ugroup_decode};

// Nothing when there is a file that cannot be read, and so must not be replaced.
std::optional<friend_list> list_load(const list_file& file, int uid) {
    const std::string path = file_user_file(uid, file.name);
    line_reader lines(path);
    if (const auto version = lines.next(); version && *version != version_line) {
        emsg("%s is not a list of version %s\n", path.c_str(), version_line.data());
        return {};
    }
    friend_list list;
    while (const auto line = lines.next())
        if (std::optional<friend_entry> entry = file.decode(*line)) list.push_back(std::move(*entry));
    if (lines.failed()) return {};
    return list;
}

// Every delivery asks about the lists of its recipient and its sender. Those of users who are not logged in are kept
// for the rest of the second, so that a run of deliveries reads each once.
struct {
    time_t second = 0;
    size_t contacts = 0;
    std::map<std::pair<int, const list_file*>, friend_list> lists;
} recently_read;

constexpr size_t max_contacts_kept = 50'000;  // about 10 MB

// Good until the next call.
const friend_list& list_to_ask(const list_file& file, friend_list loggedin_entry::*held, int uid) {
    if (const loggedin_entry* session = user_find_online(uid)) return session->*held;
    const time_t now = time_now();
    if (std::exchange(recently_read.second, now) != now || recently_read.contacts > max_contacts_kept) {
        recently_read.lists.clear();
        recently_read.contacts = 0;
    }
    const auto [place, is_new] = recently_read.lists.try_emplace({uid, &file});
    if (is_new) {
        place->second = list_load(file, uid).value_or(friend_list());
        recently_read.contacts += place->second.size();
    }
    return place->second;
}

bool list_store(const list_file& file, int uid, std::span<const friend_entry> list) {
    recently_read.lists.erase({uid, &file});
    std::string text = std::string(version_line) + '\n';
    for (const friend_entry& entry : list) text.append(file.encode(entry)).push_back('\n');
    const std::string path = file_user_file(uid, file.name);
    if (!lib_exists(path)) lib_mkdir(path);
    return kalto_disk_takes_file(path, std::ssize(text)) && file_replace(path, text);
}

bool list_change_hid(const list_file& file, int uid, int old_hid, int new_hid) {
    std::optional<friend_list> list = list_load(file, uid);
    if (!list) return false;
    bool changed = false;
    for (friend_entry& each : *list) {
        if (each.hid != old_hid) continue;
        each.hid = new_hid;
        changed = true;
    }
    return !changed || list_store(file, uid, *list);
}

// ---- The session's copy

using user_ids = std::set<std::pair<int, int>>;

user_ids users_in(const friend_list& list) {
    user_ids ids;
    for (const friend_entry& each : list)
        if (each.uid != outside_uid) ids.emplace(each.hid, each.uid);
    return ids;
}

void watch_instead(int uid, const user_ids& before, const user_ids& after) {
    for (const auto& [friend_hid, friend_uid] : after) {
        if (before.contains({friend_hid, friend_uid})) continue;
        user_state_add_interest(friend_hid, friend_uid);
        local_online_add_interest(uid, friend_hid, friend_uid);
    }
    for (const auto& [friend_hid, friend_uid] : before) {
        if (after.contains({friend_hid, friend_uid})) continue;
        user_state_del_interest(friend_hid, friend_uid);
        local_online_del_interest(uid, friend_hid, friend_uid);
    }
}

bool same_contact(const friend_entry& a, const friend_entry& b) {
    return a.hid == b.hid && a.uid == b.uid && a.address == b.address && a.display == b.display;
}

// The gateways save the list themselves to note a subscription, so they hear only of other changes.
void session_take_friends(int uid, friend_list list) {
    loggedin_entry* session = user_find_online(uid);
    if (!session) return;
    std::swap(session->friends, list);
    if (std::equal(list.begin(), list.end(), session->friends.begin(), session->friends.end(), same_contact)) return;
    watch_instead(uid, users_in(list), users_in(session->friends));
    user_tell_friends_reload(uid);
    user_friends_changed(uid);
}

// ---- The list as it is shown

bool is_long_absent(const friend_entry& entry, int64_t longest_s) {
    if (entry.uid == outside_uid || time_now() - entry.last_contacted <= longest_s) return false;
    return user_state_get(entry.hid, entry.uid) == presence_offline &&
           user_state_get_online_ago(entry.hid, entry.uid) > longest_s;
}

// He stays on the list, to be seen when he comes, but is a stranger. Guests have each other on new lists of their own.
bool is_of_earlier_guest(int owner, const friend_entry& entry) {
    return !user_had_account(entry.hid, entry.uid, entry.last_contacted) &&
           !uinfo_is_guest(uinfo_find(host_id(), owner));
}

void erase_contact(friend_list& list, int hid, int uid) {
    std::erase_if(list, [&](const friend_entry& each) { return friend_is(each, hid, uid, ""); });
}

}  // namespace

// ---- Lists in memory

friend_entry friend_temp_create2(int hid, int uid, std::string_view display, std::string_view address) {
    friend_entry entry;
    entry.hid = hid;
    entry.uid = uid;
    entry.display = display;
    entry.address = address;
    entry.last_contacted = time_now();
    return entry;
}

friend_entry friend_of_user(const Uinf& user) {
    return friend_temp_create2(user.hid, user.uid, uinfo_display_guest_translate(user), cmd_full_username2(user));
}

friend_entry user_list_create_entry(int hid, int uid, std::string_view display) {
    return friend_temp_create2(hid, uid, display, "");
}

friend_entry user_list2_create_entry(int hid, int ugid, uint32_t flags, std::string_view name) {
    friend_entry entry = user_list_create_entry(hid, ugid, name);
    entry.flags = flags;
    return entry;
}

bool friend_is(const friend_entry& entry, int hid, int uid, std::string_view address) {
    return user_list_find({&entry, 1}, hid, uid, address);
}

bool friend_is_gone(const friend_entry& entry) {
    if (entry.uid <= 0) return false;
    const Uinf* user = uinfo_find(entry.hid, entry.uid, true);
    return user ? uinfo_gone(user) : entry.hid == host_id();
}

const friend_entry* user_list_find(std::span<const friend_entry> list, int hid, int uid, std::string_view address) {
    const std::string wanted = uid == outside_uid ? lib_extract_email(address) : "";
    const auto found = std::ranges::find_if(list, [&](const friend_entry& each) {
        if (each.uid != uid) return false;
        return uid == outside_uid ? equal_nocase(lib_extract_email(each.address), wanted) : each.hid == hid;
    });
    return found == list.end() ? nullptr : &*found;
}

friend_entry* user_list_find(friend_list& list, int hid, int uid, std::string_view address) {
    return const_cast<friend_entry*>(user_list_find(std::span<const friend_entry>(list), hid, uid, address));
}

contact_set::contact_set(std::span<const friend_entry> list) {
    for (const friend_entry& each : list) add(each);
}

bool contact_set::add(const friend_entry& entry) {
    if (entry.uid != outside_uid) return contacts_.emplace(entry.hid, entry.uid, "").second;
    return contacts_.emplace(0, outside_uid, str_lower(lib_extract_email(entry.address))).second;
}

void user_list_set2(friend_list& list, friend_entry entry) {
    if (friend_entry* old = user_list_find(list, entry.hid, entry.uid, entry.address))
        *old = std::move(entry);
    else
        list.push_back(std::move(entry));
}

void friends_list_add(friend_list& list, int hid, int uid, std::string_view display, std::string_view address) {
    friend_entry* old = user_list_find(list, hid, uid, address);
    if (!old) return list.push_back(friend_temp_create2(hid, uid, display, address));
    if (!(old->flags & friend_renamed)) old->display = display;
    if (!address.empty()) old->address = address;
}

// ---- Friends

friend_list user_friends_read(int uid) {
    return list_load(friends_file, uid).value_or(friend_list());
}

friend_list user_friends_begin(int uid) {
    friend_list list = user_friends_read(uid);
    if (std::erase_if(list, friend_is_gone) > 0 && !list_store(friends_file, uid, list))
        wmsg("Deleted users stay on the list of friends of user %d\n", uid);
    return list;
}

friend_list* user_friends_read2(int uid) {
    loggedin_entry* session = user_find_online(uid);
    return session ? &session->friends : nullptr;
}

friend_list user_friends_current(int uid) {
    const friend_list* held = user_friends_read2(uid);
    return held ? *held : user_friends_read(uid);
}

bool user_is_friend(int uid, int friend_hid, int friend_uid, std::string_view address) {
    const friend_entry* entry =
        user_list_find(list_to_ask(friends_file, &loggedin_entry::friends, uid), friend_hid, friend_uid, address);
    return entry && !is_of_earlier_guest(uid, *entry);
}

std::string friend_shown_name(int uid, const friend_entry& entry) {
    const bool follows = !(entry.flags & friend_renamed) && user_value_true(uid, "update_friend_names");
    const Uinf* user = follows ? uinfo_find(entry.hid, entry.uid) : nullptr;
    if (user) return uinfo_display_guest_translate(user);
    const std::string heard = follows ? user_state_get_name(entry.hid, entry.uid) : "";
    return heard.empty() ? entry.display : heard;
}

// Made anew each time: names change, and the absent come back, without a word to the list.
friend_list user_get_sorted_friends(int uid, bool with_hidden) {
    friend_list list = user_friends_current(uid);
    if (!with_hidden && user_value_true(uid, "hide_aged_friends")) {
        const int64_t longest_s = day_s * user_value_int(uid, "hide_aged_friends_time");
        std::erase_if(list, [&](const friend_entry& each) { return is_long_absent(each, longest_s); });
    }
    for (friend_entry& each : list) each.display = friend_shown_name(uid, each);
    std::stable_sort(list.begin(), list.end(),
                     [](const friend_entry& a, const friend_entry& b) { return strcmpnc(a.display, b.display) < 0; });
    return list;
}

bool user_friends_write(int uid, friend_list list) {
    if (!list_store(friends_file, uid, list)) return false;
    session_take_friends(uid, std::move(list));
    return true;
}

bool user_friends_change(int uid, const std::function<void(friend_list&)>& change) {
    std::optional<friend_list> list = list_load(friends_file, uid);
    if (!list) return false;
    change(*list);
    return user_friends_write(uid, std::move(*list));
}

bool user_friends_add(int uid, int friend_hid, int friend_uid, std::string_view display, std::string_view address) {
    return user_friends_change(
        uid, [&](friend_list& list) { friends_list_add(list, friend_hid, friend_uid, display, address); });
}

bool user_friends_del(int uid, int friend_hid, int friend_uid) {
    return user_friends_change(uid, [&](friend_list& list) { erase_contact(list, friend_hid, friend_uid); });
}

friends_batch user_add_friends_begin(int uid) {
    return {uid, {}};
}

void user_add_friends_do_one(friends_batch& batch, int hid, int uid, std::string_view display,
                             std::string_view address) {
    batch.wanted.push_back(friend_temp_create2(hid, uid, display, address));
}

bool user_add_friends_end(const friends_batch& batch, size_t longest) {
    std::optional<friend_list> list = list_load(friends_file, batch.uid);
    if (!list) return false;
    contact_set known(*list);
    friend_list added;
    for (const friend_entry& each : batch.wanted)
        if (list->size() + added.size() < longest && known.add(each)) added.push_back(each);
    if (added.empty()) return true;
    list->insert(list->end(), added.begin(), added.end());
    if (!user_friends_write(batch.uid, std::move(*list))) return false;
    for (const friend_entry& each : added)
        user_add_friend_xmsg(host_id(), batch.uid, each.hid, each.uid, each.display, each.address);
    return true;
}

void user_friend_contacted(int uid, int friend_hid, int friend_uid, std::string_view address, time_t when) {
    const friend_entry* known =
        user_list_find(list_to_ask(friends_file, &loggedin_entry::friends, uid), friend_hid, friend_uid, address);
    if (!known || is_of_earlier_guest(uid, *known)) return;
    if (std::abs(when - known->last_contacted) < contact_precision_s) return;
    const bool noted = user_friends_change(uid, [&](friend_list& list) {
        if (friend_entry* entry = user_list_find(list, friend_hid, friend_uid, address)) entry->last_contacted = when;
    });
    if (!noted) wmsg("The last contact of user %d could not be noted\n", uid);
}

void user_reload_friends(int uid) {
    if (!user_find_online(uid)) return;
    if (std::optional<friend_list> list = list_load(friends_file, uid)) session_take_friends(uid, std::move(*list));
    user_tell_friends_reload(uid);
    user_xmsg_add2(host_id(), uid, 0, "reload_friends", "reload_friends", true);
}

void user_friends_changed(int uid) {
    user_notices.friends_changed(uid);
}

bool user_friends_change_hid(int uid, int old_hid, int new_hid) {
    return list_change_hid(friends_file, uid, old_hid, new_hid) && list_change_hid(ignore_file, uid, old_hid, new_hid);
}

int friend_state_get(int uid, int friend_hid, int friend_uid, std::string_view address) {
    if (friend_uid == outside_uid) return gateways_contact_state(uid, address);
    return user_state_get(friend_hid, friend_uid);
}

std::string cmd_friend_data_msg2(int hid, int uid, std::string_view display, std::string_view full_name,
                                 int client_version) {
    const bool is_user = uid != outside_uid;
    std::string line = str_format("%d:%d:%s:%d:%d:%s", hid, uid, lib_string_encode(display).c_str(),
                                  is_user ? user_state_get(hid, uid) : presence_offline,
                                  is_user ? user_state_get_online_ago(hid, uid) : online_ago_unknown,
                                  lib_string_encode(full_name).c_str());
    if (client_version >= version_24c()) line += ':' + lib_string_encode(user_state_get_status_message(hid, uid, true));
    return line;
}

// ---- Those whom he ignores

friend_list user_ignore_read(int uid) {
    return list_load(ignore_file, uid).value_or(friend_list());
}

bool user_ignore_change(int uid, const std::function<void(friend_list&)>& change) {
    std::optional<friend_list> list = list_load(ignore_file, uid);
    if (!list) return false;
    change(*list);
    if (!list_store(ignore_file, uid, *list)) return false;
    if (loggedin_entry* session = user_find_online(uid)) session->ignore = std::move(*list);
    return true;
}

bool user_is_ignoring(int uid, int other_hid, int other_uid, std::string_view display) {
    return ini_true(setting::ignore_users_enabled) &&
           user_list_find(list_to_ask(ignore_file, &loggedin_entry::ignore, uid), other_hid, other_uid, display);
}

// ---- His user groups

friend_list user_ugroups_read(int uid) {
    return list_load(ugroups_file, uid).value_or(friend_list());
}

bool user_ugroups_save(int uid, std::span<const friend_entry> list) {
    return list_store(ugroups_file, uid, list.first(std::min(list.size(), max_user_ugroups)));
}

std::optional<friend_entry> user_ugroup_find(int uid, int hid, int ugid) {
    const friend_list list = user_ugroups_read(uid);
    const friend_entry* entry = user_list_find(list, hid, ugid);
    return entry ? std::optional(*entry) : std::nullopt;
}

bool user_ugroup_set(int uid, int hid, int ugid, uint32_t flags, std::string_view name, bool first) {
    std::optional<friend_list> list = list_load(ugroups_file, uid);
    if (!list) return false;
    friend_entry entry = user_list2_create_entry(hid, ugid, flags, name);
    if (friend_entry* old = user_list_find(*list, hid, ugid)) {
        *old = std::move(entry);
    } else {
        const size_t places = hid == host_id() ? max_user_ugroups : max_foreign_ugroups;
        if (list->size() >= places) return false;
        list->insert(first ? list->begin() : list->end(), std::move(entry));
    }
    return user_ugroups_save(uid, *list);
}

bool user_ugroup_del(int uid, int hid, int ugid) {
    std::optional<friend_list> list = list_load(ugroups_file, uid);
    if (!list) return false;
    erase_contact(*list, hid, ugid);
    return user_ugroups_save(uid, *list);
}

bool user_ugroups_change_hid(int uid, int old_hid, int new_hid) {
    return list_change_hid(ugroups_file, uid, old_hid, new_hid);
}
