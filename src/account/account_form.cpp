#include "account/account_form.h"

#include <algorithm>

#include "account/cmd_user.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/ini.h"
#include "users/pgroups.h"
#include "users/popauth.h"
#include "users/user_create.h"
#include "users/user_fields.h"
#include "users/user_login.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr int first_birth_year = 1880;

bool is(const user_field& field, user_text which) {
    return field.kind == field_kind::text && field.number == int(which);
}
bool is(const user_field& field, user_int which) {
    return field.kind == field_kind::integer && field.number == int(which);
}
bool is(const user_field& field, user_flag which) {
    return field.kind == field_kind::flag && field.number == int(which);
}
bool is_flag(const user_field& field) {
    return field.kind == field_kind::flag || field.kind == field_kind::flag2;
}

// ---- Who is offered what

struct feature_field {
    std::string_view field;
    bool (*may_use)(maybe_user u);
    std::string_view preference;
};

constexpr feature_field feature_fields[] = {
    {"messages_from", user_can_use_instant_messages, "use_instant_messages"},
    {"f_broadcast", user_can_use_instant_messages, "use_instant_messages"},
    {"f_create_chats", user_can_use_chat_rooms, "use_chat_rooms"},
    {"f_create_global_chats", user_can_use_chat_rooms, "use_chat_rooms"},
    {"f_create_groups", user_can_use_discussions, "use_discussions"},
    {"f_create_global_groups", user_can_use_discussions, "use_discussions"},
    {"f_create_ugroups", user_can_use_user_groups, "use_user_groups"},
};

bool serves_hidden_feature(const user_field& field, const Uinf& user) {
    if (!ini_true(setting::hide_user_details_for_hidden_features)) return false;
    const int uid = user.uid > 0 ? user.uid : site_defaults_uid;
    return std::ranges::any_of(feature_fields, [&](const feature_field& row) {
        return row.field == field.def->name && !(row.may_use(user) && user_value_true(uid, row.preference));
    });
}

bool may_set_password(const Uinf& user, account_editor editor) {
    if (editor.is_new) return editor.is_admin || !ini_true(setting::email_password);
    return !user_checked_elsewhere(user) || (auth_is_external() && ini_true(setting::external_authent_write_password));
}

// What an account cannot begin without is asked of whoever makes it, though administrators may keep the field.
bool is_needed_at_first(const user_field& field, account_editor editor) {
    if (!editor.is_new) return false;
    if (is(field, user_text::email)) return !editor.is_admin && ini_true(setting::email_password);
    return is(field, user_text::user) || is(field, user_text::pass);
}

// Whatever the site's field definitions say, rights are the administrators' to give.
bool may_change_right(const user_field& field, const Uinf& user, account_editor editor) {
    if (!editor.is_admin) return false;
    if (is(field, user_flag::banned)) return user.uid != cur.user.uid;
    return !field.def->pgroup || &*user_get_pgroup(user) == &user;  // else his own would count for nothing
}

bool may_change(const user_field& field, const Uinf& user, account_editor editor) {
    if (is(field, user_text::user)) return editor.is_new;
    if (field.def->usage == field_usage::unused) return false;
    if (!editor.is_admin && !editor.is_new && !account_may_modify(user)) return false;
    if (is(field, user_text::pass) && !may_set_password(user, editor)) return false;
    const bool is_right = field.def->pgroup || is(field, user_int::permissions) || is(field, user_flag::banned);
    if (is_right && !may_change_right(field, user, editor)) return false;
    if (is_needed_at_first(field, editor)) return true;
    switch (field.def->change) {
    case field_change::user: return true;
    case field_change::admin: return editor.is_admin;
    case field_change::fixed: return editor.is_admin && editor.is_new && field.kind == field_kind::text;
    case field_change::first_setup: return editor.is_admin || !uinfo_getf(user, user_flag::done_setup);
    case field_change::never_shown:
    case field_change::server: break;
    }
    return false;
}

// What he cannot change, or no longer, but may read.
bool is_shown_fixed(const user_field& field, account_editor editor) {
    if (editor.is_new || is(field, user_text::pass) || field.def->pgroup) return false;
    const field_change change = field.def->change;
    return is(field, user_text::user) || change == field_change::user || change == field_change::first_setup;
}

// ---- The page

std::vector<user_option> options_of(const user_field& field) {
    if (is_flag(field) || field.def->is_options == field_input::text) return {};
    return field.kind == field_kind::text ? user_string_options(user_text(field.number))
                                          : user_options(user_int(field.number));
}

