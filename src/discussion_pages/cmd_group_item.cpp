// One article: its page, the way to its neighbours in the thread, and the marks that a reader sets on it.
#include "account/cmd_user.h"
#include "base/lib_misc.h"
#include "base/safe.h"
#include "discussion_pages/article_rows.h"
#include "discussion_pages/article_text.h"
#include "discussion_pages/cmd_group_items.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_move.h"
#include "discussion_pages/cmd_group_post.h"
#include "discussion_pages/cmd_group_rate.h"
#include "discussions/group.h"
#include "discussions/item_index.h"
#include "discussions/item_moderation.h"
#include "discussions/item_text.h"
#include "discussions/member_marks.h"
#include "discussions/member_rights.h"
#include "messages/msg_page.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// Shows one article with its neighbours in the thread and keeps the marks a reader sets on it. The
// ways to an article meet in cmd_group_item_num, which checks the group and has the list beside it
// made before show_article fills the page. An item_viewer, made for the current reader and group,
// decides which articles he may see, both for the page and for the walk to a neighbour. Most
// commands that set a mark try to send the reader back where he was, and otherwise show the
// article or a short answer.
constexpr int max_hidden_neighbours = 5000;  // also ends a walk along links that have been damaged into a ring

using thread_link = int idx_item::*;

// The nearest article in that direction of the thread that he may see; 0 when there is none.
int neighbour(int gid, const idx_item& item, thread_link link, const item_viewer& viewer) {
    // Each step follows the link of the article last read, and the walk ends when no article can
    // be read there. If 10 leads to 11, which is hidden, and 11 to 12, which is visible, the
    // answer for 10 is 12.
    std::optional<idx_item> each = item;
    for (int passed = 0; passed < max_hidden_neighbours && (each = idx_read_item(gid, *each.*link)); passed++)
        if (item_can_see(viewer, *each)) return each->number;
    return 0;
}

// When he may not see it, it has answered.
std::optional<idx_item> visible_article(int gid, int n, const item_viewer& viewer) {
    std::optional<idx_item> item = idx_read_item(gid, n);
    // A missing article is treated as a hidden one, so both get the same answer and nobody learns
    // that something is being kept from him. Only one that is too old is named as such.
    const item_sight sight = item ? item_sight_of(viewer, *item) : item_sight::hidden;
    if (sight == item_sight::visible) return item;
    if (sight == item_sight::too_old)
        cmd_ok_lang(false, "That article is too old for you to view");
    else
        cmd_ok_langf(false, "Item (%d:%d) no longer exists - it has been deleted or moved", gid, n);
    return std::nullopt;
}

// ---- The page

// Whether there is more to the thread.
bool set_thread_vars(const article_view& view, const idx_item& item, const item_viewer& viewer) {
    const int gid = view.gid, thread = item_thread_id(item);
    const auto set_neighbour = [&](const std::string& side, thread_link link) {
        const int n = neighbour(gid, item, link, viewer);
        tpl_set_if(side + "_article", n > 0, std::to_string(n));
        tpl_set_if(side + "_article_ref", n > 0, article_ref(view, n));
        // The article and the thread variables of a side hold the same answer, as both follow the
        // same link.
        tpl_set_on("is_" + side + "_article", n > 0);
        tpl_set_on("is_" + side + "_thread", n > 0);
        return n > 0;
    };
    // Both sides are worked out before they are combined: with the two calls joined by || the
    // second would be skipped, and its variables left unset, whenever there is an earlier article.
    const bool has_earlier = set_neighbour("prev", &idx_item::prev), has_later = set_neighbour("next", &idx_item::next);
    const std::string query = cmd_is_visitor() ? "" : "&thread_id=" + std::to_string(thread);
    tpl_set_if("thread_ref", has_earlier || has_later, article_thread_ref(view, item.number) + query);
    tpl_set_int("article_num", item.number);
    tpl_set_int("article_reply", item.reply_to);
    tpl_set_int("article_orig", item.original);
    // Both marks are kept under the id of the thread, so they show alike on each of its articles.
    tpl_set_on("is_watching", member_get_watching(gid, viewer.hid, viewer.uid, thread));
    tpl_set_on("is_ignoring", member_get_ignoring(gid, viewer.hid, viewer.uid, thread));
    return has_earlier || has_later;
}

