// talk_request.h: asking a user of ours for a talk. His session keeps the request (users/loggedin_news.h) until his
// next poll, and a desktop client that listens hears of it at once.
#pragma once

#include <string>
#include <string_view>

#include "users/user_check.h"

struct talk_requester {
    int hid, uid;
    std::string display;
};

// For a name that another server sends: it goes into the lines that are pushed to our clients, and is cut.
std::string one_line(std::string_view display);

// `later`: the talk began a while ago, and a refusal says "no longer".
user_result user_can_accept_request_talk(const talk_requester& from, int hid, int uid, bool later);
user_result user_request_talk(talk_requester from, int talk_id, int hid, int uid);
