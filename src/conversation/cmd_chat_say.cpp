// How lines get into a chat room: by being said, and by being accepted where the room is moderated.
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_wrap.h"
#include "base/safe.h"
#include "conversation/cmd_chat.h"
#include "conversation/cmd_chat_lines.h"
#include "conversation/cmd_chat_push.h"
#include "core/chan.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group.h"
#include "discussions/ifile.h"
#include "discussions/item_access.h"
#include "discussions/item_delete.h"
#include "discussions/item_index.h"
#include "discussions/item_post.h"
#include "discussions/item_text.h"
#include "discussions/member_rights.h"
#include "users/current_user.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/sent_once.h"
#include "web/tpl.h"

namespace {

constexpr int64_t least_file_bytes = 3;  // a form whose file field is empty sends a line end
constexpr std::string_view encrypted_line = "Encrypted & signed message";
constexpr std::string_view file_only_line = " ";

std::string line_text(std::string_view display, std::string_view line, std::string_view body) {
    std::string text = "From: ";
    return text.append(display).append("\nSubject: ").append(line).append("\n\n").append(body);
}

// ---- Saying

struct saying {
    int gid;
    std::vector<std::string> lines;
    std::string body;  // in an encrypted room
    std::string file;  // its path; it goes with the last line
    item_parameters params;
};

saying saying_from_form(const gdat& room) {
    saying said{.gid = room.gid};
    const size_t width = chat_line_width();
    std::string_view text = utf8_cut(form_find("message"), chat_max_lines * width);
    if (gdat_is_encrypted(room)) {
        said.body = form_find("message");
        text = encrypted_line.substr(0, width - 10);
    }
    said.lines = lib_split_to_lines(text, int(width));
    std::erase_if(said.lines, [](const std::string& line) { return str_trim(line).empty(); });
    if (said.lines.size() > chat_max_lines) said.lines.resize(chat_max_lines);

    if (const std::string& upload = form_find_attachment("attach");
        !upload.empty() && lib_file_size(upload) >= least_file_bytes)
        said.file = upload;
    if (said.lines.empty() && !said.file.empty()) said.lines.emplace_back(file_only_line);

    const text_halves recipient = str_cut(form_find("sendto"), '_');
    const int to_uid = str_to_int(recipient.after);
    said.params = {.from_hid = cur.user.hid,
                   .from_uid = cur.user.uid,
                   .to_hid = to_uid > 0 ? str_to_int(recipient.before) : 0,
                   .to_uid = std::max(to_uid, 0),
                   .reply_to = -1,
                   .moderate = true,
                   .is_encrypted = form_find_int("is_encrypted") != 0,
                   .is_signed = form_find_int("is_signed") != 0,
                   .poster_name = cmd_cur_full_user_name()};
    return said;
}

refusal store_file(saying& said) {
    const int64_t size = lib_file_size(said.file);
    if (refusal why = ifile_room_check(said.gid, size)) return why;
    const int n = group_get_next_id(said.gid);
    if (n < 0) return lang_get("Chat Room message rejected");
    const int fid = ifile_add(said.gid, said.file,
                              {.item = n,
                               .from_hid = cur.user.hid,
                               .from_uid = cur.user.uid,
                               .to_hid = said.params.to_hid,
                               .to_uid = said.params.to_uid,
                               .from_name = cur.user.display,
                               .message = form_find("message"),
                               .name = attach_name("attach"),
                               .content_type = attach_type("attach")});
    if (fid < 0) return lang_get("Failed to save attachment");
    said.params.fids = {fid};
    said.params.attach_bytes = int(size);
    return {};
}

// The lines before a failure stay.
refusal store_lines(saying said) {
    for (const std::string& line : said.lines) {
        if (&line == &said.lines.back() && !said.file.empty())
            if (refusal why = store_file(said)) return why;
        if (!item_put_tof(said.gid, line_text(cur.user.display, line, said.body), said.params)) {
            const std::string failure = item_err().empty() ? lang_get("Chat Room message rejected") : item_err();
            ifile_delete_all(said.gid, said.params.fids);
            return failure;
        }
        cmd_push_gid(said.gid);
    }
    return {};
}

void answer_saying(chan& c, const refusal& why) {
    if (!c.client) {
        tpl_reset(why ? "message" : "isfiles");
        tpl_set("error", why.value_or(""));
        cmd_chat_menu(c);
    } else if (why) {
        cmd_ok(false, *why);
    } else if (form_value_specified("is_chat_listening")) {
        cmd_ok_lang(true, "OK");
    } else {
        cmd_chat_data(c);
    }
}

void cmd_chat_say(chan& c) {
    const int gid = form_find_int("gid");
    if (!chat_check(gid) || !chat_kind_check(gid)) return;
    if (!member_can_post(gid, cur.user.hid, cur.user.uid))
        return cmd_ok_lang(false, "You aren't allowed to post to this group");
    if (sent_already(c, cmd_chat_say)) return;
    const gdat& room = *group_local(gid);
    saying said = saying_from_form(room);
    if (gdat_is_encrypted(room) && !(said.params.is_encrypted && said.params.is_signed))
        return cmd_ok(false, cmd_encrypted_only_text);
    // Cut, nobody could decrypt it.
    if (said.body.size() > chat_body_max_bytes) return cmd_ok_lang(false, "The line is too long. Say it in several.");
    if (!cmd_attach_ok(said.file)) return;
    if (const refusal why = store_lines(std::move(said))) return answer_saying(c, why);
    sent_reply(c, [](chan& asker) { answer_saying(asker, {}); });
}

// ---- Moderating

refusal say_again(int gid, const idx_item& line) {
    const std::optional<std::string> stored =
        line.is_encrypted || line.is_signed ? item_get_item(gid, line) : std::nullopt;
    const item_parameters params{.from_hid = line.from_hid,
                                 .from_uid = line.from_uid,
                                 .to_hid = line.to_hid,
                                 .to_uid = line.to_uid,
                                 .reply_to = -1,
                                 .fids = line.fids,
                                 .is_encrypted = line.is_encrypted,
                                 .is_signed = line.is_signed,
                                 .poster_name = line.poster_name};
    const item_outcome copy =
        item_put_tof(gid, line_text(line.from, line.subject, stored ? item_body(*stored) : ""), params);
    if (!copy) return str_format("%s (%s)", lang_get("Failed to accept message"), item_err().c_str());
    // Who may open a file follows from the line that its record names.
    for (const int fid : line.fids)
        if (!ifile_set_item(gid, fid, copy.number)) emsg("File %d of room %d has lost its line\n", fid, gid);
    cmd_push_gid(gid);
    return {};
}

void cmd_chat_moderate(bool accept) {
    const int gid = form_find_int("gid"), n = form_find_int("mid");
    if (!chat_check(gid)) return;
    if (refusal why = cmd_chat_moderate_mid(gid, n, accept)) return cmd_ok(false, cmd_echo(*why));
    cmd_okf(true, "%d", n);
}

const command_table commands{
    {chain::any_user, 40, "cmd_chat_said", match::either, cmd_chat_say, sent_from::own_form},
    {chain::any_user, 70, "cmd_chat_say", match::either, cmd_chat_say, sent_from::own_form},
    {chain::local_user, 8, "chat_accept", match::exact, [](chan&) { cmd_chat_moderate(true); }, sent_from::own_form},
    {chain::local_user, 9, "chat_delete", match::exact, [](chan&) { cmd_chat_moderate(false); }, sent_from::own_form},
};

}  // namespace

refusal cmd_chat_moderate_mid(int gid, int n, bool accept) {
    const gdat* room = group_local(gid);
    if (!room || !group_ischat(*room) || !member_can_moderate(gid, cur.user.hid, cur.user.uid))
        return lang_get("You do not have permission to moderate this chat room");
    const std::optional<idx_item> line = idx_read_item(gid, n);
    if (!line || !item_can_see(item_viewer_of(gid, cur.user.hid, cur.user.uid), *line))
        return lang_get("That message no longer exists");
    if (accept && item_is_accepted(*line)) return {};  // said again, it would answer what was said since
    if (accept)
        if (refusal why = say_again(gid, *line)) return why;
    if (!item_del(gid, n)) return lang_get("The line could not be deleted");
    return {};
}
