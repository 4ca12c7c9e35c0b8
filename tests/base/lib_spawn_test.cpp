/*
 * Starts real programs and follows them through their pipes, their process ids and /proc. A
 * spawned value carries the pid, the three pipe ends and, when the start failed, an error text.
 * The tests cover the splitting of command lines, what a child inherits, failed starts, killing,
 * and the collection of finished children.
 */
#include "base/lib_spawn.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>

#include <gtest/gtest.h>

#include "base/dlib.h"
#include "base/mfile.h"
#include "support/data_dir.h"
#include "support/process.h"

using texts = std::vector<std::string>;

namespace {

// Read as the server's loop does: what is ready, until the pipe says that the child is gone.
std::string all_from(int fd) {
    std::string output;
    EXPECT_TRUE(eventually([&] {
        char buffer[4096];
        int ready = spawn_nready(fd);
        if (ready > 0) output.append(buffer, spawn_read(fd, buffer, sizeof buffer));
        return ready < 0;
    }));
    return output;
}

// The iterator's own descriptor is counted as well, so the number is only good for comparison with
// another call.
long open_descriptors() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

}  // namespace

TEST(Spawn, CommandLinesAreSplitWithTheirPhrases) {
    const std::pair<const char*, texts> cases[] = {
        {R"(/bin/x bstart "a b" 0 "" 1)", {"/bin/x", "bstart", "a b", "0", "", "1"}},
        {" \t\r\n", {}},
        {R"(x "never closed )", {"x", "never closed "}},
        {R"(--opt="a b"c 'd e')", {"a b", "c", "'d", "e'"}},
    };
    // Only double quotes hold a phrase together; single quotes are ordinary characters. A phrase
    // that is never closed runs to the end of the line.
    for (const auto& [line, words] : cases) EXPECT_EQ(lib_spawn_word_split_with_phrases(line, 100, true), words);
    // With false, empty phrases are dropped and do not use up the limit of 2, so "b" still fits
    // and "c" does not.
    EXPECT_EQ(lib_spawn_word_split_with_phrases(R"(a "" b c)", 2, false), (texts{"a", "b"}));
}

TEST(Spawn, AChildTalksThroughThreePipesAndInheritsNothing) {
    data_dir dir;
    // The log, the data file and the lock are all open below the data directory when the child
    // starts, so a descriptor that leaked into it would show that path in the listing.
    imsg("so that a log is open");
    mfile open_file = mem_fopen(dir / "users.dat", "w");
    ASSERT_TRUE(lib_get_process_lock(dir / "lock"));

    spawned child = lib_spawn(R"(/bin/sh -c "read a; echo $a $B; ls -l /proc/$$/fd >&2")", {"B=two"});
    ASSERT_TRUE(child);
    // The shell is still waiting in read, so nothing can be ready before the line is sent.
    EXPECT_EQ(spawn_nready(child.from_child), 0);
    EXPECT_EQ(spawn_write(child.to_child, "one\n"), 4);
    EXPECT_EQ(all_from(child.from_child), "one two\n");
    std::string descriptors = all_from(child.from_child_err);
    EXPECT_TRUE(contains(descriptors, "pipe:") && !contains(descriptors, dir.path())) << descriptors;

    EXPECT_EQ(all_from(lib_spawn_noenv("/usr/bin/env").from_child), "");
    const std::string program = dir / "my \"own\" program";
    std::filesystem::create_symlink("/bin/echo", program);
    EXPECT_EQ(all_from(lib_spawn_words({program, "a  b"}).from_child), "a  b\n");
    // The exec fails in the child, after the fork has succeeded, so its message arrives through
    // the output pipe and not in the error field.
    EXPECT_EQ(all_from(lib_spawn_noenv("/no/such a").from_child),
              "lib_spawn: Error on exec /no/such a No such file or directory");
}

TEST(Spawn, AFailedStartLeaksNothing) {
    const long before = open_descriptors();
    EXPECT_EQ(lib_spawn_noenv("  ").error, "Invalid process command [  ]\n");

    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    const int first_free = dup(STDOUT_FILENO);
    close(first_free);
    // dup returned the lowest free number, so a limit four above it leaves room for two pipes and
    // the third fails. Only the soft limit is lowered, since an ordinary process could not raise
    // the hard one again.
    const rlimit two_pipes = {rlim_t(first_free + 4), usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &two_pipes);
    spawned child = lib_spawn_noenv("/bin/true");
    // The usual limit has to be back before the descriptors are counted, because listing the
    // directory needs one itself.
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_FALSE(child);
    EXPECT_EQ(child.error, "Too many open files");
    EXPECT_EQ(open_descriptors(), before);
}

TEST(Spawn, AChildThatDoesNotReadBlocksNobodyAndCanBeKilled) {
    data_dir dir;
    // exec makes the sleep take over the shell's pid, so the kill below hits the process that
    // holds the pipes.
    spawned child = lib_spawn_noenv(R"(/bin/sh -c "echo ready; exec sleep 600")");
    char buffer[3];
    EXPECT_EQ(spawn_readx(child.from_child, buffer, sizeof buffer, child.pid), 3);
    EXPECT_LT(spawn_write(child.to_child, std::string(4'000'000, 'x')), 4'000'000);
    EXPECT_TRUE(spawn_pid_isalive(child.pid) && spawn_isalive(child.pid));

    spawn_kill(child.pid);
    // For kill(), pid 0 means the caller's own process group, so a bare probe would report it as
    // alive.
    EXPECT_FALSE(spawn_pid_isalive(child.pid) || spawn_isalive(child.pid) || spawn_pid_isalive(0));
    // The "dy" and the line end left in the pipe outlive the child; only after them does the read
    // report the end.
    EXPECT_EQ(spawn_readx(child.from_child, buffer, sizeof buffer, child.pid), 3);
    EXPECT_EQ(spawn_readx(child.from_child, buffer, sizeof buffer, child.pid), -1);
    spawn_kill(child.pid);
    EXPECT_EQ(count_of(dir.log("info"), "it was already dead\n"), 1);
}

TEST(Spawn, FinishedChildrenAreCollected) {
    const pid_t first = lib_spawn_noenv("/bin/true").pid, second = lib_spawn_noenv("/bin/true").pid;
    // A child that is still running cannot be collected, so both must have ended before the call.
    ASSERT_TRUE(eventually([&] { return !process_alive(first) && !process_alive(second); }));
    lib_spawn_kill_zombies();
    EXPECT_FALSE(spawn_pid_isalive(first) || spawn_pid_isalive(second));
}

TEST(Spawn, ADetachedProgramHasItsOwnSessionAndAllStandardFiles) {
    lib_spawn_noenv("/bin/true");  // must leave our standard files as they are
    // With descriptor 0 free, the next file opened would land on it, so the child has to put its
    // standard files in place itself.
    close(STDIN_FILENO);
    const pid_t pid = lib_spawn_exec_alt("/bin/sleep 600");
    const std::string proc = "/proc/" + std::to_string(pid);
    // Until the exec is done the process still carries the name of this program, and its
    // descriptors may not be settled.
    ASSERT_TRUE(eventually([&] { return read_file(proc + "/comm") == "sleep\n"; }));
    EXPECT_EQ(getsid(pid), pid);
    EXPECT_EQ(std::filesystem::read_symlink(proc + "/fd/0"), "/dev/null");
    EXPECT_TRUE(std::filesystem::is_symlink(proc + "/fd/1") && std::filesystem::is_symlink(proc + "/fd/2"));
    spawn_kill(pid);
}
