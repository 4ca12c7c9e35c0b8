// How a desktop client gets its messages: pushed, or from the feed.
#include "message_site.h"

namespace {

// Takes one client through the ways a message can reach it. With no connection held, a chat line
// is turned away; with one held, several pushes arrive on it in turn; once the client has named a
// port of its own, the server calls that port instead.
TEST(ClientPush, ComesOnTheHeldConnectionOrAsACall) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    const auto say = [&](const char* line) {
        return site.bob.send("msg_chat_saying", {{"hid", "1"}, {"to_uid", "3"}, {"data", line}}).body;
    };
    EXPECT_HAS(say("unheard"), "could not be passed on");
    connection held = cid.listen();
    write_to(ann, "cid", "100%s sure");
    const http_reply push = read_reply(held);
    EXPECT_EQ(push.header("KaltoMessage"), "true");
    EXPECT_TRUE(push.body.starts_with("TYPE msg2\r\nmsg_info 1:0:0:0:")) << push.body;
    // A percent sign must come through as typed, so the text may not serve as a format string on
    // its way.
    EXPECT_TRUE(push.body.ends_with("\r\nmessage 100%s sure\r\n")) << push.body;

    say("a:\r\nTYPE x");
    // The colon arrives as \c and the line break as the letters \r\n. Sent raw, the text would
    // start a TYPE line of its own in a protocol made of lines.
    EXPECT_EQ(read_reply(held).body, "TYPE msg_chat 1:2:0\r\nDATA a\\c\\r\\nTYPE x\r\n");
    // The push for this one leads with host_id 7 and not with the hid of 1, which tells user 2 of
    // that host from user 2 here.
    const form_fields afar = {{"cmd", "host_cmd"}, {"host_cmd", "remote_chat_msg_say"},
                              {"host_id", "7"},    {"hid", "1"},
                              {"from_uid", "2"},   {"to_uid", "3"},
                              {"data", "far"}};
    EXPECT_EQ(server.post(afar).body, "1 ok\r\n");
    EXPECT_EQ(read_reply(held).body, "TYPE msg_chat 7:2:0\r\nDATA far\r\n");
    cid.send("u_ignore_add", {{"hid", "1"}, {"uid", "2"}});
    EXPECT_HAS(say("ignored"), "could not be passed on");
    // Chat lines, passed on or not, leave nothing in the list; only the message from ann is there.
    EXPECT_EQ(listed(cid), "1");

    // Held by pointer so that the port can be closed in the middle of the test.
    auto port = std::make_unique<listener>();
    cid.send("cmd_updates", {{"lport", std::to_string(port->port())}, {"ctok", "77"}, {"ips", "10.0.0.1 127.0.0.1"}});
    write_to(ann, "cid", "Called&cmd=host_cmd&host_id=7&host_cmd=any&");
    connection call = port->accept();
    // The reads must stay in this order, since each goes on where the last one stopped. Put
    // together again they are the request as it came, up to the end of the message line.
    const std::string head = call.read_until("\r\n\r\n"), begin = call.read_until("msg2\r\n"),
                      lines = call.read_until("message Called&cmd=host_cmd&host_id=7&host_cmd=any&\r\n");
    EXPECT_EQ(begin, "ctok 77\r\nTYPE msg2\r\n");
    EXPECT_HAS(lines, "msg_info 2:");
    call.send("HTTP/1.0 200 OK\r\nContent-Length: 0\r\n\r\n");
    connection neighbour = connection::to(server.port);
    neighbour.send(head + begin + lines);
    EXPECT_LACKS(read_reply(neighbour).body, "host command") << "a server at that port takes the text for a command";

    // With the listener gone the call fails. That shows in the log but not to the sender, and the
    // message is kept as number 3.
    port.reset();
    EXPECT_HAS(write_to(ann, "cid", "Not at home"), "Sent to Cid");
    EXPECT_TRUE(server.wait_for("log/info.log", "Could not call the client of user 3"));
    EXPECT_EQ(listed(cid, "page_type=0"), "3 2 1");
}

