// The page of one user group, and the commands that begin there.
#include "conversation/cmd_ugroup.h"

#include <algorithm>

#include "account/cmd_search.h"
#include "account/cmd_user.h"
#include "base/lib_encode.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/ini.h"
#include "messages/cmd_msg.h"
#include "messages/msg_recipients.h"
#include "user_groups/ugroup_rights.h"
#include "user_groups/ugroup_sync.h"
#include "users/friends.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr int rows_per_page = 200;  // of a browser's page, whose every row is a dozen fields
// Desktop clients from this version on get the members as text lines after the page, and not as
// rows of the template; see gets_lines in cmd_ugroup.
constexpr std::string_view member_lines_version = "2.4h";

// The uid must be above 0, so that a current user without a real uid is not taken for a member
// with the same placeholder.
bool is_me(const umember& member) {
    return member.hid == cur.user.hid && member.uid == cur.user.uid && member.uid > 0;
}

// ---- The page

struct ugroup_page {
    // The members below are initialized in the order of their declaration and build on each other:
    // me before manages and show_members, can_choose before advanced, and advanced before
    // show_defaults. Moving one up would read a value that is not set yet. Group and list are
    // references and must outlive the page.
    const ugroup& group;
    const umember_list& list;
    bool admin;
    const umember* me = umember_find_me(list);
    bool manages = cur.user.isroot || umember_can_change_ugroup(me);
    bool is_public = group.flags & ugroup_flag::is_public;
    bool can_choose = cur.user.isroot || !cur.user.local || is_public || user_ugroups_others_find(cur.user.inf);
    bool advanced = can_choose && wants_advanced();
    bool show_members = cur.user.isroot || umember_can_view_members(group, me, list);
    bool show_defaults = (advanced || cur.is_zelvik_client) && manages;

    // An explicit "yes" or "no" wins. Without either, administration pages and managers of a
    // public group begin with the advanced view. The result counts only together with can_choose.
    bool wants_advanced() const {
        const std::string& chosen = form_find("advanced_options");
        return chosen == "yes" || (chosen != "no" && (admin || (is_public && manages)));
    }
    // Users always see their own row, even where the other members are hidden from them. The
    // default member needs either of the two rights to view.
    bool shows(const umember& member) const {
        return member.uid == umember_default_uid ? show_defaults || show_members : show_members || is_me(member);
    }
    uint32_t changeable(const umember& member) const { return umember_changeable(group, member, manages); }
};

// The default member is one of a browser's rows only beside the rights, which are all that there is to him.
std::vector<const umember*> rows_of(const ugroup_page& page) {
    // The pointers lead into page.list, so the list may not change or go away while the rows are
    // in use.
    std::vector<const umember*> rows;
    for (const umember& member : page.list) {
        const bool is_bare = member.uid == umember_default_uid && !page.show_defaults && !cur.is_zelvik_client;
        if (page.shows(member) && !is_bare) rows.push_back(&member);
    }
    return rows;
}

// On administration pages only real users of this host get a link, to the form that modifies them;
// a member from another host gets an empty one. Elsewhere a browser gets no link for a uid of 0 or
// less, while a desktop client does.
void set_user_ref(const char* variable, bool admin, int hid, int uid, std::string_view display) {
    if (admin && hid == host_id() && uid > 0)
        tpl_set_cmd(variable, "admin_user_modify", "&uid=%d", uid);
    else
        tpl_set(variable, admin || (uid <= 0 && !cur.is_zelvik_client) ? "" : cmd_user_ref(hid, uid, display));
}

void show_member(const ugroup_page& page, const umember& member, int row) {
    const uint32_t changeable = page.changeable(member);
    // Counts from 0 on each page of rows, so it is no position in the group: the member is
    // identified by c_hid and c_uid.
    tpl_set_int("c_i", row);
    tpl_set_int("c_hid", member.hid);
    tpl_set_int("c_uid", member.uid);
    tpl_set("c_display", member.display);
    set_user_ref("user_ref", page.admin, member.hid, member.uid, member.display);
    tpl_set_on("is_me", is_me(member));
    tpl_set_on("is_default", member.uid == umember_default_uid);
    tpl_set_on("is_owner", member.hid == host_id() && member.uid > 0 && member.uid == page.group.creator);
    // Neither this nor is_owner holds for the default member or for a member from another host,
    // since the creator is looked up among the users of this host.
    tpl_set_on("can_be_owner", member.hid == host_id() && member.uid > 0 && member.uid != page.group.creator);
    // These boxes show which rights the member has; the can_change variables below show which of
    // them the current user may alter.
    for (const umember_field& field : umember_fields) tpl_set_checked(field.name, member.flags & field.flag);
    tpl_set_on("can_change_receive", changeable & umember_flag::receive);
    tpl_set_on("can_change_admin_flags", changeable & umember_admin_flags);
    tpl_set_on("can_change_see", changeable & umember_flag::can_see);
    tpl_set_on("can_change_find", changeable & umember_flag::can_find);
    tpl_set_on("can_change_send_to", changeable & umember_flag::can_send_to);
    tpl_set_on("can_del", changeable & umember_flag::deleted);
    tpl_show_cb();
}

