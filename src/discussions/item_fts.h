// item_fts.h: the server's side of the full-text index (fts/): it queues new texts and removed items for the indexer,
// and walks all articles for a complete re-index. With the setting fts_enabled off, nothing is queued.
#pragma once

#include <string_view>

struct fts_options;
struct idx_item;

const fts_options& item_fts_options();  // as they were at the first use, or when the indexer last said so

// A new or an edited one. What one author writes beyond a megabyte a day waits for the daily work.
void item_fts_queue(int gid, const idx_item& item, std::string_view text);
void expire_log(int gid, int n);  // a removed one

// Kills the indexer, deletes the index, starts the indexer again and begins to queue every article.
// False, with the reason in the log, when the indexer does not follow; a new walk has begun if the index is gone.
[[nodiscard]] bool item_fts_index_all();
void item_fts_resume();  // at the start: goes on with what a stop or a kill has cut short

// ---- The server's hooks

void item_fts_hand_over();     // every second
void fts_doswitch();           // every ten
void expire_log_check();       // every minute, and at shutdown: hands the removals over, when that is due
void expire_log_do();          // daily: it is due, and so are the texts that wait
bool item_fts_all_continue();  // a background job: one step of the walk; false when none runs
void item_fts_free();
