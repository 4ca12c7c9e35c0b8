// The member lists: their files, and what is kept of them in memory. Every look at a restricted discussion group asks
// whether somebody is a member, and a search looks at all. So that is known of far more groups than the whole lists.
#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <utility>

#include "base/bytes.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "user_groups/ugroup.h"
#include "web/lang.h"

namespace {

// Files of version 5 and 6 are read alike, and umembers_save writes 5. The binary form is only
// read here.
constexpr int text_version = 5, newest_text_version = 6, binary_version = 4;
// A record is 32 bytes of display, then three big-endian numbers of 4 bytes (host id, user id,
// flags). That makes 44, and the last 4 bytes are not looked at.
constexpr size_t binary_record_size = 48, binary_display_size = 32;
// Both limits are tested before something is added, so the last list may carry a count past its
// limit. The next addition then empties that whole cache.
constexpr size_t max_cached_members = 200'000;
constexpr size_t max_known_users = 3'000'000;  // of 12 bytes
constexpr size_t known_group_cost = 10;        // what an empty group takes, in users

// cached_members has to equal the sum of the sizes of these lists. Whatever adds or erases one
// must change both.
std::map<int, umember_list> cached;
size_t cached_members = 0;

struct known_user {
    int hid, uid;
    uint32_t flags;

    std::pair<int, int> id() const { return {hid, uid}; }
};
std::unordered_map<int, std::vector<known_user>> known_users;  // by group, in the order of their ids
size_t known_users_count = 0;

std::string members_file(int ugid, const char* name) {
    return file_root(str_format("ugroups/u%dxxxx/u%dxx/%d/%s", ugid / 10000, ugid / 100, ugid, name));
}

// Splits "hid:uid:flags:display" at its first three colons only, so a display may hold colons
// itself: "3:17:1:Ann: home" gives 3, 17, 1 and "Ann: home". A line with fewer colons gives
// nothing, and read_text skips it.
std::optional<umember> ugroup_member_decode(std::string_view line) {
    int numbers[3];
    for (int& number : numbers) {
        const text_halves field = str_cut(line, ':');
        if (!field.found) return {};
        number = str_to_int(field.before);
        line = field.after;
    }
    return umember_create(numbers[0], numbers[1], line, uint32_t(numbers[2]));
}

std::nullopt_t wrong_version(int version) {
    emsg("Invalid umembers file vesrion (%d != %d)\n", version, text_version);
    return std::nullopt;
}

std::optional<umember_list> read_text(const std::string& path) {
    line_reader lines(path);
    const int version = str_to_int(lines.next().value_or(""));
    if (version < text_version || version > newest_text_version) return wrong_version(version);
    umember_list list;
    while (const auto line = lines.next())
        if (std::optional<umember> member = ugroup_member_decode(*line)) list.add(std::move(*member));
    // A list that broke off halfway counts as unreadable. Otherwise the members after the break
    // would seem to have left, and the next save would make that lasting.
    if (lines.failed()) return {};
    return list;
}

std::optional<umember_list> read_binary(const std::string& path) {
    const std::optional<std::string> bytes = lib_file_read(path);
    if (!bytes) return {};
    const int version = bytes->size() < 4 ? 0 : int(get_be32(bytes->data()));
    if (version != binary_version) return wrong_version(version);
    umember_list list;
    // An incomplete record at the end is left out: 100 bytes hold two records (4 + 2 * 48), and so
    // do 110.
    for (size_t at = 4; at + binary_record_size <= bytes->size(); at += binary_record_size) {
        const char *record = bytes->data() + at, *numbers = record + binary_display_size;
        // A display may fill all 32 bytes without a closing zero, hence strnlen.
        list.add(umember_create(int32_t(get_be32(numbers)), int32_t(get_be32(numbers + 4)),
                                {record, strnlen(record, binary_display_size)}, get_be32(numbers + 8)));
    }
    return list;
}

// The first of these files that exists decides. If it cannot be read the group has no list, and
// the later names are not tried in its place.
std::optional<umember_list> read_members(int ugid) {
    for (const char* name : {"members.txt", "members.old"})
        if (const std::string path = members_file(ugid, name); lib_exists(path)) return read_text(path);
    const std::string path = members_file(ugid, "members.dat");
    return lib_exists(path) ? read_binary(path) : std::nullopt;
}

void forget_lists() {
    cached.clear();
    cached_members = 0;
}

void forget_users() {
    known_users.clear();
    known_users_count = 0;
}

// Takes off exactly what remember and remember_users added, known_group_cost included, or the
// counts would drift away from what is held.
void forget_group(int ugid) {
    if (const auto found = cached.find(ugid); found != cached.end()) {
        cached_members -= found->second.size();
        cached.erase(found);
    }
    if (const auto found = known_users.find(ugid); found != known_users.end()) {
        known_users_count -= found->second.size() + known_group_cost;
        known_users.erase(found);
    }
}

// The group must not be in the cache yet, or its members would be counted twice. Both callers see
// to that. Emptying the cache here ends every pointer that ugroup_members_get gave out before.
const umember_list* remember(int ugid, umember_list list) {
    if (cached_members > max_cached_members) forget_lists();
    cached_members += list.size();
    return &(cached[ugid] = std::move(list));
}

// Keeps only real users, those with a positive id. The sort is stable, so of two entries with the
// same id the earlier one in the list is found. A group with 5 users counts as 15, an empty one as
// 10.
const std::vector<known_user>& remember_users(int ugid, const umember_list& list) {
    if (known_users_count > max_known_users) forget_users();
    std::vector<known_user> users;
    for (const umember& member : list)
        if (member.uid > 0) users.push_back({member.hid, member.uid, member.flags});
    std::ranges::stable_sort(users, {}, &known_user::id);
    users.shrink_to_fit();
    known_users_count += users.size() + known_group_cost;
    return known_users[ugid] = std::move(users);
}

}  // namespace

