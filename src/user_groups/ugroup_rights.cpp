#include "user_groups/ugroup_rights.h"

#include <algorithm>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/ini.h"
#include "users/online.h"
#include "users/user_rights.h"
#include "web/lang.h"

namespace {

struct recipient_filter {
    const char* name;
    bool online, idle, offline;
};

constexpr recipient_filter filters[ugroup_max_filter + 1] = {
    {lang_mark("All Recipients"), true, true, true},
    {lang_mark("Online Recipients"), true, false, false},
    {lang_mark("Online & Idle Recipients"), true, true, false},
    {lang_mark("Idle Recipients"), false, true, false},
    {lang_mark("Idle & Offline Recipients"), false, true, true},
    {lang_mark("Offline Recipients"), false, false, true},
};

// A stranger has the default member's rights in a group that he can find, and none in any other.
bool has_right(const ugroup& group, const umember* me, const umember_list& list, uint32_t right) {
    if (me) return me->flags & right;
    return (group.flags & ugroup_flag::non_members_can_find) && (umember_default_flags(list) & right);
}

}  // namespace

bool ugroup_is_official(const ugroup& group) {
    return group.creator <= 0 || user_isroot(group.hid, group.creator);
}

bool ugroup_is_member(int ugid, int hid, int uid, bool receivers_only) {
    const auto flags = uid > 0 && ugroup_get(ugid) ? ugroup_user_flags(ugid, hid, uid) : std::nullopt;
    return flags && (!receivers_only || (*flags & umember_flag::receive));
}

bool ugroup_can_send_to(int ugid, int hid, int uid) {
    if (ini_true(setting::user_group_all_can_send_to)) return true;
    const ugroup* group = ugroup_get(ugid);
    const umember_list* list = group ? ugroup_members_get(ugid) : nullptr;
    return list && has_right(*group, uid > 0 ? list->find(hid, uid) : nullptr, *list, umember_flag::can_send_to);
}

bool ugroup_can_view_members(int ugid, int hid, int uid) {
    const ugroup* group = ugroup_get(ugid);
    const umember_list* list = group ? ugroup_members_get(ugid) : nullptr;
    return list &&
           (user_isroot(hid, uid) || umember_can_view_members(*group, uid > 0 ? list->find(hid, uid) : nullptr, *list));
}

bool ugroup_is_known_to(int ugid, int hid, int uid) {
    using namespace umember_flag;
    const ugroup* group = ugroup_get(ugid);
    if (!group) return false;
    const umember_list* list = uid > 0 ? ugroup_members_get(ugid) : nullptr;
    const umember* me = list ? list->find(hid, uid) : nullptr;
    const bool answers_links = ugroup_is_official(*group) && (group->flags & ugroup_flag::is_public);
    if (answers_links || user_isroot(hid, uid) || umember_can_view(*group, me)) return true;
    if (me && (me->flags & (can_see | can_find | can_send_to | can_change_ugroup))) return true;
    const std::vector<std::string> answering = token_split(ini_get(setting::guest_login_private_talks), " ,");
    return std::ranges::count(answering, "g" + std::to_string(ugid)) > 0;
}

uint32_t umember_default_flags(const umember_list& list) {
    const umember* stored = list.find(host_id(), umember_default_uid);
    return (stored ? *stored : ugroup_create_default_member()).flags & ~(umember_flag::changed | umember_flag::deleted);
}

bool umember_can_change_ugroup(const umember* me) {
    return me && (me->flags & umember_flag::can_change_ugroup);
}

bool umember_can_remove_self(const umember* me) {
    return me && !umember_can_change_ugroup(me) && (me->flags & umember_flag::can_remove_self);
}

bool umember_can_view(const ugroup& group, const umember* me) {
    if (!(group.flags & ugroup_flag::is_public)) return umember_can_change_ugroup(me);
    return me || (group.flags & ugroup_flag::non_members_can_find);
}

bool umember_can_view_members(const ugroup& group, const umember* me, const umember_list& list) {
    return has_right(group, me, list, umember_flag::can_view_members);
}

std::string ugroup_filter(int filter) {
    return lang_get(filters[std::clamp(filter, 0, ugroup_max_filter)].name);
}

bool ugroup_state_filter_match(int state, int filter) {
    if (filter <= 0 || filter > ugroup_max_filter) return filter == 0;
    const recipient_filter& passes = filters[filter];
    return (state == presence_online && passes.online) || (state == presence_idle && passes.idle) ||
           (state == presence_offline && passes.offline);
}

std::string ugroup_filter_options(bool for_client, int selected) {
    std::vector<std::string> names;
    for (const recipient_filter& each : filters) names.emplace_back(lang_get(each.name));
    return lib_make_options_list(names, selected, for_client, true);
}

std::string ugroup_display3(std::string_view name, int filter) {
    return filter == 0 ? std::string(name) : std::string(name) + " (" + ugroup_filter(filter) + ")";
}
