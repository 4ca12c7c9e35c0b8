// Until the full-text index is built, nothing is queued for it.
#include "discussions/item_fts.h"

void item_fts_queue(int, int, std::string_view) {}
void expire_log(int, int) {}
