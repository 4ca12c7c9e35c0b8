// The program parlevofts alone, as the server would start it.
#include <csignal>
#include <filesystem>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "fts/fts_search.h"
#include "support/process.h"

namespace {

// Spaces only group the digits for the reader and are dropped first, so "0004 0000" becomes the
// four bytes 00 04 00 00. Two digits make one byte. A character that is no hex digit at the start
// of a pair makes std::stoi throw, which fails the test.
std::string from_hex(std::string_view hex) {
    std::string digits(hex), bytes;
    std::erase(digits, ' ');
    for (size_t i = 0; i < digits.size(); i += 2) bytes += char(std::stoi(digits.substr(i, 2), nullptr, 16));
    return bytes;
}

class Indexer : public testing::Test {
protected:
    std::string path(std::string_view name) const { return dir / "fts/" + std::string(name); }
    // The indexer removes an input file once it has taken it in, so its absence is the sign the
    // tests wait for before they stop the program.
    bool gone(std::string_view name) const {
        return eventually([&] { return !file_exists(path(name)); });
    }
    // After the directory come pairs of option number and value; 120 is followed by a value to be
    // ignored, and the last word has no partner. A test that inserts options must keep the pairs
    // aligned.
    std::vector<std::string> command_line(std::string log_level = "0") const {
        return {program_path("parlevofts"),
                "bstart",
                dir.path(),
                "0",
                "Subject:",
                "1",
                "1000",
                "2",
                "10%",
                "4",
                "true",
                "6",
                "true",
                "7",
                "true",
                "9",
                log_level,
                "10",
                "4",
                "120",
                "ignored",
                "unpaired"};
    }
    // An empty fwriter.exit asks the program to end. A proper end has status 0, prints nothing and
    // removes both marker files, so the next process can start in the same directory.
    void stop(process& indexer) const {
        write_file(path("fwriter.exit"), "");
        EXPECT_EQ(indexer.wait(), 0);
        EXPECT_EQ(indexer.output(), "");
        EXPECT_FALSE(file_exists(path("fwriter.exit")) || file_exists(path("fwriter.active")));
    }

