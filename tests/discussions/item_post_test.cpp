/*
 * Follows an article from posting onwards: refusal, footers, its links in the thread, waiting for
 * a moderator, commands with codes, ratings and who may see it. The tests post through the
 * fixture's helpers or item_put_tof, then compare the stored records, counts or error texts.
 * Article numbers come from the order of posting, so a post added in the middle of a test shifts
 * the numbers expected after it.
 */
#include <sys/stat.h>

#include "core/vars.h"
#include "discussions/item_access.h"
#include "discussions/item_delete.h"
#include "discussions/item_moderation.h"
#include "discussions/item_rating.h"
#include "discussions/item_site.h"

namespace {

using Posting = item_site;

TEST_F(Posting, WhatIsRefusedLeavesNothingAndSaysWhy) {
    set("discussion_reject_words spam, Ham\nchat_reject_words eggs\nitemspace 1 MB");
    item_ini_loaded();
    expire_ini_reloaded();
    // Gives an empty string for a post that went through, otherwise the reason, so one comparison
    // covers both outcomes.
    const auto refusal = [](int gid, const std::string& text, bool disk_full = false) {
        const item_outcome posted = item_put_tof(gid, text, {.is_article = gid != room});
        EXPECT_EQ(posted.disk_full, disk_full);
        return posted ? "" : item_err();
    };
    // The word spam is found inside antispam. Further down "ham and eggs" passes in the same
    // group, because Ham has a capital and eggs is on the list for chat only.
    EXPECT_EQ(refusal(open, "\nantispam"), "Article rejected - it contains offensive words");
    EXPECT_EQ(refusal(room, "Subject: eggs\n"), "Message rejected - it contains offensive words");
    EXPECT_EQ(refusal(open, std::string(100'001, 'x')),
              "Your article (100,001 bytes) is too large. Maximum allowed is 100,000 bytes");
    EXPECT_EQ(refusal(9, "text"), "No such group");
    // A refused post takes no number and creates no text file.
    EXPECT_EQ(group().max, 0);
    EXPECT_FALSE(file_exists(file_item_itm(open, 100)));

    EXPECT_EQ(refusal(open, "\nham and eggs"), "");
    // 100,000 bytes are just within the limit for one article. The disk space message counts
    // 100,001, since the stored text gets a line end.
    for (int i = 0; i < 19; i++) EXPECT_EQ(refusal(open, std::string(100'000, 'x')), "");
    EXPECT_PRED2(contains, refusal(open, std::string(100'000, 'x'), true),
                 "(100,001 bytes) - would use too much disk space");
    // A rewrite that grows the article meets the space limit too, while one that makes it smaller
    // still goes through.
    EXPECT_TRUE(item_rewrite(open, 1, std::string(100'000, 'x')).disk_full);
    EXPECT_TRUE(item_rewrite(open, 1, "\nham"));
}

TEST_F(Posting, TheFooterGoesWhereTheSettingSays) {
    write_file(dir / "items/post.add", "site");
    write_file(file_group(moderated, "post.add"), "ours");
    item_parameters params = by(bob);
    params.add_footer = true;
    // With 1 the footer ends the article, and with 2 it goes behind the first blank line, so a
    // text without a body gets none. The group's own post.add takes the place of the site's. Line
    // ends of \r\n are stored as \n.
    const struct {
        const char *setting, *text, *stored;
        int gid = open;
    } cases[] = {
        {"1", "A: b\n\nbody", "A: b\n\nbody\nsite\n"},
        {"1", "A: b\n\nbody", "A: b\n\nbody\nours\n", moderated},
        {"2", "A: b\r\n\r\nbody\n\nmore", "A: b\n\nsite\nbody\n\nmore\n"},
        {"2", "A: b", "A: b\n"},
        {"0", "A: b\n\nbody", "A: b\n\nbody\n"},
    };
    for (const auto& each : cases) {
        set(std::string("add_footers ") + each.setting);
        EXPECT_EQ(item_get(each.gid, put(each.gid, each.text, params)), each.stored);
    }
    set("add_footers 1");
    // add_footer is not set here, so the setting alone adds nothing.
    EXPECT_EQ(item_get(open, put(open, "moved")), "moved\n");
}

TEST_F(Posting, AReplyIsLinkedBehindTheLastOfItsThread) {
    post(open);
    post(open);
    reply(1);
    reply(3);
    reply(1);
    const auto links = [](int n) {
        return number_list{item(n).reply_to, item(n).original, item(n).thread_id, item(n).prev, item(n).next};
    };
    // The thread is 1, 3, 4, 5. Article 5 answers 1 but is linked behind 4, the last one so far,
    // and reply_to alone keeps whom it answers.
    EXPECT_EQ(links(1), (number_list{0, -1, 1, -1, 3}));
    EXPECT_EQ(links(2), (number_list{0, -1, 2, -1, -1}));
    EXPECT_EQ(links(4), (number_list{3, 1, 1, 3, 5}));
    EXPECT_EQ(links(5), (number_list{1, 1, 1, 4, -1}));
    // An answer to an article that is not there keeps its reply_to of 99 but starts a thread of
    // its own, number 6.
    EXPECT_EQ(links(reply(99)), (number_list{99, -1, 6, -1, -1}));
}

TEST_F(Posting, AnItemWaitsUntilItIsAcceptedOrDeleted) {
    ASSERT_TRUE(member_local(moderated, {1, carl, "Carl", ""}, {}, {.moderator = true}));
    item_parameters whisper = by(bob), moved = by(bob);
    whisper.to_hid = whisper.to_uid = 1;
    moved.moderate = false;
    std::string waiting;
    // Of these seven, 2, 6 and 7 wait. The moderator carl, the private article and the one with
    // moderate off do not.
    for (const item_parameters& params : {by(ann), by(bob), by(carl), whisper, moved, by(0), by(bob)})
        waiting += item_put_tof(moderated, "text", params).waiting ? 'w' : '-';
    EXPECT_EQ(waiting, "-w---ww");
    EXPECT_EQ(group(moderated).first_not_accepted, 2);

    // first_not_accepted is the lowest waiting number, so accepting 6 leaves it at 2. Deleting 2
    // then moves it past the accepted 6 to 7, and 0 means that none waits.
    EXPECT_TRUE(item_set_accepted(moderated, 6));
    EXPECT_EQ(group(moderated).first_not_accepted, 2);
    EXPECT_TRUE(item_del(moderated, 2));
    EXPECT_EQ(group(moderated).first_not_accepted, 7);
    EXPECT_TRUE(item_set_accepted(moderated, 7));
    EXPECT_EQ(group(moderated).first_not_accepted, 0);
    for (const auto& [n, reason] :
         {std::pair{7, "Article has already been accepted"}, {2, "Article has been deleted"}}) {
        EXPECT_FALSE(item_set_accepted(moderated, n));
        EXPECT_EQ(item_err(), reason);
    }
}

TEST_F(Posting, OnlyAModeratorsOwnCodeAnswersForHim) {
    const auto moderates = [](int gid, bool on) {
        ASSERT_TRUE(member_local(gid, {1, carl, "Carl", "carl@far"}, {}, {.moderator = on}));
    };
    const auto code_of = [&](int uid, int n) { return item_make_code(moderated, n, now, 1, uid); };
    moderates(moderated, true);
    moderates(open, true);
    for (const char* text : {"one", "two", "three"}) put(moderated, text);
    const int64_t code = code_of(carl, 1), other_code = code_of(carl, 2);
    // The result tells whether the line was taken as a command, not whether it was obeyed. These
    // lack a part, name group 0 or do not begin with the command word.
    for (const char* line : {"accept", "accept 2-1", "accept 0-1-5", " accept 2-1-5", "please 2-1-5"})
        EXPECT_FALSE(item_check_mod_line(line, "eve")) << line;
    // Well-formed commands with a wrong code are taken but change nothing. A code holds for one
    // article and one user, who must be a moderator, so neither the code for article 2 nor bob's
    // works on article 1.
    for (const int64_t wrong : {int64_t{0}, code + 1, code % 1'000'000'000, other_code, code_of(bob, 1)}) {
        EXPECT_TRUE(item_check_mod_line(item_accept_msg(moderated, 1, wrong), "eve"));
        EXPECT_TRUE(item_check_mod_line(item_reject_msg(moderated, 1, wrong), "eve"));
    }
    EXPECT_TRUE(item_is_live(item(1, moderated)) && !item_is_accepted(item(1, moderated)));

    // The command word may have a capital, and the code counts although the sender's address is
    // not the one carl is listed with.
    EXPECT_TRUE(item_check_mod_line("Accept 2-1-" + std::to_string(code), "carl@home"));
    EXPECT_TRUE(item_check_mod_line("delete 2-2-" + std::to_string(other_code), "carl@home"));
    EXPECT_TRUE(item_is_accepted(item(1, moderated)));
    EXPECT_FALSE(item_is_valid(moderated, 2));
    put(open, "never waited");
    // Even a right code deletes only what is waiting, and this article never was.
    EXPECT_TRUE(item_check_mod_line(item_reject_msg(open, 1, item_make_code(open, 1, now, 1, carl)), "carl@far"));
    EXPECT_TRUE(item_is_valid(open, 1));

    // The right is looked up when a code is used, so codes made earlier stop working once carl
    // moderates no more.
    moderates(moderated, false);
    EXPECT_TRUE(item_check_mod_line(item_reject_msg(moderated, 1, code), "carl@far"));
    EXPECT_TRUE(item_check_mod_line(item_accept_msg(moderated, 3, code_of(carl, 3)), "carl@far"));
    EXPECT_TRUE(item_is_valid(moderated, 1) && !item_is_accepted(item(3, moderated)));

    struct stat key;
    ASSERT_EQ(stat(file_work("moderation.key").c_str(), &key), 0);
    EXPECT_EQ(key.st_mode & 0777, 0600u);
    set("zelvik_value 12345");
    EXPECT_NE(code_of(carl, 1), code);
}

TEST_F(Posting, ACodeOfAnEarlierReleaseIsGoodForWhatHasWaitedSinceThen) {
    set("zelvik_value 12345");
    for (int n = 1; n <= 3; n++) put(moderated, "From: Bob\nDate: Thu, 2 Jan 2020 00:00:00 GMT\n\ntext");
    const auto accepts = [](int n, const std::string& code) {
        EXPECT_TRUE(item_check_mod_line("accept " + code, "carl@far"));
        return item_is_accepted(item(n, moderated));
    };
    // The article has to be older than the upgrade: the same code is refused while both times are
    // equal and works one second later.
    vars.upgraded = item(1, moderated).date;
    EXPECT_FALSE(accepts(1, "2-1-855671434"));
    vars.upgraded++;
    EXPECT_TRUE(accepts(1, "2-1-855671434"));
    EXPECT_TRUE(accepts(2, "2-2-406723884597222573"));
    EXPECT_TRUE(item_check_mod_line("delete 2-2-406723884597222573", "carl@far"));
    EXPECT_TRUE(item_is_valid(moderated, 2)) << "it waits no more";
    for (int guess = 0; guess < 10'000; guess++) accepts(3, "2-3-" + std::to_string(guess));
    // accepts returns the state of article 3, so this would also fail if one of the guesses before
    // had been taken.
    EXPECT_FALSE(accepts(3, "2-3-249799633"));
}

TEST_F(Posting, RatingsCountForTheItemAndItsAuthor) {
    const auto statistics = [] {
        return number_list{count_of_user(bob, user_int::total_posts), count_of_user(bob, user_int::total_posts_rated),
                           count_of_user(bob, user_int::total_rating_count),
                           count_of_user(bob, user_int::total_rating_value)};
    };
    post(open);
    EXPECT_TRUE(item_del_rating(open, 1, 3));  // which it never had
    // The 7 counts as 5, hence a sum of 5 + 4 = 9. Two ratings are too few for an average and give
    // -1, while the third makes it 12 / 3 = 4.
    EXPECT_TRUE(item_add_rating(open, 1, 7) && item_add_rating(open, 1, 4));
    EXPECT_EQ(statistics(), (number_list{1, 1, 2, 9}));
    EXPECT_EQ(item_get_rating(item(1)), -1);
    EXPECT_TRUE(item_add_rating(open, 1, 3));
    EXPECT_EQ(item_get_rating(item(1)), 4.0);
    // The ratings of 4 and 3 still left are taken from the author's totals together with the
    // article.
    EXPECT_TRUE(item_del_rating(open, 1, 5) && item_del(open, 1));
    EXPECT_EQ(statistics(), (number_list{0, 0, 0, 0}));
    EXPECT_FALSE(item_add_rating(open, 1, 3));

    for (const auto& [field, value] : {std::pair{user_int::total_posts_rated, 10},
                                       {user_int::total_rating_count, 40},
                                       {user_int::total_rating_value, 150}})
        uinfo_seti(*uinfo_find(1, bob), field, value);
    // Bob's average is 150 / 40 = 3.75, so his new article starts with one 3 and two 4s. They add
    // 3 to the count and 3 + 4 + 4 = 11 to the value.
    EXPECT_EQ(item(post(open)).ratings, (std::array{0, 0, 1, 2, 0}));
    EXPECT_EQ(statistics(), (number_list{1, 11, 43, 161}));
}

TEST_F(Posting, WhoSeesAnItem) {
    set("hide_old_articles 14 days");
    constexpr int dora = 4, eve = 5, visitor = 0;
    add(dora, "dora");
    add(eve, "eve");
    ASSERT_TRUE(member_local(moderated, {1, dora, "Dora", ""}, {}, {.moderator = true}) &&
                member_local_ban(moderated, 1, eve, "Eve"));
    item_parameters accepted = by(bob), whisper = by(bob);
    accepted.moderate = false;
    whisper.to_hid = 1;
    whisper.to_uid = carl;
    // visible, no access, hidden, too old; for ann, bob, carl, dora, eve and a visitor
    const std::pair<int, const char*> cases[] = {
        {put(moderated, "text", accepted), "vvvvnv"},    {put(moderated, "text", by(bob)), "vvhvnh"},
        {put(moderated, "text", by(0)), "vhhvnh"},       {put(moderated, "text", whisper), "hvvhnh"},
        {put(moderated, dated(15), accepted), "vooono"},
    };
    for (const auto& [n, expected] : cases) {
        std::string seen;
        for (const int uid : {ann, bob, carl, dora, eve, visitor})
            seen += "vnho"[int(item_sight_of(item_viewer_of(moderated, uid > 0, uid), item(n, moderated)))];
        // The banned eve gets n in every row, so access comes before the other reasons. The
        // moderator dora sees what waits, but neither the private article nor the old one.
        EXPECT_EQ(seen, expected) << n;
    }
    EXPECT_TRUE(item_can_see(item_viewer_of(room, 1, carl), item(put(room, dated(15), {}), room))) << "an old line";
}

}  // namespace
