/*
 * Shows the form for making and changing a discussion group, stores what it sends, and deletes
 * groups. A save goes through r_newgroup_do: the right is checked first, then the names in the
 * form, then group_add writes the record, and the intro, membership and automatic subscription
 * follow because they need the gid that group_add returns. Pages are fed through template
 * variables, so the functions that fill them must run before cmd_show_newgroup, which renders. A
 * refused save fills the same variables from the form again, so that the user keeps what he typed.
 * The functions outside the namespace at the end also serve the form of a chat room.
 */
#include "discussion_pages/cmd_group_new.h"

#include <algorithm>

#include "account/outcome.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/safe.h"
#include "core/ini.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_search.h"
#include "discussions/group.h"
#include "discussions/group_texts.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "discussions/sub.h"
#include "mail_news/pull.h"
#include "user_groups/ugroup_rights.h"
#include "user_groups/ugroup_search.h"
#include "users/user_check.h"
#include "users/user_rights.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr size_t max_options_bytes = 50'000;  // a template's value must hold them, and the selected one besides
constexpr int max_test_copies = 100'000;
constexpr std::string_view not_in_news_names = "\\ \"'<>;\t\r\n";

// ---- The form

std::string ugroup_option(int ugid, std::string_view name, bool selected) {
    // Value and text are the same, for example "12 (Friends)". Code that reads the field therefore
    // has to take the number at its front, as cmd_group_restriction_refusal does with
    // form_find_int.
    const std::string label = str_format("%d (%s)", ugid, lib_html_encode(name).c_str());
    return str_format("<option %s value=\"%s\">%s</option>", selected ? "selected" : "", label.c_str(), label.c_str());
}

// His personal ones first.
friend_list ugroups_to_choose(int uid) {
    // A uid below 1 stands for the server itself, which searches the groups instead of reading one
    // user's. The can_see flag is then not looked at, but groups of another host are dropped in
    // both cases.
    friend_list groups = uid > 0 ? user_ugroups_read(uid) : ugroup_do_search({.scope = ugroup_scope::console}).groups;
    std::erase_if(groups, [uid](const friend_entry& each) {
        return each.hid != host_id() || (uid > 0 && !(each.flags & umember_flag::can_see));
    });
    // Stable, so that within the personal ones and within the others the order stays as it was
    // read.
    std::ranges::stable_partition(groups, [](const friend_entry& each) { return each.flags & umember_flag::personal; });
    return groups;
}

// Renders at once, so the caller must have set the group's own variables before. It checks no
// right itself.
void cmd_show_newgroup(bool as_admin) {
    const bool can_pull = ini_def(setting::pull_host), can_listen = ini_true(setting::nntp_listen);
    tpl_set_on("f_create_global_groups", as_admin || user_can_create_global_groups(cmd_cur_inf()));
    tpl_set_on("can_pull", can_pull);
    tpl_set_on("can_nntp_listen", can_listen);
    tpl_set_on("can_usenet", can_pull || can_listen);
    // cmd_group_save_rest has its own test before it stores these boxes, root or cur.is_admin_cmd.
    // Whoever changes who is offered them has to look there too.
    tpl_set_on("can_autosub", as_admin || cur.user.isroot);
    tpl_set_on("is_admin_newgroup", as_admin);
    cmd_tpl_set_group_categories();
    tpl_set("help_location", "discussions.htm");
    tpl_show2(as_admin ? "config_newgroup.htm" : "newgroup.htm");
}

// The form would turn a chat room into a discussion.
const gdat* discussion(int gid) {
    // Null means either no such group or a chat room. A caller that must tell the two apart has to
    // ask group_local as well, as r_delete_group does.
    const gdat* group = group_local(gid);
    return group && !group_ischat(*group) ? group : nullptr;
}

bool may_change(int gid) {
    return member_can_mod(gid, cmd_cur_hid(), cmd_cur_uid());
}

// The check belongs here because cmd_group_mod_num_do makes none and shows the form for whatever
// discussion it is given.
void cmd_group_mod_num(chan& c, int gid) {
    if (!may_change(gid)) return cmd_ok_lang(false, "You aren't allowed to modify that group");
    cmd_group_mod_num_do(c, gid, false);
}

// ---- Saving

