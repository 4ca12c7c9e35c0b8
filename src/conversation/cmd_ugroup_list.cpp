// A user's own user groups: his list, finding others and joining them.
#include "conversation/cmd_ugroup_list.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "account/outcome.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "conversation/cmd_ugroup.h"
#include "core/ini.h"
#include "user_groups/ugroup_rights.h"
#include "user_groups/ugroup_search.h"
#include "user_groups/ugroup_sync.h"
#include "users/friends.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

// The greatest number of hits a search may skip. The offset comes from the form, so
// cmd_ugroup_search clamps it: with pages of 20, paging down from 990 asks for 1010 and gets 1000,
// and paging down again stays there.
constexpr int max_search_from = 1000;

bool is_personal(const friend_entry& group) {
    return group.flags & umember_flag::personal;
}

// Reads the stored list afresh and drops the groups he has hidden, which stay in the store without
// can_see. Personal groups are moved to the front, each half keeping its stored order.
// cmd_ugroup_list_vars and the headings in cmd_ugroup_list_cb depend on that order.
friend_list listed_groups() {
    friend_list groups = user_ugroups_read(cmd_cur_local_uid());
    std::erase_if(groups, [](const friend_entry& group) { return !(group.flags & umember_flag::can_see); });
    std::ranges::stable_partition(groups, is_personal);
    return groups;
}

void cmd_ugroup_list(chan&) {
    if (!own_account() || !ugroup_feature_check()) return;
    cmd_ugroup_list_vars();
    tpl_set_callback(cmd_ugroup_list_cb);
    tpl_set("is_ugroup_list", "true");
    tpl_set("help_location", "user_groups.htm");
    tpl_show2("ugroup_list.htm");
}

// The group has gone, or has dropped him without a word, as a private one does.
bool is_stale(const Uinf& me, const friend_entry& group) {
    // Membership is checked only for groups of this host. A group of another host therefore never
    // counts as stale here.
    return group.hid == host_id() && !ugroup_is_member(group.uid, me.hid, me.uid, false);
}

// The group hears first, since it is its list that decides what he receives.
bool choose(const Uinf& me, const friend_entry& group, uint32_t flags) {
    // A stale group is not asked, so that he can still change his own entry for it. Otherwise a
    // refusal by the group ends the expression, and his own list keeps its old flags.
    return (is_stale(me, group) || ugroup_member_set(group.hid, group.uid, uinfo_display(me), me.hid, me.uid, flags)) &&
           user_ugroup_set(me.uid, group.hid, group.uid, flags, group.display);
}

// Works in two steps: the form is first compared with the stored list, then only the real
// differences are carried out in turns. The page follows when the last one is done.
void cmd_ugroup_list_save(chan& c) {
    const Uinf* me = own_account();
    if (!me || !ugroup_feature_check()) return;
    const friend_list groups = user_ugroups_read(me->uid);
    std::vector<std::pair<friend_entry, uint32_t>> choices;
    for (const int n : form_row_numbers()) {
        const friend_entry* group =
            user_list_find(groups, str_to_int(form_findi("c_hid", n)), str_to_int(form_findi("c_ugid", n)));
        // Rows that match nothing in his own list are ignored, so the form cannot add a group this
        // way.
        if (!group) continue;
        uint32_t flags = group->flags;
        // Deleting only hides the group: can_see goes, the other flags stay.
        if (!form_findi("c_delete", n).empty()) flags &= ~umember_flag::can_see;
        // An empty c_receive means off, but counts only where he may change it. With can_see,
        // receive and can_change_receive stored and the field empty, receive is dropped and the
        // row is queued; without can_change_receive the flags stay equal and nothing is queued.
        if (flags & umember_flag::can_change_receive)
            flags = with_flags(flags, umember_flag::receive, !form_findi("c_receive", n).empty());
        if (flags != group->flags) choices.emplace_back(*group, flags);
    }
    // Shared by the work and the closing step, which may both run after this function has
    // returned. `&=` still evaluates its right side after a failure, so one failed group does not
    // stop the others, but the answer is "Saved" only if all succeeded.
    const auto saved = std::make_shared<bool>(true);
    const auto save_one = [me, saved](const auto& choice) { *saved &= choose(*me, choice.first, choice.second); };
    cmd_change_in_turns(c, turns_for_each(std::move(choices), save_one), [&c, saved] {
        if (outcome_needs_page(*saved ? user_result{true, lang_get("Saved")} : outcome_not_saved())) cmd_ugroup_list(c);
    });
}

