#include "discussions/group_find.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tollmere.h"
#include "discussions/group_index.h"
#include "discussions/member_rights.h"
#include "users/user_rights.h"
#include "web/reply.h"
#include "web/tpl_tables.h"

namespace {

constexpr size_t query_max_bytes = 200, query_max_words = 10;
constexpr size_t report_title_bytes = 20;

bool has_flags(const gdat& group, const group_flags& wanted) {
    return std::ranges::equal(group.flags.bytes, wanted.bytes,
                              [](uint8_t has, uint8_t wants) { return (has & wants) == wants; });
}

bool is_kind_wanted(const gdat& group, const group_query& query) {
    return (query.include_remote || group.hid == host_id()) && (query.include_private || !group_isprivate(group)) &&
           !(group_ischat(group) ? query.no_chats : query.no_discussions) && has_flags(group, query.flags);
}

bool title_matches(const gdat& group, const std::vector<std::string>& words, bool match_all) {
    if (words.empty()) return true;
    const std::string title = group_trim(group.title);
    const auto occurs = [&](const std::string& word) { return str_contains(title, word); };
    return match_all ? std::ranges::all_of(words, occurs) : std::ranges::any_of(words, occurs);
}

int for_each_readable(int hid, int uid, bool (*wanted)(const gdat&), const group_visitor& visit) {
    int count = 0;
    for (const gdat* group : gindex_get(true)) {
        if (!wanted(*group) || (group_isprivate(*group) && !member_can_read2(*group, hid, uid))) continue;
        visit(*group);
        count++;
    }
    return count;
}

void print_group_table(bool local) {
    hprint("HID   GID   ischat isglobal title                  min     max     tot     users\r\n");
    for (const gdat* group : gindex_get(local)) {
        if (group_isdeleted(*group)) continue;
        hprintf("%-5d %-5d %-6d %-8d %-22s %-7d %-7d %-7d %-7d\r\n", group->hid, group->gid, group_ischat(*group),
                group_isworldwide(*group), stringwidth(group->title, report_title_bytes).c_str(), group->min,
                group->max, group->tot, group->users);
    }
}

template <bool with_chat_rooms, bool with_discussions>
int local_groups() {
    return group_num_local_groups(with_chat_rooms, with_discussions);
}

constexpr auto whole = tpl_computed_name::whole;

const tpl_name_table names{
    {whole, "num_discussions", tpl_counted<local_groups<false, true>>},
    {whole, "num_chatrooms", tpl_counted<local_groups<true, false>>},
    {whole, "num_groups", tpl_counted<local_groups<true, true>>},
    {whole, "num_discussion_items", tpl_counted<group_num_local_items>},
    {whole, "show_group_search_options",
     [](std::string_view) -> tpl_answer { return kalto_show_group_search_options() ? "true" : ""; }},
};

}  // namespace

std::string group_title(int hid, int gid) {
    const gdat* group = group_getrec_fast(hid, gid);
    return group ? group->title : "";
}

std::string group_title_local(int gid) {
    return group_title(host_id(), gid);
}

std::string group_just_title(int hid, int gid) {
    const gdat* group = group_getrec_fast(hid, gid);
    return group ? gdat_just_title(*group) : "";
}

std::string group_nntp_name(int hid, int gid) {
    const gdat* group = group_getrec_fast(hid, gid);
    return group ? gdat_nntp_name(*group) : "";
}

std::string group_nicely_formatted_name_with_nttp_name(int hid, int gid) {
    const std::string name = group_nntp_name(hid, gid);
    return group_just_title(hid, gid) + (name.empty() ? "" : " (" + name + ")");
}

std::string group_nntp_name_or_num(int gid) {
    if (!group_local(gid)) return "";
    const std::string name = group_nntp_name(host_id(), gid);
    return name.empty() ? std::to_string(gid) : name;
}

std::string group_email_address(int gid) {
    const std::string name = group_nntp_name(host_id(), gid);
    const gdat* group = group_local(gid);
    const bool has_its_name = lib_is_local_part(name) &&
                              (!mail_name_is_official(name) || (group && group->flags.has(group_flag::named_by_admin)));
    return ini_smtp_user_base() + (has_its_name ? name : str_format("%d_%d", host_id(), gid)) + "@" + kalto_domain();
}

int group_get_local_gid(std::string_view full_title) {
    const std::optional<gdat> group = group_find_full_title(full_title, false);
    return group ? group->gid : -1;
}

bool group_nntp_title_exists(std::string_view name) {
    return group_nntp_name_is_taken(name);
}

std::function<bool(const gdat&)> group_matcher(const group_query& query) {
    const std::string text = str_lower(utf8_cut(query.words, query_max_bytes));
    dmsg("Group_search_start(%s) sflags=%s\n", text.c_str(), flags_show(query.flags).c_str());
    return [query, words = token_split(text, " .\t\r\n", query_max_words + 1)](const gdat& group) {
        return is_kind_wanted(group, query) && title_matches(group, words, query.match_all);
    };
}

std::vector<const gdat*> group_search(const group_query& query) {
    const auto matches = group_matcher(query);
    std::vector<const gdat*> found;
    for (int64_t at = group_scan_start; const gdat* group = group_scan_next(at);)
        if (matches(*group)) found.push_back(group);
    return found;
}

std::string group_trim(std::string_view text) {
    return str_lower(str_without(text, " \t."));
}

int group_for_each_local_accessable(int hid, int uid, bool just_discussions, const group_visitor& visit) {
    if (!just_discussions)
        return for_each_readable(
            hid, uid, [](const gdat&) { return true; }, visit);
    return for_each_readable(
        hid, uid, [](const gdat& group) { return !group_ischat(group); }, visit);
}

int gindex_for_each_local_nntp_accessable(int hid, int uid, const group_visitor& visit) {
    return for_each_readable(
        hid, uid, [](const gdat& group) { return !group_ischat(group) && group_isnntp(group); }, visit);
}

int group_num_local_groups(bool chat_rooms, bool discussions) {
    const group_counts& counts = group_local_counts();
    return (chat_rooms ? counts.chats : 0) + (discussions ? counts.discussions : 0);
}

int group_num_local_items() {
    return int(std::min<int64_t>(group_local_counts().items, INT32_MAX));
}

bool kalto_show_group_search_options() {
    return !kalto_is_stand_alone() ||
           group_num_local_groups(true, true) >= ini_get_int(setting::show_find_groups_options);
}

void cmd_print_group_tables() {
    hprint("Current Locally Hosted Group Status:\r\n");
    print_group_table(true);
    hprintf("Hosting %d global groups", group_local_counts().worldwide);
    if (const std::optional<int> allowed = group_allowance(host_id()); allowed && kalto_isslave())
        hprintf(" (maximum of %d allowed)", *allowed);
    hprint("\r\n\r\nCurrent Remote Global Group Status:\r\n");
    print_group_table(false);
    hprint("\r\n");
}
