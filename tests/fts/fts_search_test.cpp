#include <random>
#include <set>

#include "fts/index_site.h"

namespace {

class FtsSearch : public index_site {
protected:
    static std::string times(int count, const std::string& word) {
        std::string text;
        while (count-- > 0) text += word + " ";
        return text;
    }
};

TEST_F(FtsSearch, MoreTermsRankAboveHigherScores) {
    queue_body(1, times(2, "alpha") + times(4, "beta"));
    queue_body(2, times(20, "alpha"));
    queue_body(3, times(60, "beta"));
    queue_body(4, "alpha beta gamma");
    step();
    const fts_result any = search({{"alpha", "beta"}});
    ASSERT_EQ(ranked({{"alpha", "beta"}}), (number_list{1, 4, 3, 2}));
    EXPECT_EQ(any.hits[0].score, 10 * 2 + 20 + 400);
    EXPECT_EQ(any.hits[2].score, 200);  // the most that one word gets
    EXPECT_EQ(any.hits[3].score, 100 * 2);

    EXPECT_EQ(ranked({.terms = {"alpha", "beta", "gamma"}, .match_all = true}), number_list{4});
    EXPECT_EQ(ranked({.terms = {"alpha", "unknown"}, .match_all = true}), number_list{});
    add(2, "alpha");  // edited: twice the same term is not two terms
    EXPECT_EQ(ranked({.terms = {"alpha", "beta"}, .match_all = true}), (number_list{1, 4}));
}

TEST_F(FtsSearch, EachTermIsReadAsFarAsOneAlone) {
    start("word_total 100\n");
    for (int number = 1; number <= 90; number++) queue_body(number, "alpha beta gamma");
    step();
    EXPECT_EQ(search({.terms = {"alpha", "beta", "gamma"}, .match_all = true}).num_matches, 90);
}

TEST_F(FtsSearch, FiltersSortsAndPages) {
    const auto dated = [&](int gid, int number, int day, int weight) {
        queue_text(gid, number, "Date: " + std::to_string(day) + " Jan 2004 12:00:00 GMT\n\n" + times(weight, "word"));
    };
    dated(2, 1, 5, 3);
    dated(1, 2, 6, 1);
    dated(2, 3, 7, 2);
    dated(40'000, 4, 4, 4);
    step();
    EXPECT_EQ(ranked({{"word"}}), (number_list{4, 1, 3, 2}));
    EXPECT_EQ(ranked({.terms = {"word"}, .order = fts_order::date}), (number_list{3, 2, 1, 4}));
    EXPECT_EQ(ranked({.terms = {"word"}, .order = fts_order::group}), (number_list{2, 1, 3, 4}));
    EXPECT_EQ(ranked({.terms = {"word"}, .since = jan_5_2004, .before = jan_5_2004 + fts_day_s}), (number_list{1, 2}));
    EXPECT_EQ(ranked({.terms = {"word"}, .may_search = [](int gid) { return gid == 2; }}), (number_list{1, 3}));

    const fts_query page{
        .terms = {"word"}, .from = 1, .to = 5, .is_valid = [](int, int number) { return number != 4; }};
    EXPECT_EQ(ranked(page), (number_list{3, 2}));
    EXPECT_EQ(search(page).num_matches, 3);
    EXPECT_EQ(ranked({.terms = {"word"}, .from = 1, .to = 2}), (number_list{1, 3}));
}

TEST_F(FtsSearch, LongEnoughTermsMatchInsideWords) {
    queue_body(1, times(30, "database") + times(30, "baseline"));
    queue_body(2, "base");
    queue_body(3, "abas eline");
    step();
    EXPECT_EQ(ranked({.terms = {"BASE"}, .substring = true}), (number_list{1, 2}));
    EXPECT_EQ(search({.terms = {"base"}, .substring = true}).hits[0].score, 200);
    EXPECT_EQ(ranked({.terms = {"bas"}, .substring = true}), number_list{});
    EXPECT_EQ(ranked({{"base"}}), number_list{2});
}

TEST_F(FtsSearch, NewWordsAreFoundBeforeTheHashFilesKnowThem) {
    EXPECT_EQ(found("first"), number_list{});
    add(1, "first");
    const std::string hash2 = read_file(path("hash2.fts"));
    add(2, "second firstly");
    EXPECT_EQ(read_file(path("hash2.fts")), hash2);
    EXPECT_EQ(found("second"), number_list{2});
    EXPECT_EQ(found("first"), number_list{1});

    // Caught between the two files.
    fts_main_free(work);
    write_file(path("hash2.fts"), hash2);
    EXPECT_EQ(found("firstly"), number_list{2});
    start();
    step();
    EXPECT_EQ(read_file(path("hash2.fts")).size(), 4u * (20'000 + 3));
}

// Batches of every size give blocks that are filled up and linked in every way.
TEST_F(FtsSearch, EqualsAPlainScanThroughAddsRestartsAndRemovals) {
    start("word_max 100\n");
    std::mt19937 random(11);
    std::map<std::string, std::set<int>> holders;
    int number = 0;
    for (int round = 0; round < 60; round++) {
        for (int left = 1 + random() % (round % 5 == 0 ? 60 : 4); left > 0; left--) {
            std::string body;
            number++;
            for (int i = 0; i < 12; i++) {
                const std::string word = "w" + std::to_string(random() % (1 + random() % 400));
                holders[word].insert(number);
                body += word + " ";
            }
            queue_body(number, body);
        }
        step();
        pass(100);
        if (round % 7 == 0) start();
        if (round % 20 != 10) continue;
        std::string lines;
        for (int gone = round; gone < number; gone += 3) {
            lines += "1 " + std::to_string(gone) + "\n";
            for (auto& [word, numbers] : holders) numbers.erase(gone);
        }
        remove(lines);
    }
    for (const auto& [word, numbers] : holders)
        EXPECT_EQ(found(word), number_list(numbers.begin(), numbers.end())) << word;
    EXPECT_EQ(dir.log("error"), "");
}

TEST_F(FtsSearch, DamagedFilesGiveNoMoreThanWrongHits) {
    for (int number = 1; number <= 30; number++) add(number, "common w" + std::to_string(number));
    fts_main_free(work);
    std::mt19937 random(5);
    for (const char* name : {"pointx.fts", "words.fts", "hash1.fts", "hash2.fts"}) {
        const std::string whole = read_file(path(name));
        for (int round = 0; round < 40; round++) {
            std::string bytes = whole.substr(0, round % 2 ? whole.size() : random() % whole.size());
            for (size_t i = 0; i < bytes.size() / 8; i++)
                bytes[random() % bytes.size()] = char(random() % 2 ? 0xFF : random());
            write_file(path(name), bytes);
            EXPECT_LE(search({.terms = {"common", "w7"}, .substring = round % 3 == 0}).num_matches, 10'000);
        }
        write_file(path(name), whole);
    }
    // A link that leads back to its own block.
    write_file(path("pointx.fts"), std::string("\0\1\0\0\0\1\5\0\0\xFF\xFF\0\0\0\0\0\0\0", 18));
    EXPECT_EQ(found("common"), number_list{1});
}

}  // namespace
