#include "user_groups/ugroup_sync.h"

#include <algorithm>
#include <deque>
#include <memory>

#include "base/emsg.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/kalto_alert.h"
#include "hosts/host_request.h"
#include "hosts/must_tell.h"
#include "user_groups/ugroup_rights.h"
#include "users/friends.h"
#include "users/loggedin_news.h"
#include "users/user_import.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"

namespace {

constexpr int max_owned_groups = 100;
constexpr size_t max_by_ugroup = 200;  // that ordinary users' groups put on one list of friends

// One queue for all groups, so that of two changes the later is told last.
std::deque<std::function<void()>> queue;

bool is_our_user(const umember& member) {
    return member.hid == host_id() && member.uid > 0 && !(member.flags & umember_flag::nested_group) &&
           uinfo_find(member.hid, member.uid);
}

bool goes_on_receiving(const umember* member) {
    return member && member->receives() && !(member->flags & umember_flag::deleted);
}

const umember* same_in(const umember_list& list, const umember& member) {
    return list.find(member.hid, member.uid, member.display);
}

// ---- Friends

// Whoever edits the group may type any name for a member.
friend_entry as_friend(const umember& member) {
    if (const Uinf* user = uinfo_find(member.hid, member.uid)) return friend_of_user(*user);
    if (member.uid != outside_uid)
        return friend_temp_create2(member.hid, member.uid, member.display, cmd_full_username(member.hid, member.uid));
    return friend_temp_create2(member.hid, member.uid, lib_extract_email_name(member.display),
                               lib_extract_email(member.display));
}

// An ordinary user's group befriends only those who know him, or he could put anybody on anybody's list.
bool takes_part(const ugroup& group, const umember& member) {
    if (ugroup_is_official(group)) return true;
    if (!is_our_user(member)) return false;
    return member.uid == group.creator || user_is_friend(member.uid, host_id(), group.creator, "");
}

std::vector<const umember*> receivers_in(const umember_list& list) {
    std::vector<const umember*> receivers;
    for (const umember& member : list)
        if (goes_on_receiving(&member) && !(member.flags & umember_flag::nested_group)) receivers.push_back(&member);
    return receivers;
}

// Each gets all others, so an ordinary user's group has fewer.
size_t max_friends(const ugroup& group) {
    return ugroup_is_official(group) ? max_contacts : 100;
}

void add_friends(int uid, const friend_list& others, bool is_official) {
    const friend_list listed = user_friends_current(uid);
    const size_t by_ugroup = std::ranges::count(listed, 1, &friend_entry::by_ugroup);
    size_t places = is_official ? max_contacts : max_by_ugroup - std::min(by_ugroup, max_by_ugroup);
    contact_set known(listed);
    friends_batch batch = user_add_friends_begin(uid);
    for (const friend_entry& each : others) {
        if (places == 0) break;
        if ((each.hid == host_id() && each.uid == uid) || !known.add(each)) continue;
        batch.wanted.push_back(each);
        batch.wanted.back().by_ugroup = !is_official;
        places--;
    }
    if (!batch.wanted.empty() && !user_add_friends_end(batch, max_contacts))
        emsg("User %d did not get the members of a user group as friends\n", uid);
}

// ---- The member's own list

bool tell_host(int hid, std::string_view command, int uid, int ugid, uint32_t flags, std::string_view name) {
    return hosts_must_tell(hid, command,
                           sform_fields({{"uid", uid}, {"ugid", ugid}, {"flags", flags}, {"name", name}}));
}

// With `merge`, what he has chosen on his own server stands: a group that he has hidden does not come back. A group of
// another server that only sends to him is kept too, unseen: its server may then say who has written.
bool umembers_sub_set(int group_hid, int ugid, std::string_view name, int hid, int uid, uint32_t flags, bool merge) {
    using namespace umember_flag;
    if (hid != host_id()) return tell_host(hid, "umember_sub_set", uid, ugid, flags, name);
    if (!uinfo_find(hid, uid)) return true;
    const std::optional<friend_entry> listed = user_ugroup_find(uid, group_hid, ugid);
    const uint32_t worth_keeping = can_see | can_find | (group_hid == host_id() ? 0 : receive);
    if ((flags & deleted) || !(flags & worth_keeping)) return !listed || user_ugroup_del(uid, group_hid, ugid);
    if (!listed && group_hid != host_id() && kalto_disk_refusal()) return false;
    if (merge) flags &= (listed ? listed->flags : 0) | ~(can_see | personal);
    return user_ugroup_set(uid, group_hid, ugid, flags, name);
}

void ugroup_tell_reload(int hid, int uid) {
    if (hid == host_id()) user_xmsg_add(hid, uid, "reload_groups", "reload_groups");
}

// Stores one member's new flags, and queues what follows from them.
bool change_member(const ugroup& group, int hid, int uid, std::string_view display, uint32_t flags) {
    const umember_list* stored = ugroup_members_get(group.ugid);
    if (!stored) return false;
    const umember_list before = *stored;
    umember_list list = before;
    umembers_set(list, hid, uid, display, flags, false);
    if (list.size() > ugroup_max_members || !umembers_save(group.ugid, list)) return false;
    ugroup_queue_restrictions(group, before, group, list);
    ugroup_queue_friends(group, before, list);
    return true;
}

// From a group's list alone, whatever their own say.
bool leave(int ugid, const std::set<user_id>& users) {
    const auto is_member = [ugid](const user_id& user) {
        return ugroup_is_member(ugid, user.first, user.second, false);
    };
    if (std::ranges::none_of(users, is_member)) return true;
    const umember_list* stored = ugroup_members_get(ugid);
    if (!stored) return false;
    umember_list list = *stored;
    for (umember& member : list)
        if (users.contains({member.hid, member.uid}) && !(member.flags & umember_flag::nested_group))
            member.flags |= umember_flag::deleted;
    if (umembers_save(ugid, list)) return true;
    emsg("User %d:%d stays in user group %d\n", users.begin()->first, users.begin()->second, ugid);
    return false;
}

// ---- From other servers

void cmd_remote_umember_sub_set(chan&) {
    const std::string_view name = utf8_cut(str_until(form_find("name"), "\r\n"), ugroup_max_name);
    const bool stored = umembers_sub_set(form_find_int("host_id"), form_find_int("ugid"), name, host_id(),
                                         form_find_int("uid"), form_find_int("flags"), true);
    hprint(stored ? "1 OK\r\n" : "0 Could not be saved\r\n");
}

// A group that has gone, or that does not take him, is no failure that the sender could mend.
void cmd_remote_ugroup_member_set(chan&) {
    ugroup_member_set2(form_find_int("ugid"), form_find("name"), form_find_int("host_id"), form_find_int("uid"),
                       form_find_int("flags"), false);
    hprint("1 OK\r\n");
}

const host_command_table host_commands{
    {"umember_sub_set", cmd_remote_umember_sub_set},
    {"ugroup_member_set", cmd_remote_ugroup_member_set},
};

const user_membership_value joined("ugroups", [](const Uinf& user, std::string_view text) {
    ugroups_join_list(user, text, false);
});
const user_membership_value set("ugroups_set",
                                [](const Uinf& user, std::string_view text) { ugroups_join_list(user, text, true); });

}  // namespace

