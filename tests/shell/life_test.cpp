// The life of the real server: start, reload, stop, and the ways in which it dies and comes back.
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <sstream>
#include <thread>

#include <gtest/gtest.h>

#include "support/test_server.h"

namespace fs = std::filesystem;

namespace {

bool answers(int port) {
    return http_exchange(port, get_request("/blank.htm")).body == "<html></html>";
}

// The mark is the low byte of the big-endian number in bytes 36 to 39. The size is tested first,
// so that a short or half-written file counts as not running instead of being read past its end.
bool marked_running(const test_server& server) {
    const std::string counters = server.read("work/vars.dat");
    return counters.size() == 2004 && counters[39] == 1;
}

// Waits for the processes to go before it looks at the files, because those checks are made once
// and would otherwise race with a server that is still tidying up.
void expect_stopped_cleanly(const test_server& server) {
    EXPECT_TRUE(eventually([&] { return server.processes().empty(); }));
    for (const char* file : {"work/parlevo.pid", "work/parlevo.active", "parlevo.exit"})
        EXPECT_FALSE(server.exists(file)) << file;
    EXPECT_FALSE(marked_running(server));
    EXPECT_TRUE(contains(server.read("log/tcp_info.log"), "Parlevo SERVER SHUTDOWN"));
}

// A new pid alone would come too early and the active file alone could be left from the dead
// server, so both are needed. A pid of 0 counts as none yet.
bool is_replaced(const test_server& server, pid_t old_pid) {
    return eventually(
        [&] {
            return server.pid_on_file() != 0 && server.pid_on_file() != old_pid && server.exists("work/parlevo.active");
        },
        90s);
}

// User and system time, in hundredths of a second.
long processor_ticks(pid_t pid) {
    const std::string status = read_file("/proc/" + std::to_string(pid) + "/stat");
    // The second field is the program's name in brackets and may itself hold blanks or brackets,
    // so the split begins behind the last closing bracket, with field 3.
    std::istringstream fields(status.substr(status.rfind(')') + 1));
    std::string skipped;
    // Skips the eleven fields 3 to 13; the next two, 14 and 15, are the user and the system time.
    for (int field = 3; field < 14; field++) fields >> skipped;
    long user = 0, system = 0;
    fields >> user >> system;
    return user + system;
}

}  // namespace

TEST(Life, ADaemonKeepsASecondOneOutAndStopsWithAllItsHelpers) {
    const test_server server;
    const run_result started = server.tool({});
    ASSERT_EQ(started.status, 0) << started.output;
    EXPECT_TRUE(contains(started.output, "Use \"parlevosvr -stop\" to stop it\n"));
    EXPECT_FALSE(contains(started.output, "shouldn't see"));
    // The call above returns once the server has detached, which may be before it is ready, so the
    // pid is read only after this file has appeared.
    ASSERT_TRUE(eventually([&] { return server.exists("work/parlevo.active"); }));
    const pid_t pid = server.pid_on_file();
    EXPECT_TRUE(process_alive(pid));
    EXPECT_TRUE(server.wait_for("log/watch.log", "checking pid=" + std::to_string(pid)));

    // The refused second start must leave the first one's pid file and port as they were, which
    // the checks after it confirm.
    const run_result second = server.tool({});
    EXPECT_EQ(second.status, 1);
    EXPECT_TRUE(
        contains(second.output, "FATAL ERROR: It seems there is another instance of Parlevo running with path=[" +
                                    server.dir() + "]"));
    EXPECT_EQ(server.pid_on_file(), pid);
    EXPECT_TRUE(answers(server.port));

    // Without this wait the stop could come before the mark is on the disk, and finding it gone
    // afterwards would prove nothing.
    ASSERT_TRUE(eventually([&] { return marked_running(server); }));
    const run_result stopped = server.tool({"-stop", "-debug"});
    EXPECT_EQ(stopped.status, 0);
    EXPECT_TRUE(contains(stopped.output, "Parlevo has stopped")) << stopped.output;
    expect_stopped_cleanly(server);
    // The lookup program was started before the detach, and is still the server's to end.
    EXPECT_FALSE(contains(server.read("log/info.log"), "it was already dead"));
}

