// The base as the real server uses it: locks, heartbeat, logs and the crash report, seen from outside.
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <set>

#include <gtest/gtest.h>

#include "support/test_server.h"

namespace fs = std::filesystem;

namespace {

testing::AssertionResult holds_in_order(const std::string& text, std::initializer_list<const char*> parts) {
    size_t at = 0;
    for (const char* part : parts)
        if ((at = text.find(part, at)) == text.npos)
            return testing::AssertionFailure() << "no \"" << part << "\" at its place in:\n" << text;
    return testing::AssertionSuccess();
}

void forbid_core_files() {
    const rlimit none = {0, 0};
    setrlimit(RLIMIT_CORE, &none);
}

}  // namespace

TEST(Tools, ChecksumAndCompareFiles) {
    test_server server;
    const std::string a = server.path("a"), b = server.path("b");
    write_file(a, "abc");
    run_result checksum = server.tool({"-checksum", a});
    EXPECT_EQ(checksum.status, 0);
    EXPECT_TRUE(contains(checksum.output, "checksum for [" + a + "]=14607\n")) << checksum.output;

    auto compared = [&] { return match_of(server.tool({"-fc", a, b}).output, " = ([01])$"); };
    EXPECT_EQ(compared(), "0");  // b is missing
    write_file(b, "abc");
    EXPECT_EQ(compared(), "1");
    write_file(b, "abd");
    EXPECT_EQ(compared(), "0");
}

TEST(Tools, CountTheFreeDescriptors) {
    std::string output =
        run({"/bin/sh", "-c", "ulimit -n 200; exec \"$0\" -hcount", program_path("parlevosvr")}).output;
    EXPECT_TRUE(match_of(output, "^[0-9]{2}:[0-9]{2}:[0-9]{2}\\.[0-9]{3}: Handle Count=1[5-9][0-9]$")) << output;
}

TEST(RunningServer, BeatsUntilItIsStoppedAndIgnoresProbes) {
    test_server server;
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(server.wait_for("work/parlevo.active", "x"));
    for (int harmless : {SIGUSR1, 16, SIGABRT, SIGPIPE}) kill(server.pid(), harmless);

    std::set<long> beats;
    EXPECT_TRUE(eventually(
        [&] {
            auto changed = fs::last_write_time(server.path("work/parlevo.active")).time_since_epoch();
            beats.insert(std::chrono::duration_cast<std::chrono::seconds>(changed).count());
            return beats.size() > 3;
        },
        50s));

    EXPECT_EQ(server.stop(), 0);
    EXPECT_FALSE(server.exists("work/parlevo.active") || server.exists("work/parlevo.pid"));
    EXPECT_EQ(count_of(server.read("log/warning.log"), "WARNING: Recevied a SIG_TERM - shutting down now\n"), 1);
}

TEST(RunningServer, IsTheOnlyOneInItsDirectory) {
    test_server server;
    server.write("pages/t.htm", "here");
    ASSERT_TRUE(server.start());
    run_result second = server.tool({"-nodetach"});
    EXPECT_EQ(second.status, 1);
    EXPECT_TRUE(contains(second.output, "FATAL ERROR: It seems there is another instance of")) << second.output;
    EXPECT_EQ(server.get("/pages/t.htm").body, "here");

    server.end_by(SIGKILL);
    EXPECT_TRUE(server.start());
}

TEST(RunningServer, DetachedItKeepsTheLockTheLogsAndNoTerminal) {
    test_server server;
    // Started with no standard files at all, so that a data file could take the place of the console.
    const std::string command = server.path("parlevosvr") + " -ini " + server.path("parlevosvr.ini");
    EXPECT_EQ(run({"/bin/sh", "-c", "exec " + command + " <&- >&- 2>&-"}).status, 0);
    ASSERT_TRUE(server.wait_for("work/parlevo.active", "x"));

    const pid_t pid = std::stoi(server.read("work/parlevo.pid"));
    EXPECT_EQ(getsid(pid), pid);
    for (const char* fd : {"0", "1", "2"})
        EXPECT_EQ(fs::read_symlink("/proc/" + std::to_string(pid) + "/fd/" + fd), "/dev/null");
    EXPECT_EQ(server.tool({"-nodetach"}).status, 1);

    kill(pid, SIGTERM);
    EXPECT_TRUE(eventually([&] { return !process_alive(pid); }));
    EXPECT_EQ(count_of(server.read("log/users.log"), " Starting\n"), 1);
    EXPECT_EQ(count_of(server.read("log/users.log"), "Doing Clean Shutdown"), 1);
}

