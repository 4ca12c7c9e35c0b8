// All of msg_page.h but the list itself, which is cmd_msg_list.cpp.
#include "messages/msg_page.h"

#include <algorithm>
#include <utility>

#include "base/dlib.h"
#include "base/lib_encode.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "messages/msg_form.h"
#include "messages/reminder.h"
#include "user_groups/ugroup_rights.h"
#include "users/loggedin.h"
#include "users/remote_users.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// Counted before encoding. A piece may be shorter but not longer, since the cut at a gap only
// takes bytes away.
constexpr size_t text_piece_bytes = 1000;
constexpr time_t latest_time = INT32_MAX;  // that a record can hold

// Between words where it can, so that links and smileys stay whole.
std::string_view take_piece(std::string_view& text) {
    std::string_view piece = utf8_cut(text, text_piece_bytes);
    // The white space at the gap stays with the piece before it, so the pieces put together give
    // the text unchanged. A long run without white space is taken as utf8_cut left it, which keeps
    // the loop in msg_set_text moving forward.
    const size_t gap = piece.find_last_of(white_space);
    if (piece.size() < text.size() && gap != piece.npos) piece = piece.substr(0, gap + 1);
    text.remove_prefix(piece.size());
    return piece;
}

// As people say it: "1.2 MB".
std::string rough_size(int64_t bytes) {
    constexpr int64_t kb = 1024, mb = kb * kb;
    // Kilobytes are rounded to the nearest: 1536 bytes give (1536 + 512) / 1024 = 2 KB. Just below
    // a megabyte this reads 1024 KB.
    if (bytes >= mb) return lang_stringf("%1.1f MB", double(bytes) / mb);
    return bytes >= kb ? lang_stringf("%d KB", int((bytes + kb / 2) / kb)) : lib_bytes_string(bytes);
}

// Reads what msg_time_field writes: "2030-12-31T23:59" splits into five numbers. Further parts,
// such as seconds, must be numbers too but are not used. No part may be longer than four digits,
// so the conversions stay small.
time_t parse_local_time(std::string_view text) {
    const std::vector<std::string> parts = token_split(text, "-T: ");
    if (parts.size() < 5 ||
        !std::ranges::all_of(parts, [](auto& part) { return part.size() <= 4 && lib_is_number(part); }))
        return msg_bad_time;
    const auto part = [&](int n) { return str_to_int(parts[n]); };
    // The parts are read off the user's clock, so his offset is taken away to get seconds since
    // 1970. A result of 0 would look like msg_no_time, so it becomes msg_bad_time as well.
    const time_t time = lib_make_time2(part(0), part(1), part(2), part(3), part(4), 0) - lib_cur_time_offset();
    return time > 0 ? time : msg_bad_time;
}

}  // namespace

// ---- Handlers

bool msg_user_check() {
    if (cmd_cur_local_uid() > 0) return true;
    cmd_ok_lang(false, "Only a user of this server has messages here");
    return false;
}

// The pointer leads to the stored note itself, so what msg_answer writes through it is there for a
// later request. A visitor who has no login here but is known from another server has his note
// under his hid and uid.
page_note* msg_page_note() {
    if (!cur.chan || cur.is_zelvik_client) return nullptr;
    return cur.chan->loggedin ? &cur.chan->loggedin->note : remote_user_note(cur.user.hid, cur.user.uid);
}

// Without a place for a note the text is the reply itself, encoded only when it is not for the
// desktop client. Otherwise it is kept unencoded, replaces a note not yet shown, and the reply
// becomes a redirect.
void msg_answer(bool success, std::string_view text, int open_mid) {
    page_note* note = msg_page_note();
    if (!note) return cmd_ok(success, cur.is_zelvik_client ? std::string(text) : lib_html_encode(text));
    *note = {std::string(text), !success};
    cur.reply.location = msg_view_ref(msg_view_from_form(), open_mid);
}

// A page that only renews its rows leaves the note for the one that is meant to show it.
void msg_take_note() {
    page_note* note = msg_page_note();
    if (!note || note->text.empty() || form_value_specified("rows_beside")) return;
    // Emptying the text is what makes the note appear once. is_bad may keep its old value, because
    // it is not looked at while the text is empty.
    tpl_set("note", std::exchange(note->text, ""));
    tpl_set_on("note_is_bad", note->is_bad);
}

// An empty result has been answered already, so the caller has only to return. A mid of 0 or less
// is not looked up at all.
std::optional<umsg> msg_read_or_answer(int uid, int mid) {
    std::optional<umsg> message = mid > 0 ? umsg_read(uid, mid) : std::nullopt;
    if (!message) msg_answer(false, lang_get("That message no longer exists"));
    return message;
}

std::vector<msg_folder> msg_folders() {
    const int uid = cmd_cur_uid();
    const user_folder_names* kept = user_folder_names_get(uid);
    std::vector<msg_folder> folders;
    // Empty names are skipped but still counted, because messages refer to folders by number. The
    // names "Work", "" and "Home" give folders 1 and 3.
    for (int number = 1; const std::string& name : kept ? kept->names : user_folder_names_read(uid).names) {
        if (!name.empty()) folders.push_back({number, name});
        number++;
    }
    return folders;
}

// ---- Words

