// Chat rooms through the running server: who hears and sees which line, moderation, invitations and the room's form.
#include "chat_site.h"

namespace {

// Room 1 is Ann's, public, and everybody may write.
class Room : public chat_site {
protected:
    // The defaults go in front of the caller's options, so a field may occur twice, and tests rely
    // on the later one counting: with {"title", "A:B"} the room is called A:B, and an empty
    // "defaultpost" takes the right to write away. Nothing else may be created before this, as the
    // rest of the tests takes the room to be gid 1.
    [[nodiscard]] bool open_room(form_fields options = {}, const std::string& settings = "") {
        options.insert(options.begin(), {{"title", "Lounge"}, {"defaultpost", "on"}, {"intro", "Be kind"}});
        return start(settings) && contains(ann.send("r_newchat", options).body, "\ngid 1\r");
    }

    // Here too the fixed fields stand first, so that a caller's own "hid" (the invited user's
    // server, say) comes later and wins over the "1".
    static std::string in_room(test_user& user, const std::string& command, form_fields fields = {}) {
        fields.insert(fields.begin(), {{"gid", "1"}, {"hid", "1"}});
        return user.send(command, fields).body;
    }

    // A desktop client that sends is_chat_listening gets the short "message OK" back and hears the
    // line itself by push. Without the field the answer carries the room's data, as the last test
    // in this file shows.
    static std::string say(test_user& user, const std::string& text, form_fields more = {}) {
        more.insert(more.end(), {{"message", text}, {"is_chat_listening", "1"}});
        return in_room(user, "cmd_chat_say", more);
    }

    // The answer has been read when this returns, so the user is in the room by then. His own
    // arrival is pushed behind it and still waits in the connection; a test that compares pushes
    // exactly must take it out first. The result refers to the user, who has to outlive it.
    pushes listen(const test_user& user) {
        pushes held(server, user);
        EXPECT_HAS(held.send("cmd_changes", {{"gid", "1"}}), "result success");
        return held;
    }