void set_rights_vars(int gid, const idx_item& item, const item_viewer& viewer, bool is_in_thread) {
    // These variables only settle what the page offers. The commands for deleting ask for the
    // rights again when they are sent.
    const bool is_user = viewer.uid > 0, clears_out = viewer.moderates || user_can_delete_articles(cmd_cur_inf());
    tpl_set_on("can_delete", is_user && member_can_del_item(gid, item.number, viewer.hid, viewer.uid, 0));
    tpl_set_on("can_delete_from_sender", clears_out);
    tpl_set_on("can_delete_thread", clears_out && is_in_thread);
    tpl_set_on("can_edit", cmd_can_edit_article(gid, item.number));
    // The author must be a known user who is neither a moderator nor banned already, and the
    // reader must be one who may add members.
    tpl_set_on("can_ban", item.from_uid > 0 && member_can_add(gid, viewer.hid, viewer.uid) &&
                              !member_can_mod(gid, item.from_hid, item.from_uid) &&
                              !member_is_banned(gid, item.from_hid, item.from_uid));
    tpl_set_on("can_move", cmd_can_move_article(gid, item.number));
    // In the second place for callbacks, because the first is taken by the text of the article in
    // set_article_vars.
    tpl_set_callback2([gid] { cmd_move_targets_cb(gid); });
    tpl_set_cmd("reply_ref", "cmd_reply", "&gid=%d&item=%d", gid, item.number);
    tpl_set_cmd("edit_ref", "cmd_edit", "&gid=%d&item=%d", gid, item.number);
}

void set_article_vars(int gid, const idx_item& item) {
    const std::string author = article_author(item);
    // When the text cannot be read, only the header variables are left out; what follows comes
    // from the index.
    if (const std::optional<std::string> text = item_get_item(gid, item)) article_set_head_vars(*text);
    // Has to come after article_set_head_vars, which sets a variable for each header, so that
    // visitors get this form of the sender and not the stored one.
    if (cmd_is_visitor()) tpl_set("h_from", article_from(item));
    tpl_set_int("item", item.number);
    tpl_set("article_subject", article_subject(item));
    tpl_set("article_time", msg_when(item.date));
    tpl_set("author", author);
    tpl_set_int("author_hid", item.from_hid);
    tpl_set_int("author_uid", item.from_uid);
    tpl_set("author_ref",
            item.from_uid > 0 && !cmd_is_visitor() ? cmd_user_ref(item.from_hid, item.from_uid, author) : "");
    tpl_set_on("not_accepted", !item_is_accepted(item));
    tpl_set_on("no_next_focus", form_def("no_next_focus"));
    // The article is copied into the callback, which runs only when the template comes to the
    // text.
    tpl_set_callback([gid, item] { article_write(gid, item); });
}

// The list beside the article may be null, and then the view is taken from the form. The article
// is marked as read only after visible_article has let it through, so a refused one keeps its
// state.
void show_article(int gid, int n, article_list* beside) {
    const item_viewer viewer = cmd_item_viewer(gid);
    const std::optional<idx_item> item = visible_article(gid, n, viewer);
    if (!item) return;
    article_mark_read(gid, n, beside);
    const article_view view = beside ? beside->view : article_view_from_form(gid);
    article_list_set_page(view, beside, {.number = n});
    set_article_vars(gid, *item);
    // The inner call also sets the thread variables; its result tells whether deleting a whole
    // thread is worth offering.
    set_rights_vars(gid, *item, viewer, set_thread_vars(view, *item, viewer));
    cmd_tpl_set_rating_data(gid, *item);
    cmd_tpl_set_short_reply(view, *item, false);
    tpl_show2("g_item.htm");
}

void cmd_group_item(chan& c) {
    cmd_group_item_num(c, form_find_int("gid"), form_find_int("item"));
}

// The article in the form is only the starting point and may itself be hidden or missing; a
// missing one gives 0 and so the refusal. The neighbour found is shown through cmd_group_item_num,
// which makes all its checks afresh.
void show_neighbour(chan& c, thread_link link, const char* refusal) {
    const int gid = form_find_int("gid");
    if (!disc_check(gid)) return;
    const std::optional<idx_item> item = idx_read_item(gid, form_find_int("item"));
    const int n = item ? neighbour(gid, *item, link, cmd_item_viewer(gid)) : 0;
    n > 0 ? cmd_group_item_num(c, gid, n) : cmd_ok(false, refusal);
}

void cmd_prev_article(chan& c) {
    show_neighbour(c, &idx_item::prev, lang_get("No previous Article"));
}
void cmd_next_article(chan& c) {
    show_neighbour(c, &idx_item::next, lang_get("No Next Article"));
}
// Follows the same link as cmd_prev_article; only the refusal differs.
void cmd_prev_thread(chan& c) {
    show_neighbour(c, &idx_item::prev, lang_get("No Previous Thread"));
}
void cmd_next_thread(chan& c) {
    show_neighbour(c, &idx_item::next, lang_get("No Next Thread"));
}

// ---- Marks

void mark_not_saved() {
    cmd_ok_lang(false, "The mark could not be saved. Only the newer articles of a group keep marks");
}

