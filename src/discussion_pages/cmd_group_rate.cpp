/*
 * Takes the stars that readers give to articles and hands an article's rating figures to the page
 * templates. The rating commands go through cmd_add_rating_do to change_rating, which withdraws
 * the earlier stars before it adds new ones. Stars live in two places that must agree: the counts
 * in the article's index item, and the reader's own rating, looked up first in daily_rate_rec and
 * then in the member's record. The minimum rating is separate and goes straight to the member's
 * record.
 */
#include "discussion_pages/cmd_group_rate.h"

#include <algorithm>
#include <map>
#include <numeric>

#include "account/cmd_user.h"
#include "base/lib_misc.h"
#include "base/refusal.h"
#include "base/safe.h"
#include "core/ini.h"
#include "discussion_pages/cmd_group_items.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group.h"
#include "discussions/item_index.h"
#include "discussions/item_rating.h"
#include "discussions/member_marks.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr int most_stars_kept = 7;  // by a member's record; the article counts more than five as five
constexpr int most_half_stars = 10;

struct rating_key {
    int gid, hid, uid, item;

    auto operator<=>(const rating_key&) const = default;
};

// A 0 stored here means withdrawn, and it hides whatever the member's record still says. The map
// lives in memory, so it starts empty with the process.
std::map<rating_key, int> daily_rate_rec;

// An engaged result refuses even when its text is empty, as for a request without a user; an empty
// optional allows. Callers must therefore test the result itself, not its text.
refusal why_not_rate(int gid, int n) {
    const Uinf* user = cmd_cur_inf();
    if (!user) return "";
    if (refusal why = group_check2(gid, cmd_group_kind(false), false)) return why;
    if (uinfo_getf(user, user_flag::is_guest) && !ini_true(setting::guests_can_rate_articles))
        return lang_get("Guests can't rate articles");
    const std::optional<idx_item> item = idx_read_item(gid, n);
    // A missing and a hidden article get the same text, so the answer doesn't tell which it was.
    if (!item || !item_can_see(cmd_item_viewer(gid), *item)) return str_format("No such article (%d,%d)\n", gid, n);
    return {};
}

int cmd_cur_user_get_rated_article(int gid, int n) {
    const auto today = daily_rate_rec.find({gid, cmd_cur_hid(), cmd_cur_uid(), n});
    return today != daily_rate_rec.end() ? today->second : member_get_rating(gid, cmd_cur_hid(), cmd_cur_uid(), n);
}

void cmd_cur_user_set_rated_article(int gid, int n, int stars) {
    // Written whatever becomes of the next call, because this entry alone remembers the stars when
    // the member's record refuses them.
    daily_rate_rec[{gid, cmd_cur_hid(), cmd_cur_uid(), n}] = stars;
    member_set_rating(gid, cmd_cur_hid(), cmd_cur_uid(), n, stars);  // refused for an older article
}

int ratings_of(const idx_item& item) {
    return std::accumulate(item.ratings.begin(), item.ratings.end(), 0);
}

// Every field ends in a colon. With own stars of 4 and counts of 0, 0, 1, 2 and 0 the text ends in
// "4:3:0:0:1:2:0:", where the 3 is the sum of the counts.
std::string rating_data(int gid, const idx_item& item, bool may_rate, int own_stars) {
    std::string data = str_format("%d:%d:%d:%d:%d:", group_show_ratings(gid), may_rate,
                                  cmd_rating_to_int(item_get_rating(item)), own_stars, ratings_of(item));
    for (const int count : item.ratings) str_appendf(data, "%d:", count);
    return data;
}

void cmd_tpl_set_times(std::string_view variable, int count) {
    tpl_set(variable, count == 0   ? lang_get("0 times")
                      : count == 1 ? lang_get("1 time")
                                   : lang_stringf("%d times", count));
}

void set_author_vars(const idx_item& item) {
    const double average = cmd_item_from_rating_name(item);
    cmd_tpl_set_rating("from_user_rating_exists", "from_user_rating_name", average);
    tpl_setf("from_user_rating", "%.1f", average);
    // Authors from other hosts aren't looked up, so for them just the average is set.
    const Uinf* author = item.from_hid == host_id() ? uinfo_find(item.from_hid, item.from_uid) : nullptr;
    if (!author) return;
    tpl_set_on("from_user_information", true);
    tpl_set_int("from_user_total_posts", uinfo_geti(author, user_int::total_posts));
    tpl_set("from_user_average_rating_information", cmd_user_post_rating_info(*author));
}

