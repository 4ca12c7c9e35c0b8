/*
 * Decides what a user may do from the flags of his permission group, his being an administrator
 * and, for features, a setting of the site. Rights go through uinfo_get_pflag or uinfo_get_pflag2,
 * where an administrator gets what his group lacks. Features go through is_given and may_use,
 * where the setting comes first and a group flag takes away instead of giving. A null user is
 * accepted: he has no right, while for a feature the setting alone decides. Checks by host id and
 * user id first turn the ids into a record, or into null for another host.
 */
#include "users/user_rights.h"

#include "base/lib_misc.h"
#include "core/ini.h"
#include "core/tollmere.h"
#include "core/vars.h"
#include "users/pgroups.h"
#include "users/user_login.h"
#include "users/user_table.h"

namespace {

const Uinf* local_user(int hid, int uid) {
    return hid == host_id() ? uinfo_find(hid, uid) : nullptr;
}

// The flag is a prohibition, so administrators are let through before the group is looked at.
bool is_not_disabled(maybe_user u, user_flag2 disabled) {
    return uinfo_isroot(u) || !uinfo_getf2(user_get_pgroup(u), disabled);
}

// The setting comes first, so what the site has switched off is off for administrators too.
bool is_given(maybe_user u, setting feature, user_flag2 disabled) {
    return ini_true(feature) && (!u || (!user_only_talks(u) && is_not_disabled(u, disabled)));
}

// A ban does not only end his sessions: nothing goes out to him, or in his name, while he is away. Other servers see to
// their own users.
bool may_use(maybe_user u, setting feature, user_flag2 disabled) {
    // The test for a local user also keeps a null one from being dereferenced.
    return is_given(u, feature, disabled) && !(uinfo_is_local(u) && user_is_banned(*u));
}

}  // namespace

// ---- Administrators

bool uinfo_isroot(maybe_user u) {
    // Guests leave here, so a guest whose group has the root flag is still no administrator.
    if (!uinfo_is_local(u) || uinfo_is_guest(u)) return false;
    // Without the test for a positive id, a record with id 0 would match a first_uid that is 0.
    const bool is_first = u->uid > 0 && (u->uid == user_first_local_uid() || u->uid == vars.first_uid);
    return (is_first && ini_first_user_admin()) || uinfo_getf(user_get_pgroup(u), user_flag::root);
}

bool user_isroot(int hid, int uid) {
    return uinfo_isroot(local_user(hid, uid));
}

bool uinfo_admin_contact(maybe_user u) {
    return uinfo_isroot(u);
}

// ---- Rights

bool uinfo_get_pflag(maybe_user u, user_flag flag) {
    // The second test goes by the ids to the stored record, so a changed copy does not make itself
    // an administrator before it is saved. For users of other servers it is false, and their
    // group's flag decides.
    return u && (uinfo_getf(user_get_pgroup(u), flag) || user_isroot(u->hid, u->uid));
}

bool uinfo_get_pflag2(maybe_user u, user_flag2 flag) {
    return u && (uinfo_getf2(user_get_pgroup(u), flag) || user_isroot(u->hid, u->uid));
}

bool user_can_create_chats(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::create_chats);
}
bool user_can_create_groups(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::create_groups);
}
bool user_can_create_global_groups(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::create_global_groups);
}
bool user_can_create_global_chats(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::create_global_chats);
}
bool user_can_modify_account(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::can_modify_account);
}
bool user_can_create_ugroups(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::create_ugroups);
}
bool user_ugroups_others_find(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::ugroups_others_find);
}
bool user_ugroups_all_others_find(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::ugroups_all_others_find);
}
bool user_ugroups_others_see(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::ugroups_others_see);
}
bool user_can_delete_articles(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::delete_articles);
}
bool user_can_modify_every_group(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::modify_every_group);
}
bool user_can_modify_every_group_users(maybe_user u) {
    return uinfo_get_pflag(u, user_flag::modify_every_group_users);
}
bool user_can_invite_users(maybe_user u) {
    return uinfo_get_pflag2(u, user_flag2::invite_create_accounts);
}
bool user_can_move_articles(maybe_user u) {
    return uinfo_get_pflag2(u, user_flag2::move_articles);
}

// Here the group flag forbids, unlike in the rights above; neither a setting nor a ban is asked
// about.
bool user_can_use_jabber_gateways(maybe_user u) {
    return uinfo_is_local(u) && is_not_disabled(u, user_flag2::disable_jabber);
}
// Read straight from the group, because uinfo_get_pflag would be true for administrators as well.
bool user_is_exempt(maybe_user u) {
    return u && uinfo_getf(user_get_pgroup(u), user_flag::is_exempt);
}
// A restriction, so uinfo_get_pflag would have the wrong sense: it would hold for just those who
// must be free of it.
bool user_prevent_posting(maybe_user u) {
    return uinfo_is_local(u) && !uinfo_isroot(u) && uinfo_getf(user_get_pgroup(u), user_flag::prevent_posting);
}

bool user_can_modify_every_group2(int hid, int uid) {
    return user_can_modify_every_group(local_user(hid, uid));
}
bool user_can_modify_every_group_users2(int hid, int uid) {
    return user_can_modify_every_group_users(local_user(hid, uid));
}
bool user_can_delete_articles2(int hid, int uid) {
    return user_can_delete_articles(local_user(hid, uid));
}
// For another host this is false as well, which here means that posting is not prevented.
bool user_prevent_posting2(int hid, int uid) {
    return user_prevent_posting(local_user(hid, uid));
}

// This flag stands in the user's own record, not in that of his group.
bool user_is_cached(maybe_user u) {
    return uinfo_getf2(u, user_flag2::is_cached);
}
void user_set_is_cached(Uinf& u, bool on) {
    uinfo_setf2(u, user_flag2::is_cached, on);
}

// ---- Features

bool user_only_talks(maybe_user u) {
    return uinfo_is_guest(u) && ini_true(setting::guest_logins_for_online_support_only);
}

bool user_can_use_instant_messages(maybe_user u) {
    return may_use(u, setting::use_instant_messages, user_flag2::disable_instant_messages);
}
bool user_can_use_discussions(maybe_user u) {
    return may_use(u, setting::use_discussions, user_flag2::disable_discussions);
}
bool user_is_given_discussions(maybe_user u) {
    return is_given(u, setting::use_discussions, user_flag2::disable_discussions);
}
bool user_can_use_chat_rooms(maybe_user u) {
    return may_use(u, setting::use_chat_rooms, user_flag2::disable_chat_rooms);
}
// Needs instant messages too: a group with disable_instant_messages loses user groups even without
// disable_user_groups.
bool user_can_use_user_groups(maybe_user u) {
    return user_can_use_instant_messages(u) && may_use(u, setting::use_user_groups, user_flag2::disable_user_groups);
}
bool user_can_use_todo_feature(maybe_user u) {
    return may_use(u, setting::use_todo, user_flag2::disable_todo_feature);
}
