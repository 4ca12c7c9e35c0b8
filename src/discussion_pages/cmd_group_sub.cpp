/*
 * Keeps the current user's list of groups and rooms: shows it on pages, in the menu and to the
 * desktop client, and saves changes to it. cmd_listed_groups builds the sorted list, with
 * discussions before rooms, and the row callbacks and the menu count what is new in each entry. A
 * change goes first to the group's member record and then to the user's own subscriptions; a page
 * with many rows does this in turns, with its state in sub_saving. cmd_subscriptions_changed
 * compares a digest to tell whether a session's groups have moved on.
 */
#include "discussion_pages/cmd_group_sub.h"

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <utility>

#include "account/cmd_friends.h"
#include "account/cmd_user.h"
#include "account/outcome.h"
#include "admin/cmd_advert.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_search.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/group_texts.h"
#include "discussions/item_access.h"
#include "discussions/item_index.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "hosts/hosts.h"
#include "messages/msg_page.h"
#include "messages/umsg_summary.h"
#include "users/current_user.h"
#include "users/loggedin.h"
#include "users/rooms.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr size_t max_listed = 5000;
constexpr size_t max_in_menu = 30;
constexpr int max_lines_read = 100;  // of a room, to count those that are new

// ---- The list

bool uses_kind_of(const gdat& group) {
    return group_ischat(group) ? cmd_use_chat_rooms() : cmd_use_discussions();
}

// This server can judge only its own groups, so one on another server never counts as closed here.
bool is_closed_to(int hid, int gid, int uid) {
    return hid == host_id() && !member_can_read(gid, host_id(), uid);
}

void add_all_readable(listed_groups& list, int uid) {
    std::set<std::pair<int, int>> listed;
    // Subscribed groups are already in the list and must not come a second time as unsubscribed.
    for (const listed_group& each : list) listed.emplace(each.group.hid, each.group.gid);
    for (const gdat* group : group_search({.include_private = true, .include_remote = true})) {
        if (list.size() == max_listed) return;
        if (hosts_exists(group->hid) && uses_kind_of(*group) && !is_closed_to(group->hid, group->gid, uid) &&
            !listed.contains({group->hid, group->gid}))
            list.push_back({*group, {.hid = group->hid, .gid = group->gid}, false});
    }
}

// Of two with the same title, the later comes first.
void sub_list_sort(listed_groups& list) {
    // The stable sort keeps equal titles in the order it finds them, so reversing first is what
    // puts the later one ahead.
    std::ranges::reverse(list);
    std::ranges::stable_sort(list, {}, [](const listed_group& each) {
        // False sorts before true, so all discussions precede all rooms. cmd_tpl_set_sub_rows
        // depends on that when it looks for the first room and at both ends of the list.
        return std::pair(group_ischat(each.group), str_lower(gdat_just_title(each.group)));
    });
}

// Nothing is counted in a group that has been closed to him.
int new_articles(const listed_group& each) {
    if (is_closed_to(each.group.hid, each.group.gid, cmd_cur_uid())) return 0;
    return cmd_group_get_num_items_int(each.group, each.sub.last_item);
}

// In a room to which he has subscribed, as all have who have been there, those that it would still show him if he came
// in now. That he has seen none tells nothing: perhaps nobody had spoken yet.
int new_lines(const listed_group& each) {
    const gdat& room = each.group;
    const int uid = cmd_cur_uid(), last_seen = each.sub.last_item, most = ini_get_int(setting::chat_messages);
    const time_t too_old = time_now() - ini_get_time(setting::chat_messages_from);
    // The cheap tests come first and spare reading lines in rooms that can't have news, such as
    // one whose last post is already too old to show.
    if (!each.is_subscribed || room.last_post <= too_old || is_closed_to(room.hid, room.gid, uid)) return 0;
    // The lines of another server's room aren't read here, so its count comes from the group's
    // record and isn't filtered by date, rights or ignored users.
    if (room.hid != host_id()) return std::min(group_get_num_new_int(room, last_seen), most);

    const item_viewer viewer = cmd_item_viewer(room.gid);
    const int first = std::max(last_seen, room.max - max_lines_read);
    int count = 0;
    for (int n = room.max; n > first && count < most; n--) {
        const std::optional<idx_item> line = idx_read_item(room.gid, n);
        // Lines are read from the newest back, so the first that is too old ends the count. A line
        // that can't be read is passed over and doesn't end it.
        if (line && line->date <= too_old) break;
        // Lines that he may not see or whose writer he ignores don't count, so they raise no false
        // news.
        count += line && item_can_see(viewer, *line) &&
                 !cmd_is_ignoring_user(room.gid, viewer.hid, uid, line->from_hid, line->from_uid);
    }
    return count;
}

