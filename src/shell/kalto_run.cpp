// kalto_run.cpp: the main loop, with the timed hooks and the steps of the background jobs that run between requests.
#include <algorithm>
#include <optional>
#include <utility>

#include "account/auto_login.h"
#include "account/invite.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_spawn.h"
#include "base/lib_time.h"
#include "client/cmd_client.h"
#include "client/winclient.h"
#include "containers/dmalloc.h"
#include "conversation/talk.h"
#include "conversation/transcripts.h"
#include "core/chan.h"
#include "core/dns2.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/lib_active.h"
#include "core/lib_crash.h"
#include "core/tollmere.h"
#include "core/vars.h"
#include "core/virus_scan.h"
#include "discussion_pages/cmd_group_rate.h"
#include "discussions/expire.h"
#include "discussions/fts_writer.h"
#include "discussions/group.h"
#include "discussions/item_fts.h"
#include "discussions/item_index.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "discussions/robot.h"
#include "federation/hosts_rebuild.h"
#include "federation/master.h"
#include "federation/slave.h"
#include "federation/user_registration.h"
#include "gateways/icqm.h"
#include "gateways/icqm_messages.h"
#include "gateways/jabber.h"
#include "hosts/must_tell.h"
#include "mail_news/check_email.h"
#include "mail_news/nntp_server.h"
#include "mail_news/pull.h"
#include "mail_news/smtp_server.h"
#include "messages/reminder.h"
#include "messages/umsg_change.h"
#include "messages/umsg_summary.h"
#include "outbox/email.h"
#include "shell/kalto_watch.h"
#include "shell/shell.h"
#include "user_groups/ugroup.h"
#include "users/cmd_prefs.h"
#include "users/loggedin.h"
#include "users/popauth.h"
#include "users/remote_users.h"
#include "users/rooms.h"
#include "users/user_jobs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "users/users_file.h"
#include "web/cmd.h"
#include "web/turns.h"

