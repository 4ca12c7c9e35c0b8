/*
 * Fills template variables for rows of articles and has each row shown by calling tpl_show_cb
 * after its variables are set. There are two ways through. One gives each row all that is known of
 * it, in the order of the list. The other cuts the list into threads, decides for each whether its
 * replies are folded into the starter's row, and then writes one row or several. Template
 * variables outlast a row, so what holds for one row alone must be cleared before the next. Both
 * share the helpers at the end, which settle how an article is named and whether it is new.
 */
#include "discussion_pages/article_rows.h"

#include <algorithm>

#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "discussion_pages/article_text.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/item_rating.h"
#include "messages/msg_page.h"
#include "users/current_user.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// Cuts the subject and the sender in set_article_vars alone; the browser's rows pass theirs on
// whole.
constexpr size_t max_shown_bytes = 100;
constexpr int max_indent = 4;

// ---- All that is known

void set_date_vars(time_t date) {
    // Without a date three of the variables carry the word for unknown and short_time stays empty,
    // so that a template showing day and time side by side does not say it twice.
    const bool is_known = date > 0;
    const tm local = lib_localtime_user(date);
    const std::string whole = is_known ? lib_datetime_string(date) : lang_get("Unknown");
    tpl_set("date", whole);
    tpl_set("date2", whole);
    tpl_set("short_date", is_known ? lang_date_string_short(local) : whole);
    tpl_set("short_time", is_known ? lang_time_string(local) : "");
}

// The sender is blank for an item that is not live, also within from_full, where the two ids
// before it remain.
void set_article_vars(const thread_node& row) {
    const idx_item& item = row.item;
    const std::string from = item_is_live(item) ? lib_make_length(article_from(item), max_shown_bytes) : "";
    tpl_set_int("item_num", item.number);
    tpl_set("subject", lib_make_length(article_subject(item), max_shown_bytes));
    tpl_set("from", from);
    tpl_setf("from_full", "%d:%d:%s", item.from_hid, item.from_uid, from.c_str());
    tpl_set("mid", item.message_id);
    set_date_vars(item.date);
    tpl_set_int("reply", item.reply_to);
    tpl_set_int("orig", item.original);
    tpl_set_on("item_real", item_is_live(item));
    tpl_set_on("not_accepted", !item_is_accepted(item));
    cmd_tpl_set_rating("rating_exists", "rating_name", item_get_rating(item));
    cmd_tpl_set_rating("from_user_rating_exists", "from_user_rating_name", cmd_item_from_rating_name(item));
    // The ten numbers are told apart by their place alone, so their order is part of what the
    // client reads.
    if (cur.zelvik_client_version >= lib_version_to_int("1.4n"))
        tpl_setf("item_data", "%d:%d:%d:%d:%d:%d:%d:%d:%d:%d", item.number, item.original, item.reply_to,
                 item_is_live(item), row.read, item_is_accepted(item), cmd_rating_to_int(item_get_rating(item)),
                 row.watch, row.thread_id, row.ignore);
}

// A row with replies counts as open when the caller opens all, or when it is itself a reply
// (original above 0). So a starter with 3 replies is "closed" unless all_open, and a row without
// replies is a "link" in either case.
void set_place_vars(const thread_node& row, bool all_open) {
    const bool has_replies = row.replies > 0, is_open = has_replies && (all_open || row.item.original > 0);
    tpl_set("name", row.label);
    tpl_set_int("replies", row.replies);
    tpl_set_on("isfolder", has_replies);
    tpl_set_on("isopen", is_open);
    tpl_set("istate", !has_replies ? "link" : is_open ? "open" : "closed");
    tpl_set_on("is_read", row.read);
    tpl_set_int("is_read_num", row.read);
    tpl_set_int("unread_replies", row.unread_below);
    tpl_set_on("is_unread_replies", row.unread_below > 0);
    tpl_set_on("is_watching", row.watch);
    tpl_set_on("is_ignoring", row.ignore);
}

// ---- The browser's list

class row_writer {
public:
    // The choices are read once here and hold for the whole list. A search unfolds the threads,
    // since a match may be in a reply that a folded row would hide.
    row_writer(const article_list& list, article_choice open)
        : list_(list), open_(open), threaded_(cmd_user_thread_items()),
          shows_ratings_(cmd_group_show_ratings(list.view.gid)),
          all_open_(cmd_user_prefers("show_expanded_threads", false) || !list.scan.query.filter.search.words.empty()) {}

    using place = thread_list::const_iterator;

