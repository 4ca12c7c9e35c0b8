// discussion_pages.h: stand-ins for the pages of groups and articles.
// Until they are built, nothing is rated.
#pragma once

#include <string_view>

struct chan;
struct ifile_rec;
struct umsg;

void cmd_group_moderators_cb(std::string_view group);  // its number, or the template variable that holds it

void cmd_daily_rate_rec_init(int slots);
void cmd_daily_rate_rec_clear();
void cmd_daily_rate_rec_free();

void cmd_web_forum_do(chan& c);
bool user_can_read_ifile(int gid, const ifile_rec& file, int hid, int uid);  // -1, -1: a visitor

// Whether the current user may use the feature, and has not switched it off.
bool cmd_use_discussions();
bool cmd_use_chat_rooms();

// The user's subscriptions, as rows of a page
bool create_sub_list(int uid);  // false when there are none
void free_sub_list();
void r_sub_cb();   // all
void r_sub_cb3();  // the discussion groups
void r_sub_cb4();  // the chat rooms
void cmd_tpl_set_item_target();
void cmd_check_show_groups();  // with the field "show_groups": all of the above
void cmd_check_show_groups_done();
void cmd_sub_data(chan& c, bool skip_listen_check);  // for the desktop client

// Where the search for users hands its ticked rows, and where it is left
void r_members_adding(chan& c, bool as_admin);
void r_members(chan& c, bool as_admin);
void cmd_update_sub_email(int uid, std::string_view display, std::string_view address);  // in all his groups

void cmd_show_article_draft(const umsg& draft);  // in the form for posting
