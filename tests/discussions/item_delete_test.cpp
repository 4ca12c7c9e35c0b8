/*
 * Checks that deleting, purging and expiring articles leave links, counts and files in agreement,
 * even when the disk fills up or the process dies halfway. A replaced pwrite counts down to a
 * chosen write, which then fails or ends the process. Interrupted forks a child that works up to
 * that write, and the parent then starts anew on the files left behind. The kill tests take a
 * fresh group for each attempt and let one more write through each time, until the work comes to
 * its end.
 */
#include "discussions/item_delete.h"

#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "discussions/ifile.h"
#include "discussions/item_moderation.h"
#include "discussions/item_site.h"

namespace {

// The write after so many more is the last thing that the process does, or fails. Below 0: none.
int writes_until_trouble = -1;
bool trouble_is_death = false;

}  // namespace

// The decrement sits in the condition, so the write that meets 0 leaves the counter at -1 and
// trouble comes once. With 2, two writes pass, the third fails and the fourth passes again.
extern "C" ssize_t pwrite(int fd, const void* bytes, size_t count, off_t offset) {
    if (writes_until_trouble < 0 || writes_until_trouble-- > 0) return syscall(SYS_pwrite64, fd, bytes, count, offset);
    // _exit runs no exit handlers and flushes no buffers, so nothing more reaches the files, as
    // after a kill.
    if (trouble_is_death) _exit(1);
    errno = ENOSPC;
    return -1;
}

namespace {

class Deleting : public item_site {
protected:
    // The items 1, 3 and 5 are one thread.
    static void post_thread() {
        post(open);
        post(open);
        reply(1);
        post(open);
        reply(3);
    }
    static number_list live(int gid = open) {
        number_list numbers;
        for (int n = 1; n <= group(gid).max; n++)
            if (item_is_valid(gid, n)) numbers.push_back(n);
        return numbers;
    }
    static number_list purged(int n, int max = 100) {
        std::optional<item_purge> purge = item_del_user_for(open, n, max);
        // turn{0} is over at once, so the purge has to stop and resume between calls until it
        // returns false.
        while (item_del_all_from(purge.value(), turn{0})) {
        }
        return purge->deleted;
    }
    static int attach(int gid) { return ifile_add_bytes(gid, "bytes", {.name = "a.txt"}); }
};

TEST_F(Deleting, OneItemLeavesItsThreadWholeAndIsReportedToTheIndex) {
    post_thread();
    // Articles 1 and 5 now point at each other, while the deleted 3 keeps its own links. The
    // second deletion is refused, so the counts drop from 5 to 4 just once.
    EXPECT_TRUE(item_del(open, 3));
    EXPECT_FALSE(item_del(open, 3));
    EXPECT_EQ((number_list{item(1).next, item(5).prev, item(3).prev, item(3).next}), (number_list{5, 1, 1, 5}));
    EXPECT_EQ(group().tot, 4);
    EXPECT_EQ(idx_get_header(open, 100)->num_items, 4);
    EXPECT_EQ(count_of_user(bob, user_int::total_posts), 4);
    EXPECT_EQ(read_file(dir / "fts/expire.new"), "1 3\n");

    item_parameters with_file = by(bob);
    with_file.fids = {attach(open)};
    // item_del leaves the attached file alone, so the next article can carry the same one.
    // item_del_with_files removes its record and its bytes.
    EXPECT_TRUE(item_del(open, put(open, "text", with_file)));
    EXPECT_TRUE(ifile_get(open, 1));
    EXPECT_TRUE(item_del_with_files(open, put(open, "text", with_file)));
    EXPECT_FALSE(ifile_get(open, 1) || file_exists(file_ifile_n(open, 1)));
}

TEST_F(Deleting, AThreadGoesBackwardsFirstAndItsNamedItemLast) {
    post_thread();
    // With room for one deletion the earlier article 1 goes and the named 3 stays, so 3 can be
    // named again for the rest.
    EXPECT_EQ(item_del_thread_for(open, 3, 1), number_list{1});
    EXPECT_EQ((number_list{item(3).prev, item(3).next, item(5).prev}), (number_list{-1, 5, 3}));
    // These become 6 and 7, so the thread is 3, 5, 6, 7 and naming 5 has to reach both ways.
    reply(5);
    reply(3);
    EXPECT_EQ(item_numbers_text(item_del_thread_for(open, 5, 100)), "5 3 6 7");
    EXPECT_EQ(live(), (number_list{2, 4}));
    EXPECT_EQ(group().tot, 2);
    EXPECT_EQ(item_del_thread_for(open, 5, 100), number_list{});
}

TEST_F(Deleting, AnAuthorIsKnownByHisIdsOrElseByHisName) {
    item_parameters mailed = by(0);
    mailed.from_hid = 1;
    mailed.from_uid = -1;
    for (int round = 0; round < 2; round++) {
        put(open, "From: Bob\n\n", by(bob));
        put(open, "From: Bob\n\n", by(carl));
        // A uid of -1 counts as no id, so 8 is matched by name just as 3 is.
        put(open, "From: Bob\n\n", round ? mailed : by(0));
        put(open, "From: bob\n\n", by(0));
        put(open, "\n", by(0));
    }
    // The limit of 1 takes the oldest match, although 6 was named. Article 1, now deleted, can
    // still name its author for the next purge.
    EXPECT_EQ(purged(6, 1), number_list{1});
    EXPECT_EQ(purged(1), number_list{6});
    // Without ids the exact name decides: 4 and 9 differ in case, while 2 and 7 bear the name but
    // have carl's id.
    EXPECT_EQ(purged(3), (number_list{3, 8}));
    EXPECT_EQ(live(), (number_list{2, 4, 5, 7, 9, 10}));
    for (const auto& [n, reason] : {std::pair{5, "Invalid sender"}, {11, "No such article"}}) {
        EXPECT_FALSE(item_del_user_for(open, n, 100));
        EXPECT_EQ(item_err(), reason);
    }
}

TEST_F(Deleting, ExpiryTakesWholeBucketsFromTheBottom) {
    const auto expire = [] {
        while (item_expire(moderated, 0, turn{0})) {
        }
        return number_list{group(moderated).min, group(moderated).max, group(moderated).tot,
                           group(moderated).first_not_accepted};
    };
    // Expiry stops at the bucket holding 250, which is nine days old where its neighbours are
    // eleven. So 200 to 350 stay, which is 350 - 200 + 1 = 151 articles.
    for (int n = 1; n <= 350; n++) put(moderated, dated(n == 250 ? 9 : n == 340 ? -3000 : 11));
    ASSERT_TRUE(item_del(moderated, 5));
    EXPECT_EQ(expire(), (number_list{200, 350, 151, 200}));
    EXPECT_FALSE(file_exists(file_item_idx(moderated, 101)) || file_exists(file_item_itm(moderated, 101)));
    EXPECT_EQ(count_of_user(bob, user_int::total_posts), 151);
    EXPECT_EQ(count_of(read_file(dir / "fts/expire.new"), "\n"), 199);

    // Neither a made-up date nor a bucket that a killed server had already deleted holds it up for good.
    item_delete_bucket(moderated, 102);
    pass(12 * day_s);
    // An empty group has its min one above its max. The max is not set back, so the next article
    // gets 351 and no old number returns.
    EXPECT_EQ(expire(), (number_list{351, 350, 0, 0}));
    EXPECT_EQ(put(moderated, "text"), 351);
    EXPECT_EQ(live(moderated), number_list{351});
}

// ---- A kill, or a full disk, at each write in turn

class Interrupted : public Deleting {
protected:
    static constexpr int max_writes = 24;