    // The dot in the pattern stands for the backslash of "\c", which is how a colon is sent:
    // "9\c05 am" becomes TIME. One time is looked for, so the lines given should hold a single
    // one.
    static std::string without_time(const std::string& lines) {
        const std::optional<std::string> time = match_of(lines, "[0-9]+.c[0-9]+ [ap]m");
        return time ? str_replace(lines, *time, "TIME") : lines;
    }
};

TEST_F(Room, ListenersHearArrivalsLinesAndDepartures) {
    ASSERT_TRUE(open_room());
    pushes bobs(server, bob);
    EXPECT_EQ(bobs.send("cmd_changes", {{"gid", "1"}, {"first_time", "1"}}),
              "result success\r\nintro Be kind\r\nchat_info 0:0:0:1:5242880:0\r\nuseri 0:1:2:bob:Bob\r\n");
    // Whoever enters hears his own arrival as well, after the answer.
    EXPECT_EQ(bobs.next(), "TYPE enters 1:1\r\nDATA 1:2:bob:Bob\r\n");
    pushes cids = listen(cid);
    EXPECT_EQ(bobs.next(), "TYPE enters 1:1\r\nDATA 1:3:cid:Cid\r\n");

    EXPECT_EQ(say(cid, "hello"), "result success\r\nmessage OK\r\n");
    EXPECT_EQ(without_time(bobs.next()),
              "TYPE addline 1:1\r\nmsg_info 1:0:0:0:0:0::TIME\r\nmsg_from 1:3:cid:Cid\r\nmessage hello\r\n");
    in_room(cid, "cmd_chat_idle", {{"cmd_chat_idle", "90"}});
    EXPECT_EQ(bobs.next(), "TYPE chat_idle 1:1:90\r\nDATA 1:3:cid:Cid\r\n");

    // Takes Cid's own arrival and his line out of the way, so that the next push can be nothing
    // but Bob's departure.
    cids.all();
    bobs.close();
    // Closing the connection was all that Bob did. Reading the push waits until the server has
    // noticed it; asking for the transcript straight after close() could be too early.
    EXPECT_EQ(cids.next(), "TYPE exits 1:1\r\nDATA 1:2:bob:Bob\r\n");
    EXPECT_HAS(message_of(bob, 1), "Transcript of chat room session for Lounge");
    EXPECT_HAS(bob.last.body, "hello");
}

TEST_F(Room, AProxysConnectionEndsWithTheAnswerAndIsNeverPushedTo) {
    ASSERT_TRUE(open_room());
    // Opens talk 1 between Ann and Bob, which the subscription with "tid" below needs.
    ann.send("u_talk", {{"hid", "1"}, {"uid", "2"}});
    const std::pair<form_fields, const char*> subscriptions[] = {
        {{{"cmd", "cmd_updates"}}, "\r\nlisten none\r\n"},
        {{{"cmd", "cmd_changes"}, {"gid", "1"}}, "\r\nuseri 0:1:2:bob:Bob\r\n"},
        {{{"cmd", "cmd_changes"}, {"tid", "1"}}, "\r\nme_saying \r\n"},
    };
    for (const char* says_so : {"X-Forwarded-For: 10.0.0.1", "Forwarded: for=10.0.0.1", "Via: 1.1 proxy"}) {
        // Each entry is copied, since the fields are extended for the request and the table is
        // used again for the next header.
        for (auto [fields, answer] : subscriptions) {
            fields.insert(fields.end(), {{"tok", bob.token}, {"v1", bob.version}, {"zelvik_listen", "true"}});
            connection shared = connection::to(server.port);
            shared.send(post_request("/parlevo", form_text(fields),
                                     std::string("Connection: keep-alive\r\nPragma: no-cache\r\n") + says_so + "\r\n"));
            const http_reply reply = read_reply(shared);
            EXPECT_HAS(reply.body, answer) << says_so;
            EXPECT_EQ(reply.header("Connection"), "close");
            // The request asked for keep-alive and for pushes, yet nothing may follow the answer:
            // a connection that a proxy shares among users could carry Bob's pushes to somebody
            // else.
            EXPECT_EQ(shared.read_all(), "");
        }
    }
}

TEST_F(Room, OlderClientsGetTheLinesThatTheyKnow) {
    ASSERT_TRUE(open_room());
    // The version goes out with each command, so it has to be set before the first one for the
    // server to choose the old format.
    bob.version = "2.3f";
    cid.version = "2.1g";
    pushes bobs(server, bob), cids(server, cid);
    EXPECT_HAS(bobs.send("cmd_changes", {{"gid", "1"}}), "\r\nuseri 1:2:0:Bob\r\n");
    EXPECT_HAS(cids.send("cmd_changes", {{"gid", "1"}}), "\r\nuser 1:3:Cid:\r\nuser 1:2:Bob:\r\n");
    // Bob came first, so Cid hears of his own arrival alone. Bob's connection holds both arrivals,
    // which the next line discards.
    EXPECT_EQ(cids.all(), "TYPE enters 1:1\r\nDATA 1:3:Cid\r\n");
    bobs.all();
    // "sendto" is the recipient's server and user number with an underscore between: 1_2 is Bob.
    // The colon in the text shows the escape, "a:b" being sent as "a\cb".
    say(cid, "a:b", {{"sendto", "1_2"}});
    const std::string line = "TYPE addline 1:1\r\nDATA 1:TIME - a\\cb\r\nFROM 1:3:Cid\r\nPRIVATE ";
    // The old format names the recipient to the recipient and tells the author just TRUE.
    EXPECT_EQ(without_time(bobs.all()), line + "Bob\r\n");
    EXPECT_EQ(without_time(cids.all()), line + "TRUE\r\n");
    in_room(cid, "cmd_chat_idle", {{"cmd_chat_idle", "0"}});
    EXPECT_EQ(bobs.all(), "TYPE chat_idle 1:1\r\nDATA 1:3:0:Cid\r\n");
    EXPECT_HAS(in_room(bob, "cmd_chat_data"), "\r\nline 1:1:3:Cid:");
}

TEST_F(Room, APrivateLineIsForAuthorAndRecipientOnEveryRoad) {
    ASSERT_TRUE(open_room({}, "direct_discussion_group_access true\n"));
    pushes anns = listen(ann), bobs = listen(bob), cids = listen(cid);
    // Dan enters before anything is said, so that the transcript he gets on leaving covers all
    // three lines.
    in_room(dan, "chat_list");
    cid.upload("cmd_chat_say", {{"gid", "1"}, {"message", "psst"}, {"sendto", "1_2"}},
               {{"attach", "psst.txt", "text/plain", "for Bob"}});
    // No user has server number 0. Such a line must still count as a whisper and not fall back to
    // being said aloud; Cid, its author, sees it, which makes two for him below.
    say(cid, "psst, nobody", {{"sendto", "0_2"}});
    say(cid, "aloud");

    // The numbers after msg_info are the line's number, whether it waits for a moderator, whether
    // it is private, two for encrypted and signed, and whether a file hangs on it, followed by the
    // file's name.
    EXPECT_HAS(bobs.all(), "msg_info 1:0:1:0:0:1:psst.txt:");
    EXPECT_EQ(count_of(cids.all(), "message psst"), 2);
    EXPECT_LACKS(anns.all(), "psst");
    EXPECT_HAS(in_room(bob, "cmd_chat_data"), "message psst\r");
    EXPECT_LACKS(in_room(ann, "cmd_chat_data"), "psst");
    // Dan is in the room and may read it, so what keeps the whisper from him is the check on the
    // line itself, which each of these commands has to make.
    for (const char* command : {"cmd_chat_items", "cmd_chat_refresh", "group_items", "cmd_chat_files"})
        EXPECT_LACKS(in_room(dan, command), "psst") << command;
    EXPECT_LACKS(server.get("/forums/1").body, "psst");
    EXPECT_LACKS(server.get("/files/1/1/psst.txt").body, "for Bob");
    in_room(dan, "cmd_chat_leave");
    // "aloud" proves that the transcript did get the room's lines, so the missing whisper means
    // something.
    EXPECT_HAS(message_of(dan, 1), "aloud");
    EXPECT_LACKS(dan.last.body, "psst");
}

TEST_F(Room, ASmallPictureStandsAmongTheLinesIfItsNameOrTypeTellsOfOne) {
    ASSERT_TRUE(open_room());
    // The last ending counts, in either case of letters, and either the name or the type is
    // enough. An SVG is left as a link although its type begins with image/, as such a file can
    // contain script.
    const std::tuple<const char*, const char*, bool> files[] = {
        {"our.plan.PNG", "image/png", true},
        {"by_a_script.jpg", "application/octet-stream", true},
        {"without_ending", "image/webp", true},
        {"drawing.svg", "image/svg+xml", false},
    };
    for (const auto& [name, type, is_shown] : files) {
        cid.upload("cmd_chat_say", {{"gid", "1"}}, {{"attach", name, type, "a picture"}});
        EXPECT_EQ(contains(in_room(dan, "cmd_chat_items"), "alt=\"" + std::string(name)), is_shown) << name;
    }
}

TEST_F(Room, AWhisperedFileIsNoneOfTheRoomsOwners) {
    ASSERT_TRUE(open_room());
    const form_fields owns_a_room = {{"title", "Bobs"}, {"defaultpost", "on"}, {"ispersistent", "on"}};
    ASSERT_TRUE(contains(bob.send("r_newchat", owns_a_room).body, "\ngid 2\r"));
    const form_fields in_bobs = {{"gid", "2"}, {"fid", "1"}, {"mid", "1"}};
    cid.upload("cmd_chat_say", {{"gid", "2"}, {"message", "psst"}, {"sendto", "1_4"}},
               {{"attach", "a.txt", "text/plain", "for Dan"}});
    for (test_user* other : {&bob, &ann}) {  // ann is the administrator
        EXPECT_HAS(other->send("cmd_read_file", in_bobs).body, "You don't have permission to view");
        EXPECT_HAS(other->send("cmd_delete_file", in_bobs).body, "You aren't allowed to delete");
        // To those whom the whisper does not concern, deleting is answered as if there were no
        // such line, not with a lack of permission.
        EXPECT_HAS(other->send("chat_delete", in_bobs).body, "That message no longer exists");
    }
    for (test_user* party : {&cid, &dan}) EXPECT_EQ(party->send("cmd_read_file", in_bobs).body, "for Dan");
    // Has to come last, since it takes the file away that the others ask for. The recipient may
    // delete it, not just the author.
    EXPECT_HAS(dan.send("cmd_delete_file", in_bobs).body, "successfully deleted");
}

TEST_F(Room, TheNextGuestGetsNoneOfTheLastOnesWhispers) {
    ASSERT_TRUE(open_room({}, "guest_logins 1\n"));
    test_user guest(server, "guest");
    guest.password = "";
    ASSERT_TRUE(guest.login());
    // The uid is known only after the login, so this can't be moved up.
    const form_fields to_guest{{"sendto", "1_" + std::to_string(guest.uid)}};
    guest.upload("cmd_chat_say", {{"gid", "1"}, {"message", "psst, Bob"}, {"sendto", "1_2"}},
                 {{"attach", "a.txt", "text/plain", "for Bob"}});
    say(bob, "psst, guest", to_guest);
    // Makes sure that the guest saw both whispers, the one he wrote and the one he got; otherwise
    // their absence later would prove nothing.
    ASSERT_EQ(count_of(in_room(guest, "cmd_chat_items"), "psst"), 2) << guest.last.body;
    guest.logout();

    // Waits for the clock's next whole second. The next guest has the same uid, so time is what
    // separates him from the last one, and within one second a login and an older line could not
    // be told apart.
    eventually([said = time(nullptr)] { return time(nullptr) > said; });
    ASSERT_TRUE(guest.login());
    say(bob, "for the new one", to_guest);
    EXPECT_LACKS(in_room(guest, "cmd_chat_items"), "psst");
    EXPECT_HAS(guest.last.body, "for the new one");
    // The uid that wrote the line is not enough for the new guest, while Bob, the recipient, keeps
    // his access.
    EXPECT_HAS(in_room(guest, "cmd_read_file", {{"fid", "1"}}), "You don't have permission to view");
    EXPECT_HAS(in_room(bob, "cmd_read_file", {{"fid", "1"}}), "for Bob");
}

TEST_F(Room, AnAcceptedLineComesToAllWithItsFileAndABanEndsThePushes) {
    ASSERT_TRUE(open_room({{"ismoderated", "on"}}));
    pushes anns = listen(ann), bobs = listen(bob), cids = listen(cid);
    // User 0 in "1_0" is no recipient: the line is not private, as the third number below shows,
    // but waits for a moderator, which is the second.
    cid.upload("cmd_chat_say", {{"gid", "1"}, {"message", "look"}, {"sendto", "1_0"}},
               {{"attach", "a.txt", "text/plain", "the file"}});
    EXPECT_HAS(anns.all(), "msg_info 1:1:0:0:0:1:a.txt:");
    EXPECT_HAS(cids.all(), "msg_info 1:1:0:0:0:1:a.txt:");
    EXPECT_LACKS(bobs.all(), "look");
    EXPECT_LACKS(in_room(dan, "cmd_chat_items"), "look");
    EXPECT_HAS(in_room(cid, "chat_accept", {{"mid", "1"}}), "You do not have permission to moderate");
    // The refresh can accept lines too, so it needs the same check for the moderator's right as
    // chat_accept.
    EXPECT_LACKS(in_room(dan, "cmd_chat_refresh", {{"accept_mid0", "1"}}), "look");

    EXPECT_HAS(in_room(ann, "chat_accept", {{"mid", "1"}}), "result success");
    // Accepting gives the line a new number at the end, here 2 instead of 1, so that listeners who
    // have passed 1 still get it. The old number is gone, hence the failure of the second attempt.
    EXPECT_HAS(bobs.all(), "msg_info 2:0:0:0:0:1:a.txt:");
    EXPECT_HAS(in_room(ann, "chat_accept", {{"mid", "1"}}), "That message no longer exists");
    const auto link = match_of(in_room(dan, "cmd_chat_items"), "class=\"attachment\" href=\"([^\"]+)");
    ASSERT_TRUE(link) << dan.last.body;
    // The link is taken from HTML, where & is written as &amp;, and has to be turned back before
    // it is requested.
    EXPECT_EQ(dan.visit(str_replace(*link, "&amp;", "&")).body, "the file");

    say(cid, "rubbish");
    in_room(ann, "chat_delete", {{"mid", "3"}});
    EXPECT_LACKS(in_room(cid, "cmd_chat_data"), "rubbish");

    in_room(ann, "group_ban_user", {{"user_hid", "1"}, {"user_uid", "2"}});
    say(ann, "he is gone");
    // The connection still answers commands after the ban, which is what all() relies on; just the
    // pushes to it end.
    EXPECT_LACKS(bobs.all(), "he is gone");
    EXPECT_LACKS(in_room(ann, "cmd_chat_data"), ":bob:Bob");
}

TEST_F(Room, AnAcceptedLineKeepsItsPlace) {
    ASSERT_TRUE(open_room());
    say(cid, "yes, I agree");
    say(ann, "May Bob have your car?");
    in_room(ann, "chat_accept", {{"mid", "1"}});
    const std::string lines = in_room(bob, "cmd_chat_data");
    EXPECT_LT(lines.find("message yes"), lines.find("message May")) << lines;
}

TEST_F(Room, NoArticlesCommandPutsAnythingElseIntoARoom) {
    ASSERT_TRUE(open_room({{"isencrypted", "on"}}));
    EXPECT_HAS(in_room(cid, "r_post", {{"subject", "plain"}}), "Only encrypted and signed messages are permitted");

    // Cid takes the article from a group of his own, so a refusal can't come from a lack of rights
    // at the source.
    const form_fields group = {{"title", "Cids"}, {"defaultpost", "on"}, {"days", "9"}};
    ASSERT_TRUE(contains(cid.send("r_newgroup", group).body, "result success"));
    bob.send("r_post", {{"gid", "2"}, {"subject", "Nice weather"}, {"message", "Is it not?"}});
    const form_fields move = {{"from_gid", "2"}, {"from_n", "1"}, {"to_gid", "1"}};
    EXPECT_HAS(cid.send("cmd_move_article", move).body, "destination forum does not exist");
}

TEST_F(Room, ARefreshAcceptsOnlyWhatWaitsAndNoMoreThanAPageShows) {
    ASSERT_TRUE(open_room({{"ismoderated", "on"}}));
    say(ann, "aloud");
    say(cid, "first");
    say(cid, "second");
    form_fields listed;
    // Ann's line is 1 and waits for nobody; Cid's are 2 and 3 and wait. The list has 201 entries:
    // first 1, then 199 times 2, and at last 3, which is one beyond the 200 that are looked at.
    for (int k = 0; k <= 200; k++)
        listed.emplace_back("accept_mid" + std::to_string(k), k == 0 ? "1" : k == 200 ? "3" : "2");
    in_room(ann, "cmd_chat_refresh", listed);
    const std::string lines = in_room(ann, "cmd_chat_data");
    for (const char* line : {"msg_info 1:0:", "msg_info 3:1:", "msg_info 4:0:"}) EXPECT_HAS(lines, line);
    EXPECT_EQ(count_of(lines, "msg_info"), 3);
}

TEST_F(Room, WhatIsSaidBecomesAtMostFiveLines) {
    ASSERT_TRUE(open_room());
    pushes bobs = listen(bob);
    bobs.all();
    // A line takes 212 characters, so 1500 would need eight; five are made and the rest is
    // dropped. In the second text the blank lines don't count and the 6 is left out. Blank text is
    // a success that says nothing.
    const std::pair<std::string, int> cases[] = {
        {std::string(1500, 'x'), 5}, {"1\n \n2\r\n\r\n3\n4\n5\n6", 5}, {" \r\n\t\n", 0}, {"", 0}};
    for (const auto& [text, lines] : cases) {
        EXPECT_HAS(say(cid, text), "result success");
        EXPECT_EQ(count_of(bobs.all(), "TYPE addline"), lines) << text;
    }
    // Ten lines have been said, five of x and then 1 to 5. The last eight are listed, which leaves
    // three of x, each exactly 212 long.
    EXPECT_EQ(count_of(in_room(bob, "cmd_chat_data"), "message " + std::string(212, 'x') + "\r"), 3) << "8 are listed";
    cid.upload("cmd_chat_say", {{"gid", "1"}}, {{"attach", "a.txt", "text/plain", "ab"}});
    // A file of two bytes without a text makes no line; one of three does.
    EXPECT_LACKS(bobs.all(), "addline");
    cid.upload("cmd_chat_say", {{"gid", "1"}}, {{"attach", "a.txt", "text/plain", "abc"}});
    EXPECT_HAS(bobs.all(), ":1:a.txt:");
}

TEST_F(Room, ABrowserMissesNoLineAndSeesNoneFromLongBeforeItCame) {
    ASSERT_TRUE(open_room({}, "chat_messages_from 0\nchat_reject_words casino\n"));
    say(cid, "before");
    EXPECT_LACKS(in_room(dan, "cmd_chat_items"), "before");
    EXPECT_HAS(dan.last.body, "chat_from=2&");
    for (int n = 0; n < 12; n++) say(cid, std::string(200, '<'));
    const std::string whole_line = str_replace(std::string(200, '<'), "<", "&lt;");
    EXPECT_EQ(count_of(in_room(dan, "cmd_chat_refresh", {{"chat_from", "2"}}), whole_line), 8);
    // An ordinary refresh shows the last eight; catch_up asks for all since chat_from, so that a
    // page which fell behind has no gap.
    EXPECT_EQ(count_of(in_room(dan, "cmd_chat_refresh", {{"chat_from", "2"}, {"catch_up", "1"}}), whole_line), 12);
    // 14 is one past the last line: nothing to show, and the number stays where it is.
    EXPECT_LACKS(in_room(dan, "cmd_chat_refresh", {{"chat_from", "14"}}), "data-line");
    EXPECT_HAS(dan.last.body, "chat_from=14&");

    EXPECT_HAS(say(dan, "the casino"), "note bad");
    // The refused text comes back in the input field, so that he needn't type it again.
    EXPECT_HAS(dan.last.body, "the casino</textarea>");
}

TEST_F(Room, APageThatWasAsleepIsToldOfTheLinesThatItDoesNotGet) {
    ASSERT_TRUE(open_room({}, "chat_messages_from 0\n"));
    // He has to be out before the line is said, for then it counts as from before he came and is
    // not shown. The refresh brings him in again.
    const auto after_sleep = [&](const std::string& from, const form_fields& whisper) {
        in_room(dan, "cmd_chat_leave");  // as it does by its silence
        say(cid, "meanwhile", whisper);
        return in_room(dan, "cmd_chat_refresh", {{"chat_from", from}, {"catch_up", "1"}});
    };
    EXPECT_LACKS(in_room(dan, "cmd_chat_items"), "lines are missing");
    EXPECT_LACKS(after_sleep("1", {{"sendto", "1_2"}}), "lines are missing") << "it was not for him";
    const std::string page = after_sleep("2", {});
    EXPECT_HAS(page, "lines are missing");
    EXPECT_LACKS(page, "meanwhile");
    EXPECT_LACKS(in_room(dan, "cmd_chat_refresh", {{"chat_from", "3"}, {"catch_up", "1"}}), "lines are missing");
}

TEST_F(Room, TheMenuCountsTheLinesThatItWouldStillShowHim) {
    ASSERT_TRUE(open_room());
    const auto has_new = [&](const std::string& count) {
        return contains(dan.send("quick_menu").body, "<span class=\"news\">" + count + "<");
    };
    say(cid, "before");
    in_room(dan, "cmd_chat_items");
    in_room(dan, "cmd_chat_leave");
    say(cid, "hello");
    say(cid, "psst", {{"sendto", "1_1"}});
    // "before" he has seen and the whisper is for Ann, which leaves "hello".
    EXPECT_TRUE(has_new("1"));
    for (int n = 0; n < 12; n++) say(cid, "again");
    // Thirteen lines are new to him, but the room would show him the last eight, so the menu
    // promises no more.
    EXPECT_TRUE(has_new("8"));
    server.set("chat_messages_from 0\n");
    ASSERT_TRUE(server.reload());
    EXPECT_FALSE(has_new(""));
}

TEST_F(Room, WhoeverHasBeenInAnEmptyRoomIsToldOfItsFirstLines) {
    ASSERT_TRUE(open_room());
    // He enters and leaves while the room has no line at all, so there is no last line seen to
    // count from. That he was there has to be enough for the first line to be news.
    in_room(dan, "chat_list");
    dan.send("r_popup_sub");
    in_room(dan, "cmd_chat_leave");
    say(cid, "hello");
    EXPECT_HAS(dan.send("r_popup_sub").body, "data-articles");
    EXPECT_HAS(dan.send("quick_menu").body, "<span class=\"news\">1<");
}

TEST_F(Room, ATriedAgainLineIsSaidOnceAndARefusedOneIsNotTakenForSaid) {
    ASSERT_TRUE(open_room({}, "chat_reject_words casino\n"));
    // The mark tells a repeated request from a repeated text: "one" with 7 twice is one line,
    // "one" with 8 is another. The expected refusal is read from the text itself.
    for (const auto& [text, mark] : {std::pair("one", "7"), {"one", "7"}, {"one", "8"}, {"a casino", "9"}})
        EXPECT_EQ(contains(say(dan, text, {{"mark", mark}}), "note bad"), contains(text, "casino"));
    // The refused line's mark must not be remembered as said, or a second try would look like a
    // success.
    EXPECT_HAS(say(dan, "a casino", {{"mark", "9"}}), "note bad");
    EXPECT_EQ(count_of(in_room(cid, "cmd_chat_data"), "message one\r"), 2);

    ann.send("u_talk", {{"hid", "1"}, {"uid", "4"}});
    for (const char* mark : {"17", "17", "18"})
        dan.send("cmd_talk_say", {{"tid", "1"}, {"this_id", "-1"}, {"message", "two"}, {"mark", mark}});
    EXPECT_EQ(count_of(ann.send("cmd_talk_data", {{"tid", "1"}}).body, "two"), 2);
    // Mark 8 was the room's last accepted one. The marks 17 and 18 of the talk in between must not
    // have displaced it, or the line would be said a third time.
    say(dan, "one", {{"mark", "8"}});  // he has both open
    EXPECT_EQ(count_of(in_room(cid, "cmd_chat_data"), "message one\r"), 2);
}

TEST_F(Room, TheMarkInTheRoomWinsOverTheIgnoreList) {
    ASSERT_TRUE(open_room());
    in_room(dan, "chat_list");
    say(bob, "from Bob");
    say(cid, "from Cid");
    dan.send("u_ignore_add", {{"hid", "1"}, {"uid", "2"}});
    EXPECT_LACKS(in_room(dan, "cmd_chat_items"), "from Bob");
    EXPECT_HAS(dan.last.body, "from Cid");
    // The ignore list hides Bob and says nothing of Cid; the marks set in the room reverse both,
    // also for lines said earlier and, below, for the transcript.
    in_room(dan, "cmd_stop_ignore", {{"uid", "2"}});
    in_room(dan, "cmd_start_ignore", {{"uid", "3"}});
    EXPECT_HAS(in_room(dan, "cmd_chat_items"), "from Bob");
    EXPECT_LACKS(dan.last.body, "from Cid");
    in_room(dan, "cmd_chat_leave");
    EXPECT_HAS(message_of(dan, 1), "from Bob");
    EXPECT_LACKS(dan.last.body, "from Cid");
}

TEST_F(Room, EachRefusalHasItsReason) {
    ASSERT_TRUE(open_room({{"defaultpost", ""}}, "max_users_per_chat_room 2\nchat_show_users 2\n"));
    EXPECT_HAS(say(bob, "may I?"), "You aren't allowed to post");
    EXPECT_LACKS(in_room(bob, "cmd_chat_data"), "useri");
    // Bob counts as present although his own answer names nobody under this setting. With Ann that
    // makes two, so Dan would be the third.
    EXPECT_EQ(count_of(in_room(ann, "cmd_chat_data"), "useri"), 2);
    EXPECT_HAS(in_room(dan, "chat_list"), "Only 2 users are allowed");
    // The limit stops newcomers, not somebody who is already in.
    EXPECT_HAS(in_room(bob, "cmd_chat_data"), "result success");

    pushes bobs = listen(bob);
    // With a gid in the fields, r_newchat changes the existing room. Becoming private shuts Bob
    // out at once, although his connection is still open.
    in_room(ann, "r_newchat", {{"title", "Lounge"}, {"isprivate", "on"}});
    say(ann, "among ourselves");
    EXPECT_EQ(bobs.all(), "");
    bobs.send("cmd_nochanges", {{"gid", "1"}});
    EXPECT_EQ(count_of(in_room(ann, "cmd_chat_data"), "useri"), 1);
    // Every command that can touch a room has to refuse by itself; a new one belongs in this list.
    for (const char* command :
         {"chat_list", "cmd_chat_items", "cmd_chat_refresh", "cmd_chat_data", "cmd_changes", "cmd_chat_say",
          "cmd_chat_menu", "cmd_chat_users", "cmd_chat_idle", "chat_invite", "web_chat_invite", "chat_delete"})
        EXPECT_HAS(in_room(cid, command), "You aren't allowed to enter that chat room") << command;
    EXPECT_HAS(in_room(cid, "cmd_chat_config"), "You aren't allowed to modify");
    EXPECT_HAS(in_room(cid, "r_newchat", {{"title", "Mine"}}), "You don't have permission to modify");
}

TEST_F(Room, AnEncryptedOneIsOnlyForClientsWithACertificate) {
    ASSERT_TRUE(open_room({{"isencrypted", "on"}}));
    EXPECT_HAS(in_room(dan, "chat_list"), "You need to use the Windows client");
    cid.version = "2.3f";
    EXPECT_HAS(in_room(cid, "cmd_changes"), "You need version 2.4c or later");
    // Bob's version would do, but he has no certificate yet, which is answered by a request for
    // encryption and not by a refusal.
    EXPECT_EQ(count_of(in_room(bob, "cmd_changes"), "need_encryption"), 1);

    bob.send("set_my_certificate", {{"certificate", "KEY"}});
    pushes bobs = listen(bob);
    EXPECT_HAS(say(bob, "plain", {{"is_encrypted", "1"}}), "Only encrypted and signed messages");
    // 5000 characters are too many, while the test of the listener who does not read sends 4999.
    // An encrypted text can't be cut into lines like a plain one, so it is refused as a whole.
    EXPECT_HAS(say(bob, std::string(5000, 'C'), {{"is_encrypted", "1"}, {"is_signed", "1"}}), "result failure");
    say(bob, "CIPHER\nTEXT", {{"is_encrypted", "1"}, {"is_signed", "1"}});
    const std::string pushed = bobs.all();
    // One line, though the text has a line break: cutting it there would make it unreadable. The
    // break is sent as \n.
    EXPECT_EQ(count_of(pushed, "msg_info 1:0:0:1:1:0:"), 1);
    EXPECT_HAS(pushed, "message CIPHER\\nTEXT");

    // The server holds nothing but encrypted text, so the transcript has to come from the client
    // that could read it.
    in_room(bob, "save_chat_transcript", {{"msg", "as the client read it"}, {"att", "all of it"}});
    EXPECT_HAS(message_of(bob, 1), "as the client read it");
    EXPECT_HAS(bob.last.body, "Transcript.txt");
}

TEST_F(Room, AnOldConnectionsEndThrowsNobodyOut) {
    ASSERT_TRUE(open_room());
    pushes cids = listen(cid), old = listen(bob), fresh = listen(bob);
    old.close();
    say(cid, "still there?");
    EXPECT_HAS(fresh.all(), "still there?");
    // Bob is present as long as one of his connections listens. Only when the fresh one gives up
    // the room, below, is he gone.
    EXPECT_LACKS(cids.all(), "exits");
    EXPECT_EQ(fresh.send("cmd_nochanges", {{"gid", "1"}}), "");
    EXPECT_HAS(cids.all(), "TYPE exits");
}

TEST_F(Room, WhatIsSaidComesBehindTheFileThatAListenerFetches) {
    ASSERT_TRUE(open_room());
    std::string file;
    // About 2.3 million bytes that don't repeat at short distance, so a push that slipped into the
    // file or a piece out of place is noticed. It is large enough for lines to be said while it is
    // under way.
    for (int i = 0; i < 400'000; i++) file += std::to_string(i);
    server.write("im_setup.exe", file);
    pushes bobs = listen(bob);
    say(cid, "hello");
    bobs.all();
    // Uses cid from its own thread, so the rest of the test must leave cid alone. It stops and is
    // joined when it goes out of scope, and until then keeps talking, so the ten lines awaited
    // below are sure to come.
    const std::jthread speaker([&](const std::stop_token& stop) {
        for (int n = 1; !stop.stop_requested(); n++) say(cid, "line " + std::to_string(n));
    });
    // Compared inside EXPECT_TRUE to keep megabytes out of the output on failure. Pushes that
    // arrive before a file are kept by fetch() for next().
    for (int i = 0; i < 5; i++) EXPECT_TRUE(bobs.fetch("/files/im_setup.exe") == file);
    for (int n = 1; n <= 10; n++) EXPECT_HAS(bobs.next(), "\r\nmessage line " + std::to_string(n) + "\r\n");
}

TEST_F(Room, AListenerWhoDoesNotReadIsDropped) {
    // Encrypted, because a plain text would be cut down to five short lines, whereas 4999
    // characters go out whole.
    ASSERT_TRUE(open_room({{"isencrypted", "on"}}, "max_tcp_data_size 50KB\n"));
    for (test_user* each : {&bob, &cid}) each->send("set_my_certificate", {{"certificate", "KEY"}});
    // Listens and is not read from again, so what is pushed to it piles up.
    const pushes deaf = listen(bob);
    // A round is some 250,000 characters, about five times the limit set. The system's own socket
    // buffers take some of it first, so rounds are repeated until Bob is no longer among the
    // users. The high chat_from keeps the answer free of lines.
    EXPECT_TRUE(eventually(
        [&] {
            for (int n = 0; n < 50; n++) say(cid, std::string(4999, ':'), {{"is_encrypted", "1"}, {"is_signed", "1"}});
            return !contains(in_room(cid, "cmd_chat_data", {{"chat_from", "999999"}}), ":bob:Bob");
        },
        120s));
}

TEST_F(Room, ALinkLeadsIntoItButInvitesNobodyInTheReadersName) {
    ASSERT_TRUE(open_room());
    connection updates = cid.listen();
    dan.extra_headers = "User-Agent: Mozilla/5.0\r\nSec-Fetch-Site: same-origin\r\n";
    // Opening a link is a GET, which anybody can get him to follow; it may show the room but must
    // not act on the invite fields.
    EXPECT_HAS(dan.get("cmd=chat_list&gid=1&invite_hid=1&invite_uid=3").body, "Lounge");
    in_room(ann, "chat_invite", {{"hid", "1"}, {"uid", "3"}});
    // The first push that Cid gets is Ann's, which proves that Dan's link sent none before it.
    EXPECT_HAS(read_reply(updates).body, ":Lounge:Ann:");
    in_room(dan, "chat_list", {{"invite_hid", "1"}, {"invite_uid", "3"}});
    EXPECT_HAS(read_reply(updates).body, ":Lounge:Dan:");
}

TEST_F(Room, AnInvitationReachesClientsBrowsersAndOtherServers) {
    ASSERT_TRUE(open_room({{"title", "A:B"}}));
    const auto invite = [&](const char* hid, const char* uid) {
        return in_room(ann, "chat_invite", {{"hid", hid}, {"uid", uid}});
    };
    connection updates = bob.listen();
    EXPECT_HAS(invite("1", "2"), "Invitation sent");
    EXPECT_EQ(read_reply(updates).body, "TYPE xmsg chat_invite 1:1:1:A\\cB:Ann:\r\n");
    // Dan's browser has no open connection, so invitations wait for him. Five may wait; the sixth
    // is refused.
    for (int n = 0; n < 5; n++) EXPECT_HAS(invite("1", "4"), "Invitation sent");
    EXPECT_HAS(invite("1", "4"), "Invitation Failed (Recipient already has a request waiting)");
    EXPECT_HAS(dan.send("r_popup_sub").body, "Ann invites you to A:B");

    in_room(bob, "cmd_chat_data");
    EXPECT_HAS(invite("1", "2"), "(That recipient is already present)");
    cid.logout();
    EXPECT_HAS(invite("1", "3"), "(recipient is not online)");

    EXPECT_HAS(invite("2", "9"), "Invitation sent");
    // The inviter had his answer before the peer took the call, so a slow server does not hold him
    // up.
    EXPECT_HAS(peer_answers("1 ok\r\n"), "gid=1&from_hid=1&from_uid=1&to_uid=9&from_display=Ann&to_display=&group_");
    // The inviter is of a third server; the room is on the one that tells.
    EXPECT_EQ(from_peer("chat_invite", {{"tid", "50"},
                                        {"gid", "7"},
                                        {"from_hid", "3"},
                                        {"from_uid", "9"},
                                        {"to_uid", "2"},
                                        {"from_display", "Far"},
                                        {"group_display", "Club"}}),
              "1 ok\r\n");
    // Talk 50, then server 2 and room 7: the room's server is the one that tells, not the
    // inviter's server 3. The host's data goes along so that the client can find it.
    EXPECT_HAS(read_reply(updates).body, "chat_invite 50:2:7:Club:Far:\r\nHOST_DATA 2:far.example:");
    const std::string endless(100'000, 'x');
    from_peer("chat_invite",
              {{"to_uid", "2"}, {"from_display", endless}, {"to_display", endless}, {"group_display", endless}});
    // Names from another server are cut: three of 100,000 characters come to less than 1000 bytes
    // in the push.
    EXPECT_LT(read_reply(updates).body.size(), 1000u);
    bob.send("cmd_chat_leave", {{"hid", "2"}, {"gid", "7"}});
    EXPECT_HAS(peer_answers("1 ok\r\n"), "gid=7&uid=2");
}

TEST_F(Room, AnInvitationToAUserGroupCountsThoseWhomItReaches) {
    ASSERT_TRUE(open_room());
    // A member is given as server, user, a row of flags and the name. Ann, Cid and Dan are all
    // reachable at first, hence the 3.
    bob.send("cmd_ugroup_save", {{"ugid", "0"},
                                 {"ugroup_name", "Sales"},
                                 {"mv_1", "1:1:011000000:Ann"},
                                 {"mv_2", "1:3:011000000:Cid"},
                                 {"mv_3", "1:4:011000000:Dan"}});
    const auto invite = [&](test_user& from, const char* hid) {
        return in_room(from, "chat_invite", {{"hid", hid}, {"uid", "1"}, {"is_ugroup", "1"}});
    };
    EXPECT_HAS(invite(bob, "1"), "Invited 3 online users");
    cid.send("u_ignore_add", {{"hid", "1"}, {"uid", "2"}});
    in_room(ann, "cmd_chat_data");
    // Cid ignores Bob and Ann is already in the room, which leaves Dan. The \r makes sure that the
    // singular is used.
    EXPECT_HAS(invite(bob, "1"), "Invited 1 online user\r");
    EXPECT_HAS(invite(bob, "2"), "You are not allowed to send to that user group") << "the id is another server's";
    // Cid is a member of the group, but it is Bob's, and being in it does not give the right to
    // invite it.
    EXPECT_HAS(invite(cid, "1"), "You are not allowed to send to that user group");

    form_fields far{{"ugid", "1"}, {"ugroup_name", "Sales"}};
    for (int uid = 1; uid <= 52; uid++)
        far.emplace_back("mv_" + std::to_string(uid), "2:" + std::to_string(uid) + ":010000000:Far");
    bob.send("cmd_ugroup_save", far);
    // Saving under the same ugid added to the group: Dan and the 52 of server 2.
    EXPECT_HAS(invite(bob, "1"), "Invited 53 online users");
    // The 52 invitations for the other server are packed into two commands.
    EXPECT_EQ(count_of(server.read("work/host_tell_2.dat"), "chat_invite"), 2) << "not a connection for each";
}

TEST_F(Room, ItsFormMakesOnlyRoomsAndItsCommandsLeaveDiscussionsAlone) {
    // Must be written before the server starts, so that gid 1 is a discussion forum, which the
    // room commands then have to treat as no room at all.
    write_groups(server.dir(), {test_group(1, " Topics", {group_flag::isgroup, group_flag::defaultpost})});
    ASSERT_TRUE(start());
    for (const char* command : {"r_newchat", "cmd_chat_config", "cmd_chat_say", "chat_list"})
        EXPECT_HAS(in_room(ann, command, {{"title", "Topics"}, {"message", "hi"}}), "No such chat room (1)") << command;

    const std::string made = bob.send("r_newchat", {{"title", "Den"}, {"isgroup", "on"}, {"isworld", "on"}}).body;
    // The form's fields can't turn a room into something else: "isworld" was sent as on and comes
    // back empty.
    EXPECT_HAS(made, "\r\nisworld \r\n");
    const std::string gid = match_of(made, "^gid ([0-9]+)").value_or("");
    EXPECT_HAS(bob.send("cmd_chat_say", {{"gid", gid}, {"message", "mine"}}).body, "chat_info 1:1:1:1:");
    EXPECT_HAS(cid.send("r_newchat", {{"title", "Den"}}).body, "Create New Chat Room Failed - Sorry");
    // In a browser the refused form comes back filled in, with text and checkbox as he left them.
    EXPECT_HAS(dan.send("r_newchat", {{"title", "Den"}, {"intro", "Kept"}, {"ismoderated", "on"}}).body,
               "Kept</textarea>");
    EXPECT_HAS(dan.last.body, "name=\"ismoderated\" checked");
}

}  // namespace
