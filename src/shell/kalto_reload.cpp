// kalto_reload.cpp: the control files that a running server obeys, its role, and the reload of the settings.
#include <utility>

#include "admin/advert.h"
#include "admin/cmd_direct.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "client/winclient.h"
#include "containers/dmalloc.h"
#include "core/chan_listen.h"
#include "core/dns2.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/lib_active.h"
#include "core/lib_crash.h"
#include "core/tcp_ssl.h"
#include "core/tollmere.h"
#include "discussions/expire.h"
#include "discussions/group_texts.h"
#include "discussions/item_post.h"
#include "discussions/robot.h"
#include "federation/hosts_rebuild.h"
#include "federation/slave.h"
#include "federation/slaves.h"
#include "gateways/jabber.h"
#include "mail_news/nntp_server.h"
#include "mail_news/pull.h"
#include "mail_news/smtp_server.h"
#include "outbox/email.h"
#include "outbox/smtp_words.h"
#include "shell/kalto_watch.h"
#include "shell/main_frame.h"
#include "shell/shell.h"
#include "shell/site_vars.h"
#include "users/ex_auth.h"
#include "users/pgroups.h"
#include "users/popauth.h"
#include "users/user_create.h"
#include "users/user_fields.h"
#include "users/user_import.h"
#include "users/user_prefs.h"
#include "web/changes.h"
#include "web/cmd.h"
#include "web/lang.h"
#include "web/sounds.h"
#include "web/tpl.h"

namespace {

// The marker goes before the work begins, so that one created during the work is not lost.
bool take_marker(const char* name) {
    const std::string marker = file_root(name);
    return lib_exists(marker) && mem_remove(marker);
}

// ---- Who follows the settings

bool reload_is_fast = false, has_new_client_package = false;

void look_for_client_package() {
    has_new_client_package = !reload_is_fast && winclient_newversion_check();
}

void build_files() {
    if (reload_is_fast)
        lang_set_tpl_vars(set_language_vars);  // lang_init has emptied them
    else
        kalto_build_files(has_new_client_package);
}

enum class start {
    no,             // start-up does it in its own way
    settings_read,  // before any data is loaded
    data_loaded,    // with the tables of users and groups, and the templates
};

struct settings_follower {
    void (*follow)();
    start at_start;
    bool at_reload;
};

// In this order. A module that keeps a value of a setting, or anything made from one, makes it anew here.
constexpr settings_follower settings_followers[] = {
    {kalto_forget_ip, start::settings_read, true},
    {[] { dmalloc_set_max_allow_allocated(ini_get_bytes64(setting::max_memory_allocation)); }, start::settings_read,
     true},
    {[] { lib_smiley_init(user_wants_smileys); }, start::settings_read, true},
    {[] { mem_set_max_files(ini_get_int(setting::memory_files)); }, start::settings_read, true},
    {changes_free, start::settings_read, true},
    {user_pref_cache_clear, start::settings_read, true},
    {user_pgroups_load, start::settings_read, true},
    {smtp_reload, start::settings_read, true},
    {user_ini_loaded, start::settings_read, true},
    {auth_ini_loaded, start::settings_read, true},
    {item_ini_loaded, start::settings_read, true},
    {nntp_ini_loaded, start::settings_read, true},
    {robot_ini_loaded, start::settings_read, true},
    {cmd_ini_loaded, start::settings_read, true},
    {sounds_init, start::settings_read, true},
    {gethostbyname_cache_free_all, start::settings_read, true},
    {uinfo_ext_auth_fields_init, start::settings_read, true},
    {user_auth_translate_init, start::settings_read, true},
    {jabber_ini_loaded, start::settings_read, true},

    {user_add_to_all_friends_init, start::data_loaded, true},
    {look_for_client_package, start::no, true},
    {tpl_define_reload, start::no, true},
    {[] { kalto_ssl_init(); }, start::no, true},
    {chan_recheck_ini_vals, start::no, true},
    {email_recheck_ini_vals, start::no, true},
    {smtp_recheck_ini_vals, start::no, true},
    {slave_recheck_ini_vals, start::data_loaded, true},
    {pull_clear_wait, start::no, true},
    {expire_ini_reloaded, start::no, true},
    {ad_init, start::data_loaded, false},
    {ad_reload, start::no, true},
    {build_files, start::no, true},
    {[] { user_fields_read(); }, start::data_loaded, true},
    {group_categories_read, start::data_loaded, true},
    {lib_crash_test, start::no, true},
    {cmd_free_popup_sub_cache, start::no, true},
    {[] { kalto_check_disk_space(true); }, start::no, true},
    {[] { kalto_watch_reload(false); }, start::no, true},
    {hosts_reload_from_slaves, start::no, true},
};

void follow_at_start(start moment) {
    for (const settings_follower& each : settings_followers)
        if (each.at_start == moment) each.follow();
}

}  // namespace

bool kalto_should_reload() {
    return take_marker(control_file::reload);
}

bool kalto_should_fast_reload() {
    return take_marker(control_file::fast_reload);
}

bool kalto_receive_cmd() {
    static bool was_empty = false, was_unreadable = false;
    if (cmd_is_unfinished()) return false;
    const std::string path = file_root(control_file::command);
    const bool is_there = lib_exists(path);
    const std::optional<std::string> text = is_there ? lib_file_read(path) : std::nullopt;
    if (!std::exchange(was_unreadable, is_there && !text) && was_unreadable)
        emsg("Can't read the command in %s. It must belong to the user that the server runs as\n", path.c_str());
    // Whoever has just created the file gets a second to fill it.
    was_empty = text && text->empty() && !was_empty;
    if (!text || was_empty) return false;

    const std::string_view line = str_until(utf8_cut(*text, control_file::max_command), "\r\n");
    if (!line.empty()) cmd_do(line);
    if (!cmd_is_unfinished()) mem_remove(path);  // only now: it tells the sender that the reply is complete
    return true;
}

void kalto_reload() {
    const std::string name = kalto_program_name();
    if (ini_def(setting::master)) {
        kalto_set_role(server_role::slave);
        if (slaves_exist())
            emsg("%s can not be both a master and a slave - Assuming we are a slave (i.e. we will use the master "
                 "setting in parlevosvr.ini and ignore the slaves specified in slaves.dat",
                 name.c_str());
    } else {
        kalto_set_role(slaves_exist() ? server_role::master : server_role::stand_alone);
    }
    if (kalto_is_stand_alone())
        pmsg("Initialising %s as standalone server...\n", name.c_str());
    else
        pmsg("Initialising...\n");
    kalto_check_priority(ini_get(setting::priority));
}

void kalto_log_settings() {
    ini_log_values([](const std::string& line) { imsg("%s", line.c_str()); });
    ini_log_errors();
}

void kalto_ini_load_done() {
    follow_at_start(start::settings_read);
}

void kalto_data_load_done() {
    follow_at_start(start::data_loaded);
}

void kalto_tollmere_ini_changed() {
    if (tollmere_authenticates()) auth_ini_loaded();
    smtp_recheck_ini_vals();
}

void kalto_ini_reload_do(bool fast) {
    lib_crash_on_hang_enabled(0);  // a long reload is no hang
    ini_load();                    // without its file the values stay; the other files are still worth reading
    kalto_log_settings();
    tpl_cache_clear();

    slaves_load();
    kalto_reload();
    lang_init();
    reload_is_fast = fast;
    for (const settings_follower& each : settings_followers)
        if (each.at_reload) each.follow();
}

void kalto_ini_reload() {
    kalto_ini_reload_do(false);
}
