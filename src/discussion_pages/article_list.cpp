#include "discussion_pages/article_list.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "account/outcome.h"
#include "base/lib_misc.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussion_pages/article_rows.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group.h"
#include "discussions/group_texts.h"
#include "discussions/member.h"
#include "discussions/member_marks.h"
#include "discussions/member_rights.h"
#include "discussions/sub.h"
#include "hosts/hosts.h"
#include "users/current_user.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/admin_rights.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr size_t max_search_bytes = 1000;
constexpr int max_page_size = 5000;
constexpr int usual_min_half_stars = 4, lowest_half_stars = 2, highest_half_stars = 10;

// A preference that the fields NAME_yes and NAME_no overrule for one view.
struct filter_switch {
    const char* name;
    bool article_filter::*field;
};

constexpr filter_switch filter_switches[] = {
    {"show_read_items", &article_filter::show_read},
    {"show_only_unmoderated_items", &article_filter::only_waiting},
    {"unread_threads_only", &article_filter::unread_threads_only},
    {"watched_threads_only", &article_filter::watched_only},
    {"show_ignored_threads", &article_filter::show_ignored},
};

// A box of the options form. It is stored only when the form has the marker of its section, and its own if it has one.
struct option_box {
    const char* field;
    const char* preference;
    const char* section;
    const char* marker = nullptr;
    bool if_not_ours = false;
};

constexpr option_box option_boxes[] = {
    {"view_as_tree", "thread_items", "showing_options", nullptr, true},
    {"recent_first", "discussion_recent_first", "showing_options", nullptr, true},
    {"item_window", "item_window", "showing_options", nullptr, true},
    {"show_expanded_threads", "show_expanded_threads", "showing_options", "is_show_expanded_threads"},
    {"unread_threads_only", "unread_threads_only", "showing_options", "is_unread_threads_only"},
    {"watched_threads_only", "watched_threads_only", "showing_options", "is_watched_threads_only"},
    {"show_ignored_threads", "show_ignored_threads", "showing_options", "is_show_ignored_threads"},
    {"user_show_ratings", "show_ratings", "is_user_show_ratings", nullptr, true},
    {"show_only_unmoderated_items", "show_only_unmoderated_items", "showing_mod_option"},
};

// ---- The reader's choices

bool store_notices(int gid) {
    const group_choices choices{form_def("send_email"), form_def("send_im"), form_def("auto_open")};
    const member_user user{cmd_cur_hid(), cmd_cur_uid(), cur.user.display, uinfo_email(cmd_cur_inf())};
    return sub_do(user.hid, user.uid, host_id(), gid, choices) && member_local_default(gid, user, choices);
}

bool store_options(int uid) {
    pref_set prefs = user_prefs_get(uid);
    bool changed = false;
    const auto set = [&](const char* name, bool on) { changed |= user_pref_set(prefs, name, on ? "true" : "false"); };
    for (const option_box& box : option_boxes)
        if (form_def(box.section) && (!box.marker || form_def(box.marker))) set(box.preference, form_def(box.field));
    if (form_def("showing_options"))
        set("show_read_items",
            form_def("is_show_unread_items") ? !form_def("show_unread_items") : form_def("show_read_items"));
    return !changed || user_prefs_save(prefs);
}

int min_half_stars(int gid) {
    int half_stars = form_find_int(form_def("set_min_rating") ? "set_min_rating" : "hidden_min_rating");
    if (const int uid = cmd_cur_local_uid(); uid > 0) {
        half_stars = member_get_min_rating(gid, cmd_cur_hid(), uid);
        const double preferred = std::atof(user_value_get(uid, "min_rating").c_str());
        if (half_stars == 0 && preferred > 0)
            half_stars = int(std::min<double>(2 * preferred + 0.01, highest_half_stars));
    }
    return half_stars == 0 ? usual_min_half_stars : std::clamp(half_stars, lowest_half_stars, highest_half_stars);
}

article_filter filter_from_form(int gid, const item_viewer& viewer) {
    article_filter filter{.search = cmd_search_start(form_find("search_string"), form_def("ismatchall")),
                          .min_rating = cmd_items_min_rating(gid)};
    const int uid = cmd_cur_local_uid();
    if (uid <= 0) return filter;
    for (const filter_switch& each : filter_switches) {
        const std::string name = each.name;
        filter.*each.field = form_def(name + "_yes") || (!form_def(name + "_no") && user_value_true(uid, name));
    }
    filter.only_waiting &= viewer.moderates;
    return filter;
}

