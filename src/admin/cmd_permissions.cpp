#include "admin/cmd_permissions.h"

#include <algorithm>

#include "account/account_form.h"
#include "account/outcome.h"
#include "admin/cmd_config.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "users/current_user.h"
#include "users/pgroups.h"
#include "users/user_check.h"
#include "users/user_fields.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr const char* clients_new_quota = "10 MB";

// The site's field definitions decide which flags these are.
std::vector<user_field> permission_flags() {
    std::vector<user_field> flags;
    for (const user_field& field : user_fields()) {
        const bool is_flag = field.kind == field_kind::flag || field.kind == field_kind::flag2;
        const user_field_def& def = *field.def;
        if (is_flag && def.pgroup && def.usage != field_usage::unused && def.change != field_change::server)
            flags.push_back(field);
    }
    return flags;
}

bool has_flag(const Uinf& group, const user_field& flag) {
    return uinfo_field_text(group, flag) == "1";
}

bool is_default(const Uinf& group) {
    return uinfo_getf(group, user_flag::is_default);
}

bool is_invitation_default(const Uinf& group) {
    return uinfo_getf2(group, user_flag2::internal_auth_user);
}

// The groups, and behind them an empty one with the next id.
std::vector<Uinf> groups_and_a_new_one() {
    std::vector<Uinf> groups;
    for (const Uinf* group : user_permissions_get_list()) groups.push_back(*group);
    groups.push_back({.uid = user_pgroup_next_id()});
    return groups;
}

// ---- The page. Ours takes the flags as rows; the ready-made cells are for a site that wants one broad table.

void set_columns(const std::vector<user_field>& flags) {
    std::string headers, help;
    for (const user_field& flag : flags) {
        const std::string title = lib_html_encode(user_field_title(*flag.def));
        str_appendf(headers, "<th>%s</th>\n", title.c_str());
        str_appendf(help, "<b>%s</b> - %s<br>\n", title.c_str(), lib_html_encode(lang_oget(flag.def->help)).c_str());
    }
    tpl_set("other_column_headers", headers);
    tpl_set("column_help", help);
}

std::string flag_cells(const Uinf& group, int row, const std::vector<user_field>& flags) {
    std::string cells;
    for (const user_field& flag : flags)
        str_appendf(cells, "<td><input type=\"checkbox\" %s name=\"c_%s_%d\" value=\"ON\"></td>\n",
                    has_flag(group, flag) ? "checked" : "", std::string(flag.def->name).c_str(), row);
    return cells;
}

void show_flags(const Uinf& group, std::vector<user_field> flags) {
    std::ranges::stable_sort(flags, {}, [](const user_field& flag) { return flag.def->order; });
    for (const user_field& flag : flags) {
        tpl_set("flag_name", flag.def->name);
        tpl_set("flag_title", user_field_title(*flag.def));
        tpl_set("flag_help", lang_oget(flag.def->help));
        tpl_set_on("flag_is_on", has_flag(group, flag));
        tpl_show_cb();
    }
}

void cmd_get_permissions_cb() {
    const std::vector<user_field> flags = permission_flags();
    const std::vector<Uinf> groups = groups_and_a_new_one();
    int row = 0;
    for (const Uinf& group : groups) {
        tpl_set_int("c_i", row);
        tpl_set_int("uid", group.uid);
        tpl_set("name", uinfo_display(group));
        tpl_set("quota", uinfo_gets(group, user_text::quota));
        tpl_set_checked("default", is_default(group));
        tpl_set_checked("default2", is_invitation_default(group));
        tpl_set_on("is_existing", &group != &groups.back());
        tpl_set("other_columns", flag_cells(group, row++, flags));
        tpl_set_callback1([&] { show_flags(group, flags); });
        tpl_show_cb();
    }
    tpl_set_callback1({});
}

void print_client_group(const Uinf& group, const std::vector<user_field>& flags) {
    hprintf("pg %s\r\npg_default %d\r\npg_default2 %d\r\npg_quota %s\r\n", uinfo_display(group).c_str(),
            is_default(group), is_invitation_default(group), uinfo_gets(group, user_text::quota).c_str());
    for (const user_field& flag : flags)
        hprintf("pg_cb %s %d\r\n", std::string(flag.def->name).c_str(), has_flag(group, flag));
    hprintf("pg_id %d\r\n", group.uid);
}

