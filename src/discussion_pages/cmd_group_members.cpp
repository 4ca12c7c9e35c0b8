#include "discussion_pages/cmd_group_members.h"

#include <algorithm>
#include <functional>
#include <memory>

#include "account/cmd_search.h"
#include "account/cmd_user.h"
#include "account/outcome.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/reserved_ids.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "discussion_pages/article_list.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_new.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "discussions/sub.h"
#include "messages/cmd_msg.h"
#include "users/friends.h"
#include "users/rooms.h"
#include "users/user_create.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr int max_page_size = 5000, max_page = 100'000'000;
constexpr size_t max_search_bytes = 1000;

struct member_box {
    const char* variable;
    bool member_struct::*field;
};

// In the order of the desktop client's line.
constexpr member_box member_boxes[] = {
    {"c_ban_checked", &member_struct::banned},    {"c_email_checked", &member_struct::sendmail},
    {"c_post_checked", &member_struct::can_post}, {"c_add_checked", &member_struct::can_add},
    {"c_mod_checked", &member_struct::can_mod},   {"c_moderate_checked", &member_struct::moderator},
    {"c_im_checked", &member_struct::send_im},    {"c_auto_open_checked", &member_struct::auto_open},
};

bool may_change_members(int gid, bool as_admin) {
    return as_admin || member_can_add(gid, cmd_cur_hid(), cmd_cur_uid());
}

// ---- The page

struct members_page {
    int number = 0;  // from 0
    std::vector<member_struct> members;
    bool has_more = false;
};

int cmd_member_page_size() {
    return std::clamp(ini_get_int(setting::members_page_size), 1, max_page_size);
}

// Whoever looks after the members can add whom he likes. So he does not see an address that its user hides from him.
// Of another server's user we know only what he shows everybody, beside the address to which his mails go.
std::string shown_address(const member_struct& member, bool as_admin) {
    if (as_admin || member.uid <= 0) return member.email;
    const Uinf* user = uinfo_find(member.hid, member.uid);
    if (!user) return member.hid == host_id() ? member.email : "";
    return uinfo_email_for(*user, cmd_cur_hid(), cmd_cur_uid());
}

// Only those who look after the members get their addresses.
members_page members_page_from_form(int gid, bool as_admin) {
    const bool with_addresses = may_change_members(gid, as_admin);
    members_page page{std::clamp(form_find_int("page_num"), 0, max_page)};
    const search_words search = cmd_search_start(form_find("search_for"), form_def("match_all"));
    const int64_t first = int64_t(page.number) * cmd_member_page_size(), end = first + cmd_member_page_size();
    int64_t matches = 0;
    const auto is_found = [&](const member_struct& member) {
        if (search.words.empty()) return true;
        const std::string names = member.display + " " + cmd_full_username(member.hid, member.uid) + " ";
        const auto has_words = [&](const std::string& address) { return cmd_search_match(search, names + address); };
        if (has_words("")) return true;
        // What he may see can depend on a list in a file, so that is asked last, and of few.
        return with_addresses && has_words(member.email + " " + user_email(member.hid, member.uid)) &&
               has_words(shown_address(member, as_admin));
    };
    page.members = member_list(gid, [&](const member_struct& member) {
        if (member.temporary || matches > end || !is_found(member)) return false;
        matches++;
        return matches > first && matches <= end;
    });
    page.has_more = matches > end;
    for (member_struct& member : page.members) member.email = with_addresses ? shown_address(member, as_admin) : "";
    return page;
}

void write_for_client(const members_page& page) {
    cmd_hprint_success();
    for (const member_struct& member : page.members) {
        std::string line =
            str_format("gmem %d:%d:%s:%s:%s:", member.hid, member.uid, lib_string_encode(member.display).c_str(),
                       lib_string_encode(member.email).c_str(),
                       lib_string_encode(cmd_full_username(member.hid, member.uid)).c_str());
        for (const member_box& box : member_boxes) line += member.*box.field ? "1:" : "0:";
        hprint(line + "\r\n");
    }
    if (page.has_more) hprintf("next_page %d\r\n", page.number + 1);
}

