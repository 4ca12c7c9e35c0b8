// The real server and an upstream news server that follows a script. A real one is in tests/peers/.
#include "base/lib_date.h"
#include "mail_site.h"

namespace {

// Plays the upstream server by hand. The groups are written but the server is not started, so that
// a test can first put files into its directory.
class Pull : public testing::Test {
protected:
    explicit Pull(long disk_kb = 0) : site("min_free_disk_space 0\n", disk_kb) { set_group(); }

    // upto is the upstream number that is to be asked for next: after article 11 it is 12. The
    // second group lacks the pull flag, so what is posted there has to stay here.
    void set_group(int upto = 0) const {
        gdat group = news_group(1, "local.test Tests", {group_flag::ispull});
        group.upto = upto;
        write_groups(site.server.dir(), {group, news_group(2, "not.pulled Other")});
    }

    // Has the server call, and lets it in. Its first command after that is `next`.
    line_talk session(const std::string& next, const std::string& settings = "") {
        // With a second between calls the test need not wait long, and accept() below blocks until
        // the server calls. The port is the one that the listener was given.
        site.server.set("pull_time 1 second\npull_host 127.0.0.1:" + std::to_string(upstream.port()) + "\n" + settings);
        EXPECT_TRUE(site.server.reload());
        line_talk talk{upstream.accept()};
        // In these tables the test speaks first: the left side is the reply of the upstream
        // server, the right side the command that our server sends next. An empty right side means
        // that it hangs up. The 500 shows that a refused "mode reader" does not stop the session.
        expect_answers(talk, {{"200 hello", "mode reader"}, {"500 what?", next}});
        return talk;
    }

    // The name serves as both subject and id, so a test can tell articles apart by either. The
    // body starts with a doubled dot, and the last dot ends the reply.
    static std::string text(const std::string& name, const std::string& headers = "") {
        return "220 here\n" + article(name, "Message-ID: <" + name + "@x>\n" + headers, "..dot") + "\n.";
    }