TEST(Life, InTheForegroundItIgnoresStaleRequestsIdlesAndStopsAtCtrlC) {
    test_server server;
    // Written before the start, as if left over from an earlier run. A server that obeyed them
    // would stop or reload, and the answer to uptime or the console would show it.
    for (const char* stale : {"parlevo.exit", "parlevo.die", "work/parlevo.reload"}) server.write(stale, "x");
    server.write("work/parlevo.cmd", "cmd_server_stop\n");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(server.command("uptime").starts_with("+OK"));

    // Taken after the start, so that the work of starting up is not counted. The limit of 50 ticks
    // is half a second of processor time in about five seconds.
    const long ticks = processor_ticks(server.pid());
    ASSERT_TRUE(server.wait_for("log/info.log", "END EVERY60"));  // five seconds after the start
    EXPECT_LT(processor_ticks(server.pid()) - ticks, 50) << "a loop that spins would have used hundreds";
    EXPECT_FALSE(contains(server.console(), "Received"));
    EXPECT_FALSE(contains(server.read("log/info.log"), "EVERY HOUR"));

    // Status 0 rather than 128 + SIGINT shows that the signal was handled and led to an orderly
    // end.
    EXPECT_EQ(server.end_by(SIGINT), 0);
    expect_stopped_cleanly(server);
}

TEST(Life, OpsOnStartupRunsEveryHookInTheFirstPass) {
    test_server server("ops_on_startup true");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(server.wait_for("log/info.log", "Finished background operations"));
    const std::string log = server.read("log/info.log");
    size_t position = 0;
    for (const char* line : {"Performing all daily operations now", "Beginning backgound operations", "END EVERY DAY",
                             "END EVERY WEEK", "END EVERY60", "END EVERY 5 MINUTES", "END EVERY HOUR"}) {
        // Each search begins at the previous hit, so the lines must stand in this order. A miss
        // has to end the test, because a search from npos could find nothing more.
        position = log.find(line, position);
        ASSERT_NE(position, log.npos) << line;
    }
    EXPECT_EQ(count_of(log, "END EVERY DAY"), 1);
    EXPECT_EQ(server.stop(), 0);
    EXPECT_TRUE(contains(server.console(), "SIG_TERM"));
}

TEST(Life, AReloadFollowsTheSettingsAndSurvivesTheirLoss) {
    test_server server("smtp_pass s3cretpw");
    // One secret comes from the ini file and two from the command line. They share the beginning
    // s3cret, so a single search of the logs and the console at the end covers them.
    ASSERT_TRUE(server.start({"-set", "slave_pass", "s3cretarg", "-set", "smtp_password", "s3cretslip"}));
    const int extra_port = free_port();
    server.set("extra_ports " + std::to_string(extra_port) + "\nhid 2\nerror_hang_timeout 2 minutes");
    EXPECT_TRUE(contains(server.tool({"-reload"}).output, "Parlevo is reloading config files now"));
    // The 2 minutes of the new settings reach the watchdog as 120 seconds, which is also the
    // fourth line of its parameter file below.
    EXPECT_TRUE(server.wait_for("log/watch.log", "run=[120]"));
    EXPECT_TRUE(answers(extra_port));
    EXPECT_TRUE(contains(server.read("log/error.log"), "ini value [hid] changed from [1] to [2]"));
    // Compared as a whole, because the order of the lines is part of the format. The restart
    // command names the ini file and -restart but none of the -set options, so the secrets given
    // there do not get into this file.
    EXPECT_EQ(server.read("work/parlevowatch.ini"),
              "0\n" + server.path("work/parlevo.pid") + "\n\"" + server.path("parlevosvr") + "\" -ini \"" +
                  server.path("parlevosvr.ini") + "\" -restart\n120\n" + server.path("work/parlevo.active") + "\n" +
                  server.path("parlevo.die") + "\n" + server.path("work/did.hang") + "\n" +
                  server.path("log/watch.log") + "\n" + server.path("work/did.terminate") + "\n" +
                  server.path("parlevo.exit") + "\n");

    // Looks the helper up by its command line among the server's processes and gives 0 when there
    // is none, so callers must test for that.
    const auto watchdog = [&] {
        for (const pid_t pid : server.processes())
            if (contains(read_file("/proc/" + std::to_string(pid) + "/cmdline"), "parlevowatch")) return pid;
        return pid_t{0};
    };
    const pid_t killed = watchdog();
    // The test for a pid above 0 must come first: kill with pid 0 would hit the whole process
    // group, the test program included.
    ASSERT_TRUE(killed > 0 && kill(killed, SIGKILL) == 0);
    ASSERT_TRUE(server.reload());
    // Both conditions are needed, because the 0 for no watchdog also differs from the killed pid.
    EXPECT_TRUE(eventually([&] { return watchdog() > 0 && watchdog() != killed; })) << "another takes its place";

    // With its ini file gone the server has nothing to reload from and must keep its old settings,
    // including the extra port that came with the first reload. The file is put back before the
    // next starts need it.
    fs::rename(server.path("parlevosvr.ini"), server.path("away.ini"));
    server.write("work/parlevo.fast_reload", "x");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(server.wait_for("log/warning.log", "Received fast reload command"));
    EXPECT_TRUE(answers(server.port));
    EXPECT_TRUE(answers(extra_port));
    EXPECT_TRUE(contains(server.read("log/error.log"), server.path("parlevosvr.ini")));
    fs::rename(server.path("away.ini"), server.path("parlevosvr.ini"));
    ASSERT_EQ(server.stop(), 0);
    EXPECT_FALSE(contains(server.all_logs() + server.console(), "s3cret"));

    // The new host id comes with the next start, and once.
    for (const bool first : {true, false}) {
        ASSERT_TRUE(server.start());
        // Compares with the round: the change must be told at the first start and not at the
        // second, which shows that the new id was stored.
        EXPECT_EQ(contains(server.console(), "Host-id has changed since last run. Was 1, but is now 2"), first);
        ASSERT_EQ(server.stop(), 0);
    }
}