bool umembers_set(umember_list& list, int hid, int uid, std::string_view display, uint32_t flags, bool keep) {
    umember wanted = umember_create(hid, uid, display, flags | umember_flag::changed);
    umember* member = list.find(hid, uid, wanted.display);
    if (!member) {
        list.add(std::move(wanted));
        return true;
    }
    member->display = wanted.display;
    if (keep || (member->flags | umember_flag::changed) == wanted.flags) return false;
    member->flags = wanted.flags;
    return true;
}

bool ugroup_queue_friends(const ugroup& group, const umember_list& before, const umember_list& now) {
    if (!(group.flags & ugroup_flag::is_add_friends)) return true;
    const auto is_new = [&](const umember* member) { return !goes_on_receiving(same_in(before, *member)); };
    const std::vector<const umember*> receivers = receivers_in(now);
    if (std::ranges::none_of(receivers, is_new)) return true;
    if (receivers.size() > max_friends(group)) return false;

    // Each is asked for first, and gets his friends after the last has been: the queue keeps its order.
    const auto all = std::make_shared<friend_list>(), newcomers = std::make_shared<friend_list>();
    for (const umember* receiver : receivers)
        queue.push_back([group, all, newcomers, member = *receiver, is_newcomer = is_new(receiver)] {
            if (!takes_part(group, member)) return;
            all->push_back(as_friend(member));
            if (is_newcomer) newcomers->push_back(all->back());
            if (is_our_user(member))
                queue.push_back([uid = member.uid, others = is_newcomer ? all : newcomers,
                                 is_official = ugroup_is_official(group)] { add_friends(uid, *others, is_official); });
        });
    return true;
}

