/*
 * Shows the lines of a chat room, as template rows for a browser or an older client and as text
 * records for a newer one. cmd_chat_items gives the first page and cmd_chat_refresh answers the
 * polls after it; both make the user present first, as rows_to_show reads the point at which he
 * entered. Their templates get their rows from cmd_chat_items_cb, which has rows_to_show collect
 * them newest first and writes them oldest first. The form field chat_from ties the polls
 * together: it is the first number the page lacks, and next_ref carries it to the next poll.
 */
#include "conversation/cmd_chat_lines.h"

#include <algorithm>
#include <utility>

#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "conversation/cmd_chat.h"
#include "conversation/cmd_chat_invite.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group.h"
#include "discussions/group_texts.h"
#include "discussions/ifile.h"
#include "discussions/item_index.h"
#include "discussions/item_text.h"
#include "discussions/member_rights.h"
#include "users/rooms.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr int name_and_line_bytes = 215;
constexpr int narrowest_line_bytes = 20;
constexpr int max_rows = 10'000;
constexpr int catch_up_rows = 500;
constexpr size_t max_waiting_asked = 200;

constexpr std::string_view picture_endings[] = {".jpg", ".jpeg", ".png", ".gif", ".webp", ".bmp"};

// show_row empties these before it fills a row. Some, such as private_to and attach_name, are set
// only for lines that have them, and would otherwise keep the value of an earlier row.
constexpr std::string_view line_variables[] = {
    "attach_inline", "attach_num", "attach_name", "attachment_winname", "attach_ref", "private",
    "from_me",       "intro",      "is_mine",     "user_ref",           "message",    "user_name",
    "user_uid",      "user_hid",   "message_id",  "from_admin",         "msg_info",   "is_not_accepted",
    "private_to",
};

// Gives 0 for a withheld file and for a negative number too, so that callers need test only fid >
// 0.
int shown_fid(const idx_item& line) {
    return line.files_withheld ? 0 : std::max(item_get_fid(line), 0);
}

// ---- Which lines

struct list_row {
    int number;
    std::optional<idx_item> line;  // nothing: the room's introduction
};

struct row_list {
    std::vector<list_row> rows;  // newest first
    bool has_gap = false;        // between them and what the page has
};

// A page that keeps the lines it has must not miss any, however many were said between two of its polls, or it says so.
bool is_catching_up() {
    return form_def("catch_up") && form_find_int("chat_from") > 0;
}

// With the setting at 30 this gives 30, or 500 while catching up; a setting of 800 gives 800 in
// both cases.
size_t row_limit() {
    const int limit = std::clamp(ini_get_int(setting::chat_messages), 0, max_rows);
    return is_catching_up() ? std::max(limit, catch_up_rows) : limit;
}

// The introduction stands between the lines from before he came and those since. A page that was asleep has left the
// room meanwhile, and comes anew.
row_list rows_to_show(int gid, const item_range& range, bool with_intro) {
    // With items 5 to 120 and chat_from 100, the walk goes from 120 down to 100.
    const int from = form_find_int("chat_from"), first = std::max({range.min, from, 1});
    row_list list;
    if (first > range.max) return list;

    const item_viewer viewer = cmd_item_viewer(gid);
    const int entry_mark = online_get_enter_point(gid, viewer.hid, viewer.uid);
    const time_t too_old = time_now() - ini_get_time(setting::chat_messages_from);
    const size_t limit = row_limit();
    bool intro_is_due = with_intro && from <= 0 && !group_get_intro(gid).empty();
    int passed_over = 0;
    for (int n = range.max; n >= first && !list.has_gap; n--) {
        if (n <= entry_mark && list.rows.size() < limit && std::exchange(intro_is_due, false))
            list.rows.push_back({n, {}});
        // When catching up, the walk goes on past the limit to learn whether a line for him is
        // being left out.
        if (list.rows.size() >= limit && !is_catching_up()) break;
        std::optional<idx_item> line = idx_read_item(gid, n);
        if (!line) continue;
        // And so are all before it.
        const bool is_left_out = list.rows.size() >= limit || (n <= entry_mark && line->date <= too_old);
        if (is_left_out && !is_catching_up()) break;
        const bool is_for_him = item_can_see(viewer, *line) &&
                                !cmd_is_ignoring_user(gid, viewer.hid, viewer.uid, line->from_hid, line->from_uid);
        if (is_left_out)
            list.has_gap = is_for_him || ++passed_over == catch_up_rows;
        else if (is_for_him)
            list.rows.push_back({n, std::move(line)});
    }
    return list;
}

// ---- The variables of a row

