// user_check.h: whether a name or a record is fit to be saved, and a record as the variables of a form.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "users/uinfo.h"

struct user_field;

struct user_result {
    bool ok = false;
    std::string text;  // why not, in the current language; it may quote the user's input and is not encoded
};

constexpr const char* user_name_forbidden = "\\\"<>&; ,";
constexpr const char* display_name_forbidden = "\\\"<>&;,";
constexpr const char* password_forbidden = "\\\"<>&;";

// Two or more characters, none of them forbidden or a control character.
bool user_field_isvalid(std::string_view text, std::string_view forbidden);

user_result username_valid(std::string_view name);
user_result uinfo_check_name(const Uinf& u);  // the same, and it is not a discussion group's or a guest's
user_result user_password_valid(std::string_view password);  // while they are checked outside, any plain text is
user_result user_display_valid(std::string_view display);
// Written as the setting user_quota is. What is there already is good, as a page sends back what it has shown.
user_result user_quota_valid(const std::string& quota, const std::string& before);

// Required fields and choices, of those that somebody `is_asked` for; and the first three above, though what he has
// already is good. It asks neither whether another user has the name nor for the setting min_password_length.
user_result uinfo_check(const Uinf& u, const std::function<bool(const user_field&)>& is_asked = {});

// Sets every text but the password, every integer that is not 0 and every flag that is on ("checked") under
// prefix + its name; and hid, uid, t_gender_N, b_day, b_month, b_month_name, b_year, birthday_text and age.
void uinfo_tpl_set(const Uinf& u, std::string_view prefix = "");
