// cmd_group_lib.h: what the pages of discussion groups and chat rooms share: who may enter a group and have its files,
// the variables that name it, its counts and links, and the way back after a change. Nothing is kept here.
// All is about the current user, and a gid without a host id is that of a group of this server.
// Who may see an article is the store's rule: discussions/item_access.h.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/refusal.h"
#include "discussions/item_access.h"
#include "discussions/member_record.h"

struct gdat;
struct Uinf;

// ---- Entering. `kind` is the noun in a refusal, translated already; `is_chat` says which feature he needs.

refusal group_check2(int gid, const char* kind, bool is_chat);
[[nodiscard]] bool group_check(int gid, const char* kind, bool is_chat);  // when it says no, it has answered
[[nodiscard]] bool disc_check(int gid);
const char* cmd_group_kind(bool is_chat);  // that noun: the desktop client calls a discussion what pages call a group
const char* cmd_no_discussions_text();     // refuses one who may not use them
// Whether he has the feature, discussions or chat rooms, to which the group belongs. For nobody, the site's settings.
bool group_feature_allowed(const gdat& group, const Uinf* user);
// The answer to a plain line in an encrypted room.
constexpr const char* cmd_encrypted_only_text = "Only encrypted and signed messages are permitted in this chat room";

// Subscribes him, with the choices that he had, and all that is in the group counts as seen. Nothing for a visitor.
void cmd_subscribeg(int gid);

// ---- Rights

item_viewer cmd_item_viewer(int gid);
bool cmd_can_edit_article(int gid, int n);

std::optional<member_struct> cmd_group_administrator(int gid);  // the first member who may change it

// can_mod, can_moderate, can_add, can_read, can_post, can_join, member_send_im and member_send_email.
void member_settings(int gid, bool all_rights = false);

// ---- Names and links

// group_just_name is the plain title as it was typed; group_name and the others of that family are HTML.
void tpl_set_group_name(int hid, int gid);
void tpl_set_gdat_name(const gdat& group);
// All that g_tabs.htm needs: gid, hid, ischat, the names, his rights, the links to the group's pages, and the note that
// cmd_go_back has left.
void cmd_tpl_set_group_page(int gid);
void cmd_group_intro_ref(int gid);            // sets intro_ref
std::string cmd_groups_ref(bool rooms);       // to his subscriptions of that kind, on his own server
std::string cmd_group_ref(int hid, int gid);  // to its articles, or into the room
std::string cmd_group_command_ref(int hid, int gid, const char* command);  // on the group's own server
std::string cmd_forum_ref(int gid);                                        // "/forums/comp.misc"
std::string group_last_post(const gdat& group);                            // "3 hours ago"

bool cmd_is_web_forum_mode();  // the request came by a path under /forums
bool cmd_is_visitor();         // nobody is logged in, so links can only lead to such paths

// ---- Counts

int cmd_group_get_num_items_int(const gdat& group, int last_seen);  // those above last_seen
std::string cmd_group_get_num_items(const gdat& group);
std::string cmd_group_get_num_new(const gdat& group, int last_seen);

// ---- Where articles open

bool cmd_user_item_self();              // in place of their list, not beside it
void cmd_tpl_set_item_target();         // item_target, is_self_target, is_same_window
void cmd_tpl_set_same_window();         // only the last
std::string cmd_article_refresh_ref();  // a script that has an open list renewed

// ---- Stars. An average below 0 is none.

const char* cmd_rating_name(double average);  // of its picture in img/, without ".gif"
int cmd_rating_to_int(double average);        // in half stars
void cmd_tpl_set_rating(std::string_view exists_variable, std::string_view name_variable, double average);
double cmd_item_from_rating_name(const idx_item& item);  // the average of its author; 0 unless he is one of ours

// ---- After a change

// A form of our own pages has the field "back". Then the browser is sent to that address, where it finds the text as a
// note, and the result is true. Any other request is still to be answered.
[[nodiscard]] bool cmd_go_back(std::string_view text, const std::string& address, bool all_well = true);