void cmd_ugroup_hprintf_members(const ugroup_page& page) {
    using namespace umember_flag;
    for (const umember* member : rows_of(page)) {
        hprintf("member %d:%d:%s:%s\r\n", member->hid, member->uid, lib_string_encode2(member->display).c_str(),
                lib_string_encode2(cmd_full_username(member->hid, member->uid)).c_str());
        // The client reads the 13 values by position, so their order is fixed. The first is
        // whether the current user may remove the member, the next eight are what the member has,
        // and the last four are what the current user may change: receive, can_find, can_see and
        // the admin flags as one.
        const uint32_t has = member->flags, may = page.changeable(*member);
        std::string line = "member_options ";
        for (const uint32_t bit : {may & deleted, has & receive, has & can_find, has & can_see, has & can_send_to,
                                   has & can_view_members, has & can_change_receive, has & can_remove_self,
                                   has & can_change_ugroup, may & receive, may & can_find, may & can_see})
            line += bit ? "1:" : "0:";
        hprint(line + (may & umember_admin_flags ? "1\r\n" : "0\r\n"));
    }
}

struct group_option {
    uint32_t flag;
    // The first variable shows whether the option is set, the second whether the current user may
    // change it.
    const char *variable, *may_change;
};

constexpr group_option group_options[] = {
    {ugroup_flag::non_members_can_find, "non_members_can_find", "change_non_members_can_find"},
    {ugroup_flag::is_auto_sub, "is_auto_sub", "change_is_auto_sub"},
    {ugroup_flag::is_add_friends, "is_add_friends", "change_is_add_friends"},
    {ugroup_flag::is_restricted_communication, "is_restricted_communication", "change_is_restricted_communication"},
};

void set_group_vars(const ugroup_page& page) {
    const ugroup& group = page.group;
    tpl_set_int("ugid", group.ugid);
    tpl_set("ugroup_name", group.name);
    tpl_set_on("is_new", group.ugid == 0);
    tpl_set_on("is_official", ugroup_is_official(group));
    tpl_set_checked("is_public", page.is_public);
    for (const group_option& option : group_options) {
        tpl_set_checked(option.variable, group.flags & option.flag);
        tpl_set_checked(option.may_change, ugroup_changeable(group, page.manages) & option.flag);
    }
    // A creator who is no longer found leaves both variables unset.
    if (const Uinf* owner = uinfo_find(host_id(), group.creator)) {
        tpl_set("creator_name", uinfo_display(owner));
        set_user_ref("creator_ref", page.admin, owner->hid, owner->uid, uinfo_display(owner));
    }
    tpl_set("is_ugroup_standard", "true");
    tpl_set("help_location", "user_groups.htm");
}

