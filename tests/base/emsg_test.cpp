/*
 * Checks the logging functions and the crash report by calling them in a temporary data directory
 * and reading the files they leave. The state of the logs belongs to the whole process, so each
 * test makes a data_dir with the settings it needs. The log tests cover routing, line format,
 * cycling and failed writes; the crash tests cover the lines that are kept and a full stack.
 */
#include "base/emsg.h"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include <gtest/gtest.h>

#include "support/data_dir.h"

namespace {

const char* const log_names[] = {"error", "info",    "debug",    "tcp_info",  "tcp_data",   "stats",
                                 "users", "actions", "email_in", "email_out", "ex_process", "discussion",
                                 "chat",  "talk",    "messages", "warning"};

// Where a call's text arrives: the logs by name, in the order of their numbers, then the console.
std::string places_reached(const data_dir& dir, void (*call)(const char* text)) {
    // The running number makes each text unique, so a line from an earlier call in the same logs
    // is not taken for this one.
    static int calls = 0;
    std::string text = "<" + std::to_string(++calls) + ">", places;
    testing::internal::CaptureStdout();
    call(text.c_str());
    std::string console = testing::internal::GetCapturedStdout();
    for (const char* name : log_names)
        if (contains(dir.log(name), text)) places += name + std::string(" ");
    return contains(console, text) ? places + "console " : places;
}

}  // namespace

TEST(Logs, EveryEntryPointReachesItsOwnLogs) {
    // log_error off does not silence the error log, which the cases below still expect.
    data_dir dir("log_debug on\nlog_tcp_data TRUE\nlog_messages 1\nlog_error off\n");
    // A gmsg number holds log numbers as pairs of decimal digits, counted from 0 in log_names: 714
    // is 07 and 14, actions and messages, and 130600 is 13, 06 and 00. The expected places must
    // stand in the order of log_names, with the console last.
    const std::pair<void (*)(const char*), const char*> cases[] = {
        {[](const char* text) { emsg("%s", text); }, "error info debug warning console "},
        {[](const char* text) { wmsg("%s\n", text); }, "info debug warning console "},
        {[](const char* text) { imsg("%s", text); }, "info debug "},
        {[](const char* text) { dmsg("%s", text); }, "debug "},
        {[](const char* text) { smsg("%s", text); }, "info debug stats "},
        {[](const char* text) { cmsg("%s", text); }, "debug tcp_info tcp_data "},
        {[](const char* text) { cdmsg("%50000s%s", "", text); }, "tcp_data "},
        {[](const char* text) { pmsg("%s", text); }, "info debug console "},
        {[](const char* text) { tmsg("%s", text); }, "debug "},
        {[](const char* text) { gmsg(714, "%s", text); }, "info actions messages console "},
        {[](const char* text) { gmsg(130600, "%s", text); }, "error users "},  // the talk log is off
        {[](const char* text) { gmsg(0, "%s", text); }, ""},
        {[](const char* text) { gmsg(9912, "%s", text); }, "chat "},
        {[](const char* text) {
             gmsg({log_id::error, log_id::chat}, "%s", text);
         },
         "error chat "},
        {[](const char* text) { gmsg_data(709, "%s", text); }, "actions email_out "},
        {[](const char* text) { emsg_log(text); }, "error "},
        {[](const char* text) {
             // The child leaves by _exit, so it does not go on with the tests, and the wait lets
             // it finish before the files are read. Its message must reach none of the logs.
             if (fork() == 0) emsg("%s", text), imsg_flush(), _exit(0);
             wait(nullptr);
         },
         ""},
    };
    for (const auto& [call, places] : cases) EXPECT_EQ(places_reached(dir, call), places);

    dir.load("debug true\ntesting true\n");
    EXPECT_EQ(places_reached(dir, [](const char* text) { gmsg(13, "%s", text); }), "talk ");
    EXPECT_EQ(places_reached(dir, [](const char* text) { tmsg("%s", text); }), "debug console ");
    EXPECT_TRUE(log_info_flush());
}

TEST(Logs, LinesAreStampedEndedCutAndMasked) {
    data_dir dir;
    // Logging must leave errno alone, so that a caller can still use it after reporting.
    errno = EXDEV;
    emsg("%s", std::string(3000, 'x').c_str());
    EXPECT_EQ(errno, EXDEV);
    gmsg(log_id::users, "login?pass=%s", "geheim");
    gmsg_log(log_id::users, "PASS geheim\r\n");
    // The data calls add no stamp. gmsg_data doubles the leading dot and ends the line, while
    // gmsg_data2 writes this text as given.
    gmsg_data(log_id::chat, ".a\n\nb&pwd=geheim");
    gmsg_data2(log_id::chat, ".c\n");

    const std::string day = "^[A-Z][a-z]{2} [0-9]{2} ", time = "[0-9]{2}:[0-9]{2}:[0-9]{2}\\.[0-9]{3} ";
    EXPECT_EQ(match_of(dir.log("error"), day + "[0-9]{4} " + time + "ERROR: (x*\n)"), std::string(1987, 'x') + "\n");
    EXPECT_EQ(match_of(dir.log("users"), day + time + "(login.*\n)"), "login?pass=******\n");
    EXPECT_TRUE(dir.log("users").ends_with(" PASS ******\r\n"));
    EXPECT_EQ(dir.log("chat"), "..a\n\nb&pwd=******\n.c\n");
}

