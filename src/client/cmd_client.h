// cmd_client.h: what keeps a running desktop client informed: its user's rights, the server's limits, the updates that
// have waited for it, and whether there is a newer client. The lines are in docs/formats.md.
#pragma once

#include "web/tpl_list.h"

struct chan;

// ---- Whole answers

void cmd_updates(chan& c);  // this connection, or the port that the request offers, gets the client's pushes
void cmd_listen_check(chan& c);
void cmd_update_data(chan& c);

// ---- Pieces of answers

// Begins an answer with the current user's status. False when it has answered with a failure: he is not ours, or
// the client does not listen where we think it does. `full` is for the status request itself, not cmd_sub_data.
bool cmd_s_info(chan& c, bool full, bool skip_listen_check);
void cmd_server_data(chan& c);
void cmd_waiting_data(chan& c);  // what cmd_update_data answers, without its first line
void cmd_brand_data(chan& c);

// ---- A newer client

// Whether to tell this connection of it now: all clients of a site must not download it in the same minute.
// A question that is not `counted` uses up nothing of the minute's allowance.
bool cmd_tell_new_version(bool counted, chan& c);
void cmd_tell_new_version_clear();  // every minute

// The variables winclient_*, host_name and host_port; none while the current language has no download.
void cmd_set_winclient_download_info(const tpl_setter& set);
void cmd_tpl_set_new_version();  // new_version_file_name, _ref and _ver; the same