void show_row(const member_struct& member, int row, bool as_admin) {
    if (member.uid < 1)
        tpl_set("user_ref", "");
    else if (as_admin)
        tpl_set_cmd("user_ref", "admin_user_modify", "&uid=%d", member.uid);
    else
        tpl_set("user_ref", cmd_user_ref(member.hid, member.uid, member.display));
    tpl_set_int("c_i", row);
    tpl_set_int("hid", member.hid);
    tpl_set_int("uid", member.uid);
    tpl_set_on("is_local_member", member.hid == host_id());
    tpl_set("user_display", member.display);
    tpl_set("user_email", member.email);
    tpl_setf("user_info", "%d:%d:%s", member.hid, member.uid, member.display.c_str());
    for (const member_box& box : member_boxes) tpl_set_checked2(box.variable, member.*box.field);
    tpl_show_cb();
    tpl_set_on("didone", true);
}

void set_paging_vars(int gid, const members_page& page, bool as_admin) {
    const std::string words = stringwidth(form_find("search_for"), max_search_bytes);
    const auto set_other_page = [&](const std::string& name, bool exists, int number) {
        tpl_set_if(name, exists, std::to_string(number));
        tpl_set_cmd(name + "_ref", as_admin ? "cmd_admin_group_members" : "r_members",
                    "&gid=%d&page_num=%d&search_for=%s%s", gid, number, ref_encode(words).c_str(),
                    form_def("match_all") ? "&match_all=on" : "");
    };
    set_other_page("previous_page", page.number > 0, page.number - 1);
    set_other_page("next_page", page.has_more, page.number + 1);
    tpl_set_on("is_other_pages", page.number > 0 || page.has_more);
    tpl_set_int("this_page", page.number);
    tpl_set_int("page_num", page.number + 1);
    tpl_set("search_for", words);
    tpl_set_checked("match_all", form_def("match_all"));
    tpl_set_on("is_matching_members", !page.members.empty());
    tpl_set_on("no_members_match", page.members.empty() && !words.empty());
    tpl_set_on("no_members", page.members.empty() && words.empty());
}

void show_members(int gid, bool as_admin) {
    const gdat* group = group_local(gid);
    const bool is_chat = group && group_ischat(*group);
    if (group && !as_admin && !group_check(gid, cmd_group_kind(is_chat), is_chat)) return;
    const members_page page = members_page_from_form(gid, as_admin);
    if (cur.is_zelvik_client && cur.zelvik_client_version >= lib_version_to_int("2.4h")) return write_for_client(page);

    cmd_tpl_set_group_page(gid);
    member_settings(gid, as_admin);
    if (group) {
        tpl_set_on("isgroup", !is_chat);
        tpl_set("group", gdat_just_title(*group));
        tpl_set("group_mod_cmd", is_chat ? "cmd_chat_config" : "cmd_group_mod");
    }
    tpl_set_on("is_admin_members", as_admin);
    tpl_set_on("can_set_auto_open", as_admin || cur.user.isroot);
    tpl_set_on("can_send_email", kalto_allow_outgoing_discussion_email());
    set_paging_vars(gid, page, as_admin);
    tpl_set_callback([&] {
        for (int row = 0; const member_struct& member : page.members) show_row(member, row++, as_admin);
    });
    tpl_show2(as_admin ? "config_members.htm" : "members.htm");
}

// ---- Changing them

struct member_row {
    int hid, uid;
    std::string display, email;
    member_rights rights;  // the boxes, which need not all be his to tick
    group_choices choices;

    member_user user() const { return {hid, uid, display, email}; }
};

