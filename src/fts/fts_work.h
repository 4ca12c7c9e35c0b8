// fts_work.h: the indexer's round: it takes what the server has queued, applies the removals, and decides when the
// hash files are written and the server is told (switch.fts).
#pragma once

#include <ctime>
#include <functional>

#include "fts/fts_index.h"

struct fts_work {
    fts_index index;                // once it has `failed`, the program should end
    std::function<bool()> is_exit;  // asked during long work, which is then left where it can be taken up

    bool need_index_write = false;  // items were added since the hash files were written
    int lasti = 0;                  // the count of items then
    time_t last_step = 0, last_check = 0, last_index_write = 0, last_flush_do = 0, last_failed_expiry = 0;
};

fts_work fts_main_init(const std::string& data_dir, const fts_lookup& lookup, std::function<bool()> is_exit);
void fts_background(fts_work& work);  // does nothing within five seconds of its last step
void fts_step(fts_work& work);        // at once
void fts_main_free(fts_work& work);   // writes what is still to be written
