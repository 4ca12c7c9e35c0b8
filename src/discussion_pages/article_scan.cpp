/*
 * Collects one page of a group's articles or files by walking the positions one by one from a
 * start, in the direction asked for. When the page is full or the range ends, it goes back to the
 * start and looks the other way for a single further match, which tells whether there is more on
 * that side. All progress is kept in the scan, so a walk can stop when its turn is over and go on
 * with the next call. The words and the rating test that filter the rows can be used on their own,
 * and a thread is gathered separately by following the links between articles.
 */
#include "discussion_pages/article_scan.h"

#include <algorithm>
#include <utility>

#include "base/lib_text.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group_index.h"
#include "discussions/item_index.h"
#include "discussions/item_rating.h"
#include "discussions/member.h"
#include "web/turns.h"

namespace {

constexpr size_t max_words = 10, max_word_bytes = 99;
// Counts the steps in each direction, also those to articles that are then left out.
constexpr int max_thread_walk = 500;
constexpr int positions_between_looks_at_the_clock = 100;

// Someone without a uid or a membership gets empty marks, so the callers need no special case.
member_struct marks_of(int gid, const item_viewer& viewer) {
    const member_struct* member = viewer.uid > 0 ? member_peek(gid, viewer.hid, viewer.uid) : nullptr;
    return member ? *member : member_struct();
}

thread_node row_of(idx_item item, const member_struct& marks) {
    // Both numbers are taken before the item is moved away below. Reading is marked by article,
    // watching and ignoring by thread.
    const int thread = item_thread_id(item), number = item.number;
    item.alias = number;
    return {.item = std::move(item),
            .read = member_struct_get_read(marks, number),
            .watch = member_struct_get_watching(marks, thread),
            .ignore = member_struct_get_ignoring(marks, thread),
            .thread_id = thread};
}

bool file_passes(const article_query& query, const ifile_rec& file) {
    // The three texts are joined with blanks, so that with match_all one word may be in the
    // message and another in the file's name.
    return cmd_search_match(query.filter.search, file.message + " " + file.from_name + " " + file.name) &&
           user_can_read_ifile(query.gid, file, query.viewer.hid, query.viewer.uid);
}

bool row_passes(const article_query& query, const thread_node& row) {
    const article_filter& filter = query.filter;
    if ((row.read && !filter.show_read) || (filter.only_waiting && item_is_accepted(row.item))) return false;
    if ((filter.watched_only && !row.watch) || (row.ignore && !filter.show_ignored)) return false;
    if (!item_can_see(query.viewer, row.item)) return false;
    // For files the words were already tried on the file itself, and its article need not contain
    // them.
    return query.files || filter.search.words.empty() ||
           cmd_search_match(filter.search, row.item.subject + " " + row.item.from);
}

std::optional<thread_node> row_at(article_scan& scan, const member_struct& marks) {
    const article_query& query = scan.query;
    std::optional<ifile_rec> file = query.files ? ifile_get(query.gid, scan.position) : std::nullopt;
    // For files the position is a file's id, and the article is found through the file; if either
    // is absent there is no row.
    if (query.files && !(file && file_passes(query, *file))) return std::nullopt;
    std::optional<idx_item> item = idx_read_item(query.gid, file ? file->item : scan.position);
    if (!item) return std::nullopt;

    thread_node row = row_of(std::move(*item), marks);
    row.file = std::move(file);
    if (!row_passes(query, row)) return std::nullopt;
    // The rating comes last, so rating_hid_some is set only for a row that passed all else and
    // would have been shown.
    if (!cmd_item_min_rating_test(query.filter.min_rating, row.item)) return row;
    scan.rating_hid_some = true;
    return std::nullopt;
}

bool goes_upward(const article_scan& scan) {
    // Turning reverses whichever direction was asked for.
    return scan.query.upward != scan.turned;
}

void advance(article_scan& scan) {
    scan.position += goes_upward(scan) ? 1 : -1;
}

// False when it has been on both sides.
bool turn_round(article_scan& scan) {
    // The first call turns, the second finds the flag set and ends the scan.
    if (std::exchange(scan.turned, true)) return false;
    // The start itself was looked at on the first way, so the second begins one beyond it.
    scan.position = scan.query.start;
    advance(scan);
    return true;
}

// False at the end.
bool step(article_scan& scan, const member_struct& marks) {
    if (scan.position < scan.first || scan.position > scan.last) return turn_round(scan);
    const auto is_full = [&] { return std::ssize(scan.rows) >= scan.query.page_size; };
    if (std::optional<thread_node> row = row_at(scan, marks)) {
        // A match that finds the page full, or comes after the turn, is not kept but proves that
        // there is more. Going down from 100 with a page of 20, the 21st match sets ismore; then
        // the first match from 101 upward sets isless and ends the scan.
        if (scan.turned || is_full()) {
            (goes_upward(scan) ? scan.isless : scan.ismore) = true;
            return turn_round(scan);
        }
        scan.rows.push_front(std::move(*row));
        // Fullness is asked anew for the next match, so if trimming makes room the walk goes on
        // and fills it.
        if (is_full() && scan.query.filter.unread_threads_only) thread_trim_read_threads(scan.rows);
    }
    advance(scan);
    return true;
}

}  // namespace

