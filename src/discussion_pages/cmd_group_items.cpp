// The list of a group's articles, and the view of a thread.
#include "discussion_pages/cmd_group_items.h"

#include <algorithm>
#include <set>

#include "account/cmd_user.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "core/ini.h"
#include "discussion_pages/article_rows.h"
#include "discussion_pages/article_text.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_post.h"
#include "discussions/group.h"
#include "discussions/group_texts.h"
#include "discussions/item_index.h"
#include "discussions/item_rating.h"
#include "discussions/item_text.h"
#include "discussions/sub.h"
#include "messages/msg_page.h"
#include "users/current_user.h"
#include "users/user_prefs.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

// What the view of a thread shows in full. The other articles are links.
constexpr size_t max_thread_texts = 100;
constexpr int64_t max_thread_text_bytes = 500'000;

void set_mark_all_refs(int gid) {
    tpl_set_cmd("all_read_ref", "cmd_set_read", "&gid=%d&read=1&all=1", gid);
    tpl_set_cmd("all_unread_ref", "cmd_set_read", "&gid=%d&read=0&all=1", gid);
    tpl_set_cmd("mark_all_read_ref", "cmd_set_read", "&gid=%d&read=1&all=1&show_items=true", gid);
    tpl_set_cmd("mark_all_unread_ref", "cmd_set_read", "&gid=%d&read=0&all=1&show_items=true", gid);
}

// The last step of both the list and the thread view. Whatever variables and callbacks the page
// uses have to be set before this call, because tpl_show2 writes the page from them.
void cmd_show_g_items(int gid, const std::string& page) {
    set_mark_all_refs(gid);
    tpl_set_on("is_item_list", true);
    tpl_set_int("max_file_size", ini_get_bytes64(setting::max_file_size));
    if (form_def("show_options")) tpl_set_on("show_options", true);
    if (form_def("ischat")) tpl_set_on("ischat", true);
    tpl_show2(page);
}

// ---- The list

void show_list(const article_list& list, const std::string& page) {
    const int gid = list.view.gid;
    article_list_set_page(list.view, &list, {form_find_int("rows_beside"), form_find_int("thread_beside")});
    tpl_set("intro", group_get_intro(gid));
    tpl_set_on("isfiles", list.scan.query.files);
    tpl_set_on("viewing_thread_or_files", list.scan.query.files);
    tpl_set_on("viewing_thread", false);
    // Captures list by reference, so it is good only until show_list returns. The page has to be
    // written before that, by the call below.
    tpl_set_callback(
        [&] { cmd_thread_show(list.view, list.scan.rows, cmd_user_prefers("show_expanded_threads", false)); });
    cmd_show_g_items(gid, page);
}

// A page that only renews its rows changes nothing.
bool enter(int gid) {
    if (!disc_check(gid) || !cmd_check_group_options_changing(gid)) return false;
    // Subscribing also moves the mark of what he has seen up to the newest article. On a mere
    // renewal of the rows, that would count articles as seen that have only just come in.
    if (!form_value_specified("rows_beside")) cmd_subscribeg(gid);
    return true;
}

// The direction is a template argument, so each instance has the plain signature that the command
// table wants, and one body serves all four commands.
template <paging move>
void cmd_group_items(chan& c) {
    cmd_group_items_for(c, form_find_int("gid"), move);
}

// Goes the same way as cmd_group_items_for, but writes g_frame.htm and leaves show_options to what
// the form says.
void cmd_group_list(chan& c) {
    const int gid = form_find_int("gid");
    if (enter(gid)) article_list_make(c, gid, paging::stay, [](article_list& list) { show_list(list, "g_frame.htm"); });
}

void cmd_group_menu(chan&) {
    const int gid = form_find_int("gid");
    if (!disc_check(gid)) return;
    cmd_subscribeg(gid);
    cmd_g_menu(gid);
}

template <bool in_thread>
void cmd_group_change_order(chan& c) {
    const int uid = cmd_cur_local_uid(), gid = form_find_int("gid");
    if (uid <= 0) return;
    // Writes the opposite of the present setting, so the same request sent twice brings the old
    // order back. It is saved before the page is made, since show_thread reads the setting again
    // when it sorts.
    if (!user_value_set(uid, "discussion_recent_first", cmd_show_group_recent_first() ? "false" : "true"))
        return cmd_ok_lang(false, "The change could not be saved");
    if (cur.is_zelvik_client) return cmd_ok(true, "OK");
    in_thread ? cmd_thread_items_do(c, gid, form_find_int("thread_item")) : cmd_group_items_for(c, gid);
}

// ---- A thread