bool has_news(const listed_group& each) {
    return (group_ischat(each.group) ? new_lines(each) : new_articles(each)) > 0;
}

// ---- Rows

bool client_is_at_least(std::string_view version) {
    // False for every browser, whatever version is asked for.
    return cur.is_zelvik_client && cur.zelvik_client_version >= lib_version_to_int(version);
}

// The text for the desktop client: numbers that each end in a colon, then three counts and the
// title. A client older than a number's version doesn't get that number at all, not even an empty
// place, so the same field stands at different positions for different clients.
std::string group_data(const listed_group& each) {
    const gdat& group = each.group;
    // The two rights at the end of the numbers are sent as 0 for another server's group or a user
    // who isn't local.
    const bool is_ours = group.hid == host_id() && cur.user.local;
    const struct {
        const char* since;
        int64_t value;
    } numbers[] = {
        {"1.1r", group_ischat(group)},
        {"1.1r", group.hid},
        {"1.1r", group.gid},
        {"1.1r", each.sub.sendmail},
        {"2.4c", gdat_is_encrypted(group)},
        {"1.5d", each.sub.send_im},
        {"2.6b", each.sub.auto_open},
        {"2.1n", slave_encode_last_post(group)},
        {"1.5i", is_ours && user_can_modify_every_group_users(cmd_cur_inf())},
        {"1.5i", is_ours && user_can_modify_every_group(cmd_cur_inf())},
    };
    std::string data;
    for (const auto& field : numbers)
        if (client_is_at_least(field.since)) data += std::to_string(field.value) + ":";
    data += cmd_group_get_num_items(group) + ":" + cmd_group_get_num_new(group, each.sub.last_item) + ":" +
            group_get_num_users(group) + ":" + gdat_just_title(group);
    const std::string news_name = ini_true(setting::show_nntp_names) ? gdat_nntp_name(group) : "";
    return news_name.empty() ? data : data + " (" + news_name + ")";
}

void show_row(const listed_group& each, int row) {
    const gdat& group = each.group;
    const bool is_chat = group_ischat(group);
    const int unseen = is_chat ? new_lines(each) : new_articles(each);
    // Rooms never get a link for posting. For another server's group the link is offered
    // unchecked, because the rights of its members aren't looked up here.
    const bool may_post =
        !is_chat && (group.hid != host_id() || member_can_post(group.gid, cmd_cur_hid(), cmd_cur_uid()));
    cmd_tpl_set_group_row(group);
    tpl_set("group_data", client_is_at_least("1.1r") ? group_data(each) : "");
    tpl_set_int("c_i", row);
    tpl_set_int("sub_i", row);
    tpl_set_int("hid", group.hid);
    tpl_set_int("gid", group.gid);
    tpl_set("group_total", cmd_group_get_num_items(group));
    tpl_set("group_new", group_val(group, unseen));
    tpl_set_on("has_new", unseen > 0);
    tpl_set("group_nonline", group_get_num_users(group));
    tpl_set_checked("email_checked", each.sub.sendmail);
    tpl_set_checked("im_checked", each.sub.send_im);
    tpl_set_checked("auto_open_checked", each.sub.auto_open);
    tpl_set_int("is_chatroom", is_chat);
    tpl_set_on("chatroom", is_chat);
    tpl_set_if("post_ref", may_post, cmd_group_command_ref(group.hid, group.gid, "cmd_post"));
    tpl_set("group_nntp_ref", ini_true(setting::show_nntp_names) ? lib_textarea_encode(group_nntp_ref(group)) : "");
    tpl_show_cb();
    // Set after the row is shown, so the first row is shown before this is on and later ones after
    // it.
    tpl_set_on("at_least_one_group", true);
}

tpl_callback rows_of(const std::shared_ptr<const listed_groups>& list, bool discussions, bool rooms) {
    // Captures by value: the shared pointer keeps the list alive until the template calls back,
    // after this function has returned.
    return [=] {
        for (int row = 0; const listed_group& each : *list) {
            if (group_ischat(each.group) ? rooms : discussions) show_row(each, row);
            // Rows that are left out count too, so a row has the same number in each callback over
            // one list. With three discussions and two rooms, the rooms are 3 and 4 even when
            // shown alone.
            row++;
        }
    };
}

