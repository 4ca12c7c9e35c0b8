/*
 * Checks who is told of an article, by private message and by mail, and what they are sent. A post
 * only queues its notices, and the work is done in turns, so the helpers finish the turns before
 * they look at the mail queue or a user's messages. Each helper remembers how far it has read and
 * returns only what is new, so a call also clears the ground for the next check. The last tests
 * leave work waiting on purpose, to see its order, its use of memory and how it goes on after a
 * kill.
 */
#include "discussions/member_notice.h"

#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "discussions/ifile.h"
#include "discussions/item_access.h"
#include "discussions/item_delete.h"
#include "discussions/item_moderation.h"
#include "discussions/item_site.h"
#include "discussions/member_marks.h"
#include "discussions/sub.h"
#include "messages/umsg_list.h"
#include "messages/umsg_summary.h"
#include "users/user_prefs.h"

namespace {

constexpr group_choices both{.sendmail = true, .send_im = true};

class Notices : public item_site {
protected:
    Notices() { set(mail_settings); }
    ~Notices() override { umsg_free_all(); }

    // The address is built from the uid, which is how reached() tells whose mail it sees.
    static void join(int gid, int uid, member_rights rights = {.can_post = true}) {
        const std::string address = "u" + std::to_string(uid) + "@far.example";
        ASSERT_TRUE(member_local(gid, {1, uid, "Member", address}, both, rights));
    }

    // These two give what has come since they were last asked.
    std::string mails() {
        finish_turns();
        const std::string queue = str_without(read_file(file_work("email.que")), "\r");
        // The position counts bytes without CRs, so they have to be removed before each cut. It
        // relies on the queue file only growing.
        return queue.substr(std::exchange(mails_seen, queue.size()));
    }
    std::vector<umsg> messages(int uid) {
        finish_turns();
        const std::vector<umsg> all = umsg_get_list(uid, {}).messages;
        // The list must have the newest last, as the count from the previous call is where the new
        // ones begin.
        return {all.begin() + std::exchange(messages_seen[uid], std::ssize(all)), all.end()};
    }
    // By message and by mail, of the users 1 to 6: "2 3 / 3".
    std::string reached() {
        // The added newline lets a To line at the very start match as well. Both kinds are used up
        // by this call, so a second one without a new post gives "/".
        const std::string sent = "\n" + mails();
        std::string by_message, by_mail;
        for (int uid = 1; uid <= 6; uid++) {
            if (uinfo_find(1, uid) && !messages(uid).empty()) by_message += std::to_string(uid) + " ";
            if (contains(sent, "\nTo: u" + std::to_string(uid) + "@")) by_mail += " " + std::to_string(uid);
        }
        return by_message + "/" + by_mail;
    }

