#include "users/user_import.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/refusal.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "containers/qpair.h"
#include "core/vars.h"
#include "users/ex_auth.h"
#include "users/pgroups.h"
#include "users/user_create.h"
#include "users/user_fields.h"
#include "users/user_login.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "users/users_file.h"
#include "web/lang_date.h"

namespace {

struct named_value {
    std::string name, value;
};
using value_list = std::vector<named_value>;

// From auth_groups.txt: where a program's reply has `given`, it stands for `meant`.
struct translation {
    named_value given;
    value_list meant;
};
std::vector<translation> auth_translations;

// name="value" name=value ..., in the order in which they stand
value_list split_values(std::string_view text) {
    qpair* pairs = nullptr;
    qpair_token_split2(text, pairs);
    value_list values;
    for (const qpair_node* pair = qpair_start(pairs); pair; pair = pair->next)
        values.push_back({std::string(pair->name), std::string(pair->value)});
    qpair_free_x(pairs);
    std::ranges::reverse(values);
    return values;
}

using join_function = void (*)(const Uinf& user, std::string_view value);

text_map<join_function>& memberships() {
    static text_map<join_function> by_name;
    return by_name;
}

bool names_groups(const named_value& given) {
    return memberships().contains(given.name);
}

void join_groups(const Uinf& user, const value_list& values) {
    for (const named_value& given : values)
        if (const auto found = memberships().find(given.name); found != memberships().end())
            found->second(user, given.value);
}

// A group is named by its name or its id, as in the list from which an administrator chooses.
std::optional<int> pgroup_named(std::string_view text) {
    if (text == "0" || equal_nocase(text, "None")) return 0;
    for (const Uinf* group : user_permissions_get_list())
        if (equal_nocase(uinfo_display(group), text) || std::to_string(group->uid) == text) return group->uid;
    return {};
}

// ---- The administrator's additions

refusal set_value(Uinf& user, const named_value& given) {
    const auto& [name, value] = given;
    const user_field* field = user_field_find(name);
    if (!field || field->def->change == field_change::server) return "There is no field \"" + name + "\" to set";
    if (field->kind == field_kind::text && std::ssize(value) >= field->def->max_len)
        return str_format("The value of \"%s\" is longer than %d bytes", name.c_str(), field->def->max_len - 1);

    user_result valid{true};
    if (name == "pass") valid = user_password_valid(value);
    if (name == "display") valid = user_display_valid(value);
    if (name == "quota") valid = user_quota_valid(value, uinfo_gets(user, user_text::quota));
    if (!valid.ok) return valid.text;

    if (name == "permissions") {
        const std::optional<int> group = pgroup_named(value);
        if (!group) return "There is no permission group \"" + value + "\"";
        uinfo_seti(user, user_int::permissions, *group);
    } else if (name == "birthday") {
        const std::optional<mydate> date = lib_date_parse(value);
        if (!date) return "The birthday \"" + value + "\" is no date";
        uinfo_seti(user, user_int::birthday, lib_mydate_to_int(*date));
    } else if (uinfo_field_set(user, *field, name == "user" ? user_login_name(value) : value) && name == "pass") {
        user.pass_changed = true;
    }
    return {};
}

refusal set_values(Uinf& user, const value_list& values) {
    for (const named_value& given : values)
        if (refusal fault = names_groups(given) ? std::nullopt : set_value(user, given)) return fault;
    return {};
}

user_result not_saved(const Uinf& user) {
    return {false, "Could not save user \"" + uinfo_user(user) + "\" - the disk may be full"};
}

bool gives_full_name(const value_list& values) {
    return std::ranges::find(values, "name", &named_value::name) != values.end();
}

user_result change_account(const Uinf& stored, const value_list& values) {
    Uinf user = stored;
    if (refusal fault = set_values(user, values)) return {false, *fault};
    user_keep_full_name(user, stored, gives_full_name(values));
    if (!uinfo_save(user, true)) return not_saved(user);
    join_groups(user, values);
    return {true};
}

user_result create_account(const value_list& values) {
    Uinf trial;  // so that no id is spent on a user who is refused
    if (refusal fault = set_values(trial, values)) return {false, *fault};
    const std::string &name = uinfo_user(trial), &password = uinfo_gets(trial, user_text::pass);
    if (user_result valid = uinfo_check_name(trial); !valid.ok) return valid;
    if (user_result valid = user_password_valid(password); !valid.ok) return valid;

    // Two addresses can read alike as names of accounts. This one belongs to the other.
    if (user_name_is_taken(name)) return {false, "The user name \"" + name + "\" is taken"};

    const bool created = user_create3(name, password.empty() ? external_password : password, false, false);
    Uinf* user = created ? uinfo_find_name(host_id(), name) : nullptr;
    if (!user) return not_saved(trial);
    const auto is_further = [](const named_value& given) { return given.name != "user" && given.name != "pass"; };
    const user_result result =
        std::ranges::any_of(values, is_further) ? change_account(*user, values) : user_result{true};
    user_create_finish(*user);
    return result;
}

// Counts the line in `done`; false, with the reason there, when it is refused.
bool import_line(std::string_view line, bool update, user_import& done) {
    const value_list values = split_values(line);
    const auto name = std::ranges::find(values, "user", &named_value::name);
    if (name == values.end()) {
        done.reason = "It has no user=\"...\"";
        return false;
    }
    const Uinf* stored = user_find_login(name->value);
    if (stored && !update) return true;
    const user_result result = stored ? change_account(*stored, values) : create_account(values);
    if (result.ok) ++(stored ? done.modified : done.added);
    done.reason = result.text;
    return result.ok;
}

bool is_comment(std::string_view line) {
    line = str_trim_left(line);
    return line.empty() || line.starts_with('#');
}

// Any group with administrators' rights; one is made when there is none. 0 on failure.
int administrators_group() {
    int highest = 0;
    for (const Uinf* group : user_permissions_get_list()) {
        if (uinfo_getf(group, user_flag::root)) return group->uid;
        highest = std::max(highest, group->uid);
    }
    Uinf* group = user_pgroup_find_or_create(highest + 1);
    if (!group) return 0;
    uinfo_sets(*group, user_text::display, "Administrators");
    uinfo_setf(*group, user_flag::root, true);
    return user_pgroups_save() ? highest + 1 : 0;
}

// ---- An external program's word

// A program speaks about the user who logs in: it cannot make him another one.
void set_authent_value(Uinf& user, const named_value& given, flag_truth truth) {
    const std::string& name = given.name;
    if (name == "hid" || name == "uid" || name == "user") return;
    const std::optional<int> group = name == "permissions" ? pgroup_named(given.value) : std::nullopt;
    uinfo_set2(user, name, group ? std::to_string(*group) : given.value, truth);
}

const value_list* translated(const named_value& given) {
    for (const translation& each : auth_translations)
        if (each.given.name == given.name && each.given.value == given.value) return &each.meant;
    return nullptr;
}

// ---- Many users, for tests

bool is_name_free(const Uinf& user) {
    return !uinfo_find_name(host_id(), uinfo_user(user));
}

Uinf* create_first_of_bulk(const std::string& name) {
    Uinf user;
    uinfo_sets(user, user_text::user, name);
    if (!uinfo_check_name(user).ok || !is_name_free(user) || !user_create(uinfo_user(user))) {
        imsg("Failed to create user %s\n", uinfo_user(user).c_str());
        return nullptr;
    }
    Uinf* created = uinfo_find_name(host_id(), uinfo_user(user));
    if (!created) imsg("Failed to load user %s\n", uinfo_user(user).c_str());
    return created;
}

}  // namespace