// Not every program that sends one names its type, and not every name has an ending.
bool is_picture(const ifile_rec& file) {
    const auto ends_name = [&](std::string_view ending) { return lib_stri_ends_with(file.name, ending); };
    return std::ranges::any_of(picture_endings, ends_name) ||
           cmd_harmless_type(file.content_type).value_or("").starts_with("image/");
}

void set_file_vars(int gid, int fid, const ifile_rec& file) {
    tpl_set_int("attach_num", fid);
    tpl_set("attach_name", file.name);
    tpl_set("attachment_winname", cmd_winname(file.name));
    const std::string link = ifile_ref2(gid, fid, cur.user.short_token);
    tpl_set("attach_ref", cur.is_zelvik_client ? link : lib_textarea_encode(link));
    tpl_set_on("attach_inline", is_picture(file) && ifile_size(gid, fid) < ini_get_bytes(setting::chat_images_inline));
}

void set_line_vars(const chan& c, int gid, const idx_item& line) {
    const bool is_mine = item_is_author(line, cur.user.hid, cur.user.uid), is_dated = line.date != 0;
    tpl_set("message", cmd_chat_get_subject(c, gid, line));
    tpl_set_int("message_id", line.number);
    tpl_set("user_name", line.from);
    tpl_set("user_ref", chat_user_ref(gid, line.from_hid, line.from_uid, line.from));
    tpl_set_int("user_hid", line.from_hid);
    tpl_set_int("user_uid", line.from_uid);
    tpl_set_if("date", is_dated, lib_datetime_string(line.date));
    tpl_set_if("short_date", is_dated, lang_date_string_short(lib_localtime_user(line.date)));
    tpl_set("short_time", chat_line_time(line));
    tpl_set_on("is_mine", is_mine);
    tpl_set_on("from_me", is_mine);
    tpl_set_on("private", item_has_recipient(line));
    if (item_has_recipient(line)) tpl_set("private_to", online_display(gid, line.to_hid, line.to_uid));
    tpl_set_on("from_admin", member_can_moderate(gid, line.from_hid, line.from_uid));
    tpl_set_on("is_not_accepted", !item_is_accepted(line));

    const int fid = shown_fid(line);
    const ifile_rec file = fid > 0 ? ifile_get(gid, fid).value_or(ifile_rec()) : ifile_rec();
    if (fid > 0) set_file_vars(gid, fid, file);
    if (c.client && c.client_version >= lib_version_to_int("2.1g"))
        tpl_setf("msg_info", "%d:%d:%d:%d:%s", line.number, !item_is_accepted(line), item_has_recipient(line), fid,
                 file.name.c_str());
}

void show_row(const chan& c, int gid, const list_row& row) {
    for (const std::string_view variable : line_variables) tpl_set(variable, "");
    tpl_set_int("i", row.number);
    if (row.line)
        set_line_vars(c, gid, *row.line);
    else
        tpl_set("intro", group_get_intro(gid));
    tpl_show_cb();
}

// ---- Commands

bool cmd_any_new_chat_items(int gid) {
    return group_get_upto(host_id(), gid) >= form_find_int("chat_from");
}

void cmd_chat_items(chan&) {
    const int gid = form_find_int("gid");
    if (!chat_check(gid)) return;
    cmd_subscribeg(gid);
    if (!online_enter_cur_user(gid, nullptr)) return;
    tpl_set_group_name(host_id(), gid);
    tpl_set("title", gdat_just_title(*group_local(gid)));
    cmd_tpl_reset();
    member_settings(gid);
    tpl_set_callback(cmd_chat_items_cb);
    tpl_show2("c_items.htm");
}

// No more than a page can show, since each of them is said again.
void accept_listed_lines(int gid) {
    // The table does not bind the refresh commands to sent_from::own_form, so the check is made
    // here, for accepting alone; a poll from elsewhere still gets its lines.
    if (!is_from_own_form()) return;
    for (size_t k = 0; k < max_waiting_asked; k++) {
        // The fields count up from accept_mid0, and the first that is not positive ends the list.
        // A refusal is logged and the next line is tried.
        const int n = form_find_int("accept_mid" + std::to_string(k));
        if (n <= 0) return;
        if (refusal why = cmd_chat_moderate_mid(gid, n, true))
            imsg("Line %d of room %d is not accepted - %s\n", n, gid, why->c_str());
    }
}

