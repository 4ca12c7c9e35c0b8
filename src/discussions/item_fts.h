// item_fts.h: the server's side of the full-text index (fts/): it queues new texts and removed items for the indexer,
// and walks all articles for a complete re-index. With the setting fts_enabled off, none of this does anything.
#pragma once

#include <string_view>

void item_fts_queue(int gid, int n, std::string_view text);  // a new or an edited one
void expire_log(int gid, int n);                             // a removed one