TEST(Life, AfterACrashTheWatchdogBringsANewServerThatTellsOfIt) {
    test_server server("error_auto_restart true");
    ASSERT_TRUE(server.start());
    // Kept from before the crash, because the pid file will name the replacement.
    const pid_t crashed = server.pid();
    EXPECT_EQ(server.crash(), 128 + SIGSEGV);

    ASSERT_TRUE(is_replaced(server, crashed));
    EXPECT_TRUE(answers(server.port));
    const std::string report = server.read("log/crash.log"), errors = server.read("log/error.log");
    EXPECT_TRUE(report.starts_with("Fatal error running Parlevo"));
    EXPECT_TRUE(contains(report, "Server Crashed"));
    // These are the dead server's logs, set aside under log/crash so that its last lines can be
    // read next to the report.
    EXPECT_TRUE(contains(server.read("log/crash/info.log"), "Initialisation Complete"));
    EXPECT_TRUE(contains(errors, "Server was not shutdown properly on last run"));
    EXPECT_TRUE(contains(errors, "Your Parlevo server stopped due to an error and has now been restarted."));
    EXPECT_FALSE(server.exists("work/did.crash"));

    // The replacement was brought up by the watchdog and not by start(), so it is stopped through
    // the program's own option.
    server.tool({"-stop"});
    expect_stopped_cleanly(server);
}

TEST(Life, RunningOutOfMemoryLeavesAReportAndIsToldAtTheNextStart) {
#ifdef PARLEVO_SANITIZE
    GTEST_SKIP() << "the sanitizers cannot run within a limit on the address space";
#endif
    test_server server;
    ASSERT_TRUE(server.start() && eventually([&] { return marked_running(server); }));
    // The first number in statm is the size of the address space in pages; stoul stops at the
    // blank behind it.
    const rlim_t in_use = std::stoul(read_file("/proc/" + std::to_string(server.pid()) + "/statm")) * getpagesize();
    // Leaves 20 MB above what is in use, so the server runs on until it asks for more than that.
    const rlimit limit = {in_use + (20 << 20), in_use + (20 << 20)};
    ASSERT_EQ(prlimit(server.pid(), RLIMIT_AS, &limit, nullptr), 0);
    std::vector<connection> senders;
    const std::string request = post_request("/parlevo", std::string(9'000'000, 'x'));
    // The requests promise 9,000,000 bytes of body but send 8,900,000 in all, so none is complete
    // and the server has to hold what it got. Seven of them come to about 62 MB against the 20 MB
    // left. The vector keeps the connections open.
    for (int n = 0; n < 7; n++) senders.emplace_back(connection::to(server.port)).send(request.substr(0, 8'900'000));

    EXPECT_EQ(server.wait(), 128 + SIGSEGV);
    EXPECT_TRUE(match_of(server.read("log/crash.log"), "Memory: [0-9]+,[0-9]+ KB of the heap in use"));
    // No automatic restart is set here, so the test starts the next server itself.
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(server.wait_for("log/error.log", "failed to allocate memory when some was required"));
}

