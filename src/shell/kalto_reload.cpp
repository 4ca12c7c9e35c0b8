// kalto_reload.cpp: the control files that a running server obeys, its role, and the reload of the settings.
#include "admin/advert.h"
#include "admin/cmd_direct.h"
#include <utility>

#include "base/emsg.h"
#include "base/lib_active.h"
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
#include "core/lib_crash.h"
#include "core/tcp_ssl.h"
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

}  // namespace

bool kalto_should_reload() {
    return take_marker(control_file::reload);
}

bool kalto_should_fast_reload() {
    return take_marker(control_file::fast_reload);
}

bool kalto_receive_cmd() {
    static bool was_empty = false, was_unreadable = false;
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
    mem_remove(path);  // only now: it tells the sender that the reply is complete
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
    kalto_forget_ip();
    dmalloc_set_max_allow_allocated(ini_get_bytes64(setting::max_memory_allocation));
    lib_smiley_init(user_wants_smileys);
    mem_set_max_files(ini_get_int(setting::memory_files));

    changes_free();
    user_pref_cache_clear();
    user_pgroups_load();
    smtp_reload();

    user_ini_loaded();
    auth_ini_loaded();
    item_ini_loaded();
    nntp_ini_loaded();
    robot_ini_loaded();
    cmd_ini_loaded();
    sounds_init();
    gethostbyname_cache_free_all();
    uinfo_ext_auth_fields_init();
    user_auth_translate_init();
    jabber_ini_loaded();
}

void kalto_ini_reload_do(bool fast) {
    lib_crash_on_hang_enabled(0);  // a long reload is no hang
    ini_load();                    // without its file the values stay; the other files are still worth reading
    kalto_log_settings();
    tpl_cache_clear();

    slaves_load();
    kalto_reload();
    lang_init();
    kalto_ini_load_done();
    user_add_to_all_friends_init();
    const bool new_client_package = !fast && winclient_newversion_check();

    tpl_define_reload();
    kalto_ssl_init();
    chan_recheck_ini_vals();
    email_recheck_ini_vals();
    smtp_recheck_ini_vals();
    slave_recheck_ini_vals();
    pull_clear_wait();
    expire_ini_reloaded();
    ad_reload();
    if (fast)
        lang_set_tpl_vars(set_language_vars);  // lang_init has emptied them
    else
        kalto_build_files(new_client_package);

    user_fields_read();
    group_categories_read();
    lib_crash_test();
    cmd_free_popup_sub_cache();
    kalto_check_disk_space(true);
    kalto_watch_reload(false);
    hosts_reload_from_slaves();
}

void kalto_ini_reload() {
    kalto_ini_reload_do(false);
}
