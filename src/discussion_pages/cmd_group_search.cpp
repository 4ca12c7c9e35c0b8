/*
 * Finds groups and chat rooms by the fields of a form and shows them a page at a time, to users,
 * visitors and administrators. The form becomes a query and then a matcher, and the scan runs in
 * turns that collect only the hid and gid of each hit. After the last turn the records are looked
 * up again, sorted and cut to one page. The links to other pages repeat the form's fields, so each
 * page is a new search.
 */
#include "discussion_pages/cmd_group_search.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <span>
#include <utility>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/safe.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_sub.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/group_texts.h"
#include "discussions/member_rights.h"
#include "discussions/sub.h"
#include "hosts/hosts.h"
#include "users/current_user.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

// Ends the scan, and is also the highest "from" that a page can start at.
constexpr size_t max_found = 5000;
constexpr size_t max_words_bytes = 100;
constexpr size_t intro_preview_bytes = 200;

// Visitors get discussions only, and just users can reach other servers' groups. The right to see
// everything doesn't hang on this but on sees_all.
enum class audience { user, visitor, administrator };

// The field "sort_by" is twice one of these, and one more for the reverse.
enum class group_order { last_post = 0, title = 1, items = 2, users = 3 };
constexpr int last_sort_by = 7, sort_by_items = 4;

constexpr const char* search_fields[] = {"islocal", "words", "ismatchall", "chats_only", "discussions_only"};

// Shared by all turns of one search: position is where the next turn goes on, and reader is the
// uid whose rights count when sees_all is false.
struct group_scan {
    std::function<bool(const gdat&)> matches;
    bool sees_all;
    int reader;
    int64_t position = group_scan_start;
    std::vector<std::pair<int, int>> found = {};  // hid and gid: a record may go between two turns
};

// The pointer goes into the group index, so these are made and used within the last turn. The
// title is kept to spare working it out at each comparison.
struct found_group {
    const gdat* record;
    std::string title;
};

int form_get_sort_by() {
    return form_find_int(form_def("sort_by") ? "sort_by" : "default_sort_by");
}

bool comes_before(const found_group& a, const found_group& b, group_order order) {
    const gdat &x = *a.record, &y = *b.record;
    if (order == group_order::items) return x.tot > y.tot;
    if (order == group_order::users) return x.users > y.users;
    // Newest first. Read as unsigned, a time that is negative in 32 bits counts as later, not as
    // oldest. Equal times fall through to the title.
    if (order == group_order::last_post && x.last_post != y.last_post)
        return uint32_t(x.last_post) > uint32_t(y.last_post);
    return strcmpnc(a.title, b.title) < 0;
}

void sort_groups(std::vector<found_group>& groups, int sort_by) {
    // An unknown value such as 9 becomes 4, most items first; 5 is the same order reversed.
    if (sort_by < 0 || sort_by > last_sort_by) sort_by = sort_by_items;
    std::ranges::stable_sort(groups, [&](const found_group& a, const found_group& b) {
        // The reverse swaps the arguments instead of negating the result: a negated comparison
        // would put equal groups before each other, which a sort doesn't permit.
        return sort_by % 2 ? comes_before(b, a, group_order(sort_by / 2))
                           : comes_before(a, b, group_order(sort_by / 2));
    });
}

group_query query_from_form(audience who) {
    group_options options;
    for (const group_info_row& option : group_info()) options[option.name] = form_find(option.name);
    group_query query{.words = stringwidth(form_find("words"), max_words_bytes),
                      .match_all = form_def("ismatchall"),
                      .include_private = true,
                      .include_remote = who == audience::user && !form_def("islocal") && !kalto_is_stand_alone(),
                      .no_discussions = form_def("chats_only"),
                      .no_chats = form_def("discussions_only") || who == audience::visitor};
    // Administrators leave before the category flags and the switches for discussions and rooms
    // apply, so they also find groups of a kind that is switched off.
    if (who == audience::administrator) return query;
    query.flags = bmp_fromlist(options);
    query.no_discussions |= !cmd_use_discussions();
    query.no_chats |= !cmd_use_chat_rooms();
    return query;
}

