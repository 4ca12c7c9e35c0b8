// cmd_talk.h: taking part in a talk, at a browser or a desktop client. All else is reached through the chains.
#pragma once

struct chan;

[[nodiscard]] bool talk_check(int id);  // the current user may see it; when not, it has answered
void cmd_talk_data(chan& c);            // both sides' lines of the talk "tid", from talk_from_me and talk_from_him
void cmd_show_talk(int id);             // the page of a talk, with the four texts of the request
