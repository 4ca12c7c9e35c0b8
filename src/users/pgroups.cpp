#include "users/pgroups.h"

#include <algorithm>
#include <list>

#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "users/user_fields.h"
#include "users/user_line.h"

namespace {

constexpr std::string_view version_line = "100\n";
constexpr std::string_view last_id_mark = "#last_id ";

std::list<Uinf> groups;
bool unreadable = false;  // the file may hold groups that we do not know, and users their ids
int last_id = 0;          // the highest that a group has ever had

std::string groups_path() {
    return file_root("permission_groups.dat");
}

const Uinf* default_group() {
    for (const Uinf& group : groups)
        if (uinfo_getf(group, user_flag::is_default)) return &group;
    return nullptr;
}

}  // namespace

void user_pgroups_load() {
    std::list<Uinf> loaded;
    line_reader lines(groups_path());
    int highest = 0;
    while (const auto line = lines.next()) {
        if (line->starts_with(last_id_mark)) highest = std::max(highest, str_to_int(line->substr(last_id_mark.size())));
        std::optional<Uinf> group = line->starts_with('#') ? std::nullopt : uinfo_parse(*line);
        if (!group || group->uid < 1) continue;
        highest = std::max(highest, group->uid);
        if (loaded.size() < max_pgroups) loaded.push_back(std::move(*group));
    }
    unreadable = lines.failed();
    if (unreadable) return;
    groups = std::move(loaded);
    last_id = highest;
}

bool user_pgroups_save() {
    std::string text(version_line);
    for (const Uinf& group : groups) text += uinfo_to_file(group, false) + '\n';
    if (last_id > 0 && !user_pgroup_find(last_id)) text += std::string(last_id_mark) + std::to_string(last_id) + '\n';
    const bool saved = !unreadable && file_replace(groups_path(), text,
                                                   {.temp_path = file_root("permission_groups.tmp"), .sync = true});
    user_pgroups_load();
    return saved;
}

void user_pgroups_free() {
    groups.clear();
    last_id = 0;
}

std::vector<Uinf*> user_permissions_get_list() {
    std::vector<Uinf*> list;
    for (Uinf& group : groups) list.push_back(&group);
    return list;
}

Uinf* user_pgroup_find(int id) {
    for (Uinf& group : groups)
        if (group.uid == id) return &group;
    return nullptr;
}

int user_pgroup_next_id() {
    return last_id + (last_id < INT32_MAX);
}

int default_pgroup() {
    const Uinf* group = default_group();
    return group ? group->uid : 0;
}

int default_create_invite_pgroup() {
    for (const Uinf& group : groups)
        if (uinfo_getf2(group, user_flag2::internal_auth_user)) return group.uid;
    return default_pgroup();
}

Uinf* user_pgroup_find_or_create(int id) {
    if (Uinf* group = user_pgroup_find(id)) return group;
    if (unreadable || id < 1 || groups.size() >= max_pgroups) return nullptr;
    last_id = std::max(last_id, id);
    return &groups.emplace_back(Uinf{.uid = id});
}

bool user_pgroup_delete(int id) {
    return groups.remove_if([id](const Uinf& group) { return group.uid == id; }) > 0;
}

void user_pgroup_set_default(int id) {
    for (Uinf& group : groups) uinfo_setf(group, user_flag::is_default, group.uid == id);
}

void user_pgroup_set_default2(int id) {
    for (Uinf& group : groups) uinfo_setf2(group, user_flag2::internal_auth_user, group.uid == id);
}

maybe_user user_get_pgroup(maybe_user u) {
    const Uinf* group = uinfo_is_local(u) ? user_pgroup_find(uinfo_geti(u, user_int::permissions)) : nullptr;
    if (!group) group = default_group();
    return group ? maybe_user(group) : u;
}

void uinfo_copy_permissions(const Uinf& from, Uinf& to) {
    for (const user_field& field : user_fields())
        if (field.def->pgroup) uinfo_field_set(to, field, uinfo_field_text(from, field));
    uinfo_seti(to, user_int::permissions, uinfo_geti(from, user_int::permissions));
}
