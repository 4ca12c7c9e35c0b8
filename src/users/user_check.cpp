/*
 * Decides whether a user's details are acceptable, and hands a record's fields to the templates.
 * Each check returns a user_result: ok with an empty text, or a refusal whose text is a translated
 * sentence to show. uinfo_check runs the general rules over the fields first, then the stricter
 * ones for user name, password and display name, and stops at the first refusal. The single
 * validators work on plain texts and need no record. Some refusals are worded differently
 * depending on the client held in cur.
 */
#include "users/user_check.h"

#include <algorithm>

#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/ini.h"
#include "core/tollmere.h"
#include "discussions/group_find.h"
#include "users/guest.h"
#include "users/pgroups.h"
#include "users/popauth.h"
#include "users/user_fields.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// Counted in bytes, so a single letter that takes two bytes in UTF-8 is long enough.
constexpr size_t min_field_length = 2;

user_result accepted() {
    return {true, ""};
}

user_result refused(std::string reason) {
    return {false, std::move(reason)};
}

// The parameter is unsigned on purpose. Where char is signed, the bytes of a UTF-8 letter are
// negative, would compare as less than a blank and be taken for control characters: 195 would be
// -61.
bool is_control(unsigned char c) {
    return c < ' ' || c == 127;
}

// Fields that fail this test can't make uinfo_check refuse in its loop. The rules for a new user
// name, password or display name apply without asking it.
bool is_checked(const user_field_def& def) {
    return def.usage != field_usage::unused && def.change != field_change::server;
}

user_result check_text(const Uinf& u, int n) {
    const user_field_def& def = u_info_str[n];
    // The & belongs to value alone, which refers to the text in the record; title is a string of
    // its own.
    const std::string &value = uinfo_get_num(u, n), title = user_field_title(def);
    const bool required = def.usage == field_usage::required;
    // uinfo_set_num cuts texts to less than this, so the refusal meets only a text that got into
    // the record another way.
    if (std::ssize(value) > def.max_len)
        return refused(lang_stringf("%s is too long (%s bytes). Maximum allowed is %s bytes", title.c_str(),
                                    lib_number(value.size()).c_str(), lib_number(def.max_len).c_str()));
    if (required && value.size() < min_field_length) {
        // A required password may be short or missing here if the setting email_password is on or
        // external authentication is in use. This lifts the length rule of this function only;
        // user_password_valid still looks at a password that is new.
        const bool comes_from_elsewhere =
            n == int(user_text::pass) && (ini_true(setting::email_password) || auth_using());
        if (comes_from_elsewhere) return accepted();
        return refused(value.empty() || cur.is_zelvik_client
                           ? lang_stringf("You must specify a value for %s", title.c_str())
                           : lang_stringf("%s needs at least two characters", title.c_str()));
    }
    if (def.is_options != field_input::choice) return accepted();
    // A choice must have a value even where the field is optional.
    if (value.empty()) return refused(lang_stringf("Invalid option selected for %s", title.c_str()));
    // The first option stands for "nothing chosen": a required field refuses it, an optional one
    // accepts it.
    if (required && value == user_string_option(user_text(n), 0))
        return refused(lang_stringf("You must select an option for %s", title.c_str()));
    return accepted();
}

user_result check_int(const Uinf& u, int n) {
    const user_field_def& def = u_info_int[n];
    // Zero means "not given" only for a choice and for the birthday. Elsewhere it is an ordinary
    // number, so a required integer of another sort is accepted with 0.
    const bool zero_is_none = def.is_options == field_input::choice || n == int(user_int::birthday);
    if (def.usage != field_usage::required || !zero_is_none || uinfo_geti_num(u, n) != 0) return accepted();
    return refused(lang_stringf("You must select a value for %s", user_field_title(def).c_str()));
}