void cmd_newgroup_fail(const std::string& reason, int gid, bool as_admin) {
    // The client gets one line of text, a browser gets the form back. cmd_tpl_group_reset runs
    // after cmd_tpl_set_group_page, so that where both set a variable the value that was sent wins
    // over the stored one.
    if (cur.is_zelvik_client) return cmd_ok_langf(false, "Group changes failed - %s", reason.c_str());
    if (gid > 0) cmd_tpl_set_group_page(gid);
    tpl_set("error", reason);
    cmd_tpl_group_reset();
    cmd_show_newgroup(as_admin);
}

// A gid below 1 means a new group, which takes the right to use discussions and the right to
// create groups. For an existing one as_admin replaces may_change, but the group must still be a
// discussion. An empty refusal means go on.
refusal check_right(int gid, bool as_admin) {
    if (gid < 1 && !as_admin && !user_can_use_discussions(cmd_cur_inf())) return cmd_no_discussions_text();
    if (gid < 1 && !as_admin && !user_can_create_groups(cmd_cur_inf()))
        return cur.is_zelvik_client ? lang_get("You aren't allowed to create discussions")
                                    : lang_get("You aren't allowed to create groups");
    if (gid < 1) return {};
    if (!as_admin && !may_change(gid)) return lang_get("You don't have permission to modify this group");
    if (!discussion(gid)) return lang_get("Failed to get group details");
    return {};
}

refusal check_news_name() {
    const std::string& name = form_find("usenet");
    // One ticked box is enough to require a name. A name sent without a box is still checked for
    // bad characters.
    const bool needs_one = form_def("ispull") || form_def("isnntp") || form_def("ispullonly");
    if (name.empty() && needs_one) return lang_get("Must specify a news group name");
    if (!name.empty() && !user_field_isvalid(name, not_in_news_names))
        return lang_get("News group/email name is invalid. It must contain no spaces");
    return {};
}

void add_test_copies(group_options options) {
    // The group that save_form made counts as the first: num_times 5 adds four copies, titled "X
    // 1" to "X 4". Outside testing the number is 1 and the loop does not run. A copy that fails is
    // logged and the rest go on.
    const int copies = ini_true(setting::testing) ? std::min(form_find_int("num_times"), max_test_copies) : 1;
    for (int copy = 1; copy < copies; copy++) {
        options["title"] = form_find("title") + " " + std::to_string(copy);
        if (const group_add_result made = group_add(options); made.gid < 0)
            imsg("No copy %d: %s\n", copy, made.error.c_str());
        if (copy % 100 == 0) imsg("Created %d of %d groups\n", copy, copies);
    }
}

group_add_result save_form(int gid, bool as_admin) {
    if (refusal why = check_news_name()) return {.error = std::move(*why)};
    if (refusal why = cmd_group_restriction_refusal(gid)) return {.error = std::move(*why)};
    group_options options = cmd_group_options_from_form();
    options["usenet"] = form_find("usenet");
    options["isgroup"] = "on";
    // The option is blanked rather than refused, so a form that sends it without the right still
    // saves the rest.
    if (!as_admin && !user_can_create_global_groups(cmd_cur_inf())) options["isworld"] = "";
    const group_add_result saved = group_add(options, gid > 0 ? gid : new_group);
    if (saved.gid > 0) add_test_copies(options);
    return saved;
}

// ---- Commands

void r_newgroup(chan& c) {
    // A 0 means that r_newgroup_do has answered already. Otherwise the form is shown again with
    // "msg" set, after another check of the right, which a creator can meet through the can_mod
    // that cmd_group_save_rest gave him.
    if (const int gid = r_newgroup_do(c, false)) cmd_group_mod_num(c, gid);
}

void r_delete_group(chan&) {
    const int gid = form_find_int("gid");
    if (!may_change(gid)) return cmd_ok_lang(false, "You aren't allowed to delete that group");
    // Has to be read before the deletion, since the record tells which list of groups to go back
    // to.
    const bool was_chat = group_local(gid) && !discussion(gid);
    if (!group_delete(host_id(), gid)) return cmd_ok_lang(false, "Group deletion failed");
    const char* text = lang_get("Group deleted");
    if (!cmd_go_back(text, cmd_groups_ref(was_chat))) cmd_ok(true, text);
}