// The one that was asked for comes first, then those that he has not read.
std::set<int> shown_in_full(const thread_list& thread, int asked_for) {
    // Pointers are sorted instead of the rows themselves, so the caller's list keeps its order.
    // Rows that are not live are left out and use up none of the limits.
    std::vector<const thread_node*> wanted;
    for (const thread_node& row : thread)
        if (item_is_live(row.item)) wanted.push_back(&row);
    // False sorts before true. With 7 asked for, 5 read, 6 unread and 7 read, the keys are (1,1),
    // (1,0) and (0,1), which gives 7, 6, 5. The sort is stable, so equal keys stay in the order in
    // which the caller passed them.
    std::ranges::stable_sort(
        wanted, {}, [&](const thread_node* row) { return std::pair(row->item.number != asked_for, row->read); });
    std::set<int> numbers;
    int64_t bytes = 0;
    for (const thread_node* row : wanted) {
        // Tested before an article is added, so the first in line gets in however long it is. With
        // lengths of 300,000, 300,000 and 10, the first two are taken, and the third is not,
        // because the sum is 600,000 by then. Nothing shorter is looked for after that.
        if (numbers.size() == max_thread_texts || bytes > max_thread_text_bytes) break;
        numbers.insert(row->item.number);
        bytes += row->item.length;
    }
    return numbers;
}

void show_post(const article_view& view, const thread_node& row, bool in_full) {
    const idx_item& item = row.item;
    // Where a group shows no ratings, the average is -1. Stars need an average above 0, so neither
    // -1 nor 0 brings up a picture.
    const double average = cmd_group_show_ratings(view.gid) ? item_get_rating(item) : -1;
    tpl_set_int("post_item", item.number);
    tpl_set_int("post_depth", article_indent(row));
    tpl_set("post_author", article_author(item));
    tpl_set("post_time", msg_when(item.date));
    tpl_set_on("post_is_gone", !item_is_live(item));
    tpl_set_on("post_is_new", article_is_new(row));
    tpl_set_on("post_is_in_full", in_full);
    tpl_set_on("post_waits", !item_is_accepted(item));
    tpl_set_if("post_stars", average > 0, cmd_rating_name(average));
    tpl_setf("post_rating", "%.1f", average);
    tpl_set("post_item_ref", article_ref(view, item.number));
    tpl_set_cmd("post_reply_ref", "cmd_reply", "&gid=%d&item=%d", view.gid, item.number);
    // Captures by reference, so it has to run within tpl_show_cb below. The next article sets the
    // same variables again, which is why each is shown before the next is begun.
    tpl_set_callback3([&] { article_write(view.gid, item); });
    tpl_show_cb();
}

// Whatever the order of his lists, a conversation is read from its beginning.
void set_conversation(const article_view& view, thread_list thread, int asked_for, article_list* beside) {
    // The rows arrive with the opening article last, so back() gives the thread its subject, and
    // the list is passed on reversed. It must not be empty, which show_thread has made sure of.
    // first is a copy, because thread is sorted and moved away below.
    const thread_node first = thread.back();
    const std::set<int> in_full = shown_in_full({thread.rbegin(), thread.rend()}, asked_for);
    // Only what is shown in full is marked as read; an article that is left as a link stays
    // unread. The rows here keep their old read flag, so the page can still point out what was new
    // to him.
    for (const thread_node& row : thread)
        if (!row.read && in_full.contains(row.item.number)) article_mark_read(view.gid, row.item.number, beside);
    tpl_set("thread_subject", article_subject(first.item));
    tpl_set_int("thread_size", std::ssize(thread));
    tpl_set_on("is_watching", first.watch);
    tpl_set_on("is_ignoring", first.ignore);
    cmd_tpl_set_short_reply(view, first.item, true);

    thread_sort(thread, {.placeholders = true, .reverse = true, .threaded = true});
    // Owns all that it uses, since it runs after this function has returned, when show_thread
    // writes the page.
    tpl_set_callback1([view, thread = std::move(thread), in_full] {
        for (const thread_node& row : thread) show_post(view, row, in_full.contains(row.item.number));
    });
}

