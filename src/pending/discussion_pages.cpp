/*
 * Lets the rest of the program run without discussion pages. Functions that take part in building
 * other pages do nothing or tell the template that there are no groups, permission and feature
 * questions are answered with no, and functions that would produce a page of their own report that
 * it is not built. The command table does the same for requests, and its rows name cmd_not_built
 * directly instead of the functions above it.
 */
#include "pending/discussion_pages.h"

#include "pending/not_built.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/request.h"
#include "web/tpl.h"

// The three rating calls keep no record, so init, clear and free may come in any order or be left
// out.
void cmd_daily_rate_rec_init(int) {}
void cmd_daily_rate_rec_clear() {}
void cmd_daily_rate_rec_free() {}

void cmd_group_moderators_cb(std::string_view) {}

void cmd_web_forum_do(chan& c) {
    cmd_not_built(c);
}
// Refuses every file to every user: while nothing can check the rights, no is the answer that
// gives nothing away.
bool user_can_read_ifile(int, const ifile_rec&, int, int) {
    return false;
}

// With this and the next function both false, callers can leave out what belongs to discussions
// and chat rooms.
bool cmd_use_discussions() {
    return false;
}
bool cmd_use_chat_rooms() {
    return false;
}

// The result tells whether there is anything to list. It is false for any user, and the two
// variables tell the template the same for each kind of group. Nothing is allocated, which is why
// free_sub_list is empty.
bool create_sub_list(int) {
    tpl_set("no_discussions", "true");
    tpl_set("no_chatrooms", "true");
    return false;
}
void free_sub_list() {}
// These callbacks have no list to walk through, so a template that calls them gets no rows.
void r_sub_cb() {}
void r_sub_cb3() {}
void r_sub_cb4() {}
void cmd_tpl_set_item_target() {}
void cmd_check_show_groups() {
    // The call in the argument runs first, so no_discussions and no_chatrooms are set before
    // no_groups, which always becomes on here because the result is false. Without show_groups in
    // the form, none of the three is touched.
    if (form_def("show_groups")) tpl_set_on("no_groups", !create_sub_list(cmd_cur_uid()));
}
void cmd_check_show_groups_done() {}

// Adds nothing to the reply that it is called for. A request for cmd_sub_data itself goes through
// the table and is told that the command is not built.
void cmd_sub_data(chan&, bool) {}

// This and r_members ignore their flag; both values lead to the same answer.
void r_members_adding(chan& c, bool) {
    cmd_not_built(c);
}
void r_members(chan& c, bool) {
    cmd_not_built(c);
}
void cmd_update_sub_email(int, std::string_view, std::string_view) {}

// Has no channel to hand on, so it reports through command_not_built, which takes the name of the
// feature instead.
void cmd_show_article_draft(const umsg&) {
    command_not_built("discussions");
}

