/*
 * Decides whether the current user may enter a group or chat room, and fills in the names, rights,
 * links, counts and stars that its pages show. A check runs from disc_check through group_check to
 * group_check2: the last only finds the reason for a refusal, while group_check also sends it as
 * the answer. cmd_tpl_set_group_page is the main way in for pages and calls the setters of names,
 * rights and the intro link in turn. Who is asking is read from the current request each time, so
 * these functions give the right result only while that request is the current one.
 */
#include "discussion_pages/cmd_group_lib.h"

#include <algorithm>
#include <utility>

#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "discussions/group.h"
#include "discussions/group_find.h"
#include "discussions/group_texts.h"
#include "discussions/ifile.h"
#include "discussions/item_index.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "discussions/sub.h"
#include "hosts/hosts.h"
#include "messages/msg_page.h"
#include "users/current_user.h"
#include "users/loggedin.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/visit_pass.h"

namespace {

// The setting users_can_edit_own_posts.
constexpr int edit_unless_moderated = 1, edit_everywhere = 2;

// He may read, and would write if he joined: a group that is restricted to a user group wants that.
bool may_join_to_post(int gid, int hid, int uid) {
    // The test of uid keeps visitors out, and that of hid keeps out users of other servers. As
    // !member_can_post is required, can_join and can_post do not both hold for one user, unless
    // member_settings is told to grant everything.
    const gdat* group = group_local(gid);
    return group && uid > 0 && hid == host_id() && group->flags.has(group_flag::defaultpost) &&
           !member_joined(gid, hid, uid) && !user_prevent_posting2(hid, uid) && member_can_read(gid, hid, uid) &&
           !member_can_post(gid, hid, uid);
}

// The functions share one signature, so a further right needs only a row in the table below;
// member_settings goes through whatever is there.
struct right_variable {
    const char* name;
    const char* value;
    bool (*holds)(int gid, int hid, int uid);
};

constexpr right_variable right_variables[] = {
    {"can_mod", "true", member_can_mod},           {"can_moderate", "true", member_can_moderate},
    {"can_add", "true", member_can_add},           {"can_read", "true", member_can_read},
    {"can_post", "true", member_can_post},         {"can_join", "true", may_join_to_post},
    {"member_send_im", "checked", member_send_im}, {"member_send_email", "checked", member_sendmail},
};

// From one star on, in steps of a half.
constexpr const char* star_pictures[] = {"rating1",  "rating1b", "rating2",  "rating2b", "rating3",
                                         "rating3b", "rating4",  "rating4b", "rating5"};

// HTML for a browser, the bare text for the client. It has to be given plain text, since text that
// is encoded twice would show its entities.
std::string for_page(std::string_view text) {
    return cur.is_zelvik_client ? std::string(text) : lib_html_encode(text);
}

// Expects title to have been through for_page already and encodes only the news name. With the
// title Cooking and the name rec.food, the page gets "Cooking (rec.food)" if such names are shown,
// otherwise just "Cooking". Without an address the link falls back to the bare name.
void set_news_names(const gdat& group, const std::string& title) {
    const std::string name = for_page(gdat_nntp_name(group));
    const bool is_shown = !name.empty() && ini_true(setting::show_nntp_names);
    const std::string address = is_shown ? group_nntp_ref(group) : "";
    const std::string link =
        address.empty() ? name : str_format("<a href=\"%s\">%s</a>", for_page(address).c_str(), name.c_str());
    tpl_set("group_nntp_name", name);
    tpl_set("group_nntp_name_and_ref", link);
    tpl_set("group_name_and_nntp_name", is_shown ? title + " (" + name + ")" : title);
    tpl_set("group_name_and_nntp_name_and_ref", is_shown ? title + " (" + link + ")" : title);
}

}  // namespace

// ---- Entering