refusal ugroup_friends_refusal(const ugroup& group, const umember_list& list) {
    const std::vector<const umember*> receivers = receivers_in(list);
    if (!(group.flags & ugroup_flag::is_add_friends) || receivers.size() < 2) return {};
    if (receivers.size() > max_friends(group))
        return lang_stringf("Members can become friends only in a user group of at most %d", int(max_friends(group)));
    int taking_part = 0;
    for (const umember* member : receivers)
        if (takes_part(group, *member) && ++taking_part == 2) return {};
    return lang_get("No members became friends: only receivers who have its owner as a friend do.");
}

void ugroup_queue_restrictions(const ugroup& was, const umember_list& before, const ugroup& group,
                               const umember_list& now) {
    const bool was_restricted = was.flags & ugroup_flag::is_restricted_communication;
    const bool is_restricted = group.flags & ugroup_flag::is_restricted_communication;
    if (!was_restricted && !is_restricted) return;
    for (const umember& member : now) {
        const bool on = is_restricted && goes_on_receiving(&member);
        const bool stays = on == (was_restricted && goes_on_receiving(same_in(before, member)));
        const bool ends = !is_restricted || (member.flags & umember_flag::deleted);
        if (is_our_user(member) && (!stays || ends))
            queue.push_back([uid = member.uid, ugid = group.ugid, on] { user_restricted_groups_set(uid, ugid, on); });
    }
}

void ugroup_queue_tell(const ugroup& group, const umember& member) {
    if (member.uid <= 0 || (member.flags & umember_flag::nested_group)) return;
    queue.push_back([ugid = group.ugid, name = group.name, hid = member.hid, uid = member.uid,
                     flags = member.flags & ~umember_flag::changed] {
        if (!umembers_sub_set(host_id(), ugid, name, hid, uid, flags, false))
            wmsg("The list of user %d:%d was not told of a change in user group %d\n", hid, uid, ugid);
        ugroup_tell_reload(hid, uid);
    });
}

bool ugroup_work_queue(const turn& now) {
    while (!queue.empty()) {
        const std::function<void()> next = std::move(queue.front());
        queue.pop_front();
        next();
        if (now.is_over()) break;
    }
    return !queue.empty();
}

std::optional<uint32_t> ugroup_member_set2(int ugid, std::string_view display, int hid, int uid, uint32_t flags,
                                           bool force) {
    using namespace umember_flag;
    const ugroup* group = ugroup_get(ugid);
    const umember_list* stored = group && uid > 0 ? ugroup_members_get(ugid) : nullptr;
    if (!stored) return {};
    umember_list list = *stored;
    umember* member = list.find(hid, uid);
    const std::optional<uint32_t> before = member ? std::optional(member->flags) : std::nullopt;
    const bool is_open = group->flags & ugroup_flag::non_members_can_find;
    // A member who is not to know of it is refused like a stranger.
    const bool is_unaware = member && !(member->flags & (can_see | can_find));
    if (is_unaware && (flags & can_see) && !is_open && !force) return {};
    if (!member) {
        if ((!is_open && !force) || list.size() >= ugroup_max_members) return {};
        if (hid != host_id() && kalto_disk_refusal()) return {};
        member = &list.add(umember_create(hid, uid, display, umember_default_flags(list) | can_remove_self));
        if (!is_open) member->flags |= personal;
        if (member->flags & receive) member->flags |= can_change_receive;
    }
    const uint32_t his_choice = member->flags & can_change_receive ? can_see | receive : can_see;
    member->flags = (member->flags & ~his_choice) | (flags & his_choice);
    if (member->flags != before && !umembers_save(ugid, list)) return {};
    return member->flags;
}

