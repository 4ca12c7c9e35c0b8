// discussions.h: stand-ins for discussion groups, their expiry, the full-text index and the external process.
// Until they are built, there are no groups.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <vector>

#include "base/emsg.h"

// Groups and their data
void group_init();
int group_num_local_groups(bool chat_rooms, bool discussions);
int group_num_local_items();
void gindex_free_all();
void group_scandisk(bool compare);
void group_remote_clear_up_to_date();
void group_change_hid(int old_hid, int new_hid);
void group_categories_read();
void group_categories_free();
void group_trim_empty(print_fn print);
void group_deleted_remove(print_fn print);
void autosub_load();
void autosub_free();
void item_ini_loaded();
void item_close();
void idx_close();
void idx_cache_free_all();
void idx_cache_log(print_fn print);
void member_cache_free();

// Disk use and expiry
void expire_read_bytes();
void expire_flush_bytes();
void expire_ini_reloaded();
void expire_check();
void expire_daily();
void expire_showuse(print_fn print);
void expire_log_check();
bool item_expire_testing();  // a switch for tests, off in a release

// Full-text index and the indexer program
void fts_main_init();
void fts_main_free();
void fts_background();
void fts_add_queue_do(bool closing);
void fts_writer_init();
void fts_writer_stop();
void fts_writer_kill();
void fts_writer_kill_now();

// External process
void robot_ini_loaded();
void robot_poll();
void robot_restart_clear();
void robot_free();

// Background jobs: _continue does one step, and is false when there was none to do
bool item_fts_all_continue();
void member_remove_begin();
bool member_remove_continue();

std::string nntp_base_ref();

// Attached files
struct ifile_rec {
    std::string content_type;
};
std::optional<ifile_rec> ifile_get(int gid, int fid);

// What the user table asks
bool group_nntp_title_exists(const std::string& name);  // of any group of this server, in any case
void sub_del_all(int uid);
bool sub_change_hid(int uid, int old_hid, int new_hid);  // false on failure; a user without subscriptions is none

// What the rooms' members and their transcripts ask for
struct gdat {
    std::string title;
    bool encrypted = false;
};
std::optional<gdat> group_getrec(int hid, int gid);
bool gdat_is_encrypted(const gdat& group);
int group_get_upto(int hid, int gid);  // its last item; 0 for an unknown group
std::string group_just_title(int hid, int gid);
void group_set_users(int gid, int count);
// The lines from `start` on that this user may see; "" when there are none.
std::string chat_history(int gid, int hid, int uid, int first_item, int last_item, time_t start, bool automated);

// What sessions, new accounts and the links for guests ask
struct sub_rec {
    int hid = 0, gid = 0;
};
std::vector<sub_rec> sub_read(int uid);
void autosub_do(int uid);
