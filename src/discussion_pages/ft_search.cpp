/*
 * Turns the search form into a query, runs the search in turns and shows a page of what was found.
 * The form is read twice: once for the query, and again when the page is shown, since reading it
 * also sets the variables that fill the form in again. The results are shared between the search,
 * which fills them, and the closing step, which shows them. Links to other pages repeat the given
 * form fields and change only the place where the page begins.
 */
#include "discussion_pages/ft_search.h"

#include <algorithm>

#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/ini.h"
#include "discussion_pages/article_rows.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group.h"
#include "discussions/item_rating.h"
#include "discussions/item_search.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// Page size comes from a setting and is held to 1 to 500; a page can begin no further than result
// 1000, counted from 0.
constexpr int max_page_size = 500, max_from = 1'000;
constexpr size_t max_text_bytes = 4'999;
constexpr int first_year = 1998;
constexpr time_t day_s = 24 * 60 * 60;
// With f_time 2, for example, the search goes back 31 days.
constexpr int preset_days[] = {0, 7, 31, 366};  // by the field f_time; 0 is any time

struct sort_choice {
    const char* name;
    search_order order;
};
constexpr sort_choice sort_choices[] = {
    {"score", search_order::score}, {"date", search_order::date}, {"group", search_order::group}};

// All that makes a search, but for the page of it: links and the form for deleting carry them on.
constexpr const char* search_fields[] = {
    "search_string", "match_type",
    "match_all",     "match_partial_words",
    "match_groups",  "match_groups_exact",
    "date_radio",    "f_time",
    "f_day",         "f_mon",
    "f_year",        "t_day",
    "t_mon",         "t_year",
    "sort_by",       "advanced_search",
};

// Each of these reads a part of the form into the query, and sets the variables that show it again.

