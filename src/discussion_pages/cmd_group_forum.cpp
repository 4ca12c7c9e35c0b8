// What a group says about itself, and the public pages under /forums.
#include "account/cmd_login.h"
#include "account/cmd_user.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussion_pages/cmd_group_items.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_new.h"
#include "discussion_pages/cmd_group_search.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/group_texts.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "hosts/hosts.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/tpl_tables.h"

namespace {

// Shows the introduction of a group and finds the right page for a path under /forums. For such a
// path cmd_web_forum_do first settles whether visitors are let in, then looks up the group by
// number or title, asks for the right to read it, and leaves the choice of page to
// show_forum_page. The introduction is also reached by a command of its own, and so makes its own
// check of the group. The rows of moderators are written at a template's request, outside that
// path, and ask for rights themselves.
void set_administrator_vars(const member_struct& administrator) {
    const auto& [hid, uid, display] = std::tie(administrator.hid, administrator.uid, administrator.display);
    const bool is_user = cmd_cur_uid() > 0;
    tpl_set_int("admin_hid", hid);
    tpl_set_int("admin_uid", uid);
    tpl_set("admin_display", display);
    tpl_set("admin_ref", is_user ? cmd_user_html_ref(hid, uid, display) : lib_html_encode(display));
}

void cmd_group_intro_do(int gid) {
    const gdat* group = group_local(gid);
    if (!group) return cmd_ok_lang(false, "Could not get group details");
    // The desktop client is told of a group even where it is a chat room.
    const char* kind = cur.is_zelvik_client ? "group" : cmd_group_kind(group_ischat(*group));
    if (!group_check(gid, kind, group_ischat(*group))) return;
    cmd_tpl_set_group(*group);
    cmd_tpl_set_group_page(gid);
    cmd_tpl_set_same_window();
    cmd_tpl_set_group_categories();
    if (const std::optional<member_struct> administrator = cmd_group_administrator(gid))
        set_administrator_vars(*administrator);
    tpl_set("intro", group_get_intro(gid));
    tpl_set("last_post", group_last_post(*group));
    // A last_post of 0 means that nothing has been posted yet.
    tpl_set_on("has_posts", group->last_post != 0);
    tpl_set_on("is_moderated", gdat_is_moderated(*group));
    tpl_set_on("is_encrypted", gdat_is_encrypted(*group));
    tpl_set("group_email", group_email_address(gid));
    tpl_set_on("takes_email", !group_ischat(*group) && kalto_accepts_email() &&
                                  ini_get_int(setting::allow_discussion_email_posts) > 0);
    tpl_show2("g_intro.htm");
}

// ---- /forums/GROUP/PAGE

std::optional<gdat> group_called(const std::string& name) {
    // A name that reads as a positive number is looked up as a number and never as a title;
    // everything else is sought among the titles.
    const int gid = str_to_int(name);
    return gid > 0 ? group_getrec(host_id(), gid) : group_find_nntp_title(name, false);
}

void show_forum_page(chan& c, int gid, std::string_view page) {
    if (page == "intro") return cmd_group_intro_do(gid);
    const bool is_thread = page.starts_with('t');
    // The bool serves as the offset: t345 drops one character and shows the thread of article 345,
    // while 345 drops none and shows the article alone. An empty page or one without a number
    // falls through to the list.
    if (const int n = str_to_int(page.substr(is_thread)))
        return is_thread ? cmd_thread_items_do(c, gid, n) : cmd_group_item_num(c, gid, n);
    const std::string& cmd = form_find("cmd");
    cmd_group_items_for(c, gid,
                        cmd == "r_group_page_up"     ? paging::older
                        : cmd == "r_group_page_down" ? paging::newer
                                                     : paging::stay);
}

// Rows with mod_name and mod_ref. The group is its number, or the template variable that holds it.
// Anybody can have any template shown, for any group: so the rows themselves ask who he is.
void cmd_group_moderators_cb(std::string_view group) {
    const int gid = str_to_int(group) != 0 ? str_to_int(group) : str_to_int(tpl_get(group));
    const bool is_let_in = !cmd_is_visitor() || ini_true(setting::direct_discussion_group_access);
    // Whoever is not let in gets no rows and no message, as this runs in the middle of a page.
    // Administrator commands pass unasked; a visitor needs the setting as well as the right to
    // read.
    if (!cur.is_admin_cmd && !(is_let_in && member_can_read(gid, cmd_cur_hid(), cmd_cur_uid()))) return;
    for (const member_struct& each : member_moderators(gid)) {
        tpl_set("mod_name", each.display);
        tpl_set("mod_ref", cmd_is_visitor() ? "" : cmd_user_ref(each.hid, each.uid, each.display));
        tpl_show_cb();
    }
}

const tpl_directive_table directives{{"end_group_moderators_", cmd_group_moderators_cb}};

void cmd_web_forum_do(chan& c) {
    if (cmd_is_visitor()) {
        if (!ini_true(setting::direct_discussion_group_access)) {
            tpl_set("notice", lang_get("Log in to read the groups."));
            return cmd_login(c);
        }
        tpl_set("js_ref", hosts_get_local() + "?cmd_get_js3=");
    }
    cmd_tpl_browser_type_vars_set(c);

    // For forums/12/t345/x the first cut drops forums and the second leaves 12 as the name and
    // t345/x as the rest, of which only t345 is used below.
    const text_halves path = str_cut(str_cut(c.head->path, '/').after, '/');
    std::string name(path.before);
    // Decoded only after the path has been cut, so that an escaped slash stays part of the name.
    unescape_url(name);
    if (name.empty()) return cmd_web_forums_list(c, false);
    // Taken before any group is looked up, so this name always means the page that asks for a
    // login.
    if (name == "post.htm") {
        tpl_set("login_to_post_ref", cmd_login_ref("cmd=cmd_post&gid=" + std::to_string(form_find_int("gid"))));
        return tpl_show2("must_login_to_post.htm");
    }
    const std::optional<gdat> group = group_called(name);
    if (!group) return cmd_ok_langf(false, "There is no group called '%s'", cmd_echo(name).c_str());
    if (!member_can_read(group->gid, cmd_cur_hid(), cmd_cur_uid()))
        return cmd_ok_lang(false, "That group is not publicly available");
    show_forum_page(c, group->gid, str_until(path.after, "/"));
}

const command_table commands{
    {chain::any_user, 87, "cmd_group_intro", match::either, [](chan&) { cmd_group_intro_do(form_find_int("gid")); }},
    {chain::by_path, "forums", match::path, cmd_web_forum_do},
};

}  // namespace