namespace {

constexpr int idle_wait_ms = 1000;
constexpr int authenticating_wait_ms = 100;  // the authentication programs are polled, not selected
constexpr int scanning_wait_ms = 20;         // and so are the virus scanners
constexpr int passes_per_job_step = 3;
constexpr int exit_marker_test_ms = 10;  // a busy loop makes hundreds of passes in that time
constexpr int heartbeat_s = 5;
constexpr int hour_s = 3600;
constexpr int daily_min_distance_s = 12 * hour_s;
constexpr int leap_s = 72 * hour_s, grace_s = 24 * hour_s;
constexpr int weekly_day = 3;  // Wednesday
constexpr int noted_step_ms = 500;
constexpr int slow_step_ms = 2000;

// All by the system's clock, as time_now stays ahead where that was set back.
struct {
    time_t last_look = 0;
    time_t last_run = 0;     // when the run before this one ended
    time_t started = 0;      // goes with the clock when that is set
    time_t before_leap = 0;  // when the clock was last known to be right
    time_t grace_until = 0;
} seen;

// A machine that has lost its clock starts in a year long past, and sets it right soon.
bool is_recovery(time_t before, time_t now) {
    const time_t installed = lib_file_time(file_root("parlevosvr"));
    return before < installed && now >= installed && std::abs(now - seen.last_run) <= leap_s;
}

// A clock that leaps days ahead may be a wrong one. Until it is set right, or for a day, nothing is deleted for its
// age.
void watch_clock() {
    const time_t now = time(nullptr), before = std::exchange(seen.last_look, now), step = now - before;
    if (before == 0) {
        seen.started = now;
        seen.last_run = vars.last_time > 0 ? vars.last_time : now;
        return;
    }
    if (step >= 0 && step <= leap_s) return;
    seen.started += step;
    if (step < 0) {
        vars.last_daily = std::min(vars.last_daily, now);
        seen.grace_until = now - seen.before_leap <= leap_s ? 0 : seen.grace_until + step;
        return;
    }
    if (is_recovery(before, now)) return;
    if (before >= seen.grace_until) seen.before_leap = before;
    seen.grace_until = now + grace_s;
    emsg(
        "The clock has leapt forward, to %s. What is too old by that time is deleted in a day. If the clock is wrong, set "
        "it right and restart the server\n",
        get_time(now).c_str());
}

// The hooks go by this clock, so that they keep running when the time of day is set back.
int64_t steady_seconds() {
    return lib_milli_time() / 1000;
}

void status_log_when_due() {
    static std::optional<int64_t> last_s;
    const int64_t now_s = steady_seconds();
    if (last_s && now_s < *last_s + ini_get_time(setting::log_status_interval)) return;
    kalto_status_log();
    last_s = now_s;
}

void every_second() {
    dmsg("EVERY1\n");
    watch_clock();
    if (kalto_should_reload()) {
        wmsg("Received reload command - reloading config files\n");
        kalto_ini_reload_do(false);
    }
    if (kalto_should_fast_reload()) {
        wmsg("Received fast reload command - reloading config files\n");
        kalto_ini_reload_do(true);
    }
    kalto_receive_cmd();
    gethostbyname_poll(true);
    kalto_check_disk_space(false);
    email_idle();
    smtp_idle();
    jabber_idle();
    nntp_idle();
    pull_idle();
    pop_idle();
    chan_idle();
    robot_poll();
    check_email_do();
    icqm_every_second();
    reminder_process();
    umsg_idle();
    if (kalto_isslave()) slave_idle();
    if (kalto_ismaster()) master_idle();
    status_log_when_due();
    item_fts_hand_over();
    dmsg("END EVERY1\n");
}

void every_10_seconds() {
    imsg_flush();
    dmsg("*** EVERY10 ***\n");
    gethostbyname_cache_free_expired();
    online_save_history_all_check();
    if (kalto_every_10()) kalto_tollmere_ini_changed();
    fts_doswitch();
    fts_writer_check();
    online_trim(member_can_read);
    pop_open();
    lib_spawn_kill_zombies();
    hosts_check_reload();
    loggedin_expire();
    talk_check_present();
    dmsg("*** END EVERY10 ***\n");
}

void record_running(bool running) {
    watch_clock();  // first, as it compares with the end of the last run
    vars.is_running = running;
    vars.last_time = seen.last_look;
    vars_save();
}

void every_minute() {
    imsg("***** EVERY60 *****\n");
    record_running(true);
    kalto_watch_retry();
    cmd_tell_new_version_clear();
    ugroup_remove_deleted();
    expire_log_check();
    expire_showuse(imsg2);
    if (kalto_may_delete_old()) expire_check();
    expire_showuse(imsg2);
    chan_debug([](const std::string& line) { imsg("%s", line.c_str()); });
    remote_users_expire();
    talk_idle();
    jabber_every_minute();
    invite_code_free_old(false);
    if (winclient_newversion_check()) kalto_build_files(true);
    kalto_check_daily(false);
    imsg("***** END EVERY60 *****\n");
}

void every_5_minutes() {
    imsg("******** EVERY 5 MINUTES ********\n");
    hosts_must_tell_retry();
    dmalloc_guard_check();
    imsg("******** END EVERY 5 MINUTES ********\n");
}

void every_hour() {
    pmsg("******** EVERY HOUR ********\n");
    kalto_check_disk_space(true);
    kalto_continue_begin();
    if (kalto_may_delete_old()) user_loggedin_del_old_messages_begin();
    cmd_del_old_auto_logins();
    imsg("******** END EVERY HOUR ********\n");
}

void kalto_daily() {
    pmsg("********** EVERY DAY **********\n");
    kalto_continue_begin();
    member_remove_begin();
    icqm_lookup_cache_clear();
    user_register_all_begin();
    user_del_list_free();
    user_post_list_free();
    robot_restart_clear();
    cmd_daily_rate_rec_clear();
    expire_showuse(imsg2);
    expire_daily();
    expire_showuse(imsg2);
    group_trim_empty();
    hosts_reload_from_slaves();
    users_clean_begin();
    users_delete_aged_begin();
    pmsg("********** END EVERY DAY **********\n");
}

// When that hour last began. A server that was off then, or a night without that hour, leaves work for later.
time_t latest_daily_hour(time_t now) {
    tm local = lib_localtime(now);
    local.tm_hour = std::clamp(ini_get_int(setting::daily_ops_at), 0, 23);
    local.tm_min = local.tm_sec = 0;
    const time_t today = lib_mktime(local);
    if (today <= now) return today;
    local.tm_mday--;
    return lib_mktime(local);
}

void kalto_weekly() {
    pmsg("********** EVERY WEEK **********\n");
    pmsg("********** END EVERY WEEK **********\n");
}

struct timed_hook {
    void (*run)();
    int period_s;
    int first_after_s;  // spreads the heavier ones over the first minutes
    int64_t due_s = 0;
};

timed_hook timed_hooks[] = {
    {every_second, 1, 0},       //
    {every_10_seconds, 10, 0},  //
    {every_minute, 60, 5},      //
    {every_5_minutes, 300, 95}, {every_hour, hour_s, 155},
};

void schedule_hooks(int64_t now_s) {
    const bool all_at_once = ini_true(setting::ops_on_startup);
    for (timed_hook& hook : timed_hooks) hook.due_s = all_at_once ? now_s : now_s + hook.first_after_s;
    imsg(all_at_once ? "Performing all daily operations now\n" : "Staggering daily operations\n");
    if (all_at_once) kalto_check_daily(true);
}

struct background_job {
    const char* name;
    bool (*step)();  // false when there was nothing to do
};

// A job runs only while those above it have no work.
constexpr background_job background_jobs[] = {
    {"user_prefs_push_continue", user_prefs_push_continue},  // first: an administrator is waiting for it
    {"turns_continue", turns_continue},                      // most often somebody is waiting for it
    {"item_fts_all_continue", item_fts_all_continue},
    {"users_delete_aged_continue", users_delete_aged_continue},
    {"member_remove_continue", member_remove_continue},
    {"user_register_all_continue", user_register_all_continue},
    {"users_clean_continue", users_clean_continue},
    {"user_loggedin_del_old_messages_continue", user_loggedin_del_old_messages_continue},
};

void look_for_exit_marker() {
    static int64_t next_test_ms = 0;
    const int64_t now_ms = lib_milli_time();
    if (now_ms < next_test_ms) return;
    next_test_ms = now_ms + exit_marker_test_ms;
    const std::string marker = file_root(control_file::exit);
    if (!lib_exists(marker)) return;
    main_setexit();
    pmsg("Shutting down since found %s\n", marker.c_str());
}

void serve_channels() {
    if (kalto_is_continuing())
        for (int pass = 0; pass < passes_per_job_step && !main_is_exiting(); pass++) chan_run(0);
    else if (virus_scan_is_waiting())
        chan_run(scanning_wait_ms);
    else
        chan_run(auth_waiting() ? authenticating_wait_ms : idle_wait_ms);
}

void poll_lookups() {
    gethostbyname_poll(false);
}

constexpr void (*loop_steps[])() = {
    look_for_exit_marker, auth_run,       serve_channels, poll_lookups, auth_run,
    virus_scan_continue,  kalto_continue, kalto_idle,
};

}  // namespace

