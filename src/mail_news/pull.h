// pull.h: the exchange with the upstream news server (the setting pull_host). One session at a time posts what is
// queued (pull_queue.h), and then fetches the new articles of every pulled group.
#pragma once

void pull_idle();        // every second: begins a session when one is due
void pull_start();       // makes one due now
void pull_clear_wait();  // after a reload: a failure is no longer waited out
void pull_free();

// The next session makes the article numbers that our readers see those of the upstream server.
void pull_set_renumber_now();
