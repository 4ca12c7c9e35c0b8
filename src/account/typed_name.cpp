#include "account/typed_name.h"

#include <algorithm>

#include "account/cmd_user.h"
#include "account/user_search.h"
#include "base/lib_fold.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/chan.h"
#include "core/head.h"
#include "core/identity.h"
#include "core/kalto.h"
#include "hosts/hosts.h"
#include "user_groups/ugroup_rights.h"
#include "users/user_login.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr size_t max_bearers = 20;  // from whom anybody chooses

bool is_same(const name_bearer& a, const name_bearer& b) {
    return a.is_ugroup == b.is_ugroup && friend_is(a.who, b.who.hid, b.who.uid, b.who.address);
}

bool is_out_of_reach(const name_bearer& bearer) {
    const friend_entry& who = bearer.who;
    return !bearer.is_ugroup && who.hid == host_id() && who.uid > 0 && cmd_cur_local_uid() > 0 &&
           !user_can_communicate_with(cmd_cur_local_uid(), who.uid);
}

// The desktop client shows a question as a failure, and a script that sends its password along has no session in which
// to answer it.
bool cannot_be_asked() {
    return cur.is_zelvik_client || !cur.chan || cur.chan->token_num == 0;
}

// A script that has logged in like a browser cannot answer either. But a proxy can make a browser look like one: so
// only those who came after the login name's owner, and are called like him, are left out for it.
bool is_left_out(const Uinf* owner, const found_user& stranger) {
    const bool may_be_script = cur.chan && cur.chan->head && !head_is_from_browser(*cur.chan->head);
    return may_be_script && owner && stranger.hid == host_id() && stranger.uid > owner->uid;
}

// Anybody can make a user group, call it as he likes, and have it stand on the lists of others.
bool is_strangers_ugroup(const friend_entry& entry) {
    const ugroup* group = entry.hid == host_id() ? ugroup_get(entry.uid) : nullptr;
    return !group || (group->creator != cmd_cur_local_uid() && !ugroup_is_official(*group));
}

// What tells him from others of that name: "user group 12 of ann", or of its server when it has no owner whom we know.
std::string detail_of(const name_bearer& bearer) {
    const friend_entry& who = bearer.who;
    if (!bearer.is_ugroup) return who.address;
    const ugroup* ours = who.hid == host_id() ? ugroup_get(who.uid) : nullptr;
    const Uinf* owner = ours ? uinfo_find(host_id(), ours->creator) : nullptr;
    const std::string whose = owner ? uinfo_user(owner) : hosts_getname(who.hid);
    return lang_stringf("user group %d of %s", who.uid, whose.c_str());
}

// An address itself stands beside the user who logs in with it.
std::string name_of(const name_bearer& bearer) {
    const friend_entry& who = bearer.who;
    return who.uid == outside_uid && who.display == who.address ? lang_get("outside this server") : who.display;
}

}  // namespace

known_names typed_name_known(bool with_ugroups) {
    known_names known;
    const int uid = cmd_cur_local_uid();
    if (uid <= 0) return known;
    known.friends = user_friends_current(uid);
    std::erase_if(known.friends, friend_is_gone);
    for (const friend_entry& each : known.friends) {
        known.shown.push_back(friend_shown_name(uid, each));
        known.folded.emplace_back(str_fold(each.display), str_fold(known.shown.back()));
    }
    if (!with_ugroups) return known;
    known.ugroups = user_ugroups_read(uid);
    std::erase_if(known.ugroups, [](const friend_entry& each) { return !(each.flags & umember_flag::can_see); });
    return known;
}

bool typed_address_is_taken(std::string_view address) {
    const Uinf* user =
        kalto_users_can_send_email() && cmd_users_can_create_accounts() ? user_find_login(address) : nullptr;
    return user && !user_checked_elsewhere(*user);
}