void r_pull_old(chan&) {
    if (cmd_root_check()) cmd_ok(false, "Pull Old items not implemented");
}

// Changing and deleting are open to any_user because may_change judges by host and user; making a
// group needs a local user. The handlers that save or delete carry sent_from::own_form, and a new
// one that writes should too.
const command_table commands{
    {chain::any_user, 69, "cmd_group_mod", match::either, [](chan& c) { cmd_group_mod_num(c, form_find_int("gid")); }},
    {chain::any_user, 72, "r_delete_group", match::either, r_delete_group, sent_from::own_form},
    {chain::local_user, 46, "r_pull_old", match::either, r_pull_old, sent_from::own_form},
    {chain::local_user, 130, "cmd_newgroup", match::either, [](chan& c) { cmd_newgroup(c, false); }},
    {chain::local_user, 136, "r_newgroup", match::either, r_newgroup, sent_from::own_form},
};

}  // namespace

void cmd_newgroup(chan&, bool as_admin) {
    tpl_set_on("iscreate", true);
    tpl_set_on("is_new_group", true);
    tpl_set("defaultpost", "checked");
    tpl_set("days", "999999");
    cmd_tpl_set_ugroup_options(cmd_cur_local_uid(), 0);
    cmd_show_newgroup(as_admin);
}

// Checks that the discussion exists but not who asks; callers settle that first.
void cmd_group_mod_num_do(chan&, int gid, bool as_admin) {
    const gdat* group = discussion(gid);
    if (!group) return cmd_ok_lang(false, "Failed to get group details");
    cmd_tpl_set_group_page(gid);
    cmd_tpl_set_group(*group);
    tpl_set("intro", group_get_intro(gid));
    cmd_tpl_set_ugroup_options(cmd_cur_local_uid(), group->ugroup);
    cmd_show_newgroup(as_admin);
}

int r_newgroup_do(chan&, bool as_admin) {
    const int asked = form_find_int("gid");
    if (refusal why = check_right(asked, as_admin)) {
        cmd_ok(false, *why);
        return 0;
    }
    const group_add_result saved = save_form(asked, as_admin);
    pull_start();
    if (saved.gid < 1) {
        cmd_newgroup_fail(saved.error, asked, as_admin);
        return 0;
    }
    if (!cmd_group_save_rest(saved.gid, asked < 1)) {
        // group_add has succeeded by now. The gid must be in the form before cmd_tpl_group_reset
        // reads it, or iscreate would be set and the next try would make a second group.
        form_add("gid", std::to_string(saved.gid));  // it exists now
        cmd_newgroup_fail(outcome_not_saved().text, saved.gid, as_admin);
        return 0;
    }
    if (cur.is_zelvik_client)
        tpl_set("msg", asked < 1 ? lang_get("Create new group succeeded") : lang_get("Modify group succeeded"));
    else
        tpl_set("msg", asked < 1 ? lang_get("The group has been created.") : lang_get("The group has been changed."));
    tpl_set_on("was_created", asked < 1);
    tpl_set_int("gid", saved.gid);
    return saved.gid;
}

// ---- For either kind of group

void cmd_tpl_set_group(const gdat& group) {
    for (const auto& [name, value] : group_tolist(group)) tpl_set(name, value);
    for (const auto& [name, value] : list_from_bmp(group.flags)) tpl_set(name, value);
    // These come after the two generic lists so that they replace a value of the same name there.
    tpl_set("title", gdat_just_title(group));
    tpl_set("usenet", gdat_nntp_name(group));
    const ugroup* restriction = ugroup_get(group.ugroup);
    tpl_set("ugroup", restriction ? str_format("%d (%s)", group.ugroup, restriction->name.c_str()) : "");
    tpl_set_checked2("isautosub", autosub_check(group.hid, group.gid));
    tpl_set_checked2("is_auto_open", autosub_check_open(group.hid, group.gid));
}

// One that restricts the group already may stay, whoever saves the form.
refusal cmd_group_restriction_refusal(int gid) {
    // Without "is_ugroup" the number is 0 and nothing is refused. Example: a group restricted to 7
    // can be saved with 7 by someone who doesn't know 7, but changing it to 9 takes
    // ugroup_is_known_to. The refusal reads "No such user group" whatever the reason.
    const int ugid = form_def("is_ugroup") ? form_find_int("ugroup") : 0;
    const gdat* edited = group_local(gid);
    if (ugid < 1 || (edited && edited->ugroup == ugid) || cur.is_admin_cmd ||
        ugroup_is_known_to(ugid, cmd_cur_hid(), cmd_cur_uid()))
        return {};
    return lang_stringf("No such user group (%d)", ugid);
}

