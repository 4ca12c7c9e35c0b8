#include "fts/fts_words.h"

#include "fts/index_site.h"

namespace {

using texts = std::vector<std::string>;

class FtsWords : public index_site {
protected:
    // Each word with the sum of its weights.
    std::map<std::string, int> words_of(const std::string& text) {
        fts_document document;
        fts_read_document(options(), work.index.xtable, text, document);
        std::map<std::string, int> words;
        for (const auto& [word, weight] : document.words) words[std::string(fts_word_text(word))] += weight;
        return words;
    }
};

TEST_F(FtsWords, AreFoldedCutAndRefusedAsTheFilesExpect) {
    const struct {
        std::string token, word;
        bool accepted = true;
    } cases[] = {
        {"Hello-World", "hello_world"},
        {"end.", "end"},
        {"a.", "a_"},
        {"ab?", "ab"},
        {"a?", "a"},
        {"ab.?", "ab_"},
        {"x", "x", false},
        {"?ab", "", false},
        {"elevenchars.", "elevenchars"},
        {"twelve_chars.", "twelve_chars"},
        {std::string(25, 'w'), std::string(12, 'w')},
        {std::string(26, 'w'), std::string(12, 'w'), false},
        {"GRÖßE.", "größe"},
        {"Größenänderungsvorschläge", "größenänd"},  // 25 letters in 29 bytes
    };
    for (const auto& each : cases) {
        const fts_fixed_word fixed = fts_fix_word(work.index.xtable, each.token);
        EXPECT_EQ(fts_word_text(fixed.word), each.word) << each.token;
        EXPECT_EQ(fixed.accepted, each.accepted) << each.token;
    }
    start("index_asian false\nIndex_Numbers\tno\n");
    EXPECT_EQ(words_of("\nGröße r2d2 c++ ab12"),
              (std::map<std::string, int>{{"gr", 5}, {"r", 5}, {"c", 5}, {"ab", 5}}));
}

TEST_F(FtsWords, WeighByTheirPlace) {
    std::string body;
    for (int token = 1; token <= 1100; token++)
        body += token <= 30     ? "early "
                : token == 201  ? "middle "
                : token == 202  ? "late "
                : token == 1001 ? "last "
                : token == 1002 ? "beyond "
                                : "x ";
    EXPECT_EQ(words_of("subject: Re: Hello\r\nOrganization: Unseen\r\n\r\n" + body),
              (std::map<std::string, int>{
                  {"re", 15}, {"hello", 15}, {"early", 132}, {"middle", 3}, {"late", 1}, {"last", 1}}));
    EXPECT_EQ(words_of("Subject: no body"), (std::map<std::string, int>{{"no", 15}, {"body", 15}}));

    start("substring_lengths 4 99\n");
    EXPECT_EQ(words_of("\ndatabase"),
              (std::map<std::string, int>{{"database", 5}, {"data", 5}, {"taba", 5}, {"base", 5}}));
}

TEST_F(FtsWords, GermanAndSpanishAreFoundAsWritten) {
    add(1, "„Über die Brücke“ – sagte er… ¿Dónde está el «niño»? ¡Ándale!");
    for (const char* query : {"Über", "über", "Brücke", "BRÜCKE", "er", "Dónde", "¿dónde", "está", "niño", "ándale"})
        EXPECT_EQ(ranked({split_terms(query)}), number_list{1}) << query;
    EXPECT_EQ(found("nino"), number_list{});
}

TEST_F(FtsWords, QueriesAndGroupPatternsAreSplitAroundPhrases) {
    EXPECT_EQ(split_terms("free \"text search\" x"), (texts{"free", "text search", "x"}));
    EXPECT_EQ(split_terms("lost\"kept\"a,b:c \"\" \"open"), (texts{"kept", "a", "b", "c", "", "open"}));
    EXPECT_EQ(split_terms(std::string(60, '"') + " a").size(), 20u);

    const auto matches = [](const char* pattern, const char* title) {
        return fts_title_matches(fts_split_terms(pattern), title);
    };
    EXPECT_TRUE(matches("", "anything"));
    EXPECT_TRUE(matches("none,comp*", "alt.computers General"));
    EXPECT_TRUE(matches("\"comp.misc G*\"", "comp.misc General"));
    EXPECT_FALSE(matches("\"comp.misc X*\"", "comp.misc General"));
    EXPECT_FALSE(matches("abc", "ab"));
}

TEST_F(FtsWords, TheConfigurationFileWinsOverTheSettings) {
    EXPECT_TRUE(options().index_time);
    EXPECT_EQ(options().wtotal, 10'000);
    start(
        "# index_time true\nIndex_Time False\nword_total 7\nword_total 50\nitem_words\ncolour blue\nmax_groups 99999\n");
    EXPECT_EQ(options().wtotal, 100);
    EXPECT_EQ(options().item_words, 1000);
    EXPECT_EQ(options().max_groups, 65'500);
    EXPECT_TRUE(contains(dir.log("error"), "Unknown fts.conf key word {colour}"));

    add(7, "hello");
    EXPECT_EQ(read_file(path("point.fts")).size(), 6u * 7);
    EXPECT_EQ(ranked({.terms = {"hello"}, .since = now + 9 * fts_day_s}), number_list{7});
}

}  // namespace
