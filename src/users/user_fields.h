// user_fields.h: what the fields of a user are called, who sees and changes them, and the choices they offer.
//
// Names, lengths and what is public are built in. Titles, help, use, order and defaults are the site's: they are read
// from user_fields.default and then user_fields.dat (docs/formats.md) at the start and at every reload.
#pragma once

#include <array>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "users/uinfo.h"

enum class field_usage { unused = 0, optional = 1, required = 2 };

// Who may change a field through the account forms.
enum class field_change {
    never_shown = -1,
    user = 0,
    admin = 1,
    fixed = 2,        // given when the account is made, as the user name is
    first_setup = 3,  // administrators, and the user until he has finished setting up his account
    server = 4,       // nobody
};

enum class field_input { flag = -1, text = 0, choice = 1, pgroup = 2 };

struct user_field_def {
    std::string_view name;
    bool is_public = false;  // it may be sent to other users and servers
    int max_len = 0;         // of a text, with the terminator: it holds one byte less
    field_usage usage = field_usage::unused;
    field_change change = field_change::user;
    field_input is_options = field_input::text;
    bool pgroup = false;  // the value is the permission group's
    int order = 0;
    std::string title, help;  // in English: show them through lang_oget
    std::string default_value;
    std::vector<std::string> options;  // of a text that is a choice
};

// Indexed by the numbers of user_text, user_int, user_flag and user_flag2.
extern std::array<user_field_def, user_text_count> u_info_str;
extern std::array<user_field_def, user_int_count> u_info_int;
extern std::array<user_field_def, user_flag_count> u_info_flags;
extern std::array<user_field_def, user_flag2_count> u_info_flags2;

// The number of the field with exactly this name in one table, or -1.
int uinfo_index(std::string_view name);
int uinfo_indexi(std::string_view name);
int uinfo_indexf(std::string_view name);
int uinfo_indexf2(std::string_view name);

// ---- All fields as one list, for forms and pages

enum class field_kind { text, integer, flag, flag2 };

struct user_field {
    field_kind kind;
    int number;
    user_field_def* def;
};

std::span<const user_field> user_fields();                 // texts, integers, flags, flags2
std::vector<user_field> user_fields_in_order();            // those in use, by `order`
const user_field* user_field_find(std::string_view name);  // null when there is none
std::string user_field_title(const user_field_def& def);   // in the current language; its name when it has no title

// The record's own value as text; a flag is "1" or "0".
std::string uinfo_field_text(const Uinf& u, const user_field& field);
// The reverse; a flag is switched on by a text that begins with 1, t or T. True when the value has changed.
bool uinfo_field_set(Uinf& u, const user_field& field, std::string_view text);

// ---- Choices, in the current language

struct user_option {
    std::string value;  // what a form sends and the record holds
    std::string text;   // what the user reads; not encoded
};

std::vector<user_option> user_options(user_int field);  // for `permissions`: "None", then the groups
std::vector<user_option> user_string_options(user_text field);
std::string user_string_option(user_text field, int n);  // the value of choice n; "" when there is none

// The same as <option> lines, encoded, with the given value selected.
std::string user_options_list(user_int field, int selected);
std::string user_string_options_list(user_text field, std::string_view selected);

// ---- The site's definitions

bool user_fields_read();  // false when user_fields.dat cannot be read
[[nodiscard]] bool user_fields_save();
void user_fields_free();  // back to what is built in

// In memory, until user_fields_save. False for an unknown field.
bool user_field_set(std::string_view name, field_usage usage, field_change change, field_input is_options, int order,
                    std::string_view default_value);
bool user_field_set_name(std::string_view name, std::string_view title);
bool user_field_set_help(std::string_view name, std::string_view help);
void user_parse_options(user_text field, std::string_view comma_list);