const char* input_kind(const user_field& field) {
    if (is_flag(field)) return "flag";
    if (is(field, user_text::pass)) return "password";
    if (is(field, user_text::hello)) return "lines";
    if (is(field, user_int::birthday)) return "date";
    return field.def->is_options == field_input::text ? "text" : "choice";
}

std::string shown_value(const user_field& field, const Uinf& user) {
    if (is(field, user_text::pass)) return "";
    if (!is(field, user_int::birthday)) return uinfo_field_text(user, field);
    const int packed = uinfo_geti(user, user_int::birthday);
    const mydate born = lib_int_to_mydate(packed);
    return packed > 0 ? str_format("%04d-%02d-%02d", born.year, born.month, born.day) : "";
}

bool is_required(const user_field& field, account_editor editor) {
    if (is_needed_at_first(field, editor)) return true;
    return field.def->usage == field_usage::required && !is_flag(field) && !is(field, user_text::pass);
}

// The help of a site that was set up with an older version says it already.
bool needs_word_on_password(const user_field& field) {
    return is(field, user_text::email) && cmd_can_fetch_password() && !auth_using() &&
           !strstri(field.def->help, "password");
}

void show_field(const user_field& field, const Uinf& user, account_editor editor) {
    const std::string value = shown_value(field, user);
    tpl_set("field_name", field.def->name);
    tpl_set("field_title", user_field_title(*field.def));
    tpl_set("field_help", lang_oget(field.def->help));
    tpl_set_on("gets_password", needs_word_on_password(field));
    tpl_set("field_kind", input_kind(field));
    tpl_set("field_value", value);
    tpl_set("field_max", field.def->max_len > 0 ? std::to_string(field.def->max_len - 1) : "");
    tpl_set_on("is_required", is_required(field, editor));
    tpl_set_on("is_fixed", !may_change(field, user, editor));
    tpl_set_callback1([options = options_of(field), value] {
        for (const user_option& option : options) {
            tpl_set("option_value", option.value);
            tpl_set("option_text", option.text);
            tpl_set_on("is_selected", option.value == value);
            tpl_show_cb();
        }
    });
    tpl_show_cb();
}

bool is_on_page(const user_field& field, const Uinf& user, account_editor editor) {
    if (!may_change(field, user, editor) && !is_shown_fixed(field, editor)) return false;
    if (field.def->usage == field_usage::required) return true;
    const bool nothing_to_choose = is(field, user_text::language) && lang_num_languages() == 1;
    return !nothing_to_choose && !serves_hidden_feature(field, user);
}

bool can_wait(const user_field& field, account_editor editor) {
    return editor.is_new && !is_required(field, editor) && !is(field, user_text::email) &&
           !is(field, user_int::permissions);
}

// ---- What comes back

user_result length_valid(const user_field& field, std::string_view value) {
    if (std::ssize(value) < field.def->max_len) return {true};
    return {false,
            lang_stringf("%s is too long (%s bytes). Maximum allowed is %s bytes", user_field_title(*field.def).c_str(),
                         lib_number(value.size()).c_str(), lib_number(field.def->max_len - 1).c_str())};
}

user_result read_password(Uinf& user, const user_field& field, account_editor editor) {
    const std::string& password = form_find("pass");
    const bool is_repeated = !cur.is_zelvik_client || form_value_specified("pass2");  // the client compares them itself
    if (is_repeated && password != form_find("pass2")) return {false, lang_get("The two passwords are not the same")};
    if (password.empty() && !editor.is_new) return {true};

    if (const int shortest = ini_get_int(setting::min_password_length); int(utf8_length(password)) < shortest)
        return {false, lang_stringf("The password must have at least %d characters", shortest)};
    if (user_result fits = length_valid(field, password); !fits.ok) return fits;
    if (equal_nocase(password, external_password) || (user_checked_elsewhere(user) && !auth_word_ok(password)))
        return {false, lang_get("That password cannot be used. Choose another, without spaces")};
    uinfo_sets(user, user_text::pass, password);
    user.pass_changed = true;
    return {true};
}

// As a browser's date field sends it, or in the three fields b_year, b_month and b_day.
user_result read_birthday(Uinf& user) {
    std::vector<std::string> parts = token_split(form_find("birthday"), "-");
    if (form_def("b_year")) parts = {form_find("b_year"), form_find("b_month"), form_find("b_day")};
    if (parts.empty()) {
        if (form_value_specified("birthday")) uinfo_seti(user, user_int::birthday, 0);
        return {true};
    }
    parts.resize(3);
    const mydate born{str_to_int(parts[0]), str_to_int(parts[1]), str_to_int(parts[2])};
    const bool exists = born.year >= first_birth_year && born.year <= lib_get_year() && born.month >= 1 &&
                        born.month <= 12 && born.day >= 1 && born.day <= lib_days_in_month(born.month, born.year);
    if (!exists || lib_mydate_to_int(born) > lib_mydate_to_int(lib_mydate_now()))
        return {false, lang_get("That is not a possible birthday")};
    uinfo_seti(user, user_int::birthday, lib_mydate_to_int(born));
    return {true};
}

