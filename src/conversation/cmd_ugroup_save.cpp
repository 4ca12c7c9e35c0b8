// Saving a user group: its settings, the rows of its members and its owner in one pass; and adding chosen users.
#include <algorithm>

#include "account/cmd_search.h"
#include "account/outcome.h"
#include "base/disk_use.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "conversation/cmd_ugroup.h"
#include "core/kalto_alert.h"
#include "hosts/hosts.h"
#include "user_groups/ugroup_rights.h"
#include "user_groups/ugroup_sync.h"
#include "users/friends.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr const char* not_in_names = "<>\";\\,";

// A group as it is stored, and as the request makes it.
struct ugroup_edit {
    ugroup was;
    umember_list before;
    bool admin;
    ugroup group = was;
    umember_list list = before;
    bool manages = cur.user.isroot || umember_can_change_ugroup(umember_find_me(before));
    bool showing = admin || cur.is_zelvik_client || form_def("showing_advanced_options");
};

// ---- The form

struct member_row {
    int hid, uid;
    std::string display;
    uint32_t given = 0, on = 0;  // the flags of which it says something, and what
};

bool names_a_member(const member_row& row) {
    if (row.uid == outside_uid) return !row.display.empty();
    return row.uid == umember_default_uid ? row.hid == host_id() : row.hid > 0 && row.uid > 0;
}

// "hid:uid:011000000:display"
std::optional<member_row> client_row(std::string_view value) {
    const text_halves hid = str_cut(value, ':'), uid = str_cut(hid.after, ':'), rights = str_cut(uid.after, ':');
    if (!rights.found) return {};
    member_row row{str_to_int(hid.before), str_to_int(uid.before), std::string(rights.after)};
    for (size_t n = 0; const umember_field& field : umember_fields) {
        row.given |= field.flag;
        if (n < rights.before.size() && rights.before[n++] == '1') row.on |= field.flag;
    }
    return row;
}

member_row numbered_row(int n) {
    member_row row{str_to_int(form_findi("c_hid", n)), str_to_int(form_findi("c_uid", n)), form_findi("c_display", n)};
    // The list of friends has a name and an address for one who is no user.
    if (const std::string& address = form_findi("c_email", n); row.uid == outside_uid && !address.empty())
        row.display = address == row.display ? address : lib_format_email(row.display, address);
    for (const umember_field& field : umember_fields) {
        const std::string& value = form_findi(field.name, n);
        if (!value.empty() || !cur.is_zelvik_client) row.given |= field.flag;
        if (!value.empty() && value[0] != '0') row.on |= field.flag;
    }
    return row;
}

// Of our users only those who have an account, of others those of a server that we know, and who is in the group from
// when that was so.
bool can_be_in(const umember_list& list, const member_row& row) {
    const bool is_ours = row.hid == host_id();
    const bool is_there = row.uid <= 0 || (is_ours ? uinfo_find(row.hid, row.uid) != nullptr : hosts_exists(row.hid));
    return names_a_member(row) && (is_there || list.find(row.hid, row.uid, row.display));
}

std::vector<member_row> form_rows(const umember_list& list) {
    std::vector<member_row> rows;
    for (const tpl_list* fields : {&query_vars(), &form_vars()})
        tpl_list_each(*fields, [&](const tpl_entry& field) {
            if (field.name.starts_with("c_i_")) rows.push_back(numbered_row(str_to_int(field.name.substr(4))));
            if (field.name.starts_with("mv_"))
                if (std::optional<member_row> row = client_row(field.value)) rows.push_back(std::move(*row));
        });
    std::erase_if(rows, [&](const member_row& row) { return !can_be_in(list, row); });
    return rows;
}

struct setting_field {
    uint32_t flag;
    const char* name;
    const char* marker = nullptr;  // without this field the flag stays as it is
};

constexpr setting_field setting_fields[] = {
    {ugroup_flag::non_members_can_find, "non_members_can_find"},
    {ugroup_flag::is_auto_sub, "is_auto_sub"},
    {ugroup_flag::is_add_friends, "add_friends", "is_add_friends"},
    {ugroup_flag::is_restricted_communication, "restricted_communication", "is_restricted_communication"},
};

