// main_frame.h: the frame in which a browser user works, its menu, its poll for news and the page that it opens with.
// docs/pages.md tells how they play together. All are for a user of this server who is logged in.
#pragma once

struct chan;

// Shows the frame, and stores in the session what the request's fields say about it (after_logout_page and others).
void cmd_main_frame(chan& c);
void cmd_main(chan& c);  // the start page: the first set-up, new messages, or the page that he had last

void cmd_free_popup_sub_cache();  // due whenever templates or settings may have changed