refusal group_check2(int gid, const char* kind, bool is_chat) {
    // The order decides which reason he is given. The right to the feature comes before anything
    // about the group, and a ban before the general right to read, so that a banned user is told
    // of the ban.
    if (is_chat && !user_can_use_chat_rooms(cmd_cur_inf())) return lang_get("You are not allowed to use chat rooms");
    if (!is_chat && !user_can_use_discussions(cmd_cur_inf())) return cmd_no_discussions_text();
    // A gid that was never in use gets the same text as a deleted group.
    const gdat* group = group_local(gid);
    if (!group || group_isdeleted(*group)) return lang_stringf("That %s has been deleted", kind);
    if (member_is_banned(gid, cmd_cur_hid(), cmd_cur_uid()))
        return lang_stringf("You've been banned from that %s", kind);
    if (!member_can_read(gid, cmd_cur_hid(), cmd_cur_uid()))
        return lang_stringf("You aren't allowed to enter that %s", kind);
    return {};
}

bool group_check(int gid, const char* kind, bool is_chat) {
    const refusal why = group_check2(gid, kind, is_chat);
    if (why) cmd_ok(false, *why);
    return !why;
}

bool disc_check(int gid) {
    return group_check(gid, cmd_group_kind(false), false);
}

const char* cmd_group_kind(bool is_chat) {
    if (is_chat) return lang_get("chat room");
    return cur.is_zelvik_client ? lang_get("discussion") : lang_get("group");
}

const char* cmd_no_discussions_text() {
    return cur.is_zelvik_client ? lang_get("You are not allowed to use discussion groups")
                                : lang_get("You are not allowed to use groups");
}

bool group_feature_allowed(const gdat& group, const Uinf* user) {
    return group_ischat(group) ? user_can_use_chat_rooms(user) : user_can_use_discussions(user);
}

void cmd_subscribeg(int gid) {
    const int hid = cmd_cur_hid(), uid = cmd_cur_uid();
    if (uid < 1) return;
    // A lasting member keeps the choices of his record. A local user without one, or with a
    // temporary one, keeps only auto_open from his subscription. A user of another server without
    // a lasting record gets the defaults.
    group_choices choices;
    if (std::optional<member_struct> member = member_find(gid, hid, uid); member && !member->temporary) {
        choices = member_choices(*member);
        // exchange returns the old value, so the record is written only if he was not subscribed
        // before.
        if (!std::exchange(member->subscribed, true)) member_add(gid, *member);
    } else if (hid == host_id()) {
        choices.auto_open = sub_get_auto_open(uid, hid, gid);
    }
    sub_do(hid, uid, host_id(), gid, choices, group_get_upto(host_id(), gid));
}

// ---- Rights

item_viewer cmd_item_viewer(int gid) {
    return item_viewer_of(gid, cmd_cur_hid(), cmd_cur_uid());
}

bool cmd_can_edit_article(int gid, int n) {
    const gdat* group = group_local(gid);
    const std::optional<idx_item> item = idx_read_item(gid, n);
    const item_viewer viewer = cmd_item_viewer(gid);
    // Comes before the test for moderators, so even they cannot edit what they cannot see, and a
    // missing group or article ends here.
    if (!group || !item || !item_can_see(viewer, *item)) return false;
    if (viewer.moderates) return true;
    // A setting of 1 passes in an unmoderated group (1 >= 1) but not in a moderated one (1 >= 2);
    // 2 passes in both and 0 in neither.
    const int allowed = ini_get_int(setting::users_can_edit_own_posts);
    return item_is_author(*item, viewer.hid, viewer.uid) &&
           allowed >= (gdat_is_moderated(*group) ? edit_everywhere : edit_unless_moderated);
}

std::optional<member_struct> cmd_group_administrator(int gid) {
    bool found = false;
    // The filter remembers its first hit and turns down everyone after it, so the list holds at
    // most one member. front() is therefore used only when found is true.
    const std::vector<member_struct> first =
        member_list(gid, [&](const member_struct& member) { return !found && (found = member.can_mod); });
    return found ? std::optional(first.front()) : std::nullopt;
}

void member_settings(int gid, bool all_rights) {
    // With all_rights the functions are not asked at all, and each variable gets its value.
    for (const right_variable& each : right_variables)
        tpl_set_if(each.name, all_rights || each.holds(gid, cmd_cur_hid(), cmd_cur_uid()), each.value);
}

// ---- Names and links

void tpl_set_group_name(int hid, int gid) {
    const gdat* group = group_getrec_fast(hid, gid);
    // For an unknown group a record with only the two ids stands in, so the variables are still
    // set and no names from an earlier group remain.
    tpl_set_gdat_name(group ? *group : gdat{.hid = hid, .gid = gid});
}

