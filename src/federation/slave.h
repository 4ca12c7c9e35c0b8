// slave.h: the role of a slave: it opens the link to its master, logs in, keeps the link alive and opens it again.
#pragma once

struct chan;

void slave_idle();              // once a second
void slave_recheck_ini_vals();  // at the start and after a reload: follows a change of the setting `master`
void slave_read(chan& link);    // a complete message from the master

bool slave_isloggedin();
chan* get_master_chan();  // null unless we are logged in there
