#include "users/user_fields.h"

#include <algorithm>

#include "base/lib_encode.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "users/pgroups.h"
#include "web/lang.h"
#include "web/lang_tools.h"

namespace {

int index_in(std::span<const user_field_def> table, std::string_view name) {
    const auto found = std::ranges::find(table, name, &user_field_def::name);
    return found == table.end() ? -1 : int(found - table.begin());
}

std::vector<user_field> all_fields() {
    std::vector<user_field> fields;
    const auto add = [&fields](field_kind kind, std::span<user_field_def> table) {
        for (size_t n = 0; n < table.size(); n++) fields.push_back({kind, int(n), &table[n]});
    };
    add(field_kind::text, u_info_str);
    add(field_kind::integer, u_info_int);
    add(field_kind::flag, u_info_flags);
    add(field_kind::flag2, u_info_flags2);
    return fields;
}

bool switches_on(std::string_view text) {
    return str_to_int(text) != 0 || lib_stri_begins_with(text, "t");
}

std::vector<user_option> numbered(std::initializer_list<std::string> texts) {
    std::vector<user_option> options;
    for (const std::string& text : texts) options.push_back({std::to_string(options.size()), text});
    return options;
}

std::string option_lines(const std::vector<user_option>& options, std::string_view selected) {
    std::string lines;
    for (const auto& [value, text] : options)
        str_appendf(lines, "<option %s value=\"%s\">%s</option>\n", value == selected ? "selected" : "",
                    lib_textarea_encode(value).c_str(), lib_textarea_encode(text).c_str());
    return lines;
}

std::vector<std::string> split_options(std::string_view comma_list) {
    std::vector<std::string> options;
    while (const auto piece = token_next(comma_list, ","))
        if (const std::string_view option = str_trim(*piece); !option.empty()) options.emplace_back(option);
    return options;
}

// What a line of the definition files can say: "<field><suffix> <value>".
struct property {
    const char* suffix;
    std::string (*get)(const user_field_def& def);
    void (*set)(user_field_def& def, std::string_view value);
};

template <auto member>
constexpr property text_property(const char* suffix) {
    return {suffix, [](const user_field_def& def) { return def.*member; },
            [](user_field_def& def, std::string_view value) { def.*member = value; }};
}

template <auto member>
constexpr property number_property(const char* suffix) {
    return {suffix, [](const user_field_def& def) { return std::to_string(int(def.*member)); },
            [](user_field_def& def, std::string_view value) {
                def.*member = std::remove_reference_t<decltype(def.*member)>(str_to_int(value));
            }};
}

constexpr property properties[] = {
    text_property<&user_field_def::title>("_name"),
    text_property<&user_field_def::help>("_help"),
    number_property<&user_field_def::usage>("_usage"),
    number_property<&user_field_def::change>("_change"),
    number_property<&user_field_def::is_options>("_is_options"),
    number_property<&user_field_def::order>("_order"),
    text_property<&user_field_def::default_value>("_default"),
    {"_options", [](const user_field_def& def) { return str_join(def.options, ","); },
     [](user_field_def& def, std::string_view value) { def.options = split_options(value); }},
};

bool read_definition(std::string_view key, std::string_view value) {
    for (const property& each : properties) {
        const std::string_view suffix = each.suffix;
        const user_field* field =
            key.ends_with(suffix) ? user_field_find(key.substr(0, key.size() - suffix.size())) : nullptr;
        if (!field) continue;
        each.set(*field->def, value);
        return true;
    }
    return false;
}

bool read_definitions(const char* file) {
    line_reader lines(file_root(file));
    while (const auto line = lines.next()) {
        const text_halves words = str_cut(str_trim(*line), ' ');
        if (words.before.empty() || words.before.starts_with('#')) continue;
        if (!read_definition(words.before, str_trim(words.after)))
            wmsg("Ignoring (%s) in %s: it names no user field\n", std::string(words.before).c_str(), file);
    }
    return lines.is_open() && !lines.failed();
}

bool set_text_of(std::string_view name, std::string user_field_def::*member, std::string_view text) {
    const user_field* field = user_field_find(name);
    if (field) field->def->*member = text;
    return field != nullptr;
}

}  // namespace

int uinfo_index(std::string_view name) {
    return index_in(u_info_str, name);
}
int uinfo_indexi(std::string_view name) {
    return index_in(u_info_int, name);
}
int uinfo_indexf(std::string_view name) {
    return index_in(u_info_flags, name);
}
int uinfo_indexf2(std::string_view name) {
    return index_in(u_info_flags2, name);
}