// Empty on success, else the text to show. A group already in his list with can_find or can_see
// needs only can_see switched on, which also works for groups of other hosts. Anything else is a
// new membership and must be local.
refusal join(const Uinf& me, int hid, int ugid) {
    const std::optional<friend_entry> listed = user_ugroup_find(me.uid, hid, ugid);
    if (listed && !is_stale(me, *listed) && (listed->flags & (umember_flag::can_find | umember_flag::can_see)))
        return outcome_unless_saved(choose(me, *listed, listed->flags | umember_flag::can_see));
    if (hid != host_id()) return lang_get("Can't join non-local user groups");

    // The group decides which flags he gets. What it returns, not the two flags asked for, goes
    // into his own list, so that both sides agree.
    const std::optional<uint32_t> flags = ugroup_member_set2(
        ugid, cur.user.display, hid, cur.user.uid, umember_flag::can_see | umember_flag::can_find, cur.user.isroot);
    if (!flags) return lang_stringf("Not allowed to join user group (%d)", ugid);
    return outcome_unless_saved(user_ugroup_set(cur.user.uid, hid, ugid, *flags, ugroup_display(ugid), false));
}

// Both checks answer for themselves when they refuse. The notice must be set before the list is
// drawn, since it appears on that page.
void cmd_ugroup_join(chan& c) {
    if (!ugroup_feature_check() || !cmd_ugroup_join2(c)) return;
    tpl_set("notice", lang_get("You have joined the user group. Choose below whether you receive its messages."));
    cmd_ugroup_list(c);
}

void cmd_ugroup_search_cb(const friend_list& hits, bool admin) {
    for (const friend_entry& group : hits) {
        tpl_set_int("hid", group.hid);
        tpl_set_int("ugid", group.uid);
        cmd_tpl_host_set(group.hid);
        tpl_set("name", group.display);
        // In the administration a hit leads to the group's page there; for everybody else it leads
        // to joining, which needs the host as well.
        if (admin)
            tpl_set_cmd("join_ref", "cmd_admin_ugroup", "&ugid=%d", group.uid);
        else
            tpl_set_cmd("join_ref", "cmd_ugroup_join", "&hid=%d&ugid=%d", group.hid, group.uid);
        tpl_set_checked("is_personal", is_personal(group));
        tpl_show_cb();
    }
}

// The two commands that change something accept only the site's own forms; the list and the search
// merely read. The search is bound to admin = false here.
const command_table commands{
    {chain::any_user, 98, "cmd_ugroup_list", match::either, cmd_ugroup_list},
    {chain::any_user, 103, "cmd_ugroup_list_save", match::either, cmd_ugroup_list_save, sent_from::own_form},
    {chain::any_user, 104, "cmd_ugroup_search", match::either, [](chan& c) { cmd_ugroup_search(c, false); }},
    {chain::any_user, 105, "cmd_ugroup_join", match::either, cmd_ugroup_join, sent_from::own_form},
};

}  // namespace

void cmd_ugroup_list_vars() {
    const friend_list groups = listed_groups();
    // Personal groups come first, so the front entry tells whether there are any, and the back
    // entry whether there are public ones. The test for an empty list must precede front() and
    // back().
    tpl_set_on("is_ugroups", !groups.empty());
    tpl_set_on("is_personal_ugroups", !groups.empty() && is_personal(groups.front()));
    tpl_set_on("is_public_ugroups", !groups.empty() && !is_personal(groups.back()));
}