// A user of ours has the address that we know, whatever the form says. Who is none has no number of his own, or a form
// could have articles mailed to thousands. Another server's user keeps an address that the form could not show.
member_row member_from_form(int gid, int row, const char* address_field) {
    const auto is_on = [row](const char* field) { return !form_findi(field, row).empty(); };
    member_row member{str_to_int(form_findi("c_hid", row)),
                      str_to_int(form_findi("c_uid", row)),
                      form_findi("c_display", row),
                      form_findi(address_field, row),
                      {.can_post = is_on("c_post"),
                       .can_add = is_on("c_add"),
                       .can_mod = is_on("c_mod"),
                       .banned = is_on("c_ban"),
                       .moderator = is_on("c_moderate")},
                      {is_on("c_email"), is_on("c_im"), is_on("c_auto_open"), is_on("c_del")}};
    if (member.hid == host_id() && member.uid != outside_uid)
        member.email = uinfo_email(uinfo_find(member.hid, member.uid));
    else if (const member_struct* known = member_peek(gid, member.hid, member.uid);
             known && member.uid > 0 && member.email.empty() && shown_address(*known, false).empty())
        member.email = known->email;
    return member;
}

struct member_editor {
    int hid, uid;
    bool as_admin, isroot, is_guest;
    int language;
};

refusal check_world(const gdat& group, const member_row& member) {
    if (member.hid == host_id() || group_isworldwide(group)) return {};
    return lang_get(
        "You can't add non-local users to a discussion group that does not have the 'world-wide' property on.");
}

// A user, or somebody outside. Any other id means something else elsewhere, such as the store of broadcasts; one that
// is in the group can be changed and removed, since an earlier release may have let him in.
refusal check_person(int gid, int hid, int uid) {
    const bool is_user = hid == host_id() ? uinfo_find(hid, uid) != nullptr : uid > 0;
    if (is_user || uid == outside_uid || member_peek(gid, hid, uid)) return {};
    return lang_stringf("No such user (%d:%d)", hid, uid);
}

// A guest is gone before anybody can complain.
refusal check_guest(const gdat& group, const member_row& member, const member_editor& editor) {
    if (!editor.is_guest || member_joined(group.gid, member.hid, member.uid)) return {};
    return lang_get("You aren't allowed to add users to this group");
}

refusal check_row(const gdat& group, const member_row& member, const member_editor& editor) {
    if (refusal why = check_world(group, member)) return why;
    if (refusal why = check_person(group.gid, member.hid, member.uid)) return why;
    if (refusal why = check_guest(group, member, editor)) return why;
    return member_peek(group.gid, member.hid, member.uid) ? std::nullopt : kalto_disk_refusal();
}

// Whoever looks after the members can switch notices off for all, but not on for one who does not want to hear from him
// or from the group.
bool may_switch_on(const member_row& member, const member_struct& before, const member_editor& editor) {
    if (editor.as_admin || editor.isroot || (member.hid == editor.hid && member.uid == editor.uid)) return true;
    const bool is_same = member.uid > 0 || equal_nocase(member.email, before.email);  // people outside share an id
    if (editor.is_guest || (before.declined && is_same)) return false;
    if (member.hid != host_id() || member.uid <= 0) return true;
    const bool is_local = editor.hid == host_id();
    return !user_is_not_accepting(member.uid, editor.hid, editor.uid, "", is_local) &&
           !user_is_ignoring(member.uid, editor.hid, editor.uid, "") &&
           (!is_local || user_can_communicate_with(editor.uid, member.uid));
}

// Nobody can ask whoever is no user of ours whether he wants the mails. So only some get them by somebody else's word.
refusal check_outsiders(const gdat& group, const member_row& member, const member_editor& editor) {
    const auto is_outsider = [](int hid, int uid) { return hid != host_id() || uid <= 0; };
    if (editor.as_admin || editor.isroot || !is_outsider(member.hid, member.uid)) return {};
    int count = 1;
    member_each(group.gid, [&](const member_struct& each) {
        count += each.sendmail && each.is_explicit && is_outsider(each.hid, each.uid);
    });
    const int most = ini_get_int(setting::max_user_email_out);
    return count > most ? refusal(lang_stringf("Too many recipients (%d). Maximum allowed is %d", count, most))
                        : refusal();
}

// His side of the membership, and his place in a room that has been closed to him.
bool follow_record(int gid, int hid, int uid, group_choices choices) {
    if (!member_can_read(gid, hid, uid)) online_leave(gid, hid, uid);
    choices.delete_it |= !member_issub(gid, hid, uid);
    const bool has_account = uid > 0 && (hid != host_id() || uinfo_find(hid, uid));
    return !has_account || sub_do(hid, uid, host_id(), gid, choices);
}

