// How somebody becomes a member, or ceases to be one: by the hand of an administrator, by his own choice, or by the
// word of his own server.
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "discussions/group_index.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "discussions/sub_request.h"
#include "hosts/host_request.h"
#include "hosts/must_tell.h"
#include "web/chains.h"
#include "web/form.h"

namespace {

// His record, or that of a newcomer. Marks that he made before he joined stay.
member_struct joined_record(int gid, int hid, int uid) {
    member_struct member =
        member_find(gid, hid, uid).value_or(member_struct{.hid = hid, .uid = uid, .temporary = true});
    if (member.temporary) {
        member.temporary = member.can_post = member.can_add = member.can_mod = member.moderator = false;
        member.subscribed = true;
    }
    return member;
}

void take_choices(member_struct& member, const member_user& user, const group_choices& choices) {
    if (member.uid <= 0 && !equal_nocase(member.email, user.email)) member.declined = false;  // it is somebody else
    member.display = user.display;
    member.email = user.email;
    member.sendmail = choices.sendmail;
    member.send_im = choices.send_im;
    member.auto_open = choices.auto_open;
    member.delete_it = choices.delete_it;
}

// For what a user chooses himself.
void note_if_declined(member_struct& member, const group_choices& choices) {
    if (member.hid != host_id()) return;
    const auto changes = [&](bool on) {
        return (choices.sendmail == on && member.sendmail != on) || (choices.send_im == on && member.send_im != on);
    };
    member.declined = choices.delete_it || changes(false) || (member.declined && !changes(true));
}

// Of one who has declined and leaves, or is removed, a temporary record stays, so that he is not entered again with
// notices switched on.
bool store(int gid, member_struct member) {
    if (member.delete_it && member.declined) {
        member.temporary = true;
        member.delete_it = member.subscribed = member.sendmail = member.send_im = member.auto_open = false;
        member.can_post = member.can_add = member.can_mod = member.moderator = member.banned = false;
    }
    return member_add(gid, member);
}

bool member_remote_default(int group_hid, int gid, const member_user& user, const group_choices& choices) {
    if (user.hid != host_id()) {
        emsg("member_remote_default() should be for a local user\n");
        return false;
    }
    return hosts_must_tell(
        group_hid, "remote_member_default2",
        sform_fields({{"uid", user.uid}, {"gid", gid}, {"display", user.display}, {"email", user.email}}) + "&" +
            sub_request_fields(choices));
}

// His server cannot know whether he may read the group, so that is asked here. A refusal looks like success: there is
// nothing that his server could do about it.
void cmd_remote_member_default(bool acknowledge) {
    const int gid = form_find_int("gid");
    const member_user user{form_find_int("host_id"), form_find_int("uid"), form_find("display"), form_find("email")};
    const group_choices choices = sub_request_choices();
    imsg("cmd_remote_member_default(%d,%d,%d,%d,%d,%s,%s)\n", gid, user.hid, user.uid, choices.sendmail,
         choices.delete_it, form_find("display").c_str(), form_find("email").c_str());
    const bool admitted =
        user.uid > 0 && (member_joined(gid, user.hid, user.uid) || member_can_read(gid, user.hid, user.uid));
    const bool done = !admitted || member_local_default(gid, user, choices);
    if (done && !acknowledge)
        hosts_tell(user.hid, "remote_member_default_ok", sform_fields({{"gid", gid}, {"uid", user.uid}}));
    if (acknowledge) sub_request_answer(done);
}

const host_command_table host_commands{
    {"remote_member_default", [](chan&) { cmd_remote_member_default(false); }},
    {"remote_member_default2", [](chan&) { cmd_remote_member_default(true); }},
    {"remote_member_default_ok", [](chan&) {}},
};

}  // namespace

const member_struct* member_joined(int gid, int hid, int uid) {
    const member_struct* member = member_peek(gid, hid, uid);
    return member && !member->temporary ? member : nullptr;
}

bool member_local(int gid, const member_user& user, const group_choices& choices, const member_rights& rights) {
    member_struct member = joined_record(gid, user.hid, user.uid);
    take_choices(member, user, choices);
    member.can_post = rights.can_post;
    member.can_add = rights.can_add;
    member.can_mod = rights.can_mod;
    member.banned = rights.banned;
    member.moderator = rights.moderator;
    member.is_explicit = true;
    return store(gid, std::move(member));
}

bool member_local_ban(int gid, int hid, int uid, std::string_view display) {
    member_struct member = joined_record(gid, hid, uid);
    member.display = display;
    member.banned = member.is_explicit = true;
    return member_add(gid, member);
}

bool member_local_default(int gid, const member_user& user, const group_choices& choices, bool force) {
    const gdat* group = group_local(gid);
    if (!group) return false;
    const bool default_post = group->flags.has(group_flag::defaultpost);
    const bool is_new = !member_joined(gid, user.hid, user.uid);
    if (is_new && choices.delete_it && !force) return true;  // he has nothing to leave
    member_struct member = joined_record(gid, user.hid, user.uid);
    note_if_declined(member, choices);
    if (force && choices.delete_it) member.declined = false;
    take_choices(member, user, choices);
    member.is_explicit = false;
    if (is_new) member.can_post = default_post;
    const bool restricted = member.banned || (default_post && !member.can_post);
    member.subscribed = !choices.delete_it || !restricted || force;
    if (!member.subscribed) take_choices(member, user, {});  // his record stays, but he is sent nothing more
    return store(gid, std::move(member));
}

bool member_do_default(int group_hid, int gid, const member_user& user, const group_choices& choices, bool force) {
    if (group_hid == host_id()) return member_local_default(gid, user, choices, force);
    return member_remote_default(group_hid, gid, user, choices);
}
