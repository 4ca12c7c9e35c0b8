/*
 * Checks, stores and announces new items, and stores edited ones in their old place. item_put_tof
 * adds the footer, builds the record, writes the text and the record, and then lets count_in_group
 * raise the group's last number; until then readers refuse the item as out of range. Links,
 * search, logs and notices follow, and their failure does not undo the post. item_rewrite shares
 * the checks and the storing, but leaves the group's record alone. Reasons for a refusal travel
 * through item_err, not in the outcome.
 */
#include "discussions/item_post.h"

#include <algorithm>

#include "base/disk_use.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "discussions/expire.h"
#include "discussions/group.h"
#include "discussions/item_find.h"
#include "discussions/item_fts.h"
#include "discussions/item_index.h"
#include "discussions/item_rating.h"
#include "discussions/item_text.h"
#include "discussions/member_notice.h"
#include "discussions/member_rights.h"
#include "mail_news/pull_queue.h"
#include "users/current_user.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/request.h"

namespace {

constexpr size_t max_reject_words = 99, reject_word_max_bytes = 99, reject_setting_max_bytes = 4'999;
constexpr size_t footer_max_bytes = 4'999;
constexpr int footer_before_body = 2;  // a value of the setting add_footers
constexpr time_t day_s = 24 * 60 * 60;
constexpr time_t max_notice_age_s = 2 * day_s;  // what is older is somebody's archive coming in, and no news

constexpr log_list article_logs{log_id::discussion, log_id::actions};

// For articles and for chat lines. Both are empty until item_ini_loaded has run, and an empty list
// rejects nothing.
std::vector<std::string> d_reject_words, c_reject_words;

std::vector<std::string> reject_words_of(setting list) {
    // The setting is cut to 4,999 bytes before it is split at blanks, commas and line ends, so
    // words behind that do not count.
    std::vector<std::string> words =
        token_split(utf8_cut(ini_get(list), reject_setting_max_bytes), " ,\r\n", max_reject_words + 1);
    for (std::string& word : words) word = stringwidth(word, reject_word_max_bytes);
    return words;
}

item_outcome refused(std::string reason) {
    item_set_err(std::move(reason));
    return {};
}

// Also the answer when a write fails. It carries no reason itself, so the failed step has to leave
// one in item_err.
constexpr item_outcome no_room{.disk_full = true};

int64_t attached_use(const item_parameters& params) {  // at most: no file fills its last block
    // Three files with 10,000 bytes together count as 10,000 bytes and three whole blocks.
    return params.attach_bytes + std::ssize(params.fids) * disk_block_bytes;
}

// ---- The steps of a post

bool wants_footer(const item_parameters& params) {
    if (!params.is_article || !params.add_footer || ini_get_int(setting::add_footers) <= 0) return false;
    // Only this server's own users can be exempt. For others the first test already decides, and
    // the user table is not asked.
    return params.from_hid != host_id() || !user_is_exempt(uinfo_find(params.from_hid, params.from_uid));
}

std::string text_to_store(int gid, std::string_view text, const item_parameters& params) {
    const std::string footer = wants_footer(params) ? item_get_footer(gid) : "";
    if (footer.empty()) return item_to_lf(text);
    std::string whole(text);
    // For the other values above 0 the footer goes to the end, on a line of its own.
    if (ini_get_int(setting::add_footers) != footer_before_body) return item_to_lf(whole + "\n" + footer);
    // Without the carriage returns, a blank line is two line feeds in a row and can be found.
    whole = str_without(whole, "\r");
    // The first blank line ends the head. "Subject: a\n\nHi" with the footer "F" becomes "Subject:
    // a\n\nF\nHi". A text without a blank line is stored without the footer.
    if (const size_t gap = whole.find("\n\n"); gap != whole.npos) whole.insert(gap + 2, footer + "\n");
    return item_to_lf(whole);
}

// A line for one user waits for nobody. Without a user it is for all, whatever server it names.
bool must_wait(const gdat& group, const item_parameters& params) {
    if (!gdat_is_moderated(group) || !params.moderate || params.to_uid > 0) return false;
    // A poster without a valid server or user number cannot be a moderator, so the item waits.
    return params.from_hid <= 0 || params.from_uid <= 0 ||
           !member_can_moderate(group.gid, params.from_hid, params.from_uid);
}

idx_item new_record(const gdat& group, std::string_view text, const item_parameters& params) {
    idx_item item;
    // A number of 0 or less means failure; item_put_tof looks at it before anything is written.
    item.number = group_get_next_id(group.gid);
    item.from_hid = params.from_hid;
    item.from_uid = params.from_uid;
    item.to_hid = params.to_hid;
    item.to_uid = params.to_uid;
    item.poster_name = params.poster_name;
    item.is_encrypted = params.is_encrypted;
    item.is_signed = params.is_signed;
    item.fids = params.fids;
    // File numbers beyond item_max_fids are dropped from the record.
    item.fids.resize(std::min(item.fids.size(), item_max_fids));
    item.attach_bytes = params.attach_bytes;
    item.files_withheld = params.files_withheld;

    item.reply_to = params.reply_to;
    item.original = params.reply_to > 0 ? item_original(group.gid, params.reply_to) : -1;
    // Works from the record, so it comes after the number, reply_to and original are filled in.
    item.thread_id = item_thread_id(item);
    // Asked while the new item is not stored yet, so the answer cannot be the item itself.
    item.prev = item_find_last_in_thread(group.gid, params.reply_to);
    item.next = -1;

    // No text is stored yet; the right value is set in store.
    item.offset = -1;
    item.lines = item_num_lines(text);
    item_set_flag(item, item_flag::waiting, must_wait(group, params));
    item_set_flag(item, item_flag::edited, params.is_edited);
    item_readhead(text, item);
    return item;
}

// Such a line lives in its index record alone. An encrypted or signed one needs its full text and
// is stored like an article.
bool is_plain_line(bool is_article, const idx_item& item) {
    return !is_article && !item.is_encrypted && !item.is_signed;
}

// Asks for the room of the text alone; item_put_tof has attachments counted in item_is_ok.
bool has_room(int gid, std::string_view text) {
    if (expire_can_add(std::ssize(text), gid)) return true;
    item_set_err(lang_stringf("Could not write item (%s bytes) - would use too much disk space. Suggest server "
                              "administrator increase the itemspace setting.",
                              lib_number(std::ssize(text)).c_str()));
    return false;
}

// The text, where it is kept, and then the record that leads to it.
bool store(int gid, idx_item& item, std::string_view text, bool is_article) {
    if (is_plain_line(is_article, item)) {
        // The negative offset marks an item without stored text. Both callers test it before they
        // queue the item for the search.
        item.offset = -1;
        // With an entry length of 21 the record gets 20.
        item.length = item_entry_length(text) - 1;  // it has no terminator
    } else if (!item_write_data(gid, item, text)) {
        return false;
    }
    return idx_write_item(gid, item);
}

// The one write with which the item comes to exist.
bool count_in_group(int gid, const idx_item& item, bool tell_servers) {
    // The caller must have made sure that the group exists. The change is made in a copy, so the
    // numbers and the mark go out together in one write.
    gdat group = *group_local(gid);
    // In a group that was empty the first number may be 0, but items start at 1.
    group.min = std::max(group.min, 1);
    // From the write below on, in_range lets readers reach the item.
    group.max = item.number;
    group.tot = std::max(group.tot, 0) + 1;
    group.last_post = time_now();
    // A mark that is already set stays: it belongs to an earlier item, and this one has the
    // highest number.
    if (!item_is_accepted(item) && group.first_not_accepted == 0) group.first_not_accepted = item.number;
    if (group_setrec2(group, tell_servers)) return true;
    item_set_err(str_format("%s %d:%d %s", lang_get("Can't write item"), gid, item.number, "(groups.dat)"));
    return false;
}

void link_into_thread(int gid, const idx_item& item) {
    // Runs after count_in_group, so no item points to a successor that does not exist. A deleted
    // predecessor is left as it is.
    std::optional<idx_item> before = item.prev > 0 ? idx_read_item(gid, item.prev) : std::nullopt;
    if (!before) return;
    before->next = item.number;
    (void)idx_write_item(gid, *before);  // the post stands all the same; the failure is in the log
}

void log_post(const gdat& group, const idx_item& item, std::string_view text, const item_parameters& params) {
    if (!params.is_article) {
        if (gmsg_log_enabled(log_id::chat))
            gmsg(log_id::chat, "[%d:%s]:[%d:%d:%s]:[%s]\n", group.gid, group.title.c_str(), item.from_hid,
                 item.from_uid, item.from.c_str(), item.subject.c_str());
        return;
    }
    if (params.log_post && gmsg_log_enabled(log_id::actions))
        gmsg(article_logs, "%s article(%d) to %d:[%s]:[%s] from %d:%d:[%s]\n", params.is_move ? "Moving" : "Posting",
             item.number, group.gid, group.title.c_str(), item.subject.c_str(), item.from_hid, item.from_uid,
             item.from.c_str());
    // The discussion log gets the whole text of an article even when params.log_post is off.
    if (gmsg_log_enabled(log_id::discussion)) gmsg_text(log_id::discussion, text);
}

void announce(int gid, const idx_item& item, std::string_view text, const item_parameters& params) {
    if (!params.is_article) return;
    // A waiting article is not passed on yet; item_email_and_pull_tell does that when it is
    // accepted.
    if (params.pull_tell && item_is_accepted(item)) pull_article(gid, item, text);
    if (params.no_email) return;
    // An article dated five days ago is 432,000 seconds old, above the limit of 172,800, and just
    // leaves a line in the log. A date in the future gives a negative age, and the mail goes out.
    if (const time_t age_s = time_for_expiry() - item.date; age_s < max_notice_age_s)
        member_email(gid, item);
    else
        imsg("Not emailing to members as message date is %d days old\n", int(age_s / day_s));
}

}  // namespace

