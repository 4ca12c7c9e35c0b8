#include "conversation/cmd_chat_push.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "conversation/cmd_chat.h"
#include "conversation/cmd_chat_lines.h"
#include "conversation/cmd_talk.h"
#include "conversation/listener.h"
#include "conversation/talk.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group_index.h"
#include "discussions/group_texts.h"
#include "discussions/ifile.h"
#include "discussions/item_index.h"
#include "discussions/member_rights.h"
#include "users/rooms.h"
#include "users/uinfo.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// ---- A new line

std::string old_client_line(const chan& c, int gid, const idx_item& line) {
    const bool with_time = ini_true(setting::chat_show_times) && line.date != 0;
    const std::string text = (with_time ? chat_line_time(line) + " - " : "") + cmd_chat_get_subject(c, gid, line);
    std::string lines = str_format("DATA %d:%s\r\n", line.number, lib_string_encode(text).c_str());
    if (const int fid = item_get_fid(line); fid > 0)
        lines += str_format("ATTACH %d:%s\r\n", fid, lib_string_encode(ifile_name(gid, fid)).c_str());
    lines += str_format("FROM %d:%d:%s\r\n", line.from_hid, line.from_uid, line.from.c_str());
    if (line.to_hid > 0) {
        const online_entry* recipient = online_find(gid, line.to_hid, line.to_uid);
        const bool wants_name = c.client_version >= lib_version_to_int("2.1h");
        lines.append("PRIVATE ")
            .append(!wants_name ? "TRUE"
                    : recipient ? str_until(recipient->display, "\r\n")
                                : "1")
            .append("\r\n");
    }
    if (!item_is_accepted(line)) lines += "NOT-ACCEPTED TRUE\r\n";
    return lines;
}

std::string worded_for(const chan& c, int gid, const idx_item& line) {
    const lang_scope reader(uinfo_gets(c.user, user_text::language));
    const int offset = lib_cur_time_offset();
    lib_set_time_offset(uinfo_geti(c.user, user_int::time_diff));
    const std::string lines =
        c.client_version >= version_24c() ? give_chat_msg(c, gid, line) : old_client_line(c, gid, line);
    lib_set_time_offset(offset);
    return str_format("TYPE addline %d:%d\r\n", host_id(), gid) + lines;
}

// All of a listener that the wording depends on: most of a room get the same bytes, which are made once.
using wording = std::tuple<int, int, bool, std::string_view>;

wording wording_of(const chan& c) {
    return {c.client_version, uinfo_geti(c.user, user_int::time_diff),
            uinfo_gets(c.user, user_text::certificate).empty(), uinfo_gets(c.user, user_text::language)};
}

// A line that names a server but no user of it has no recipient to be pushed to.
bool is_pushed_to(const item_viewer& viewer, const idx_item& line) {
    const bool is_for_nobody = line.to_hid > 0 && !item_has_recipient(line);
    return item_can_see(viewer, line) && (!is_for_nobody || item_is_from(line, viewer.hid, viewer.uid));
}

// ---- Who is there

std::string present_user_line(const chan& c, const online_entry& member) {
    const int idle_s = member.idle_since ? int(time_now() - member.idle_since) : 0;
    const std::string display = lib_string_encode(member.display);
    if (c.client_version < version_24c())
        return str_format("useri %d:%d:%d:%s\r\n", member.hid, member.uid, idle_s, display.c_str());
    return str_format("useri %d:%d:%d:%s:%s\r\n", idle_s, member.hid, member.uid,
                      lib_string_encode(member.full_name).c_str(), display.c_str());
}

void show_present_users(const chan& c, int gid) {
    if (c.client_version < lib_version_to_int("2.3f")) {
        tpl_set_callback(cmd_users_cb);
        tpl_set_on("is_room_data", true);
        return tpl_show("c_users.htm");
    }
    for (const auto& [hid, uid] : online_start(gid))
        if (const online_entry* member = online_find(gid, hid, uid)) hprint(present_user_line(c, *member));
}

// ---- The room's data

void write_room(const gdat& room) {
    const int gid = room.gid, hid = cur.user.hid, uid = cur.user.uid;
    cmd_hprint_success();
    if (form_value_specified("first_time")) hprint("intro " + lib_string_encode(group_get_intro(gid)) + "\r\n");
    hprintf("chat_info %d:%d:%d:%d:%d:%d\r\n", member_can_mod(gid, hid, uid), member_can_moderate(gid, hid, uid),
            member_can_add(gid, hid, uid), member_can_post(gid, hid, uid), ini_get_bytes(setting::max_file_size),
            gdat_is_encrypted(room));
    cmd_chat_items_cb();
}