void set_rights_vars(const ugroup_page& page, const std::vector<const umember*>& rows) {
    for (const char* name : {"can_change_ugroup", "can_add", "change_members", "change_defaults"})
        tpl_set_on(name, page.manages);
    tpl_set_on("can_delete_ugroup", page.manages && page.group.ugid > 0);
    // The list also holds the default member, so a size of 2 can mean a single real member. A
    // manager therefore needs more than 2 before deleting is offered on the strength of managing
    // alone.
    tpl_set_on("can_delete",
               (page.manages && page.list.size() > 2) || umember_can_remove_self(page.me) || cur.user.isroot);
    tpl_set_checked("can_change_creator", page.manages && cur.user.local);
    tpl_set_on("advanced_options", page.advanced);
    tpl_set("advanced_options_value", page.advanced ? "yes" : "no");
    tpl_set_on("can_choose_advanced", page.can_choose);
    tpl_set_on("show_members", page.show_members);
    tpl_set_on("show_defaults", page.show_defaults);

    const bool can_send = page.group.ugid > 0 && page.me && (page.me->flags & umember_flag::can_send_to);
    if (can_send) {
        // The command goes to the user's own host, with this one as uhid. For a user from
        // elsewhere, cmd_ugroup_send then runs there and takes its branch for groups of other
        // hosts.
        tpl_set_cmd2(cur.user.hid, "send_ref", "cmd_ugroup_send", "&uhid=%d&ugid=%d", host_id(), page.group.ugid);
        tpl_set("can_me_send_to", "1");
    }
    // The simple view offers only receiving and removal, so a right to change anything else is no
    // reason for a save button. A member whose own row allows only can_see gets the button in the
    // advanced view but not in the simple one.
    const uint32_t offered = page.advanced ? ~0u : umember_flag::receive | umember_flag::deleted;
    const bool can_save =
        page.manages || std::ranges::any_of(rows, [&](const umember* row) { return page.changeable(*row) & offered; });
    tpl_set_on("can_save", can_save);
    tpl_set_on("show_footer", can_save || can_send || page.can_choose);
}

// Gives the rows of this page.
std::span<const umember* const> set_paging_vars(const std::vector<const umember*>& rows) {
    const int total = int(rows.size());
    if (cur.is_zelvik_client || total <= rows_per_page) return rows;
    // Rounds down to the start of a page. With 450 rows, from=250 gives 200 and shows rows 201 to
    // 400; from=9999 is clamped to 449, gives 400 and shows the last 50. The early return above
    // guarantees a total over 200, so the upper bound is never negative.
    const int from = std::clamp(form_find_int("from"), 0, total - 1) / rows_per_page * rows_per_page;
    const int count = std::min(rows_per_page, total - from);
    tpl_set_int("from", from);
    tpl_set_int("first", from + 1);
    tpl_set_int("last", from + count);
    tpl_set_int("total", total);
    tpl_set_if("previous_from", from > 0, std::to_string(from - rows_per_page));
    tpl_set_if("next_from", from + count < total, std::to_string(from + count));
    return std::span(rows).subspan(from, count);
}

std::string saved_text(const ugroup_page& page) {
    const std::string saved = lang_get("The user group has been saved");
    // Only a manager is told why no friends can be made from this group; others just read that it
    // was saved.
    const refusal no_friends = page.manages ? ugroup_friends_refusal(page.group, page.list) : refusal();
    return no_friends ? saved + ". " + *no_friends : saved;
}

// ---- Commands

std::string no_such_ugroup(int ugid) {
    return lang_stringf("No such user group (%d)", ugid);
}

// For a desktop client that encrypts a message to them.
void cmd_get_ugroup_members(chan& c) {
    if (!ugroup_feature_check()) return;
    const int ugid = form_find_int("ugid");
    const ugroup* group = ugroup_get(ugid);
    const umember_list* list = group ? ugroup_members_get(ugid) : nullptr;
    if (!list) return cmd_ugroup_message(c, false, false, no_such_ugroup(ugid));
    if (!cur.user.isroot && !umember_can_view_members(*group, umember_find_me(*list), *list))
        return cmd_ugroup_message(c, false, false,
                                  lang_get("You aren't allowed to view the members of that user group and you can't "
                                           "encrypt the message if you don't know who the recipients are."));
    // The success answer begins here and the member lines follow it, so every refusal has to come
    // before this point.
    cmd_hprint_success();
    for (const umember& member : *list) {
        if (member.uid == umember_default_uid || (form_find_int("just_receivers") && !member.receives())) continue;
        // Only users of this host have an address and full name to look up. For others both fields
        // stay empty, but their colons are still written, so each line keeps its five parts.
        const Uinf* user = member.hid == host_id() ? uinfo_find(member.hid, member.uid) : nullptr;
        hprintf("member %d:%d:%s:%s:%s\r\n", member.hid, member.uid, lib_string_encode(member.display).c_str(),
                user ? lib_string_encode(uinfo_email_for(*user, cur.user.hid, cur.user.uid)).c_str() : "",
                user ? lib_string_encode(cmd_full_username2(*user)).c_str() : "");
    }
}