// ---- Changing

enum class sub_change { saved, refused, failed };

// The group's side of it. He may always leave, but join only what is there and open to him. Another server's group may
// live on though we know nothing of it, as when it is no longer world-wide.
sub_change change_membership(const member_user& user, const sub_rec& wanted) {
    const group_choices choices{wanted.sendmail, wanted.send_im, wanted.auto_open, wanted.delete_it};
    const gdat* group = group_getrec_fast(wanted.hid, wanted.gid);
    // Three things are needed to join: a known record, the user's right to the feature, and a
    // group that isn't closed to him.
    const bool open = group && group_feature_allowed(*group, uinfo_find(host_id(), user.uid)) &&
                      !is_closed_to(wanted.hid, wanted.gid, user.uid);
    if (!open && !wanted.delete_it) return sub_change::refused;
    // A missing group on this server, or one on a host no longer known, has no membership to end.
    // That counts as saved, so the entry can still leave his own list.
    const bool is_gone = !group && (wanted.hid == host_id() || !hosts_exists(wanted.hid));
    const bool saved = is_gone || member_do_default(wanted.hid, wanted.gid, user, choices);
    return saved ? sub_change::saved : sub_change::failed;
}

// Changes one subscription at once and answers with a short text, unlike save_rows, which goes
// through a whole page.
void cmd_sub_set(chan&) {
    if (!own_account()) return;
    const auto is_on = [](const char* field) { return form_find_int(field) != 0; };
    // keep_last_item stands where the last item seen would be, since this form changes the choices
    // and not how far he has read.
    const sub_rec wanted{form_find_int("hid"), form_find_int("gid"), keep_last_item, is_on("email"),
                         is_on("im"),          is_on("auto_open"),   is_on("del")};
    const member_user user{cmd_cur_hid(), cmd_cur_uid(), cur.user.display, uinfo_email(cmd_cur_inf())};
    const sub_change group_side = change_membership(user, wanted);
    if (group_side == sub_change::refused) return cmd_ok_lang(false, "You aren't allowed to subscribe to that group");
    // His own list is written only after the group's side has succeeded, since the failed case
    // ends the test before sub_do_all.
    if (group_side == sub_change::failed || !sub_do_all(user.uid, {&wanted, 1}))
        return outcome_answer(outcome_not_saved());
    cmd_ok_lang(true, "Change OK");
}

// Everything that saving needs after the first turn, taken from the form and the user beforehand.
struct sub_saving {
    int uid;
    std::string display, email;
    std::vector<sub_rec> wanted;  // those that differ from what is stored
    size_t next = 0;
    std::vector<sub_rec> changes;  // their groups know of them
    bool all_saved = true;
};

// Each group is told first, then his own list is written once. What is cut short between the two still differs, so
// saving the page again completes it.
bool save_turn(sub_saving& saving, const turn& time) {
    const member_user user{host_id(), saving.uid, saving.display, saving.email};
    while (saving.next < saving.wanted.size()) {
        // The index moves on before the work, so a turn does at least one group and none is told
        // twice.
        const sub_rec& each = saving.wanted[saving.next++];
        const sub_change group_side = change_membership(user, each);
        if (group_side == sub_change::saved) saving.changes.push_back(each);
        // A refused group doesn't make the whole a failure; it just stays out of the changes. Only
        // an error in saving is reported.
        saving.all_saved &= group_side != sub_change::failed;
        // If time runs out at the very last group, another turn still follows: it skips the loop
        // and writes the list below.
        if (time.is_over()) return true;
    }
    saving.all_saved &= sub_do_all(saving.uid, saving.changes);
    return false;
}

