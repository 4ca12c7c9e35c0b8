// cmd_chat_new.h: the form that creates a chat room or changes its settings.
// With as_admin the console asks: no rights are tested, and the page is config_newchat.htm.
#pragma once

struct chan;

void cmd_newchat(chan& c, bool as_admin);                   // the empty form
void cmd_chat_config_num(chan& c, int gid, bool as_admin);  // the form of that room
void r_newchat(chan& c, bool as_admin);                     // saves it, and shows it again
