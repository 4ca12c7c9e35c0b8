/*
 * Invites one user, or the members of a user group, to a chat room, and delivers the invitations
 * that other servers send for users of this one. For a room of this server, cmd_chat_invite2
 * builds the invitation and cmd_chat_invite_user checks the recipient against the room; a local
 * account then goes on to cmd_chat_invite_user_local, and any other is passed on to his server.
 * There cmd_remote_chat_invite rebuilds the invitation and joins the same local path.
 */
#include "conversation/cmd_chat_invite.h"

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "conversation/cmd_chat.h"
#include "conversation/talk.h"
#include "conversation/talk_request.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group_find.h"
#include "discussions/member_rights.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"
#include "hosts/must_tell.h"
#include "user_groups/ugroup_rights.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/rooms.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/visit_pass.h"

namespace {

constexpr int max_told_at_once = 50;  // users of other servers, each over a connection of its own; the rest is queued

// One invitation, shared by everyone it goes to. gid counts on the server room_hid, so it may be
// looked up here only when room_hid is host_id().
struct invitation {
    int id;
    int room_hid, gid;
    std::string title;
    talk_party inviter;
    std::string ugroup_name;  // when it is for the members of one
    int told_elsewhere = 0;
};

user_result refused(std::string reason) {
    return {.text = std::move(reason)};
}

// ---- Inviting

user_result cmd_chat_invite_user_local(const invitation& to, int uid) {
    const talk_party& from = to.inviter;
    const loggedin_entry* session = user_find_online(uid);
    if (!session || user_state_get(host_id(), uid) == presence_offline)
        return refused(lang_get("recipient is not online"));
    if (user_is_ignoring(uid, from.hid, from.uid, from.display)) return refused(lang_get("recipient is ignoring you"));
    const bool is_ours = to.room_hid == host_id();
    // A third server's user can be anybody whom the room's server has named, so he is nobody's friend here.
    const bool is_vouched_for = is_ours || from.hid == to.room_hid || from.hid == host_id();
    // With this server 1, a room on 5 and an inviter from 7, nobody vouches for him, so the
    // question is put about server 5 with uid 0 and no name. An inviter from 5 is asked about as
    // himself. One of ours must also pass user_can_communicate_with.
    if ((is_vouched_for ? user_is_not_accepting(uid, from.hid, from.uid, from.display, is_ours && from.hid == host_id())
                        : user_is_not_accepting(uid, to.room_hid, 0, "", false)) ||
        (from.hid == host_id() && !user_can_communicate_with(from.uid, uid)))
        return refused(lang_get("recipient does not accept messages from you"));

    std::string record =
        str_format("%d:%d:%d:%s:%s:%s", to.id, to.room_hid, to.gid, lib_string_encode(to.title).c_str(),
                   lib_string_encode(from.display).c_str(), lib_string_encode(to.ugroup_name).c_str());
    // A session with client version 0 gets a request, any other a message to its client. Only that
    // message carries HOST_DATA, and only for a room elsewhere.
    if (session->client_version == 0) return user_add_request(uid, "chat " + record);
    if (!is_ours) record += "\r\nHOST_DATA " + hosts_get_data(to.room_hid);
    if (user_xmsg_add(host_id(), uid, "chat_invite", record)) return {.ok = true};
    return refused(lang_get("Recipient already has a request waiting\n"));
}

user_result cmd_chat_invite_user(invitation& to, int hid, int uid) {
    // These two look the room up by its gid on this server, which is why an invitation from
    // another server goes straight to cmd_chat_invite_user_local.
    if (online_find(to.gid, hid, uid)) return refused(lang_get("That recipient is already present"));
    if (!member_can_read(to.gid, hid, uid)) return refused(lang_get("That recipient is not allowed in this chat room"));
    if (hid == host_id()) return cmd_chat_invite_user_local(to, uid);
    if (!hosts_exists(hid)) return refused(lang_get("recipient is not online"));
    // cmd_remote_chat_invite reads these names, so both ends must change together. to_display
    // carries the name of the user group, not that of the recipient.
    const std::string fields = sform_fields({{"tid", to.id},
                                             {"gid", to.gid},
                                             {"from_hid", to.inviter.hid},
                                             {"from_uid", to.inviter.uid},
                                             {"to_uid", uid},
                                             {"from_display", to.inviter.display},
                                             {"to_display", to.ugroup_name},
                                             {"group_display", to.title}});
    // The count runs over the whole invitation: with 60 users elsewhere, the first 50 go through
    // hosts_tell and the last 10 through hosts_must_tell. After hosts_tell, ok means sent on and
    // not delivered, since a refusal over there does not come back.
    if (++to.told_elsewhere > max_told_at_once) return {.ok = hosts_must_tell(hid, "chat_invite", fields)};
    hosts_tell(hid, "chat_invite", fields);
    return {.ok = true};
}

// The members of another server's user group are not known here.
user_result invite_ugroup(invitation& to, int hid, int ugid) {
    const talk_party& from = to.inviter;
    if (hid != host_id() || !ugroup_can_send_to(ugid, from.hid, from.uid))
        return refused(lang_get("You are not allowed to send to that user group"));
    // Set before the loop, since both the local record and the fields for other servers carry it.
    to.ugroup_name = ugroup_display(ugid);
    int invited = 0;
    // The inviter himself is skipped, and a member who is refused does not count, his reason being
    // dropped. Two offline members and two invited ones give 2.
    for (const auto& [member_hid, uid] : ugroup_receiving_users(ugid))
        if (member_hid != from.hid || uid != from.uid) invited += cmd_chat_invite_user(to, member_hid, uid).ok;
    if (invited == 0) return refused(lang_get("No members of that user group are online and not already present"));
    return {true, invited == 1 ? lang_get("Invited 1 online user") : lang_stringf("Invited %d online users", invited)};
}

// ---- Commands

void cmd_chat_invite(chan&) {
    const user_result result =
        cmd_chat_invite2(form_find_int("gid"), form_find_int("hid"), form_find_int("uid"), form_ticked("is_ugroup"));
    cmd_ok(result.ok, cmd_echo(result.text));
}

void cmd_web_chat_invite(chan& c) {
    std::string_view choice = form_find("invite_user");
    const auto number = [&] { return str_to_int(strtok_alt2(choice, '_').value_or("")); };
    // Each call takes the next part off choice, so the order counts: "1_3_25" gives kind 1, server
    // 3 and id 25, a user group. Separate declarators run from left to right, which the arguments
    // of one call need not do.
    const int kind = number(), hid = number(), id = number();
    const user_result result = cmd_chat_invite2(form_find_int("gid"), hid, id, kind != 0);
    tpl_set("invite_user_msg", result.text);
    tpl_set_on("invite_failed", !result.ok);
    cmd_chat_users(c);
}

// The room is on the server that tells us, wherever the inviter has his account. One of ours must have been there.
bool may_be_inviter(const invitation& to, int invited_uid) {
    const talk_party& from = to.inviter;
    return from.hid != host_id() || (from.uid != invited_uid && visit_is_noted(from.uid, to.room_hid));
}

void cmd_remote_chat_invite(chan&) {
    const invitation to{form_find_int("tid"),
                        form_find_int("host_id"),
                        form_find_int("gid"),
                        one_line(form_find("group_display")),
                        {form_find_int("from_hid"), form_find_int("from_uid"), one_line(form_find("from_display"))},
                        one_line(form_find("to_display"))};
    const int uid = form_find_int("to_uid");
    const user_result result =
        may_be_inviter(to, uid) ? cmd_chat_invite_user_local(to, uid) : refused("its inviter has never been there");
    // The reason stays in the log here; the server that told us reads the same "1 ok" either way.
    if (!result.ok) imsg("Invitation %d of server %d is not delivered - %s\n", to.id, to.room_hid, result.text.c_str());
    hprint("1 ok\r\n");
}

void set_ignoring(chan& c, bool on) {
    online_ignore(form_find_int("gid"), cur.user.hid, cur.user.uid, form_find_int("hid"), form_find_int("uid"), on);
    cmd_chat_users(c);
}

const command_table commands{
    {chain::any_user, 6, "chat_invite", match::either, cmd_chat_invite, sent_from::own_form},
    {chain::any_user, 7, "web_chat_invite", match::either, cmd_web_chat_invite, sent_from::own_form},
    {chain::any_user, 91, "cmd_start_ignore", match::either, [](chan& c) { set_ignoring(c, true); },
     sent_from::own_form},
    {chain::any_user, 92, "cmd_stop_ignore", match::either, [](chan& c) { set_ignoring(c, false); },
     sent_from::own_form},
};

const host_command_table host_commands{
    {"chat_invite", cmd_remote_chat_invite},
};

}  // namespace

user_result cmd_chat_invite2(int gid, int hid, int id, bool is_ugroup) {
    if (refusal why = group_check2(gid, lang_get("chat room"), true)) return refused(*why);
    // One id is drawn per call, so all invited members of a user group get the same one.
    invitation to{talk_next_id(),
                  host_id(),
                  gid,
                  group_just_title(host_id(), gid),
                  {cur.user.hid, cur.user.uid, cur.user.display}};
    if (is_ugroup) return invite_ugroup(to, hid, id);
    const user_result result = cmd_chat_invite_user(to, hid, id);
    if (result.ok) return {true, lang_get("Invitation sent")};
    // Trimmed because a reason may end in a line break, as "Recipient already has a request
    // waiting" does, and here it stands in brackets.
    return refused(lang_stringf("Invitation Failed (%s)", std::string(str_trim(result.text)).c_str()));
}
