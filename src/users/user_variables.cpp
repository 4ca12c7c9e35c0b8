// What templates can ask about users: who is here, the features and preferences of the reader, the fields of his
// record.
#include <algorithm>

#include "base/lib_misc.h"
#include "core/ini.h"
#include "core/vars.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/request.h"
#include "web/tpl_tables.h"

namespace {

using answer = tpl_answer;

// ---- Features

struct feature {
    bool (*allowed)(maybe_user user);
    std::string_view preference;  // with which a user switches it off; none: he cannot
};

constexpr feature discussions = {user_can_use_discussions, "use_discussions"};
constexpr feature chat_rooms = {user_can_use_chat_rooms, "use_chat_rooms"};
constexpr feature instant_messages = {user_can_use_instant_messages, "use_instant_messages"};
constexpr feature user_groups = {user_can_use_user_groups, "use_user_groups"};
constexpr feature todo = {user_can_use_todo_feature};

// What may follow "use_" and "use_ini_".
struct feature_set {
    std::string_view name;
    const feature* members[3];
    int needed;                  // so many of the members
    bool is_preference = false;  // "use_" + name is simply the user's preference of that name
};

constexpr feature_set feature_sets[] = {
    {"instant_messages", {&instant_messages}, 1, true},
    {"discussions", {&discussions}, 1, true},
    {"chat_rooms", {&chat_rooms}, 1, true},
    {"multi_features", {&instant_messages, &chat_rooms, &discussions}, 2, true},
    {"todo", {&todo}, 1},
    {"user_groups", {&instant_messages, &user_groups}, 2},
    {"chat_rooms_or_discussions", {&chat_rooms, &discussions}, 1},
    {"chat_rooms_and_discussions", {&chat_rooms, &discussions}, 2},
    {"chat_rooms_and_discussions_and_instant_messages", {&chat_rooms, &discussions, &instant_messages}, 3},
};

const feature_set* feature_set_named(std::string_view name) {
    for (const feature_set& set : feature_sets)
        if (set.name == name) return &set;
    return nullptr;
}

template <typename Test>
bool enough_members(const feature_set& set, Test test) {
    return std::count_if(std::begin(set.members), std::end(set.members),
                         [&](const feature* member) { return member && test(*member); }) >= set.needed;
}

const Uinf* local_user() {
    return cmd_cur_hid() == host_id() ? cmd_cur_inf() : nullptr;
}

// Whether the user, or without one the site, has the feature; nothing when that is not the name of one.
std::optional<bool> tpl_use_lookup(const Uinf* user, std::string_view name) {
    const feature_set* set = feature_set_named(name);
    if (!set) return {};
    if (name == "multi_features" && !ini_true(setting::users_can_choose_features)) return false;
    return enough_members(*set, [user](const feature& member) { return member.allowed(user); });
}

answer feature_available(std::string_view name) {
    const std::optional<bool> available = tpl_use_lookup(local_user(), name);
    return available ? answer(*available ? "true" : "") : std::nullopt;
}

// Help pages are the same for everybody.
answer feature_available_to_visitors(std::string_view name) {
    return tpl_use_lookup(nullptr, name) == true ? "true" : "";
}

// No variable switches on what the user may not use.
answer feature_forbidden(std::string_view name) {
    return tpl_use_lookup(local_user(), name) == false ? answer("") : std::nullopt;
}

answer feature_switched_on(std::string_view name) {
    const feature_set* set = feature_set_named(name);
    if (!set || set->is_preference) return user_get_pref_value("use_" + std::string(name));

    const Uinf* user = local_user();
    const int uid = user ? cmd_cur_uid() : site_defaults_uid;
    const bool on = enough_members(*set, [&](const feature& member) {
        return member.allowed(user) && (member.preference.empty() || user_value_true(uid, member.preference));
    });
    return on ? "true" : "";
}

// ---- A session that runs inside another site's frames has its own names for our windows

answer frame_override(std::string loggedin_entry::*field, std::string_view before = "", std::string_view after = "") {
    const loggedin_entry* session = loggedin_user_find(cmd_cur_hid(), cmd_cur_uid());
    if (!session || (session->*field).empty()) return {};
    return std::string(before).append(session->*field).append(after);
}

answer dot_top(std::string_view) {
    return frame_override(&loggedin_entry::override_dot_top);
}
answer window_top(std::string_view) {
    return frame_override(&loggedin_entry::override_dot_top, "window");
}
answer main_window_name(std::string_view) {
    return frame_override(&loggedin_entry::override_main_name);
}
answer quoted_main_window_name(std::string_view) {
    return frame_override(&loggedin_entry::override_main_name, "\"", "\"");
}
answer main_window_test(std::string_view) {
    return frame_override(&loggedin_entry::override_check_main_window);
}

// ---- Counts

int users_online_or_idle() {
    return user_state_num_online() + user_state_num_idle();
}

constexpr auto prefix = tpl_computed_name::prefix;
constexpr auto whole = tpl_computed_name::whole;
constexpr bool in_help = true;

const tpl_name_table names{
    {whole, "num_users_logged_in", tpl_counted<users_num_online>},
    {whole, "num_users_online", tpl_counted<user_state_num_online>},
    {whole, "num_users_idle", tpl_counted<user_state_num_idle>},
    {whole, "num_users_online_or_idle", tpl_counted<users_online_or_idle>},
    {whole, "num_users_total", tpl_counted<users_num_total>},
    {whole, "num_users_total_local", tpl_counted<users_num_total_local>},
    {prefix, "default_pref_", [](std::string_view name) -> answer { return user_get_default_pref_value(name); }},
    {prefix, "pref_value_", [](std::string_view name) -> answer { return user_get_pref_value(name); }},
    {prefix, "use_ini_", feature_available},
    {prefix, "use_", feature_forbidden},
    {prefix, "u_dot_top", dot_top},
    {prefix, "u_window_top", window_top},
    {prefix, "u_main_window_name", main_window_name},
    {prefix, "u_top", quoted_main_window_name},
    {prefix, "u_is_main_window", main_window_test},
};

const tpl_last_name_table last_names{
    {prefix, "use_ini_", feature_available_to_visitors, in_help},
    {prefix, "use_", feature_switched_on},
    {prefix, "user_", user_get_user_value},
};

}  // namespace
