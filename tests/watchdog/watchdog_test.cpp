// The watchdog alone. Its "server" is a sleeping child of the test, and its restart command touches a file.
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include <gtest/gtest.h>

#include "support/process.h"

namespace {

class Watchdog : public testing::Test {
protected:
    void write_parameters(bool auto_restart) const {
        write_file(dir / "params", std::to_string(auto_restart) + "\r\n" + dir / "pid" + "\n\"/usr/bin/touch\" \"" +
                                       dir / "was restarted" + "\"\n3\n" + dir / "active" + "\n" + dir / "die" + "\n" +
                                       dir / "did.hang" + "\n" + dir / "watch.log" + "\n" + dir / "did.terminate" +
                                       "\n" + dir / "exit" + "\n");
    }
    void start() {
        write_parameters(true);
        write_file(dir / "pid", std::to_string(server.pid()) + "\n");
        watchdog.emplace(std::vector{program_path("parlevowatch"), dir / "params", dir / "params.reload"});
        ASSERT_TRUE(logs("checking pid=" + std::to_string(server.pid())));
    }
    bool logs(const std::string& text, int times = 1) const {
        return eventually([&] { return count_of(read_file(dir / "watch.log"), text) >= times; }, 45s);
    }
    void kill_server() {
        server.signal(SIGKILL);
        server.wait();
    }
    bool restarted() const { return file_exists(dir / "was restarted"); }

    scratch_dir dir;
    process server{{"sleep", "300"}};
    std::optional<process> watchdog;
};

}  // namespace

TEST_F(Watchdog, RestartsAServerThatIsGoneAndEnds) {
    write_file(dir / "watch.log", std::string(100'001, 'x'));
    write_file(dir / "active", "x");
    start();
    EXPECT_EQ(read_file(dir / "watch.log.old").size(), 100'001u);
    kill_server();
    EXPECT_EQ(watchdog->wait(), 0);
    EXPECT_TRUE(eventually([&] { return restarted(); }));
    EXPECT_FALSE(file_exists(dir / "pid") || file_exists(dir / "active") || file_exists(dir / "did.hang"));
}

TEST_F(Watchdog, FollowsNewParametersAndRestartsNothingWhenToldSo) {
    start();
    write_parameters(false);
    write_file(dir / "params.reload", "");
    ASSERT_TRUE(logs("load done", 2));
    write_file(dir / "params", "1\ncut short\n");
    write_file(dir / "params.reload", "");
    ASSERT_TRUE(eventually([&] { return !file_exists(dir / "params.reload"); }, 45s));
    kill_server();
    EXPECT_EQ(watchdog->wait(), 0);
    EXPECT_TRUE(logs("Failed to find it"));
    EXPECT_TRUE(file_exists(dir / "pid"));
    EXPECT_FALSE(restarted());
}

TEST_F(Watchdog, LeavesAServerToTheAdministratorWhoStopsItOrHasStartedAnother) {
    start();
    write_file(dir / "exit", "x");
    kill_server();
    EXPECT_EQ(watchdog->wait(), 0);
    EXPECT_TRUE(logs("an administrator has stopped it"));

    std::filesystem::remove(dir / "exit");
    write_file(dir / "pid", std::to_string(getpid()) + "\n");
    watchdog.emplace(std::vector{program_path("parlevowatch"), dir / "params", dir / "params.reload"});
    ASSERT_TRUE(logs("checking pid=" + std::to_string(getpid())));
    write_file(dir / "pid", std::to_string(getppid()) + "\n");
    EXPECT_EQ(watchdog->wait(), 0);
    EXPECT_FALSE(restarted());
}

TEST_F(Watchdog, CrashesAServerOnlyOnceItsHeartbeatStandsStill) {
    write_file(dir / "active", "x");
    start();
    for (int second = 0; second < 6; second++) {
        std::this_thread::sleep_for(1s);
        write_file(dir / "active", "x");
    }
    const auto last_beat = std::chrono::steady_clock::now();
    EXPECT_EQ(server.wait(), 128 + SIGSEGV);
    EXPECT_GT(std::chrono::steady_clock::now() - last_beat, 18s);
    EXPECT_TRUE(file_exists(dir / "did.hang"));
    EXPECT_FALSE(file_exists(dir / "active"));
}

TEST_F(Watchdog, SparesAServerThatRecoversOrHasNoHeartbeatButObeysTheDieMarker) {
    write_file(dir / "active", "x");
    start();
    ASSERT_TRUE(logs("Looks like it's hung"));
    write_file(dir / "active", "x");
    ASSERT_TRUE(logs("No - it's going again now"));

    std::filesystem::remove(dir / "active");
    ASSERT_TRUE(logs("checking pid", count_of(read_file(dir / "watch.log"), "checking pid") + 2));
    EXPECT_EQ(count_of(read_file(dir / "watch.log"), "Looks like it's hung"), 1);
    ASSERT_TRUE(server.running());

    write_file(dir / "die", "x");
    EXPECT_EQ(server.wait(), 128 + SIGSEGV);
    EXPECT_TRUE(file_exists(dir / "did.hang"));
    EXPECT_FALSE(file_exists(dir / "die"));
}

TEST_F(Watchdog, EndsWithItsInstallation) {
    start();
    std::filesystem::remove(dir / "pid");
    ASSERT_TRUE(logs("Nothing to check"));
    std::filesystem::remove(dir / "params");
    EXPECT_EQ(watchdog->wait(), 0);
    EXPECT_FALSE(restarted());
}

TEST_F(Watchdog, EndsAtOnceWithoutItsParameters) {
    const std::string program = program_path("parlevowatch");
    const run_result usage = run({program, "one"});
    EXPECT_EQ(usage.status, 0);
    EXPECT_TRUE(match_of(usage.output, "^Parlevo Watch Version 1.0e \\(.*\\)\nUsage:$"));
    write_file(dir / "params", "1\n2\n3\n4\n5\n");
    for (const char* file : {"params", "missing"}) EXPECT_EQ(run({program, dir / file, dir / "reload"}).status, 0);
}
