// last_contact.h: what a user's record notes about where he came from and with which program.
#pragma once

struct chan;

// At a login, or with address_only for every later request of the session, which costs one comparison. Logs the
// event, and saves the record when something has changed. Users of other servers are left alone.
void cmd_save_client_type_and_ip(chan& c, bool address_only);
