// Deleting articles: one, a thread, all of one sender; and deleting or accepting those that are ticked in a list.
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/lib_text.h"
#include "discussion_pages/article_list.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/ft_search.h"
#include "discussions/item_delete.h"
#include "discussions/item_index.h"
#include "discussions/item_moderation.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "users/user_rights.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

// Carries out the commands that delete or accept articles. One article or one thread is dealt with
// within the call; a sender's articles and ticked rows go through cmd_change_in_turns, with their
// state in a shared object that lasts from turn to turn. Whoever does not delete freely draws on
// an allowance kept for his hid and uid. Finished work is reported through show_outcome, except
// for the rows of a search, which lead back to the search page.
constexpr int max_deleted_at_once = 100;

// Not member_can_moderate, which also holds for those who may delete articles everywhere: they have an allowance.
bool deletes_freely(int gid) {
    return cur.user.isroot || member2_can_moderate(member_joined(gid, cmd_cur_hid(), cmd_cur_uid()));
}

// How many more he may delete today where he is no moderator; then that many are taken off.
int allowance(int taken = 0) {
    return user_can_del_articles(cmd_cur_hid(), cmd_cur_uid(), taken);
}

// `variable` is where the page has the text.
void show_outcome(int gid, const char* variable, const std::string& text, bool all_well) {
    // Once cmd_go_back has taken the text, the reply is settled and no page may follow it.
    if (cmd_go_back(text, article_list_ref(article_view_from_form(gid)), all_well)) return;
    cmd_tpl_set_group_page(gid);
    tpl_set(variable, text);
    tpl_set_on("is_failure", !all_well);
    tpl_set("update_ref", cmd_article_refresh_ref());
    tpl_show2("deleted.htm");
}

void cmd_delete(chan&) {
    const int gid = form_find_int("gid"), n = form_find_int("item");
    if (!disc_check(gid)) return;
    if (!member_can_del_item(gid, n, cmd_cur_hid(), cmd_cur_uid(), 1))
        return cmd_ok_lang(false, "You aren't allowed to delete that item");
    const bool deleted = item_del_with_files(gid, n);
    // A failed deletion can mean two things. If the article is still there, the change was not
    // written; if it is gone, it had been deleted before, and that is reported below as a good
    // outcome.
    if (!deleted && item_is_valid(gid, n)) return cmd_ok_lang(false, "The change could not be saved");
    tpl_set_on("deleted", deleted);
    cmd_tpl_set_same_window();
    show_outcome(gid, "error", deleted ? lang_get("Article deleted") : lang_get("Article was already deleted"), true);
}

// ---- Many at once

// 0 when he may delete none, and then it has answered.
int deletion_limit(int gid, const char* refusal) {
    if (!disc_check(gid)) return 0;
    const int limit = deletes_freely(gid) ? max_deleted_at_once : allowance();
    if (limit < 1) cmd_ok(false, refusal);
    // Callers stop on exactly 0, so an allowance below zero is raised to it: -2 sends the refusal
    // and returns 0.
    return std::max(limit, 0);
}

void show_deleted(int gid, const std::vector<int>& numbers) {
    const int count = int(numbers.size());
    tpl_set_on("deleted", true);
    tpl_set_int("num_deleted", count);
    tpl_set("deleted_list", item_numbers_text(numbers));
    cmd_tpl_set_same_window();
    show_outcome(gid, "del_message", lang_stringf("Deleted %d article(s)", count), true);
}

void cmd_delete_thread(chan&) {
    const int gid = form_find_int("gid");
    const int limit = deletion_limit(gid, lang_get("You aren't allowed to delete that thread"));
    if (limit == 0) return;
    const std::vector<int> deleted = item_del_thread_for(gid, form_find_int("item"), limit);
    // Charged for what really went, not for the limit: with 10 left and a thread of 4, 4 are taken
    // off.
    if (!deletes_freely(gid)) allowance(int(deleted.size()));
    show_deleted(gid, deleted);
}

void cmd_delete_from_sender(chan& c) {
    const int gid = form_find_int("gid");
    const int limit = deletion_limit(gid, lang_get("You aren't allowed to delete all articles from that sender"));
    if (limit == 0) return;
    const std::optional<item_purge> begun = item_del_user_for(gid, form_find_int("item"), limit);
    if (!begun) return show_outcome(gid, "del_message", std::string(item_err()), false);
    const auto purge = std::make_shared<item_purge>(*begun);
    // Counted as it goes, since he need not wait for the end.
    const auto work = [purge, freely = deletes_freely(gid), hid = cmd_cur_hid(),
                       uid = cmd_cur_uid()](const turn& time) {
        // The list grows over all the turns, so only the share of this turn is charged: 40 before
        // and 65 after takes off 25. The user is the one captured at the start, as cur may belong
        // to another request by now.
        const size_t before = purge->deleted.size();
        const bool goes_on = item_del_all_from(*purge, time);
        if (!freely) user_can_del_articles(hid, uid, int(purge->deleted.size() - before));
        return goes_on;
    };
    cmd_change_in_turns(c, work, [purge] { show_deleted(purge->gid, purge->deleted); });
}