// ---- Commands

refusal change_rating(int gid, int n, int stars) {
    if (refusal why = why_not_rate(gid, n)) return why;
    // Going from 3 stars to 5 takes a 3 off the article, records 0, adds a 5 and records 5. If the
    // adding fails, the recorded 0 still agrees with the article, and another attempt won't take
    // the 3 off twice.
    if (const int before = cmd_cur_user_get_rated_article(gid, n); before > 0) {
        if (!item_del_rating(gid, n, before)) return item_err();
        cmd_cur_user_set_rated_article(gid, n, 0);
    }
    if (stars == 0) return {};
    if (!item_add_rating(gid, n, stars)) return item_err();
    cmd_cur_user_set_rated_article(gid, n, stars);
    return {};
}

// When it fails, it has answered.
bool cmd_add_rating_do(std::string_view field) {
    // Clamping turns 9 into 7 and -2 into 0, and 0 merely withdraws the earlier stars.
    const std::optional<std::string> reason = change_rating(form_find_int("gid"), form_find_int("item"),
                                                            std::clamp(form_find_int(field), 0, most_stars_kept));
    if (reason) cmd_ok_langf(false, "Failed to rate item - %s", cmd_echo(*reason).c_str());
    return !reason;
}

void cmd_add_rating(chan&) {
    if (!cmd_add_rating_do("rating")) return;
    const int gid = form_find_int("gid"), n = form_find_int("item");
    // Read after the change, because the answer carries the new counts.
    const std::optional<idx_item> item = idx_read_item(gid, n);
    cmd_ok(true, item ? rating_data(gid, *item, true, cmd_cur_user_get_rated_article(gid, n)) : "");
}

void cmd_add_rating_then_show_items(chan& c) {
    if (cmd_add_rating_do("rating")) cmd_group_items_for(c, form_find_int("gid"));
}

void cmd_add_rating_then_close(chan& c) {
    if (cmd_add_rating_do("rating")) cmd_close(c);
}

void cmd_set_min_rating(chan&) {
    const int gid = form_find_int("gid"), half_stars = std::clamp(form_find_int("set_min_rating"), 0, most_half_stars);
    // Nothing is stored unless disc_check agrees, and a successful save sends no answer from here.
    if (disc_check(gid) && !member_set_min_rating(gid, cmd_cur_hid(), cmd_cur_uid(), half_stars))
        cmd_ok_lang(false, "The change could not be saved");
}

const command_table commands{
    {chain::any_user, 18, "set_rating", match::pre_action, [](chan&) { cmd_add_rating_do("set_rating"); },
     sent_from::own_form},
    {chain::any_user, 19, "set_min_rating", match::pre_action, cmd_set_min_rating, sent_from::own_form},
    {chain::any_user, 20, "add_rating", match::exact, cmd_add_rating, sent_from::own_form},
    {chain::any_user, 21, "add_rating_then_show_items", match::exact, cmd_add_rating_then_show_items,
     sent_from::own_form},
    {chain::any_user, 22, "add_rating_then_close", match::exact, cmd_add_rating_then_close, sent_from::own_form},
};

}  // namespace

void cmd_tpl_set_rating_data(int gid, const idx_item& item) {
    cmd_tpl_set_rating("rating_exists", "rating_name", item_get_rating(item));
    tpl_setf("rating_average", "%.1f", item_get_rating(item));
    set_author_vars(item);
    cmd_tpl_set_times("rating_count", ratings_of(item));

    const refusal why_not = why_not_rate(gid, item.number);
    // Whoever may not rate is shown as not having rated, whatever is on record.
    const int own = why_not ? 0 : cmd_cur_user_get_rated_article(gid, item.number);
    tpl_set_on("can_rate_article", !why_not);
    tpl_set("no_rate_reason", why_not.value_or(""));
    tpl_set_on("has_rated_before", own > 0);
    for (int stars = 1; const int count : item.ratings) {
        cmd_tpl_set_times("rating_count_" + std::to_string(stars), count);
        // Left unset for readers who can't rate; for the others it is "on" at their own number of
        // stars.
        if (!why_not) tpl_set("has_rated_" + std::to_string(stars), stars == own ? "on" : "off");
        stars++;
    }
    tpl_set("rating_data", rating_data(gid, item, !why_not, own));
}

void cmd_daily_rate_rec_clear() {
    daily_rate_rec.clear();
}