    // A starter and the replies that follow it.
    void show_thread(place starter, place end) const {
        // A folded thread must not hide the article that is open beside the list, nor one that
        // still waits for acceptance.
        const auto wants_showing = [&](const thread_node& row) {
            return row.item.number == open_.number || !item_is_accepted(row.item);
        };
        const bool unfolds = all_open_ || std::any_of(starter + 1, end, wants_showing);
        // This search includes the starter, while the count below leaves it out, because that
        // number is shown as unread replies.
        const place first_unread = std::find_if(starter, end, article_is_new);
        const auto unread = std::count_if(starter + 1, end, article_is_new);
        // A starter with a neighbour in its thread leads to the page of the whole thread, even if
        // the list holds none of the others; a lone one leads to itself.
        const bool is_whole = threaded_ && (starter->item.next > 0 || starter->item.prev > 0);

        std::string address = is_whole ? article_thread_ref(list_.view, starter->item.number)
                                       : article_ref(list_.view, starter->item.number);
        // The link jumps to the first unread row. In thread 40 with replies 43 and 45, of which 45
        // alone is new, the address ends in #a45. With nothing unread the starter is taken, and no
        // anchor is needed where its number is that of the thread.
        const int first_to_read = (first_unread != end ? first_unread : starter)->item.number;
        if (is_whole && first_to_read != starter->thread_id) address += "#a" + std::to_string(first_to_read);
        // Counts are for folded threads, as unfolded replies have rows of their own. With 3
        // replies, 2 of them unread, the folded row says 3 and 2 and is marked unread even if the
        // starter has been read.
        const auto replies = unfolds ? 0 : end - starter - 1;
        tpl_set_if("row_replies", replies > 0, std::to_string(replies));
        tpl_set_if("row_unread_replies", replies > 0 && unread > 0, std::to_string(unread));
        show_row(*starter, address, replies > 0 && unread > 0);

        // The reply rows below, and the next thread, must not inherit the starter's counts.
        tpl_set("row_replies", "");
        tpl_set("row_unread_replies", "");
        for (place reply = starter + 1; unfolds && reply != end; ++reply)
            show_row(*reply, article_ref(list_.view, reply->item.number), false);
    }

private:
    void show_row(const thread_node& row, const std::string& address, bool has_unread_replies) const {
        const idx_item& item = row.item;
        // With -1 the tests for an average above 0 fail, so a group that hides ratings looks like
        // one without any.
        const double average = shows_ratings_ ? item_get_rating(item) : -1;
        tpl_set("row_ref", address);
        tpl_set_int("row_item", item.number);
        tpl_set_int("row_depth", article_indent(row));
        tpl_set("row_subject", row.file ? row.file->name : article_subject(item));
        tpl_set("row_author", article_author(item));
        tpl_set("row_time", msg_short_when(item.date));
        tpl_set_on("row_is_unread", article_is_new(row) || has_unread_replies);
        // When a whole thread is open, its row at depth 0 is the one marked, not each reply.
        tpl_set_on("row_is_open", item.number == open_.number || (row.depth == 0 && row.thread_id == open_.thread_id));
        tpl_set_on("row_waits", !item_is_accepted(item));
        tpl_set_on("row_has_files", !item.fids.empty());
        // Watching and ignoring belong to a thread, so its starter alone bears the mark; watching
        // wins if both are set.
        tpl_set("row_mark", row.depth > 0 ? "" : row.watch ? "watched" : row.ignore ? "ignored" : "");
        tpl_set_if("row_stars", average > 0, cmd_rating_name(average));
        if (average > 0) tpl_setf("row_rating", "%.1f", average);
        tpl_show_cb();
    }

    // A reference, so the list must outlive the writer.
    const article_list& list_;
    const article_choice open_;
    const bool threaded_, shows_ratings_, all_open_;
};

}  // namespace

void cmd_thread_show(const article_view& view, const thread_list& rows, bool all_open) {
    for (const thread_node& row : rows) {
        tpl_set("item_ref", article_ref(view, row.item.number));
        tpl_set_on("is_file", row.file.has_value());
        tpl_set("fname", row.file ? row.file->name : "");
        tpl_set("file_ref", row.file ? article_file_ref(view.gid, row.file->fid) : "");
        set_article_vars(row);
        set_place_vars(row, all_open);
        tpl_show_cb();
    }
    tpl_set("page_end", "0");
    // Set even for an empty list, where the loop has shown nothing.
    tpl_set_on("no_items", rows.empty());
}

void article_rows_show(const article_list& list, article_choice open) {
    const row_writer writer(list, open);
    const thread_list& rows = list.scan.rows;
    for (auto starter = rows.begin(); starter != rows.end();) {
        // A thread runs up to the next row of depth 0: depths 0 1 2 0 0 1 give threads of 3, 1 and
        // 2 rows. The search starts one row on, so the loop moves forward even if the first row is
        // a reply whose starter is not in the list.
        const auto end = std::find_if(starter + 1, rows.end(), [](const thread_node& row) { return row.depth == 0; });
        writer.show_thread(starter, end);
        starter = end;
    }
}

// "Ann <ann@example.org>", as we write it, or "ann@example.org (Ann)", as news does.
std::string article_author(const idx_item& item) {
    // This is the part before the address or the bracket, without blanks and quotation marks. If
    // it holds an @ it is the address itself, and the name is looked for in the brackets.
    const std::string_view from = item.from, before = str_trim(str_until(from, "<("), " \"");
    const text_halves comment = str_cut(from, '(');
    const std::string_view name = str_contains(before, "@") && comment.found ? str_until(comment.after, ")") : before;
    if (from.empty()) return lang_get("Unknown");
    // A bare address in angle brackets leaves no name, so the whole signature stands in for it.
    const std::string author = name.empty() ? item.from : std::string(name);
    return cmd_is_visitor() ? std::string(str_trim(str_until(author, "@"), " <")) : author;
}

std::string article_from(const idx_item& item) {
    return cmd_is_visitor() ? article_author(item) : item.from;
}

std::string article_subject(const idx_item& item) {
    return item.subject.empty() ? lang_get("(No Subject)") : item.subject;
}

int article_indent(const thread_node& row) {
    // Replies deeper than 4 line up with those at 4.
    return std::min(row.depth, max_indent);
}

bool article_is_new(const thread_node& row) {
    // For visitors nothing is new, since no reading is recorded for them, and one's own articles
    // count as read.
    return !row.read && !cmd_is_visitor() && !item_is_author(row.item, cmd_cur_hid(), cmd_cur_uid());
}