void show_thread(int gid, int n, article_list* beside) {
    const item_viewer viewer = cmd_item_viewer(gid);
    const std::optional<idx_item> item = idx_read_item(gid, n);
    thread_list rows = item ? article_thread(gid, *item, viewer, cmd_items_min_rating(gid)) : thread_list();
    // Covers both a number that is not in the index and a thread that comes back without rows.
    // Past this line item has a value, so it can be dereferenced.
    if (rows.empty()) return cmd_ok_lang(false, "That item no longer exists in the group\n");

    const article_view view = beside ? beside->view : article_view_from_form(gid);
    article_list_set_page(view, beside, {.thread_id = item_thread_id(*item)});
    // rows is passed by value, so the sorting in there does not disturb the rows that the callback
    // below uses.
    if (!cur.is_zelvik_client) set_conversation(view, rows, n, beside);
    tpl_set_int("thread_item", n);
    tpl_set_on("viewing_thread", true);
    tpl_set_on("viewing_thread_or_files", true);
    tpl_set_on("view_threaded", cmd_user_thread_items());
    // Unlike the conversation, these rows follow his own settings. Only when recent articles do
    // not come first is reverse true, as it is in set_conversation.
    tpl_set_callback([&] {
        thread_sort(
            rows,
            {.placeholders = true, .reverse = !cmd_show_group_recent_first(), .threaded = cmd_user_thread_items()});
        cmd_thread_show(view, rows, true);
    });
    cmd_show_g_items(gid, "g_items.htm");
}

void cmd_thread_items(chan& c) {
    cmd_thread_items_do(c, form_find_int("gid"), form_find_int("thread_item"));
}

// ---- For trying a server out

void cmd_group_test_scan(chan& c) {
    if (!cmd_root_check()) return;
    const int gid = form_find_int("gid");
    const std::optional<item_range> range = group_getrange(host_id(), gid);
    if (!range) return cmd_ok(false, "Could not get group range");
    // Does as much as fits in one turn: true asks for another turn, false ends the scan. n and
    // rounds belong to the lambda and carry the place over from one turn to the next, hence
    // mutable.
    auto work = [gid, range = *range, rounds = form_find_int("n"), n = range->min](const turn& time) mutable {
        // Each round starts again from range.min. A range of 1 to 3 with 2 rounds reads 1, 2, 3,
        // 1, 2, 3; with 0 rounds the scan ends at once.
        for (; rounds > 0; rounds--, n = range.min) {
            while (n <= range.max) {
                if (!item_get(gid, n)) imsg("Failed to read item %d:%d %s\n", gid, n, item_err().c_str());
                // Counted up before the time is tested, so the next turn goes on with the next
                // article instead of reading this one again.
                n++;
                if (time.is_over()) return true;
            }
        }
        return false;
    };
    cmd_search_in_turns(c, work, [] { cmd_ok(true, "Group scan complete"); });
}

// The template arguments tell apart the commands that share a body. cmd_thread_contents is
// accepted and does nothing. The scan is the one command under chain::local_user, and its handler
// asks for root as well.
const command_table commands{
    {chain::any_user, 28, "group_menu", match::either, cmd_group_menu},
    {chain::any_user, 29, "cmd_group_change_order", match::either, cmd_group_change_order<false>},
    {chain::any_user, 30, "cmd_group_change_order_thread", match::either, cmd_group_change_order<true>},
    {chain::any_user, 31, "r_group_page_up", match::either, cmd_group_items<paging::older>},
    {chain::any_user, 32, "r_group_page_down", match::either, cmd_group_items<paging::newer>},
    {chain::any_user, 33, "r_group_page_top", match::either, cmd_group_items<paging::newest>},
    {chain::any_user, 34, "group_items", match::either, cmd_group_items<paging::stay>},
    {chain::any_user, 43, "group_list", match::either, cmd_group_list},
    {chain::any_user, 44, "r_search_items", match::either, cmd_group_list},
    {chain::any_user, 93, "cmd_thread_items", match::either, cmd_thread_items},
    {chain::any_user, 94, "cmd_thread_contents", match::either, [](chan&) {}},
    {chain::local_user, 161, "cmd_group_test_scan", match::either, cmd_group_test_scan},
};

}  // namespace

void cmd_group_items_for(chan& c, int gid, paging move, bool show_options) {
    if (!enter(gid)) return;
    // The request may be parked and the page written after this function has returned, so
    // show_options is captured by value.
    article_list_make(c, gid, move, [show_options](article_list& list) {
        tpl_set_on("show_options", show_options);
        show_list(list, "g_items.htm");
    });
}

// There is no cmd_subscribeg here: opening one thread does not make the rest of the group count as
// seen. beside may be null, and show_thread then takes its view from the form.
void cmd_thread_items_do(chan& c, int gid, int n) {
    if (!disc_check(gid) || !cmd_check_group_options_changing(gid)) return;
    article_list_make_beside(c, gid, [gid, n](article_list* beside) { show_thread(gid, n, beside); });
}

// Checks no rights itself. The caller must have passed disc_check first, as cmd_group_menu does.
void cmd_g_menu(int gid) {
    cmd_tpl_set_group_page(gid);
    tpl_set("search_string", form_find("search_string"));
    set_mark_all_refs(gid);
    tpl_show2("g_menu.htm");
}
