// account_form.h: the fields of a user as a form. One rule says who may change which field, and both the page and the
// reading of what comes back follow it: a field that the page does not offer is ignored, whatever the request holds.
#pragma once

#include <string>
#include <string_view>

#include "users/user_check.h"

struct account_editor {
    bool is_new = false;    // the account is being made
    bool is_admin = false;  // by an administrator, whose right the caller has checked
};

bool account_may_modify(const Uinf& user);  // he himself, at all

// The rows of account_field.htm: "line" for the fields, "sub" for those that a new account can do without, and within
// each "line1" for its choices.
void account_form_set_rows(const Uinf& user, account_editor editor);

// Takes the request's fields into the record, but for the user name; a field that is not in the request stays. After
// a refusal the record still has all that can be shown again. The check is left to the caller.
user_result account_form_read(Uinf& user, account_editor editor);
// uinfo_check, but that nobody is refused for a field that he cannot fill in.
user_result account_form_check(const Uinf& user, account_editor editor);

user_result account_address_valid(std::string_view address);  // one bare mail address
// Without control characters and the blanks around it; with keep_lines, line ends stay, as LF.
std::string account_clean_text(std::string_view text, bool keep_lines = false);