    Interrupted() {
        std::vector<gdat> groups;
        // Group gid is for the attempt with gid - 1 writes, so 24 groups allow up to 23.
        for (int gid = 1; gid <= max_writes; gid++) groups.push_back(test_group(gid, " G", {isgroup, ismoderated}));
        start_with(groups);
    }

    // Whether the work came to its end. Then a new server starts on what it has left.
    static bool survives(int writes, const std::function<void()>& work) {
        const pid_t child = fork();
        if (child == 0) {
            trouble_is_death = true;
            writes_until_trouble = writes;
            work();
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        // The child shares only the files with its parent, whose memory is now out of date.
        // Reopening and recounting have to come before any check.
        reopen();
        item_recount_begin();
        finish_turns();
        return status == 0;
    }

    static void expect_sound(int gid) {
        // The single records are the measure for the totals kept elsewhere. The last check ties
        // each subject to the stored text, so it fits only articles made with text().
        const number_list numbers = live(gid);
        EXPECT_EQ(group(gid).tot, std::ssize(numbers));
        EXPECT_EQ(idx_get_header(gid, 100)->num_items, std::ssize(numbers));
        const auto waiting = std::ranges::find_if(numbers, [&](int n) { return !item_is_accepted(item(n, gid)); });
        EXPECT_EQ(group(gid).first_not_accepted, waiting == numbers.end() ? 0 : *waiting);
        for (const int n : numbers) EXPECT_EQ(item_get(gid, n), "Subject: " + item(n, gid).subject + "\n\ntext\n");
    }
    static std::string text(const std::string& subject) { return "Subject: " + subject + "\n\ntext\n"; }
};

TEST_F(Interrupted, AKilledPostIsThereWholeOrNotAtAll) {
    bool done = false;
    for (int gid = 1; !done; gid++) {
        SCOPED_TRACE(gid);
        ASSERT_LE(gid, max_writes);
        put(gid, text("first"), by(ann));
        done = survives(gid - 1, [&] { put(gid, text("reply"), by(0, 1)); });
        expect_sound(gid);
        const bool happened = item_is_valid(gid, 2);
        EXPECT_TRUE(happened || !done);
        // An unfinished post must not use up its number.
        EXPECT_EQ(put(gid, text("other"), by(ann)), happened ? 3 : 2);
        EXPECT_EQ(item(1, gid).next, happened ? 2 : -1);
        expect_sound(gid);
    }
}

TEST_F(Interrupted, AKilledEditAcceptanceOrDeletionLeavesTheCountsRight) {
    bool done = false;
    for (int gid = 1; !done; gid++) {
        SCOPED_TRACE(gid);
        ASSERT_LE(gid, max_writes);
        for (int n = 1; n <= 3; n++) put(gid, text("a long subject"), by(0, n - 1));
        done = survives(gid - 1, [&] {
            (void)(item_set_accepted(gid, 1) && item_del(gid, 2) && item_rewrite(gid, 3, text("short")));
        });
        EXPECT_TRUE(item_get(gid, 3));
        // A killed rewrite need only leave article 3 readable. It is done again here because
        // expect_sound wants subject and text to agree.
        ASSERT_TRUE(item_rewrite(gid, 3, text("short")));
        expect_sound(gid);
        EXPECT_EQ(item(1, gid).next, item_is_valid(gid, 2) ? 2 : 3);
        EXPECT_EQ(item(3, gid).prev, item_is_valid(gid, 2) ? 2 : 1);
    }
}

TEST_F(Interrupted, AKilledPostOrDeletionLeavesNoFileToTheNextArticle) {
    const auto post_file = [](int gid, std::string_view bytes) {
        item_parameters params = by(bob);
        // The file is stored first, under the number its article is about to get. After a kill in
        // between, the next article would get that number and must not inherit the file.
        params.fids = {ifile_add_bytes(gid, bytes, {.item = group_get_next_id(gid), .name = "a.txt"})};
        return put(gid, text("with a file"), params);
    };
    bool done = false;
    for (int gid = 1; !done; gid++) {
        SCOPED_TRACE(gid);
        ASSERT_LE(gid, max_writes);
        post_file(gid, "kept");
        const int second = post_file(gid, "deleted");
        done = survives(gid - 1, [&] {
            item_del_with_files(gid, second);
            post_file(gid, "posted");
        });
        const int next = put(gid, text("somebody else's"), by(ann));
        for (const ifile_rec& file : ifile_list(gid)) {
            EXPECT_NE(file.item, next);
            EXPECT_EQ(std::ranges::count(item(file.item, gid).fids, file.fid), 1);
            EXPECT_TRUE(item_is_valid(gid, file.item));
        }
        for (int fid = 1; fid <= group(gid).fmax; fid++) {
            EXPECT_EQ(file_exists(file_ifile_n(gid, fid)), ifile_get(gid, fid).has_value()) << fid;
            EXPECT_FALSE(file_exists(file_ifile_n(gid, fid) + ".tmp")) << fid;
        }
        EXPECT_EQ(read_file(file_ifile_n(gid, 1)), "kept");
    }
}

TEST_F(Interrupted, AFailedWriteFailsThePostWholeOrNotAtAll) {
    int failures = 0;
    for (int gid = 1; gid <= 8; gid++) {
        SCOPED_TRACE(gid);
        put(gid, text("first"), by(ann));
        const int posts_before = count_of_user(bob, user_int::total_posts);
        writes_until_trouble = gid - 1;
        const item_outcome posted = item_put_tof(gid, text("reply"), by(bob, 1));
        // A post with fewer writes than allowed leaves the counter above 0, and it would then hit
        // an unrelated write.
        writes_until_trouble = -1;
        EXPECT_EQ(item_is_valid(gid, 2), bool(posted));
        EXPECT_EQ(count_of_user(bob, user_int::total_posts), posts_before + bool(posted));
        if (posted) continue;
        failures++;
        EXPECT_TRUE(posted.disk_full);
        EXPECT_EQ(put(gid, text("other"), by(ann)), 2);
        EXPECT_EQ(item(1, gid).next, -1);
        expect_sound(gid);
    }
    EXPECT_EQ(failures, 3);  // text, record and counts
}

TEST_F(Interrupted, AFailedChangeOfOneRecordKeepsThoseBehindIt) {
    for (const int uid : {bob, carl}) ASSERT_TRUE(member_local_default(1, {1, uid}, {}));
    const std::string groups = read_file(dir / "groups.dat"), members = read_file(file_members(1));

    writes_until_trouble = 0;
    EXPECT_FALSE(group_setupto(1, 1, 7));
    // The failure before has used up the trouble, so it is set again.
    writes_until_trouble = 0;
    EXPECT_FALSE(member_local_ban(1, 1, bob, "Bob"));
    writes_until_trouble = -1;

    EXPECT_TRUE(read_file(dir / "groups.dat") == groups);
    EXPECT_TRUE(read_file(file_members(1)) == members);
}

}  // namespace
