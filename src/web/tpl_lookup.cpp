// What a name stands for: the rules of the tables, the order in which the lists are asked, and the names that the
// engine computes itself.
#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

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
#include "web/lang_date.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl_engine.h"
#include "web/tpl_path.h"
#include "web/tpl_tables.h"

namespace {

using answer = tpl_answer;

// ---- The rows of all tables

struct name_rules {
    std::vector<tpl_computed_name> rows;
    bool sorted = false;  // at the first lookup: by then all tables are in
};

// Tables are handed over while the program starts, in any order; hence these are made on first use.
name_rules& rules_before_lists() {
    static name_rules rules;
    return rules;
}
name_rules& rules_after_lists() {
    static name_rules rules;
    return rules;
}

void add_rows(name_rules& rules, std::initializer_list<tpl_computed_name> rows) {
    rules.rows.insert(rules.rows.end(), rows);
}

const tpl_computed_name* rule_for(std::string_view name, name_rules& rules) {
    if (name.empty()) return nullptr;
    const auto first_letter = [](const tpl_computed_name& row) { return row.name[0]; };
    if (!std::exchange(rules.sorted, true))
        std::ranges::sort(rules.rows, {}, [](const tpl_computed_name& row) {
            return std::pair(row.name[0], -std::ssize(row.name));  // the longest of a letter first
        });
    for (const tpl_computed_name& row : std::ranges::equal_range(rules.rows, name[0], {}, first_letter))
        if (row.match == tpl_computed_name::whole ? name == row.name : name.starts_with(row.name)) return &row;
    return nullptr;
}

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
    return lib_number(str_to_int64(number));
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

// ---- The rest

int next_unique_count() {
    static unsigned counter = 0;
    return static_cast<int>(++counter);
}

answer uptime(std::string_view) {
    const time_t start = kalto_startup_time();
    return lang_stringf("Server up for %s since %s", lib_time_approx3(time_now() - start).c_str(),
                        lib_datetime_string(start).c_str());
}

answer settings_file(std::string_view) {
    return cur.user.isroot ? ini_file() : "";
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

const tpl_name_table names{
    {prefix, "comma_", converted<with_commas>},
    {prefix, "document_writeln_begin", switching<tpl_set_script_mode, true>},
    {prefix, "document_writeln_end", switching<tpl_set_script_mode, false>},
    {prefix, "first_letter_", converted<first_letter>},
    {prefix, "html_encode_", converted<lib_html_encode>, in_help},
    {prefix, "html_encode2_", converted<lib_html_encode2>},
    {prefix, "html_ref_encode_", converted<lib_html_replace>},
    {prefix, "html_ref_encode2_", converted<lib_html_replace2>},
    {prefix, "ini_", setting_value, in_help},
    {prefix, "ini_default_", setting_default, in_help},
    {prefix, "ini_help_", [](std::string_view name) -> answer { return ini_get_help_by_name(name); }, in_help},
    {prefix, "ini_int_", [](std::string_view name) -> answer { return std::to_string(ini_get_int_by_name(name)); },
     in_help},
    {prefix, "length_", shortened<lib_to_len>},
    {prefix, "quote_encode_", converted<lib_quote_replace>},
    {prefix, "smiley_replace_", converted<lib_smiley_replace>},
    {prefix, "td_", converted<table_cell>},
    {prefix, "textarea_encode_", converted<lib_textarea_encode>},
    {prefix, "tourl_", converted<towww>},
    {prefix, "tpl_name", [](std::string_view) { return answer(tpl_current_file()); }, in_help},
    {prefix, "truncate_", shortened<lib_truncate>},
    {whole, "u_head_tags_allow_cache", switching<h_set_cache, true>},
    {whole, "u_head_tags_no_cache", switching<h_set_cache, false>},
    {whole, "unique_count", tpl_counted<next_unique_count>},
    {whole, "uptime", uptime},
    {prefix, "url_encode_", converted<ref_encode>},
    {whole, "xini_file_name", settings_file},
};

// ---- The lists

const std::string* find_in(const tpl_list& list, const tpl_name& name) {
    return tpl_list_get_hnum(list, name.text, name.hash);
}

// Any link can claim to come from the desktop client, but what stands under pages/ is HTML all the same.
bool writes_records() {
    return cur.is_zelvik_client && !file_is_pages();
}

std::optional<tpl_value> listed_value(const tpl_name& name, bool is_help) {
    if (const std::string* value = find_in(tpl_vars.request, name)) return tpl_value{*value};
    if (const std::string* value = is_help ? find_in(tpl_vars.help, name) : nullptr) return tpl_value{*value};
    if (const std::string* value = find_in(tpl_vars.standard, name)) return tpl_value{*value};
    if (const std::string* value = find_in(lang_tpl_std_vars(), name)) return tpl_value{*value, true};
    // The request's own "tpl_set_" fields come after the site's variables: otherwise a link could send the login form,
    // or the scripts of any page, to another server.
    if (is_help) return {};
    const std::string* value = find_in(writes_records() ? tpl_vars.input : tpl_vars.input_html, name);
    return value ? std::optional(tpl_value{*value}) : std::nullopt;
}

// False when there is no rule for such a page, or it has no result.
bool apply_rule(const tpl_computed_name* rule, std::string_view name, bool is_help, std::string& computed) {
    if (!rule || (is_help && !rule->in_help)) return false;
    answer value = rule->compute(name.substr(rule->name.size()));
    if (value) computed = std::move(*value);
    return value.has_value();
}

tpl_name head_tags_for_request() {
    const bool is_post = cur.chan && cur.chan->head && cur.chan->head->post;
    return tpl_name_of(is_post ? "u_head_tags_post" : "u_head_tags_get");
}

}  // namespace

tpl_name_table::tpl_name_table(std::initializer_list<tpl_computed_name> rows) {
    add_rows(rules_before_lists(), rows);
}

tpl_last_name_table::tpl_last_name_table(std::initializer_list<tpl_computed_name> rows) {
    add_rows(rules_after_lists(), rows);
}

tpl_name tpl_name_of(std::string_view text) {
    return {text, tpl_list_hash(text), rule_for(text, rules_before_lists())};
}

tpl_value tpl_get2(const tpl_name& name, std::string& computed) {
    if (const std::string* value = tpl_defined_in_page(name)) return {*value};
    const bool is_help = file_is_help();
    if (apply_rule(name.computed, name.text, is_help, computed)) return {computed};
    const bool is_head_tags = !is_help && name.text == "u_head_tags";
    if (const auto value = listed_value(is_head_tags ? head_tags_for_request() : name, is_help)) return *value;
    if (apply_rule(rule_for(name.text, rules_after_lists()), name.text, is_help, computed)) return {computed};
    return {};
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
