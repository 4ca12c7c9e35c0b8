#include "conversation/cmd_chat.h"

#include <memory>
#include <optional>

#include "account/cmd_login.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/safe.h"
#include "conversation/cmd_chat_invite.h"
#include "conversation/cmd_chat_lines.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_sub.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/group_texts.h"
#include "discussions/member_rights.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"
#include "messages/cmd_msg.h"
#include "messages/umsg_deliver.h"
#include "user_groups/ugroup.h"
#include "users/current_user.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/rooms.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr const char* need_encryption = "need_encryption";  // the desktop client then makes a certificate
constexpr size_t invite_options_max_bytes = 4998;

// The setting chat_show_users
enum class users_shown_to { nobody = 0, administrators = 1, moderators = 2 };

// ---- The room's page

void set_writing_vars(int gid) {
    cmd_tpl_reset();
    if (form_def("show_files")) tpl_set_on("isfiles", true);
    tpl_set("chat_name", group_just_title(host_id(), gid));
    member_settings(gid);
    // Half a line less than fits, for what is lost when the words are wrapped.
    tpl_set_int("max_line_length", chat_line_width() * (2 * chat_max_lines - 1) / 2);
    tpl_set_int("line_width", chat_line_width());
    tpl_set_cmd2(cur.user.hid, "leave_chat_ref", "cmd_chat_leave", "&hid=%d&gid=%d", host_id(), gid);
    tpl_set_callback(cmd_users_cb);
}

void cmd_chat_list(chan& c) {
    const int gid = form_find_int("gid");
    if (!chat_check(gid) || !chat_kind_check(gid)) return;
    if (const int invited = form_find_int("invite_uid"); invited > 0 && is_from_own_form())
        cmd_chat_invite2(gid, form_find_int("invite_hid"), invited, form_ticked("invite_is_ugroup"));
    cmd_subscribeg(gid);
    if (!online_enter_cur_user(gid, nullptr)) return;

    set_writing_vars(gid);
    cmd_tpl_set_group_page(gid);
    chat_set_refresh_ref("refresh_ref", gid, 0);
    tpl_set("intro", group_get_intro(gid));
    tpl_set_int("max_file_size", cmd_max_file_bytes());
    tpl_set_on("chat_show_users", chat_show_users(c));
    tpl_show2("c_frame.htm");
}

void show_menu_again(chan& c, bool with_file) {
    tpl_set_on("attach_file", with_file);
    tpl_reset("message");
    tpl_reset("isfiles");
    cmd_chat_menu(c);
}

// ---- Who is there

std::string invite_options(int gid, int uid) {
    std::string options;
    const auto add = [&](bool is_ugroup, const friend_entry& entry) {
        const std::string option = str_format("<option value=\"%d_%d_%d\">%s</option>\n", is_ugroup, entry.hid,
                                              entry.uid, lib_html_encode(entry.display).c_str());
        if (options.size() + option.size() <= invite_options_max_bytes) options += option;
    };
    for (const friend_entry& entry : user_get_sorted_friends(uid)) {
        const bool is_himself = entry.hid == host_id() && entry.uid == uid;
        if (entry.uid > 0 && !is_himself && !online_find(gid, entry.hid, entry.uid) &&
            presence_is_there(user_state_get(entry.hid, entry.uid)))
            add(false, entry);
    }
    for (const friend_entry& entry : user_ugroups_read(uid))
        if (entry.hid == host_id() && entry.flags & umember_flag::can_send_to) add(true, entry);
    return options;
}

void show_user(int gid, const online_entry& member) {
    const bool ignoring = cmd_is_ignoring_user(gid, cur.user.hid, cur.user.uid, member.hid, member.uid);
    const std::string who = str_format("&gid=%d&hid=%d&uid=%d", gid, member.hid, member.uid);
    tpl_set("user_ref", chat_user_ref(gid, member.hid, member.uid, member.display));
    tpl_set_int("user_hid", member.hid);
    tpl_set_int("user_uid", member.uid);
    tpl_set("user_display", member.display);
    tpl_set_on("is_admin", user_isroot(member.hid, member.uid));
    tpl_set_on("is_me", member.hid == cur.user.hid && member.uid == cur.user.uid);
    tpl_set_on("user_is_idle", member.idle_since != 0);
    tpl_set_on("ignoring", ignoring);
    tpl_set(ignoring ? "start_ignore_ref" : "stop_ignore_ref", "");
    tpl_set_cmd(ignoring ? "stop_ignore_ref" : "start_ignore_ref", ignoring ? "cmd_stop_ignore" : "cmd_start_ignore",
                "%s", who.c_str());
    tpl_show_cb();
}