void take_settings(ugroup_edit& edit) {
    edit.group.name = stringwidth(form_find("ugroup_name"), ugroup_max_name);
    const uint32_t changeable = edit.showing ? ugroup_changeable(edit.group, edit.manages) : 0;
    for (const setting_field& field : setting_fields)
        if ((changeable & field.flag) && (!field.marker || form_def(field.marker)))
            edit.group.flags = with_flags(edit.group.flags, field.flag, form_def(field.name));
}

void take_rows(ugroup_edit& edit) {
    const uint32_t default_flags = umember_default_flags(edit.before);
    const uint32_t shown = edit.showing ? ~0u : umember_flag::receive | umember_flag::deleted;
    for (const member_row& row : form_rows(edit.list)) {
        const umember* known = edit.list.find(row.hid, row.uid, row.display);
        if (!edit.manages && (!known || known != umember_find_me(edit.list))) continue;
        const umember member = known ? *known : umember_create(row.hid, row.uid, row.display, default_flags);
        const uint32_t taken = row.given & shown & umember_changeable(edit.group, member, edit.manages);
        umembers_set(edit.list, row.hid, row.uid, row.display, (member.flags & ~taken) | (row.on & taken), false);
    }
}

// A group speaks with its owner's rights and counts among his: nobody is given one by a stranger.
bool may_hand_over_to(int uid) {
    return cur.user.isroot || uid == cur.user.uid || user_is_friend(uid, host_id(), cur.user.uid, "");
}

refusal take_owner(ugroup_edit& edit) {
    const int uid = form_find_int("change_creator");
    if (!edit.manages || !cur.user.local || uid <= 0) return {};
    const umember* heir = edit.list.find(host_id(), uid);
    if (!heir || (heir->flags & umember_flag::deleted)) return lang_get("New owner must be an existing member");
    if (uid != edit.group.creator && !may_hand_over_to(uid))
        return lang_get("Only somebody who has you among his friends can become the owner");
    // It has made friends in the name of the old owner. Whether it does so in his is for him to say.
    if (uid != edit.group.creator && !cur.user.isroot) edit.group.flags &= ~ugroup_flag::is_add_friends;
    edit.group.creator = uid;
    umembers_set(edit.list, host_id(), uid, std::string(heir->display), heir->flags | umember_flag::of_creator, false);
    return {};
}

// ---- Checks and storing

int64_t stored_bytes(const umember_list& list) {
    constexpr int64_t numbers_bytes = 20;
    int64_t sum = 0;
    for (const umember& member : list)
        if (!(member.flags & umember_flag::deleted)) sum += numbers_bytes + std::ssize(member.display);
    return sum;
}

// The groups that he sees or finds stand in a list of his own.
bool lists_the_group(const umember* member) {
    return member && member->hid == host_id() && member->uid > 0 && !(member->flags & umember_flag::deleted) &&
           (member->flags & (umember_flag::can_see | umember_flag::can_find));
}

// Lists that do not grow are always saved, so that members can leave while the disk is full.
refusal check_disk(const ugroup_edit& edit) {
    int64_t growth = stored_bytes(edit.list) - stored_bytes(edit.before);
    for (const umember& member : edit.list)
        if (lists_the_group(&member) && !lists_the_group(edit.before.find(member.hid, member.uid)))
            growth += disk_block_bytes;
    if (edit.group.ugid != 0 && growth <= 0) return {};
    return kalto_disk_refusal(std::max<int64_t>(growth, 0));
}

refusal check_size(const ugroup_edit& edit) {
    const auto stays = [](const umember& member) { return !(member.flags & umember_flag::deleted); };
    if (size_t(std::ranges::count_if(edit.list, stays)) <= ugroup_max_members) return {};
    return lang_stringf("The user group is too large. Maximum allowed is %d", int(ugroup_max_members));
}

refusal check_edit(const ugroup_edit& edit) {
    const std::string& name = edit.group.name;
    if (refusal why = check_disk(edit)) return why;
    if (edit.group.ugid == 0 && !edit.admin && !user_change_num_ugroups(cur.user.uid, 0))
        return lang_get("You have too many existing user groups");
    if (name.empty()) return lang_get("Must specify a name");
    // A line end would write a line of the namer's choice into every member's own list.
    const bool has_control = std::ranges::any_of(name, [](unsigned char c) { return c < ' ' || c == 0x7f; });
    if (name.size() < 2 || has_control || name.find_first_of(not_in_names) != name.npos) {
        if (cur.is_zelvik_client) return lang_stringf("Invalid name. It must not contain any of \"%s\"", not_in_names);
        if (name.size() < 2) return lang_get("A name needs at least two letters.");
        return lang_get("A name cannot hold quotation marks, commas, semicolons, backslashes, < or >.");
    }
    return check_size(edit);
}