void set_birthday_variables(const Uinf& u, std::string_view prefix) {
    // Without a birthday the date variables are not set at all, rather than set to zeros.
    if (const int packed = uinfo_geti(u, user_int::birthday); packed > 0) {
        const mydate born = lib_int_to_mydate(packed);
        const std::string& month = lang_month_name(born.month);
        tpl_set2(prefix, "b_day", std::to_string(born.day));
        tpl_set2(prefix, "b_month", std::to_string(born.month));
        tpl_set2(prefix, "b_month_name", month);
        tpl_set2(prefix, "b_year", std::to_string(born.year));
        // The parts are month name, day and year, so the 3rd of month 5 in 1980 gives the name of
        // that month followed by "3 1980".
        tpl_set2(prefix, "birthday_text", str_format("%s %d %d", month.c_str(), born.day, born.year));
    }
    if (const int age = uinfo_age(u); age >= 0) tpl_set2(prefix, "age", std::to_string(age));
}

}  // namespace

// Every character of forbidden is refused on its own, wherever it stands in the text. Control
// characters are refused whatever the list says, and an empty text fails on its length.
bool user_field_isvalid(std::string_view text, std::string_view forbidden) {
    return text.size() >= min_field_length && text.find_first_of(forbidden) == text.npos &&
           std::ranges::none_of(text, is_control);
}

user_result username_valid(std::string_view name) {
    if (!user_field_isvalid(name, user_name_forbidden))
        return refused(
            cur.is_zelvik_client
                ? lang_stringf("Enter a simple user name with no spaces. User name may not contain the following "
                               "characters: %s",
                               user_name_forbidden)
                : lang_get("it needs at least two characters, and neither blanks nor commas nor any of \\ \" < > & ;"));
    // Case does not matter here, so "USER_ann" is refused as well.
    if (lib_stri_begins_with(name, "user_")) return refused(lang_get("User name may not begin with user_"));
    // Names that come from an authentication program or are full e-mail addresses can't be held to
    // these two rules, as an address needs its @ and may have a hyphen.
    if (!auth_using() && !ini_authent_uses_full_email_address()) {
        if (!ini_true(setting::users_with_at_symbols) && str_contains(name, "@"))
            return refused(lang_get("User name may not contain the character @"));
        if (!ini_true(setting::users_with_hyphen_symbols) && str_contains(name, "-"))
            return refused(lang_get("User name may not contain the character -"));
    }
    // Only digits directly before an underscore are refused: "12_bob" fails, while "12bob" has no
    // underscore and "bob_12" has letters before it, so both pass.
    if (const text_halves parts = str_cut(name, '_'); parts.found && lib_is_number(parts.before))
        return refused(lang_get("User name may not start with digits followed by _"));
    return accepted();
}

user_result uinfo_check_name(const Uinf& u) {
    const std::string& name = uinfo_user(u);
    // The reason from username_valid is set into a longer sentence that also quotes the name, so
    // its texts have to read well after a comma.
    if (const user_result valid = username_valid(name); !valid.ok)
        return refused(lang_stringf("Invalid user name (%s), %s", name.c_str(), valid.text.c_str()));
    if (group_nntp_title_exists(name))
        return refused(
            cur.is_zelvik_client
                ? lang_stringf("Invalid user name (%s), that is already the name of a discussion group", name.c_str())
                : lang_stringf("The user name %s is already the name of a group. Choose another", name.c_str()));
    // While guest logins are on, an ordinary account may not take a name that user_is_guest
    // recognises as a guest's. The record's own flag exempts real guests, whose names are of that
    // form.
    if (!uinfo_is_guest(u) && ini_get_int(setting::guest_logins) > 0 && user_is_guest(name))
        return refused(lang_stringf("Invalid user name (%s)", name.c_str()));
    return accepted();
}

user_result user_password_valid(std::string_view password) {
    // With external authentication only control characters are refused, so even an empty password
    // passes. Otherwise the length and the forbidden characters count too.
    if (auth_using() ? std::ranges::none_of(password, is_control) : user_field_isvalid(password, password_forbidden))
        return accepted();
    // The message shows one star for each byte, so that the password itself is not repeated in it.
    const std::string shown(password.size(), '*');
    if (!cur.is_zelvik_client)
        return refused(lang_stringf(
            "Invalid password (%s), it needs at least two characters, and none of \\ \" < > & ;", shown.c_str()));
    return refused(
        lang_stringf("Invalid password (%s), enter a simple password with no spaces, try two small words, e.g. pondfox",
                     shown.c_str()));
}