void cmd_chat_idle(chan&) {
    const int gid = form_find_int("gid");
    if (gid < 1) return cmd_ok(false, "no gid given");
    if (!chat_check(gid)) return;
    online_set_idle_time(gid, cur.user.hid, cur.user.uid, form_find_int("cmd_chat_idle"));
    cmd_ok(true, "OK");
}

// ---- Leaving

void show_what_follows(chan& c, int transcript) {
    if (c.loggedin && c.loggedin->hide_menu)
        return transcript > 0 ? cmd_show_msg_content_mid(c, transcript) : cmd_call_logout();
    if (transcript == 0) return cmd_show_subscribed_groups(c);
    const bool has_messages = cmd_use_instant_messages();
    cmd_okf(true, "%s <a href=\"%s\">%s</a>",
            !has_messages ? lang_get("A chat room transcript has been automatically saved.")
            : c.client
                ? lang_get("A chat room transcript has been automatically saved in your old instant messages list.")
                : lang_get("What was said is saved among your messages."),
            cmd_ref(has_messages ? "show_msg" : "show_msg_content", "&mid=%d", transcript).c_str(),
            lang_get("View transcript"));
}

void cmd_chat_leave(chan& c) {
    if (!local_check()) return;
    const int hid = form_find_int("hid"), gid = form_find_int("gid");
    if (hid != host_id()) {
        hosts_tell(hid, "chat_leave", sform_fields({{"gid", gid}, {"uid", cur.user.uid}}));
        return cmd_show_subscribed_groups(c);
    }
    const auto transcript = std::make_shared<std::optional<int>>();
    online_leave(gid, cur.user.hid, cur.user.uid, [transcript](int mid) { *transcript = mid; });
    cmd_change_in_turns(
        c, [transcript](const turn&) { return !transcript->has_value(); },
        [&c, transcript] { show_what_follows(c, **transcript); });
}

void cmd_remote_chat_leave(chan&) {
    online_leave(form_find_int("gid"), form_find_int("host_id"), form_find_int("uid"));
    hprint("1 ok\r\n");
}

// Of an encrypted room, which only the desktop client can read. Anybody can name any room here, so one of ours tells
// its title only to those who may enter.
void cmd_save_chat_transcript(chan&) {
    const int hid = form_find_int("hid"), gid = form_find_int("gid");
    const bool may_enter = hid != host_id() || member_can_read(gid, cur.user.hid, cur.user.uid);
    umessage_parameters message;
    message.from_hid = hid;
    message.from_display = may_enter ? group_just_title(hid, gid) : lang_get("Chat room");
    message.to_hid = cur.user.hid;
    message.to_uid = cur.user.uid;
    message.to_display = cur.user.display;
    message.real_to_hid = std::to_string(cur.user.hid);
    message.real_to_uid = std::to_string(cur.user.uid);
    message.text = form_find("msg");
    if (form_def("att")) message.attachments.push_back({lang_get("Transcript.txt"), "text/plain", form_find("att")});
    message.is_read = true;
    message.transcript_type = transcript_kind::chat_room;
    message.is_encrypted = form_find_int("is_encrypted") != 0;

    const umessage_result result = umessage_add_local_or_remote(message);
    const bool as_wished = result || !user_value_true(cur.user.uid, "chat_transcripts");
    cmd_ok(as_wished, as_wished ? "OK" : cmd_echo(result.text));
}

const command_table commands{
    {chain::any_user, 35, "cmd_chat_users", match::either, cmd_chat_users},
    {chain::any_user, 36, "cmd_chat_menu", match::either, cmd_chat_menu},
    {chain::any_user, 37, "cmd_chat_attach", match::either, [](chan& c) { show_menu_again(c, true); }},
    {chain::any_user, 38, "cmd_chat_attach_cancel", match::either, [](chan& c) { show_menu_again(c, false); }},
    {chain::any_user, 45, "chat_list", match::either, cmd_chat_list},
    {chain::any_user, 68, "r_chat_list", match::either, cmd_chat_list},
    {chain::any_user, 90, "cmd_chat_idle", match::either, cmd_chat_idle},
    {chain::local_user, 53, "save_chat_transcript", match::exact, cmd_save_chat_transcript, sent_from::own_form},
    {chain::local_user, 129, "r_chat_list", match::either, cmd_chat_list},
    {chain::local_user, 149, "cmd_chat_leave", match::either, cmd_chat_leave},
};

