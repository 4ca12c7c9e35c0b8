// user_import.h: accounts made and changed other than by their owners: by the administrator's commands, from a file,
// and by what an external authentication program says about a user.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "users/user_check.h"
#include "web/turns.h"

user_result user_add_one_do(std::string_view name, std::string_view password);  // creates him, or sets his password
[[nodiscard]] bool user_make_admin(std::string_view name);

// A value that makes the user a member somewhere, when his record is saved. The folder that keeps the members registers
// it, with an object in its unnamed namespace.
struct user_membership_value {
    user_membership_value(std::string_view name, void (*join)(const Uinf& user, std::string_view value));
};

struct user_import {
    bool ok = false;
    int added = 0, modified = 0;
    std::string reason;  // of a failure
};
// Adds the users of a file like add_users.txt, which "" stands for. With `update`, those who exist are changed. The
// last turn calls `done`.
turn_work user_add_do(const std::string& file, bool update, std::function<void(const user_import&)> done);

// Test accounts prefix0, prefix1 and so on, whose full names repeat after `cycle`. With `finish` they also get
// friends, preferences and a directory. Gives the number made: fewer than `count` after a failure.
int uinfo_add_bulk(const std::string& prefix, int count, int cycle, bool finish);

// Applies the name="value" fields of an external program's reply to `u`, a copy, and saves it when it has changed.
void user_parse_authent_values(Uinf& u, std::string_view reply);
void user_auth_translate_init();  // reads auth_groups.txt, which turns such fields into others
void user_auth_translate_free();