// A browser sends nothing for a box that is not ticked, so the page adds a field is_NAME for each box that it has.
void read_flag(Uinf& user, const user_field& field) {
    const std::string name(field.def->name);
    if (form_value_specified(name) || form_def("is_" + name))
        uinfo_field_set(user, field, form_ticked(name) ? "1" : "0");
}

user_result read_value(Uinf& user, const user_field& field, account_editor editor) {
    const std::string* sent = form_find2(field.def->name);
    if (!sent) return {true};
    const std::string value = account_clean_text(*sent, is(field, user_text::hello));
    if (value == uinfo_field_text(user, field) || (editor.is_new && value.empty())) return {true};

    if (field.def->is_options != field_input::text &&
        !std::ranges::count(options_of(field), value, &user_option::value))
        return {false, lang_stringf("Invalid option selected for %s", user_field_title(*field.def).c_str())};
    uinfo_field_set(user, field, value);
    if (field.kind != field_kind::text) return {true};
    if (user_result fits = length_valid(field, value); !fits.ok) return fits;
    if (is(field, user_text::quota)) return user_quota_valid(value, "");
    return is(field, user_text::email) && !value.empty() ? account_address_valid(value) : user_result{true};
}

user_result read_field(Uinf& user, const user_field& field, account_editor editor) {
    if (is(field, user_text::user)) return length_valid(field, account_clean_text(form_find("user")));
    if (is(field, user_text::pass)) return read_password(user, field, editor);
    if (is(field, user_int::birthday)) return read_birthday(user);
    if (!is_flag(field)) return read_value(user, field, editor);
    read_flag(user, field);
    return {true};
}

}  // namespace

bool account_may_modify(const Uinf& user) {
    return !uinfo_is_guest(user) && (user_can_modify_account(user) || cmd_must_setup(user));
}

void account_form_set_rows(const Uinf& user, account_editor editor) {
    std::vector<user_field> now, later;
    for (const user_field& field : user_fields_in_order())
        if (is_on_page(field, user, editor)) (can_wait(field, editor) ? later : now).push_back(field);
    const auto rows_of = [&](std::vector<user_field> fields) {
        return [=] {
            for (const user_field& field : fields) show_field(field, user, editor);
        };
    };
    tpl_set_on("has_more_fields", !later.empty());
    tpl_set_on("no_password", !may_set_password(user, editor));
    tpl_set_callback(rows_of(now));
    tpl_set_callback_sub(rows_of(later));
}

user_result account_form_read(Uinf& user, account_editor editor) {
    const Uinf before = user;  // what he may change is decided before anything has changed
    // A record from elsewhere may have no language, which uinfo_check refuses and a site with only one does not ask
    // for.
    if (uinfo_gets(user, user_text::language).empty()) uinfo_sets(user, user_text::language, lang_name(0));
    user_result first_refusal{true};
    for (const user_field& field : user_fields_in_order()) {
        if (!may_change(field, before, editor)) continue;
        user_result result = read_field(user, field, editor);
        if (first_refusal.ok) first_refusal = std::move(result);
    }
    if (may_change(*user_field_find("name"), before, editor))
        user_keep_full_name(user, before, uinfo_name(user) != uinfo_name(before));
    return first_refusal;
}

user_result account_form_check(const Uinf& user, account_editor editor) {
    return uinfo_check(user, [&](const user_field& field) { return may_change(field, user, editor); });
}

user_result account_address_valid(std::string_view address) {
    const text_halves parts = str_cut(address, '@');
    if (!parts.before.empty() && !parts.after.empty() && user_field_isvalid(address, "\\\"<>(),; ")) return {true};
    return {false, lang_stringf("%s is not an e-mail address", std::string(address).c_str())};
}

std::string account_clean_text(std::string_view text, bool keep_lines) {
    std::string clean;
    for (const unsigned char c : text)
        if ((c >= ' ' && c != 127) || (keep_lines && c == '\n')) clean += char(c);
    return std::string(str_trim(clean));
}

bool cmd_must_setup(const Uinf& user) {
    if (uinfo_getf(user, user_flag::done_setup) || !ini_true(setting::must_setup) || !auth_using()) return false;
    dmsg("Must setup\n");
    return true;
}