void cmd_set_read(chan& c) {
    const int gid = form_find_int("gid"), n = form_find_int("item"), hid = cmd_cur_hid(), uid = cmd_cur_uid();
    const bool read = form_ticked("read"), all = form_ticked("all");
    if (!disc_check(gid)) return;
    // For all, the newest number of the group is the upper end, and the item in the form is not
    // used for the mark.
    const bool saved = all ? member_set_read_all(gid, hid, uid, group_get_upto(host_id(), gid), read)
                           : member_set_read(gid, hid, uid, n, read);
    if (!saved) return mark_not_saved();
    if (cmd_go_back("", article_back_ref(gid, n))) return;
    // A single mark, and the desktop client in either case, gets a bare OK. Only after marking all
    // in a browser does the list follow, if show_items asks for it, or else the menu with a
    // request to refresh.
    if (!all || cur.is_zelvik_client) return cmd_ok_lang(true, "OK");
    if (form_def("show_items")) return cmd_group_items_for(c, gid, paging::stay, true);
    tpl_set_on("refresh_now", true);
    cmd_g_menu(gid);
}

// One body for watching and ignoring, on and off, with the choice made in the command table. The
// article has to be visible to the reader, and its thread id is what gets marked, so any article
// of the thread will do.
template <bool (*set_mark)(int gid, int hid, int uid, int thread_id, bool on), bool on>
void cmd_set_thread_mark(chan& c) {
    const int gid = form_find_int("gid"), n = form_find_int("item");
    if (!disc_check(gid)) return;
    const std::optional<idx_item> item = visible_article(gid, n, cmd_item_viewer(gid));
    if (!item) return;
    if (!set_mark(gid, cmd_cur_hid(), cmd_cur_uid(), item_thread_id(*item), on)) return mark_not_saved();
    if (cur.is_zelvik_client) return cmd_ok(true, "OK");
    if (!cmd_go_back("", article_back_ref(gid, n))) cmd_group_item_num(c, gid, n);
}

void cmd_set_accepted(chan& c) {
    const int gid = form_find_int("gid"), n = form_find_int("item");
    if (!disc_check(gid)) return;
    if (!member_can_moderate(gid, cmd_cur_hid(), cmd_cur_uid()))
        return cmd_ok_lang(false, "You do not have permission to moderate this discussion");
    const bool accepted = item_set_accepted(gid, n);
    // The desktop client reads the outcome from the same page as after a deletion, so deleted is
    // set here when the article was accepted.
    if (cur.is_zelvik_client) {
        tpl_set_on("deleted", accepted);
        tpl_set_on("is_failure", !accepted);
        tpl_set_if("error", !accepted, item_err());
        return tpl_show2("deleted.htm");
    }
    if (!accepted) return cmd_ok(false, cmd_echo(item_err()));
    if (!cmd_go_back(lang_get("The article has been accepted"), article_back_ref(gid, n)))
        cmd_group_item_num(c, gid, n);
}

const command_table commands{
    {chain::any_user, 23, "group_item", match::either, cmd_group_item},
    {chain::any_user, 24, "cmd_prev_article", match::either, cmd_prev_article},
    {chain::any_user, 25, "cmd_next_article", match::either, cmd_next_article},
    {chain::any_user, 26, "cmd_prev_thread", match::either, cmd_prev_thread},
    {chain::any_user, 27, "cmd_next_thread", match::either, cmd_next_thread},
    {chain::any_user, 49, "cmd_set_watch", match::either, cmd_set_thread_mark<member_set_watching, true>,
     sent_from::own_form},
    {chain::any_user, 50, "cmd_set_no_watch", match::either, cmd_set_thread_mark<member_set_watching, false>,
     sent_from::own_form},
    {chain::any_user, 51, "cmd_set_ignore", match::either, cmd_set_thread_mark<member_set_ignoring, true>,
     sent_from::own_form},
    {chain::any_user, 52, "cmd_set_no_ignore", match::either, cmd_set_thread_mark<member_set_ignoring, false>,
     sent_from::own_form},
    {chain::any_user, 55, "cmd_set_accepted", match::either, cmd_set_accepted, sent_from::any_form},
    {chain::any_user, 71, "cmd_set_read", match::either, cmd_set_read},
};

}  // namespace

// The one way in to an article's page, for the commands here and for the paths under /forums. The
// page is built in the callback, once the list beside it is ready or null has been passed for
// none. Number 0 means that nothing is chosen: a browser gets an empty page of the group, the
// desktop client a failure.
void cmd_group_item_num(chan& c, int gid, int n) {
    if (!disc_check(gid)) return;
    if (n != 0)
        return article_list_make_beside(c, gid, [gid, n](article_list* beside) { show_article(gid, n, beside); });
    if (cur.is_zelvik_client) return cmd_ok_lang(false, "No item selected");
    cmd_tpl_set_group_page(gid);
    tpl_show2("g_noitem.htm");
}