    const std::string mail_settings = "smtp_host relay.example\nsmtp_listen true\n";
    size_t mails_seen = 0;
    std::map<int, long> messages_seen;
};

TEST_F(Notices, AnArticleGoesOutWithItsFilesAndIsMarkedAsSeen) {
    join(open, bob);
    join(open, carl);
    put(open, "From: Bob\nSubject: First\nMessage-ID: <one@far>\n\ntext");
    const std::string first = mails();
    EXPECT_PRED2(contains, first, "From: Bob <u2@far.example>\n");
    EXPECT_PRED2(contains, first, "Subject: [Open] First\nReply-To: ");
    messages(carl);

    // Posts article 2 as an answer to 1 and makes the next one answer 2, so its References must
    // name both.
    item_parameters params = by(bob, reply(1));
    mails();
    messages(carl);
    // "ABC" is QUJD in base64, which is looked for in the mail below.
    params.fids = {ifile_add_bytes(open, "ABC", {.name = "a.txt", .content_type = "text/plain"})};
    put(open, "From: Bob <bob@home.example>\nSubject: Third\nX-Secret: 1\n\nLook\n", params);

    const std::string mail = mails();
    EXPECT_PRED2(contains, mail, "From: Bob <bob@home.example>\n");
    EXPECT_PRED2(contains, mail, "References: <one@far> <1_1_2@test.example>\n");
    EXPECT_PRED2(contains, mail, "\nQUJD\n");
    EXPECT_FALSE(contains(mail, "X-Secret"));

    const std::vector<umsg> got = messages(carl);
    ASSERT_EQ(got.size(), 1u);
    const umsg& m = got[0];
    EXPECT_EQ(m.from_display + "|" + m.to_display + "|" + m.subject + "|" + m.text + "|" + m.real_to_uid +
                  m.real_to_group,
              "Bob|Open|Third|Look\n|1-3");
    ASSERT_EQ(m.attachments.size(), 1u);
    EXPECT_EQ(m.attachments[0].size, 3);
    // One link is the stored file itself, the other two are the messages to Bob and Carl.
    EXPECT_EQ(std::filesystem::hard_link_count(file_ifile_n(open, params.fids[0])), 3u) << "two messages share it";
    EXPECT_TRUE(member_get_read(open, 1, carl, 3));
    EXPECT_EQ(sub_last_seen(carl, 1, open), 3);

    set(mail_settings + "discussion_email_from 1");
    // Sends article 1 once more with the note ahead of its text. Under the new setting it comes
    // from the group's address and needs no Reply-To.
    EXPECT_TRUE(member_email(open, 1, {.note = "Edited"}));
    const std::string again = mails();
    EXPECT_TRUE(match_of(again, "^From: .*Discussion - Open.* <comp.misc@test.example>$")) << again;
    EXPECT_PRED2(contains, again, "\n\nEdited\n\ntext\n");
    EXPECT_FALSE(contains(again, "Reply-To"));
}

TEST_F(Notices, AMailHasASenderAndTellsNoAddressThatItsAuthorHides) {
    join(open, bob);
    join(open, carl);
    ASSERT_TRUE(change(*uinfo_find(1, bob), "email", "u2@far.example"));
    put(open, "From: Bob\nSubject: Open\n\ntext");
    EXPECT_PRED2(contains, mails(), "From: Bob <u2@far.example>\n");
    ASSERT_TRUE(change(*uinfo_find(1, bob), "details_visible", "4"));
    // With the address hidden, the name stays and the postmaster's address takes its place, the
    // same as for a sender without an account.
    put(open, "From: Bob\nSubject: Hidden\n\ntext");
    EXPECT_PRED2(contains, mails(), "From: \"Bob\" <postmaster@test.example>\n");
    put(open, "From: Sue\nSubject: None\n\ntext", by(0));
    EXPECT_PRED2(contains, mails(), "From: \"Sue\" <postmaster@test.example>\n");
}

TEST_F(Notices, OnlyThoseWhoWantItAndMaySeeItAreReached) {
    for (const int uid : {4, 5, 6}) add(uid, "user" + std::to_string(uid));
    for (const int uid : {bob, carl, 4}) join(open, uid);
    join(open, 5, {.banned = true});
    // User 6 wants mail but gives no address and has not asked for messages, so nothing can reach
    // him.
    ASSERT_TRUE(member_local(open, {1, 6, "No address", ""}, {.sendmail = true}, {}));
    ASSERT_TRUE(user_value_set(bob, "group_no_self_messages", "true"));
    post(open);
    // Bob is left out as the author, 5 as banned and 6 for want of an address. The article still
    // counts as seen by Bob.
    EXPECT_EQ(reached(), "3 4 / 3 4");
    EXPECT_EQ(sub_last_seen(bob, 1, open), 1);

    // User 4 ignores article 1, which keeps the reply to it from him but not the later
    // announcement.
    ASSERT_TRUE(member_set_ignoring(open, 1, 4, 1, true));
    reply(1);
    EXPECT_EQ(reached(), "3 / 3");
    // An article dated three days back is stored but announced to nobody.
    put(open, dated(3));
    EXPECT_EQ(reached(), "/");
    member_email_tell(open, "Moved", "text", 1, bob, "Bob");
    EXPECT_EQ(reached(), "2 3 4 / 2 3 4");
    set(mail_settings + "allow_discussion_email false");
    post(open);
    EXPECT_EQ(reached(), "3 4 /");

    ASSERT_TRUE(change(*uinfo_find(1, carl), "f_banned", "1"));
    post(open);
    EXPECT_EQ(reached(), "4 /");

    gdat restricted = group();
    // The restriction holds for announcements as well as for articles.
    restricted.ugroup = 7;  // which none of them is in
    ASSERT_TRUE(group_setrec(restricted));
    post(open);
    member_email_tell(open, "Moved", "text", 1, bob, "Bob");
    EXPECT_EQ(reached(), "/");
}

TEST_F(Notices, AnArticleIsNewAlsoAfterAClockThatRanAheadWasSetRight) {
    set(mail_settings + "hide_old_articles 4 days");
    join(open, carl);
    pass(5 * day_s);
    // The time has to be asked for while the clock is ahead, so that the later time has been seen
    // before it goes back.
    time_now();
    pass(-5 * day_s);
    // Were the article stamped or judged by the later time, it would seem five days old and fall
    // under the four-day limit.
    const int n = put(open, dated(0));
    EXPECT_EQ(reached(), "3 / 3");
    EXPECT_TRUE(item_can_see(item_viewer_of(open, 1, carl), item(n)));
}

TEST_F(Notices, AnAddressGetsAnArticleOnceHoweverManyMembersGiveIt) {
    // The first three are one address in different spellings, so four members make two mails.
    const char* const addresses[] = {"u3@far.example", "Joe <U3@far.example>", " u3@far.example", "u4@far.example"};
    for (int i = 0; i < 4; i++)
        ASSERT_TRUE(member_local(open, {7, 1 + i, "Member", addresses[i]}, {.sendmail = true}, {}));
    post(open);
    EXPECT_EQ(count_of("\n" + mails(), "\nTo: "), 2);
    // The second article must go to both again: an address is held back for one article, not for
    // good.
    post(open);
    EXPECT_EQ(count_of("\n" + mails(), "\nTo: "), 2);
}

TEST_F(Notices, AWaitingArticleGoesToTheModeratorsFirst) {
    join(moderated, bob);
    join(moderated, carl, {.moderator = true});
    put(moderated, "From: Sue\nSubject: One\n\ntext", by(0));
    // The code depends on the time and on the moderator, so it can be computed here only because
    // the clock stands still.
    const std::string code = "2-1-" + std::to_string(item_make_code(moderated, 1, now, 1, carl));
    const std::string mail = mails();
    EXPECT_PRED2(contains, mail,
                 "as either:\n\naccept " + code + "\nor\ndelete " + code + "\n\n" + std::string(32, '-') + "\ntext\n");
    EXPECT_FALSE(contains(mail, "u2@"));
    const std::vector<umsg> got = messages(carl);
    ASSERT_EQ(got.size(), 1u);
    EXPECT_TRUE(umsg_get_request_moderate(got[0]));
    // The message is marked as a request instead, and the code is given by mail alone.
    EXPECT_FALSE(contains(got[0].text, code));

    put(moderated, "From: Sue\nSubject: Two\n\ntext", by(0));
    EXPECT_PRED2(contains, mails(), "NOTE: This is not the first un-moderated article");
    // The mail side is empty because mails() has just taken the moderator's mail.
    EXPECT_EQ(reached(), "3 /");
    ASSERT_TRUE(item_set_accepted(moderated, 1));
    // Carl has had his message about this article as moderator, so only the mail is new to him.
    EXPECT_EQ(reached(), "2 / 2 3");
}

TEST_F(Notices, ManyMembersAreServedInTurnsAndInOrder) {
    constexpr int members = 3'000;
    std::vector<member_struct> records;
    // Host 0 and a negative uid make members without an account, who can be reached by mail only.
    for (int i = 1; i <= members; i++)
        records.push_back({.hid = 0, .uid = -i, .email = "m" + std::to_string(i) + "@far.example", .sendmail = true});
    write_members(dir.path(), open, records);
    restart();
    for (const char* subject : {"One", "Spam", "Two"})
        put(open, std::string("From: Bob\nSubject: ") + subject + "\n\ntext");
    // Posting does just a part of the work, so not even the first article has gone to everyone
    // yet.
    EXPECT_LT(count_of(read_file(file_work("email.que")), "[Open] One"), members);
    // Deleted while its notices wait, so nobody may get it.
    ASSERT_TRUE(item_del(open, 2));

    member_notices_finish();
    const std::string queue = read_file(file_work("email.que"));
    EXPECT_EQ(count_of(queue, "[Open] One"), members);
    EXPECT_EQ(count_of(queue, "[Open] Spam"), 0);
    EXPECT_EQ(count_of(queue, "[Open] Two"), members);
    // The last mail of one article comes before the first of the next.
    EXPECT_LT(queue.rfind("[Open] One"), queue.find("[Open] Two"));
}

TEST_F(Notices, WhatWaitsIsReadWhenItsTurnComes) {
    std::vector<member_struct> records;
    for (int i = 1; i <= 3'000; i++)
        records.push_back({.hid = 0, .uid = -i, .email = "m" + std::to_string(i) + "@far.example", .sendmail = true});
    write_members(dir.path(), open, records);
    restart();
    join(moderated, carl, {.moderator = true});
    // Three thousand mails ahead of it keep the moderated group's notices waiting, so article 1 is
    // accepted before its turn and arrives as an ordinary article, not as a request.
    post(open);
    put(moderated, "From: Sue\nSubject: Waits\n\ntext", by(0));
    ASSERT_TRUE(item_set_accepted(moderated, 1));

    // Large blocks are mapped separately by the allocator and missing from uordblks, so both
    // figures are added.
    const auto in_use = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    const std::string megabyte(1 << 20, 'x');
    const size_t before = in_use();
    for (int i = 0; i < 10; i++) {
        item_parameters with_file = by(bob);
        with_file.fids = {ifile_add_bytes(moderated, megabyte, {.name = "a.txt", .content_type = "text/plain"})};
        put(moderated, "From: Bob\nSubject: Large\n\ntext", with_file);
    }
    // Ten files of a megabyte each add less than one megabyte, so what waits cannot be holding
    // their contents.
    EXPECT_LT(in_use(), before + megabyte.size());

    const std::vector<umsg> got = messages(carl);
    ASSERT_EQ(got.size(), 11u);
    EXPECT_EQ(got[0].subject + "|" + got[0].text, "Waits|text\n");
    EXPECT_FALSE(umsg_get_request_moderate(got[0]));
    ASSERT_EQ(got[10].attachments.size(), 1u);
    EXPECT_EQ(got[10].attachments[0].size, std::ssize(megabyte));
}

TEST_F(Notices, AKilledServerGoesOnWhereItWas) {
    constexpr int members = 2'000;
    std::vector<member_struct> records;
    for (int i = 1; i <= members; i++)
        records.push_back({.hid = 0, .uid = -i, .email = "m" + std::to_string(i) + "@far.example", .sendmail = true});
    write_members(dir.path(), open, records);
    restart();
    // The child posts and leaves through _exit, which skips exit handlers and destructors as a
    // kill would. The parent then shares nothing with it but the files.
    if (fork() == 0) {
        for (const char* subject : {"One", "Two"})
            put(open, std::string("From: Bob\nSubject: ") + subject + "\n\ntext");
        _exit(0);
    }
    wait(nullptr);
    EXPECT_LT(count_of(read_file(file_work("email.que")), "[Open] One"), members);
    restart();
    // Picks up the unfinished notices from disk. Counts of exactly 2,000 show that nobody was left
    // out or served twice.
    member_notices_resume();
    finish_turns();
    const std::string queue = read_file(file_work("email.que"));
    EXPECT_EQ(count_of(queue, "[Open] One"), members);
    EXPECT_EQ(count_of(queue, "[Open] Two"), members);
    EXPECT_TRUE(read_file(file_work("notices.dat")).empty());
}

}  // namespace