void cmd_get_permissions_zk() {
    // clang-format off
    const char* help = lang_get("This page is used for management of user permissions.  Permission Groups let you setup groups of permissions, and each user can be set to belong to one permission group from which all of their permissions are taken from. In this way you can update the permissions of all users or groups of users by changing a single value here. If the permission group for any user is set to \"None\", then you can assign the permissions for just that user manually.\n\nNewly created users use the default permission group. There can be only one default permission group. To assign all existing users to a permission group, use the manager command \"Make All Existing Users Use Default Permission Group\".\n\nNote that no matter what permission group the first user is assigned to, they will always have administrator permissions unless you disable the first_user_admin setting.");
    // clang-format on
    cmd_hprint_success();
    hprintf("top_help %s\r\n", lib_string_encode(help).c_str());
    const std::vector<user_field> flags = permission_flags();
    for (const user_field& flag : flags)
        hprintf("cb %s %s\r\n", std::string(flag.def->name).c_str(), user_field_title(*flag.def).c_str());
    std::vector<Uinf> groups = groups_and_a_new_one();
    uinfo_sets(groups.back(), user_text::display, lang_get("Create New Permission Group"));
    uinfo_sets(groups.back(), user_text::quota, clients_new_quota);
    for (const Uinf& group : groups) print_client_group(group, flags);
}

void cmd_get_permissions(chan&) {
    if (!cmd_admin_page_check()) return;
    if (cur.is_zelvik_client) return cmd_get_permissions_zk();
    set_columns(permission_flags());
    tpl_set_callback(cmd_get_permissions_cb);
    tpl_set_on("is_pgroups_page", true);
    tpl_show2("permission_groups.htm");
}

// ---- Saving

bool row_has(std::string_view field, int row) {
    return !form_findi(field, row).empty();
}

// The group that the row describes; null when there is none any more, or none yet.
const Uinf* take_row(int row, const std::vector<user_field>& flags) {
    const int id = str_to_int(form_findi("c_uid", row));
    if (row_has("c_delete", row)) {
        user_pgroup_delete(id);
        return nullptr;
    }
    const std::string name = account_clean_text(form_findi("c_name", row));
    Uinf* group = name.empty() ? user_pgroup_find(id) : user_pgroup_find_or_create(id);
    if (!group) return nullptr;
    uinfo_sets(*group, user_text::display, name);
    uinfo_sets(*group, user_text::quota, account_clean_text(form_findi("c_quota", row)));
    for (const user_field& flag : flags)
        uinfo_field_set(*group, flag, row_has("c_" + std::string(flag.def->name), row) ? "1" : "0");
    return group;
}

user_result quotas_valid() {
    for (const int row : form_row_numbers()) {
        const Uinf* group = user_pgroup_find(str_to_int(form_findi("c_uid", row)));
        const std::string before = group ? uinfo_gets(*group, user_text::quota) : "";
        const user_result valid = user_quota_valid(account_clean_text(form_findi("c_quota", row)), before);
        if (!valid.ok && !row_has("c_delete", row)) return valid;
    }
    return {true};
}

void cmd_set_permissions(chan& c) {
    if (!cmd_admin_page_check()) return;
    if (const user_result valid = quotas_valid(); !valid.ok) return outcome_answer(valid);
    const std::vector<user_field> flags = permission_flags();
    int default_id = 0, invitation_id = 0;
    for (const int row : form_row_numbers()) {
        const Uinf* group = take_row(row, flags);
        if (group && row_has("c_default", row)) default_id = group->uid;
        if (group && row_has("c_default2", row)) invitation_id = group->uid;
    }
    user_pgroup_set_default(default_id);
    user_pgroup_set_default2(invitation_id);
    if (!user_pgroups_save()) return outcome_answer(outcome_not_saved());
    gmsg({log_id::users, log_id::actions}, "%s changed the permission groups\n", cmd_cur_user().c_str());
    tpl_set("message", lang_get("Permission Groups Successfully Saved"));
    cmd_get_permissions(c);
}

// ---- The default group's quota, on the configuration pages

Uinf* group_with_sent_quota() {
    return form_value_specified("is_default_permission_quota") ? user_pgroup_find(default_pgroup()) : nullptr;
}

std::string sent_default_quota() {
    return account_clean_text(form_find("default_permission_quota"));
}

const command_table commands{
    {chain::local_user, 11, "cmd_set_permissions", match::either, cmd_set_permissions},
    {chain::local_user, 13, "cmd_get_permissions", match::either, cmd_get_permissions, sent_from::any_page},
};

}  // namespace

void cmd_tpl_set_default_permissions() {
    const Uinf* group = user_pgroup_find(default_pgroup());
    tpl_set_on("has_default_pgroup", group);
    if (group) tpl_set("default_permission_quota", uinfo_gets(group, user_text::quota));
}

refusal cmd_check_default_permissions() {
    const Uinf* group = group_with_sent_quota();
    if (!group) return std::nullopt;
    const user_result valid = user_quota_valid(sent_default_quota(), uinfo_gets(*group, user_text::quota));
    return valid.ok ? std::nullopt : refusal(valid.text);
}

// Saved at once: the next reload reads the groups from their file.
bool cmd_set_default_permissions() {
    Uinf* group = group_with_sent_quota();
    return !group || !uinfo_sets(*group, user_text::quota, sent_default_quota()) || user_pgroups_save();
}
