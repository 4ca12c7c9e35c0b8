// main_frame.h: the frame in which a browser user works, its menu, its poll for news and the page that it opens with.
// docs/pages.md tells how they play together. All are for a user of this server who is logged in.
#pragma once

#include <string>
#include <string_view>

struct chan;
struct Uinf;

// Shows the frame, and stores in the session what the request's fields say about it (after_logout_page and others).
void cmd_main_frame(chan& c);
void cmd_main(chan& c);  // the start page: the first set-up, new messages, or the page that he had last
void cmd_show_subscribed_groups(chan& c);

bool cmd_must_setup(const Uinf& user);  // his account came from outside, and he has yet to fill in his details
void cmd_free_popup_sub_cache();        // due whenever templates or settings may have changed

std::string cmd_winname(std::string_view name);  // as the name of a browser window, and none of the frame's own
