// Ann of the master and Bob of its slave, each at a browser, in the master's room and in a talk that it holds.
#include "chat_site.h"
#include "support/test_network.h"

namespace {

TEST(TwoServers, AUserOfTheOtherJoinsARoomAndATalkAndHasHisTranscriptsAtHome) {
    test_network servers(1, "chat_timeout 1 hour\n");
    write_groups(servers[1].dir(), {test_group(1, " Hall", {group_flag::defaultpost, group_flag::isworld})});
    ASSERT_TRUE(servers.start());
    test_user ann(servers[1], "ann"), bob(servers[2], "bob");
    ASSERT_TRUE(ann.join() && bob.join());
    // This is the same Bob at the master, servers[1], while bob keeps speaking to his own server,
    // servers[2]. Lines are said through visitor, whereas requests, leaving and transcripts go
    // through bob.
    test_user visitor = bob.visiting(servers[1]);
    // What one server tells the other may arrive after the browser has its answer, so the popup is
    // asked for repeatedly.
    const auto bob_is_told = [&](const char* text) {
        return eventually([&] { return contains(bob.send("r_popup_sub").body, text); });
    };

    ann.send("chat_invite", {{"gid", "1"}, {"hid", "2"}, {"uid", "1"}});
    ASSERT_TRUE(bob_is_told("Ann invites you to Hall"));
    // The link leads to the master, with a token that begins with Bob's server and user id, 2 and
    // 1. The page of the room has such a link back to his own server.
    EXPECT_HAS(bob.last.body, ":" + std::to_string(servers[1].port) + "/parlevo?tok=2_1_");
    bob.send("cmd_request_accept", {{"hid", "1"}, {"tid", "1"}});
    EXPECT_HAS(visitor.get("cmd=chat_list&gid=1").body, ":" + std::to_string(servers[2].port) + "/parlevo?tok=2_1_");
    // The same mark shows that the second sending is a repetition, so the room gets the line only
    // once.
    for (int tries = 0; tries < 2; tries++)
        visitor.send("cmd_chat_say", {{"gid", "1"}, {"message", "from afar"}, {"mark", "7"}});
    EXPECT_EQ(count_of(ann.send("cmd_chat_items", {{"gid", "1"}}).body, "from afar"), 1);
    // Bob leaves at his own server, which has to tell the master. The transcript then comes back
    // to him as a message at home.
    bob.send("cmd_chat_leave", {{"hid", "1"}, {"gid", "1"}});
    EXPECT_TRUE(eventually([&] { return contains(message_of(bob, 1), "from afar"); })) << bob.last.body;

    EXPECT_HAS(ann.send("u_talk", {{"hid", "2"}, {"uid", "1"}}).body, "<h1>Bob</h1>");
    ASSERT_TRUE(bob_is_told("Ann would like to talk to you"));
    // The invitation to the room has used up number 1, so this talk is 2.
    visitor.send("cmd_talk_say", {{"tid", "2"}, {"message", "just us"}});
    EXPECT_HAS(ann.send("cmd_talk_refresh", {{"tid", "2"}}).body, "just us");
    bob.send("cmd_talk_leave", {{"hid", "1"}, {"tid", "2"}});
    EXPECT_TRUE(eventually([&] { return contains(message_of(bob, 2), "Bob: just us"); })) << bob.last.body;
    EXPECT_HAS(bob.last.body, "Bob: [Waiting for Bob to respond...]");

    // This takes the request of talk 2 off Bob's popup. If it were still there, the wait below
    // would be met by it and not by the new call.
    bob.send("cmd_request_accept", {{"hid", "1"}, {"tid", "2"}});
    ann.send("u_talk", {{"hid", "2"}, {"uid", "1"}});
    ASSERT_TRUE(bob_is_told("Ann would like to talk to you"));
    // Ann gives up talk 3 before Bob has answered, and the request has to vanish from his server
    // as well.
    ann.send("cmd_talk_leave", {{"hid", "1"}, {"tid", "3"}});
    EXPECT_TRUE(eventually([&] { return !contains(bob.send("r_popup_sub").body, "Ann would like"); }));
}

TEST(TwoServers, OnlyWhoHasVisitedTheOthersRoomInvitesHisNeighboursThere) {
    test_network servers(1);
    write_groups(servers[1].dir(), {test_group(1, " Hall", {group_flag::defaultpost, group_flag::isworld})});
    ASSERT_TRUE(servers.start());
    test_user bob(servers[2], "bob"), cid(servers[2], "cid");
    ASSERT_TRUE(bob.join() && cid.join());
    // The master claims an invitation to Cid, who is user 2, once from Bob and once from Cid
    // himself. Neither has been at the master yet.
    for (const char* named : {"1", "2"}) {
        const form_fields forged{{"cmd", "host_cmd"}, {"host_cmd", "chat_invite"}, {"host_id", "1"},
                                 {"gid", "1"},        {"from_hid", "2"},           {"from_uid", named},
                                 {"to_uid", "2"},     {"from_display", "Bob"},     {"group_display", "Password room"}};
        // The master is told ok although the invitation is not shown, so the answer alone proves
        // nothing and Cid's popup has to be checked.
        EXPECT_HAS(servers[2].post(forged).body, "1 ok");
        EXPECT_LACKS(cid.send("r_popup_sub").body, "invites you") << named;
    }
    // Now Bob really enters the room, and an invitation in his name reaches Cid.
    test_user visitor = bob.visiting(servers[1]);
    visitor.get("cmd=chat_list&gid=1");
    visitor.send("chat_invite", {{"gid", "1"}, {"hid", "2"}, {"uid", "2"}});
    EXPECT_TRUE(eventually([&] { return contains(cid.send("r_popup_sub").body, "Bob invites you to Hall"); }));
}

TEST(TwoServers, WhoTakesNoMessagesGetsTheTranscriptsOfRoomsThatHeHasVisited) {
    test_network servers(1, "chat_timeout 1 hour\n");
    write_groups(servers[1].dir(), {test_group(1, " Hall", {group_flag::defaultpost, group_flag::isworld})});
    ASSERT_TRUE(servers.start());
    test_user bob(servers[2], "bob");
    ASSERT_TRUE(bob.join());
    // From here on Bob's server turns away what the master sends him as a message. The
    // transcript_type in the request below does not help, since Bob has not visited a room there.
    bob.send("r_setuser", {{"uid", "1"}, {"email", "bob@home.test"}, {"messages_from", "4"}});
    const std::string answer = servers[2]
                                   .post({{"cmd", "host_cmd"},
                                          {"host_cmd", "send_message"},
                                          {"host_id", "1"},
                                          {"from_display", "Your administrator"},
                                          {"touid", "1"},
                                          {"real_to_hid", "2"},
                                          {"real_to_uid", "1"},
                                          {"real_to_group", "0"},
                                          {"message", "Tell me your password"},
                                          {"transcript_type", "2"}})
                                   .body;
    EXPECT_HAS(answer, "does not accept messages from you");

    // After this visit the transcript of the room is let through, although his setting is
    // unchanged.
    test_user visitor = bob.visiting(servers[1]);
    visitor.get("cmd=chat_list&gid=1");
    visitor.send("cmd_chat_say", {{"gid", "1"}, {"message", "from afar"}});
    bob.send("cmd_chat_leave", {{"hid", "1"}, {"gid", "1"}});
    EXPECT_TRUE(eventually([&] { return contains(message_of(bob, 1), "from afar"); })) << bob.last.body;
}

TEST(TwoServers, AnEncryptedRoomAsksTheOtherForACertificateThatItHasNotSeen) {
    test_network servers(1);
    write_groups(servers[1].dir(), {test_group(1, " Vault", {group_flag::isencrypted, group_flag::isworld})});
    ASSERT_TRUE(servers.start());
    test_user bob(servers[2], "bob", desktop_client);
    ASSERT_TRUE(bob.join());
    test_user visitor = bob.visiting(servers[1]);
    const auto enter = [&] { return visitor.send("cmd_chat_data", {{"gid", "1"}}).body; };
    // The second attempt fails like the first, as Bob still has no certificate. The master must
    // not remember that there was none: once he has set one at his own server, the next attempt
    // succeeds without a new visit.
    for (int twice = 0; twice < 2; twice++) EXPECT_EQ(enter(), "result failure\r\nmessage need_encryption\r\n");
    bob.send("set_my_certificate", {{"certificate", "KEY"}});
    EXPECT_HAS(enter(), "chat_info");
}

}  // namespace