user_result user_display_valid(std::string_view display) {
    if (user_field_isvalid(display, display_name_forbidden)) return accepted();
    if (!cur.is_zelvik_client)
        return refused(
            lang_stringf("Invalid display name (%s), it needs at least two characters, and neither commas nor "
                         "any of \\ \" < > & ;",
                         std::string(display).c_str()));
    return refused(lang_stringf("Invalid display name (%s), display name may not following characters: ",
                                std::string(display).c_str()) +
                   '"' + display_name_forbidden + '"');
}

user_result user_quota_valid(const std::string& quota, const std::string& before) {
    const char* instead = ini_mistake_in(ini_row_of(setting::user_quota), quota);
    // ini_mistake_in gives null for a good value, else a phrase that tells what to write. A quota
    // that is the same as before is accepted even with a mistake, so an old value doesn't block
    // other changes to the account.
    if (!instead || quota == before) return accepted();
    const std::string title = user_field_title(u_info_str[int(user_text::quota)]);
    return refused(
        lang_stringf("The setting %s can't be \"%s\": write %s", title.c_str(), quota.c_str(), lang_get(instead)));
}

user_result uinfo_check(const Uinf& u, const std::function<bool(const user_field&)>& is_asked) {
    for (const user_field& each : user_fields()) {
        const auto& [kind, number, def] = each;
        // Only texts and integers have rules; flags of either kind are passed over.
        if (!is_checked(*def) || (kind != field_kind::text && kind != field_kind::integer)) continue;
        // An empty is_asked means that all fields are checked. It is tested first because calling
        // an empty std::function throws.
        if (is_asked && !is_asked(each)) continue;
        const user_result field = kind == field_kind::text ? check_text(u, number) : check_int(u, number);
        if (!field.ok) return field;
    }
    // Else a rule that came after the account, or a name from an authentication program, would keep it from ever being
    // saved again.
    const Uinf* stored = uinfo_find(u.hid, u.uid);
    // Without a stored record everything is new. An account already stored as "user_ann" can thus
    // change its e-mail address, while a new one of that name is refused.
    const auto is_new = [&](user_text field) { return !stored || uinfo_gets(*stored, field) != uinfo_gets(u, field); };
    user_result result = is_new(user_text::user) ? uinfo_check_name(u) : accepted();
    // Each step runs only while the result is still ok; otherwise a later success would overwrite
    // an earlier refusal. These three checks do not ask is_asked.
    if (result.ok && is_new(user_text::pass)) result = user_password_valid(uinfo_gets(u, user_text::pass));
    if (result.ok && is_new(user_text::display)) result = user_display_valid(uinfo_display(u));
    return result;
}

void uinfo_tpl_set(const Uinf& u, std::string_view prefix) {
    for (const user_field& field : user_fields()) {
        // Fields marked pgroup are taken from the user's permission group, so the template shows
        // the value that applies to him and not the one in his own record.
        const std::string value = uinfo_field_text(field.def->pgroup ? *user_get_pgroup(u) : u, field);
        if (field.kind == field_kind::text) {
            // The password is left out, so no template can print it from these variables.
            if (field.number != int(user_text::pass)) tpl_set2(prefix, field.def->name, value);
        } else if (value != "0") {
            // A zero or a flag that is off sets no variable. A flag that is on becomes "checked",
            // ready for use as the attribute of a box in a form.
            tpl_set2(prefix, field.def->name, field.kind == field_kind::integer ? value : "checked");
        }
    }
    // This must follow the loop, which has set the plain display name: for a guest it is replaced
    // by the translated one.
    tpl_set2(prefix, "display", uinfo_display_guest_translate(u));
    tpl_set2(prefix, "hid", std::to_string(u.hid));
    tpl_set2(prefix, "uid", std::to_string(u.uid));

    const int gender = uinfo_gender(u);
    dmsg("Gender was %d\n", gender);
    // One variable per value lets a form mark its option: gender 2 sets t_gender_2 to "selected".
    // A number outside 0 to 2 marks none.
    if (gender >= 0 && gender <= 2) tpl_set2(prefix, "t_gender_" + std::to_string(gender), "selected");
    set_birthday_variables(u, prefix);
}