bool msg_is_unsent(const umsg& message) {
    // A reminder about an existing message does not count as unsent; one that holds a message of
    // its own does.
    return message.type == umsg_type::draft || (message.type == umsg_type::reminder && !message.reminder_of_message);
}

bool msg_is_own(const umsg& message) {
    return message.type == umsg_type::sent || message.is_sent_reminder || msg_is_unsent(message);
}

std::string msg_sender_name(const umsg& message) {
    // Only an outside sender has a display that may combine name and mail address. If no name can
    // be taken from it, the whole display is shown.
    const std::string name(message.from_uid == outside_uid ? str_trim(lib_extract_email_name(message.from_display))
                                                           : "");
    return name.empty() ? message.from_display : name;
}

std::string msg_recipient_names(std::span<const umsg_recipient> recipients) {
    std::vector<std::string> names;
    for (const umsg_recipient& each : recipients) {
        // The current user goes to the front wherever he stands in the list, so Bob, himself and
        // Dana become "you, Bob and Dana". For a group the filter index is one less than the
        // stored group value, and the max keeps a plain user's 0 from becoming -1.
        if (each.group == 0 && each.hid == cmd_cur_hid() && each.uid == cmd_cur_uid())
            names.insert(names.begin(), lang_get("you"));
        else
            names.push_back(ugroup_display3(each.display, std::max(each.group - 1, 0)));
    }
    if (names.size() < 2) return names.empty() ? "" : names[0];
    const std::string others = str_join(std::span(names).first(names.size() - 1), ", ");
    return lang_stringf("%s and %s", others.c_str(), names.back().c_str());
}

std::string msg_when(time_t time) {
    const tm local = lib_localtime_user(time);
    return lang_stringf("%s at %s", lang_date_string_short(local).c_str(), lang_time_string(local).c_str());
}

std::string msg_short_when(time_t time) {
    const tm local = lib_localtime_user(time);
    // Both times go through the user's clock, so "today" changes at his midnight and not at the
    // server's.
    return lib_day_dif(lib_localtime_user(time_now()), local) == 0 ? lang_time_string(local)
                                                                   : lang_date_string_short(local);
}

void msg_set_text(const std::string& text) {
    tpl_set("message", text);
    // The callback holds its own copy of the text, so it does not depend on the caller's string
    // when the template asks for the rows.
    tpl_set_callback3([text] {
        for (std::string_view rest = text; !rest.empty();) {
            tpl_set("message_piece", take_piece(rest));
            tpl_show_cb();
        }
    });
}

void msg_set_attachments(const umsg& message) {
    tpl_set_on("has_attachments", !message.attachments.empty());
    tpl_set_callback4([message] {
        // Broadcasts lie in a store with an owner of its own and are fetched by another command,
        // though the parameters are the same.
        const char* command = message.owner_uid == broadcast_store_uid ? "broadcast_attachment" : "msg_attachment";
        for (int aid = 0; const umsg_attachment& each : message.attachments) {
            tpl_set_int("aid", aid);
            tpl_set("att_name", each.name);
            tpl_set("att_size", rough_size(each.size));
            tpl_set_on("att_is_gone", !lib_exists(umsg_attachment_path(message, aid)));
            tpl_set_on("att_is_shown", cmd_harmless_type(each.content_type).has_value());
            // Keeps a tick to drop this attachment when the form is shown again.
            tpl_set_on("att_is_dropped", !form_findi("attachf_drop", aid).empty());
            // The aid is the position in the list, from 0. It may be raised only here, after the
            // rows above have used it for the path and the drop field.
            tpl_set_cmd_fname("att_ref", each.name, command, "&mid=%d&aid=%d", message.mid, aid++);
            tpl_show_cb();
        }
    });
}

// ---- Times in forms

time_t msg_form_due_time() {
    // The first field present decides, even if its value is bad: time_local, then delay, then
    // time. A delay must be above 0.
    if (form_def("time_local")) return parse_local_time(form_find("time_local"));
    if (form_def("delay")) return form_find_int("delay") > 0 ? time_now() + form_find_int("delay") : msg_bad_time;
    // Any negative number ends up as msg_bad_time, so -5 becomes -1.
    return std::max<time_t>(str_to_int64(form_find("time")), msg_bad_time);
}

std::string msg_time_field(time_t time) {
    // tm counts years from 1900 and months from 0. Seconds are lost, so a time read back may be up
    // to 59 seconds earlier.
    const tm local = lib_localtime_user(time);
    return str_format("%04d-%02d-%02dT%02d:%02d", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour,
                      local.tm_min);
}

refusal msg_reminder_check(time_t due, int repeat_s) {
    // The lower bound catches both msg_no_time and msg_bad_time, so callers can pass on the result
    // of msg_form_due_time as it is.
    if (due <= 0 || due > latest_time) return lang_get("Choose a valid date and time.");
    if (due < time_now()) return lang_stringf("That time has passed. It is now %s.", msg_when(time_now()).c_str());
    // A repeat of 0 means that the message is not repeated.
    if (repeat_s != 0 && repeat_s < reminder_min_repeat_s)
        return lang_stringf("A message can be repeated every %d seconds at most.", reminder_min_repeat_s);
    return reminder_list_full(cmd_cur_local_uid());
}