void cmd_ugroup_send(chan& c) {
    if (!local_check() || !ugroup_feature_check()) return;
    const int hid = form_find_int("uhid"), ugid = form_find_int("ugid");
    const int filter =
        form_def("to_filter") ? form_find_int("to_filter") : ini_get_int(setting::default_ugroup_filter_index);
    std::string name = ugroup_display(ugid);
    // The right to send is checked in the group itself when it belongs to this host. For a group
    // of another host, the flags and the name come from the entry in the user's own list.
    if (hid == host_id()) {
        if (refusal why = ugroup_send_check(ugid, cur.user.hid, cur.user.uid)) return cmd_ok(false, *why);
    } else {
        const std::optional<friend_entry> listed = user_ugroup_find(cur.user.uid, hid, ugid);
        if (!listed) return cmd_ok_langf(false, "Can't find user group %d,%d", hid, ugid);
        if (!(listed->flags & umember_flag::can_send_to))
            return cmd_ok_lang(false, "You aren't allowed to send to the user group");
        name = listed->display;
    }
    // The filter is clamped and then moved up by one, so the value passed is at least 1: a
    // to_filter of -3 or 0 both give 1. With reply_all the special user is not set.
    if (!form_def("reply_all")) cmd_set_special_user(std::clamp(filter, 0, ugroup_max_filter) + 1, hid, ugid, name);
    tpl_set("display", name);
    tpl_set("extra_display", name);
    tpl_set_cmd2(hid, "ugroup_ref", "cmd_get_ugroup", "&ugid=%d", ugid);
    tpl_set_int("hid", hid);
    tpl_set_int("uid", ugid);
    tpl_set("is_user_group", "true");
    tpl_set("filter_options", ugroup_filter_options(cur.is_zelvik_client, filter));
    cmd_user_show2(c);
}

const command_table commands{
    {chain::any_user, 78, "r_ugroup_adding", match::either,
     [](chan& c) { r_ugroup_adding(c, cur.user.isroot && form_def("admin_search")); }, sent_from::own_form},
    {chain::any_user, 97, "cmd_ugroups", match::either, [](chan&) { cmd_ok_lang(false, "Not implemented"); }},
    {chain::any_user, 99, "cmd_new_ugroup", match::either, [](chan& c) { cmd_new_ugroup(c, false); }},
    {chain::any_user, 100, "cmd_get_ugroup", match::either, [](chan& c) { cmd_get_ugroup(c, false); }},
    {chain::any_user, 102, "cmd_ugroup_send", match::either, cmd_ugroup_send},
    {chain::any_user, 106, "get_ugroup_members", match::either, cmd_get_ugroup_members},
};

const search_buttons buttons{{"add_umembers", r_ugroup_adding}};

}  // namespace

const umember* umember_find_me(const umember_list& list) {
    // A current user without a real uid gets null, as one who is no member does; callers must
    // expect it.
    return cur.user.uid > 0 ? list.find(cur.user.hid, cur.user.uid) : nullptr;
}

// Gives the flags of this member that the current user may change, with deleted standing for
// removal. Root may change all; otherwise the rights over one's own row and those of a manager are
// added up.
uint32_t umember_changeable(const ugroup& group, const umember& member, bool manages) {
    using namespace umember_flag;
    if (cur.user.isroot) return deleted | receive | can_see | can_send_to | can_find | umember_admin_flags;
    uint32_t flags = 0;
    if (is_me(member))
        flags = can_see | (member.flags & can_change_receive ? receive : 0) |
                (member.flags & can_remove_self ? deleted : 0);
    if (!manages) return flags;

    flags |= receive | can_send_to | (user_ugroups_others_see(cur.user.inf) ? can_see : 0);
    // A manager cannot remove the creator or touch the creator's admin flags, so the group keeps
    // its owner. This takes away deleted even if the creator's own row had granted it.
    if (member.hid == host_id() && member.uid > 0 && member.uid == group.creator) return flags & ~deleted;
    return flags | umember_admin_flags | (member.uid == umember_default_uid ? 0 : deleted) |
           (user_ugroups_others_find(cur.user.inf) ? can_find : 0);
}

// Friends are made in the owner's name, so only he begins that.
uint32_t ugroup_changeable(const ugroup& group, bool manages) {
    using namespace ugroup_flag;
    // is_auto_sub and is_restricted_communication can be changed by root only; they are missing
    // from what managers get below.
    if (cur.user.isroot) return non_members_can_find | is_auto_sub | is_add_friends | is_restricted_communication;
    if (!manages || !cur.user.local) return 0;
    return (user_ugroups_all_others_find(cur.user.inf) ? non_members_can_find : 0) |
           (cur.user.uid == group.creator && user_ugroups_others_see(cur.user.inf) ? is_add_friends : 0);
}

