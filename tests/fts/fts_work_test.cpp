#include <filesystem>

#include "fts/index_site.h"

namespace {

class FtsWork : public index_site {
protected:
    fts_word_record first_word() const { return fts_word_record_decode(read_file(path("words.fts")).data()); }
};

TEST_F(FtsWork, TheSixthPostingLinksANewBlock) {
    for (int number = 1; number <= 5; number++) add(number, "word");
    EXPECT_EQ(first_word(), (fts_word_record{0, 45, 0, 4, fts_word_of("word")}));
    add(6, "word");
    const std::string slots = read_file(path("pointx.fts"));
    EXPECT_EQ(slots.size(), 12u * 9);
    EXPECT_EQ(slots.substr(45, 9), std::string("\xFF\xFF\0\0\0\x36\0\0\0", 9));
    EXPECT_EQ(first_word(), (fts_word_record{0, 63, 4, 5, fts_word_of("word")}));
}

TEST_F(FtsWork, AWordStopsAtItsLimitAndARewriteGivesItRoomAgain) {
    start("word_max 100\n");
    for (int number = 1; number <= 30'010; number++) queue_body(number, "word");
    step();
    EXPECT_EQ(first_word().count, fts_count_max);
    EXPECT_EQ(found("word").back(), 10'000);  // the oldest
    remove("1 1\n");
    EXPECT_EQ(first_word().count, 9'998);
    add(40'000, "word");
    EXPECT_EQ(found("word").back(), 40'000);
}

TEST_F(FtsWork, HashFilesWaitUntilTheIndexHasDoubledOrTenMinutesHavePassed) {
    const auto was_told = [&] { return std::filesystem::remove(path("switch.fts")); };
    queue_body(1, "one");
    add(2, "two");
    EXPECT_TRUE(was_told());
    add(3, "three");
    pass(121);
    step();
    EXPECT_FALSE(was_told());
    pass(480);
    step();
    EXPECT_EQ(read_file(path("switch.fts")), "Time to switch to pickup new items 1 new of 3 \n");
    EXPECT_TRUE(was_told());

    queue_body(4, "? x");  // no word, so it is not counted
    fts_add_queue(options(), queue, fts_write_index_command);
    step();
    EXPECT_TRUE(was_told());
    EXPECT_TRUE(read_file(path("groups.fts")).ends_with("total_items:3:3\n"));

    for (const bool answered : {true, false}) {
        write_file(path("flush.do"), "");
        step();
        EXPECT_EQ(was_told(), answered);
        EXPECT_FALSE(file_exists(path("flush.do")));
    }
}

TEST_F(FtsWork, TheQueueLosesNothingToABusyIndexerAStopOrAKilledServer) {
    for (int number = 1; number <= 3; number++) queue_body(number, "word");
    EXPECT_TRUE(fts_add_queue_do(options(), queue));
    queue_body(4, "word");
    EXPECT_FALSE(fts_add_queue_do(options(), queue));

    append_file(path("add.tmp"), std::string("\0\0\0\1\0\0\0\5\0\0\0\x20half a rec", 22));
    queue = {};
    queue_body(6, "word");
    EXPECT_FALSE(fts_add_queue(options(), queue, {1, 7, ""}));
    EXPECT_FALSE(fts_add_queue(options(), queue, {65'537, 8, "\nword"}));

    records_until_exit = 2;
    fts_step(work);
    EXPECT_EQ(read_file(path("upto.fts")), "50");
    EXPECT_EQ(found("word"), (number_list{1, 2}));
    start();
    fts_step(work);
    EXPECT_FALSE(file_exists(path("upto.fts")));
    step();
    EXPECT_EQ(found("word"), (number_list{1, 2, 3, 4, 6}));
    EXPECT_EQ(first_word().count, 4);  // none of them twice
}

TEST_F(FtsWork, ARewriteDropsRemovedItemsAndForgetsCommonWords) {
    for (int number = 1; number <= 1000; number++)
        queue_body(number,
                   std::string(number <= 150 ? "common " : "") +
                       (number <= 100 ? "rare" : "n" + std::to_string(number)),
                   number == 2 ? 50'000 : 1);
    step();
    write_file(path("expire.do"), "1 1\n");  // interrupted
    remove("1 3\n0 4\n1\n60000 5\n1 5000\n");
    EXPECT_EQ(found("rare").size(), 99u);
    step();
    const number_list left = found("rare");
    EXPECT_EQ(number_list(left.begin(), left.begin() + 3), (number_list{2, 4, 5}));
    EXPECT_EQ(found("common"), number_list{});
    EXPECT_EQ(read_file(path("groups.fts")), "total_items:998:998\n");
    EXPECT_FALSE(file_exists(path("expire.do")) || file_exists(path("expire.del")));
}

TEST_F(FtsWork, ARewriteDropsTheWordsThatNoItemHasAnyMore) {
    const auto num_words = [&] { return read_file(path("words.fts")).size() / fts_word_record_bytes; };
    add(1, "gone1 both gone2 gone3");
    add(2, "left1 both left2");
    ASSERT_EQ(num_words(), 6u);
    const std::string old_hash_file = read_file(path("hash2.fts"));
    remove("1 1\n");
    EXPECT_EQ(num_words(), 3u);
    EXPECT_NE(read_file(path("hash2.fts")), old_hash_file);
    std::filesystem::remove(path("hash2.fts"));  // a kill before it was written
    for (const bool is_restarted : {false, true}) {
        if (is_restarted) start();
        pass(1);
        add(3, "later");
        for (const char* word : {"left1", "left2"}) EXPECT_EQ(found(word), number_list{2}) << word;
        EXPECT_EQ(found("both"), number_list{2});
        EXPECT_EQ(found("later"), number_list{3});
        EXPECT_EQ(found("gone2"), number_list{});
    }
    EXPECT_EQ(read_file(path("hash2.fts")).size(), 4 * (num_words() + fts_buckets));
}

TEST_F(FtsWork, ASwitchThatAKillInterruptedIsFinishedOrUndone) {
    namespace fs = std::filesystem;
    for (int number = 1; number <= 9; number++) add(number, "word other");
    remove("1 1\n1 2\n");
    const auto put_back = [&](const std::string& stem, const std::string& current) {
        fs::rename(path(current), path(stem + "_n.fts"));
        fs::copy(path(stem + "_o.fts"), path(current));
    };
    put_back("point", "pointx.fts");
    start();
    EXPECT_EQ(found("other"), (number_list{3, 4, 5, 6, 7, 8, 9}));

    put_back("point", "pointx.fts");
    put_back("words", "words.fts");
    start();
    pass(1);
    EXPECT_EQ(found("other").size(), 9u);
    EXPECT_FALSE(file_exists(path("point_n.fts")));
}

TEST_F(FtsWork, AFullDiskCostsNeitherTheQueueNorTheListOfRemovals) {
    const small_disk disk(dir / "fts", 1024);
    if (!disk.mounted()) GTEST_SKIP();
    add(1, "word");
    std::string many;
    for (int i = 0; i < 900; i++) many += "w" + std::to_string(i) + " ";
    queue_body(2, "word " + many);
    write_file(path("expire.del"), "1 1\n");
    disk.fill();
    step();
    EXPECT_TRUE(work.index.failed);
    EXPECT_EQ(found("word"), number_list{1});

    disk.free_ballast();
    std::filesystem::rename(path("expire.del"), path("later"));
    start();
    step();
    std::filesystem::rename(path("later"), path("expire.del"));
    disk.fill();
    step();
    EXPECT_EQ(found("word"), (number_list{1, 2}));

    disk.free_ballast();
    pass(601);
    step();
    EXPECT_EQ(found("word"), number_list{2});
    EXPECT_EQ(found("w899"), number_list{2});
}

}  // namespace