    mail_site site;
    listener upstream;
};

class PullOntoSmallDisk : public Pull {
protected:
    PullOntoSmallDisk() : Pull(16'000) {}
};

}  // namespace

TEST_F(Pull, OurPostsGoUpAndOnlyWhatIsNewAndFitComesDown) {
    ASSERT_TRUE(site.start());
    line_talk reader = site.reader(nullptr, "127.0.0.5");
    // This article is not ASCII, and its id comes back from upstream later. The next one has a
    // From without an address, and the third is in a group that is not pulled.
    reader.post(article("Grüße", "Message-ID: <ours@x>\n", "..\nKöln"));
    reader.post("From: Nameless\nNewsgroups: local.test\nSubject: Second\n\ntext");
    reader.post(article("Stays here", "", "text", "not.pulled"));

    line_talk talk = session("AUTHINFO USER ann", "pull_user ann\npull_pass pondfox7\n" + every_log_on);
    expect_answers(talk, {{"381 more", "AUTHINFO PASS pondfox7"}, {"281 ok", "POST"}});
    talk.tell("340 go");
    const std::string sent = talk.hear_text();
    for (const char* part : {"Subject: =?UTF-8?B?", "charset=utf-8", "Newsgroups: local.test\n", "\n\n..\nKöln\n"})
        EXPECT_HAS(sent, part);
    for (const char* part : {"Xref", "127.0.0.5"}) EXPECT_LACKS(sent, part);
    // A 441 refuses this one article, so the server goes on to the next in the queue. After that
    // comes GROUP, which shows that the post to not.pulled was not offered.
    EXPECT_EQ(talk.say("441 no"), "POST");
    talk.tell("340 go");
    EXPECT_HAS(talk.hear_text(), "From: Nameless <nobody@test.example>\n");

    const std::string yesterday = lib_nntp_time(time(nullptr) - 86400);
    // The group has the numbers 7 to 11 and is read from the start. "ours" is already here, 8 is
    // gone and "stale" is too old, so just 10 and 11 are stored, as our 3 and 4.
    expect_answers(talk, {{"240 ok", "GROUP local.test"},
                          {"211 5 7 11 local.test", "ARTICLE 7"},
                          {text("ours"), "ARTICLE 8"},
                          {"423 gone", "ARTICLE 9"},
                          {text("stale", "Date: 1 Jan 1990 00:00 GMT\n"), "ARTICLE 10"},
                          {text("dated", "Date: " + yesterday + "\nXref: up local.test:10\n"), "ARTICLE 11"},
                          {text("early", "Date: 1 Jan 2037 00:00 GMT\n"), ""}});
    EXPECT_EQ(site.fetch("XHDR subject 3-"), "3 dated\n4 early\n");
    EXPECT_EQ(site.fetch("XHDR date 3") + site.fetch("BODY 3"), "3 " + yesterday + "\n..dot\n");
    // The article claims to be from 2037, but the date kept in the index may not lie in the
    // future.
    EXPECT_LE(site.item(4).date, time(nullptr));
    EXPECT_EQ(site.group().upto, 12);
    // With the queue sent to its end, both the file and the note of how far it was sent are
    // removed.
    EXPECT_FALSE(site.server.exists("work/pull.que") || site.server.exists("work/pull.upto"));
    ASSERT_EQ(site.server.stop(), 0);
    EXPECT_FALSE(contains(site.server.all_logs(), "pondfox7"));
}

TEST_F(Pull, UpstreamIsGivenNoOrderThatWasNotCheckedHere) {
    ASSERT_TRUE(site.start());
    // The tab after "cancel" and the second Newsgroups header are there to get past a check that
    // expects the plain form. In the third article "cmsg" stands twice, so that taking away just
    // one would leave a working cancel.
    const std::string orders = "Control: cancel\t<theirs@x>\nSupersedes: <theirs@x>\nApproved: me@x\n";
    EXPECT_HAS(site.smtp().mail("s@x", {"local.test"}, article("By mail", orders, "text", "far.away")), "250 ");
    EXPECT_HAS(site.reader().post(article("Posted", orders + "Newsgroups: far.away\n")), "240 ");
    EXPECT_HAS(site.smtp().mail("s@x", {"local.test"}, article("cmsg cmsg cancel <theirs@x>")), "250 ");

    line_talk talk = session("POST");
    // The three articles are in the queue, so two more POSTs follow the first and then the server
    // turns to reading.
    for (const char* next : {"POST", "POST", "GROUP local.test"}) {
        talk.tell("340 go");
        const std::string sent = talk.hear_text();
        EXPECT_HAS(sent, "Newsgroups: local.test\n");
        for (const char* part : {"Control", "Supersedes", "Approved", "cmsg", "far.away"}) EXPECT_LACKS(sent, part);
        EXPECT_EQ(talk.say("240 ok"), next);
    }
}

TEST_F(Pull, AMailIsMendedUntilANewsServerTakesIt) {
    ASSERT_TRUE(site.start());
    // The first line has 905 characters with a blank after "word", the second has 1000 and no
    // blank at all.
    const std::string words = "word " + std::string(895, 'w') + " more", no_blank(1000, 'x');
    const std::string mail =
        "From:Sue <sue@lan>\nSubject:Hello\nMessage-ID: <no-at-sign>\nX-MS-Has-Attach:\nTo: a@x\nto: b@x\n"
        "Injection-Info: far\nno header\nX-Long: " +
        words + "\n\n" + words + "\n" + no_blank;
    EXPECT_HAS(site.smtp().mail("s@x", {"local.test"}, mail), "250 ");
    line_talk talk = session("POST");
    talk.tell("340 go");
    const std::string sent = talk.hear_text();
    // A line that is too long is broken at a blank: after "word" 900 characters remain, and they
    // fit. In a header the new line begins with a blank to stay part of it. The line without
    // blanks is cut after 900 characters, which is what substr(100) leaves of 1000. The sender's
    // address has no proper domain and moves into the name.
    for (const std::string& part : {std::string("From: \"Sue sue@lan\" <nobody@test.example>\n"),
                                    std::string("Subject: Hello\n"), std::string("Message-ID: <1_1_1@test.example>\n"),
                                    std::string("To: a@x\n"), "\nX-Long: word\n " + words.substr(5) + "\n",
                                    "\nword\n" + words.substr(5) + "\n" + no_blank.substr(100) + "\n"})
        EXPECT_HAS(sent, part);
    for (const char* part : {"X-MS", "b@x", "Injection", "no header"}) EXPECT_LACKS(sent, part);
    EXPECT_EQ(site.fetch("XHDR message-id 1"), "1 <1_1_1@test.example>\n");  // so it is known again when it comes back
}

TEST_F(Pull, NeitherARefusedPostNorABrokenConnectionLosesAnArticle) {
    // The queue as a crash would leave it. The first article takes 18 bytes, and pull.upto says
    // that those are done. The last one lacks its closing dot, so it is incomplete and must not be
    // sent.
    site.server.write("work/pull.que", "Subject: done\n\n\n.\nSubject: waits\n\n\n.\nSubject: cut by a cra");
    site.server.write("work/pull.upto", "18\n");
    ASSERT_TRUE(site.start());
    line_talk first = session("POST");
    // 440 means that no posting is allowed at all, unlike the 441 for a single article, so the
    // queue is kept. The connection then breaks in the middle of article 1, which must be neither
    // stored nor counted as read.
    expect_answers(first, {{"440 not you", "GROUP local.test"}, {"211 1 1 1 local.test", "ARTICLE 1"}});
    first.tell("220 here\nSubject: half");
    first.peer.close();
    ASSERT_TRUE(site.server.wait_for("log/info.log", "The connection to the news server was lost"));

    line_talk second = session("POST");
    second.tell("340 go");
    EXPECT_EQ(second.hear_text(), "Subject: waits\n\n\n");
    expect_answers(second,
                   {{"240 ok", "GROUP local.test"}, {"211 1 1 1 local.test", "ARTICLE 1"}, {text("whole"), ""}});
    EXPECT_EQ(site.fetch("XHDR subject 1-"), "1 whole\n");
}

TEST_F(Pull, ARefusalThatComesBackWithEverySessionIsLoggedOnce) {
    site.server.write("work/pull.que", "Subject: waits\n\n\n.\n");
    ASSERT_TRUE(site.start());
    const std::vector<exchange> refusal = {{"440 not you", "GROUP local.test"}, {"211 0 1 0 local.test", ""}};
    line_talk first = session("POST");
    expect_answers(first, refusal);
    // Not session(), which would write the settings and reload them: these are simply the next two
    // calls of the running server.
    for (int n = 0; n < 2; n++) {
        line_talk again{upstream.accept()};
        expect_answers(again, {{"200 hello", "mode reader"}, {"500 what?", "POST"}});
        expect_answers(again, refusal);
    }
    EXPECT_EQ(count_of(site.server.read("log/error.log"), "Expecting 340"), 1);
}

TEST_F(Pull, AnArticleOfWhichTheServerDiesIsGivenUpAfterThreeTries) {
    // Names the group, the article and the tries begun. With 2 the article gets its third chance
    // and is stored.
    site.server.write("work/pull.storing", "1 1 2\n");
    ASSERT_TRUE(site.start());
    line_talk talk = session("GROUP local.test");
    expect_answers(talk, {{"211 2 1 2 local.test", "ARTICLE 1"}, {text("third try"), "ARTICLE 2"}});
    ASSERT_EQ(site.server.stop(), 0);
    site.server.write("work/pull.storing", "1 2 3\n");
    ASSERT_TRUE(site.start());
    line_talk again = session("GROUP local.test");
    // With 3 tries behind it, article 2 is still fetched but not stored, and the server goes on to
    // 3. That one becomes our number 2, since "deadly" takes up no number.
    expect_answers(again, {{"211 3 1 3 local.test", "ARTICLE 2"}, {text("deadly"), "ARTICLE 3"}, {text("next"), ""}});
    EXPECT_EQ(site.fetch("XHDR subject 1-"), "1 third try\n2 next\n");
}

TEST_F(PullOntoSmallDisk, AnArticleThatFindsNoRoomIsFetchedAgain) {
    if (!site.server.disk().mounted()) GTEST_SKIP() << "This machine allows no mounts";
    ASSERT_TRUE(site.start());
    for (const bool is_full : {true, false}) {
        line_talk talk = session("GROUP local.test");
        EXPECT_EQ(talk.say("211 1 1 1 local.test"), "ARTICLE 1");
        // The disk is filled after the article has been asked for, so that it is the storing that
        // fails. The server hangs up, and in the second round it has to ask for number 1 again.
        if (is_full) site.server.disk().fill();
        EXPECT_EQ(talk.say(text("one")), "");
        site.server.disk().free_ballast();
        EXPECT_EQ(site.group().max, is_full ? 0 : 1);
    }
}

TEST_F(PullOntoSmallDisk, WhatWaitsForAServerThatIsAwayLeavesRoomOnTheDisk) {
    if (!site.server.disk().mounted()) GTEST_SKIP() << "This machine allows no mounts";
    // Lengthens the queue by at least so many bytes, as if articles had been waiting. No upstream
    // host is set in this test, so nothing is sent. It returns the file as it then stands, to
    // compare with later.
    const auto wait_for_upstream = [&](size_t bytes) {
        std::string waiting = site.server.read("work/pull.que");
        for (const size_t end = waiting.size() + bytes; waiting.size() < end;) waiting += std::string(999, 'x') + "\n";
        site.server.write("work/pull.que", waiting + "\n.\n");
        return site.server.read("work/pull.que");
    };
    ASSERT_TRUE(site.start() && site.ann.join());
    const auto post = [&](const std::string& subject) {
        return site.reader(&site.ann).post(article(subject, with_files_header, with_files("text", {"data"})));
    };
    EXPECT_HAS(post("whole"), "240");
    EXPECT_HAS(site.server.read("work/pull.que"), encode_base64("data"));

    std::string before = wait_for_upstream(6'000'000);
    // With 6 MB waiting on a disk of 16 MB the article is still queued, but with a link in place
    // of its file.
    EXPECT_HAS(post("linked"), "240");
    const std::string linked = site.server.read("work/pull.que").substr(before.size());
    EXPECT_HAS(linked, "Attachment: http");
    EXPECT_LACKS(linked, encode_base64("data"));

    before = wait_for_upstream(3'000'000);
    EXPECT_HAS(post("late"), "240");
    // With over 9 MB waiting nothing more is queued. The post succeeds here all the same, and Ann
    // is told by mail that it does not go out.
    EXPECT_TRUE(site.server.read("work/pull.que") == before);
    EXPECT_HAS(site.server.read("users/u0/1/m0/m0.dat"), "is not sent to other news servers");
    EXPECT_EQ(site.fetch("XHDR subject 1-"), "1 whole\n2 linked\n3 late\n");
}

TEST_F(Pull, OfManyNewArticlesOnlyThoseListedAreAskedFor) {
    set_group(80);
    ASSERT_TRUE(site.start());
    line_talk reset = session("GROUP local.test");
    // We are at 80 but upstream ends at 50, so its numbers have started anew. Nothing is fetched,
    // and the position becomes 51, just after its last.
    EXPECT_EQ(reset.say("211 50 1 50 local.test"), "");
    EXPECT_EQ(site.group().upto, 51);

    line_talk talk = session("GROUP local.test");
    // From 51 to 9000 there are far more numbers than the 999 articles, so the server asks for the
    // list instead of trying each. The 50 in that list is below our position and is skipped.
    EXPECT_EQ(talk.say("211 999 1 9000 local.test"), "listgroup");
    std::string numbers = "211 here\n50\n";
    for (int n = 2000; n < 3000; n++) numbers += std::to_string(n) + "\n";
    EXPECT_EQ(talk.say(numbers + "."), "ARTICLE 2000");
    // Each 423 answers the number before. The session ends after 2498, which makes 499 articles,
    // and the next one would go on at 2499.
    for (int n = 2001; n < 2499; n++) ASSERT_EQ(talk.say("423 gone"), "ARTICLE " + std::to_string(n));
    EXPECT_EQ(talk.say("423 gone"), "");

    EXPECT_EQ(site.group().upto, 2499);
}

TEST_F(Pull, RenumberingMakesOurLastArticleUpstreamsLast) {
    ASSERT_TRUE(site.start());
    EXPECT_HAS(site.server.command("cmd_pull_renumber"), "+OK");
    // The first session gives the article the upstream number 700. In the second, upstream jumps
    // to 702, but ours gets 701; a second renumbering would have made it 702.
    for (const int number : {700, 702}) {
        const std::string shown = std::to_string(number);
        line_talk talk = session("GROUP local.test");
        expect_answers(talk, {{"211 1 " + shown + " " + shown + " local.test", "ARTICLE " + shown}, {text(shown), ""}});
    }
    EXPECT_EQ(site.fetch("XHDR subject 1-"), "700 700\n701 702\n");  // it was done once
}

TEST_F(Pull, RepliesThatCameBeforeTheirArticleJoinItsThread) {
    ASSERT_TRUE(site.start());
    line_talk talk = session("GROUP local.test");
    const auto about = [](const std::string& subject, const std::string& id, const std::string& references = "") {
        const std::string line = references.empty() ? "" : "References: " + references + "\n";
        return "220 here\n" + article(subject, "Message-ID: <" + id + "@x>\n" + line) + "\n.";
    };
    const auto reply = [&](const std::string& id, const std::string& references) {
        return about("Re: root", id, references);
    };
    std::string many;
    // So many ids that do not exist stand before the one that does, to see that the last in a long
    // folded header is still found.
    for (int n = 0; n < 200; n++) many += "<gone" + std::to_string(n) + "@x>\n ";
    expect_answers(talk, {{"211 11 1 11 local.test", "ARTICLE 1"},
                          {reply("grandchild", "<root@x>\n <child@x>"), "ARTICLE 2"},
                          {reply("child", "<root@x>"), "ARTICLE 3"},
                          {text("root"), "ARTICLE 4"},
                          {reply("late", many + "<grandchild@x>"), "ARTICLE 5"},
                          {reply("orphan", "<unknown@x> <orphan@x>"), "ARTICLE 6"},
                          {reply("hen", "<egg@x>"), "ARTICLE 7"},
                          {reply("egg", "<hen@x>"), "ARTICLE 8"},
                          {about("Re: tea", "leaf", "<tea@x> <branch@x>"), "ARTICLE 9"},
                          {about("tea", "tea"), "ARTICLE 10"},
                          {about("Re: tea", "branch", "<tea@x>"), "ARTICLE 11"},
                          {about("Re: tea", "plain"), ""}});
    // The threads are put right after the articles have been stored, so the numbers are compared
    // once that has reached the last one.
    ASSERT_TRUE(eventually([&] { return site.group().thread_upto == 11; }));
    // The parent, the thread, the one before and the one after.
    const std::vector<int> expected[] = {{2, 3, 0, 2},  {3, 3, 1, 3},  {0, 3, 2, 4},  {1, 3, 3, 0},
                                         {0, 5, 0, 0},  {0, 6, 0, 7},  {6, 6, 6, 0},  {10, 9, 0, 9},
                                         {0, 9, 8, 10}, {9, 9, 9, 11}, {10, 9, 10, 0}};
    for (int n = 1; n <= 11; n++) {
        const idx_item item = site.item(n);
        // A negative number counts as none here, the same as 0.
        EXPECT_EQ(
            std::vector({std::max(item.reply_to, 0), item.thread_id, std::max(item.prev, 0), std::max(item.next, 0)}),
            expected[n - 1])
            << n;
    }
}
