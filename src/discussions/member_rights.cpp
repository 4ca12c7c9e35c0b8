#include "discussions/member_rights.h"

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "discussions/group_index.h"
#include "discussions/item_access.h"
#include "discussions/item_index.h"
#include "discussions/member.h"
#include "user_groups/ugroup_rights.h"
#include "users/user_rights.h"

namespace {

// Whether he has joined, is not banned, and has that in his record.
bool member_has(int gid, int hid, int uid, bool member_struct::*flag) {
    const member_struct* member = member_joined(gid, hid, uid);
    return member && !member->banned && member->*flag;
}

bool is_shut_out(const gdat& group, int hid, int uid) {
    return group.ugroup > 0 && !ugroup_is_member(group.ugroup, hid, uid, true);
}

// A record that was found by its address may be that of somebody who has left.
bool gives_rights(const member_struct* member) {
    return member && !member->temporary && !member->delete_it;
}

}  // namespace

bool member_is_banned(int gid, int hid, int uid) {
    const member_struct* member = user_isroot(hid, uid) ? nullptr : member_joined(gid, hid, uid);
    return member && member->banned;
}

bool member_can_read(int gid, int hid, int uid) {
    const gdat* group = group_local(gid);
    return group && member_can_read2(*group, hid, uid);
}

bool member_can_read2(const gdat& group, int hid, int uid) {
    if (user_isroot(hid, uid)) return true;
    if (group.hid != host_id()) return !group_isprivate(group);
    if (is_shut_out(group, hid, uid)) return false;
    if (const member_struct* member = member_joined(group.gid, hid, uid)) return !member->banned;
    return group.ugroup > 0 || !group_isprivate(group);
}

bool member2_can_post(int gid, const member_struct* member) {
    const gdat* group = group_local(gid);
    if (!group || (member && member->banned)) return false;
    if (!gives_rights(member)) return !group_isprivate(*group) && group->flags.has(group_flag::defaultpost);
    return member->can_post && !is_shut_out(*group, member->hid, member->uid);
}

bool member_can_post(int gid, int hid, int uid) {
    if (user_prevent_posting2(hid, uid)) return false;
    return user_isroot(hid, uid) || member2_can_post(gid, member_joined(gid, hid, uid));
}

bool member_email_can_post(int gid, std::string_view from_line) {
    const std::optional<member_struct> member = member_find_email_fix(gid, from_line);
    const bool can = member && member2_can_post(gid, &*member);
    dmsg("member_email_can_post(%d,%s)= [%d]\n", gid, std::string(from_line).c_str(), can);
    return can;
}

bool member2_can_moderate(const member_struct* member) {
    return gives_rights(member) && !member->banned && (member->can_mod || member->moderator);
}

bool member_can_moderate(int gid, int hid, int uid) {
    return user_isroot(hid, uid) || user_can_delete_articles2(hid, uid) ||
           member2_can_moderate(member_joined(gid, hid, uid));
}

bool member_can_add(int gid, int hid, int uid) {
    return user_isroot(hid, uid) || user_can_modify_every_group_users2(hid, uid) ||
           member_has(gid, hid, uid, &member_struct::can_add);
}

bool member_can_mod(int gid, int hid, int uid) {
    return user_isroot(hid, uid) || user_can_modify_every_group2(hid, uid) ||
           member_has(gid, hid, uid, &member_struct::can_mod);
}

bool member_is_author(int gid, int n, int hid, int uid) {
    const std::optional<idx_item> item = idx_read_item(gid, n);
    return item && item_is_author(*item, hid, uid);
}

bool member_can_del_item(int gid, int n, int hid, int uid, int count) {
    if (user_isroot(hid, uid)) return true;
    if (member_is_banned(gid, hid, uid)) return false;
    return member2_can_moderate(member_joined(gid, hid, uid)) || member_is_author(gid, n, hid, uid) ||
           user_can_del_articles(hid, uid, count) != 0;
}

bool member_issub(int gid, int hid, int uid) {
    return member_has(gid, hid, uid, &member_struct::subscribed);
}

bool member_sendmail(int gid, int hid, int uid) {
    return member_has(gid, hid, uid, &member_struct::sendmail);
}

bool member_send_im(int gid, int hid, int uid) {
    return member_has(gid, hid, uid, &member_struct::send_im);
}

bool member_auto_open(int gid, int hid, int uid) {
    return member_has(gid, hid, uid, &member_struct::auto_open);
}

bool member_is_auto_open(int gid, int hid, int uid) {
    const member_struct* member = member_joined(gid, hid, uid);
    return member && member->auto_open;
}
