// kalto_free.cpp: the clean shutdown. A module goes only after those that may still call it.
#include "account/invite.h"
#include "admin/advert.h"
#include "admin/console_password.h"
#include "base/dfile.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "client/winclient.h"
#include "containers/dmalloc.h"
#include "conversation/talk.h"
#include "core/chan.h"
#include "core/dns2.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/lib_active.h"
#include "core/tollmere.h"
#include "core/virus_scan.h"
#include "discussion_pages/cmd_group_rate.h"
#include "discussions/expire.h"
#include "discussions/fts_writer.h"
#include "discussions/group_index.h"
#include "discussions/item_fts.h"
#include "discussions/item_index.h"
#include "discussions/item_text.h"
#include "discussions/member.h"
#include "discussions/member_notice.h"
#include "discussions/robot.h"
#include "federation/hosts_rebuild.h"
#include "federation/slaves.h"
#include "gateways/icqm.h"
#include "gateways/jabber.h"
#include "gateways/jabber_messages.h"
#include "hosts/hosts.h"
#include "hosts/must_tell.h"
#include "mail_news/check_email.h"
#include "mail_news/nntp_server.h"
#include "mail_news/pull.h"
#include "messages/msg_send.h"
#include "messages/reminder.h"
#include "messages/umsg_summary.h"
#include "outbox/smtp_words.h"
#include "shell/main_frame.h"
#include "shell/shell.h"
#include "user_groups/ugroup.h"
#include "user_groups/ugroup_sync.h"
#include "users/ex_auth.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/online_servers.h"
#include "users/pgroups.h"
#include "users/popauth.h"
#include "users/remote_users.h"
#include "users/rooms.h"
#include "users/user_fields.h"
#include "users/user_import.h"
#include "users/user_login.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "users/users_file.h"
#include "web/changes.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/sounds.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

// What may still send on a channel, or owns one.
void free_before_channels() {
    // Queued work on user groups is done first, while all that it may touch is still loaded;
    // ugroup_free comes only after the channels.
    ugroup_work_queue(turn());
    umsg_finish_sends();  // of reminders too: those who have one would get it again
    reminder_exit();
    gethostbyname_free();
    gethostbyname_cache_free_all();
    changes_free();
    icqm_free_all();
    // The writer is a child process that fts_writer_init has started; it is stopped before
    // item_fts_free, item_close and idx_close take away what it works with.
    fts_writer_stop();

    user_del_list_free();
    user_post_list_free();
    expire_log_check();
    robot_free();
    item_fts_free();
    user_pgroups_free();
    talk_free_all();
    cmd_web_admin_free();
    expire_flush_bytes();
    cmd_full_free();
    cmd_free_popup_sub_cache();
    form_free();
    ad_free();
    query_free();
    // Everyone leaves while the channels still exist; local_online_free and online_free_all follow
    // only after the channels are gone.
    online_leaveall();
    pass_fail_free();
    tpl_exit();
    check_email_free_all();
}

// What the freeing of a channel may still look at.
void free_after_channels() {
    // chan_exit has run by now, so nothing from here on may send on a channel or look for one.
    user_exit();
    winclient_free();
    remote_user_free();
    gindex_free_all();
    ugroup_free();
    nntp_free();
    hosts_must_tell_free();
    hosts_free();
    slaves_free();
    local_online_free();
    online_free_all();
    item_close();
    idx_close();
    users_file_close();
    uinfo_hash_free();
    pull_free();
    auth_free();
    user_pref_cache_clear();
    user_prefs_free_full();
    member_cache_free();
    dns_free();
    user_fields_free();
    idx_cache_free_all();
    lang_free();
    tpl_cache_clear();
    cmd_daily_rate_rec_clear();
    jabber_free_all();
    virus_scan_free();
    umsg_free_all();
    smtp_free_all();
    lib_smiley_free();
    invite_code_free_old(true);
    sounds_free();
    user_state_free();
    uinfo_ext_auth_fields_free();
    user_auth_translate_free();
    tollmere_free();
}

}  // namespace

// Runs in stages: last deliveries, the modules before and after chan_exit, the release of the
// lock, and at last the settings and the reports on leftovers.
void kalto_free() {
    kalto_set_freeing();
    // These two may still need users, groups and channels, so they run before anything is freed.
    member_notices_finish();
    jabber_delayed_message_free_all_and_deliver_now();
    // Goes before the slow part, since a watchdog that still watches this process could otherwise
    // replace a server that is merely busy shutting down.
    mem_remove(file_root(control_file::pid));
    // The freeing may take long without a turn of the main loop, which must not be taken for a
    // hang.
    lib_crash_on_hang_enabled(0);

    free_before_channels();
    chan_exit();
    free_after_channels();

    pmsg("Exiting now...\n");
    const std::string name = kalto_program_name();
    cmsg("%s SERVER SHUTDOWN\n", name.c_str());
    cdmsg("%s SERVER SHUTDOWN\n", name.c_str());

    // Either tells "parlevosvr -stop" that all data is on the disk and the ports are free.
    lib_free_process_lock();
    mem_remove(file_root(control_file::exit));

    // The settings outlast the modules, since file_root needs the setting path for the marker
    // removed above.
    ini_free();
    // With the modules freed, the files and memory that these three calls still find were left
    // over by one of them.
    show_open_files();
    mfile_show();
    d_check();
    // Comes after the reports, so that their lines reach the logs too.
    imsg_flush();
}
