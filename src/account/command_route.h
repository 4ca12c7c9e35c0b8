// command_route.h: who asks, and so which chains (web/chains.h) his command is offered to: the route of commands and
// pages.
#pragma once

struct chan;

void cmd_web_cgi(chan& c);
void process_no_cmd(chan& c);     // the answer when no chain took the command
void cmd_request_error(chan& c);  // the login page, or what was wrong with the request