namespace {

// The way of matching has to be kept when a row gets its real handler: set_rating and
// set_min_rating are the two pre_action rows, while the add_rating commands and group_ban_user are
// exact. A handler is called with the channel alone, so r_members, r_members_adding and
// cmd_sub_data, which also take a flag, cannot be entered as they are and need a small function in
// between. cmd_sub_data has two rows, number 6 of the update chain and 153 of local_user, and
// cmd_test_post is the one row for administrators.
const command_table commands{
    {chain::update, 6, "cmd_sub_data", match::either, cmd_not_built},
    {chain::any_user, 18, "set_rating", match::pre_action, cmd_not_built},
    {chain::any_user, 19, "set_min_rating", match::pre_action, cmd_not_built},
    {chain::any_user, 20, "add_rating", match::exact, cmd_not_built},
    {chain::any_user, 21, "add_rating_then_show_items", match::exact, cmd_not_built},
    {chain::any_user, 22, "add_rating_then_close", match::exact, cmd_not_built},
    {chain::any_user, 23, "group_item", match::either, cmd_not_built},
    {chain::any_user, 24, "cmd_prev_article", match::either, cmd_not_built},
    {chain::any_user, 25, "cmd_next_article", match::either, cmd_not_built},
    {chain::any_user, 26, "cmd_prev_thread", match::either, cmd_not_built},
    {chain::any_user, 27, "cmd_next_thread", match::either, cmd_not_built},
    {chain::any_user, 28, "group_menu", match::either, cmd_not_built},
    {chain::any_user, 29, "cmd_group_change_order", match::either, cmd_not_built},
    {chain::any_user, 30, "cmd_group_change_order_thread", match::either, cmd_not_built},
    {chain::any_user, 31, "r_group_page_up", match::either, cmd_not_built},
    {chain::any_user, 32, "r_group_page_down", match::either, cmd_not_built},
    {chain::any_user, 33, "r_group_page_top", match::either, cmd_not_built},
    {chain::any_user, 34, "group_items", match::either, cmd_not_built},
    {chain::any_user, 43, "group_list", match::either, cmd_not_built},
    {chain::any_user, 44, "r_search_items", match::either, cmd_not_built},
    {chain::any_user, 46, "cmd_post", match::either, cmd_not_built},
    {chain::any_user, 47, "cmd_reply", match::either, cmd_not_built},
    {chain::any_user, 48, "cmd_move_article", match::either, cmd_not_built},
    {chain::any_user, 49, "cmd_set_watch", match::either, cmd_not_built},
    {chain::any_user, 50, "cmd_set_no_watch", match::either, cmd_not_built},
    {chain::any_user, 51, "cmd_set_ignore", match::either, cmd_not_built},
    {chain::any_user, 52, "cmd_set_no_ignore", match::either, cmd_not_built},
    {chain::any_user, 53, "cmd_edit", match::either, cmd_not_built},
    {chain::any_user, 55, "cmd_set_accepted", match::either, cmd_not_built},
    {chain::any_user, 56, "cmd_delete", match::either, cmd_not_built},
    {chain::any_user, 57, "cmd_delete_thread", match::either, cmd_not_built},
    {chain::any_user, 58, "cmd_delete_from_sender", match::either, cmd_not_built},
    {chain::any_user, 59, "cmd_delete_multi", match::either, cmd_not_built},
    {chain::any_user, 60, "cmd_accept_multi", match::either, cmd_not_built},
    {chain::any_user, 61, "cmd_delete_multi2", match::either, cmd_not_built},
    {chain::any_user, 62, "r_files_search", match::either, cmd_not_built},
    {chain::any_user, 63, "r_files_up", match::either, cmd_not_built},
    {chain::any_user, 64, "r_files_down", match::either, cmd_not_built},
    {chain::any_user, 65, "r_files_menu", match::either, cmd_not_built},
    {chain::any_user, 66, "cmd_delete_file", match::either, cmd_not_built},
    {chain::any_user, 67, "cmd_chat_files", match::either, cmd_not_built},
    {chain::any_user, 69, "cmd_group_mod", match::either, cmd_not_built},
    {chain::any_user, 71, "cmd_set_read", match::either, cmd_not_built},
    {chain::any_user, 72, "r_delete_group", match::either, cmd_not_built},
    {chain::any_user, 73, "r_post", match::either, cmd_not_built},
    {chain::any_user, 74, "group_ban_user", match::exact, cmd_not_built},
    {chain::any_user, 75, "r_members_new", match::either, cmd_not_built},
    {chain::any_user, 76, "r_members_set", match::either, cmd_not_built},
    {chain::any_user, 77, "r_members_adding", match::either, cmd_not_built},
    {chain::any_user, 79, "cmd_members_add", match::either, cmd_not_built},
    {chain::any_user, 80, "r_members", match::either, cmd_not_built},
    {chain::any_user, 87, "cmd_group_intro", match::either, cmd_not_built},
    {chain::any_user, 93, "cmd_thread_items", match::either, cmd_not_built},
    {chain::any_user, 94, "cmd_thread_contents", match::either, cmd_not_built},
    {chain::any_user, 95, "cmd_article_refresh", match::either, cmd_not_built},
    {chain::local_user, 46, "r_pull_old", match::either, cmd_not_built},
    {chain::local_user, 48, "cmd_sub_save", match::either, cmd_not_built},
    {chain::local_user, 49, "cmd_sub_set", match::either, cmd_not_built},
    {chain::local_user, 107, "cmd_main2", match::either, cmd_not_built},
    {chain::local_user, 130, "cmd_newgroup", match::either, cmd_not_built},
    {chain::local_user, 133, "r_search_up", match::either, cmd_not_built},
    {chain::local_user, 134, "r_search_down", match::either, cmd_not_built},
    {chain::local_user, 136, "r_newgroup", match::either, cmd_not_built},
    {chain::local_user, 138, "cmd_subscribe_groups", match::either, cmd_not_built},
    {chain::local_user, 139, "r_search_group", match::either, cmd_not_built},
    {chain::local_user, 140, "r_search_group2", match::either, cmd_not_built},
    {chain::local_user, 153, "cmd_sub_data", match::either, cmd_not_built},
    {chain::local_user, 161, "cmd_group_test_scan", match::either, cmd_not_built},
    {chain::admin_user, 20, "cmd_test_post", match::either, cmd_not_built},
};

}  // namespace