search_words cmd_search_start(std::string_view text, bool match_all) {
    search_words search{token_split(text, white_space, max_words + 1), match_all};
    for (std::string& word : search.words) word = stringwidth(word, max_word_bytes);
    return search;
}

bool cmd_search_match(const search_words& search, std::string_view text) {
    const auto occurs = [&](const std::string& word) { return strstri(text, word).has_value(); };
    // Without words any_of would be false, so that case goes to all_of, which is true for an empty
    // list.
    if (search.match_all || search.words.empty()) return std::ranges::all_of(search.words, occurs);
    return std::ranges::any_of(search.words, occurs);
}

bool cmd_item_min_rating_test(double min_rating, const idx_item& item) {
    const double average = min_rating > 0 ? item_get_rating(item) : -1;
    // An article without an average above 0 passes. With a minimum of 3, an average of 2.5 is left
    // out, while 3.0 and unrated ones stay.
    return average > 0 && average < min_rating;
}

article_scan::article_scan(article_query wanted) : query(std::move(wanted)) {
    if (const gdat* group = group_local(query.gid)) {
        first = query.files ? group->fmin : group->min;
        last = query.files ? group->fmax : group->max;
    }
    // In a range of 5 to 80 a start of 200 becomes 80, and 0 becomes 5. The start is corrected
    // too, because the scan returns to it when it turns.
    position = query.start = std::max(std::min(query.start, last), first);
}

bool article_scan_turn(article_scan& scan, const turn& time) {
    // Read anew in each turn, as they may have changed while others had theirs.
    const member_struct marks = marks_of(scan.query.gid, scan.query.viewer);
    // The clock is not looked at before 100 positions are done, so each turn makes progress
    // however little time it has.
    for (int looked_at = 1; step(scan, marks); looked_at++)
        if (looked_at % positions_between_looks_at_the_clock == 0 && time.is_over()) return true;
    if (scan.query.filter.unread_threads_only) thread_trim_read_threads(scan.rows);
    return false;
}

int article_position(const thread_node& row) {
    return row.file ? row.file->fid : row.item.number;
}

thread_list article_thread(int gid, const idx_item& item, const item_viewer& viewer, double min_rating) {
    const member_struct marks = marks_of(gid, viewer);
    thread_list rows;
    // The minimum rating is not applied to the article asked for, only to its neighbours.
    if (item_can_see(viewer, item)) rows.push_back(row_of(item, marks));
    // From 12 in a thread of 10, 12 and 15, the first pass puts 10 at the end and the second puts
    // 15 in front, giving 15, 12, 10. Each pass starts again from the article itself.
    for (const bool later : {false, true}) {
        std::optional<idx_item> each = item;
        for (int walked = 0; walked < max_thread_walk; walked++) {
            each = idx_read_item(gid, later ? each->next : each->prev);
            if (!each) break;
            if (item_can_see(viewer, *each) && !cmd_item_min_rating_test(min_rating, *each))
                rows.insert(later ? rows.begin() : rows.end(), row_of(*each, marks));
        }
    }
    return rows;
}