// Nothing as well when the row was to be passed over.
refusal save_row(const gdat& group, const member_row& member, const member_editor& editor) {
    const int gid = group.gid;
    if (refusal why = check_row(group, member, editor)) return why;

    const bool editor_changes_group = editor.as_admin || member_can_mod(gid, editor.hid, editor.uid);
    const bool editor_moderates = editor.as_admin || member_can_moderate(gid, editor.hid, editor.uid);
    const bool is_administrator = member_can_mod(gid, member.hid, member.uid);
    if (!editor_changes_group && is_administrator && member_can_add(gid, member.hid, member.uid)) {
        imsg("Disallowing access changes to group admin user\n");
        return {};
    }
    if (!editor.as_admin && is_administrator && (member.rights.banned || member.choices.delete_it))
        return lang_get("You can't ban group administrators");

    const member_struct before = member_find(gid, member.hid, member.uid).value_or(member_struct());
    member_rights rights = member.rights;
    if (!editor_changes_group) rights.can_mod = before.can_mod;
    if (!editor_moderates) rights.moderator = before.moderator;
    group_choices choices = member.choices;
    if (!editor.as_admin && !editor.isroot) choices.auto_open = before.auto_open;
    if (!may_switch_on(member, before, editor)) {
        choices.sendmail &= before.sendmail;
        choices.send_im &= before.send_im;
    }
    if (choices.sendmail && !before.sendmail)
        if (refusal why = check_outsiders(group, member, editor)) return why;
    return outcome_unless_saved(member_local(gid, member.user(), choices, rights) &&
                                follow_record(gid, member.hid, member.uid, choices));
}

// One who is a member already keeps his rights and his choices.
refusal add_row(const gdat& group, const member_row& member, const member_editor& editor) {
    if (refusal why = check_row(group, member, editor)) return why;
    const group_choices choices =
        member_choices(member_find(group.gid, member.hid, member.uid).value_or(member_struct()));
    return outcome_unless_saved(member_local_default(group.gid, member.user(), choices) &&
                                follow_record(group.gid, member.hid, member.uid, choices));
}

// Nothing when the group is missing or not his to look after, and then it has answered.
std::optional<gdat> group_to_change(bool as_admin, const char* if_missing, const char* if_not_his) {
    const int gid = form_find_int("gid");
    std::optional<gdat> group = group_getrec(host_id(), gid);
    if (group && may_change_members(gid, as_admin)) return group;
    cmd_ok(false, group ? if_not_his : if_missing);
    return std::nullopt;
}

std::optional<gdat> group_to_modify(bool as_admin) {
    return group_to_change(as_admin,
                           lang_stringf("Can't Find that group (%d,%d)", host_id(), form_find_int("gid")).c_str(),
                           lang_get("You aren't allowed to modify members of this group"));
}

std::optional<gdat> group_to_add_to(bool as_admin) {
    return group_to_change(as_admin,
                           lang_stringf("Can't find that group (%d,%d)", host_id(), form_find_int("gid")).c_str(),
                           lang_get("You aren't allowed to add users to this group"));
}

// Our own pages, and the console, show the reason above the members.
void refuse(int gid, const std::string& reason, bool as_admin) {
    if (cur.is_zelvik_client || !(as_admin || form_def("back"))) return cmd_ok(false, reason);
    tpl_set("error", reason);
    show_members(gid, as_admin);
}

struct member_saving {
    gdat group;
    member_editor editor;
    std::vector<member_row> rows;
    size_t next = 0;
    refusal failure = {};  // of the row that ended it
};
using row_saver = refusal (*)(const gdat& group, const member_row& member, const member_editor& editor);

bool save_turn(member_saving& saving, row_saver save, const turn& time) {
    const lang_scope his_language(saving.editor.language);
    while (!saving.failure && saving.next < saving.rows.size()) {
        saving.failure = save(saving.group, saving.rows[saving.next++], saving.editor);
        if (time.is_over()) break;
    }
    return !saving.failure && saving.next < saving.rows.size();
}

