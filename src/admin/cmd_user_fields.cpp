// The editor of the user fields (users/user_fields.h): how each is called and used, and who may change it.
#include "account/outcome.h"
#include "admin/cmd_config.h"
#include "base/lib_text.h"
#include "users/user_check.h"
#include "users/user_fields.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/tpl.h"

namespace {

// Used both for showing and for saving, so a field that the page leaves out is also ignored when a
// form names it.
bool is_editable(const user_field& field) {
    return field.def->change != field_change::server;
}

bool is_flag(const user_field& field) {
    return field.kind == field_kind::flag || field.kind == field_kind::flag2;
}

// No account works without these.
bool is_essential(const user_field& field) {
    // The number has a meaning only within its kind. An integer field may have the same number as
    // the password, so the comparison counts only together with the test for text.
    const auto which = user_text(field.number);
    return field.kind == field_kind::text &&
           (which == user_text::user || which == user_text::pass || which == user_text::language);
}

bool can_be_a_choice(const user_field& field) {
    return field.kind == field_kind::text && !is_essential(field);
}

// ---- The page

const char* heading_of(const user_field& field) {
    // cmd_user_fields_cb also uses this text to see where one group of fields ends and the next
    // begins.
    if (is_flag(field)) return lang_get("Flag Values");
    return field.kind == field_kind::text ? lang_get("Text Values") : lang_get("Integer Values");
}

// Flags get no list and leave the variable empty.
std::string options_html(const user_field& field) {
    if (field.kind == field_kind::text) return user_string_options_list(user_text(field.number), "");
    return field.kind == field_kind::integer ? user_options_list(user_int(field.number), 0) : "";
}

// Title and help are not translated in their fields, which come back with the form. The label above them is.
void show_field(const user_field& field) {
    const user_field_def& def = *field.def;
    Uinf newcomer;
    // The default is put into a blank user record, so that a flag's default can be read back below
    // in the form that uinfo_field_text gives it. Other kinds show the stored default as it is.
    uinfo_field_set(newcomer, field, def.default_value);
    // Cleared because the heading row before this one may have set it, and the field would then
    // look like another heading.
    tpl_set("field_heading_text", "");
    tpl_set("field_internal_name", def.name);
    tpl_set("field_label", user_field_title(def));
    tpl_set("field_name", def.title);
    tpl_set("field_help", def.help);
    tpl_set_int("field_usage", int(def.usage));
    tpl_set_int("field_type", int(def.is_options));
    tpl_set_int("field_change", int(def.change));
    tpl_set_int("field_order", def.order);
    tpl_set("field_default", is_flag(field) ? uinfo_field_text(newcomer, field) : def.default_value);
    tpl_set("field_options", options_html(field));
    tpl_set("field_option_list", str_join(def.options, ","));
    tpl_set_on("field_is_selectable", can_be_a_choice(field));
    tpl_set_on("field_is_essential", is_essential(field));
    tpl_show_cb();
}

void cmd_user_fields_cb() {
    // A heading row goes out when the heading differs from that of the field before. Two text
    // fields and then a flag give a heading, two fields, a heading and one field. This relies on
    // user_fields() listing fields of a kind together, or a heading would come twice.
    std::string_view heading;
    for (const user_field& field : user_fields()) {
        if (!is_editable(field)) continue;
        if (heading != heading_of(field)) {
            heading = heading_of(field);
            tpl_set("field_heading_text", heading);
            tpl_set_on("field_is_flag", is_flag(field));
            tpl_show_cb();
        }
        show_field(field);
    }
}

void cmd_admin_user_fields(chan&) {
    if (!cmd_admin_page_check()) return;
    tpl_set_callback(cmd_user_fields_cb);
    tpl_set_on("is_user_fields", true);
    tpl_show2("user_fields.htm");
}

// ---- Saving

template <typename Choice>
Choice choice_within(const std::string& field, Choice first, Choice last, Choice otherwise) {
    // A number outside first to last keeps the present value instead of being moved to the nearest
    // limit. The choices between the two must be numbered without gaps, as any number in the range
    // is converted.
    const int number = form_find_int(field);
    return number >= int(first) && number <= int(last) ? Choice(number) : otherwise;
}

void take_field(const user_field& field) {
    const user_field_def& def = *field.def;
    const std::string name(def.name);
    // These start from the present values, so whatever the conditions below leave alone is handed
    // back to user_field_set unchanged.
    field_usage usage = def.usage;
    field_change change = def.change;
    field_input input = def.is_options;
    if (!is_essential(field)) usage = choice_within("usage_" + name, field_usage::unused, field_usage::required, usage);
    // A fixed field stays fixed, whatever the form sends.
    if (change != field_change::fixed)
        change = choice_within("change_" + name, field_change::never_shown, field_change::server, change);
    if (can_be_a_choice(field)) {
        // The box decides between a choice and free text, but the list of options is taken in both
        // cases.
        input = form_value_specified("is_options_" + name) ? field_input::choice : field_input::text;
        user_parse_options(user_text(field.number), form_find("options_" + name));
    }
    // A browser sends nothing for a box without a tick, so a missing value means "0".
    const std::string flag_default = form_value_specified("default_" + name) ? "1" : "0";
    user_field_set(name, usage, change, input, form_find_int("order_" + name),
                   is_flag(field) ? flag_default : form_find("default_" + name));
    user_field_set_help(name, form_find("help_" + name));
    user_field_set_name(name, form_find("name_" + name));
}

user_result default_quota_valid() {
    // A field named quota must exist, since the result of the search is used at once. The check is
    // made only when the form includes that field, and is given the present default as well as the
    // new one.
    const std::string& before = user_field_find("quota")->def->default_value;
    return form_value_specified("is_quota") ? user_quota_valid(form_find("default_quota"), before) : user_result{true};
}

void cmd_admin_save_user_fields(chan& c) {
    if (!cmd_admin_page_check()) return;
    // Comes before any field is taken, so a quota that is refused leaves all the fields as they
    // were.
    if (const user_result valid = default_quota_valid(); !valid.ok) return outcome_answer(valid);
    // Each field is taken only if its marker came along, such as "is_quota" for quota. Without the
    // marker, a field missing from the form would be read as one whose boxes are all without a
    // tick.
    for (const user_field& field : user_fields())
        if (is_editable(field) && form_value_specified("is_" + std::string(field.def->name))) take_field(field);
    const bool saved = user_fields_save();
    user_fields_read();  // what is in force is what the file has, also after a failure
    if (!saved) return cmd_ok_lang(false, "Failed to save field changed");
    tpl_set("message", lang_get("User Fields Successfully Saved"));
    cmd_admin_user_fields(c);
}

const command_table commands{
    {chain::admin_user, 1, "cmd_admin_user_fields", match::either, cmd_admin_user_fields, sent_from::any_page},
    {chain::admin_user, 2, "cmd_admin_save_user_fields", match::either, cmd_admin_save_user_fields},
};

}  // namespace