TEST(Logs, AFullLogIsCycledAndKeepsOnlyItsOldCopies) {
    data_dir dir("log_users on 60 2 flush\n");
    write_file(dir / "log/users.log", std::string(50, '-') + "\n");
    gmsg(log_id::users, "line 1");
    EXPECT_TRUE(match_of(read_file(dir / "log/users.log0"), "^-+\n.* line 1\n"));

    for (int line = 2; line <= 8; line++) gmsg(log_id::users, "line %d", line);  // three lines fill it
    EXPECT_TRUE(match_of(read_file(dir / "log/users.log1"), " line 2\n.*3\n.*4\n"));
    EXPECT_TRUE(match_of(read_file(dir / "log/users.log0"), " line 5\n.*6\n.*7\n"));
    EXPECT_TRUE(read_file(dir / "log/users.log").ends_with(" line 8\n"));
    EXPECT_FALSE(file_exists(dir / "log/users.log2"));
}

TEST(Logs, ALogThatCannotBeOpenedIsReportedOnceAndTriedAgain) {
    data_dir dir;
    // Closed first, so that the next call has to open its log again and fails.
    imsg_close();
    std::filesystem::remove_all(dir / "log");
    testing::internal::CaptureStdout();
    gmsg(log_id::users, "dropped");
    gmsg(log_id::users, "dropped");
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "can not log - fopen(\"" + dir / "log/users.log\",\"a\") failed\n");

    std::filesystem::create_directory(dir / "log");
    gmsg(log_id::users, "kept");
    EXPECT_EQ(count_of(dir.log("users"), "\n"), 1);
}

TEST(Logs, GoOnOnceAFullDiskHasRoomAgain) {
    data_dir dir("log_users on 1MB 2 flush\n");
    // Declared after dir and so destroyed before it.
    small_disk disk(dir / "log", 64);
    if (!disk.mounted()) GTEST_SKIP() << "no mounts here";
    disk.fill();
    for (int i = 0; i < 1000; i++) gmsg(log_id::users, "no room");
    disk.free_ballast();
    gmsg(log_id::users, "room again");
    EXPECT_TRUE(dir.log("users").ends_with(" room again\n"));
}

TEST(Logs, TheInstallerGetsBareProgressAndAFileOfItsOwn) {
    data_dir dir;
    imsg_init();
    imsg_setfile(dir / "install.log");
    imsg_set_install(true);
    testing::internal::CaptureStdout();
    pmsg("Copying");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Copying\n");
    EXPECT_TRUE(match_of(read_file(dir / "install.log"), " 20[0-9]{2} .* Copying$"));
    // Install mode would otherwise carry over into later tests.
    imsg_set_install(false);
}

TEST(CrashReport, HoldsTheLastHundredLinesInOrderWithTheirPlaces) {
    data_dir dir;
    crash_log_open();
    crash_log("the first report\n");
    crash_log_close();

    // __LINE__ + 1 must name the line of the dmsg call, so nothing may be put between the two. Of
    // 250 messages the last 100 are kept, which makes <151> the first; the last one is cut to 199
    // characters, <250> and 194 of x.
    const std::string place = "emsg_test.cpp:" + std::to_string(__LINE__ + 1) + " ";
    for (int line = 1; line <= 250; line++) dmsg("<%d>%s", line, std::string(line == 250 ? 500 : 0, 'x').c_str());
    // With this file present the second report says Hung instead of Crashed.
    write_file(dir / "work/did.hang", "x");
    crash_log_open();
    trace_log_all();
    crash_log_close();

    const std::string report = read_file(dir / "log/crash.log");
    EXPECT_TRUE(contains(read_file(dir / "log/crash.log.old"), "Server Crashed\n"));
    EXPECT_TRUE(contains(report, "Server Hung\n"));
    EXPECT_EQ(count_of(report, place), 100);
    EXPECT_EQ(match_of(report, "valid times=0\n.* (<.*)"), "<151>");
    EXPECT_TRUE(report.ends_with(" <250>" + std::string(194, 'x') + "\n"));
}

namespace {

// Using frame[0] after the recursive call keeps each frame alive, so the recursion cannot become a
// loop. Frames of 1000 bytes fill a stack of 1 MB in about a thousand calls.
[[gnu::noinline]] int fill_the_stack(int depth) {
    volatile char frame[1000];
    frame[0] = char(depth);
    return depth < 0 ? 0 : fill_the_stack(depth + 1) + frame[0];
}

}  // namespace

TEST(CrashReport, IsWrittenWhenTheStackIsFull) {
    data_dir dir;
    auto crash = [] {
        // All this runs in the child process of EXPECT_EXIT, so the limits and signal handlers do
        // not touch the test program.
        const rlimit none = {0, 0}, small_stack = {1 << 20, 1 << 20};
        setrlimit(RLIMIT_CORE, &none);
        setrlimit(RLIMIT_STACK, &small_stack);
        lib_set_main_thread();
        sig_init();
        fill_the_stack(0);
    };
    // The handler has to do without the full stack, write the report to its end and still let the
    // signal kill the process.
    EXPECT_EXIT(crash(), testing::KilledBySignal(SIGSEGV), "");
    EXPECT_TRUE(contains(read_file(dir / "log/crash.log"), "End of Trace log"));
}