bool is_known_to_others(const ugroup_edit& edit) {
    const auto knows = [&](const umember& member) {
        const bool is_owner = member.hid == host_id() && member.uid > 0 && member.uid == edit.group.creator;
        return !is_owner && !(member.flags & umember_flag::deleted) &&
               (member.flags & (umember_flag::can_find | umember_flag::can_see));
    };
    return (edit.group.flags & ugroup_flag::non_members_can_find) || std::ranges::any_of(edit.list, knows);
}

// Marks those who are to hear of the save. The members of a private group do not know of it.
void mark_whom_to_tell(ugroup_edit& edit) {
    const bool is_public = edit.group.flags & ugroup_flag::is_public;
    const bool others_know = is_public || (edit.was.flags & ugroup_flag::is_public);
    const umember* me = umember_find_me(edit.list);
    for (umember& member : edit.list) {
        if (!(member.flags & umember_flag::changed) && &member != me && edit.group.name == edit.was.name) continue;
        member.flags = with_flags(member.flags, umember_flag::personal, &member == me && !is_public && edit.manages);
        member.flags = with_flags(member.flags, umember_flag::changed, others_know || &member == me);
    }
}

// The members first: without its record, a new group's list is nobody's.
bool store(ugroup_edit& edit) {
    const bool is_new = edit.group.ugid == 0;
    if (is_new && (edit.group.ugid = ugroup_next_id()) == 0) return false;
    if (!umembers_save(edit.group.ugid, edit.list) || !ugroup_add(edit.group)) {
        if (is_new) edit.group.ugid = 0;
        return false;
    }
    if (is_new || edit.group.creator != edit.was.creator) user_change_num_ugroups(edit.group.creator, 1);
    if (!is_new && edit.group.creator != edit.was.creator) user_change_num_ugroups(edit.was.creator, -1);
    ugroup_queue_restrictions(edit.was, edit.before, edit.group, edit.list);
    for (const umember& member : edit.list)
        if (member.flags & umember_flag::changed) ugroup_queue_tell(edit.group, member);
    return true;
}

refusal save_do(ugroup_edit& edit) {
    if (edit.manages) take_settings(edit);
    take_rows(edit);
    // When the setting has just been switched on, all receivers are new to each other.
    const bool were_friends = edit.was.flags & ugroup_flag::is_add_friends;
    const bool can_be_friends =
        ugroup_queue_friends(edit.group, were_friends ? edit.before : umember_list(), edit.list);
    // One that has outgrown the setting goes on taking members, though those become nobody's friends.
    const refusal too_many =
        can_be_friends || were_friends || !edit.manages ? refusal() : ugroup_friends_refusal(edit.group, edit.list);

    const refusal no_owner = take_owner(edit);
    if (refusal why = check_edit(edit)) return why;
    if (no_owner) return no_owner;
    if (too_many) return too_many;
    if (edit.manages) edit.group.flags = with_flags(edit.group.flags, ugroup_flag::is_public, is_known_to_others(edit));
    mark_whom_to_tell(edit);
    return outcome_unless_saved(store(edit));
}

// Nothing, and answered, when there is no such group or he may not make one.
std::optional<ugroup_edit> begin_edit(chan& c, bool admin) {
    const auto refuse = [&](const std::string& text) {
        return cmd_ugroup_message(c, false, admin, text), std::nullopt;
    };
    const int ugid = form_find_int("ugid");
    if (ugid > 0) {
        const ugroup* group = ugroup_get(ugid);
        if (!group) return refuse(lang_stringf("That user group no longer exists (%d)", ugid));
        if (const umember_list* list = ugroup_members_get(ugid)) return ugroup_edit{*group, *list, admin};
        // Whoever begins a lost list anew is the group's owner in it.
        if (!cur.user.isroot && !(cur.user.local && cur.user.uid == group->creator))
            return refuse(lang_stringf("No such user group (%d)", ugid));
        return ugroup_edit{*group, ugroup_create_temp_members(cur.user.hid, cur.user.uid, cur.user.display), admin};
    }
    if (!admin && !(cur.user.local && user_can_create_ugroups(cur.user.inf)))
        return refuse(lang_get("You aren't allowed to create user groups"));
    ugroup group = ugroup_create_temp("");
    group.creator = cur.user.uid;
    return ugroup_edit{group, ugroup_create_temp_members(cur.user.hid, cur.user.uid, cur.user.display), admin};
}