    scratch_dir dir;
};

TEST_F(Indexer, WritesAndRewritesItsFilesByteForByte) {
    // Three big-endian numbers stand before the text: 5 and 7, which expire.del names again below,
    // and the length, 0x3A = 58 bytes.
    write_file(path("add.fts"), from_hex("00000005 00000007 0000003A") +
                                    "Subject: Hello\nDate: Thu, 01 Jan 2004 00:00:00 GMT\n\nhello\n");
    process adding(command_line());
    ASSERT_TRUE(gone("add.fts"));
    stop(adding);

    const std::string hello = "hello" + std::string(7, '\0'), record = from_hex("00000000 00000009 0004 0000") + hello;
    const std::string empty = from_hex("FFFE 00000000 00 0000");
    EXPECT_EQ(read_file(path("words.fts")), record);
    EXPECT_EQ(read_file(path("pointx.fts")),
              from_hex("0005 00000007 14 3082") + empty + empty + empty + empty + from_hex("FFFF FFFFFFFF 00 0000"));
    // In hash1.fts the entries at 4340 and 4344 are 4340 and 4348, a step of 8 instead of 4. That
    // makes room in hash2.fts for two numbers, 0 and FFFFFFFF, and fits the four bytes by which
    // hash2.fts is longer.
    const std::string hash1 = read_file(path("hash1.fts")), hash2 = read_file(path("hash2.fts"));
    ASSERT_EQ(hash1.size(), 80'000u);
    ASSERT_EQ(hash2.size(), 80'004u);
    EXPECT_EQ(hash1.substr(4340, 8), from_hex("000010F4 000010FC"));
    EXPECT_EQ(hash2.substr(4340, 8), from_hex("00000000 FFFFFFFF"));
    EXPECT_EQ(read_file(path("groups.fts")), "total_items:1:1\n");
    EXPECT_TRUE(file_exists(path("switch.fts")));

    // A second process does the removal, so it has to work from the files the first one left. The
    // old record survives in words_o.fts.
    write_file(path("expire.del"), "5 7\n");
    process removing(command_line());
    ASSERT_TRUE(gone("expire.del") && gone("expire.do"));
    stop(removing);
    EXPECT_EQ(read_file(path("words.fts")), "");
    EXPECT_EQ(read_file(path("pointx.fts")), "");
    EXPECT_EQ(read_file(path("words_o.fts")), record);
}

TEST_F(Indexer, RunsOnlyForTheServerAndOnlyOnce) {
    for (const std::vector<std::string>& line :
         {std::vector{program_path("parlevofts")}, {program_path("parlevofts"), "start", dir.path()}}) {
        const run_result refused = run(line);
        EXPECT_EQ(refused.status, 0);
        EXPECT_EQ(refused.output, "ERROR: parlevofts should only be started by parlevo server\n");
    }
    EXPECT_TRUE(std::filesystem::is_empty(dir.path()));

    process first(command_line());
    // Without this wait, either of the two processes could be the one that finds the other
    // running.
    ASSERT_TRUE(eventually([&] { return read_file(path("fwriter.active")) == "x"; }));
    EXPECT_EQ(run(command_line()).status, 0);
    EXPECT_TRUE(first.running() && file_exists(path("fwriter.active")));
    stop(first);

    const std::string log = read_file(dir / "log/fts.log");
    EXPECT_TRUE(match_of(log, "^[A-Z][a-z]{2} [0-9]{2} [0-9]{4} [0-9:.]{12} Another FTS process is already running$"))
        << log;
    EXPECT_TRUE(contains(log, "Init OK") && contains(log, "Exiting"));
    EXPECT_FALSE(contains(log, "Initializing FTS system"));  // not at level 0
}

TEST_F(Indexer, KeepsTwoOldLogs) {
    write_file(dir / "log/fts.log", std::string(1'000'000, 'n'));
    write_file(dir / "log/fts.log0", "older");
    // The request to exit is there before the program starts, so run() returns by itself. The full
    // log still takes the line with log_level=1 before it becomes fts.log0, and what follows goes
    // to a new file.
    write_file(path("fwriter.exit"), "");
    EXPECT_EQ(run(command_line("1")).status, 0);
    EXPECT_EQ(read_file(dir / "log/fts.log1"), "older");
    EXPECT_TRUE(read_file(dir / "log/fts.log0").ends_with("log_level=1\n"));
    EXPECT_TRUE(contains(read_file(dir / "log/fts.log"), "Initializing FTS system"));
}

// Each round has something to add and something to remove, and is killed a little later than the one before.
TEST_F(Indexer, KilledAtAnyMomentItLosesNothing) {
    constexpr int rounds = 16, per_round = 300;
    std::vector<std::string> line = command_line();
    // Position 9 is just behind the pair "2", "10%", so this gives option 2 a second, later value.
    line.insert(line.begin() + 9, {"2", "100"});  // forgets no word
    for (int round = 0; round < rounds; round++) {
        std::string queue;
        for (int number = round * per_round + 1; number <= (round + 1) * per_round; number++) {
            const std::string text = "\nall m" + std::to_string(number % 50) + " own" + std::to_string(number);
            for (const int field : {1, number, int(text.size())}) append_be32(queue, field);
            queue += text;
        }
        write_file(path("add.fts"), queue);
        write_file(path("expire.del"), "1 " + std::to_string(round * per_round + 1) + "\n");
        {
            process killed(line);
            while (!file_exists(path("fwriter.active")) && killed.running()) std::this_thread::yield();
            // The delay grows with the square of the round, from 0 to 15 * 15 * 60 = 13,500
            // microseconds, which puts the early kills close together.
            std::this_thread::sleep_for(round * round * 60us);
            killed.signal(SIGKILL);
            killed.wait();
        }
        // A killed process cannot remove its marker. Left there, it would satisfy the wait below
        // before the next process is up.
        std::filesystem::remove(path("fwriter.active"));
        process next(line);
        ASSERT_TRUE(eventually([&] { return file_exists(path("fwriter.active")); }));
        ASSERT_TRUE(gone("add.fts") && gone("expire.del") && gone("expire.do"));
        stop(next);
    }
    const fts_options options =
        fts_read_ini(dir / "fts", [](int option) { return option == 4 || option == 7 ? "true" : ""; });
    const auto matches = [&](const std::string& word) {
        fts_result result;
        fts_search(options,
                   {.terms = {word}, .may_search = [](int) { return true; }, .is_valid = [](int, int) { return true; }},
                   result)([] { return false; });
        return result.num_matches;
    };
    // Each remainder has 4800 / 50 = 96 items. The removed ones are 1, 301, 601 and so on, all
    // with remainder 1, so m1 keeps 96 - 16 = 80. An item added twice after a kill would show as
    // well, as one too many.
    for (int rest = 0; rest < 50; rest++)
        EXPECT_EQ(matches("m" + std::to_string(rest)), rounds * per_round / 50 - (rest == 1 ? rounds : 0)) << rest;
    // Steps of 60 from 2 never meet a removed number, since those leave 1 when divided by 60.
    for (int number = 2; number <= rounds * per_round; number += 60)
        EXPECT_EQ(matches("own" + std::to_string(number)), 1);
}

}  // namespace
