#include "user_groups/ugroup_search.h"

#include <algorithm>
#include <set>

#include "base/lib_text.h"
#include "core/ini.h"
#include "user_groups/ugroup_rights.h"

namespace {

constexpr size_t max_words = 50, max_words_bytes = 4995;

bool ugroup_match(const std::vector<std::string>& words, bool all, std::string_view name, int ugid) {
    const auto hits = [&](const std::string& word) { return lib_is_num(word) == ugid || strstri(name, word); };
    return all || words.empty() ? std::ranges::all_of(words, hits) : std::ranges::any_of(words, hits);
}

bool is_within(ugroup_scope scope, const ugroup& group) {
    switch (scope) {
    case ugroup_scope::findable: return group.flags & ugroup_flag::non_members_can_find;
    case ugroup_scope::official: return ugroup_is_official(group);
    case ugroup_scope::console: return (group.flags & ugroup_flag::is_public) || ugroup_is_official(group);
    case ugroup_scope::all: break;
    }
    return true;
}

}  // namespace

ugroup_hits ugroup_do_search(const ugroup_query& query) {
    const std::vector<std::string> words =
        token_split(utf8_cut(query.words, max_words_bytes), white_space, max_words + 1);
    ugroup_hits hits;
    auto offer = [&, skip = query.skip](int hid, int ugid, uint32_t flags, std::string_view name) mutable {
        if (!ugroup_match(words, query.match_all, name, ugid) || skip-- > 0) return;
        hits.more = std::ssize(hits.groups) >= query.max;
        if (!hits.more) hits.groups.push_back(user_list2_create_entry(hid, ugid, flags, name));
    };

    std::set<std::pair<int, int>> listed;
    const bool with_own = query.uid > 0 && (query.scope == ugroup_scope::findable || query.scope == ugroup_scope::all);
    for (const friend_entry& own : with_own ? user_ugroups_read(query.uid) : friend_list()) {
        listed.emplace(own.hid, own.uid);
        const bool is_offered = !(own.flags & umember_flag::can_see) || ini_true(setting::user_group_search_show_all);
        if ((own.flags & umember_flag::can_find) && is_offered) offer(own.hid, own.uid, own.flags, own.display);
    }
    for (auto each = ugroup_all().rbegin(); each != ugroup_all().rend() && !query.members_only && !hits.more; ++each) {
        const ugroup& group = each->second;
        if (is_within(query.scope, group) && !listed.contains({group.hid, group.ugid}))
            offer(group.hid, group.ugid, 0, group.name);
    }
    return hits;
}