// The selected one is always there, even if it has been deleted: saving the form must not lift the restriction.
void cmd_tpl_set_ugroup_options(int uid, int selected) {
    const std::string none =
        lib_html_encode(selected == -1 ? lang_get("<Select A User Group>") : lang_get("<All Users>"));
    std::string options = str_format("<option value=\"%s\">%s</option>", none.c_str(), none.c_str());
    const size_t without_any = options.size();
    // 0 and -1 name no group, so they count as found and nothing is added for them at the end.
    bool has_selected = selected < 1;
    for (const friend_entry& each : ugroups_to_choose(uid)) {
        // Tested before adding, so the text may pass the limit by one option. What is cut off is
        // the end of the list, after the personal groups.
        if (options.size() > max_options_bytes) break;
        options += ugroup_option(each.uid, each.display, each.uid == selected);
        has_selected |= each.uid == selected;
    }
    // The list can lack the selected group because it was deleted, is hidden from this user or was
    // cut off by the limit.
    if (!has_selected)
        options += ugroup_option(selected, ugroup_get(selected) ? ugroup_display(selected) : lang_get("deleted"), true);
    tpl_set("ugroup_options", options);
    tpl_set_on("has_ugroups", options.size() > without_any);
}

void cmd_tpl_group_reset() {
    for (const char* name : {"gid", "hid", "title", "usenet", "intro", "days"}) tpl_set(name, form_find(name));
    for (const char* name : {"isautosub", "is_auto_open"}) tpl_check_reset(name);
    for (const group_info_row& option : group_info())
        if (option.is_flag) tpl_check_reset(option.name);
    tpl_set_on("iscreate", form_find_int("gid") < 1);
    // A refused choice is not selected again: cmd_tpl_set_ugroup_options would add it along with
    // its display name, which this user may not be meant to see. The maximum with 0 keeps a sent
    // -1 from turning into the request to choose.
    const bool has_choice = form_def("is_ugroup") && !cmd_group_restriction_refusal(form_find_int("gid"));
    cmd_tpl_set_ugroup_options(cmd_cur_local_uid(), has_choice ? std::max(form_find_int("ugroup"), 0) : 0);
}

group_options cmd_group_options_from_form() {
    group_options options;
    for (const group_info_row& option : group_info()) options[option.name] = form_find(option.name);
    // This is the text as sent, such as "12 (Friends)", while the value kept from the record below
    // is a bare number. Whatever reads the option has to accept both.
    if (form_def("is_ugroup")) options["ugroup"] = form_find("ugroup");
    // A box that is not ticked sends nothing. These two always send something, so without them the form lacks them.
    if (const gdat* edited = group_local(form_find_int("gid"))) {
        if (!form_value_specified("days")) options["days"] = std::to_string(edited->days);
        if (!form_def("is_ugroup")) options["ugroup"] = std::to_string(edited->ugroup);
    }
    return options;
}

bool cmd_group_save_rest(int gid, bool is_new) {
    bool saved = true;
    // Without a user, uid below 1, a new group gets no creator as a member. If the membership
    // can't be stored, the subscription is not tried, but the intro below still is.
    if (const member_user creator{cmd_cur_hid(), cmd_cur_uid(), cur.user.display, uinfo_email(cmd_cur_inf())};
        is_new && creator.uid > 0)
        saved =
            member_local(gid, creator, {}, {.can_post = true, .can_add = true, .can_mod = true, .moderator = true}) &&
            sub_do(creator.hid, creator.uid, host_id(), gid, {}, 0);
    std::string intro = form_find("intro");
    convert_crlf(intro);
    saved &= group_set_intro(gid, intro);
    // For other users the stored setting is left alone; reading the boxes from their form would
    // clear it.
    if (cur.user.isroot || cur.is_admin_cmd)
        saved &= autosub_set(host_id(), gid, form_def("isautosub"), form_def("is_auto_open"));
    return saved;
}
