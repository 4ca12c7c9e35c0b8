// kalto_init.cpp: start-up. The order of the calls is the order in which the modules depend on each other.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <optional>

#include "admin/advert.h"
#include "admin/install_control.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "client/winclient.h"
#include "containers/dmalloc.h"
#include "containers/zmalloc.h"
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
#include "core/vars.h"
#include "core/virus_scan.h"
#include "discussions/expire.h"
#include "discussions/fts_writer.h"
#include "discussions/group.h"
#include "discussions/group_texts.h"
#include "discussions/item_delete.h"
#include "discussions/item_find.h"
#include "discussions/item_fts.h"
#include "discussions/member_notice.h"
#include "discussions/sub.h"
#include "federation/hosts_rebuild.h"
#include "federation/link_groups.h"
#include "federation/slave.h"
#include "federation/slaves.h"
#include "gateways/icqm.h"
#include "gateways/jabber.h"
#include "hosts/hosts.h"
#include "hosts/must_tell.h"
#include "messages/reminder.h"
#include "messages/umsg.h"
#include "messages/umsg_change.h"
#include "shell/kalto_notice.h"
#include "shell/kalto_watch.h"
#include "shell/shell.h"
#include "user_groups/ugroup.h"
#include "users/user_create.h"
#include "users/user_dir.h"
#include "users/user_fields.h"
#include "users/user_jobs.h"
#include "users/user_prefs.h"
#include "users/user_table.h"
#include "users/users_file.h"
#include "web/cmd.h"
#include "web/lang.h"
#include "web/tpl.h"

