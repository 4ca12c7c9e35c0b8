// cmd_msg.h: the message pages that other folders show, and the full names of users. All else about the message
// commands is reached through the chains. The pages are the current user's, and answer a desktop client with lines.
#pragma once

#include <string_view>

#include "base/refusal.h"

struct chan;
struct Uinf;
struct umessage_parameters;
struct user_request;

// The lists of a user's messages. The numbers are the field "page_type".
enum class msg_page {
    news = 0,  // what wants attention: the unread, the marked, drafts and reminders
    received = 1,
    sent = 2,
    all = 3,  // received and sent
    drafts = 4,
    reminders = 5,
    trash = 6,
    marked = 7,
    broadcasts = 8,     // the broadcast store, for administrators
    first_folder = 10,  // and on: his own folders, by position
};

void cmd_read_old_messages2(chan& c, msg_page page);  // from its newest message
// The message check: a waiting request for a talk, else the first unread message behind that id.
void cmd_readmsg(chan& c, int after_mid = 0);
void cmd_tpl_set_request(const user_request& request);  // the variables of talk_request.htm
void cmd_show_msg_content_mid(chan& c, int mid);        // only its text

// Makes that user (kind 0) or user group (its presence filter + 1) the one recipient in the request's fields.
void cmd_set_special_user(int kind, int hid, int id, std::string_view display);
void cmd_user_show2(chan& c);  // the composer, filled from the request's fields

// Stores it in place of the draft "draft_mid" and answers the request, unless it refuses.
[[nodiscard]] refusal cmd_save_draft(chan& c, umessage_parameters request);
