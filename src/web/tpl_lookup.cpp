// What a name stands for: the order in which the lists are asked, and the names whose value is computed.
#include <algorithm>
#include <optional>

#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "web/decode.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl_engine.h"
#include "web/upcalls.h"

struct tpl_computed_name {
    enum { prefix, whole } match;
    std::string_view name;
    // Gets what follows the prefix. Without a result the name is looked up in the lists like any other.
    std::optional<std::string> (*compute)(std::string_view rest);
    bool in_help = false;  // help pages know the name too
};

namespace {

using answer = std::optional<std::string>;

// ---- Settings

// Anybody can have any template rendered, and help pages are stored for everybody.
bool setting_hidden(std::string_view name) {
    return tpl_setting_is_secret(name) && (!cur.user.isroot || file_is_help());
}

answer setting_value(std::string_view name) {
    return setting_hidden(name) ? "" : ini_get_by_name(name);
}

answer setting_default(std::string_view name) {
    return setting_hidden(name) ? "" : ini_get_default_by_name(name);
}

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

// No variable switches on what the user may not use.
answer feature_forbidden(std::string_view name) {
    return tpl_use_lookup(local_user(), name) == false ? answer("") : std::nullopt;
}

std::string feature_switched_on(std::string_view variable) {
    const feature_set* set = feature_set_named(variable.substr(std::string_view("use_").size()));
    if (!set || set->is_preference) return user_get_pref_value(variable);

    const Uinf* user = local_user();
    const int uid = user ? cmd_cur_uid() : site_defaults_uid;
    const bool on = enough_members(*set, [&](const feature& member) {
        return member.allowed(user) && (member.preference.empty() || user_value_true(uid, member.preference));
    });
    return on ? "true" : "";
}

// ---- Modifiers: another variable's value in another form

template <std::string (*convert)(std::string_view)>
answer converted(std::string_view variable) {
    return convert(tpl_get(variable));
}

template <std::string (*shorten)(std::string_view, size_t)>
answer shortened(std::string_view length_and_variable) {
    const text_halves parts = str_cut(length_and_variable, '_');
    return parts.found ? shorten(tpl_get(parts.after), std::max(0, str_to_int(parts.before))) : "";
}

std::string with_commas(std::string_view number) {
    return lib_comma(str_to_int64(number));
}

// However many bytes it has.
std::string first_letter(std::string_view text) {
    size_t length = std::min<size_t>(1, text.size());
    while (length < text.size() && (text[length] & 0xc0) == 0x80) length++;
    return std::string(text.substr(0, length));
}

std::string table_cell(std::string_view text) {
    return std::string(text.empty() ? "&nbsp;" : text);
}

// ---- Counts

template <int (*count)()>
answer counted(std::string_view) {
    return std::to_string(count());
}

template <bool with_chat_rooms, bool with_discussions>
int local_groups() {
    return group_num_local_groups(with_chat_rooms, with_discussions);
}

int users_online_or_idle() {
    return user_state_num_online() + user_state_num_idle();
}

int next_unique_count() {
    static unsigned counter = 0;
    return static_cast<int>(++counter);
}

answer uptime(std::string_view) {
    const time_t start = kalto_startup_time();
    return lang_stringf("Server up for %s since %s", lib_time_approx3(time_now() - start).c_str(),
                        lib_datetime_string(start).c_str());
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

// Looking the name up throws a switch.
template <void (*set)(bool), bool on>
answer switching(std::string_view) {
    set(on);
    return {};
}

constexpr auto prefix = tpl_computed_name::prefix;
constexpr auto whole = tpl_computed_name::whole;
constexpr bool in_help = true;

// In the order of their first letters. Within a letter the first row that matches counts.
constexpr tpl_computed_name computed_names[] = {
    {prefix, "comma_", converted<with_commas>},
    {prefix, "default_pref_", [](std::string_view name) -> answer { return user_get_default_pref_value(name); }},
    {prefix, "document_writeln_begin", switching<tpl_set_script_mode, true>},
    {prefix, "document_writeln_end", switching<tpl_set_script_mode, false>},
    {prefix, "first_letter_", converted<first_letter>},
    {prefix, "html_encode_", converted<lib_html_encode>, in_help},
    {prefix, "html_encode2_", converted<lib_html_encode2>},
    {prefix, "html_ref_encode_", converted<lib_html_replace>},
    {prefix, "html_ref_encode2_", converted<lib_html_replace2>},
    {prefix, "ini_int_", [](std::string_view name) -> answer { return std::to_string(ini_get_int_by_name(name)); },
     in_help},
    {prefix, "ini_help_", [](std::string_view name) -> answer { return ini_get_help_by_name(name); }, in_help},
    {prefix, "ini_default_", setting_default, in_help},
    {prefix, "ini_", setting_value, in_help},
    {prefix, "length_", shortened<lib_to_len>},
    {whole, "num_users_logged_in", counted<users_num_online>},
    {whole, "num_users_online", counted<user_state_num_online>},
    {whole, "num_users_idle", counted<user_state_num_idle>},
    {whole, "num_users_online_or_idle", counted<users_online_or_idle>},
    {whole, "num_users_total", counted<users_num_total>},
    {whole, "num_users_total_local", counted<users_num_total_local>},
    {whole, "num_discussions", counted<local_groups<false, true>>},
    {whole, "num_chatrooms", counted<local_groups<true, false>>},
    {whole, "num_groups", counted<local_groups<true, true>>},
    {whole, "num_discussion_items", counted<group_num_local_items>},
    {prefix, "pref_value_", [](std::string_view name) -> answer { return user_get_pref_value(name); }},
    {prefix, "quote_encode_", converted<lib_quote_replace>},
    {prefix, "smiley_replace_", converted<lib_smiley_replace>},
    {whole, "show_group_search_options",
     [](std::string_view) -> answer { return kalto_show_group_search_options() ? "true" : ""; }},
    {prefix, "td_", converted<table_cell>},
    {prefix, "textarea_encode_", converted<lib_textarea_encode>},
    {prefix, "tourl_", converted<towww>},
    {prefix, "tpl_name", [](std::string_view) { return answer(tpl_current_file()); }, in_help},
    {prefix, "truncate_", shortened<lib_truncate>},
    {prefix, "u_dot_top", dot_top},
    {prefix, "u_window_top", window_top},
    {prefix, "u_main_window_name", main_window_name},
    {prefix, "u_top", quoted_main_window_name},
    {prefix, "u_is_main_window", main_window_test},
    {whole, "u_head_tags_allow_cache", switching<h_set_cache, true>},
    {whole, "u_head_tags_no_cache", switching<h_set_cache, false>},
    {whole, "unique_count", counted<next_unique_count>},
    {whole, "uptime", uptime},
    {prefix, "url_encode_", converted<ref_encode>},
    {prefix, "use_ini_", feature_available},
    {prefix, "use_", feature_forbidden},
};

constexpr bool by_first_letter(const tpl_computed_name& a, const tpl_computed_name& b) {
    return a.name[0] < b.name[0];
}
static_assert(std::is_sorted(std::begin(computed_names), std::end(computed_names), by_first_letter));

const tpl_computed_name* computed_name_for(std::string_view name) {
    if (name.empty()) return nullptr;
    const auto* end = std::end(computed_names);
    const auto* row =
        std::lower_bound(std::begin(computed_names), end, tpl_computed_name{whole, name}, by_first_letter);
    for (; row != end && row->name[0] == name[0]; row++)
        if (row->match == whole ? name == row->name : name.starts_with(row->name)) return row;
    return nullptr;
}

// ---- The lists

const std::string* find_in(const tpl_list& list, const tpl_name& name) {
    return tpl_list_get_hnum(list, name.text, name.hash);
}

tpl_value help_page_value(const tpl_name& name) {
    for (const tpl_list* list : {&tpl_vars.request, &tpl_vars.help, &tpl_vars.standard})
        if (const std::string* value = find_in(*list, name)) return {*value};
    if (const std::string* value = find_in(lang_tpl_std_vars(), name)) return {*value, true};

    constexpr std::string_view available = "use_ini_";
    if (!name.text.starts_with(available)) return {};
    return {tpl_use_lookup(nullptr, name.text.substr(available.size())) == true ? "true" : ""};
}

// Any link can claim to come from the desktop client, but what stands under pages/ is HTML all the same.
bool writes_records() {
    return cur.is_zelvik_client && !file_is_pages();
}

// The request's own "tpl_set_" fields come after the site's variables: otherwise a link could send the login form,
// or the scripts of any page, to another server.
tpl_value page_value(const tpl_name& name, std::string& computed) {
    for (const tpl_list* list : {&tpl_vars.request, &tpl_vars.standard})
        if (const std::string* value = find_in(*list, name)) return {*value};
    if (const std::string* value = find_in(lang_tpl_std_vars(), name)) return {*value, true};

    constexpr std::string_view user_field = "user_";
    if (const std::string* value = find_in(tpl_vars.input, name))
        computed = writes_records() ? *value : lib_html_encode(*value);
    else if (name.text.starts_with(user_field))
        computed = user_get_user_value(name.text.substr(user_field.size())).value_or("");
    else if (name.text.starts_with("use_"))
        computed = feature_switched_on(name.text);
    else
        return {};
    return {computed};
}

tpl_name head_tags_for_request() {
    const bool is_post = cur.chan && cur.chan->head && cur.chan->head->post;
    return tpl_name_of(is_post ? "u_head_tags_post" : "u_head_tags_get");
}

}  // namespace

tpl_name tpl_name_of(std::string_view text) {
    return {text, tpl_list_hash(text), computed_name_for(text)};
}

tpl_value tpl_get2(const tpl_name& name, std::string& computed) {
    if (const std::string* value = tpl_defined_in_page(name)) return {*value};

    const bool is_help = file_is_help();
    if (const tpl_computed_name* rule = name.computed; rule && (rule->in_help || !is_help)) {
        if (answer value = rule->compute(name.text.substr(rule->name.size()))) {
            computed = std::move(*value);
            return {computed};
        }
    }
    if (is_help) return help_page_value(name);
    return page_value(name.text == "u_head_tags" ? head_tags_for_request() : name, computed);
}

std::string tpl_get(std::string_view name) {
    std::string computed;
    return std::string(tpl_get2(tpl_name_of(name), computed).text);
}

bool tpl_name_is_fixed(const tpl_name& name) {
    if (!name.computed)
        return name.text.starts_with("u_") && !name.text.starts_with("u_head_") && find_in(lang_tpl_std_vars(), name);
    return name.text.starts_with("ini_") && !tpl_setting_is_secret(name.text.substr(name.computed->name.size()));
}

bool tpl_setting_is_secret(std::string_view name) {
    const ini_row* row = ini_find(name);
    return row && row->type == ini_type::password;
}