// Of the lines that a page shows as waiting, those that a moderator has dealt with meanwhile.
std::string settled_lines(int gid) {
    std::vector<std::string> numbers = token_split(form_find("waiting"), " ", max_waiting_asked);
    // A number that is no longer a valid item counts as settled. From "14 17 x", with 17 still
    // valid, "14" remains.
    std::erase_if(numbers,
                  [gid](const std::string& n) { return !lib_is_number(n) || item_is_valid(gid, str_to_int(n)); });
    return str_join(numbers, " ");
}

void cmd_chat_refresh(chan&) {
    const int gid = form_find_int("gid");
    if (!chat_check(gid)) return;
    // Asked before online_enter_cur_user, which makes him present and would hide that he had been
    // gone.
    const bool was_present = online_find(gid, cur.user.hid, cur.user.uid);
    if (!online_enter_cur_user(gid, nullptr)) return;
    // Comes before the test for new lines, so that a line said again on being accepted can be in
    // this same answer.
    accept_listed_lines(gid);

    const bool any_new = cmd_any_new_chat_items(gid);
    if (any_new || !was_present) cmd_subscribeg(gid);
    tpl_set_on("can_moderate", member_can_moderate(gid, cur.user.hid, cur.user.uid));
    tpl_set_on("no_new_items", !any_new);
    if (!any_new) chat_set_refresh_ref("next_ref", gid, form_find_int("chat_from"));
    if (form_def("waiting")) tpl_set("settled", settled_lines(gid));
    cmd_tpl_reset();
    tpl_set_callback(cmd_chat_items_cb);
    tpl_show2("c_refresh.htm");
}

const command_table commands{
    {chain::update, 4, "cmd_chat_refresh", match::exact, cmd_chat_refresh},
    {chain::any_user, 3, "cmd_chat_refresh", match::either, cmd_chat_refresh},
    {chain::any_user, 39, "cmd_chat_items", match::either, cmd_chat_items},
};

}  // namespace

// The name and the text share the bytes: a name of 15 leaves 200, while one of 200 would leave 15
// and gets 20.
int chat_line_width() {
    return std::max(name_and_line_bytes - int(cur.user.display.size()), narrowest_line_bytes);
}

// A plain line has its text in the subject; for an encrypted or signed one the item itself is
// read. Failures and refusals come back as text too, and so are shown in place of the message.
std::string cmd_chat_get_subject(const chan& c, int gid, const idx_item& line) {
    if (!line.is_encrypted && !line.is_signed) return line.subject;
    const std::optional<std::string> text = item_get_item(gid, line);
    if (!text) return "Failed to get message contents";
    if (refusal why = chat_encryption_refusal(c)) return *why;
    return stringwidth(item_body(*text), chat_body_max_bytes);
}

std::string chat_line_time(const idx_item& line) {
    return line.date != 0 ? lang_time_string(lib_localtime_user(line.date)) : "";
}

std::string give_chat_msg(const chan& c, int gid, const idx_item& line) {
    const int fid = shown_fid(line);
    return str_format("msg_info %d:%d:%d:%d:%d:%d:%s:%s\r\nmsg_from %d:%d:%s:%s\r\nmessage %s\r\n", line.number,
                      !item_is_accepted(line), item_has_recipient(line), line.is_encrypted, line.is_signed, fid,
                      fid > 0 ? lib_string_encode(ifile_name(gid, fid)).c_str() : "",
                      lib_string_encode(chat_line_time(line)).c_str(), line.from_hid, line.from_uid,
                      lib_string_encode(line.poster_name).c_str(), lib_string_encode(line.from).c_str(),
                      lib_string_encode(cmd_chat_get_subject(c, gid, line)).c_str());
}

void cmd_chat_items_cb() {
    const chan& c = *cur.chan;
    const int gid = form_find_int("gid");
    const std::optional<item_range> range = group_getrange(host_id(), gid);
    if (!range) return;
    const bool as_lines = c.client && c.client_version >= version_24c();
    // The introduction is asked for only when rows go through the template. Records have no form
    // for it, and row->line is read below without a test.
    const auto [rows, has_gap] = rows_to_show(gid, *range, !as_lines);
    for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
        if (as_lines)
            hprint(give_chat_msg(c, gid, *row->line));
        else
            show_row(c, gid, *row);
    }
    // Taken from the range read at the start, so a line that arrives meanwhile has a higher number
    // and is left for the next poll. Lines he may not see are stepped over as well.
    chat_set_refresh_ref("next_ref", gid, range->max + 1);
    tpl_set_on("no_items", rows.empty());
    tpl_set_on("has_gap", has_gap);
}

void chat_set_refresh_ref(std::string_view variable, int gid, int from) {
    tpl_set_cmd(variable, "cmd_chat_refresh", "&chat_from=%d&hid=%d&gid=%d", from, host_id(), gid);
}