bool may_find(const group_scan& scan, const gdat& group) {
    // Rights are checked for this server's groups only; for others it is enough that their host is
    // known.
    if (group.hid != host_id()) return hosts_exists(group.hid);
    return scan.sees_all || member_can_read2(group, host_id(), scan.reader);
}

// Returns true to ask for another turn and false when done, at the end of the groups or at
// max_found hits. The position has already moved on when time is checked, so each turn gets at
// least one group further and none is tested twice.
bool group_scan_turn(group_scan& scan, const turn& time) {
    while (const gdat* group = group_scan_next(scan.position)) {
        if (scan.matches(*group) && may_find(scan, *group)) scan.found.emplace_back(group->hid, group->gid);
        if (scan.found.size() == max_found) return false;
        if (time.is_over()) return true;
    }
    return false;
}

std::vector<found_group> groups_found(const group_scan& scan) {
    std::vector<found_group> groups;
    // A group may have been deleted since the turn that found it, so it is looked up afresh and
    // dropped if it is gone.
    for (const auto& [hid, gid] : scan.found)
        if (const gdat* group = group_getrec_fast(hid, gid); group && !group_isdeleted(*group))
            groups.push_back({group, gdat_just_title(*group)});
    sort_groups(groups, form_get_sort_by());
    return groups;
}

void show_row(const gdat& group, audience who) {
    const bool is_chat = group_ischat(group), is_ours = group.hid == host_id();
    const int uid = cmd_cur_local_uid();
    const std::optional<sub_rec> sub = uid > 0 ? sub_find(uid, group.hid, group.gid) : std::nullopt;
    cmd_tpl_set_group_row(group);
    // Must follow cmd_tpl_set_group_row, which sets group_ref2 to the ordinary group link.
    if (who != audience::user && !is_chat) tpl_set("group_ref2", cmd_forum_ref(group.gid));
    tpl_set_on("ischat", is_chat);
    tpl_set("group_type", is_chat ? "chat" : "discussion");
    tpl_set_on("isworldwide", group_isworldwide(group));
    tpl_set_on("is_private", group_isprivate(group));
    tpl_set_on("is_subscribed", sub.has_value());
    tpl_set("num_items", cmd_group_get_num_items(group));
    tpl_set("num_new", cmd_group_get_num_new(group, sub ? sub->last_item : 0));
    tpl_set("num_users", is_chat ? group_get_num_users(group) : "N/A");
    const std::string intro = is_ours ? group_get_intro(group.gid) : "";
    // Trimmed before it is cut at the first line end, or an intro that begins with a blank line
    // would show nothing.
    tpl_set("group_intro", lib_to_len(str_until(str_trim(intro), "\r\n"), intro_preview_bytes));
    tpl_show_cb();
}

// The form again, and the same as a query for the links to other pages.
std::string set_form_vars() {
    // Does two things at once: it fills the form's variables and returns the text for links. The
    // text begins with "&", so something must stand before it.
    std::string query = "&sort_by=" + std::to_string(form_get_sort_by());
    const auto carry = [&](const std::string& name) {
        // Cut before encoding, so that the limit can't split an encoded character.
        if (tpl_reset(name)) query += "&" + name + "=" + ref_encode(utf8_cut(form_find(name), max_words_bytes));
    };
    for (const group_info_row& option : group_info()) carry(option.name);
    for (const char* name : search_fields) carry(name);
    tpl_set("group_type_" + std::to_string(form_find_int("group_type")), "checked");
    tpl_set("sort_by_" + std::to_string(form_get_sort_by()), "selected");
    tpl_set_int("sort_by", form_get_sort_by());
    cmd_tpl_set_group_categories();
    tpl_set_on("is_group_search", true);
    tpl_set_on("has_other_servers", !kalto_is_stand_alone());
    tpl_set("help_location", "find_groups.htm");
    return query;
}