// Rows of the search have no choices: they subscribe, and leave a subscription that exists as it is.
template <bool has_choices>
std::vector<sub_rec> rows_to_save() {
    std::map<std::pair<int, int>, sub_rec> stored;
    // Keyed by host and group, because a gid alone may occur on several servers.
    for (const sub_rec& sub : sub_get(cmd_cur_uid())) stored.try_emplace({sub.hid, sub.gid}, sub);
    std::vector<sub_rec> wanted;
    for (const int row : form_row_numbers()) {
        // A box counts as ticked when its field isn't empty. Without choices all of them are off,
        // deletion included.
        const auto is_on = [row](const char* field) { return has_choices && !form_findi(field, row).empty(); };
        sub_rec sub{str_to_int(form_findi("c_hid", row)),
                    str_to_int(form_findi("c_gid", row)),
                    keep_last_item,
                    is_on("c_email"),
                    is_on("c_im"),
                    is_on("c_auto_open"),
                    is_on("c_delete")};
        const auto known = stored.find({sub.hid, sub.gid});
        const bool is_known = known != stored.end();
        // Makes the comparison below turn on the choices alone; otherwise the placeholder would
        // make every row look changed.
        if (is_known) sub.last_item = known->second.last_item;
        // An existing subscription is passed on with its stored choices, so subscribing from the
        // search can't switch off his mail or messages.
        if (is_known && !has_choices)
            sub = known->second;
        else if (is_known ? sub == known->second : sub.delete_it)
            continue;
        // Set back after the comparison, so that saving doesn't write a reading position that may
        // be outdated by then.
        sub.last_item = keep_last_item;
        wanted.push_back(sub);
    }
    return wanted;
}

// The group's own page, or its row in the search: who looks round may want another one too.
std::string page_of_the_button() {
    const std::vector<int> rows = form_row_numbers();
    const int row = rows.empty() ? 0 : rows.front();
    const int hid = str_to_int(form_findi("c_hid", row)), gid = str_to_int(form_findi("c_gid", row));
    if (form_find("back") != "search") return cmd_group_ref(hid, gid);
    // The anchor brings him back to the row he used: group 7 on host 1 gives "#group-1-7" after
    // the search link.
    return str_format("%s#group-%d-%d", cmd_group_search_ref().c_str(), hid, gid);
}

template <bool has_choices>
void save_rows(chan& c) {
    if (!own_account()) return;
    // The rows are read from the form here, before the first turn, and the state is shared because
    // both functions below need it.
    const auto saving = std::make_shared<sub_saving>(
        sub_saving{cmd_cur_uid(), cur.user.display, uinfo_email(cmd_cur_inf()), rows_to_save<has_choices>()});
    cmd_change_in_turns(
        c, [saving](const turn& time) { return save_turn(*saving, time); },
        [&c, saving] {
            // The order matters: a failure is told before anything else, the client wants a bare
            // answer and no page, and the list is shown only if there was no page to go back to.
            if (!saving->all_saved) return outcome_answer(outcome_not_saved());
            if (cur.is_zelvik_client) return cmd_ok_lang(true, "OK");
            if (cmd_go_back("", page_of_the_button())) return;
            tpl_set("notice", lang_get("Your subscriptions have been saved"));
            cmd_show_subscribed_groups(c);
        });
}

// ---- Other pages

void cmd_article_refresh(chan&) {
    // The answer is a small page whose script asks the menu's frame to refresh its articles, if
    // there is such a frame.
    tpl_set("update_code", "xwin=FindFrame('menu');if (xwin) xwin.RefreshArticles()");
    tpl_show2("update.htm");
}

void cmd_main2(chan&) {
    for (const char* preference : {"friends_window", "menu_at_top"})
        tpl_set_on(preference, cmd_user_prefers(preference, false));
    // The frame needs instant messages as well as the wish for it, so switching them off hides it
    // for everyone.
    tpl_set_on("friends_frame", cmd_user_prefers("friends_frame", false) && cmd_use_instant_messages());
    cmd_check_show_groups();
    tpl_show2("main_frame2.htm");
}

const command_table commands{
    {chain::any_user, 95, "cmd_article_refresh", match::either, cmd_article_refresh},
    {chain::local_user, 48, "cmd_sub_save", match::either, save_rows<true>, sent_from::own_form},
    {chain::local_user, 49, "cmd_sub_set", match::either, cmd_sub_set, sent_from::own_form},
    {chain::local_user, 107, "cmd_main2", match::either, cmd_main2},
    {chain::local_user, 112, "cmd_list_groups", match::either, cmd_show_subscribed_groups},
    {chain::local_user, 138, "cmd_subscribe_groups", match::either, save_rows<false>, sent_from::own_form},
};

}  // namespace