void show_room_to_old_client(int gid) {
    cmd_tpl_reset();
    member_settings(gid);
    tpl_set("intro", group_get_intro(gid));
    tpl_set_int("max_file_size", ini_get_bytes(setting::max_file_size));
    tpl_set_on("first_time", form_value_specified("first_time"));
    tpl_set_callback(cmd_chat_items_cb);
    tpl_show("c_items.htm");
}

// ---- Subscriptions

// Also for one who may no longer enter the room: he must be able to get out of it.
void cmd_nochanges(chan& c) {
    const int gid = form_find_int("gid"), talk_id = form_find_int("tid");
    if (gid > 0) {
        online_leave(gid, cur.user.hid, cur.user.uid);
        if (chat_check(gid)) cmd_subscribeg(gid);
    }
    if (talk_id > 0) talk_leave(talk_id, cur.user.hid, cur.user.uid);
    const auto ended = std::ranges::find_if(c.changes, [=](const changes_entry& each) {
        return (gid > 0 && each.gid == gid) || (talk_id > 0 && each.talk_id == talk_id);
    });
    if (ended != c.changes.end()) c.changes.erase(ended);
}

const command_table commands{
    {chain::any_user, 41, "cmd_chat_data", match::either, cmd_chat_data},
    {chain::any_user, 88, "cmd_changes", match::either, cmd_changes},
    {chain::any_user, 89, "cmd_nochanges", match::either, cmd_nochanges},
};

}  // namespace

// Whatever points to the connection has its entry in c.changes, by which the close finds it.
void cmd_changes(chan& c) {
    const int gid = form_find_int("gid"), talk_id = form_find_int("tid");
    if (gid > 0) {
        if (!chat_check(gid)) return;
        if (cmd_keep_for_pushes(c)) {
            if (!online_enter_cur_user(gid, &c)) return;
            c.changes.insert(c.changes.begin(), {0, host_id(), gid});
        }
        cmd_chat_data(c);
    } else if (talk_id > 0) {
        if (!talk_check(talk_id)) return;
        if (cmd_keep_for_pushes(c)) {
            talk_set_listening(talk_id, cur.user.hid, cur.user.uid, c);
            c.changes.insert(c.changes.begin(), {talk_id, host_id(), gid});
        }
        cmd_talk_data(c);
    } else {
        cmd_ok(false, "Must specify tid or gid for cmd_changes\n");
    }
}

void cmd_chat_data(chan& c) {
    const int gid = form_find_int("gid");
    if (!chat_check(gid)) return;
    cmd_subscribeg(gid);
    if (!online_enter_cur_user(gid, nullptr)) return;
    if (c.client_version >= version_24c())
        write_room(*group_local(gid));
    else
        show_room_to_old_client(gid);
    if (chat_show_users(c)) show_present_users(c, gid);
}

void cmd_push_gid(int gid) {
    const std::optional<idx_item> line = item_get_last(gid);
    if (!line) {
        imsg("Could not retrieve last item in group\n");
        return;
    }
    std::map<wording, std::string> pushes;
    for (const auto& [hid, uid] : online_start(gid)) {
        chan* c = online_find(gid, hid, uid)->push_chan;
        if (!c || !c->user || !is_pushed_to(item_viewer_of(gid, hid, uid), *line)) continue;
        const auto [push, is_first] = pushes.try_emplace(wording_of(*c));
        if (is_first) push->second = worded_for(*c, gid, *line);
        listener_push(*c, push->second);
    }
}

void send_update_present(int gid, int hid, int uid, const std::string& display, const std::string& full_name,
                         bool present, int idle_seconds) {
    const bool is_idle_report = idle_seconds >= 0;
    const std::string type = str_format("TYPE %s %d:%d",
                                        is_idle_report ? "chat_idle"
                                        : present      ? "enters"
                                                       : "exits",
                                        host_id(), gid);
    const std::string seconds = is_idle_report ? str_format(":%d", idle_seconds) : "";
    const std::string who = str_format("\r\nDATA %d:%d", hid, uid), name = ":" + lib_string_encode(display) + "\r\n";
    const std::string for_new_clients = type + seconds + who + ":" + lib_string_encode(full_name) + name;
    const std::string for_old_clients = type + who + seconds + name;

    for (const member_id& id : online_start(gid)) {
        const online_entry& member = *online_find(gid, id.hid, id.uid);
        if (!member.push_chan || !member.shows_users || !member_can_read(gid, id.hid, id.uid)) continue;
        listener_push(*member.push_chan,
                      member.push_chan->client_version >= version_24c() ? for_new_clients : for_old_clients);
    }
}