// ---- Links

std::string filter_query(const article_view& view) {
    std::string query;
    for (const auto& [name, value] : view.filter) query += "&" + name + "=" + ref_encode(value);
    return query;
}

std::string view_query(const article_view& view) {
    return (view.page_top > 0 ? "&page_top=" + std::to_string(view.page_top) : "") + filter_query(view);
}

std::string visitor_ref(int gid, const std::string& tail, const std::string& query) {
    return cmd_forum_ref(gid) + tail + (query.empty() ? "" : "?" + query.substr(1));
}

std::string paging_ref(const article_view& view, const char* command, const char* field, int position) {
    const std::string query = str_format("&new_style=1&%s=%d", field, position) + filter_query(view);
    if (cmd_is_visitor()) return visitor_ref(view.gid, "", std::string("&cmd=") + command + query);
    return cmd_group_command_ref(host_id(), view.gid, command) + query;
}

// ---- The scan

article_query query_from_form(int gid, paging move, bool files) {
    article_query query{.gid = gid, .viewer = cmd_item_viewer(gid), .files = files, .page_size = article_page_size()};
    query.filter = filter_from_form(gid, query.viewer);
    const gdat* group = group_local(gid);
    const int64_t newest = !group ? 0 : files ? group->fmax : group->max, top = form_find_int("page_top");
    int64_t start = top == 0 || move == paging::newest ? newest : top;
    if (move == paging::older)
        start = form_def("new_style") ? int64_t(form_find_int("page_bottom")) - 1 : start - query.page_size;
    if (move == paging::newer) start = form_def("new_style") ? top + 1 : start + query.page_size;
    query.upward = move == paging::newer && form_def("new_style");
    query.start = int(std::clamp<int64_t>(start, 0, newest));
    return query;
}

article_list list_of(article_scan scan) {
    article_list list{article_view_from_form(scan.query.gid), std::move(scan)};
    thread_list& rows = list.scan.rows;
    const bool upward = list.scan.query.upward, recent_first = cmd_show_group_recent_first();
    if (rows.empty()) return list;

    const thread_node &highest = upward ? rows.front() : rows.back(), &lowest = upward ? rows.back() : rows.front();
    list.view.page_top = list.scan.isless ? article_position(highest) : 0;
    list.page_bottom = article_position(lowest);
    list.top_number = (recent_first ? highest : lowest).item.number;
    list.bottom_number = (recent_first ? lowest : highest).item.number;
    // An article stands once for each of its files, which no thread could hold.
    const bool threaded = cmd_user_thread_items() && !list.scan.query.files;
    if (!cur.is_zelvik_client) thread_sort(rows, {.reverse = recent_first != upward, .threaded = threaded});
    return list;
}

// ---- Variables

void set_option_vars(int gid) {
    for (const option_box& box : option_boxes)
        tpl_set_checked2(box.field, cmd_user_prefers(box.preference, box.if_not_ours));
    const bool shows_read = cmd_user_prefers("show_read_items", true);
    tpl_set_on("show_read_items", shows_read);
    tpl_set_checked2("show_unread_items", !shows_read);
    tpl_set_checked2("member_auto_open", member_auto_open(gid, cmd_cur_hid(), cmd_cur_uid()));
    tpl_set_on("has_options", cmd_cur_local_uid() > 0);
    tpl_set_on("can_send_email", kalto_allow_outgoing_discussion_email());

    tpl_set_on("show_ratings", cmd_group_show_ratings(gid));
    tpl_set_on("group_show_ratings", group_show_ratings(gid));
    if (!group_show_ratings(gid)) return;
    const int half_stars = min_half_stars(gid);
    tpl_set_int("min_rating", half_stars);
    if (!cmd_group_show_ratings(gid)) return;
    tpl_set("min_rating_" + std::to_string(half_stars), "selected");
    tpl_set("min_rating_image_name", cmd_rating_name(cmd_items_min_rating(gid)));
    tpl_set_int("hidden_min_rating", half_stars);
}