void cmd_ugroup_list_cb() {
    int row = 0;
    std::optional<bool> was_personal;
    for (const friend_entry& group : listed_groups()) {
        // Skipped before the heading and the row number are worked out, so a group without a link
        // neither leaves a gap in c_i nor uses up a heading.
        if (!tpl_set_cmd2(group.hid, "ugroup_ref", "cmd_get_ugroup", "&ugid=%d", group.uid)) continue;
        // was_personal starts empty and so differs from the first row whatever its kind. For
        // personal, personal, public, the first row opens the personal part and the third the
        // public one.
        const bool personal = is_personal(group), is_first = std::exchange(was_personal, personal) != personal;
        tpl_set_checked("is_first_personal_ugroup", is_first && personal);
        tpl_set_checked("is_first_public_ugroup", is_first && !personal);
        tpl_set_checked("is_personal", personal);
        tpl_set_checked("is_public", !personal);
        tpl_set("ugroup_name", group.display);
        tpl_set_int("c_i", ++row);
        tpl_set_int("hid", group.hid);
        cmd_tpl_host_set(group.hid);
        tpl_set_int("ugid", group.uid);
        tpl_set_checked("u_receive", group.flags & umember_flag::receive);
        tpl_set_checked("is_receive", group.flags & umember_flag::receive);
        tpl_set_checked("can_change_receive", group.flags & umember_flag::can_change_receive);
        tpl_set_checked("can_send", group.flags & umember_flag::can_send_to);
        tpl_set_cmd("send_ref", "cmd_ugroup_send", "&uhid=%d&ugid=%d", group.hid, group.uid);
        // Marks the group named in the request, such as the one just joined through
        // cmd_ugroup_join.
        tpl_set_checked("selected", group.hid == form_find_int("hid") && group.uid == form_find_int("ugid"));
        tpl_show_cb();
    }
}

bool cmd_ugroup_join2(chan& c) {
    const Uinf* me = own_account();
    if (!me) return false;
    const refusal why = join(*me, form_find_int("hid"), form_find_int("ugid"));
    if (why) cmd_ugroup_message(c, false, false, *why);
    return !why;
}

void cmd_ugroup_search(chan&, bool admin) {
    if (!admin && !ugroup_feature_check()) return;
    // At least 1, because the page number below divides by it.
    const int page = std::max(ini_get_int(setting::search_page_size), 1);
    // 64 bits, so that adding a page to a huge "from" cannot overflow before the clamp. With pages
    // of 20, paging up from 10 gives -10, which becomes 0; without either button the search starts
    // at 0.
    const int64_t shown_from = form_find_int("from");
    const int64_t wanted = form_def("page_down") ? shown_from + page : form_def("page_up") ? shown_from - page : 0;
    const ugroup_query query{.words = form_find("words"),
                             .match_all = admin || form_def("match_all"),
                             .uid = cmd_cur_local_uid(),
                             .members_only = !admin && form_def("members_only"),
                             .scope = admin             ? ugroup_scope::console
                                      : cur.user.isroot ? ugroup_scope::all
                                                        : ugroup_scope::findable,
                             .skip = int(std::clamp<int64_t>(wanted, 0, max_search_from)),
                             .max = page};
    const ugroup_hits hits = ugroup_do_search(query);

    tpl_set("words", query.words);
    tpl_set_checked("members_only", query.members_only);
    tpl_set_checked("match_all", query.match_all);
    tpl_set_int("from", query.skip);
    tpl_set_on("is_more", hits.more);
    tpl_set_on("is_less", query.skip > 0);
    tpl_set_if("page_num", hits.more || query.skip > 0, std::to_string(query.skip / page + 1));
    tpl_set_checked("isresults", !hits.groups.empty());
    tpl_set("is_ugroup_search", "true");
    tpl_set_on("is_admin_ugroups", admin);
    // Holds hits by reference, so it may run only while this function does.
    tpl_set_callback([&] { cmd_ugroup_search_cb(hits.groups, admin); });
    tpl_show2(admin && !cur.is_zelvik_client ? "config_ugroups.htm" : "ugroup_search.htm");
}
