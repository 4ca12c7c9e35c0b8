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
    if (std::optional<gdat> group = group_find_just_title(name, false)) return group;
    if (std::optional<gdat> group = group_find_nntp_title(name, false)) return group;
    if (std::optional<gdat> group = group_find_full_title(name, false)) return group;
    std::string_view title = str_until(name, "(");
    if (title.ends_with(' ')) title.remove_suffix(1);
    return group_find_just_title(title, false);
}

// The index does not know where in an article a word stood.
bool field_holds_terms(const idx_item& item, const item_query& query, const std::vector<std::string>& terms) {
    if (query.field == search_field::anywhere) return true;
    const std::string text = fts_fold(query.field == search_field::subject ? item.subject : item.from);
    const auto is_there = [&](const std::string& term) { return str_contains(text, fts_fold(term)); };
    return query.match_all ? std::ranges::all_of(terms, is_there) : std::ranges::any_of(terms, is_there);
}

fts_order order_of(search_order order) {
    return order == search_order::date    ? fts_order::date
           : order == search_order::group ? fts_order::group
                                          : fts_order::score;
}

}  // namespace

found_items item_search(const item_query& query) {
    int only_gid = 0;
    if (query.exact_group && !query.groups.empty()) {
        const std::optional<gdat> group = find_exact_group(query.groups);
        if (!group) return {};
        only_gid = group->gid;
    }
    fts_query search{split_terms(query.words), query.match_all, query.partial_words,     query.since, query.before,
                     order_of(query.order),    query.from,      query.from + query.count};
    if (const int age_s = item_hide_age(query.hid, query.uid);
        age_s > 0 && !(only_gid > 0 && member_can_mod(only_gid, query.hid, query.uid)))
        search.since = std::max(search.since, time_now() - age_s);

    const std::vector<std::string> patterns = fts_split_terms(query.groups);
    std::unordered_map<int, item_viewer> viewers;
    search.may_search = [&](int gid) {
        const gdat* group = group_local(gid);
        if (!group || group_ischat(*group)) return false;
        if (only_gid > 0 ? gid != only_gid : !fts_title_matches(patterns, group->title)) return false;
        return (viewers[gid] = item_viewer_of(gid, query.hid, query.uid)).reads;
    };
    search.is_valid = [&](int gid, int n) {
        const std::optional<idx_item> item = idx_read_item_no_cache(gid, n);
        return item && item_is_accepted(*item) && !item_has_recipient(*item) && item_can_see(viewers[gid], *item) &&
               field_holds_terms(*item, query, search.terms);
    };

    const fts_result result = fts_search(item_fts_options(), search);
    found_items found{.is_more = std::ssize(result.hits) > query.count, .num_matches = result.num_matches};
    for (const fts_hit& hit : result.hits)
        if (std::optional<idx_item> item = idx_read_item_no_cache(hit.gid, hit.number);
            item && std::ssize(found.items) < query.count)
            found.items.push_back({hit.gid, std::move(*item), hit.score});
    return found;
}