void tpl_set_gdat_name(const gdat& group) {
    const std::string plain = gdat_just_title(group), title = for_page(plain);
    // A gid counts only on its own server. For a group from elsewhere, a lookup here could hit a
    // different group, so these two variables are emptied.
    const bool is_ours = group.hid == host_id();
    tpl_set("group_title", group.title);
    tpl_set("title", group.title);
    tpl_set("group_just_name", plain);
    tpl_set("group_name", title);
    tpl_set("group_nntp_name_or_num", is_ours ? group_nntp_name_or_num(group.gid) : "");
    tpl_set("forum_ref", is_ours ? cmd_forum_ref(group.gid) : "");
    set_news_names(group, title);
}

void cmd_tpl_set_group_page(int gid) {
    const gdat* group = group_local(gid);
    const bool is_chat = group && group_ischat(*group);
    tpl_set_int("gid", gid);
    tpl_set_int("hid", host_id());
    tpl_set_on("ischat", is_chat);
    tpl_set_on("is_visitor", cmd_is_visitor());
    tpl_set_group_name(host_id(), gid);
    member_settings(gid);
    cmd_group_intro_ref(gid);
    // A visitor gets only links under /forums. The function ends here for him, so the links to
    // files, members and settings are not set and no note is taken.
    if (cmd_is_visitor()) {
        tpl_set("articles_ref", cmd_forum_ref(gid));
        tpl_set("groups_ref", "/forums");
        tpl_setf("post_ref", "/forums/post.htm?gid=%d", gid);
        return;
    }
    tpl_set("articles_ref", cmd_group_ref(host_id(), gid));
    tpl_set("groups_ref", cmd_groups_ref(is_chat));
    tpl_set_cmd("post_ref", "cmd_post", "&gid=%d", gid);
    tpl_set_cmd("files_ref", is_chat ? "cmd_chat_files" : "r_files_search", "&gid=%d", gid);
    tpl_set_cmd("members_ref", "r_members", "&gid=%d", gid);
    tpl_set_cmd("modify_ref", is_chat ? "cmd_chat_config" : "cmd_group_mod", "&gid=%d", gid);
    msg_take_note();
}

void cmd_group_intro_ref(int gid) {
    if (cmd_is_web_forum_mode())
        tpl_set("intro_ref", cmd_forum_ref(gid) + "/intro");
    else
        tpl_set_cmd("intro_ref", "cmd_group_intro", "&gid=%d", gid);
}

std::string cmd_groups_ref(bool rooms) {
    return cmd_ref2(cmd_cur_hid(), "cmd_list_groups", "&%s=on", rooms ? "chats_only" : "discussions_only");
}

std::string cmd_group_ref(int hid, int gid) {
    const gdat* group = group_getrec_fast(hid, gid);
    // A group that is not found is treated as one with articles, not as a room.
    return cmd_group_command_ref(hid, gid, group && group_ischat(*group) ? "chat_list" : "group_items");
}

// The address holds the current user's token, so it is made for him alone and must not be kept for
// others. command goes in as it is and has to be a plain command name.
std::string cmd_group_command_ref(int hid, int gid, const char* command) {
    return str_format("%s?cmd=%s&gid=%d&hid=%d&tok=%s%s", hosts_get(hid).c_str(), command, gid, hid,
                      cur.user.token.c_str(), visit_pass_field('&', hid).c_str());
}

// A name that would be taken for a number or for another page, or that a path cannot hold, gives way to the number.
std::string cmd_forum_ref(int gid) {
    const std::string name = group_nntp_name_or_num(gid);
    const auto fits_path = [](char c) { return ascii_isalnum(c) || c == '.' || c == '-' || c == '_' || c == '+'; };
    // comp.misc stays as it is, while 4.sale with gid 17 becomes /forums/17. post.htm is excluded
    // because cmd_tpl_set_group_page links to a page of that name. The test for empty has to come
    // before name[0].
    const bool serves =
        !name.empty() && ascii_isalpha(name[0]) && name != "post.htm" && std::ranges::all_of(name, fits_path);
    return "/forums/" + (serves ? name : std::to_string(gid));
}