// When this gives false the refusal has already been sent, so the caller must return without
// answering again.
bool ugroup_feature_check() {
    if (cur.is_admin_cmd || user_can_use_user_groups(cur.user.inf)) return true;
    cmd_ok_lang(false, "You may not use user groups");
    return false;
}

void cmd_ugroup_message(chan& c, bool ok, bool admin, std::string_view text) {
    if (cur.is_zelvik_client) return cmd_ok(ok, text);
    tpl_set_on("is_success", ok);
    tpl_set(admin ? "message" : "only_message", text);
    // In administration the text appears as a message on the search page, so the work can go on
    // from there; otherwise it is all that the group page shows.
    if (admin) return cmd_ugroup_search(c, true);
    tpl_set("is_ugroup_standard", "true");
    tpl_show("ugroup.htm");
}

void cmd_ugroup(chan& c, const ugroup& group, const umember_list& list, bool saved, bool admin) {
    const ugroup_page page{group, list, admin};
    // Saving can take away one's own right to view. The answer is then still a success, since
    // saved is passed on as ok, but the page itself is not shown.
    if (!cur.user.isroot && !umember_can_view(group, page.me))
        return cmd_ugroup_message(
            c, saved, admin,
            saved ? lang_get("Changes successfully saved. You are no longer allowed to view that user group.\n")
                  : lang_get("You aren't allowed to view that user group"));

    const std::vector<const umember*> rows = rows_of(page);
    const bool gets_lines = cur.is_zelvik_client && c.client_version >= lib_version_to_int(member_lines_version);
    set_group_vars(page);
    set_rights_vars(page, rows);
    tpl_set("notice", saved ? saved_text(page) : "");
    tpl_set_on("do_show_members", !gets_lines);
    tpl_set_on("is_admin_ugroups", admin);
    tpl_set_if("admin_cmd_append", admin, "_admin");
    // set_paging_vars runs here, while the capture is made, so its variables are set before
    // tpl_show2. The callback holds page by reference and shown points into rows; both live until
    // this function ends.
    tpl_set_callback([&, shown = set_paging_vars(rows)] {
        for (int row = 0; const umember* member : shown) show_member(page, *member, row++);
    });
    tpl_show2(admin && !cur.is_zelvik_client ? "config_ugroup.htm" : "ugroup.htm");
    if (gets_lines) cmd_ugroup_hprintf_members(page);
}

void cmd_ugroup_show(chan& c, int ugid, bool saved, bool admin) {
    const ugroup* group = ugroup_get(ugid);
    const umember_list* list = group ? ugroup_members_get(ugid) : nullptr;
    if (!list) return cmd_ugroup_message(c, false, admin, no_such_ugroup(ugid));
    cmd_ugroup(c, *group, umember_list(*list), saved, admin);  // a copy: the page may ask about other groups
}

void cmd_get_ugroup(chan& c, bool admin) {
    if (!admin && !ugroup_feature_check()) return;
    const bool joins = form_def("join") && cur.user.local && form_find_int("hid") == host_id();
    // Joining changes the group although the same command also serves plain links, so the check of
    // the form is made here and not in the command table.
    if (joins && !(own_form_check() && cmd_ugroup_join2(c))) return;
    cmd_ugroup_show(c, form_find_int("ugid"), false, admin);
}

void cmd_new_ugroup(chan& c, bool admin) {
    if (!admin && !ugroup_feature_check()) return;
    if (!admin && !(cur.user.local && user_can_create_ugroups(cur.user.inf)))
        return cmd_ugroup_message(c, false, admin, lang_get("You aren't allowed to create user groups"));
    // A change by 0 only asks whether the user is within the limit; opening the form does not
    // count as a new group.
    if (!admin && !user_change_num_ugroups(cur.user.uid, 0))
        return cmd_ugroup_message(c, false, admin, lang_get("You have too many existing user groups"));
    // Nothing is stored yet: the group and its member list exist only while the page is shown. The
    // creator must be set before that, because show_member and umember_changeable compare against
    // it.
    ugroup group = ugroup_create_temp("");
    group.creator = cur.user.uid;
    cmd_ugroup(c, group, ugroup_create_temp_members(cur.user.hid, cur.user.uid, cur.user.display), false, admin);
}
