// nntp_session.h: one newsreader's connection, and the commands of the news server: for the files nntp_*.cpp.
// A session remembers only ids. What its user may do is asked anew at every command.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "mail_news/line_server.h"

struct gdat;
struct Uinf;

constexpr int anonymous_id = -1;

// Appends the next piece of a reply, which may be empty; false when it was the last.
using reply_source = std::function<bool(std::string& out)>;

struct nntp_session {
    std::string user_name;  // as AUTHINFO USER gave it: it may be anybody's
    int hid = anonymous_id, uid = anonymous_id;
    int gid = 0;                           // the selected group
    int current = 0;                       // the current article, by its item number
    std::optional<incoming_text> posting;  // from POST to the final dot
    reply_source long_reply;               // the lines before the final dot; no command is read until they have gone
};

nntp_session& nntp_session_of(chan& c);
const Uinf* nntp_user(const nntp_session& session);  // null for an anonymous reader, and for one banned since
int nntp_offset(const chan& c, const gdat& group);   // by which this reader's numbers run ahead of the items'

// What follows the name of a command.
struct nntp_arguments {
    std::string first, second, third;
    std::string_view after_first;  // all of it, with its blanks
};

// ---- Groups (nntp_groups.cpp)

void nntp_list(chan& c, const nntp_arguments& words);
void nntp_group(chan& c, const nntp_arguments& words);
void nntp_listgroup(chan& c, const nntp_arguments& words);
void nntp_newgroups(chan& c, const nntp_arguments& words);

bool nntp_may_select(const nntp_session& session, const gdat& group);
time_t nntp_parse_time(std::string_view date, std::string_view time, std::string_view zone);  // yymmdd hhmmss [GMT]

// ---- Articles (nntp_read.cpp)

void nntp_article(chan& c, const nntp_arguments& words);
void nntp_head(chan& c, const nntp_arguments& words);
void nntp_body(chan& c, const nntp_arguments& words);
void nntp_stat(chan& c, const nntp_arguments& words);
void nntp_last(chan& c, const nntp_arguments& words);
void nntp_next(chan& c, const nntp_arguments& words);
void nntp_xover(chan& c, const nntp_arguments& words);
void nntp_xhdr(chan& c, const nntp_arguments& words);

reply_source nntp_article_numbers(chan& c);  // of the selected group

// ---- Logging in and posting (nntp_post.cpp)

void nntp_authinfo(chan& c, const nntp_arguments& words);
void nntp_post(chan& c, const nntp_arguments& words);
void nntp_postit(chan& c, const incoming_text& article);  // when it is complete