TEST(Life, AHungServerIsCrashedAndReplaced) {
    test_server server("error_auto_restart true\nerror_hang_timeout 7 seconds");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(eventually([&] { return marked_running(server); }));
    const pid_t hung = server.pid();
    EXPECT_TRUE(contains(server.tool({"-hang"}).output, "+OK Hanging now..."));
    // An end by SIGSEGV rather than SIGKILL means that the hung server was made to crash, which is
    // how it comes to leave the report read below.
    EXPECT_EQ(server.wait(), 128 + SIGSEGV);

    ASSERT_TRUE(is_replaced(server, hung));
    EXPECT_TRUE(answers(server.port));
    EXPECT_TRUE(contains(server.read("log/crash.log"), "Server Hung\n"));
    EXPECT_TRUE(contains(server.read("log/error.log"), "server stopped responding and has now been restarted"));
}

TEST(Life, KilledAtAnyMomentItStartsAgainWithItsCounters) {
    test_server server("ops_on_startup true");  // saves the counters in the first pass
    // The waits grow by half and 5 ms: 0, 5, 12, 23, 39, 63, 99, 153, 234, 356, 539. They lie
    // closest together at the beginning of the start.
    for (int delay_ms = 0; delay_ms < 600; delay_ms += delay_ms / 2 + 5) {
        const process doomed({server.path("parlevosvr"), "-ini", server.path("parlevosvr.ini"), "-nodetach"});
        std::this_thread::sleep_for(std::chrono::milliseconds(delay_ms));
    }
    ASSERT_TRUE(server.start());
    // The next start is expected to tell of the improper end, so the mark must be on the disk
    // before the kill.
    ASSERT_TRUE(eventually([&] { return marked_running(server); }));
    EXPECT_EQ(server.end_by(SIGKILL), 128 + SIGKILL);

    ASSERT_TRUE(server.start());
    EXPECT_TRUE(answers(server.port));
    connection secure = connection::tls_to(server.ssl_port);
    secure.send(get_request("/blank.htm"));
    EXPECT_EQ(read_reply(secure).status, 200);
    EXPECT_TRUE(contains(server.console(), "Server was not shutdown properly on last run"));
    // Falling back to the backup would mean that one of the kills had left the main counters file
    // unusable.
    EXPECT_FALSE(contains(server.read("log/info.log"), "Trying backup vars file"));
    EXPECT_EQ(server.stop(), 0);
}

TEST(Life, OnAFullDiskItServesOnAndDamagesNothing) {
    test_server server("min_free_disk_space 5 MB", 40'000);
    if (!server.disk().mounted()) GTEST_SKIP() << "this machine allows no mounts";
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(eventually([&] { return marked_running(server); }));
    const std::string counters = server.read("work/vars.dat"), parameters = server.read("work/parlevowatch.ini");

    server.disk().fill();
    // The request is an empty file, so it needs no room for data on the full disk.
    server.write("work/parlevo.reload", "");
    ASSERT_TRUE(eventually([&] { return contains(server.console(), "dropped below minimum of 5 MB to 0 MB"); }));
    EXPECT_TRUE(answers(server.port));
    // The reload must not leave a cut-off parameter file when there is no room for a new one.
    EXPECT_EQ(server.read("work/parlevowatch.ini"), parameters);
    EXPECT_EQ(server.stop(), 0);
    // Only the 36 bytes before the running mark can be compared, because the stop clears the mark
    // itself.
    EXPECT_EQ(server.read("work/vars.dat").substr(0, 36), counters.substr(0, 36));
    EXPECT_EQ(server.read("work/vars.dat").size(), counters.size());

    // What a full disk refuses at the start is written later.
    for (const char* file : {"work/parlevowatch.ini", "log/watch.log"}) fs::remove(server.path(file));
    // Filled again because the two removed files gave back some room.
    server.disk().fill();
    ASSERT_TRUE(server.start());
    EXPECT_FALSE(server.exists("work/parlevo.pid") || server.exists("work/parlevowatch.ini"));
    server.disk().free_ballast();
    EXPECT_TRUE(server.wait_for("log/watch.log", "checking pid=" + std::to_string(server.pid()), 90s));
    EXPECT_TRUE(answers(server.port));
}
