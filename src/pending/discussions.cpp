#include "pending/discussions.h"

#include "core/identity.h"
#include "core/ini.h"
#include "pending/not_built.h"
#include "web/chains.h"

std::string nntp_base_ref() {
    const int port = ini_get_int(setting::nntp_port);
    return "news://" + kalto_domain() + (port == 119 ? "" : ":" + std::to_string(port));
}

void group_init() {}
int group_num_local_groups(bool, bool) {
    return 0;
}
int group_num_local_items() {
    return 0;
}
void gindex_free_all() {}
void group_scandisk(bool) {}
void group_remote_clear_up_to_date() {}
void group_change_hid(int, int) {}
void group_categories_read() {}
void group_categories_free() {}
void group_trim_empty(print_fn) {}
void group_deleted_remove(print_fn) {}
void autosub_load() {}
void autosub_free() {}
void item_ini_loaded() {}
void item_close() {}
void idx_close() {}
void idx_cache_free_all() {}
void idx_cache_log(print_fn) {}
void member_cache_free() {}

void expire_read_bytes() {}
void expire_flush_bytes() {}
void expire_ini_reloaded() {}
void expire_check() {}
void expire_daily() {}
void expire_showuse(print_fn) {}
void expire_log_check() {}
bool item_expire_testing() {
    return false;
}

void fts_main_init() {}
void fts_main_free() {}
void fts_background() {}
void fts_add_queue_do(bool) {}
void fts_writer_init() {}
void fts_writer_stop() {}
void fts_writer_kill() {}
void fts_writer_kill_now() {}

void robot_ini_loaded() {}
void robot_poll() {}
void robot_restart_clear() {}
void robot_free() {}

bool item_fts_all_continue() {
    return false;
}
void member_remove_begin() {}
bool member_remove_continue() {
    return false;
}

std::optional<ifile_rec> ifile_get(int, int) {
    return std::nullopt;
}

bool group_nntp_title_exists(const std::string&) {
    return false;
}
void sub_del_all(int) {}
bool sub_change_hid(int, int, int) {
    return true;
}

std::vector<sub_rec> sub_read(int) {
    return {};
}
void autosub_do(int) {}

namespace {

const command_table commands{
    {chain::any_user, 16, "ft_search", match::either, cmd_not_built},
};

const host_command_table host_commands{
    {"remote_subscribe", host_cmd_not_built},       {"remote_subscribe2", host_cmd_not_built},
    {"remote_subscribe_ok", host_cmd_not_built},    {"remote_member_default", host_cmd_not_built},
    {"remote_member_default2", host_cmd_not_built}, {"remote_member_default_ok", host_cmd_not_built},
};

}  // namespace

std::optional<gdat> group_getrec(int, int) {
    return {};
}
bool gdat_is_encrypted(const gdat& group) {
    return group.encrypted;
}
int group_get_upto(int, int) {
    return 0;
}
std::string group_just_title(int, int) {
    return "";
}
void group_set_users(int, int) {}
std::string chat_history(int, int, int, int, int, time_t, bool) {
    return "";
}
