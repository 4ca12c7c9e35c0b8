// last_contact.h: what a user's record notes about where he came from and with which program, and the request's view
// of that record after a change.
#pragma once

struct chan;

// At a login, or with address_only for every later request of the session, which costs one comparison. Logs the
// event, and saves the record when something has changed. Users of other servers are left alone.
void cmd_save_client_type_and_ip(chan& c, bool address_only);

// Makes the stored record current again, with its language, template set and time offset.
void cmd_reload_inf(int hid, int uid);
void cmd_reload_cur_inf();
