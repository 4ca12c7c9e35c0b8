// discussions.h: stand-ins for the full-text index and the indexer program.
#pragma once

void expire_log_check();
void expire_log_close();
void expire_log_do();

void fts_main_init();
void fts_main_free();
void fts_background();
void fts_add_queue_do(bool closing);
void fts_writer_init();
void fts_writer_stop();
void fts_writer_kill();
void fts_writer_kill_now();

// A background job: does one step, and is false when there was none to do
bool item_fts_all_continue();