user_membership_value::user_membership_value(std::string_view name, join_function join) {
    memberships().emplace(name, join);
}

user_result user_add_one_do(std::string_view name, std::string_view password) {
    const value_list values = {{"user", std::string(name)}, {"pass", std::string(password)}};
    const Uinf* stored = user_find_login(name);
    const user_result result = stored ? change_account(*stored, values) : create_account(values);
    if (!result.ok) return result;
    return {true, str_format(stored ? "Changed the password of user \"%s\"" : "Created user \"%s\"",
                             str_lower(name).c_str())};
}

bool user_make_admin(std::string_view name) {
    const Uinf* stored = user_find_login(name);
    if (!stored || uinfo_is_guest(stored)) return false;
    Uinf user = *stored;
    uinfo_setf(user, user_flag::root, true);
    // His own flag counts only while no group decides for him.
    if (!uinfo_getf(user_get_pgroup(user), user_flag::root)) {
        const int group = administrators_group();
        if (group == 0) return false;
        uinfo_seti(user, user_int::permissions, group);
    }
    return uinfo_save(user, true);
}

turn_work user_add_do(const std::string& file, bool update, std::function<void(const user_import&)> done) {
    const std::string path = file.starts_with('/') ? file : file_root(file.empty() ? "add_users.txt" : file);
    const auto lines = std::make_shared<line_reader>(path);
    return [=, result = user_import(), number = 0](const turn& now) mutable {
        while (const auto line = lines->next()) {
            number++;
            if (!is_comment(*line) && !import_line(*line, update, result)) {
                result.reason = str_format("Stopped at line %d of %s, after adding %d and modifying %d users: %s",
                                           number, path.c_str(), result.added, result.modified, result.reason.c_str());
                done(result);
                return false;
            }
            if (now.is_over()) return true;
        }
        result.ok = lines->is_open() && !lines->failed();
        if (!result.ok) result.reason = "Could not read " + path;
        done(result);
        return false;
    };
}