std::string group_last_post(const gdat& group) {
    if (group.last_post == 0) return lang_get("Unknown");
    // A last post dated later than this server's clock counts as 0 seconds ago, not as a negative
    // time.
    return lang_stringf("%s ago", lib_time_approx2(std::max<time_t>(time_now() - group.last_post, 0)).c_str());
}

bool cmd_is_web_forum_mode() {
    return cur.chan && cur.chan->head && str_until(cur.chan->head->path, "/") == "forums";
}

bool cmd_is_visitor() {
    return cmd_cur_uid() == 0;
}

// ---- Counts

int cmd_group_get_num_items_int(const gdat& group, int last_seen) {
    // The exact count reads the index of this server article by article, so it is left to groups
    // that are kept here and to sites that have asked for it. Otherwise the store's own number is
    // used.
    if (!ini_true(setting::accurate_article_counts) || group.hid != host_id())
        return last_seen < 1 ? group_get_num_items_int(group) : group_get_num_new_int(group, last_seen);
    const item_viewer viewer = cmd_item_viewer(group.gid);
    int count = 0;
    // Goes from the newest down, so it can stop early. With max 10 and last_seen 7 it reads 10, 9
    // and 8.
    for (int n = group.max; n >= group.min && n > last_seen; n--) {
        const std::optional<idx_item> item = idx_read_item(group.gid, n);
        const item_sight sight = item ? item_sight_of(viewer, *item) : item_sight::hidden;
        // What lies below is older still, so nothing more could count. A moderator's count takes
        // in old articles too, so for him the loop goes on.
        if (sight == item_sight::too_old && !viewer.moderates) break;
        count += item && (viewer.moderates || sight == item_sight::visible);
    }
    return count;
}

std::string cmd_group_get_num_items(const gdat& group) {
    return cmd_group_get_num_new(group, 0);
}

std::string cmd_group_get_num_new(const gdat& group, int last_seen) {
    return group_val(group, cmd_group_get_num_items_int(group, last_seen));
}

// ---- Where articles open

bool cmd_user_item_self() {
    return !cmd_user_prefers("item_window", true);
}

void cmd_tpl_set_item_target() {
    const bool in_place = cmd_user_item_self();
    tpl_set("item_target", in_place ? "kalto" : "vitem");
    tpl_set_on("is_self_target", in_place);
    tpl_set_on("is_same_window", in_place);
}

void cmd_tpl_set_same_window() {
    tpl_set_on("is_same_window", cmd_user_item_self());
}

std::string cmd_article_refresh_ref() {
    return str_format("AltOpenWindow('%s','update');", cmd_ref("cmd_article_refresh").c_str());
}

// ---- Stars

const char* cmd_rating_name(double average) {
    if (average < 0) return "rating_none";
    // Rounds to the nearest half star; the 2 taken off makes one star index 0. For 3.7 that is
    // int(7.9) - 2 = 5, rating3b. For 0.3 it is -1, which the clamp turns into rating1.
    return star_pictures[std::clamp(int(average * 2 + 0.5) - 2, 0, int(std::size(star_pictures)) - 1)];
}

int cmd_rating_to_int(double average) {
    // Cuts off and does not round: 3.9 gives 7 half stars. A negative average, which means none,
    // becomes 0.
    return std::max(int(average * 2), 0);
}

void cmd_tpl_set_rating(std::string_view exists_variable, std::string_view name_variable, double average) {
    // Below 0.2 the page is told that there is no rating, though the name of a picture is set all
    // the same.
    tpl_set_on(exists_variable, average >= 0.2);
    tpl_set(name_variable, cmd_rating_name(average));
}

double cmd_item_from_rating_name(const idx_item& item) {
    return item.from_hid == host_id() ? user_get_rating(uinfo_find(item.from_hid, item.from_uid)) : 0;
}

// ---- After a change

bool cmd_go_back(std::string_view text, const std::string& address, bool all_well) {
    if (cur.is_zelvik_client || !cur.chan || !form_def("back")) return false;
    // Without a place for a note, a success can still be sent back silently, but a failure has to
    // be answered by the caller. The note carries the text and whether it tells of a failure.
    page_note* note = msg_page_note();
    if (!note && !all_well) return false;  // he would never learn of it
    if (note) *note = {std::string(text), !all_well};
    cur.reply.location = address;
    return true;
}