time_t read_date(const std::string& prefix, calendar_day if_none) {
    // Month and day are forced into range, so an absent or odd value still gives a usable one.
    // Without a year the whole date gives way to if_none, even if a day and month were sent.
    calendar_day date{std::clamp(form_find_int(prefix + "_year"), 0, 9'999),
                      std::clamp(form_find_int(prefix + "_mon"), 1, 12),
                      std::clamp(form_find_int(prefix + "_day"), 1, 31)};
    if (date.year == 0) date = if_none;
    cmd_set_date_options(prefix, date.day, date.month, date.year, first_year);
    return lib_make_time(date.year, date.month, date.day);
}

// Both dates and the preset are read whichever of them is chosen, because reading them also sets
// what the form shows.
void read_dates(item_query& query) {
    const time_t first_day = read_date("f", {0, 1, 1}), last_day = read_date("t", lib_get_tomorrow());
    const int preset = std::clamp(form_find_int("f_time"), 0, int(std::size(preset_days)) - 1);
    tpl_set("f_time_" + std::to_string(preset), "selected");

    const bool chosen = form_find("date_radio") == "b";
    tpl_set(chosen ? "date_range_b" : "date_range_a", "checked");
    if (chosen) {
        query.since = first_day;
        // The last second of the final day, so that day is included: a day beginning at 1000000
        // gives 1086399. The lower bound of 1 keeps the limit positive for very early dates.
        query.before = std::max<time_t>(last_day + day_s - 1, 1);  // the index takes the whole day that this falls into
    } else {
        // Preset 1 goes back 7 * 86400 = 604800 seconds; preset 0 sets no lower limit.
        query.since = preset_days[preset] > 0 ? time_for_expiry() - preset_days[preset] * day_s : 0;
        // A day ahead of now, so articles dated slightly in the future are still found.
        query.before = time_now() + day_s;
    }
}

// An unknown or absent sort_by leaves the query's own default order, and marks no choice as
// selected.
void read_order(item_query& query) {
    for (const sort_choice& choice : sort_choices) {
        if (form_find("sort_by") != choice.name) continue;
        query.order = choice.order;
        tpl_set2("sort_", choice.name, "selected");
    }
}

item_query read_form() {
    item_query query{cmd_cur_hid(), cmd_cur_uid(), stringwidth(form_find("search_string"), max_text_bytes)};
    query.match_all = form_def("match_all");
    query.partial_words = form_def("match_partial_words");
    query.groups = utf8_cut(form_find("match_groups"), max_text_bytes);
    query.exact_group = form_def("match_groups_exact");
    for (const char* name : {"advanced_search", "search_string", "match_all", "match_partial_words", "match_groups"})
        tpl_reset(name);
    tpl_set_checked2("match_groups_exact", query.exact_group);

    // Clamped before the cast, so a number beyond the last field becomes author and not an invalid
    // enum value.
    query.field = search_field(std::clamp(form_find_int("match_type"), 0, int(search_field::author)));
    tpl_set("match_type_" + std::to_string(int(query.field)), "checked");
    read_dates(query);
    read_order(query);
    query.from = std::clamp(form_find_int("from"), 0, max_from);
    // At least 1, so that the next page always begins further on than this one.
    query.count = std::clamp(ini_get_int(setting::fts_page_size), 1, max_page_size);
    return query;
}

void set_page_link(const char* name, int from) {
    std::string fields = "&from=" + std::to_string(from);
    for (const char* field : search_fields)
        if (form_def(field)) fields.append("&").append(field).append("=").append(lib_encode(form_find(field)));
    tpl_set_int(std::string(name) + "_from", from);
    // The fields go in as an argument and not as the format, since percent signs in the encoded
    // text would otherwise be taken for format directives.
    tpl_set_cmd(std::string(name) + "_ref", "ft_search", "%s", fields.c_str());
}

void show_search_fields() {
    for (const char* field : search_fields) {
        if (!form_def(field)) continue;
        tpl_set("field_name", field);
        tpl_set("field_value", form_find(field));
        tpl_show_cb();
    }
}

// The rank counts from 0 over all results, not just this page; the visitor sees it one higher.
void show_row(const found_item& found, int rank) {
    const idx_item& item = found.item;
    tpl_set_int("result_num", rank + 1);
    tpl_set_int("gid", found.gid);
    tpl_set_int("item_num", item.number);
    tpl_set_int("score", found.score);
    tpl_set_on("is_ok", true);
    tpl_set_group_name(host_id(), found.gid);
    tpl_set("group_ref", cmd_group_ref(host_id(), found.gid));
    tpl_set("from", article_from(item));
    tpl_set("author", article_author(item));
    tpl_set("subj", article_subject(item));

    const tm local = lib_localtime_user(item.date);
    tpl_set_if("date", item.date > 0, lib_datetime_string(item.date));
    tpl_set_if("short_date", item.date > 0, lang_date_string_short(local));
    tpl_set_if("short_time", item.date > 0, lang_time_string(local));
    // -1 stands for a group that shows no ratings, and like 0 it leaves has_rating off.
    const double rating = group_show_ratings(found.gid) ? item_get_rating(item) : -1;
    tpl_set("rating_name", cmd_rating_name(rating));
    tpl_set_on("has_rating", rating > 0);
    tpl_show_cb();
}

void set_results(const item_query& query, found_items found) {
    const int from = query.from, next = from + query.count;
    // No link leads past max_from, as read_form would cut it back to 1000 and show the wrong page.
    // With 30 a page, the page from 990 has no next one, since 1020 is too far.
    const bool is_more = found.is_more && next <= max_from;
    tpl_set_int("from", from);
    tpl_set_int("to", next - 1);
    tpl_set_int("show_from", from + 1);
    tpl_set_int("show_to", from + std::ssize(found.items));
    tpl_set_int("num_matches", found.num_matches);
    tpl_set_on("no_matches", found.items.empty());
    tpl_set_on("isless", from > 0);
    tpl_set_on("ismore", is_more);
    // Near the start the step back stops at 0: from 5 with 10 a page leads to 0, not -5.
    if (from > 0) set_page_link("previous", std::max(from - query.count, 0));
    if (is_more) set_page_link("next", next);

    tpl_set_callback_sub(show_search_fields);
    // The rows are made only when the template asks for them, so the callback owns the items
    // rather than referring to this function's parameter.
    tpl_set_callback([items = std::move(found.items), from] {
        for (int rank = from; const found_item& each : items) show_row(each, rank++);
    });
}

// A null found means that no search was made: the form is shown without rows or counts. An empty
// result is different, and sets no_matches.
void show_page(const std::string& message, const found_items* found) {
    const item_query query = read_form();
    tpl_set_callback({});
    if (found) set_results(query, *found);
    if (!message.empty()) tpl_set("message", message);
    cmd_tpl_set_item_target();
    tpl_set_int("hid", host_id());
    tpl_set_on("is_ft_search", true);
    tpl_set_on("can_delete", cur.user.isroot || user_can_delete_articles(cmd_cur_inf()));
    tpl_show2("ft_search.htm");
}

const command_table commands{
    {chain::any_user, 16, "ft_search", match::either, [](chan& c) { ft_search_show(c, ""); }},
};

}  // namespace

void ft_search_show(chan& c, const std::string& message) {
    if (!ini_true(setting::fts_enabled)) return cmd_ok_lang(false, "Full Text Searching is not enabled on this server");

    const item_query query = read_form();
    // Without words there is nothing to look for, so only the form is shown, with the message if
    // there is one.
    if (query.words.empty()) return show_page(message, nullptr);
    const auto found = std::make_shared<found_items>();
    // Holds its own copy of the message and a share of the results, so both still exist if it runs
    // after this function has returned.
    const auto show = [message, found] { show_page(message, found.get()); };
    // One who may not use discussions can open none of their articles.
    if (!user_can_use_discussions(cmd_cur_inf())) return show();
    cmd_search_in_turns(c, item_search(query, found), show);
}
