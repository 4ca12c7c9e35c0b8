/*
 * Searches the articles of local groups for one user, a turn at a time. item_search settles the
 * group, puts query and working state into one running_search, and starts the index search, which
 * calls back to ask whether a group may be searched and whether an item counts. The answer for a
 * group leaves its viewer behind for the items of that group. When the steps are done, the hits
 * are read from the item index into the caller's found_items, which stays untouched until then.
 */
#include "discussions/item_search.h"

#include <algorithm>
#include <unordered_map>

#include "base/lib_text.h"
#include "base/lib_time.h"
#include "discussions/group_index.h"
#include "discussions/item_access.h"
#include "discussions/item_fts.h"
#include "discussions/item_index.h"
#include "discussions/member_rights.h"
#include "fts/fts_search.h"
#include "fts/fts_words.h"

namespace {

// Also as lists write it: "Title (news.name)".
std::optional<gdat> find_exact_group(std::string_view name) {
    // The name is tried whole before it is cut at the bracket, so a group whose own title contains
    // "(" is still found.
    if (std::optional<gdat> group = group_find_just_title(name, false)) return group;
    if (std::optional<gdat> group = group_find_nntp_title(name, false)) return group;
    if (std::optional<gdat> group = group_find_full_title(name, false)) return group;
    std::string_view title = str_until(name, "(");
    if (title.ends_with(' ')) title.remove_suffix(1);
    return group_find_just_title(title, false);
}

// The index does not know where in an article a word stood.
bool field_holds_terms(const idx_item& item, const item_query& query, const std::vector<std::string>& terms) {
    // For anywhere the index's own match is enough; subject and author are checked against the
    // item record.
    if (query.field == search_field::anywhere) return true;
    const std::string text = fts_fold(query.field == search_field::subject ? item.subject : item.from);
    // Both sides are folded alike, and a term may stand inside a longer word: "art" is found in
    // "party".
    const auto is_there = [&](const std::string& term) { return str_contains(text, fts_fold(term)); };
    return query.match_all ? std::ranges::all_of(terms, is_there) : std::ranges::any_of(terms, is_there);
}

fts_order order_of(search_order order) {
    return order == search_order::date    ? fts_order::date
           : order == search_order::group ? fts_order::group
                                          : fts_order::score;
}

// Stays where it is, for the index search refers to it.
struct running_search {
    item_query query;
    std::shared_ptr<found_items> found;
    int only_gid = 0;
    std::vector<std::string> terms, patterns;
    std::unordered_map<int, item_viewer> viewers = {};
    fts_result result = {};
    fts_steps steps = {};
};

// An exact group is compared by number and the title patterns are then not asked. Chat groups and
// groups that are not local are left out.
bool may_search(running_search& search, int gid) {
    const item_query& query = search.query;
    const gdat* group = group_local(gid);
    if (!group || group_ischat(*group)) return false;
    if (search.only_gid > 0 ? gid != search.only_gid : !fts_title_matches(search.patterns, group->title)) return false;
    // Stored even when the answer is no. is_valid relies on this entry, so a group has to be asked
    // about before its items.
    return (search.viewers[gid] = item_viewer_of(gid, query.hid, query.uid)).reads;
}

// Items waiting for a moderator and items addressed to one user are left out, even if the searcher
// is that user.
bool is_valid(running_search& search, int gid, int n) {
    const std::optional<idx_item> item = idx_read_item_no_cache(gid, n);
    return item && item_is_accepted(*item) && !item_has_recipient(*item) && item_can_see(search.viewers[gid], *item) &&
           field_holds_terms(*item, search.query, search.terms);
}

fts_query index_query(running_search& search) {
    const item_query& query = search.query;
    fts_query asked{search.terms, query.match_all,       query.partial_words, query.since,
                    query.before, order_of(query.order), query.from,          query.from + query.count};
    // Where an age limit applies to the user, older items are cut off by moving since forward; a
    // later since of his own stands. The limit is lifted only when the search is confined to one
    // group that he can moderate.
    if (const int age_s = item_hide_age(query.hid, query.uid);
        age_s > 0 && !(search.only_gid > 0 && member_can_mod(search.only_gid, query.hid, query.uid)))
        asked.since = std::max(asked.since, time_for_expiry() - age_s);
    asked.may_search = [&search](int gid) { return may_search(search, gid); };
    asked.is_valid = [&search](int gid, int n) { return is_valid(search, gid, n); };
    return asked;
}

void take_result(const running_search& search) {
    const fts_result& result = search.result;
    found_items& found = *search.found;
    // Judged by the hits and not by the items loaded: with a count of 20, 21 hits give at most 20
    // items and is_more.
    found.is_more = std::ssize(result.hits) > search.query.count;
    found.num_matches = result.num_matches;
    // An item that can no longer be read is passed over, so there may be fewer items than hits.
    for (const fts_hit& hit : result.hits)
        if (std::optional<idx_item> item = idx_read_item_no_cache(hit.gid, hit.number);
            item && std::ssize(found.items) < search.query.count)
            found.items.push_back({hit.gid, std::move(*item), hit.score});
}

}  // namespace

turn_work item_search(item_query query, const std::shared_ptr<found_items>& found) {
    int only_gid = 0;
    if (query.exact_group && !query.groups.empty()) {
        const std::optional<gdat> group = find_exact_group(query.groups);
        // An unknown exact group gives work that ends in its first turn and leaves found as it
        // was.
        if (!group) return [](const turn&) { return false; };
        only_gid = group->gid;
    }
    // The returned work shares ownership, which keeps the search at one address for as long as the
    // steps refer to it.
    const auto search = std::make_shared<running_search>(
        running_search{query, found, only_gid, split_terms(query.words), fts_split_terms(query.groups)});
    // The callbacks hold plain references to the search. A shared_ptr in them would be stored in
    // its own steps and keep it alive for good.
    search->steps = fts_search(item_fts_options(), index_query(*search), search->result);
    return [search](const turn& time) {
        // True asks for another turn. The result is taken once, in the turn in which the steps
        // report that nothing is left.
        if (search->steps([&] { return time.is_over(); })) return true;
        take_result(*search);
        return false;
    };
}