std::span<const user_field> user_fields() {
    static const std::vector<user_field> fields = all_fields();
    return fields;
}

std::vector<user_field> user_fields_in_order() {
    std::vector<user_field> used;
    for (const user_field& field : user_fields())
        if (field.def->usage != field_usage::unused) used.push_back(field);
    std::ranges::stable_sort(used, {}, [](const user_field& field) { return field.def->order; });
    return used;
}

const user_field* user_field_find(std::string_view name) {
    for (const user_field& field : user_fields())
        if (field.def->name == name) return &field;
    return nullptr;
}

std::string user_field_title(const user_field_def& def) {
    return def.title.empty() ? std::string(def.name) : lang_oget(def.title);
}

std::string uinfo_field_text(const Uinf& u, const user_field& field) {
    switch (field.kind) {
    case field_kind::text: return uinfo_get_num(u, field.number);
    case field_kind::integer: return std::to_string(uinfo_geti_num(u, field.number));
    case field_kind::flag: return uinfo_getf_num(u, field.number) ? "1" : "0";
    case field_kind::flag2: return uinfo_getf2_num(u, field.number) ? "1" : "0";
    }
    return "";
}

bool uinfo_field_set(Uinf& u, const user_field& field, std::string_view text) {
    switch (field.kind) {
    case field_kind::text: return uinfo_set_num(u, field.number, text);
    case field_kind::integer: return uinfo_seti_num(u, field.number, str_to_int(text));
    case field_kind::flag: return uinfo_setf_num(u, field.number, switches_on(text));
    case field_kind::flag2: return uinfo_setf2_num(u, field.number, switches_on(text));
    }
    return false;
}

// ---- Choices

std::vector<user_option> user_options(user_int field) {
    if (field == user_int::gender) return numbered({lang_get("Not Specified"), lang_get("Male"), lang_get("Female")});
    if (field == user_int::details_visible || field == user_int::messages_from) {
        const std::string local = kalto_local_name();
        return numbered({lang_get("Everyone"), lang_stringf("%s Users and Friends", local.c_str()), lang_get("Friends"),
                         lang_stringf("%s Users", local.c_str()), lang_get("Nobody")});
    }
    if (field != user_int::permissions) return numbered({lang_get("Not Specified")});

    std::vector<user_option> groups = numbered({lang_get("None")});
    for (const Uinf* group : user_permissions_get_list())
        groups.push_back({std::to_string(group->uid), lang_oget(uinfo_display(group))});
    return groups;
}

std::vector<user_option> user_string_options(user_text field) {
    std::vector<user_option> options;
    if (field == user_text::language)
        for (const std::string& language : lang_language_list()) options.push_back({language, language});
    else
        for (const std::string& option : u_info_str[int(field)].options) options.push_back({option, lang_oget(option)});
    return options;
}

std::string user_string_option(user_text field, int n) {
    const std::vector<user_option> options = user_string_options(field);
    return n >= 0 && n < std::ssize(options) ? options[n].value : "";
}

std::string user_options_list(user_int field, int selected) {
    return option_lines(user_options(field), std::to_string(selected));
}

std::string user_string_options_list(user_text field, std::string_view selected) {
    return option_lines(user_string_options(field), selected);
}

// ---- The site's definitions

bool user_fields_read() {
    user_fields_free();
    if (lang_is_building()) return read_definitions("user_fields.eg");
    read_definitions("user_fields.default");
    return read_definitions("user_fields.dat");
}

bool user_fields_save() {
    std::string text = "# The fields of a user's account. user_fields.default explains these lines.\n";
    for (const user_field& field : user_fields()) {
        text += '\n';
        for (const property& each : properties)
            str_appendf(text, "%s%s %s\n", std::string(field.def->name).c_str(), each.suffix,
                        outside_header_value(each.get(*field.def)).c_str());
    }
    return file_replace(file_root("user_fields.dat"), text, {.sync = true});
}

bool user_field_set(std::string_view name, field_usage usage, field_change change, field_input is_options, int order,
                    std::string_view default_value) {
    const user_field* field = user_field_find(name);
    if (!field) return false;
    field->def->usage = usage;
    field->def->change = change;
    field->def->is_options = is_options;
    field->def->order = order;
    field->def->default_value = default_value;
    return true;
}

bool user_field_set_name(std::string_view name, std::string_view title) {
    return set_text_of(name, &user_field_def::title, title);
}

bool user_field_set_help(std::string_view name, std::string_view help) {
    return set_text_of(name, &user_field_def::help, help);
}

void user_parse_options(user_text field, std::string_view comma_list) {
    u_info_str[int(field)].options = split_options(comma_list);
}
