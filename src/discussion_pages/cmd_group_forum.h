// cmd_group_forum.h: what a group says about itself, and the public pages under /forums.
#pragma once

struct chan;

void cmd_web_forum_do(chan& c);  // for the path "forums" and all below it