// Empty when there is no local user. Groups that are deleted, unknown or on an unknown host are
// left out, though his subscriptions to them stay stored. A browser also gets no group of a kind
// that is switched off, while the desktop client does.
listed_groups cmd_listed_groups() {
    const int uid = cmd_cur_local_uid();
    listed_groups list;
    if (uid <= 0) return list;
    for (const sub_rec& sub : sub_get(uid)) {
        const gdat* group = hosts_exists(sub.hid) ? group_getrec_fast(sub.hid, sub.gid) : nullptr;
        if (group && !group_isdeleted(*group) && (cur.is_zelvik_client || uses_kind_of(*group)))
            list.push_back({*group, sub});
        if (list.size() == max_listed) break;
    }
    // Where the search for groups isn't offered, whatever he may read is listed as well, since he
    // couldn't find it otherwise.
    if (!ini_true(setting::show_find_groups)) add_all_readable(list, uid);
    sub_list_sort(list);
    return list;
}

tpl_callback cmd_sub_rows() {
    // Sorted by title alone, without the groups that have news coming first as in
    // cmd_tpl_set_sub_rows.
    return rows_of(std::make_shared<const listed_groups>(cmd_listed_groups()), true, true);
}

void cmd_tpl_set_sub_rows() {
    const auto list = std::make_shared<listed_groups>(cmd_listed_groups());
    if (!cur.is_zelvik_client) {
        const auto rooms =
            std::ranges::find_if(*list, [](const listed_group& each) { return group_ischat(each.group); });
        // Each kind is partitioned by itself, which brings news to the front and leaves the border
        // between discussions and rooms where it was. Within each part the order by title remains.
        std::stable_partition(list->begin(), rooms, has_news);
        std::stable_partition(rooms, list->end(), has_news);
    }
    tpl_set_on("no_groups", list->empty());
    // As discussions come first, a room at the front means that there are none; likewise a
    // discussion at the back means that there are no rooms.
    tpl_set_on("no_discussions", list->empty() || group_ischat(list->front().group));
    tpl_set_on("no_chatrooms", list->empty() || !group_ischat(list->back().group));
    tpl_set_on("can_send_email", kalto_allow_outgoing_discussion_email());
    cmd_tpl_set_item_target();
    // The three callbacks share one list, for everything, discussions only and rooms only, so a
    // page may use whichever it needs without building the list again.
    tpl_set_callback_sub(rows_of(list, true, true));
    tpl_set_callback3(rows_of(list, true, false));
    tpl_set_callback4(rows_of(list, false, true));
}

void cmd_check_show_groups() {
    // The list is costly to build, so a page gets it only when the request has "show_groups".
    if (form_def("show_groups")) cmd_tpl_set_sub_rows();
}

// The variables common to a row of the search and a row of the subscriptions. Both call this first
// and then set their own, which may replace some of these.
void cmd_tpl_set_group_row(const gdat& group) {
    const bool is_chat = group_ischat(group);
    tpl_set_gdat_name(group);
    tpl_set_int("group_hid", group.hid);
    tpl_set_int("group_gid", group.gid);
    tpl_set("group_host", hosts_get_info(group.hid));
    cmd_tpl_host_set(group.hid);
    tpl_set("group_ref", cmd_group_command_ref(group.hid, group.gid, is_chat ? "chat_list" : "group_list"));
    tpl_set("group_ref2", cmd_group_ref(group.hid, group.gid));
    tpl_set("group_page_ref", cmd_is_visitor() ? cmd_forum_ref(group.gid) : cmd_group_ref(group.hid, group.gid));
    tpl_set("last_post", group_last_post(group));
    tpl_set_on("has_posts", group.last_post != 0);
    tpl_set_on("isgroup", !is_chat);
    tpl_set_on("is_local_group", group.hid == host_id());
    tpl_set_on("is_moderated", gdat_is_moderated(group));
    tpl_set_on("is_encrypted", gdat_is_encrypted(group));
}

