/*
 * Checks the way from a posted article to a search result. Posting, editing and deleting leave
 * lists of changes, index hands them over and runs the indexer, and search then drives a query to
 * its end. A new article can be found only once index has run, so the order of these calls
 * matters. The last two tests look at the lists themselves, which also depend on the change of
 * day.
 */
#include "discussions/item_search.h"

#include "core/ini.h"
#include "discussions/item_delete.h"
#include "discussions/item_fts.h"
#include "discussions/item_site.h"
#include "fts/fts_work.h"

namespace {

class ItemSearch : public item_site {
protected:
    static constexpr int secret = 4;

    ItemSearch() { EXPECT_TRUE(group_addrec(test_group(secret, " Secret (inner)", {isgroup, isprivate}))); }

    // What the indexer would do.
    void index() const {
        // The handover comes first, since the indexer works on the lists that it puts in place.
        item_fts_hand_over();
        fts_work work = fts_main_init(dir.path(), ini_fts_lookup, [] { return false; });
        fts_step(work);
    }
    static found_items search(const item_query& query) {
        const auto found = std::make_shared<found_items>();
        // The work fills the shared result over many calls, so the result is complete only after
        // the loop.
        const turn_work work = item_search(query, found);
        while (work(turn{0})) {  // each turn is over at once
        }
        return *found;
    }
    // Empty fields get defaults, so a query without a user, without words or with a count of 0 has
    // to go to search directly. Sorting by group keeps the expected text stable.
    static std::string found(item_query query) {
        query.hid = 1;
        query.order = search_order::group;
        if (query.uid == 0) query.uid = carl;
        if (query.words.empty()) query.words = "quagmire";
        if (query.count == 0) query.count = 20;
        std::string places;
        for (const found_item& each : search(query).items)
            places += std::to_string(each.gid) + ":" + std::to_string(each.item.number) + " ";
        return places;
    }
};

TEST_F(ItemSearch, ShowsOnlyAcceptedArticlesThatHeMaySee) {
    set("hide_old_articles 14 days");
    ASSERT_TRUE(member_local(secret, {1, bob, "Bob", ""}, {}, {}));
    const std::string text = "From: Bob\nSubject: Hello\n\nquagmire";
    for (const int gid : {open, moderated, secret}) put(gid, text);
    put(room, text, {.from_hid = 1, .from_uid = bob, .is_signed = true});
    put(open, text, {.from_hid = 1, .from_uid = bob, .to_hid = 1, .to_uid = ann, .is_article = true});
    put(open, dated(20) + " quagmire");
    ASSERT_TRUE(item_del(open, put(open, text)));
    index();

    EXPECT_EQ(found({}), "1:1 ");
    EXPECT_EQ(found({.uid = bob}), "1:1 4:1 ");
    // Ann also gets 1:3, which is too old for the others. The private 1:2 is not found even by
    // her, to whom it is addressed, nor is the waiting 2:1.
    EXPECT_EQ(found({.uid = ann}), "1:1 1:3 4:1 ");
    // The number of matches must not give away the hidden article either.
    EXPECT_EQ(search({.hid = 1, .uid = carl, .words = "quagmire", .groups = "Secret*", .count = 0}).num_matches, 0);
    // An exact name may be either name of the group or both, in any case, but a star is then no
    // wildcard. Carl gets nothing for the private group, just as for the chat room.
    const std::pair<const char*, const char*> exact_names[] = {{"Open", "1:1 "},
                                                               {"COMP.MISC", "1:1 "},
                                                               {"comp.misc Open", "1:1 "},
                                                               {"Open (comp.misc)", "1:1 "},
                                                               {"Secret (inner)", ""},
                                                               {"Lounge", ""},
                                                               {"Op*", ""}};
    for (const auto& [name, expected] : exact_names)
        EXPECT_EQ(found({.groups = name, .exact_group = true}), expected) << name;
    EXPECT_EQ(found({.uid = bob, .groups = "Secret (inner)", .exact_group = true}), "4:1 ");
    EXPECT_EQ(found({.uid = bob, .groups = "comp"}), "1:1 ");
}

TEST_F(ItemSearch, FindsWordsWhereTheyAreAskedForAndAfterAnEdit) {
    put(open, "From: Ángel Ruiz\nSubject: Plans\n\nquagmire");
    put(open, "From: Bob\nSubject: A quagmire, says Ruiz\n\ntext");
    put(open, "From: Bob\nSubject: Old\n\ntext");
    ASSERT_TRUE(item_rewrite(open, 3, "From: Bob\nSubject: New\n\nafterthought"));
    index();
    EXPECT_EQ(found({.field = search_field::subject}), "1:2 ");
    EXPECT_EQ(found({.words = "ángel ruiz", .match_all = true, .field = search_field::author}), "1:1 ");
    // All words have to be in the field asked for: article 2 has Bob as its author, but Ruiz only
    // in its subject.
    EXPECT_EQ(found({.words = "bob ruiz", .match_all = true, .field = search_field::author}), "");
    EXPECT_EQ(found({.words = "afterthought"}), "1:3 ");

    const found_items page = search({.hid = 1, .uid = bob, .words = "quagmire", .count = 1});
    // A page of one still counts both matches and says that there is more.
    EXPECT_TRUE(page.is_more && page.items.size() == 1 && page.num_matches == 2);
    EXPECT_EQ(found({.from = 1, .count = 1}), "1:1 ");
}

TEST_F(ItemSearch, RemovalsAreHandedOverOnceADayAndNeverOverAnUnreadList) {
    ASSERT_TRUE(item_del(open, post(open)));
    expire_log_check();
    EXPECT_FALSE(file_exists(dir / "fts/expire.del"));
    expire_log_do();
    ASSERT_TRUE(item_del(open, post(open)));
    // The list with 1 1 has not been read yet, so the second removal has to wait. Once index has
    // read it, a mere check hands over 1 2.
    expire_log_do();
    EXPECT_EQ(read_file(dir / "fts/expire.del"), "1 1\n");
    index();
    expire_log_check();
    EXPECT_EQ(read_file(dir / "fts/expire.del"), "1 2\n");
}

TEST_F(ItemSearch, WhatOneAuthorWritesWithoutEndIsIndexedTheNextDayIfItIsStillThere) {
    // These 100 articles make 1,000,000 bytes and use up what bob may have indexed in a day. What
    // he posts next goes to late.new, while 103 by ann is indexed at once.
    for (int n = 1; n <= 100; n++) post(open, std::string(10'000, 'x'));
    for (const char* word : {"deleted", "lasting"}) post(open, word);
    ASSERT_TRUE(item_del(open, 101));
    put(open, "From: Ann\nSubject: Hello\n\nother", by(ann));
    index();
    EXPECT_EQ(found({.words = "other"}), "1:103 ");
    EXPECT_EQ(found({.words = "lasting"}), "");
    post(open, "latest");
    EXPECT_EQ(read_file(dir / "fts/late.new"), "1 101\n1 102\n1 104\n");  // before a kill could lose the last

    expire_log_do();
    // The new day brings a new allowance, used up by 105 to 204, so 205 is late again. The late
    // ones of the day before are indexed all the same.
    for (int n = 1; n <= 100; n++) post(open, std::string(10'000, 'x'));
    post(open, "tomorrow");
    EXPECT_EQ(read_file(dir / "fts/late.new"), "1 205\n");
    finish_turns();
    index();
    EXPECT_EQ(found({.words = "lasting"}) + found({.words = "latest"}), "1:102 1:104 ");
    EXPECT_EQ(found({.words = "tomorrow"}), "");
    expire_log_do();
    finish_turns();
    index();
    EXPECT_EQ(found({.words = "tomorrow"}), "1:205 ");
    // Article 101 was on the late list but had been deleted before its turn, so its word did not
    // get into the index.
    EXPECT_EQ(read_file(dir / "fts/words.fts").find("deleted"), std::string::npos);
    EXPECT_FALSE(file_exists(dir / "fts/late.new") || file_exists(dir / "fts/late.do"));
}

}  // namespace