TEST(ClientPush, ADeafClientIsCalledAFewTimesAndTheOtherLinesWait) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    listener port;
    cid.send("cmd_updates", {{"lport", std::to_string(port.port())}, {"ctok", "77"}, {"ips", "127.0.0.1"}});
    for (int n = 0; n < 30; n++)
        bob.send("msg_chat_saying", {{"hid", "1"}, {"to_uid", "3"}, {"data", "line " + std::to_string(n) + "."}});
    // The first ten calls get up to 30 seconds each to come in. After them, 300 ms of silence show
    // that the eleventh is held back while none is answered.
    std::vector<connection> calls;
    while (connection call = port.accept(calls.size() < 10 ? 30s : 300ms)) calls.push_back(std::move(call));
    EXPECT_EQ(calls.size(), 10u);
    for (int n = 0; n < 30; n++) {
        if (n >= 10) calls.push_back(port.accept());
        EXPECT_HAS(calls[n].read_until(".\r\n"), "DATA line " + std::to_string(n) + ".");
        calls[n].send("HTTP/1.0 200 OK\r\nContent-Length: 0\r\n\r\n");
    }
}

TEST(ClientPush, CallsNoPortOfOursAndNothingBehindAProxyOnThisMachine) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    const struct {
        const char *address, *field;
        int port;
        const char* answer;
    } cases[] = {
        {"127.0.0.1", "lport", free_port(), "listen port"},
        {"127.0.0.1", "lport", server.port, "listen connection"},
        {"127.0.0.1", "slport", server.ssl_port, "listen connection"},
        {"127.0.0.2", "lport", free_port(), "listen connection"},
    };
    for (const auto& [address, field, port, answer] : cases) {
        cid.address = address;
        ASSERT_TRUE(cid.login());
        EXPECT_HAS(cid.send("cmd_updates", {{field, std::to_string(port)}, {"ips", address}}).body, answer) << port;
    }
}

TEST(ClientFeed, GivesNewMessagesInPortionsAndWhatBecameOfTheOld) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    // A message to oneself is stored twice, as sent and as received, so 51 make 102. The first
    // portion holds 100 of them and names 101 as the number to go on from.
    for (int n = 0; n < 51; n++) write_to(cid, "cid", "Twice");
    const std::string first = cid.send("cmd_all_messages", {{"msg_from", "0"}, {"login_id", "0"}}).body;
    EXPECT_EQ(count_of(first, "msg_info "), 100);
    EXPECT_HAS(first, "msg_counts 102:102:51:0:0:0:0\r\n");
    EXPECT_TRUE(first.ends_with("more_messages 101\r\n"));
    const std::string login_id = match_of(first, "^login_id ([1-9][0-9]*):").value_or("none");
    const std::string valid_at = match_of(first, "^valid_at_time ([0-9]+)").value_or("none");

    // Most often within the second of the feed.
    cid.send("cmd_move_messages", {{"mid", "1"}, {"new_folder", "A:B"}});
    // The client asks for what starts at 101 and says that it holds 1 to 2. The answer therefore
    // has two new messages, 101 and 102, and also the new folder of message 1.
    const form_fields held = {{"msg_from", "101"},
                              {"login_id", login_id},
                              {"first_mid", "1"},
                              {"last_mid", "2"},
                              {"valid_at_time", valid_at}};
    const std::string second = cid.send("cmd_all_messages", held).body;
    EXPECT_EQ(count_of(second, "msg_info "), 2);
    EXPECT_HAS(second, "login_id " + login_id + ":");
    EXPECT_HAS(second, "msg_folder 1:A\\cB\r\nmessage_status 1 2 ");
    EXPECT_LACKS(second, "more_messages");

    for (int n = 0; n < 14; n++) write_to(ann, "cid", std::string(20'000, 'x'));
    const std::string large = cid.send("cmd_all_messages", {{"msg_from", "103"}}).body;
    // Size ends a portion as well as number: 13 texts of 20,000 bytes go out, far fewer than 100,
    // and 103 + 13 = 116 comes next.
    EXPECT_EQ(count_of(large, "msg_info "), 13);
    EXPECT_TRUE(large.ends_with("more_messages 116\r\n"));
}

}  // namespace
