#include "admin/cmd_reports.h"

#include <algorithm>
#include <cstdarg>
#include <memory>
#include <ranges>
#include <utility>

#include "account/cmd_user.h"
#include "admin/cmd_direct.h"
#include "base/dfile.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/lib_active.h"
#include "discussions/expire.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/item_index.h"
#include "federation/link_groups.h"
#include "federation/slaves.h"
#include "users/loggedin.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/turns.h"

namespace {

constexpr int latest_intervals = 5, all_intervals = 99999;
constexpr size_t log_date_length = 6;  // "Jan 05"

[[gnu::format(printf, 1, 2)]] void print(const char* format, ...) {
    std::string text;
    va_list arguments;
    va_start(arguments, format);
    str_vappendf(text, format, arguments);
    va_end(arguments);
    hprint(text);
}

void send_as_text(const char* file_name) {
    cur.reply.content = "text/plain";
    cur.reply.filename = file_name;
}

// ---- The server

void print_uptime_and_build() {
    const time_t start = kalto_startup_time(), now = time_now();
    hprintf("Server up for %s since %s. Server time now is %s\r\n\r\n%s\r\n\r\n", lib_time_approx3(now - start).c_str(),
            lib_datetime_string_no_adjust(start).c_str(), lib_datetime_string_no_adjust(now).c_str(),
            kalto_build_info().c_str());
}

void print_usage(int intervals) {
    recent_usage_log(print, intervals, 10, 60, all_intervals, true);
    hprint("\r\n");
}

void print_groups() {
    expire_showuse(print);
    hprint("\r\n");
    idx_cache_log(print);
    cmd_print_group_tables();
}

void cmd_print_slave_tables() {
    for (const bool connected : {true, false}) {
        hprint(connected ? "Connected Slave Servers:\r\n" : "Offline Slave Servers:\r\n");
        for (const slaves& slave : slaves_list())
            if (slave.connected == connected)
                hprintf("hid:%d host:%s:%d:%s (using %d of %d allowed global groups)\r\n", slave.hid,
                        slave.host.c_str(), slave.port, slave.program.c_str(), get_groups_used_by(slave.hid),
                        slave.max_groups);
        hprint("\r\n");
    }
}

void print_connections() {
    chan_status_log(hprint, false);
    hprint("\r\n");
    if (kalto_ismaster()) cmd_print_slave_tables();
    chan_debug(hprint);
    hprint("\r\n");
}

// ---- Users

std::string address_text(const loggedin_entry& session, const Uinf* user) {
    std::string text = (session.ssl ? "SSL:" : "") + uinfo_gets(user, user_text::last_ip);
    if (session.listen_port > 0) str_appendf(text, " %s:%d", session.listen_address.c_str(), session.listen_port);
    return text;
}

void print_sessions() {
    const auto row = [](const std::string& id, const std::string& name, const std::string& display,
                        const std::string& client, const std::string& address) {
        hprintf("%-7s %-15s %-20s %-40s %-20s\r\n", id.c_str(), name.c_str(), stringwidth(display, 20).c_str(),
                stringwidth(client, 40).c_str(), address.c_str());
    };
    user_status_log(print);
    std::vector<int> uids = loggedin_uids();
    std::ranges::sort(uids);
    if (!uids.empty()) {
        hprintf("%s Logged in users:\r\n", kalto_local_name().c_str());
        row("User-ID", "User name", "Display Name", "Client & Platform", "IP");
    }
    for (const int uid : uids) {
        const loggedin_entry& session = *user_find_online(uid);
        const Uinf* user = uinfo_inf(session);
        const int client = uinfo_geti(user, user_int::last_used);
        row(std::to_string(uid), session.user, session.display, client ? web_type_decode(client) : "",
            address_text(session, user));
    }
    hprint("\r\n");
}

std::string last_online_text(const Uinf& user) {
    if (loggedin_user_find(user.hid, user.uid)) return "Online";
    const bool never = uinfo_getf2(user, user_flag2::is_never_logged_in);
    const int ago_s = never ? 0 : cmd_online_ago_real(user);
    return ago_s == 0 ? "Never" : lib_time_approx(ago_s) + " ago";
}

std::string user_row(const std::string& id, const std::string& name, const std::string& display,
                     const std::string& email, const std::string& group, const std::string& last_online) {
    return str_format("%-7s %-20s %-20s %-30s %-25s %-20s\r\n", id.c_str(), name.c_str(),
                      stringwidth(display, 20).c_str(), email.c_str(), stringwidth(group, 25).c_str(),
                      last_online.c_str());
}

// ---- Messages of each day

constexpr int lines_between_looks = 500;  // at the clock

struct day_counts {
    std::string date;
    int sent = 0, delivered = 0;
};

// The current one first.
std::vector<std::string> actions_logs() {
    const std::string current = file_root("log/actions.log");
    std::vector<std::string> paths = {current};
    for (int copy = 0; lib_exists(current + std::to_string(copy)); copy++)
        paths.push_back(current + std::to_string(copy));
    return paths;
}

bool begins_with_date(std::string_view line) {
    return line.size() > log_date_length && line[3] == ' ' && (line[4] == ' ' || ascii_isdigit(line[4])) &&
           ascii_isdigit(line[5]);
}

void count_log_line(std::vector<day_counts>& days, std::string_view line) {
    if (!begins_with_date(line)) return;
    if (const std::string_view date = line.substr(0, log_date_length); days.empty() || date != days.back().date)
        days.push_back({std::string(date)});
    day_counts& day = days.back();
    const std::string_view event = str_cut(line.substr(log_date_length + 1), ' ').after;  // behind the time
    day.delivered += lib_stri_begins_with(event, "Instant Message. Deliver to");
    day.sent += lib_stri_begins_with(event, "Instant Message. Record sent");
}

struct im_stats_run {
    std::vector<line_reader> logs;  // the oldest last; all open, since they may be renamed meanwhile
    std::vector<day_counts> days;
};

bool count_some(im_stats_run& run, const turn& time) {
    for (int n = 1; !run.logs.empty() && (n % lines_between_looks != 0 || !time.is_over()); n++) {
        if (const auto line = run.logs.back().next())
            count_log_line(run.days, *line);
        else
            run.logs.pop_back();
    }
    return !run.logs.empty();
}

void print_im_stats(const std::vector<day_counts>& days) {
    hprint("The following lists the number of instant messages sent and delivered on each date\r\n"
           "The Sent and Delivered values may not be identical due to:\r\n"
           " - messages sent to multiple recipients are counted multiple times as delivered\r\n"
           " - incoming email will be counted as delivered only\r\n"
           " - outgoing email will be counted as sent only\r\n"
           " - automatic chat transcripts are counted as deliveries only.\r\n\r\n"
           "If you want this information to go back for longer than listed here, increase the size or number of log "
           "files stored in the log_actions setting\r\n\r\n"
           "Date      Sent       Delivered\r\n");
    for (const day_counts& day : days)
        if (day.sent > 0 || day.delivered > 0)
            hprintf("%s    %-10d %-10d\r\n", day.date.c_str(), day.sent, day.delivered);
    hprint("\r\n");
    send_as_text("im_stats.txt");
}

}  // namespace

