// fts_writer.h: starting and stopping the indexer, parlevofts. Which process it is, and whether it still runs, is told
// by its lock (fts/fwriter.now), so one that an earlier server has left behind is found like our own.
// One that dies, as on a full disk, is reported and started again; what is queued for it waits meanwhile.
#pragma once

// Stops any that runs, starts one with the settings in force, and waits up to five seconds for it to report.
bool fts_writer_init();
bool fts_writer_stop();   // asks it to finish, and waits up to thirty seconds
bool fts_writer_end();    // SIGKILL; true once none runs
void fts_writer_check();  // now and then: notices its end, and starts the next without waiting for it

// For the crash path: the request to finish, and the kill without waiting.
void fts_writer_kill();
void fts_writer_kill_now();