// ---- What follows the save

// These two give the name as the form has it: whoever saves may be a stranger, who is not to learn the stored one.

void pick_members(chan& c, int ugid, bool among_friends, bool admin) {
    tpl_set("add_umembers", "true");
    tpl_set("add_either_members", "true");
    tpl_set_int("ugid", ugid);
    tpl_set("group_title", form_find("ugroup_name"));
    tpl_set("group_name", form_find("ugroup_name"));
    if (among_friends) return cmd_search_friends(c);
    r_search_user(c, true, admin);
}

void answer_save(chan& c, int ugid, const std::string& action, bool admin) {
    if (action == "cmd_ugroup_add_others" || action == "cmd_ugroup_add_friends")
        pick_members(c, ugid, action == "cmd_ugroup_add_friends", admin);
    else if (!ugroup_get(ugid))
        cmd_ugroup_message(c, true, admin,
                           lang_stringf("User Group %s has been deleted", form_find("ugroup_name").c_str()));
    else if (cur.is_zelvik_client)
        cmd_okf(true, "%d", ugid);
    else
        cmd_ugroup_show(c, ugid, true, admin);
}

const command_table commands{
    {chain::any_user, 101, "cmd_ugroup_save", match::either, [](chan& c) { cmd_ugroup_save(c, false); },
     sent_from::own_form},
};

}  // namespace

void cmd_ugroup_save(chan& c, bool admin) {
    if (!admin && !ugroup_feature_check()) return;
    std::optional<ugroup_edit> edit = begin_edit(c, admin);
    if (!edit) return;
    const std::string action = form_find(admin ? "cmd_ugroup_save_admin" : "cmd_ugroup_save");
    refusal why = save_do(*edit);
    if (!why && action == "cmd_ugroup_delete" && edit->manages)
        why = outcome_unless_saved(ugroup_delete(edit->group.ugid));
    if (!why)
        return cmd_change_in_turns(c, ugroup_work_queue, [&c, ugid = edit->group.ugid, action, admin] {
            answer_save(c, ugid, action, admin);
        });

    turns_begin(ugroup_work_queue);
    if (cur.is_zelvik_client) return cmd_ok(false, *why);
    tpl_set("message", *why);
    cmd_ugroup(c, edit->group, edit->list, false, admin);
}

void r_ugroup_adding(chan& c, bool admin) {
    if (!admin && !ugroup_feature_check()) return;
    const int ugid = form_find_int("ugid");
    const ugroup* group = ugroup_get(ugid);
    const umember_list* stored = group ? ugroup_members_get(ugid) : nullptr;
    if (!stored) return cmd_ugroup_message(c, false, admin, lang_stringf("Can't find user group %d", ugid));
    ugroup_edit edit{*group, *stored, admin};
    if (!edit.manages)
        return cmd_ugroup_message(c, false, admin, lang_get("You are not allowed to add members to that user group"));

    const std::vector<member_row> rows = form_rows(edit.list);
    for (const member_row& row : rows)
        umembers_set(edit.list, row.hid, row.uid, row.display, umember_default_flags(edit.before), true);
    for (const auto check : {check_disk, check_size})
        if (refusal why = check(edit)) return cmd_ugroup_message(c, false, admin, *why);
    ugroup_queue_friends(edit.group, edit.before, edit.list);
    if (!umembers_save(ugid, edit.list)) {
        turns_begin(ugroup_work_queue);
        return cmd_ugroup_message(c, false, admin, outcome_not_saved().text);
    }
    ugroup_queue_restrictions(edit.group, edit.before, edit.group, edit.list);
    for (const member_row& row : rows)
        if (row.uid > 0 && (edit.group.flags & ugroup_flag::is_public))
            ugroup_queue_tell(edit.group, *edit.list.find(row.hid, row.uid));
    cmd_change_in_turns(c, ugroup_work_queue, [&c, ugid, admin] { cmd_ugroup_show(c, ugid, true, admin); });
}