void save_rows(chan& c, const gdat& group, bool as_admin, const char* address_field, row_saver save,
               const std::function<void()>& show) {
    const member_editor editor{
        cmd_cur_hid(), cmd_cur_uid(), as_admin, cur.user.isroot, uinfo_is_guest(cmd_cur_inf()), lang_current_num()};
    const auto saving = std::make_shared<member_saving>(member_saving{group, editor, {}});
    for (const int row : form_row_numbers()) saving->rows.push_back(member_from_form(group.gid, row, address_field));
    cmd_change_in_turns(
        c, [saving, save](const turn& time) { return save_turn(*saving, save, time); },
        [saving, show] {
            if (!saving->failure) return show();
            refuse(saving->group.gid, *saving->failure, saving->editor.as_admin);
        });
}

void cmd_group_ban_user(chan&) {
    const std::optional<gdat> group = group_to_modify(false);
    if (!group) return;
    const int gid = group->gid, hid = form_find_int("user_hid"), uid = form_find_int("user_uid");
    const std::string& display = form_find("user_display");
    if (refusal why = check_person(gid, hid, uid)) return cmd_ok(false, *why);
    if (member_can_mod(gid, hid, uid)) return cmd_ok_lang(false, "You can't ban group administrators");
    if (!member_local_ban(gid, hid, uid, display)) return cmd_ok(false, "Failed to ban user");
    online_leave(gid, hid, uid);
    const std::string text = lang_stringf("%s has been banned from this group", display.c_str());
    if (!cmd_go_back(text, article_back_ref(gid, form_find_int("item")))) cmd_ok(true, "OK");
}

template <void (*handler)(chan&, bool as_admin)>
void as_user(chan& c) {
    handler(c, false);
}

const command_table commands{
    {chain::any_user, 74, "group_ban_user", match::exact, cmd_group_ban_user, sent_from::own_form},
    {chain::any_user, 75, "r_members_new", match::either, as_user<r_members>},
    {chain::any_user, 76, "r_members_set", match::either, as_user<r_members_set>, sent_from::own_form},
    {chain::any_user, 77, "r_members_adding", match::either, as_user<r_members_adding>, sent_from::own_form},
    {chain::any_user, 79, "cmd_members_add", match::either, as_user<cmd_members_add>},
    {chain::any_user, 80, "r_members", match::either, as_user<r_members>},
};

const search_buttons buttons{{"add_members", r_members_adding}, {"cancel_members", r_members}};

}  // namespace

void r_members(chan& c, bool as_admin) {
    if (form_def("gid")) return show_members(form_find_int("gid"), as_admin);
    if (!own_form_check() || (!as_admin && !local_check())) return;  // only our own users make groups here
    if (const int gid = r_newgroup_do(c, as_admin)) show_members(gid, as_admin);
}

void r_members_set(chan& c, bool as_admin) {
    const std::optional<gdat> group = group_to_modify(as_admin);
    if (!group) return;
    save_rows(
        c, *group, as_admin, "c_user_email", save_row, [gid = group->gid, is_chat = group_ischat(*group), as_admin] {
            if (cur.is_zelvik_client) return tpl_show2("success.htm");
            tpl_set("msg", is_chat ? lang_get("Chat Members Details Saved") : lang_get("Group Members Details Saved"));
            show_members(gid, as_admin);
        });
}

void cmd_members_add(chan& c, bool as_admin) {
    const std::optional<gdat> group = group_to_add_to(as_admin);
    if (!group) return;
    tpl_set_on("add_members", true);
    tpl_set_on("add_either_members", true);
    tpl_set_int("gid", group->gid);
    tpl_set("group_title", gdat_just_title(*group));
    r_search_user(c, true, as_admin);
}

void r_members_adding(chan& c, bool as_admin) {
    const std::optional<gdat> group = group_to_add_to(as_admin);
    if (group)
        save_rows(c, *group, as_admin, "c_email", add_row,
                  [gid = group->gid, as_admin] { show_members(gid, as_admin); });
}
