// nntp_server.h: our news server, which offers the local discussion groups to newsreaders. Owns the listeners and the
// readers' sessions.
#pragma once

void nntp_ini_loaded();  // after every load of the settings: closes the listeners that are no longer wanted
void nntp_idle();        // every second: opens those that are missing
void nntp_free();
void nntp_lock_out(int hid, int uid);  // his readers have to log in again