void set_view_vars(const article_view& view) {
    tpl_set_int("page_top", view.page_top);
    tpl_set("search_string", form_find("search_string"));
    tpl_reset("ismatchall");
    tpl_set_on("is_filtered", !view.filter.empty());
    tpl_set("list_ref", article_list_ref(view));
    tpl_set_callback8([view] {
        for (const auto& [name, value] : view.filter) {
            tpl_set("view_field", name);
            tpl_set("view_value", value);
            tpl_show_cb();
        }
    });
}

void set_paging_vars(const article_list& list, article_choice open) {
    const article_scan& scan = list.scan;
    const article_filter& filter = scan.query.filter;
    const bool is_empty = scan.rows.empty();
    tpl_set_on("isless", scan.isless);
    tpl_set_on("ismore", scan.ismore);
    tpl_set_on("no_items", is_empty);
    tpl_set_on("try_lower_min_rating", scan.rating_hid_some);
    tpl_set_on("view_threaded", cmd_user_thread_items() && !scan.query.files && !cur.is_zelvik_client);
    tpl_set_on("hides_articles",
               !filter.show_read || filter.only_waiting || filter.unread_threads_only || filter.watched_only);
    tpl_set_int("page_bottom", list.page_bottom);
    tpl_set_int("page_end", std::max(scan.query.start - scan.query.page_size + 1, 1));
    tpl_set_int("page_top_show", list.top_number);
    tpl_set_int("page_bottom_show", list.bottom_number);

    const int top = is_empty ? scan.query.start : list.view.page_top;
    const int bottom = is_empty ? scan.query.start : list.page_bottom;
    if (scan.isless) tpl_set("newer_ref", paging_ref(list.view, "r_group_page_down", "page_top", top));
    if (scan.isless) tpl_set("newest_ref", article_list_ref({list.view.gid, 0, list.view.filter}));
    if (scan.ismore) tpl_set("older_ref", paging_ref(list.view, "r_group_page_up", "page_bottom", bottom));
    // A search passes every article, so it is not made again whenever there is news.
    if (!cmd_is_visitor() && filter.search.words.empty())
        tpl_set("rows_ref", str_format("%s&rows_beside=%d&thread_beside=%d", article_list_ref(list.view).c_str(),
                                       open.number, open.thread_id));
}

void set_group_vars(const gdat& group, bool files) {
    const int gid = group.gid, hid = cmd_cur_hid(), uid = cmd_cur_uid();
    tpl_set_int("total_items", group.tot);
    tpl_set_on("is_moderated", gdat_is_moderated(group));
    tpl_set_on("is_nntp", group_isnntp(group));
    tpl_set_on("is_local_group", true);
    const bool tidies =
        member_can_moderate(gid, hid, uid) || member_can_mod(gid, hid, uid) || user_can_delete_articles(cmd_cur_inf());
    tpl_set_on("can_multi_delete", tidies && !files);
    const int first_waiting = tidies && !files ? group_first_not_accepted(host_id(), gid) : 0;
    if (first_waiting <= 0) return;
    tpl_set_int("first_unmoderated", first_waiting);
    tpl_set("waiting_ref",
            article_list_ref({gid, 0, {{"show_only_unmoderated_items_yes", "on"}, {"show_read_items_yes", "on"}}}));
}

}  // namespace

// ---- Which list

article_view article_view_from_form(int gid) {
    article_view view{gid, std::max(form_find_int("page_top"), 0)};
    const auto keep = [&](const std::string& name) {
        if (form_def(name)) view.filter.emplace_back(name, utf8_cut(form_find(name), max_search_bytes));
    };
    keep("search_string");
    if (form_def("search_string")) keep("ismatchall");
    keep("isfiles");
    for (const filter_switch& each : filter_switches)
        for (const char* answer : {"_yes", "_no"}) keep(each.name + std::string(answer));
    if (cmd_cur_local_uid() <= 0 && (form_def("set_min_rating") || form_def("hidden_min_rating")))
        view.filter.emplace_back("hidden_min_rating", std::to_string(min_half_stars(gid)));
    return view;
}

std::string article_list_ref(const article_view& view) {
    if (cmd_is_visitor()) return visitor_ref(view.gid, "", view_query(view));
    return cmd_group_command_ref(host_id(), view.gid, "group_items") + view_query(view);
}

