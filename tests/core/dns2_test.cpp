/*
 * Drives the non-blocking name lookup with a shell script in the place of the lookup program.
 * After start, a test asks for names, finds the number each question got in the file the script
 * writes, and sends lines of number and address back through a fifo. Callbacks append to one
 * string, so comparing it checks the order and the number of the results as well as their values.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "chan_fixture.h"
#include "core/chan_share.h"

namespace {

// The lookup program is a script that writes its questions to a file and takes its answers from the test.
class Lookups : public chan_fixture {
protected:
    void start() {
        mkfifo((dir / "answers").c_str(), 0600);
        // Opened for reading and writing, a fifo does not wait for the other side on Linux. While
        // this descriptor is open the script's cat sees no end of file. O_CLOEXEC keeps started
        // programs from holding it open too.
        answers = open((dir / "answers").c_str(), O_RDWR | O_CLOEXEC);
        // A background command in sh gets /dev/null as its input, so the real input is first kept
        // as descriptor 3. The last exec turns the script itself into the reader of the fifo, so
        // it ends when the fifo does.
        write_file(dir / "parlevodns",
                   "#!/bin/sh\ncd '" + dir.path() + "'\nexec 3<&0\n/bin/cat <&3 >questions &\nexec /bin/cat answers\n");
        chmod((dir / "parlevodns").c_str(), 0700);
        gethostbyname_init();
    }
    // In a test without start this is still -1, and close merely fails.
    void TearDown() override { close(answers); }

    bool ask(const std::string& name) {
        return gethostbyname_non_blocking(7, name,
                                          [this](int id, const std::string& asked, const std::string& address) {
                                              told += std::to_string(id) + ":" + asked + "=" + address + ";";
                                          });
    }

    // The script writes from another process, so the line may not be there yet. The name goes into
    // the pattern unescaped and must be plain text.
    std::string number_of(const std::string& name) {
        std::optional<std::string> number;
        eventually([&] { return bool(number = match_of(read_file(dir / "questions"), "^([0-9]+) " + name + "$")); });
        return number.value_or("");
    }

    void answer(const std::string& text) { ASSERT_EQ(write(answers, text.data(), text.size()), std::ssize(text)); }
    bool hears(const std::string& expected) {
        return run_until([&] { return told == expected; });
    }

    int answers = -1;
    std::string told;
};

}  // namespace

TEST_F(Lookups, AnswersCountOnlyInTheOrderOfTheQuestions) {
    start();
    ASSERT_TRUE(ask("a") && ask("b") && ask("c"));
    // The answer to b comes before that to a and is dropped, as is the line of nonsense. The last
    // line has no end yet: "2.2" waits for the ".2.2" sent below and becomes 2.2.2.2.
    answer(number_of("b") + " 6.6.6.6\nnonsense\n" + number_of("a") + " 1.1.1.1\r\n" + number_of("b") + " 2.2");
    EXPECT_TRUE(hears("7:a=1.1.1.1;")) << told;
    answer(".2.2\n" + number_of("c") + " \n");
    EXPECT_TRUE(hears("7:a=1.1.1.1;7:b=2.2.2.2;7:c=;")) << told;
    // A failed lookup is cached as an empty address, while a name that was not asked has no entry.
    EXPECT_EQ(gethostbyname_non_blocking_cache_lookup("c"), "");
    EXPECT_FALSE(gethostbyname_non_blocking_cache_lookup("d"));
}

TEST_F(Lookups, HostileNamesAndTheFortyFirstRequestAreRefused) {
    start();
    // A question is one line, so "a\n3 b" would reach the program as two, the second numbered 3.
    for (const char* name : {"", "exit", "quit", "a\n3 b", "a b", "a\r"}) EXPECT_FALSE(ask(name)) << name;
    for (int i = 0; i < 40; i++) ASSERT_TRUE(ask("host" + std::to_string(i)));
    EXPECT_FALSE(ask("more"));
    answer(number_of("host0") + " \n");
    EXPECT_TRUE(hears("7:host0=;"));
    EXPECT_TRUE(ask("more"));
    // Waits until the last question is in the file. The count is then 40 hosts and one "more"; the
    // refused names were not written.
    number_of("more");
    EXPECT_EQ(count_of(read_file(dir / "questions"), "\n"), 41);
}

TEST_F(Lookups, ALateAnswerOnlyFillsTheCache) {
    start();
    ASSERT_TRUE(ask("slow"));
    EXPECT_TRUE(hears("7:slow=;"));  // after ten seconds
    EXPECT_FALSE(gethostbyname_non_blocking_cache_lookup("slow"));
    answer(number_of("slow") + " 1.2.3.4\n");
    EXPECT_TRUE(run_until([] { return gethostbyname_non_blocking_cache_lookup("slow") == "1.2.3.4"; }));
    EXPECT_EQ(told, "7:slow=;");
}

TEST_F(Lookups, AProgramThatDiesFailsItsRequestsAndIsReplaced) {
    start();
    ASSERT_TRUE(ask("first") && ask("lost"));
    answer(number_of("first") + " \n");
    EXPECT_TRUE(hears("7:first=;"));
    // The exchange leaves -1 behind, so TearDown does not close the same number again.
    close(std::exchange(answers, -1));  // the script ends
    EXPECT_TRUE(hears("7:first=;7:lost=;"));
    EXPECT_FALSE(ask("localhost"));

    unlink((dir / "parlevodns").c_str());
    gethostbyname_poll(true);
    EXPECT_FALSE(ask("localhost"));
    ASSERT_EQ(symlink(program_path("parlevodns").c_str(), (dir / "parlevodns").c_str()), 0);
    gethostbyname_poll(true);
    EXPECT_TRUE(ask("localhost"));
    EXPECT_TRUE(hears("7:first=;7:lost=;7:localhost=127.0.0.1;")) << told;
}

TEST_F(Lookups, OneWhoseNamesHaveNoAnswerHoldsUpNobodyElse) {
    // A slow name turns the shell into a sleep, so that process answers nothing more.
    write_file(dir / "parlevodns", "#!/bin/sh\nwhile read number name; do\n"
                                   "case $name in slow*) exec /bin/sleep 100;; esac\necho $number 1.2.3.4\ndone\n");
    chmod((dir / "parlevodns").c_str(), 0700);
    gethostbyname_init();
    const auto asks_from = [&](uint32_t address, const std::string& name) {
        // The charge lasts for this one call, so the request counts against the given address.
        const chan_charge charge(chan_caller_at(address));
        return ask(name);
    };
    for (int i = 0; i < 20; i++) ASSERT_TRUE(asks_from(1, "slow" + std::to_string(i)));
    EXPECT_FALSE(asks_from(1, "more"));
    EXPECT_TRUE(asks_from(2, "quick") && hears("7:quick=1.2.3.4;")) << told;
    told.clear();
    EXPECT_TRUE(ask("nobodys") && hears("7:nobodys=1.2.3.4;")) << told;
}

TEST_F(Lookups, AFullCacheReplacesItsEntriesInTurn) {
    // Of 102 results 100 stay: host1 and host2 have made room for the last two, while host0 is
    // kept.
    for (int i = 0; i < 102; i++) gethostbyname_cache_result("host" + std::to_string(i), "10.0.0.1");
    gethostbyname_cache_free_expired();
    for (int i = 0; i < 102; i++)
        EXPECT_EQ(gethostbyname_non_blocking_cache_lookup("host" + std::to_string(i)).has_value(), i != 1 && i != 2)
            << i;
}