void cmd_tpl_set_menu_groups() {
    struct menu_group {
        int hid, gid, count;
    };
    // Rooms add to the count of new lines but get no entry of their own in the menu.
    std::vector<menu_group> groups;
    int64_t total = 0, lines = 0;
    for (const listed_group& each : cmd_listed_groups()) {
        if (group_ischat(each.group)) {
            lines += new_lines(each);
            continue;
        }
        groups.push_back({each.group.hid, each.group.gid, new_articles(each)});
        total += groups.back().count;
    }
    std::ranges::stable_partition(groups, [](const menu_group& each) { return each.count > 0; });
    // Cut only after those with news have moved to the front, so quiet groups are dropped first.
    // The total was added up before this: of 40 discussions the menu names 30, yet new_articles
    // covers all 40.
    groups.resize(std::min(groups.size(), max_in_menu));
    tpl_set_on("has_discussions", cmd_use_discussions());
    tpl_set_if("new_articles", total > 0, std::to_string(total));
    tpl_set_if("new_lines", lines > 0, std::to_string(lines));
    // Works on a copy, because the template calls it after this function has returned. The names
    // are looked up only then, for at most 30 groups.
    tpl_set_callback2([groups] {
        for (const menu_group& each : groups) {
            tpl_set("menu_group_ref", cmd_group_ref(each.hid, each.gid));
            tpl_set("menu_group_name", group_just_title(each.hid, each.gid));
            tpl_set_if("menu_group_new", each.count > 0, std::to_string(each.count));
            tpl_show_cb();
        }
    });
}

bool cmd_subscriptions_changed(loggedin_entry& session) {
    // If no group at all has changed since this session last asked, the subscriptions needn't be
    // gone through.
    if (std::exchange(session.groups_checked_at, group_change_count()) == group_change_count()) return false;
    uint64_t digest = 0;
    for (const sub_rec& sub : session.subs) {
        const gdat* group = group_getrec_fast(sub.hid, sub.gid);
        if (!group) continue;
        if (group_ischat(*group))  // the first new line tells, not each
            digest = digest * 1'000'003 + (group->max > sub.last_item ? sub.last_item + 1 : 0);
        else
            for (const int number : {group->max, group->tot, group->first_not_accepted})
                digest = digest * 1'000'003 + number;
    }
    // Stores the new digest as it compares, so one change is reported once.
    return std::exchange(session.groups_digest, digest) != digest;
}

// Storing his record would make a member of him again where he has been shut out.
void cmd_update_sub_email(int uid, std::string_view display, std::string_view address) {
    for (const sub_rec& sub : sub_get(uid))
        if (!is_closed_to(sub.hid, sub.gid, uid))
            member_do_default(sub.hid, sub.gid, {host_id(), uid, display, address},
                              {sub.sendmail, sub.send_im, sub.auto_open});
}

void cmd_show_subscribed_groups(chan& c) {
    if (!local_check()) return;
    const Uinf* user = cmd_cur_inf();
    const int uid = cmd_cur_uid();
    // Returning to this page clears a stored "web_show_page", except when the request says by
    // "rows_beside" that the rows are only shown beside something else.
    if (user_value_int(uid, "web_show_page") != 0 && !form_def("rows_beside"))
        user_value_set(uid, "web_show_page", "0");

    tpl_set_callback(r_friends_cb);
    tpl_set_callback_ignore(r_ignore_cb);
    // Has to come before is_newcomer below, which reads the "no_groups" that this sets.
    cmd_tpl_set_sub_rows();

    tpl_set_on("f_create_groups", user_can_create_groups(user));
    tpl_set_on("f_create_chats", user_can_create_chats(user));
    tpl_set_on("f_create_global_groups", user_can_create_global_groups(user));
    tpl_set_on("f_create_global_chats", user_can_create_global_chats(user));
    if (c.loggedin) user_showinfo(*c.loggedin);
    tpl_set_on("waiting", umsg_get_summary(uid).num_tot > 0);
    // He counts as a newcomer if his list is empty or if he has no last message.
    tpl_set_on("is_newcomer", !tpl_get("no_groups").empty() || umsg_get_summary(uid).last_mid == 0);
    tpl_set("my_display", cur.user.display);
    tpl_set_int("my_hid", cur.user.hid);
    tpl_set_int("my_uid", cur.user.uid);
    // The details and the image are for the client alone, and they need his record, which may be
    // missing.
    if (c.client && user) {
        cmd_tpl_set_user_details3("my_details", *user, c.client_version);
        cmd_tpl_set_image();
    }
    tpl_set("is_group_list", "true");
    tpl_set("help_location", "subscribe.htm");
    // The menu's places for groups and for rooms each show their own kind.
    const bool is_one_kind = !c.client && (tpl_reset("chats_only") || form_def("discussions_only"));
    if (is_one_kind) msg_take_note();
    // The client gets main.htm even if it sends one of the two fields, as does a browser that
    // sends neither.
    tpl_show2(is_one_kind ? "subscriptions.htm" : "main.htm");
}