namespace {

constexpr int highest_site_number = 999'999;

struct test_switch {
    const char* name;
    bool (*is_on)();
};

// kalto_check_testing warns only of the switches listed here, so a new one needs a row, or it can
// stay on in a release unnoticed.
constexpr test_switch test_switches[] = {
    {"autodel testing", user_auto_del_testing},
    {"expire testing", item_expire_testing},
    {"umsg testing", umsg_testing},
    {"del aged testing", user_del_aged_testing},
};

// Runs before the lock is taken, since the lock lies below path. user_fields.dat stands for the
// whole installation: if it is there, path is taken to be right.
bool installation_is_usable() {
    const std::string user_fields = file_root("user_fields.dat");
    if (!ini_def(setting::path))
        emsg(
            "Cannot continue as path not defined in %s. If the file is damaged, copy parlevosvr.ini.backup, which is in "
            "the installation, over it\n",
            ini_file().c_str());
    else if (!ini_def(setting::domain))
        emsg("Cannot continue as domain not defined in %s\n", ini_file().c_str());
    else if (!lib_exists(user_fields))
        emsg("Cannot continue as %s does not exist. Correct the setting path in %s if the installation has moved\n",
             user_fields.c_str(), ini_file().c_str());
    else
        return true;
    return false;
}

// Takes the lock that turns away a second server on the same path. It returns false, after a
// message, when the lock cannot be had.
bool take_installation() {
    const std::string lock = file_root(control_file::lock);
    // The lock is taken on a directory, which is made on the first start; later it is there
    // already.
    lib_mkdir(lock);
    if (lib_get_process_lock(lock)) {
        mem_remove(file_root(control_file::pid));  // or a watchdog that still watches the last server would replace us
        return true;
    }
    // EWOULDBLOCK says that another process holds the lock; any other error means that the
    // directory could not be opened. errno has to be read before another call can change it.
    if (errno != EWOULDBLOCK) {
        emsg("Cannot continue as %s cannot be opened - %s\n", lock.c_str(), strerror(errno));
        return false;
    }
    printf("FATAL ERROR: It seems there is another instance of %s running with path=[%s]\n",
           kalto_program_name().c_str(), kalto_path().c_str());
    printf("Use \"parlevosvr -stop\" to stop it\n");
    return false;
}

void log_banner() {
    gmsg_log_all("**********************************************\n");
    gmsg_log_all(kalto_build_info() + " Starting\n");
    imsg("Encryption Using: %s\n", kalto_ssl_version());
    kalto_log_settings();
}

void warn_of_unwise_settings() {
    if (!is_host_alone(kalto_domain()))
        emsg("domain is \"%s\" in the settings, so no link to this server works. Write the name alone, such as "
             "chat.example.org\n",
             kalto_domain().c_str());
    if (ini_true(setting::testing)) wmsg("testing is true - this should never be enabled on real servers\n");
    if (ini_true(setting::debug)) {
        wmsg("Debugging is ON. Performance will be SERIOUSLY IMPAIRED!!!\n");
    } else {
        if (log_info_flush()) wmsg("Info Log Flushing is true - performance will be impaired\n");
        if (log_debug_flush()) wmsg("Debug Log Flushing is true - performance will be greatly impaired\n");
    }
    // Versions are compared as numbers, since as text 10.0 would come before 9.0. An empty setting
    // asks for nothing and gives no warning.
    const std::string& allowed = ini_get(setting::win_version_required);
    const char* needed = kalto_win_program_version_required_local();
    if (!allowed.empty() && lib_version_to_int(allowed) < lib_version_to_int(needed))
        wmsg(
            "Config File specifies need at least windows client version %s, but this server version requires at least %s\n",
            allowed.c_str(), needed);
    kalto_check_testing();
    if (ini_true(setting::malloc_logging)) wmsg("malloc_logging is true - performance will be impaired\n");
    if (d_malloc_list_using()) wmsg("dmalloc listing enabled - performace will be SERIOUSLY IMPAIRED\n");
}

// A run of another account, root as a rule, leaves mailboxes and groups that we may not read. Its counters tell of it.
bool can_use_what_last_run_stored() {
    const std::string counters = file_work("vars.dat");
    struct stat status;
    // Root passes, and so does a missing file, as on a first start. lstat looks at a link itself
    // and not at its target, so the owner of the link counts.
    const bool is_ours = geteuid() == 0 || lstat(counters.c_str(), &status) != 0 || status.st_uid == geteuid();
    // A file of another account will do if this one may read and write it, as through a shared
    // group.
    if (is_ours || access(counters.c_str(), R_OK | W_OK) == 0) return true;
    emsg("Cannot continue as %s belongs to another account, which has run the server or restored its files. "
         "Make them yours again by this command of root's: chown -R %d \"%s\"\n",
         counters.c_str(), int(geteuid()), kalto_path().c_str());
    return false;
}

// Users and groups have a directory each, with their id as its name. Those are in users/u0, items/high/g0 and their
// like.
bool holds_ids(std::string_view directory) {
    // The digit tells u0 and g12 from names such as users. A directory named 17 is an id and holds
    // none, so highest_id_below counts it but does not go in. The test of the size guards
    // directory[1].
    return directory.ends_with("high") ||
           (directory.size() > 1 && str_contains("ug", directory.substr(0, 1)) && ascii_isdigit(directory[1]));
}

// Nothing when one cannot be looked into. A volume of its own has a lost+found too, which is root's.
std::optional<int> highest_id_below(const char* name) {
    int highest = 0;
    std::error_code unreadable;
    // With an error code, a directory that cannot be read throws nothing: the error ends the loop
    // and stays in unreadable, to be judged below.
    std::filesystem::recursive_directory_iterator each(file_root(name), unreadable), end;
    for (; each != end; each.increment(unreadable)) {
        const std::string entry = each->path().filename().string();
        const int id = str_to_int(entry);
        // Must come before the increment, which would enter the directory. It keeps numbered files
        // in a mailbox from being taken for ids, and lost+found from being opened.
        if (!holds_ids(entry)) each.disable_recursion_pending();
        highest = std::max(highest, id);
    }
    // A missing directory belongs to a new installation and gives 0. After another error the walk
    // may have stopped short of the highest id, so no number is returned.
    if (!unreadable || unreadable == std::errc::no_such_file_or_directory) return highest;
    emsg("Cannot continue as %s cannot be read. Does it belong to the account that starts the server?\n",
         file_root(name).c_str());
    return {};
}

// As after half a restore. No newcomer may get an old user's mailbox, and no new group the articles of an old one.
bool load_vars() {
    if (vars_load(false)) return true;  // from the backup, if need be
    const std::optional<int> uid = highest_id_below("users"), gid = highest_id_below("items");
    // With 12, 57 and 31 below users, last_uid becomes 57, so that none of these ids counts as
    // unused. After a failed walk the 0 is of no account, since the false below ends the start.
    vars.last_uid = uid.value_or(0);
    vars.last_gid = gid.value_or(0);
    // Asks whether both numbers are there, not whether they are above 0: a new installation has
    // two zeros and passes.
    return uid && gid;
}

bool has_mailboxes() {
    // An optional without a value is unequal to 0 too, so a directory that cannot be read counts
    // as having mailboxes, which is the careful answer.
    return highest_id_below("users") != 0;
}

// Without this, whoever signs up next would be the first user, and so the administrator.
bool users_are_there() {
    const std::string users = file_root("users.dat");
    const char* fault = nullptr;
    if (!lib_exists(users)) {
        // A first start passes: no uid has been given out and no mailbox exists. load_vars must
        // have set last_uid before; while it is above 0, the walk through users is spared.
        if (vars.last_uid > 0 || has_mailboxes()) fault = "missing, though there were users";
    } else if (users_file_is_damaged()) {
        fault = "damaged";
    } else if (users_file_has_lost_all() && has_mailboxes()) {
        fault = "without its users";
    }
    if (!fault) return true;
    emsg("Cannot continue as %s is %s. Restore it from a backup. "
         "If you want to start without users, create it as an empty file\n",
         users.c_str(), fault);
    return false;
}

void warn_of_unfinished_upgrade() {
    for (const char* marker : {unfinished_installation, unfinished_pages})
        if (lib_exists(file_root(marker)))
            emsg("The last installation or upgrade did not come to its end, so pages may be missing. "
                 "Run the upgrade again\n");
}

void follow_version_change() {
    if (vars.version == kalto_program_version()) return;
    if (!vars.version.empty()) {
        wmsg("Server Version has changed since last run\n");
        wmsg("Was version %s, but is now version %s\n", vars.version.c_str(), kalto_program_version());
    }
    vars.version = kalto_program_version();
    vars_save();
}

void number_site() {
    if (vars.site_number != 0) return;
    // 0 stands for a site without a number, so the 1 + is needed: a draw of 0 gives the number 1,
    // and later starts keep it.
    vars.site_number = 1 + lib_randn(highest_site_number);
    vars_save();
}

// Goes through the stores one after the other and stops at the first failure. The stores before it
// have been changed by then, and the next start goes over them again, so each step must bear being
// repeated on files that already have new_hid.
bool change_host_id_in_files(int old_hid, int new_hid) {
    pmsg("Changing of host-id in all data files beginning...\n");
    user_prefs_init_defaults();
    // user_change_hid gets this to run for a user's own subscriptions and messages; broadcasts
    // have a store of their own under broadcast_store_uid and are changed apart.
    const auto change_stores = [=](int uid) {
        return sub_change_hid(uid, old_hid, new_hid) && umsg_change_hid(uid, old_hid, new_hid);
    };
    if (!umsg_change_hid(broadcast_store_uid, old_hid, new_hid) || !user_change_hid(old_hid, new_hid, change_stores))
        emsg("Cannot continue as the host-id could not be changed in the users' files\n");
    else if (!group_change_hid(old_hid, new_hid))
        emsg("Cannot continue as the host-id could not be changed in the groups' files\n");
    else if (!ugroups_change_hid(old_hid, new_hid))
        emsg("Cannot continue as the host-id could not be changed in the user groups\n");
    else
        return true;
    return false;
}

// Before any module loads its files. The new id is stored last, so that an interrupted change is made again.
bool follow_host_id_change() {
    // A change from 5 to 8 rewrites the files and then stores 8; on a first start, known by the
    // stored 0, there is nothing to rewrite and the id is only stored.
    const int old_hid = vars.local_hid, new_hid = host_id();
    dmsg("vars.local_hid=%d host_id=%d\n", old_hid, new_hid);
    if (old_hid == new_hid) return true;
    const bool first_start = old_hid == 0;
    if (!first_start) {
        wmsg("Host-id has changed since last run. Was %d, but is now %d\n", old_hid, new_hid);
        if (lib_exists(file_root("hosts.dat")))
            wmsg("The servers that are joined to this one know its users and groups by the old host-id, and so have "
                 "lost them. Set hid to %d again to bring them back\n",
                 old_hid);
        if (!change_host_id_in_files(old_hid, new_hid)) return false;
    }
    vars.local_hid = new_hid;
    vars_save();
    if (!first_start) pmsg("All data files successfully updated to use new host-id %d\n", new_hid);
    return true;
}

// Without the users the console would be open to whoever comes first.
bool load_users() {
    if (uinfo_hash_load()) return true;
    emsg("Cannot continue as %s cannot be used. Does it belong to the account that starts the server?\n",
         file_root("users.dat").c_str());
    return false;
}

// What earlier releases have left without a mark.
void follow_upgrade() {
    // Done once for an installation: upgraded is stored after the marking, so a start that dies in
    // between does it again. It needs the groups, so it follows group_init.
    if (vars.upgraded != 0) return;
    group_mark_named_by_admin();
    vars.upgraded = time_now();
    vars_save();
}

bool start_modules(bool last_stop_was_clean) {
    slaves_load();
    kalto_reload();
    kalto_ssl_init();
    chan_init();
    lang_init();

    kalto_ini_load_done();
    lib_test();
    zmalloc_test(ini_test_value());
    if (!load_users()) return false;
    users_delete_aged_init();

    dns_init();
    gethostbyname_init();
    group_init();
    ugroup_init();
    follow_upgrade();
    expire_read_bytes();
    group_scandisk(last_stop_was_clean);
    hosts_load();
    hosts_must_tell_init();
    user_dirs_init();
    virus_scan_load();
    autosub_load();
    slaves_check_max_groups();

    const bool new_client_package = winclient_newversion_check();
    tpl_init();
    kalto_build_files(new_client_package);

    kalto_data_load_done();
    group_remote_clear_up_to_date();
    cmd_status_clear();
    reminder_init();

    // Orders that were left for an earlier run would otherwise be carried out by this one.
    for (const char* stale : {control_file::reload, control_file::fast_reload, control_file::command})
        mem_remove(file_root(stale));
    lib_crash_test();
    icqm_init();
    jabber_init();
    return true;
}

// The lock does not pass to a child, so it is free for a moment.
bool detach_from_console() {
    if (users_num_total() == 0)
        install_log_complete_setup_msg(kalto_domain(), kalto_path(), kalto_port(), kalto_ssl_port(),
                                       ini_first_user_admin());
    printf("Detaching now... (see \"%s/log/error.log\" for any problems)\n", kalto_path().c_str());
    printf("Use \"parlevosvr -stop\" to stop it\n");
    lib_free_process_lock();
    const bool detached = lib_detach();
    // Taken anew by the process that goes on after lib_detach. Another server may have got in
    // during the gap, and then this one must end and leave the files to it.
    if (!lib_get_process_lock(file_root(control_file::lock))) {
        const std::string fatal =
            str_format("FATAL ERROR: Another instance of %s grabbed the process lock while we were forking\n",
                       kalto_program_name().c_str());
        printf("%sUse \"parlevosvr -stop\" to stop the other process\n", fatal.c_str());
        emsg_log(fatal);  // the console may be gone
        return false;
    }
    if (detached) printf("Detached (shouldn't see this message)...\n");
    return true;
}

}  // namespace