item_outcome item_put_tof(int gid, std::string_view given, const item_parameters& params) {
    const gdat* group = group_local(gid);
    if (!group) return refused(lang_get("No such group"));
    // Judges the text as given. The footer is added later, and has_room then counts the text with
    // it.
    if (const item_verdict verdict = item_is_ok(params.is_article, given, attached_use(params), params.added_bytes);
        verdict != item_verdict::ok)
        return {.disk_full = verdict == item_verdict::disk_full};

    const std::string text = text_to_store(gid, given, params);
    if (!has_room(gid, text)) return no_room;

    idx_item item = new_record(*group, text, params);
    if (item.number <= 0) return refused(lang_get("Can't write item"));  // the group has used up its numbers
    // The order matters: if the text or the record cannot be written, the group's record stays
    // untouched and no reader sees the item.
    if (!store(gid, item, text, params.is_article) || !count_in_group(gid, item, params.tell_servers)) return no_room;

    // The item exists from here on, so the steps below report no failure to the caller.
    link_into_thread(gid, item);
    if (item.offset >= 0) item_fts_queue(gid, item, text);
    log_post(*group, item, text, params);
    item_count_for_author(gid, item);
    announce(gid, item, text, params);
    return {.number = item.number, .waiting = !item_is_accepted(item)};
}