// ---- Ticked rows

struct article_id {
    int gid, number;
};

// One job of many single changes, carried from turn to turn. The user is copied from cur when the
// object is made, so it has to be made while his own request is being served. After each row, done
// and failed add up to next.
struct ticked_rows {
    std::vector<article_id> articles;
    std::function<bool(article_id)> change;
    int hid = cmd_cur_hid(), uid = cmd_cur_uid();
    std::string display = cur.user.display;
    size_t next = 0;
    int done = 0, failed = 0;
};

// In the name of whoever asked, whose request may have been put off.
bool change_turn(ticked_rows& rows, const turn& time) {
    const request_user current = cur.user;
    cmd_set_cur_user(rows.hid, rows.uid, rows.display);
    while (rows.next < rows.articles.size()) {
        // The place moves on before the result is counted, so a row that failed is not tried
        // again.
        const bool changed = rows.change(rows.articles[rows.next++]);
        (changed ? rows.done : rows.failed)++;
        // Asked after a change and not before, so that even a turn with no time left gets one row
        // done and the job comes to an end.
        if (time.is_over()) break;
    }
    cur.user = current;
    return rows.next < rows.articles.size();
}

// The rows move into one object that both callbacks share, and show is copied, since the
// parameters end with this call.
void change_ticked(chan& c, ticked_rows rows, const std::function<void(const ticked_rows&)>& show) {
    const auto shared = std::make_shared<ticked_rows>(std::move(rows));
    cmd_change_in_turns(
        c, [shared](const turn& time) { return change_turn(*shared, time); }, [shared, show] { show(*shared); });
}

// The allowance is asked first, one article at a time. Once it is spent, item_del_with_files is no
// longer reached and the remaining rows count as failed. It goes by the current user, so this
// relies on change_turn having set him.
std::function<bool(article_id)> deletion(bool freely) {
    return [freely](article_id article) {
        return (freely || allowance(1) > 0) && item_del_with_files(article.gid, article.number);
    };
}

bool accept(article_id article) {
    return item_set_accepted(article.gid, article.number);
}

// One body for both commands. Either needs the right to moderate; deletes_freely then settles only
// whether a deletion draws on the allowance.
template <bool deleting>
void cmd_do_multi(chan& c) {
    const int gid = form_find_int("gid");
    if (!member_can_moderate(gid, cmd_cur_hid(), cmd_cur_uid()))
        return cmd_ok_lang(false, "You aren't allowed to do that");
    ticked_rows ticked{.change = deleting ? deletion(deletes_freely(gid)) : accept};
    for (const int row : form_row_numbers())
        if (const int n = str_to_int(form_findi("c_del", row)); n > 0) ticked.articles.push_back({gid, n});

    change_ticked(c, std::move(ticked), [gid](const ticked_rows& rows) {
        std::string text = deleting ? lang_stringf("Successfully deleted %d articles.", rows.done)
                                    : lang_stringf("Successfully accepted %d articles.", rows.done);
        text += " ";
        if (rows.failed > 0)
            text += deleting ? lang_stringf("(failed to delete %d articles)", rows.failed)
                             : lang_stringf("(failed to accept %d articles)", rows.failed);
        tpl_set_on("is_same_window", true);
        show_outcome(gid, "del_message", text, rows.failed == 0);
    });
}

// The rows of a search, which come from many groups.
void cmd_delete_multi2(chan& c) {
    if (!user_can_delete_articles(cmd_cur_inf()) && !cmd_root_check()) return;
    // Being a moderator of one group frees nobody here, as the rows may lie in others: all but
    // root draw on the allowance.
    ticked_rows ticked{.change = deletion(cur.user.isroot)};
    for (const int row : form_row_numbers()) {
        // A ticked row names group and article, so 12_345 is article 345 of group 12. Both must be
        // positive to count.
        const text_halves ids = str_cut(form_findi("c_del", row), '_');
        const article_id article{str_to_int(ids.before), str_to_int(ids.after)};
        if (article.gid > 0 && article.number > 0) ticked.articles.push_back(article);
    }
    change_ticked(c, std::move(ticked), [&c](const ticked_rows& rows) {
        ft_search_show(
            c, lang_stringf("Successfully deleted %d articles (failed to delete %d articles)", rows.done, rows.failed));
    });
}

const command_table commands{
    {chain::any_user, 56, "cmd_delete", match::either, cmd_delete, sent_from::any_form},
    {chain::any_user, 57, "cmd_delete_thread", match::either, cmd_delete_thread, sent_from::own_form},
    {chain::any_user, 58, "cmd_delete_from_sender", match::either, cmd_delete_from_sender, sent_from::own_form},
    {chain::any_user, 59, "cmd_delete_multi", match::either, cmd_do_multi<true>, sent_from::own_form},
    {chain::any_user, 60, "cmd_accept_multi", match::either, cmd_do_multi<false>, sent_from::own_form},
    {chain::any_user, 61, "cmd_delete_multi2", match::either, cmd_delete_multi2, sent_from::own_form},
};

}  // namespace