// Works in stages: settings and lock, checks of what the last run stored, the modules, the
// detaching, and at last the jobs that run on. A step that returns false has told why, and the
// start ends there; the caller must not go on to serve then.
bool kalto_init(bool detach) {
    kalto_set_started();
    lib_active_start();
    ini_load();
    if (!installation_is_usable() || !take_installation()) return false;

    // The logs of a run that died are saved before this run writes its first line.
    const bool last_run_died = vars_load(true) && vars.is_running;
    // vars_load(true) was only a first look for is_running; load_vars loads the counters again
    // below, with the backup to fall back on.
    if (last_run_died) imsg_copy_logs("crash");
    imsg_set_enabled(true);
    // An id of 0 would also mislead follow_host_id_change, which takes a stored 0 for a first
    // start.
    if (host_id() < 1) {
        emsg("Cannot continue as HID must be at least 1\n");
        return false;
    }
    log_banner();

    lib_init();
    tpl_cache_init();
    sig_init();
    if (!detach) std::signal(SIGINT, sig_term);  // Ctrl-C

    if (!can_use_what_last_run_stored() || !load_vars()) return false;
    if (vars.is_running)
        emsg("Server was not shutdown properly on last run, on %s\n", get_time(vars.last_time).c_str());
    if (!users_are_there()) return false;
    warn_of_unwise_settings();
    warn_of_unfinished_upgrade();
    mem_remove(file_root(control_file::service));
    follow_version_change();
    number_site();
    if (!follow_host_id_change()) return false;

    // is_running is still what the last run stored: true after a crash, so that group_scandisk
    // hears of it.
    if (!start_modules(!vars.is_running)) return false;
    kalto_check_disk_space(true);
    kalto_check_crash_message();  // by its markers: a crash before or after the main loop leaves nothing else
    hosts_reload_from_slaves();
    pmsg("Initialisation Complete. Server running at %s\n", kalto_ref().c_str());

    // Up to here a failed start still reports to the console that gave the command; after the
    // detaching the logs have to do.
    if (detach && !detach_from_console()) return false;
    mem_remove(file_root(control_file::die));
    if (ini_true(setting::fts_enabled)) fts_writer_init();  // only now is it our child
    // Jobs that the last run left undone go on only in the process that stays, after the
    // detaching.
    item_fts_resume();
    item_find_prepare();
    member_notices_resume();
    kalto_watch_start();
    return true;
}

bool kalto_check_testing() {
    bool all_off = true;
    // There is no early return, so that each switch that is on gets its own warning.
    for (const test_switch& each : test_switches) {
        if (!each.is_on()) continue;
        wmsg("INVALID RELEASE VERSION - DO NOT USE - %s on\n", each.name);
        all_off = false;
    }
    return all_off;
}