TEST(RunningServer, LeavesAReportWhenItCrashes) {
    forbid_core_files();
    test_server server("slave_pass geheim1\n");
    ASSERT_TRUE(server.start());
    // The next start notices the crash only when the counters say "running", which the first minute hook writes.
    constexpr size_t is_running_byte = 39;
    ASSERT_TRUE(
        eventually([&] { return server.read("work/vars.dat").find('\1', is_running_byte) == is_running_byte; }));
    EXPECT_EQ(server.crash(), 139);

    const std::string report = server.read("log/crash.log");
    EXPECT_TRUE(
        holds_in_order(report, {"Fatal error running", "Server Crashed", "Ini file values follow:", "slave_pass",
                                "Trace log follows:", "valid times=0", "Exception Code=11", "End of Trace log",
                                "Been active for", "currently open file(s)", "KB of the heap in use"}));
    EXPECT_FALSE(contains(report + server.read("log/info.log"), "geheim1"));
    EXPECT_EQ(server.read("work/did.crash"), "x");
    EXPECT_EQ(server.read("log/crash.log.valid"), "x");
    EXPECT_EQ(server.read("log/crash/parlevosvr.ini"), server.read("parlevosvr.ini"));
    EXPECT_EQ(fs::status(server.path("log/crash/parlevosvr.ini")).permissions(), fs::perms(0600));

    ASSERT_TRUE(server.start({"-test_value", "20"}));
    EXPECT_FALSE(server.exists("work/did.crash"));
    EXPECT_TRUE(contains(server.read("log/crash/error.log"), "Exception Code=11"));
    EXPECT_EQ(server.stop(), 0);

    EXPECT_EQ(server.tool({"-nodetach", "-test_value", "10"}).status, 139);
    EXPECT_TRUE(holds_in_order(server.read("log/crash.log"), {"before div by 0", "Exception Code=8"}));
    EXPECT_EQ(server.read("log/crash.log.old"), report);
    EXPECT_EQ(server.tool({"-nodetach", "-test_value", "11"}).status, 139);
    EXPECT_TRUE(holds_in_order(server.read("log/crash.log"), {"before NULL pointer ref", "Exception Code=11"}));
}

TEST(RunningServer, CyclesItsLogsBySizeAndTheInfoLogByRun) {
    test_server server("log_info on 3000 2 flush\nlog_users on 1MB 3 no-flush\n");
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(server.exists("log/info.log0") && server.exists("log/info.log1"));
    EXPECT_FALSE(server.exists("log/info.log2"));
    EXPECT_TRUE(match_of(server.read("log/info.log0"), "^[A-Z][a-z]{2} [0-9]{2} [0-9:]{8}\\.[0-9]{3} "));
    EXPECT_TRUE(match_of(server.read("log/error.log"), "^[A-Z][a-z]{2} [0-9]{2} [0-9]{4} [0-9:]{8}\\.[0-9]{3} "));

    server.set("log_info on 1MB 2 no-flush\n");
    ASSERT_TRUE(server.reload());
    EXPECT_EQ(server.stop(), 0);
    const std::string info = server.read("log/info.log"), users = server.read("log/users.log");
    EXPECT_TRUE(contains(info, "Log users is on. Size=1,024 KB Num=3 Flush=0\n"));

    ASSERT_TRUE(server.start());
    EXPECT_EQ(server.stop(), 0);
    EXPECT_TRUE(server.read("log/info.log0") == info);
    EXPECT_EQ(count_of(server.read("log/info.log"), " Starting\n"), 1);
    EXPECT_TRUE(server.read("log/users.log").starts_with(users));
    EXPECT_EQ(count_of(server.read("log/users.log"), " Starting\n"), 2);
}

TEST(RunningServer, SeesAllOfADiskBeyondTwoTerabytes) {
    test_server server("", (2L << 30) + 20 * 1024);  // counted in 32 bits, at most 20 MB would be free
    if (!server.disk().mounted()) GTEST_SKIP() << "no mounts here";
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(match_of(server.read("log/info.log"), "Free disk space=2,097,1[0-9]{2} MB"));
    server.command("cmd_set_user_ann-abcdefgh");
    EXPECT_TRUE(server.command("send_message 1,Hello").starts_with("+OK"));
    EXPECT_FALSE(match_of(server.read("log/error.log"), "[Dd]isk"));
    server.command("cmd_set_user_ann-abcdefgh");
    EXPECT_TRUE(contains(server.command("send_message(1,Hello)"), "+OK"));
}

TEST(RunningServer, ServesTheLanguagesPageAndOurSmileysAndLogsNoPassword) {
    test_server server("log_tcp_data on 10MB 2 flush\ndebug true\n");
    server.write("pages/t.htm", "BASE");
    server.write("pages/English/t.htm", "ENG");
    ASSERT_TRUE(server.start());
    EXPECT_EQ(server.get("/pages/t.htm").body, "ENG");
    fs::remove(server.path("pages/English/t.htm"));
    ASSERT_TRUE(server.reload());
    EXPECT_EQ(server.get("/pages/t.htm").body, "BASE");

    int images = 0;
    std::string smileys = server.read("smileys.txt");
    for (size_t at = 0; (at = smileys.find("src=\"", at)) != smileys.npos; images++) {
        at += 5;
        http_reply image = server.get(smileys.substr(at, smileys.find('"', at) - at));
        EXPECT_TRUE(image.header("Content-Type") == "image/svg+xml" && image.body.starts_with("<svg")) << image.head;
    }
    EXPECT_GT(images, 0);

    server.post({{"password", "geheim1"}, {"cmd", "login"}, {"pwd", "geheim2"}},
                "Cookie: qz_pass=geheim3; LANG=English\r\nAuthorization: Basic geheim4\r\n");
    EXPECT_TRUE(server.wait_for("log/tcp_data.log", "password=*******&cmd=login"));
    for (const auto& log : fs::directory_iterator(server.path("log")))
        EXPECT_EQ(match_of(read_file(log.path()), "^.*geheim.*$"), std::nullopt) << log.path();
}
