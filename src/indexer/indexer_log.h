// indexer_log.h: the indexer's own log, which takes the place of the server's behind emsg, wmsg and their kin.
// Level 0 has errors and warnings, 1 adds progress and information, 2 everything. Nothing goes to the console.
#pragma once

#include <string>

void set_log_name(const std::string& path);
void fts_set_log_level(int level);
void do_log_flush();
void log_close();