// Members from outside all share outside_uid, so the mail address in the display tells them apart.
// For them `hid` is ignored, for the others `display` is.
const umember* umember_list::find(int hid, int uid, std::string_view display) const {
    const auto in = [&](const auto& index, const auto& key) {
        const auto found = index.find(key);
        return found == index.end() ? nullptr : &members_[found->second];
    };
    return uid == outside_uid ? in(by_address_, lib_extract_email(display)) : in(by_id_, std::pair(hid, uid));
}

umember* umember_list::find(int hid, int uid, std::string_view display) {
    return const_cast<umember*>(std::as_const(*this).find(hid, uid, display));
}

// The indexes hold positions, not pointers, and so survive the growth of the vector. The returned
// reference does not: it is good until the next add. A member's ids, or an outside member's
// address, must not be changed through it, since the index keeps the old key.
umember& umember_list::add(umember member) {
    if (member.uid == outside_uid)
        by_address_.emplace(lib_extract_email(member.display), members_.size());
    else
        by_id_.emplace(std::pair(member.hid, member.uid), members_.size());
    return members_.emplace_back(std::move(member));
}

// The display ends at the first line break, because in members.txt each member is one line:
// "Ann\nLee" becomes "Ann".
umember umember_create(int hid, int uid, std::string_view display, uint32_t flags) {
    return {hid, uid, stringwidth(str_until(display, "\r\n"), umember_max_display), flags};
}

umember ugroup_create_default_member() {
    return umember_create(host_id(), umember_default_uid, lang_get("New Members"), umember_flag::receive);
}

umember_list ugroup_create_temp_members(int hid, int uid, std::string_view display) {
    umember_list list;
    list.add(ugroup_create_default_member());
    if (uid > 0) list.add(umember_create(hid, uid, display, umember_flag::of_creator));
    return list;
}

// The pointer leads into the cache, so use it before anything loads or saves another list. Null
// means that there is no readable list. That is not remembered, and the next call goes to the disk
// again.
const umember_list* ugroup_members_get(int ugid) {
    if (const auto found = cached.find(ugid); found != cached.end()) return &found->second;
    std::optional<umember_list> list = ugid > 0 ? read_members(ugid) : std::nullopt;
    return list ? remember(ugid, std::move(*list)) : nullptr;
}

// Asks the small table first, which may still know a group whose whole list was dropped. Nothing
// is the answer both for a stranger and for a list that cannot be read.
std::optional<uint32_t> ugroup_user_flags(int ugid, int hid, int uid) {
    const auto known = known_users.find(ugid);
    const umember_list* list = known == known_users.end() ? ugroup_members_get(ugid) : nullptr;
    if (known == known_users.end() && !list) return {};
    const std::vector<known_user>& users = list ? remember_users(ugid, *list) : known->second;
    const auto user = std::ranges::lower_bound(users, std::pair(hid, uid), {}, &known_user::id);
    return user != users.end() && user->id() == std::pair(hid, uid) ? std::optional(user->flags) : std::nullopt;
}

// Writes the list without deleted members and without those beyond ugroup_max_members, and clears
// the changed flag. This happens in copies, so the caller's list keeps its flags and its deleted
// entries.
bool umembers_save(int ugid, const umember_list& list) {
    umember_list kept;
    std::string text = std::to_string(text_version) + '\n';
    for (umember member : list) {
        if ((member.flags & umember_flag::deleted) || kept.size() == ugroup_max_members) continue;
        member.flags &= ~umember_flag::changed;
        str_appendf(text, "%d:%d:%d:%s\n", member.hid, member.uid, int(member.flags), member.display.c_str());
        kept.add(std::move(member));
    }
    const std::string path = members_file(ugid, "members.txt");
    // A group without members has no members.txt. It is a success as well when there was none to
    // remove.
    if (kept.size() == 0) {
        forget_group(ugid);
        return mem_remove(path) || !lib_exists(path);
    }
    if (!lib_exists(path)) lib_mkdir(path);
    // On failure the caches are left alone and still show the list from before.
    if (!file_replace(path, text, {.temp_path = members_file(ugid, "members.new")})) return false;
    // This also drops the group's known users, whose flags may be outdated. ugroup_user_flags
    // builds them again when asked.
    forget_group(ugid);
    remember(ugid, std::move(kept));
    return true;
}

void umembers_cache_free() {
    forget_lists();
    forget_users();
}

// Gives copies, which stay good when the cache is emptied. Entries for nested groups are left out
// and not followed. A missing group or list gives an empty result, just like a group where nobody
// receives.
std::vector<std::pair<int, int>> ugroup_receiving_users(int ugid) {
    std::vector<std::pair<int, int>> users;
    const umember_list* members = ugroup_get(ugid) ? ugroup_members_get(ugid) : nullptr;
    if (!members) return users;
    for (const umember& member : *members)
        if (member.uid > 0 && member.receives() && !(member.flags & umember_flag::nested_group))
            users.emplace_back(member.hid, member.uid);
    return users;
}
