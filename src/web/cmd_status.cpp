// How the server is doing: the figures of its requests, and the commands for trying it out.
#include <map>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/reply.h"
#include "web/tpl.h"

namespace {

// Only versions from 0 to this get an entry of their own, so the map cannot grow past 10,000
// entries, whatever numbers clients send.
constexpr int max_counted_version = 9999;
// The command "atest9965" runs cmd_bounds_test before it shows its page.
constexpr int bounds_test_number = 9965;

// The figures since the last cmd_status_clear. `all`, `nntp` and `smtp` are counted when a request
// begins, the other kinds by calls of their own, so nothing here forces the kinds to add up to
// `all`.
struct request_figures {
    int64_t all = 0, nntp = 0, smtp = 0, client = 0, web = 0, other = 0;
    std::map<int, int64_t> by_client_version;
    lib_timer time;
};

request_figures figures;
// One timer serves all requests. Each cmd_begin_request starts it anew, so a time is right only if
// the matching end comes before the next begin.
lib_timer request_start;
// Kept outside the figures, so cmd_status_clear does not set it back.
int test_pages_shown = 0;

// Shared by both ways of ending a request. The timer must be ended before it is added to the
// total, and each call adds to that total, so it belongs to a request once.
int64_t end_request_us() {
    const int64_t elapsed_us = lib_timer_end(request_start);
    lib_timer_add(figures.time, request_start);
    return elapsed_us;
}

// The map yields the versions in ascending order. The separator is empty for the first, so two
// entries read "version: A : 5, B : 7".
std::string client_versions_line() {
    std::string line = "Windows-Client requests by version:";
    const char* separator = "";
    for (const auto& [version, count] : figures.by_client_version) {
        str_appendf(line, "%s %s : %s", separator, lib_int_to_version(version).c_str(), lib_comma(count).c_str());
        separator = ",";
    }
    // The line feed is added after the cut, so a shortened line still has one.
    return stringwidth(line, reply_max_text) + "\n";
}

void cmd_ping(chan& c) {
    imsg("cmd_ping(%d)\n", c.id);
    cmd_ok_lang(true, "OK");
}

// The number behind the name of a test command. Nothing, and answered, unless the setting testing is on.
std::optional<int> test_number(const std::string& command) {
    if (!ini_true(setting::testing)) {
        cmd_ok(false, "Must have testing enabled to call test functions");
        return std::nullopt;
    }
    // "atest12" gives 12. The prefix match in the command table ensures that the field is at least
    // as long as the command; substr would throw on a shorter one.
    const int number = str_to_int(form_find("cmd").substr(command.size()));
    tmsg("cmd_%s(%d)\n", command.c_str(), number);
    return number;
}

void cmd_atest(chan&) {
    const std::optional<int> number = test_number("atest");
    if (!number) return;
    if (*number == bounds_test_number) cmd_bounds_test();
    tpl_set_int("tc", test_pages_shown++);
    tpl_set("x", form_find("x"));
    tpl_show2(str_format("test/atest%d.htm", *number));
}

void cmd_btest(chan&) {
    if (const std::optional<int> number = test_number("btest")) tpl_show2(str_format("test/btest%d.htm", *number));
}

const command_table commands{
    {chain::no_user, 25, "atest", match::prefix, cmd_atest},
    {chain::no_user, 26, "ping", match::either, cmd_ping},
    {chain::local_user, 5, "btest", match::prefix, cmd_btest},
};

}  // namespace

void cmd_begin_request(request_kind kind) {
    lib_timer_start(request_start);
    figures.all++;
    if (kind == request_kind::nntp) figures.nntp++;
    if (kind == request_kind::smtp) figures.smtp++;
}

void cmd_end_request(std::string_view name) {
    kalto_set_cmd(name);
    tmsg("%s Request took %s micro-seconds\n", std::string(name).c_str(), lib_comma(end_request_us()).c_str());
}

void cmd_end_web_request() {
    // Called whatever the log level, because it also adds to the total time; only the message
    // depends on log_debug.
    const int64_t elapsed_us = end_request_us();
    if (log_debug()) dmsg("Request took %s micro-seconds", lib_comma(elapsed_us).c_str());
}

void cmd_count_win_request(int client_version) {
    figures.client++;
    // A version such as -1 or 10000 counts as a client request but is not listed, so the listed
    // versions may add up to less than `client`.
    if (client_version >= 0 && client_version <= max_counted_version) figures.by_client_version[client_version]++;
}

void cmd_count_web_cgi_request() {
    figures.web++;
}

void cmd_count_other_request() {
    figures.other++;
}

void cmd_status_clear() {
    // request_start is not part of the figures, so the request under way is still timed to its
    // end.
    figures = {};
}

void cmd_status_log(const std::function<void(std::string_view line)>& print) {
    // Nanoseconds become microseconds first, then are shared among the requests, both rounded
    // down: 7,500,000 ns over 4 requests give 7,500 and then 1,875. Without requests the average
    // is 0, which avoids a division by zero.
    const int64_t average_us = figures.all > 0 ? figures.time.nanoseconds / 1000 / figures.all : 0;
    print(str_format("Handled %s requests. Average handling time is %s micro-seconds\n", lib_comma(figures.all).c_str(),
                     lib_comma(average_us).c_str()));
    if (figures.all > 0)
        print(str_format("Of these were %s NNTP, %s SMTP, %s windows-client, %s web and %s other reqeusts\n",
                         lib_comma(figures.nntp).c_str(), lib_comma(figures.smtp).c_str(),
                         lib_comma(figures.client).c_str(), lib_comma(figures.web).c_str(),
                         lib_comma(figures.other).c_str()));
    if (figures.client > 0) print(client_versions_line());
    // Logging starts the figures afresh, so each log covers the time since the one before or since
    // the last clear.
    cmd_status_clear();
}

// Formatting into one tightly sized buffer must leave its neighbour alone.
void cmd_bounds_test() {
    if (!ini_true(setting::testing)) return;
    // sizeof counts the closing zero byte of a literal, so the buffers have 17 and 3 bytes and
    // each text just fits.
    char first[sizeof "abcdefghijklmnop"], second[sizeof "Hi"];
    safe_snprintf(first, sizeof first, "abcdefghijklmnop");
    pmsg("bf1=[%s]\n", first);
    safe_snprintf(second, sizeof second, "Hi");
    // Printed again after the second buffer has been filled: it must read the same as before.
    pmsg("bf1=[%s]\n", first);
    pmsg("bf2=[%s]\n", second);
}

void cmd_login_test_cb() {
    dmsg("cmd_login_test_cb()\n");
    for (int i = 0; i < 3; i++) {
        tpl_set_int("i", i);
        tpl_set("hello", "HELLO");
        dmsg("cmd_login_test_cb .1()\n");
        tpl_show_cb();
        dmsg("cmd_login_test_cb .2()\n");
    }
    dmsg("cmd_login_test_cb done()\n");
}

void do_test() {
    hprint("<html>\r\n<body>\r\nHelo cruel world\r\n</body>\r\n</html>\r\n");
}