void show_found(const std::vector<found_group>& found, audience who, int pages_on, const std::string& page) {
    // At least 1, or the links to other pages would lead back to the same place.
    const int64_t size = std::max(ini_get_int(setting::search_page_size), 1);
    // With 20 to a page and "from" at 40, the next page starts at 60 and the previous one at 20.
    const int64_t from = std::clamp<int64_t>(form_find_int("from") + pages_on * size, 0, max_found);
    // A start beyond the end gives an empty page, not a bad span: of 45 found, from 40 shows 5,
    // and from 60 gives first 45 and count 0.
    const int64_t total = std::ssize(found), first = std::min(from, total), count = std::min(size, total - first);

    const std::string query = set_form_vars();
    const auto set_page_ref = [&](const char* name, int64_t other_from) {
        const std::string other = "from=" + std::to_string(std::max<int64_t>(other_from, 0)) + query;
        if (who == audience::visitor)
            tpl_set(name, "/forums?" + other);
        else
            tpl_set_cmd(name, who == audience::user ? "r_search_group" : "cmd_admin_groups", "&%s", other.c_str());
    };
    set_page_ref("page_up_ref", from - size);
    set_page_ref("page_down_ref", from + size);
    tpl_set_int("from", from);
    tpl_set_on("isless", from > 0);
    tpl_set_on("ismore", from + size < total);
    tpl_set_on("isresults", count > 0);
    // Refers to locals of this function, so the page has to be shown before it returns.
    tpl_set_callback([&] {
        for (const found_group& each : std::span(found).subspan(first, count)) show_row(*each.record, who);
    });
    tpl_show2(page);
}

void search_and_show(chan& c, audience who, int pages_on, const std::string& page) {
    const auto scan = std::make_shared<group_scan>(group_scan{group_matcher(query_from_form(who)),
                                                              cur.user.isroot || cur.is_admin_cmd,
                                                              who == audience::user ? cmd_cur_uid() : 0});
    std::vector<std::pair<const char*, std::string>> kept;  // variables that others have set for this page
    // Copied now and set again just before the page is shown, after the turns.
    for (const char* name : {"notice", "message", "is_groups_page", "js_ref"}) kept.emplace_back(name, tpl_get(name));
    cmd_search_in_turns(
        c, [scan](const turn& time) { return group_scan_turn(*scan, time); },
        [=] {
            for (const auto& [name, text] : kept) tpl_set(name, text);
            tpl_set_on("is_visitor", who == audience::visitor && cmd_is_visitor());
            show_found(groups_found(*scan), who, pages_on, page);
        });
}

template <int pages_on>
void r_search_group(chan& c) {
    search_and_show(c, audience::user, pages_on, "search_group.htm");
}

const command_table commands{
    {chain::local_user, 133, "r_search_up", match::either, r_search_group<-1>},
    {chain::local_user, 134, "r_search_down", match::either, r_search_group<1>},
    {chain::local_user, 139, "r_search_group", match::either, r_search_group<0>},
    {chain::local_user, 140, "r_search_group2", match::either, r_search_group<0>},
};

// Relies on the category flags being numbered in a row from issports: place 0 is issports itself,
// and place 2 is two values on.
int category_key(int place) {
    return int(group_flag::issports) + place;
}

}  // namespace

void cmd_web_forums_list(chan& c, bool as_admin) {
    const std::string& cmd = form_find("cmd");
    // Gives 1 for down, -1 for up and 0 for any other command.
    const int pages_on = (cmd == "r_search_down") - (cmd == "r_search_up");
    if (as_admin) return search_and_show(c, audience::administrator, pages_on, "config_groups.htm");
    search_and_show(c, audience::visitor, pages_on, "list_forums.htm");
}

std::string cmd_group_search_ref() {
    // Calling this also sets the search form's template variables, through set_form_vars.
    return cmd_ref("r_search_group", "&from=%d%s", form_find_int("from"), set_form_vars().c_str());
}

void cmd_tpl_set_group_categories() {
    for (int place = 0; place < group_category_count; place++)
        tpl_set("category" + std::to_string(place + 1), group_category_text(category_key(place)));
}

void cmd_hprintf_group_categories() {
    if (!ini_true(setting::show_group_categories)) return;
    std::string line = "categories ";
    for (int place = 0; place < group_category_count; place++)
        line += lib_string_encode(group_category_text(category_key(place))) + ":";
    hprint(line + "\r\n");
}