const host_command_table host_commands{
    {"chat_leave", cmd_remote_chat_leave},
};

}  // namespace

// ---- Checks

// A desktop client may listen to a discussion as it does to a room, but not get round the right to read those.
bool chat_check(int gid) {
    return group_check(gid, lang_get("chat room"), true) && (group_ischat(*group_local(gid)) || disc_check(gid));
}

bool chat_kind_check(int gid) {
    const gdat* room = group_local(gid);
    if (room && group_ischat(*room)) return true;
    cmd_ok_langf(false, "No such chat room (%d)\n", gid);
    return false;
}

refusal chat_encryption_refusal(const chan& c) {
    if (!c.client)
        return lang_get(
            "This is an encrypted chat room. You need to use the Windows client to use encrypted chat rooms");
    if (c.client_version < version_24c())
        return lang_get("This is an encrypted chat room. You need version 2.4c or later to use encrypted chat rooms");
    if (c.user && uinfo_gets(c.user, user_text::certificate).empty()) return need_encryption;
    return {};
}

bool cmd_encrypted_chat_check(chan& c) {
    const refusal why = chat_encryption_refusal(c);
    if (!why) return true;
    if (why == need_encryption && !cur.user.local && user_is_cached(c.user))
        cmd_remote_user_refetch_details(c);
    else
        cmd_ok(false, *why);
    return false;
}

// ---- Being there

bool online_enter_cur_user(int gid, chan* listening) {
    const gdat* room = group_local(gid);
    if (room && gdat_is_encrypted(*room) && !cmd_encrypted_chat_check(*cur.chan)) return false;
    const request_user& me = cur.user;
    if (online_enter(gid, me.hid, me.uid, me.display, cmd_cur_full_user_name(), listening,
                     chat_show_users_do(gid, cur.is_zelvik_client, me.hid, me.uid)))
        return true;
    cmd_ok_langf(false,
                 "Only %d users are allowed in a chat room at once, and there are already that many in this chat room",
                 ini_get_int(setting::max_users_per_chat_room));
    return false;
}

bool chat_show_users_do(int gid, bool is_client, int hid, int uid) {
    if (!is_client && !ini_true(setting::web_show_chat_users)) return false;
    switch (users_shown_to(ini_get_int(setting::chat_show_users))) {
    case users_shown_to::nobody: return false;
    case users_shown_to::administrators: return user_isroot(hid, uid);
    case users_shown_to::moderators: return member_can_moderate(gid, hid, uid);
    }
    return true;
}

bool chat_show_users(const chan& c) {
    return chat_show_users_do(form_find_int("gid"), c.client, cur.user.hid, cur.user.uid);
}

// ---- Pages

void cmd_chat_menu(chan&) {
    const int gid = form_find_int("gid");
    if (!chat_check(gid)) return;
    set_writing_vars(gid);
    tpl_show2("c_menu.htm");
}

void cmd_chat_users(chan& c) {
    if (!chat_check(form_find_int("gid"))) return;
    cmd_tpl_reset();
    tpl_set_on("chat_show_users", chat_show_users(c));
    tpl_set_callback(cmd_users_cb);
    if (cur.user.local) tpl_set("invite_options", invite_options(form_find_int("gid"), cur.user.uid));
    tpl_show2("c_users.htm");
}

void cmd_users_cb() {
    if (!chat_show_users(*cur.chan)) return;
    const int gid = form_find_int("gid");
    for (const auto& [hid, uid] : online_start(gid))
        if (const online_entry* member = online_find(gid, hid, uid)) show_user(gid, *member);
}

std::string chat_user_ref(int gid, int hid, int uid, const std::string& display) {
    return str_format("%s?cmd=user_list&hid=%d&uid=%d&tok=%s&display=%s&gid=%d", hosts_get(cur.user.hid).c_str(), hid,
                      uid, cur.user.token.c_str(), ref_encode(display).c_str(), gid);
}