bool ugroup_member_set(int group_hid, int ugid, std::string_view display, int hid, int uid, uint32_t flags) {
    if (group_hid != host_id()) return tell_host(group_hid, "ugroup_member_set", uid, ugid, flags, display);
    return ugroup_member_set2(ugid, display, hid, uid, flags, false).has_value();
}

bool ugroup_set_receive_flag(int ugid, int hid, int uid, std::string_view display, bool on) {
    const ugroup* group = ugroup_get(ugid);
    const umember_list* list = group ? ugroup_members_get(ugid) : nullptr;
    if (!list) return true;
    const umember* member = list->find(hid, uid);
    if (on == goes_on_receiving(member)) return true;
    const uint32_t flags = with_flags(member ? member->flags : umember_default_flags(*list), umember_flag::receive, on);
    if (!change_member(*group, hid, uid, display, flags)) return false;
    ugroup_queue_tell(*group, {hid, uid, "", flags});
    turns_begin(ugroup_work_queue);
    return true;
}

void ugroups_join_list(const Uinf& user, std::string_view text, bool force) {
    for (const std::string& item : token_split(text, ",", max_user_ugroups + 1)) {
        const text_halves named = str_cut(item, '-');
        const ugroup* group = ugroup_get(str_to_int(named.found ? named.after : named.before));
        if (!group || (!force && user_ugroup_find(user.uid, group->hid, group->ugid))) continue;
        const umember_list* list = ugroup_members_get(group->ugid);
        const uint32_t flags = list ? umember_default_flags(*list) : 0;
        if (!change_member(*group, user.hid, user.uid, uinfo_display(user), flags) ||
            !user_ugroup_set(user.uid, group->hid, group->ugid, flags, group->name, false))
            emsg("User %d could not join user group %d\n", user.uid, group->ugid);
    }
    turns_begin(ugroup_work_queue);
}

// The record goes first: a list without its group is never read.
bool ugroup_delete(int ugid) {
    const ugroup* stored = ugroup_get(ugid);
    if (!stored) return true;
    const ugroup was = *stored;
    ugroup gone = was;
    gone.flags |= ugroup_flag::deleted;
    if (!ugroup_set(gone)) return false;

    const umember_list* members = ugroup_members_get(ugid);
    umember_list list = members ? *members : umember_list();
    for (umember& member : list) {
        member.flags |= umember_flag::deleted;
        ugroup_queue_tell(was, member);
    }
    ugroup_queue_restrictions(was, list, was, list);
    if (!umembers_save(ugid, list)) wmsg("The members of the deleted user group %d stay on the disk\n", ugid);
    user_change_num_ugroups(was.creator, -1);
    return true;
}

// What he has left goes from his own list, so that a second call finds only what he has joined since.
turn_work ugroup_leave_all(int uid) {
    return turns_for_each(user_ugroups_read(uid), [uid](const friend_entry& listed) {
        if (listed.hid != host_id() || leave(listed.uid, {{host_id(), uid}}))
            std::ignore = user_ugroup_del(uid, listed.hid, listed.uid);
    });
}

turn_work ugroup_leave_unseen(int uid) {
    std::vector<int> ugids;
    for (const auto& [ugid, group] : ugroup_all()) ugids.push_back(ugid);
    return turns_for_each(std::move(ugids), [uid](int ugid) { leave(ugid, {{host_id(), uid}}); });
}

void ugroup_forget_users(int ugid, std::set<user_id> users) {
    queue.push_back([ugid, users = std::move(users)] { leave(ugid, users); });
    turns_begin(ugroup_work_queue);
}

bool user_change_num_ugroups(int uid, int delta) {
    if (uid < 1 || !uinfo_find(host_id(), uid)) return false;
    const int count = std::max(user_value_int(uid, "num_ugroups") + delta, 0);
    if (delta != 0) user_value_set(uid, "num_ugroups", std::to_string(count));
    return count < max_owned_groups;
}