item_outcome item_rewrite(int gid, int n, std::string_view given, size_t added_bytes) {
    const gdat* group = group_local(gid);
    if (!group) return refused(lang_get("No such group"));
    // The record is changed, not built anew: number, links, attachments and the waiting flag stay.
    // So an edit neither sends an accepted article back to the moderators nor accepts a waiting
    // one.
    std::optional<idx_item> item = idx_read_item(gid, n);
    if (!item) return refused(lang_get("Article already deleted"));
    const bool is_article = !group_ischat(*group);
    // No attachment bytes are counted, since an edit brings no new files.
    if (const item_verdict verdict = item_is_ok(is_article, given, 0, added_bytes); verdict != item_verdict::ok)
        return {.disk_full = verdict == item_verdict::disk_full};

    const std::string text = item_to_lf(given);
    // Room is asked for only when the text grows, so articles can still be shortened when the
    // space is used up.
    if (item_entry_length(text) > item->length && !has_room(gid, text)) return no_room;
    item->lines = item_num_lines(text);
    item_readhead(text, *item);
    if (is_article) item_set_editor(*item, {cmd_cur_hid(), cmd_cur_uid(), cur.user.display});
    if (!store(gid, *item, text, is_article)) return no_room;

    // Queues the new text under the same number.
    if (item->offset >= 0) item_fts_queue(gid, *item, text);
    if (is_article && gmsg_log_enabled(log_id::actions))
        gmsg(article_logs, "Updating article(%d) to %d:[%s]:[%s]. Updated by %s\n", n, gid, group->title.c_str(),
             item->subject.c_str(), cmd_cur_user().c_str());
    return {.number = n, .waiting = !item_is_accepted(*item)};
}

item_verdict item_is_ok(bool is_article, std::string_view text, int64_t attach_bytes, size_t added_bytes) {
    // Comes first, so a server that is short of space answers so whatever the text is. The last
    // test asks again with the size of this text and its files.
    if (!kalto_disk_space_ok()) {
        item_set_err(lang_get("Server free disk space is too low. Try again later."));
        return item_verdict::disk_full;
    }
    if (item_contains_reject_words(is_article, text)) {
        item_set_err(is_article ? lang_get("Article rejected - it contains offensive words")
                                : lang_get("Message rejected - it contains offensive words"));
        return item_verdict::refused;
    }
    // added_bytes are not held against the author. A text of 1,300 bytes with 300 added counts as
    // 1,000, which is also the size that the message names.
    if (text.size() > item_max_bytes + added_bytes) {
        item_set_err(lang_stringf("Your article (%s bytes) is too large. Maximum allowed is %s bytes",
                                  lib_number(int64_t(text.size() - added_bytes)).c_str(),
                                  lib_number(item_max_bytes).c_str()));
        return item_verdict::refused;
    }
    if (!kalto_disk_space_ok_to_add(std::ssize(text) + attach_bytes)) {
        item_set_err(lang_get("Server free disk space is too low for this message. Try again later."));
        return item_verdict::disk_full;
    }
    return item_verdict::ok;
}

// Has to run after each load of the settings: posts are compared with these lists and do not read
// the settings again.
void item_ini_loaded() {
    d_reject_words = reject_words_of(setting::discussion_reject_words);
    c_reject_words = reject_words_of(setting::chat_reject_words);
}

bool item_contains_reject_words(bool is_article, std::string_view text) {
    return std::ranges::any_of(is_article ? d_reject_words : c_reject_words,
                               [&](const std::string& word) { return str_contains(text, word); });
}

std::string item_get_footer(int gid) {
    disk_file file(file_group(gid, "post.add"), open_for::reading);
    // The server's footer is for groups without a file of their own. An empty file in the group is
    // opened all the same and switches the footer off there.
    if (!file) file = disk_file(file_root("items/post.add"), open_for::reading);
    if (!file) return "";
    // A failed read gives an empty footer, and text_to_store then leaves the text without one.
    return stringwidth(file.read_up_to(0, footer_max_bytes + 1).value_or(""), footer_max_bytes);
}