void cmd_status() {
    print_uptime_and_build();
    print_sessions();
    print_usage(latest_intervals);
    lib_memory_log(print);
    show_open_files_do_brief(print);
    hprint("\r\n");
    print_groups();
    print_connections();
    send_as_text("status.txt");
}

void cmd_user_status() {
    print_sessions();
    send_as_text("user_status.txt");
}

void cmd_group_status() {
    print_groups();
    send_as_text("group_status.txt");
}

void cmd_connection_status() {
    print_connections();
    send_as_text("connection_status.txt");
}

void cmd_performance() {
    print_uptime_and_build();
    print_usage(all_intervals);
    send_as_text("user_status.txt");
}

void cmd_im_stats() {
    gmsg_close(log_id::actions);
    const auto run = std::make_shared<im_stats_run>();
    for (const std::string& path : actions_logs()) run->logs.emplace_back(path);
    const auto count = [run](const turn& time) { return count_some(*run, time); };
    cmd_manage_in_turns(count, [run] { print_im_stats(run->days); });
}

void cmd_list_users() {
    const auto list = std::make_shared<std::string>(
        str_format("There are %d users registered on this server\r\n", users_num_total_local()) +
        user_row("User-ID", "User Name", "Display Name", "Email Address", "Permission Group", "Last Online"));
    const size_t most_bytes = hprintf_bytes_left();
    list->reserve(most_bytes);  // growing would copy it all within one turn
    const turn_work work = [list, most_bytes, language = lang_current(), next_uid = 1](const turn& now) mutable {
        const lang_scope users_language(language);
        bool is_full = false;
        const auto add = [&](const Uinf& user) {
            const std::string row = user_row(std::to_string(user.uid), uinfo_user(user), uinfo_display(user),
                                             uinfo_email(user), cmd_pgroup_text(user), last_online_text(user));
            is_full = list->size() + row.size() > most_bytes;
            if (!is_full) *list += row;
            return is_full || now.is_over();
        };
        next_uid = user_for_each_local(add, false, next_uid, 1);
        return next_uid > 0 && !is_full;
    };
    cmd_manage_in_turns(work, [list] {
        cur.reply.content = "text/plain";
        hprint(*list);
    });
}
