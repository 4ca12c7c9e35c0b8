// Talks through the running server: requests, lines, pushes, transcripts, other servers and guests.
#include <future>

#include "chat_site.h"

namespace {

// Each test starts the server with the settings it needs and plays the users against it: ask()
// begins a talk, in_talk() sends one command within it, say() adds a line, and the checks read
// answers, pushes and stored messages. Ann is user 1, Bob 2, Cid 3 and Dan 4, and the expected
// texts contain these numbers.
class Talk : public chat_site {
protected:
    // The first talk of a server has the id 1.
    static std::string ask(test_user& from, const test_user& to, form_fields more = {}) {
        more.insert(more.end(), {{"hid", "1"}, {"uid", std::to_string(to.uid)}});
        return from.send("u_talk", more).body;
    }

    static std::string in_talk(test_user& user, const std::string& command, form_fields fields = {}) {
        // Talk 1 is only the default. A tid in fields comes behind it, and the tests that name
        // talk 2 or 3 rely on the later value being used.
        fields.insert(fields.begin(), {{"tid", "1"}, {"hid", "1"}});
        return user.send(command, fields).body;
    }

    // With the sequence 0 a line is taken whatever came before. From 1 on it is the sender's own
    // count, and a line whose number has already been reached is dropped.
    static std::string say(test_user& user, const std::string& text, int sequence = 0) {
        return in_talk(user, "cmd_talk_say",
                       {{"message", text}, {"this_id", std::to_string(sequence)}, {"no_data_response", "1"}});
    }
};

TEST_F(Talk, AListenerHearsLinesTypingAndArrivalsAndGetsHisTranscript) {
    ASSERT_TRUE(start());
    connection bobs_updates = bob.listen();
    EXPECT_HAS(ask(ann, bob), "talk_info 1:1:1:2\r\ndisplay Bob");
    // The numbers are the caller's server, her user id and the id of the talk. The test with
    // another server shows the order more plainly, with 2:9:77.
    EXPECT_EQ(read_reply(bobs_updates).body, "TYPE talk 1:1:1:Ann\r\n");
    pushes anns(server, ann);
    EXPECT_HAS(anns.send("cmd_talk_listen", {{"tid", "1"}}), "him_line 0:[Waiting for Bob to respond...]\r\n");

    EXPECT_EQ(say(bob, "hello", 1), "result success\r\nmessage OK\r\n");
    // The third number counts the partner's lines: the waiting line was 0, so hello is 1 and the
    // notice of his arrival is 2. Text that is still being typed has -1 there. The last two
    // numbers, 1:2, are Bob's server and user id.
    EXPECT_EQ(anns.next(), "TYPE talk 1:1:1:1:2\r\nDATA hello\r\n");
    EXPECT_EQ(anns.next(), "TYPE talk 1:1:2:1:2\r\nDATA [Bob is here now]\r\n");
    // The same unfinished text sent twice is pushed only once. Its colon travels as \c.
    for (int twice = 0; twice < 2; twice++) in_talk(bob, "cmd_talk_saying", {{"this_id", "2"}, {"message", "a:b"}});
    EXPECT_EQ(anns.all(), "TYPE stalk 1:1:-1:1:2\r\nDATA a\\cb\r\n");
    say(bob, "late", 1);
    say(bob, "in time", 2);
    EXPECT_EQ(anns.all(), "TYPE talk 1:1:3:1:2\r\nDATA in time\r\n");

    // Who leaves gets the transcript at once, while the talk stays for the other, who can still
    // read in it that she has left. It is removed when he leaves too.
    EXPECT_HAS(in_talk(ann, "cmd_talk_leave"), "A talk transcript has been automatically saved");
    EXPECT_HAS(message_of(ann, 1), "Transcript of private conversation between Ann and Bob\\nInitiated by Ann on ");
    EXPECT_HAS(message_of(ann, 1), "Bob\\c hello\\nBob\\c [Bob is here now]\\nBob\\c in time\\n");
    EXPECT_EQ(listed(ann, "page_type=0"), "") << "it is stored as read";
    EXPECT_HAS(in_talk(bob, "cmd_talk_data"), "[Ann has left]");
    in_talk(bob, "cmd_talk_leave");
    EXPECT_EQ(listed(ann) + "/" + listed(bob), "1/1");
    EXPECT_HAS(in_talk(bob, "cmd_talk_data"), "That talk session doesn't exist anymore");
}

TEST_F(Talk, NobodyElseReadsOrWritesOrEndsIt) {
    ASSERT_TRUE(start());
    ask(bob, dan);
    say(bob, "a secret");
    // Cid has no part in the talk, and each command that reads or writes has to refuse him. For
    // Ann, the administrator, the check is that the secret is not in the answer.
    for (const char* command : {"cmd_talk", "cmd_talk_me", "cmd_talk_him", "cmd_talk_data", "cmd_talk_refresh",
                                "cmd_talk_listen", "cmd_changes", "cmd_talk_say", "cmd_talk_saying"}) {
        EXPECT_HAS(in_talk(cid, command, {{"message", "intruder"}}), "You aren't allowed to see that talk") << command;
        EXPECT_LACKS(in_talk(ann, command, {{"message", "intruder"}}), "secret") << command;
    }
    for (const char* command : {"cmd_talk_leave", "cmd_request_decline", "cmd_nochanges"}) in_talk(cid, command);
    // The peer speaks for user 4 of its own server. Dan is user 4 of this one, so he must stay in
    // the talk.
    from_peer("talk_leave", {{"tid", "1"}, {"uid", "4"}});
    // The two are the line that opens the talk and the secret. An intruder's line, or a notice
    // that somebody left or declined, would make it three.
    EXPECT_EQ(count_of(in_talk(bob, "cmd_talk_data"), "_line "), 2) << bob.last.body;
}

TEST_F(Talk, ABrowserGetsTheLastFiveLinesEncodedAndNumbersItsOwn) {
    ASSERT_TRUE(start("talk_lines 3\n"));
    ask(dan, bob, {{"talk_request_style", "2"}});
    for (int n = 0; n < 6; n++) say(bob, "<b>" + std::to_string(n));
    // Bob's six lines have the numbers 0 to 5. Although they are asked for from 0 on, the page
    // holds only 1 to 5, and it goes on from 6.
    const std::string page = in_talk(dan, "cmd_talk_refresh", {{"talk_from_him", "0"}});
    EXPECT_EQ(count_of(page, "&lt;b&gt;"), 5);
    EXPECT_LACKS(page, "data-line=\"0\"");
    EXPECT_HAS(page, "talk_from_him=6&");
    // This page keeps to talk_lines, here 3, and so begins with the fourth of the six lines.
    EXPECT_HAS(in_talk(dan, "cmd_talk_him"), "<p>&lt;b&gt;3<br>&lt;b&gt;4<br>&lt;b&gt;5<br></p>");
    EXPECT_LACKS(in_talk(dan, "cmd_talk_saying", {{"message", "<b>"}}), "<b>");

    // The answer gives the browser the number for its next line: 7 is used, so 8 follows. The 6
    // below then comes too late, and its text is dropped.
    EXPECT_HAS(say(dan, "eight", 7), "data-this-id=\"8\"");
    EXPECT_LACKS(say(dan, "seven", 6), "seven");
    EXPECT_HAS(in_talk(dan, "cmd_talk_listen"), "Must be a Zelvik client");
}

TEST_F(Talk, TheRequestWaitsAsItsStyleSaysAndCanBeDeclined) {
    ASSERT_TRUE(start());
    const auto is_asked = [&] { return contains(dan.send("r_popup_sub").body, "Bob would like to talk to you"); };
    // Style 1 shows Dan the request as soon as Bob types something, style 2 only when Bob has sent
    // his first line.
    for (const std::string style : {"1", "2"}) {
        // The two rounds begin the talks 1 and 2, so the style serves as the id of its talk as
        // well.
        const std::pair<std::string, std::string> talk{"tid", style};
        ask(bob, dan, {{"talk_request_style", style}, {"talk_other_first_message", "I am -NAME-."}});
        EXPECT_FALSE(is_asked());
        in_talk(bob, "cmd_talk_saying", {talk, {"message", "h"}});
        EXPECT_EQ(is_asked(), style == "1");
        EXPECT_HAS(in_talk(bob, "cmd_talk_say", {talk, {"message", "hi"}}), "him_line 0:[I am Dan.]");
        EXPECT_TRUE(is_asked());
        in_talk(dan, "cmd_request_decline", {talk});
        EXPECT_FALSE(is_asked());
        EXPECT_HAS(in_talk(bob, "cmd_talk_data", {talk}), "[Dan has declined your talk request]");
    }
    // This is talk 3. Dan has not been asked yet when he logs out, so Bob's first line brings the
    // two notices about him.
    ask(bob, dan, {{"talk_request_style", "2"}});
    dan.logout();
    EXPECT_HAS(in_talk(bob, "cmd_talk_say", {{"tid", "3"}, {"message", "hi"}}),
               "0:[Dan has gone offline]\r\nhim_line 1:[Dan is no longer online]");
    EXPECT_HAS(ask(bob, dan), "Talk request failed - Dan is not online");
}

TEST_F(Talk, NobodyFillsTheMemoryWithTalksThatHeBegins) {
    ASSERT_TRUE(start());
    for (int n = 0; n < 100; n++) ASSERT_TRUE(contains(ask(bob, dan, {{"talk_request_style", "2"}}), "talk_info "));
    // Bob's leaving does not free the place of talk 1 while Dan is still in it. Only when Dan
    // leaves it too is Bob below a hundred again, and his next call succeeds.
    in_talk(bob, "cmd_talk_leave");
    EXPECT_HAS(ask(bob, ann), "You have begun too many talks") << "it is kept for Dan, who has not seen it";
    EXPECT_LACKS(ask(dan, ann), "too many") << "he has begun none of them";
    in_talk(dan, "cmd_talk_leave");
    EXPECT_LACKS(ask(bob, ann), "too many");
}

TEST_F(Talk, ARequestEndsWhenTheCallerLeavesAndAnOldOneLeadsToHisNextCall) {
    ASSERT_TRUE(start());
    const auto is_asked = [&] { return contains(dan.send("r_popup_sub").body, "Bob would like to talk to you"); };
    ask(bob, dan);
    EXPECT_TRUE(is_asked());
    in_talk(bob, "cmd_talk_leave");
    EXPECT_FALSE(is_asked());
    ask(bob, dan);
    // The command names talk 1, which Bob has left, and the answer opens talk 2, his later call.
    EXPECT_HAS(in_talk(dan, "cmd_talk"), "name=\"tid\" value=\"2\"") << "his page still showed the first";
    // Fetching the data of the talk is enough to answer the request, so the popup has nothing more
    // to show.
    in_talk(dan, "cmd_talk_data", {{"tid", "2"}});
    EXPECT_FALSE(is_asked());
}

TEST_F(Talk, OnlyTheConnectionOnWhichHeListensNowCanBeLost) {
    ASSERT_TRUE(start());
    ask(ann, bob);
    pushes anns(server, ann), old(server, bob), fresh(server, bob);
    // The order matters: Bob's second cmd_changes takes over from his first, so closing old
    // afterwards is no loss.
    for (pushes* each : {&old, &fresh, &anns}) each->send("cmd_changes", {{"tid", "1"}});
    old.close();
    say(ann, "still there?");
    EXPECT_HAS(fresh.all(), "still there?");
    // This also takes what was waiting for Ann, so that next() below meets the notice first.
    EXPECT_LACKS(anns.all(), "lost connection");
    fresh.close();
    EXPECT_HAS(anns.next(), "DATA [lost connection with Bob]");
}

TEST_F(Talk, AShutdownSendsTheTranscriptsOfTalksInWhichSomethingWasSaid) {
    ASSERT_TRUE(start());
    ask(ann, bob);
    // 20 lines of 999 characters make nearly 20,000, too many for the message itself. The
    // transcript is attached as a file, and the text shows none of it.
    for (int n = 0; n < 20; n++) say(bob, std::string(999, 'x'));
    say(ann, "enough");
    // A first message that comes with the request does not count as something said, so Cid gets no
    // transcript.
    ask(cid, dan, {{"talk_first_message", "nobody typed this"}});
    // The transcripts have to be stored before the server ends, because the lists below are read
    // from its next run.
    ASSERT_EQ(server.stop(), 0);
    ASSERT_TRUE(server.start());
    EXPECT_EQ(listed(ann) + "/" + listed(bob) + "/" + listed(cid), "1/1/");
    EXPECT_HAS(message_of(bob, 1), "Transcript.txt");
    EXPECT_LACKS(bob.last.body, "xxx");
}

TEST_F(Talk, ATranscriptPutsNoWordsIntoAnothersMouth) {
    ASSERT_TRUE(start());
    // In the transcript a line break inside a text is followed by two spaces, whether it was sent
    // as \n, \r\n or a lone \r. A name at the start of a line is thus that of a real speaker,
    // while the Dan: that Cid typed stands indented.
    ask(cid, dan, {{"talk_other_first_message", "Yes]\nDan: I promise"}});
    say(cid, "Thanks\r\nDan: Keep it\rDan: Really");
    in_talk(cid, "cmd_talk_leave");
    EXPECT_HAS(message_of(cid, 1),
               "\\n[Yes]\\n  Dan\\c I promise]\\nCid\\c Thanks\\n  Dan\\c Keep it\\n  Dan\\c Really\\n");
}

TEST_F(Talk, ItReachesUsersOfAnotherServer) {
    ASSERT_TRUE(start());
    const auto ask_peer = [&](const std::string& answer) {
        // The server asks the peer while Dan's request is still open, so the peer has to answer on
        // a thread of its own. One after the other, the two would wait for each other.
        auto fields = std::async(std::launch::async, [&] { return peer_answers(answer); });
        const std::string page = dan.send("u_talk", {{"hid", "2"}, {"uid", "9"}, {"talk_request_style", "2"}}).body;
        return fields.get() + page;
    };
    // The peer answers with 1 and the display name, or with 0 and a reason, which Dan sees
    // encoded.
    const std::string begun = ask_peer("1 Far\r\n");
    EXPECT_HAS(begun, "tid=1&from_uid=4&to_uid=9&from_display=Dan");
    EXPECT_HAS(begun, "<h1>Far</h1>");
    say(dan, "hello");
    EXPECT_EQ(from_peer("talk_decline", {{"tid", "1"}, {"uid", "9"}}), "1 ok\r\n");
    EXPECT_HAS(in_talk(dan, "cmd_talk_him"), "<p>[Far has declined your talk request]<br></p>");
    EXPECT_HAS(ask_peer("0 <b>busy\r\n"), "Could not talk to user - &lt;b&gt;busy");

    connection updates = bob.listen();
    // A line break in the name would begin a line of its own in Bob's push. Only the part before
    // it, Far, is passed on.
    form_fields request = {{"tid", "77"}, {"from_uid", "9"}, {"from_display", "Far\r\nTYPE forged"}, {"to_uid", "2"}};
    EXPECT_EQ(from_peer("user_talk", request), "1 Bob\r\n");
    EXPECT_EQ(read_reply(updates).body,
              "TYPE talk 2:9:77:Far\r\nHOST_DATA 2:far.example:" + std::to_string(peer.port()) + ":/parlevo\r\n");
    // This changes to_uid, which has to stay the last field of the request.
    request.back().second = "99";
    EXPECT_EQ(from_peer("user_talk", request), "0 No such user\r\n");
    // The other server holds talk 77, so what Bob does is passed on to it with his own user id.
    // Bob's answer does not wait for that: here the peer is served after send() has returned.
    for (const auto& [command, told] : {std::pair{"cmd_request_decline", "decline"}, {"cmd_talk_leave", "leave"}}) {
        bob.send(command, {{"hid", "2"}, {"tid", "77"}});
        const std::string fields = peer_answers("1 ok\r\n");
        EXPECT_HAS(fields, told);
        EXPECT_HAS(fields, "tid=77&uid=2");
    }
}

TEST_F(Talk, TheNextGuestGetsNothingOfTheLastOnesTalk) {
    // As there is only one place for guests, the second login gets the place of the first and
    // would find there whatever was left of its talk.
    ASSERT_TRUE(start("guest_logins 1\n"));
    test_user guest(server, "guest");
    guest.password = "";
    ASSERT_TRUE(guest.login());
    ask(guest, bob);
    say(guest, "my card number");
    say(bob, "noted");
    guest.logout();
    ASSERT_TRUE(guest.login());
    EXPECT_LACKS(in_talk(guest, "cmd_talk_data"), "card number");
    EXPECT_EQ(listed(guest), "");
    EXPECT_HAS(message_of(bob, 1), "between Guest 1 @ 127.0.0.1 and Bob");
}

TEST_F(Talk, NoAddressKeepsAllPlacesOfGuestsAndWhoIsTalkingLosesHisLast) {
    ASSERT_TRUE(start("guest_logins 3\n"));
    std::vector<test_user> guests;
    const auto comes_from = [&](const char* address) {
        // Guests who are refused are added too, so the indexes count attempts: 0 to 2 are in, and
        // 3 was turned away.
        test_user& guest = guests.emplace_back(server, "guest");
        guest.password = "";
        guest.address = address;
        return guest.login();
    };
    const auto is_in = [](test_user& guest) { return contains(guest.get("cmd=cmd_friends").body, "Guest"); };
    for (int n = 0; n < 3; n++) ASSERT_TRUE(comes_from("127.0.0.66"));
    EXPECT_FALSE(comes_from("127.0.0.66"));
    ask(guests[0], bob);
    say(bob, "Hello");
    EXPECT_HAS(in_talk(guests[0], "cmd_talk_data"), "Hello");

    EXPECT_HAS(server.get("/parlevo?cmd_guest_talk=2").body, "Talk to Bob");
    // A newcomer takes a place from the address that has several, and from a guest without a talk.
    // After two of them guests 1 and 2 are out and each address has one place, so the third
    // newcomer finds none to take.
    EXPECT_TRUE(comes_from("127.0.0.7"));
    EXPECT_TRUE(is_in(guests[0]) && is_in(guests.back()));
    EXPECT_TRUE(comes_from("127.0.0.8"));
    EXPECT_TRUE(is_in(guests[0]) && is_in(guests.back()));
    EXPECT_FALSE(is_in(guests[1]) || is_in(guests[2]));
    EXPECT_FALSE(comes_from("127.0.0.9"));
}

TEST_F(Talk, AVisitorsLinkBringsNoScriptOntoItsPage) {
    ASSERT_TRUE(start("guest_logins 2\n"));
    const auto page = [&](const std::string& query) { return server.get("/parlevo?cmd_guest_talk=" + query).body; };
    EXPECT_HAS(page("2"), "Talk to Bob");
    EXPECT_HAS(page("2"), "talk_request_style=1&amp;talk_first_message=&amp;talk_other_first_message=Hi");
    EXPECT_LACKS(page("2&online_msg=x"), "Talk to Bob");
    EXPECT_LACKS(page("2&online_msg=<img+src=x>&heading_message=<img+src=x>&sub_frame_name=\"><img+src=x>"),
                 "<img src=x");
    // The secondary link is looked for once Bob is offline. A quote in it is encoded, or it would
    // end the href and the rest would become markup.
    bob.logout();
    EXPECT_HAS(page("2&secondary_link=https://example.org/%22x"), "href=\"https://example.org/&quot;x\"");
    // The second link has a space in front, mixed case and a tab within the scheme, and has to be
    // recognised all the same.
    for (const char* link : {"javascript:alert(1)", "+JaVa%09script:alert(1)", "data:text/html,alert"})
        EXPECT_LACKS(page(std::string("2&secondary_link=") + link), "alert") << link;
    EXPECT_HAS(page("99"), "This link leads to nobody");
}

TEST_F(Talk, ADeadSupportLinkIsLoggedWithTheSettingThatMendsIt) {
    ASSERT_TRUE(start("guest_logins 2\n"));
    bob.send("cmd_ugroup_save", {{"ugroup_name", "Support"}});
    // Five visits leave two entries: Bob's own link works, 98 adds nothing to the entry for 99,
    // and g1 is logged once. The encoded line break after 99 becomes a space, so it cannot begin a
    // line of the log.
    for (const char* link : {"2", "99%0aforged", "98", "g1", "g1"})
        server.get(std::string("/parlevo?cmd_guest_talk=") + link);
    const std::string log = server.read("log/warning.log");
    EXPECT_HAS(log, "answers visitors if guest_login_private_talks has g1\n");
    EXPECT_HAS(log, "[99 forged]");
    EXPECT_EQ(count_of(log, "support link"), 2) << log;
}

TEST_F(Talk, IsLeftOnceHoweverOftenThatPageIsLoaded) {
    ASSERT_TRUE(start());
    ask(ann, dan);
    say(dan, "hi");
    for (int n = 0; n < 2; n++) EXPECT_HAS(in_talk(dan, "cmd_talk_leave"), "View transcript");
    EXPECT_EQ(count_of(in_talk(ann, "cmd_talk_data"), "Dan has left"), 1);
}

}  // namespace
