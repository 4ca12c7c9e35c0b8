// Discussion groups, chat rooms, their members and user groups in the administration area. The pages are the users'
// own in their administrator's form, in which every group may be changed.
#include "admin/cmd_config.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "conversation/cmd_chat_new.h"
#include "conversation/cmd_ugroup.h"
#include "discussion_pages/cmd_group_members.h"
#include "discussion_pages/cmd_group_new.h"
#include "discussion_pages/cmd_group_search.h"
#include "discussions/group.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/tpl.h"

namespace {

// ---- The list, and deleting

bool delete_group(int gid) {
    // Looked up before the deletion because the log line needs the title. An unknown gid counts as
    // a failure.
    const gdat* group = group_local(gid);
    if (!group) return false;
    wmsg("Administrator deleting group %d (%s)\n", gid, group->title.c_str());
    return group_delete(host_id(), gid);
}

void cmd_admin_delete_groups() {
    dmsg("cmd_admin_delete_groups()\n");
    int deleted = 0, failed = 0;
    // Rows of other hosts are passed over and count neither as deleted nor as failed. delete_group
    // takes a gid of this host, so without the test a row for group 5 elsewhere would delete our
    // own group 5.
    for (const int row : form_row_numbers())
        if (str_to_int(form_findi("c_hid", row)) == host_id())
            (delete_group(str_to_int(form_findi("c_gid", row))) ? deleted : failed)++;
    // This also holds when no row was chosen, which is then reported as 0 deleted.
    if (failed == 0)
        tpl_set("notice", lang_stringf("Deleted %d group(s)", deleted));
    else
        tpl_set("message", lang_stringf("Deleted %d group(s). Failed to delete %d group(s)", deleted, failed));
}

// The last step of the list commands. What they have to report is set as a variable beforehand,
// since the page is drawn here.
void show_groups(chan& c) {
    tpl_set_on("is_groups_page", true);
    cmd_web_forums_list(c, true);
}

// Deletes first and lists afterwards, so that the list is drawn from what is left.
void cmd_admin_groups(chan& c) {
    if (form_find("cmd") == "delete_groups") cmd_admin_delete_groups();
    show_groups(c);
}

// The table below binds this to the delete commands of both groups and chat rooms, which are told
// apart by nothing but their gid.
void cmd_admin_delete_group(chan& c) {
    if (delete_group(form_find_int("gid")))
        tpl_set("notice", lang_get("Group deleted"));
    else
        tpl_set("message", lang_get("Group deletion failed"));
    show_groups(c);
}

// ---- One group

void cmd_admin_edit_group(chan& c) {
    cmd_group_mod_num_do(c, form_find_int("gid"), true);
}

void cmd_admin_edit_chat(chan& c) {
    cmd_chat_config_num(c, form_find_int("gid"), true);
}

// A gid of 0 ends the request without a page from here, so r_newgroup_do must have answered by
// then. Otherwise the saved group's own page follows.
void cmd_admin_save_group_changes(chan& c) {
    if (const int gid = r_newgroup_do(c, true)) cmd_group_mod_num_do(c, gid, true);
}

using page_with_mode = void (*)(chan&, bool as_admin);

// Turns a page that also takes the as_admin flag into a function that takes only the chan, as a
// command_handler must. The page is a template argument, so each one gets a handler of its own.
template <page_with_mode page>
void as_admin(chan& c) {
    page(c, true);
}

// Like as_admin, but sets the mark first, because the page reads its variables while it is drawn.
template <page_with_mode page>
void members(chan& c) {
    tpl_set_on("is_admin_members", true);
    page(c, true);
}

// ---- User groups

template <page_with_mode page>
void ugroups(chan& c) {
    tpl_set_on("is_admin_ugroups", true);
    page(c, true);
}

// Sets a second mark beside the one from ugroups, which tells the list from the page of a single
// user group.
void cmd_admin_ugroups(chan& c) {
    tpl_set_on("is_ugroups_page", true);
    ugroups<cmd_ugroup_search>(c);
}

// A ugid above 0 opens that user group; anything else leads to the page for a new one.
void cmd_admin_ugroup(chan& c) {
    form_find_int("ugid") > 0 ? ugroups<cmd_get_ugroup>(c) : ugroups<cmd_new_ugroup>(c);
}

// Each row of the table below goes through this, so the handlers above do not check the right
// themselves. A new row must be wrapped too.
template <command_handler handler>
void checked(chan& c) {
    if (cmd_admin_page_check()) handler(c);
}

// The wrappers work from the outside in: checked<members<r_members>> tests the right, then sets
// the mark is_admin_members, then draws the page as the administrator's.
const command_table commands{
    {chain::local_user, 16, "cmd_admin_edit_group", match::either, checked<cmd_admin_edit_group>, sent_from::any_page},
    {chain::local_user, 17, "cmd_admin_edit_chat", match::either, checked<cmd_admin_edit_chat>, sent_from::any_page},
    {chain::local_user, 18, "cmd_admin_members_add", match::either, checked<members<cmd_members_add>>,
     sent_from::any_page},
    {chain::local_user, 19, "cmd_admin_members_set", match::either, checked<members<r_members_set>>},
    {chain::local_user, 20, "cmd_admin_group_members", match::either, checked<members<r_members>>, sent_from::any_page},
    {chain::local_user, 21, "cmd_ugroup_save_admin", match::either, checked<ugroups<cmd_ugroup_save>>},
    {chain::local_user, 22, "cmd_admin_groups", match::either, checked<cmd_admin_groups>, sent_from::any_page},
    {chain::local_user, 23, "cmd_admin_ugroups", match::either, checked<cmd_admin_ugroups>, sent_from::any_page},
    {chain::local_user, 24, "cmd_admin_ugroup", match::either, checked<cmd_admin_ugroup>, sent_from::any_page},
    {chain::local_user, 25, "cmd_admin_new_group", match::either, checked<as_admin<cmd_newgroup>>, sent_from::any_page},
    {chain::local_user, 26, "cmd_admin_new_chat", match::either, checked<as_admin<cmd_newchat>>, sent_from::any_page},
    {chain::local_user, 27, "cmd_admin_delete_group", match::either, checked<cmd_admin_delete_group>},
    {chain::local_user, 28, "cmd_admin_delete_chat", match::either, checked<cmd_admin_delete_group>},
    {chain::local_user, 29, "cmd_admin_save_group_changes", match::either, checked<cmd_admin_save_group_changes>},
    {chain::local_user, 30, "cmd_admin_save_chat_changes", match::either, checked<as_admin<r_newchat>>},
};

}  // namespace