std::string article_ref(const article_view& view, int n) {
    if (cmd_is_visitor()) return visitor_ref(view.gid, "/" + std::to_string(n), view_query(view));
    return str_format("%s?cmd=group_item&gid=%d&hid=%d&item=%d&tok=%s&page_top=%d%s", hosts_get_local().c_str(),
                      view.gid, host_id(), n, cur.user.token.c_str(), view.page_top, filter_query(view).c_str());
}

std::string article_thread_ref(const article_view& view, int n) {
    if (cmd_is_visitor()) return visitor_ref(view.gid, "/t" + std::to_string(n), view_query(view));
    return cmd_ref("cmd_thread_items", "&gid=%d&thread_item=%d%s", view.gid, n, view_query(view).c_str());
}

std::string article_back_ref(int gid, int n) {
    const article_view view = article_view_from_form(gid);
    const std::string& back = form_find("back");
    if (back == "item") return article_ref(view, n);
    return back == "thread" ? article_thread_ref(view, n) : article_list_ref(view);
}

// ---- The reader's choices

bool cmd_check_group_options_changing(int gid) {
    if (!is_from_own_form()) return true;  // a link may have such fields too
    bool saved = cmd_cur_uid() < 1 || !form_def("is_send_prefs") || store_notices(gid);
    const bool has_boxes = std::ranges::any_of(option_boxes, form_def, &option_box::section);
    if (has_boxes && cmd_cur_local_uid() > 0) saved &= store_options(cmd_cur_uid());
    if (!saved) outcome_answer(outcome_not_saved());
    return saved;
}

bool cmd_show_group_recent_first() {
    return cmd_user_prefers("discussion_recent_first", true);
}

bool cmd_user_thread_items() {
    return cmd_user_prefers("thread_items", true);
}

bool cmd_group_show_ratings(int gid) {
    return group_show_ratings(gid) && cmd_user_prefers("show_ratings", true);
}

double cmd_items_min_rating(int gid) {
    return cmd_group_show_ratings(gid) ? min_half_stars(gid) / 2.0 - 0.01 : -1;
}

// ---- The list

int article_page_size() {
    return std::clamp(ini_get_int(setting::group_page_size), 1, max_page_size);
}

void article_scan_make(chan& c, article_query query, const std::function<void(article_scan&)>& show) {
    const auto scan = std::make_shared<article_scan>(std::move(query));
    cmd_search_in_turns(
        c, [scan](const turn& time) { return article_scan_turn(*scan, time); },
        [scan, show] {
            if (disc_check(scan->query.gid)) show(*scan);
        });
}

void article_list_make(chan& c, int gid, paging move, const std::function<void(article_list&)>& show) {
    article_scan_make(c, query_from_form(gid, move, form_def("isfiles") || form_def("ischat")),
                      [show](article_scan& scan) {
                          article_list list = list_of(std::move(scan));
                          show(list);
                      });
}

void article_list_make_beside(chan& c, int gid, const std::function<void(article_list*)>& show) {
    if (cur.is_zelvik_client || cmd_user_item_self()) return show(nullptr);
    article_list_make(c, gid, paging::stay, [show, gid](article_list& list) {
        // With the newest articles before his eyes, the menu need not count them any more.
        if (!list.scan.isless && cmd_cur_local_uid() > 0 && sub_find(cmd_cur_uid(), host_id(), gid))
            cmd_subscribeg(gid);
        show(&list);
    });
}

void article_mark_read(int gid, int n, article_list* list) {
    if (cur.is_zelvik_client || cmd_cur_uid() < 1 || !member_set_read(gid, cmd_cur_hid(), cmd_cur_uid(), n, true) ||
        !list)
        return;
    for (thread_node& row : list->scan.rows) row.read |= row.item.number == n;
}

void article_list_set_page(const article_view& view, const article_list* list, article_choice open) {
    cmd_tpl_set_group_page(view.gid);
    if (const gdat* group = group_local(view.gid)) set_group_vars(*group, list && list->scan.query.files);
    cmd_tpl_set_item_target();
    set_option_vars(view.gid);
    set_view_vars(view);
    tpl_set_on("has_list", list != nullptr);
    if (!list) return;
    set_paging_vars(*list, open);
    tpl_set_callback_msg([list, open] { article_rows_show(*list, open); });
}
