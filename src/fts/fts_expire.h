// fts_expire.h: the indexer's rewrite of the whole index. It drops the postings of removed items, forgets the words
// that are in no item any more or in too many to tell anything, and leaves each other word one block. The new files are
// built beside those in use (*_n.fts), and the old ones are kept until the next time (*_o.fts).
#pragma once

#include <functional>

#include "fts/fts_index.h"

bool fts_expire_waiting(const fts_options& options);  // a list of removed items has been handed over

// Applies one list: first one that was interrupted (expire.do), else a new one (expire.del); without any, it only
// rewrites. False when it has failed or was stopped: the index and the list are then as they were, unless
// `index.failed` says that the files were being switched.
bool fts_expire(fts_index& index, const std::function<bool()>& is_exit);

// Before the index is opened: completes a switch that a kill has interrupted. False when that fails.
bool fts_finish_switch(const fts_options& options);