int uinfo_add_bulk(const std::string& prefix, int count, int cycle, bool finish) {
    constexpr int users_between_vars_saves = 100;
    const int users_between_reports = finish ? 50 : 300;

    Uinf* first = create_first_of_bulk(str_lower(prefix) + "0");
    if (!first) return 0;
    if (finish) user_create_finish(*first);
    Uinf user = *first;
    uinfo_setf(user, user_flag::root, false);  // which the first has when he is the first of the server

    pmsg("Adding bulk users (%s,%d,%d,%d):\n", prefix.c_str(), count, cycle, finish);
    int made = 1;
    for (; made < count; made++) {
        if (made % users_between_reports == 0) pmsg("Added %d users\n", made);
        if (made % users_between_vars_saves == 0) vars_save();
        const std::string name = prefix + std::to_string(made);
        uinfo_sets(user, user_text::user, str_lower(name));
        uinfo_sets(user, user_text::display, name);
        uinfo_sets(user, user_text::name, str_format("%s%d n%d", prefix.c_str(), made % std::max(cycle, 1), made));
        if (!is_name_free(user)) break;
        user.uid = ++vars.last_uid;  // should we die before it is saved, the loader raises it
        user.file_pos = user.line_size = 0;
        if (!uinfo_write_to_disk(user)) break;
        Uinf& added = uinfo_hash_add(user);
        if (finish) user_create_finish(added);
    }
    vars_save();
    if (made < count) imsg("Failed to create user %s\n", uinfo_user(user).c_str());
    pmsg("Finished adding bulk users (%s,%d,%d,%d):\n", prefix.c_str(), made, cycle, finish);
    return made;
}

void user_parse_authent_values(Uinf& u, std::string_view reply) {
    const Uinf before = u;
    value_list applied;
    const auto apply = [&](const named_value& given, flag_truth truth) {
        set_authent_value(u, given, truth);
        applied.push_back(given);
    };
    for (const named_value& given : split_values(reply)) {
        if (const value_list* meant = translated(given))
            for (const named_value& each : *meant) apply(each, flag_truth::letters);
        else
            apply({std::string(uinfo_ext_auth_translate_ext_name(given.name)), given.value}, flag_truth::external);
    }
    user_keep_full_name(u, before, gives_full_name(applied));
    const auto differs = [&](const user_field& field) {
        return uinfo_field_text(u, field) != uinfo_field_text(before, field);
    };
    const bool has_changed = u.flags2 != before.flags2 || std::ranges::any_of(user_fields(), differs);
    if (has_changed && !uinfo_save(u, true))
        emsg("Could not save what the authentication program says about user %d\n", u.uid);
    join_groups(u, applied);
}

void user_auth_translate_init() {
    user_auth_translate_free();
    std::optional<named_value> given;
    for (line_reader lines(file_root("auth_groups.txt")); const auto line = lines.next();) {
        if (is_comment(*line)) continue;
        if (given) {
            auth_translations.push_back({*given, split_values(*line)});
            given.reset();
        } else {
            const text_halves parts = str_cut(str_trim(*line), '=');
            given = {std::string(parts.before), std::string(str_trim(parts.after, "\""))};
        }
    }
}

void user_auth_translate_free() {
    auth_translations.clear();
}
