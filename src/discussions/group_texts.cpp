/*
 * Serves the texts that belong to a group as a whole, and builds links and transcripts from its
 * record. Introductions are read from disk at each call, but the category names sit in one array
 * shared by the whole program: it starts with built-in names, group_categories_read lays those of
 * the file over them, and a lookup before that gets the built-in ones. A transcript is put
 * together line by line from the item index, for one viewer.
 */
#include "discussions/group_texts.h"

#include <algorithm>
#include <map>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lang_get.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussions/group_index.h"
#include "discussions/item_access.h"
#include "discussions/item_index.h"
#include "hosts/hosts.h"
#include "users/rooms.h"
#include "web/lang.h"
#include "web/lang_date.h"

namespace {

constexpr size_t intro_max_bytes = 9'999;
constexpr size_t history_enough_bytes = 1'000'000;
constexpr int usual_nntp_port = 119;

// In the order of the flags from issports on, so index 0 belongs to flag 6. The names stay
// untranslated here, and group_category_text translates at each call.
std::array<std::string, group_category_count> categories = {
    lang_mark("Sports"),  lang_mark("Music"),   lang_mark("Computers"),
    lang_mark("Science"), lang_mark("Film/TV"), lang_mark("Social"),
};

std::string intro_path(int gid) {
    return file_group(gid, "intro.dat");
}

std::string news_server_ref(const std::string& domain, int port) {
    return "news://" + domain + (port == usual_nntp_port ? "" : ":" + std::to_string(port));
}

// With a date and the setting on, the time stands between name and text; otherwise it is a colon,
// as in "Ann: hello".
std::string history_line(const idx_item& line) {
    const bool timed = line.date > 0 && ini_true(setting::chat_show_times);
    const std::string between = timed ? " - " + lang_time_string(lib_localtime_user(line.date)) + " - " : ": ";
    return (item_is_accepted(line) ? "" : lang_get("(not accepted) ")) + line.from + between + line.subject + "\n";
}

}  // namespace

bool group_set_intro(int gid, std::string_view given) {
    if (!group_local(gid)) return false;
    const std::string text = stringwidth(given, intro_max_bytes);
    imsg("group_set_intro(%d,%s)\n", gid, text.c_str());
    const std::string path = intro_path(gid);
    lib_mkdir(path);
    return file_replace(path, text);
}

std::string group_get_intro(int gid) {
    if (!group_local(gid)) return "";
    const disk_file file(intro_path(gid), open_for::reading);
    if (!file) return "";
    // One byte more than the limit is read, so that stringwidth can tell a longer file from one
    // that just fits.
    return stringwidth(file.read_up_to(0, intro_max_bytes + 1).value_or(""), intro_max_bytes);
}

void group_categories_read() {
    for (line_reader lines(file_root("group_categories.dat")); std::optional<std::string_view> line = lines.next();) {
        const int number = str_to_int(token_next(*line, white_space).value_or(""));  // 0 for a comment
        const text_piece name = token_next(*line, " \r\n");
        // A line "2 Tunes" replaces categories[1]. A number outside 1 to 6, or one without a name,
        // changes nothing, so the former name stands.
        if (name && number >= 1 && number <= group_category_count) categories[size_t(number - 1)] = *name;
    }
}

const std::array<std::string, group_category_count>& group_category_list() {
    return categories;
}

std::string group_category_text(int key) {
    constexpr int first_key = int(group_flag::issports);
    if (key < first_key || key >= first_key + group_category_count) return "";
    return lang_get(categories[size_t(key - first_key)].c_str());
}

std::string nntp_base_ref() {
    return news_server_ref(kalto_domain(), ini_get_int(setting::nntp_port));
}

std::string group_nntp_ref(const gdat& group) {
    const bool local = group.hid == host_id();
    if (!group_isnntp(group) || (local && !ini_true(setting::nntp_listen))) return "";
    const std::string domain = hosts_domain(group.hid), name = gdat_nntp_name(group);
    if (domain.empty() || name.empty()) return "";
    // Only our own port is known from the settings; another server is taken to listen on 119,
    // which the link leaves out.
    return news_server_ref(domain, local ? ini_get_int(setting::nntp_port) : usual_nntp_port) + "/" + name;
}

std::string chat_history(int gid, int hid, int uid, int first, int last, time_t since, bool hide_waiting) {
    const gdat* room = group_local(gid);
    if (!room) return "";
    last = std::min(last, room->max);
    const item_viewer viewer = item_viewer_of(gid, hid, uid);
    std::map<member_id, bool> ignored;  // each author is asked about once
    const auto is_ignoring = [&](const member_id& author) {
        const auto [known, is_new] = ignored.try_emplace(author);
        if (is_new) known->second = cmd_is_ignoring_user(gid, hid, uid, author.hid, author.uid);
        return known->second;
    };
    std::string text;
    // The counter is 64 bits wide because `last` may be the greatest int, which an int could not
    // step past. The size is checked before each line, so the last one is still added whole.
    for (int64_t n = std::max(first, room->min); n <= last && text.size() <= history_enough_bytes; n++) {
        const std::optional<idx_item> line = idx_read_item(gid, int(n));
        if (!line || line->date < since || !item_can_see(viewer, *line)) continue;
        if (hide_waiting && !item_is_accepted(*line)) continue;
        // Asked last, so that authors of lines which are not shown anyway cost no lookup.
        if (!is_ignoring({line->from_hid, line->from_uid})) text += history_line(*line);
    }
    return text;
}
