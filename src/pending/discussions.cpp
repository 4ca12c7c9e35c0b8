/*
 * Lets the server run without a full-text index or its indexer: the jobs are empty calls with no
 * work to do, and a search is refused by cmd_not_built.
 */
#include "pending/discussions.h"

#include "pending/not_built.h"
#include "web/chains.h"

void expire_log_check() {}
void expire_log_close() {}
void expire_log_do() {}

void fts_main_init() {}
void fts_main_free() {}
void fts_background() {}
void fts_add_queue_do(bool) {}
void fts_writer_init() {}
void fts_writer_stop() {}
void fts_writer_kill() {}
void fts_writer_kill_now() {}

bool item_fts_all_continue() {
    return false;
}

namespace {

const command_table commands{
    {chain::any_user, 16, "ft_search", match::either, cmd_not_built},
};

}  // namespace
