// The administrator's pages on a large site, and what they cost everybody else.
// Aims: the user pages answer within 200 ms among a million users, and no other request waits more than 50 ms for a
// search of a log of 100 MB.
#include <cstdio>

#include "many_users.h"
#include "support/test_user.h"
#include "waiting.h"

namespace {

constexpr int users = 1'000'000;
constexpr size_t log_bytes = 100 << 20;
constexpr int rounds = 5;

constexpr struct {
    const char *what, *query, *expected;
} pages[] = {
    {"the list of users", "cmd=cmd_admin_user_manage", "admin_user_modify"},
    {"a search for a user", "cmd=cmd_admin_user_manage&search_text=bel99990", "admin_user_modify"},
    {"one account", "cmd=admin_user_modify&uid=765432", "r_setuser"},
    {"permission groups", "cmd=cmd_get_permissions", "cmd_set_permissions"},
    {"all settings", "cmd=cmd_main_config", "cmd_config_save"},
    {"the status", "cmd=cmd_admin_status", "Server up for"},
    {"a log, one line found", "cmd=cmd_admin_logs&log_name=large.log&log_size=200000&log_search=USER+77777+",
     "user 77777 "},
    {"a log, every line found", "cmd=cmd_admin_logs&log_name=large.log&log_size=200000&log_search=user", "left out"},
};

std::string large_log() {
    std::string text;
    for (int line = 0; text.size() < log_bytes; line++)
        text += "Jan  5 09:05:03.123 user " + std::to_string(line) + " <logged in> using a browser from 192.0.2.7\n";
    return text;
}

}  // namespace

int main() {
    test_server server("log_info off\nlog_tcp_info off\n");
    write_many_users(server.path("users.dat"), users);
    server.write("work/reminders.dat", std::string_view("\0\0\0\1", 4));  // or it is gathered meanwhile
    server.write("log/large.log", large_log());
    test_user admin(server, many_users_name(1));
    admin.password = many_users_password;
    if (!server.start() || !admin.login()) throw std::runtime_error("the start failed");

    std::printf("%-26s %10s %10s %28s\n", "", "answer ms", "server ms", "slowest other request, ms");
    for (const auto& page : pages) {
        const waiting_times times = measure_waiting(server, rounds, [&] {
            if (!contains(admin.get(page.query).body, page.expected)) throw std::runtime_error(page.what);
        });
        std::printf("%-26s %10.1f %10.1f %28.1f\n", page.what, times.answer_ms, times.server_ms,
                    times.slowest_other_ms);
    }
}