void kalto_run() {
    record_running(true);
    mem_remove(file_root(control_file::exit));
    smtp_idle();  // the first heartbeat says that the server is up, so these ports are open before it
    nntp_idle();
    while (!main_is_exiting())
        for (auto step : loop_steps)
            if (!main_is_exiting()) step();

    sig_log_term();
    gmsg_log_all(kalto_build_info() + " Doing Clean Shutdown...\n");
    record_running(false);
    kalto_watch_kill();
    lib_active_log(smsg2);
    kalto_free();
}

void kalto_idle() {
    static bool scheduled = false;
    lib_crash_on_hang_enabled(heartbeat_s);
    const int64_t now_s = steady_seconds();
    if (!std::exchange(scheduled, true)) schedule_hooks(now_s);

    kalto_timing_start(true);
    for (timed_hook& hook : timed_hooks) {
        if (now_s < hook.due_s) continue;
        hook.due_s = now_s + hook.period_s;  // after a stall it runs once, not once for each period missed
        hook.run();
    }
    kalto_timing_end();
}

bool kalto_may_delete_old() {
    watch_clock();  // the leap may be of this second
    // A long pause may be a wrong clock that is soon set right, so this then waits as long as the daily jobs do.
    const bool was_long_off = seen.started - seen.last_run > leap_s;
    return seen.last_look >= std::max(seen.grace_until, was_long_off ? seen.started + hour_s : 0);
}

void kalto_check_daily(bool forced) {
    watch_clock();
    const time_t now = seen.last_look;
    const time_t last = vars.last_daily > now ? 0 : vars.last_daily;  // one of the two clocks is wrong
    const bool rested = now >= std::max({seen.started + hour_s, seen.grace_until, last + daily_min_distance_s});
    if (!forced && (!rested || last >= latest_daily_hour(now))) return;
    vars.last_daily = now;
    vars_save();
    kalto_daily();
    if (forced || lib_localtime(now).tm_wday == weekly_day) kalto_weekly();
}

void kalto_continue() {
    const int64_t start_ms = lib_milli_time();
    for (const background_job& job : background_jobs) {
        if (!job.step()) continue;
        kalto_continue_begin();
        const int64_t took_ms = lib_milli_time() - start_ms;
        if (took_ms > slow_step_ms)
            wmsg("%s took %s milliseconds\n", job.name, lib_comma(took_ms).c_str());
        else if (took_ms > noted_step_ms)
            pmsg("%s took %s milliseconds\n", job.name, lib_comma(took_ms).c_str());
        return;
    }
    kalto_continue_end();
}

void kalto_status_log() {
    const auto print_line = [](std::string_view line) { smsg("%s", std::string(line).c_str()); };
    lib_active_log(smsg2);
    cmd_status_log(print_line);
    chan_status_log(print_line, true);
    user_status_log(smsg2);
    idx_cache_log(smsg2);
    smsg("\n");
}