std::vector<name_bearer> typed_name_bearers(const known_names& known, std::string_view name, bool is_address) {
    std::vector<name_bearer> bearers;
    bool knows_one = false;
    const auto add = [&](const friend_entry& who, bool is_ugroup = false) {
        const name_bearer bearer{who, is_ugroup};
        if (bearers.size() < max_bearers &&
            std::ranges::none_of(bearers, [&](const name_bearer& each) { return is_same(each, bearer); }))
            bearers.push_back(bearer);
    };
    const auto add_user = [&](const Uinf& user) {
        add(friend_of_user(user));
        knows_one = knows_one || (user.hid == cmd_cur_hid() && user.uid == cmd_cur_uid()) ||
                    user_list_find(known.friends, user.hid, user.uid);
        return true;
    };
    const Uinf* owner = user_find_login(name);
    if (owner) add_user(*owner);
    if (is_address && !bearers.empty()) {
        if (!knows_one && typed_address_is_taken(name)) add(friend_temp_create2(host_id(), outside_uid, name, name));
        return bearers;
    }
    const bool means_owner = owner && cannot_be_asked();
    if (!is_address && !means_owner) user_for_each_named_like(name, add_user);

    const std::string folded = str_fold(name);
    for (size_t n = 0; n < known.friends.size(); n++) {
        const friend_entry& each = known.friends[n];
        const bool has_address = equal_nocase(each.address, name);
        const bool is_listed = has_address || known.folded[n].first == folded;
        const bool is_called = is_listed || (known.folded[n].second == folded && !means_owner);
        if (is_address ? !has_address || each.uid <= 0 : !is_called) continue;
        // A name that a friend has given himself since settles nothing: it may be that of somebody else.
        knows_one = knows_one || is_listed;
        friend_entry shown = each;
        shown.display = known.shown[n];
        add(shown);
    }
    if (is_address) return bearers;
    for (const friend_entry& each : known.ugroups)
        if (str_fold(each.display) == folded && !(means_owner && is_strangers_ugroup(each))) add(each, true);
    if (bearers.size() > 1) std::erase_if(bearers, is_out_of_reach);
    if (((knows_one || means_owner) && !bearers.empty()) || cmd_cur_local_uid() <= 0) return bearers;

    if (!owner && kalto_ismaster())
        for (const hosts& each : hosts_list())
            if (const Uinf* user = uinfo_find_name(each.hid, name); user && !uinfo_is_guest(user))
                add(friend_of_user(*user));

    // Whoever has taken the name of somebody else, or called a user group so, does not get what is meant for him.
    const std::vector<found_user> shown = user_search_in_time(name, user_displayed_as);
    if (bearers.empty() && shown.size() > 1) return bearers;
    for (const found_user& each : shown)
        if (!is_left_out(owner, each))
            add(friend_temp_create2(each.hid, each.uid, each.display, cmd_full_username(each.hid, each.uid)));
    if (bearers.size() > 1) std::erase_if(bearers, is_out_of_reach);
    return bearers;
}

void name_bearer_set_vars(const name_bearer& bearer) {
    const friend_entry& who = bearer.who;
    tpl_set_int("bearer_hid", who.hid);
    tpl_set_int("bearer_uid", who.uid);
    tpl_set("bearer_name", name_of(bearer));
    tpl_set("bearer_detail", detail_of(bearer));
    tpl_set_on("bearer_is_friend",
               !bearer.is_ugroup && user_is_friend(cmd_cur_local_uid(), who.hid, who.uid, who.address));
}

std::string typed_name_shared(std::string_view name) {
    return lang_stringf("There is more than one %s.", std::string(name).c_str());
}

std::string typed_name_question(std::string_view name, const std::vector<name_bearer>& bearers) {
    std::vector<std::string> people;
    for (const name_bearer& each : bearers)
        people.push_back(each.is_ugroup ? name_of(each) + " (" + detail_of(each) + ")"
                                        : detail_of(each) + " (" + name_of(each) + ")");
    return typed_name_shared(name) + " " + lang_stringf("Did you mean: %s?", str_join(people, ", ").c_str());
}
