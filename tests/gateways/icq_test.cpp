// The ICQ gateway against a stand-in for the login server, over real UDP and TCP.
#include "gateways/icq.h"

#include <arpa/inet.h>
#include <poll.h>

#include "base/bytes.h"
#include "core/tcplib.h"
#include "gateways/gateway_site.h"
#include "gateways/icqm.h"
#include "gateways/icqm_messages.h"
#include "messages/msg_send.h"
#include "web/cmd.h"

namespace {

using namespace std::string_literals;

// Plays the ICQ login server on a loopback UDP socket, and other clients over TCP, against the
// gateway in the same process. The free functions build and read packets; the fixture remembers
// the address and session of the gateway's latest packet and puts them into its answers. expect
// takes a command from the gateway and acknowledges it, tell sends one and waits for its
// acknowledgement, so an unexpected packet shows up as a wrong command. The gateway's timers move
// only with wait.
std::string le16(uint16_t number) {
    return {char(number), char(number >> 8)};
}
// Low half first: 0x12345678 becomes 78 56 34 12.
std::string le32(uint32_t number) {
    return le16(number) + le16(number >> 16);
}
// The length includes the closing zero: "pw" is sent as 3, 0, 'p', 'w', 0.
std::string counted(const std::string& text) {
    return le16(text.size() + 1) + text + '\0';
}
// The length leaves out its own two bytes.
std::string framed(const std::string& packet) {
    return le16(packet.size()) + packet;
}

// Without the s suffix these would end at their first zero byte. The second is another loopback
// address, which serves as a different host.
const std::string localhost = "\x7F\0\0\1"s, elsewhere = "\x7F\0\0\7"s;

struct client_packet {
    std::string bytes;  // as it came
    uint32_t number, session;
    int command, seq1;
    std::string parameters;
};

// Undoes the scrambling from byte 10 on, four bytes at a time; the number at 6 is in the clear.
// The key comes from the packet's length, the code at 20 and the table. The packet must have at
// least 24 bytes.
client_packet unscrambled(const std::string& bytes) {
    // Of the protocol's table only the bytes at 10, 14, 18 and so on are needed.
    constexpr char table[] = "L[moLc_C1JglMiDHlQlUHm_Gg5nm_KbM]XXHY12RdNS0Y=:RHIFPo%T]P?iT1\0007F";
    const uint32_t shuffled = get_le32(&bytes[20]);
    // The masks share out all 32 bits, none twice, and the shifts give each a place of its own
    // (bits 12 to 16 go to 0 to 4), so the additions never carry.
    const uint32_t code = ((shuffled & 0x1F000) >> 12) + ((shuffled & 0x07C007C0) >> 1) +
                          ((shuffled & 0x003E0001) << 10) + ((shuffled & 0xF8000000) >> 16) +
                          ((shuffled & 0x83E) << 15);
    // The last step may reach three bytes past the end: with 25 bytes it starts at 22 and touches
    // 25. The padding is cut off again below.
    std::string plain = bytes + "...";
    for (size_t at = 10; at < bytes.size(); at += 4)
        put_le32(&plain[at], get_le32(&plain[at]) ^
                                 (uint32_t(bytes.size()) * 0x68656C6C + code + uint8_t(table[(at - 10) / 4 % 64])));
    return {bytes,
            get_le32(&plain[6]),
            get_le32(&plain[10]),
            get_le16(&plain[14]),
            get_le16(&plain[16]),
            plain.substr(24, bytes.size() - 24)};
}

class Icq : public gateway_site {
protected:
    Icq() {
        configure("");
        // any_udp_port asks for a datagram socket on a free port. The gateway must know this
        // address before bob first logs in.
        icq_login_server = {"127.0.0.1", any_udp_port};
        server_fd = tcp_listen(icq_login_server.port, "127.0.0.1");
        icqm_init();
        enter_account(bob);
    }
    ~Icq() override {
        // Sessions go first, while the channels and the store they use still exist; the base
        // destructors end those.
        icqm_free_all();
        close(server_fd);
    }

    // The test's own lines stand before the defaults. The test that turns jabber_gateways_enabled
    // on relies on the first mention counting.
    void configure(const std::string& more) {
        set(more + "\nicq_enabled true\njabber_gateways_enabled false\nbind_address 127.0.0.1");
    }

    static void enter_account(int uid) {
        user_value_set(uid, "icq_number", "12345");
        user_value_set(uid, "icq_password", "pw");
    }

    void wait(int seconds) {
        // One second at a time, so that the gateway's timers see each second as they would in the
        // main loop.
        for (; seconds > 0; seconds--) {
            pass(1);
            icqm_every_second();
        }
    }

    // ---- The login server

    client_packet next_packet() {
        char bytes[600];
        socklen_t size = sizeof client;
        ssize_t length = -1;
        // recvfrom also stores the sender in client, which is where send_raw answers. If nothing
        // comes in time, the empty packet has command 0 and fails the caller's check.
        run_until(
            [&] { return (length = recvfrom(server_fd, bytes, sizeof bytes, 0, (sockaddr*)&client, &size)) > 0; });
        return length > 0 ? unscrambled({bytes, size_t(length)}) : client_packet{};
    }

    // The next one but for acknowledgements, which must be this command; it is acknowledged in turn.
    client_packet expect(int command, bool acknowledge = true) {
        client_packet got = next_packet();
        while (got.command == 10) got = next_packet();
        EXPECT_EQ(got.command, command);
        session = got.session;
        if (acknowledge) acknowledge_packet(got);
        return got;
    }

    void acknowledge_packet(const client_packet& got) {
        // Waits until the gateway has taken the packet off its queue. Otherwise a following wait
        // could send it again, although it was acknowledged. With no session or an empty queue
        // there is nothing to wait for.
        const size_t queued = icq_find_local_user(12345) ? icq_find_local_user(12345)->queue.size() : 0;
        send_raw(packet(10, "", got.seq1));
        if (queued) run_until([&] { return icq_find_local_user(12345)->queue.size() < queued; });
    }

    std::string packet(int command, const std::string& parameters = "", int seq1 = 77) const {
        // The header has 21 bytes, with the session at offset 3, and goes out unscrambled. The
        // tests that damage packets count on these positions.
        return "\5\0\0"s + le32(session) + le16(command) + le16(seq1) + le16(0) + le32(12345) + le32(0) + parameters;
    }
    void send_raw(const std::string& bytes) {
        sendto(server_fd, bytes.data(), bytes.size(), 0, (sockaddr*)&client, sizeof client);
    }

    // Its acknowledgement must be the next thing that our server sends: so this also shows that nothing else was.
    void tell(int command, const std::string& parameters = "") {
        // A fresh number each time, so that the acknowledgement can be matched to this packet.
        send_raw(packet(command, parameters, ++last_seq1));
        const client_packet ack = next_packet();
        EXPECT_EQ(ack.command, 10);
        EXPECT_EQ(ack.seq1, last_seq1);
    }
    void expect_silence() { tell(450); }

    void tell_online(uint32_t number, const std::string& address, int port, int status = 0) {
        tell(110, le32(number) + address + le32(port) + address + "\4" + le32(status));
    }

    // The port on which bob takes calls.
    int connect_bob() {
        log_in(bob);
        const client_packet login = expect(1000);
        tell(90, "\x0A\0\0\1"s);
        expect(1100);
        if (!user_friends_read(bob).empty()) expect(1030);
        return get_le32(&login.parameters[4]);
    }

    // ---- bob's request, which waits for the result

    void send_to(int number, const std::string& text) {
        // An internal channel stands in for the browser's request. The result stays "waiting"
        // until the parked channel is answered, unless the send is refused at once, in which case
        // the refusal is the result.
        chan& c = *chan_new(chan_class::always);
        c.internal = true;
        chan_add(c);
        result = "waiting";
        wait_park(c, 100, 0, "", [this](const wait_answer& answer) { result = answer.text; });
        umessage_parameters request;
        request.text = text;
        if (const umessage_result begun = icqm_send_message(bob, number, request, c.id, 0); !begun) result = begun.text;
    }

    // ---- Another client

    static std::string introduction(uint32_t number, int port = 0) {
        return framed("\xFF\3\0\0\0"s + le32(port) + le32(number) + localhost + localhost + "\4" + le32(0));
    }
    // 2030 carries a text, and 2010 with the same sequence number acknowledges it.
    static std::string direct(uint32_t from, int command, const std::string& text, uint32_t sequence, int port = 0) {
        return framed(le32(from) + le16(3) + le16(command) + le16(0) + le32(from) + le16(1) + counted(text) +
                      localhost + localhost + le32(port) + "\4\0\0"s + le16(command == 2030 ? 16 : 0) + le32(sequence));
    }
    static void expect_bytes(connection& peer, const std::string& expected) {
        // Stops at the expected length, so a later packet remains unread; a shorter answer runs
        // into the time limit or the stream's end.
        EXPECT_EQ(receive(peer, [&](const std::string& bytes) { return bytes.size() == expected.size(); }), expected);
    }

    int server_fd;
    sockaddr_in client{};
    uint32_t session = 0;
    int last_seq1 = 0;
    std::string result;
};

TEST_F(Icq, OnlyANumberWithTheBareSuffixIsAContact) {
    const std::pair<const char*, int> cases[] = {
        {"123@icq", 123}, {"Eve 7 < 123@icq>", 123}, {"123@icq.example", 0}, {"0@icq", 0}, {"-5@icq", 0},
        {"eve@icq", 0},
    };
    for (const auto& [address, number] : cases) EXPECT_EQ(icqm_num_from_email(address), number) << address;
    // With the Jabber gateways on, the same suffix no longer means an ICQ number.
    configure("jabber_gateways_enabled true");
    EXPECT_EQ(icqm_num_from_email("123@icq"), 0);
}

TEST_F(Icq, ASessionFollowsHisLoginHisPresenceAndHisFriends) {
    EXPECT_FALSE(icq_find_local_user(12345));  // saving the account has not logged him in
    // One more than a list packet holds: the counts below are 0x79, or 121, and 1, and each
    // contact takes four bytes.
    for (int number = 1; number <= 122; number++) befriend("Friend", std::to_string(number) + "@icq");
    log_in(bob);
    const client_packet login = expect(1000);
    EXPECT_EQ(login.number, 12345u);
    EXPECT_EQ(login.parameters, le32(now) + le32(icq_find_local_user(12345)->listen_port) + counted("pw") + le32(152) +
                                    localhost + "\4" + le32(0x20000) + le32(3) + le32(0) + le32(0x980010));
    // Set before the server has accepted the login, so it must be held back and sent after the
    // contact list.
    set_state(presence_idle);
    EXPECT_EQ(state_of("1@icq"), presence_unknown);

    tell(90, localhost);
    expect(1100);
    const std::string first = expect(1030).parameters, second = expect(1030).parameters;
    EXPECT_EQ(first.substr(0, 1) + second.substr(0, 1), "\x79\1");
    EXPECT_EQ(first.size() + second.size(), 2 + 122 * 4u);
    EXPECT_EQ(expect(1240).parameters, le32(1));  // what changed while he was logging in
    EXPECT_EQ(state_of("1@icq"), presence_offline);

    tell_online(1, elsewhere, 0);
    EXPECT_EQ(state_of("1@icq"), presence_online);
    tell(420, le32(1) + le32(0x10004));
    EXPECT_EQ(state_of("1@icq"), presence_idle);
    tell(420, le32(1) + "\0\0"s);  // too short
    EXPECT_EQ(state_of("1@icq"), presence_idle);
    tell(120, le32(1));
    EXPECT_EQ(state_of("1@icq"), presence_offline);

    // Both sides of the limit: 114 seconds bring nothing, the next one brings the 1070.
    wait(114);
    expect_silence();
    wait(1);
    expect(1070);

    user_logout2(1, bob);
    EXPECT_EQ(expect(1240).parameters, le32(256));
    EXPECT_EQ(expect(1080).parameters, "B_USER_DISCONNECTED\0\5\0"s);
    EXPECT_EQ(chan_get_num_chans(), 1);  // his listener has gone
}

TEST_F(Icq, ARefusedLoginIsTriedAgainSoonOrLate) {
    // Gives up after 200 seconds, so that a login that never comes fails the test instead of
    // hanging it.
    const auto seconds_to_next_login = [&] {
        int seconds = 0;
        for (; !icq_find_local_user(12345) && seconds < 200; seconds++) wait(1);
        expect(1000);
        return seconds;
    };
    log_in(bob);
    expect(1000);
    send_to(1, "Hi");
    EXPECT_EQ(result, "You have not been successfully connected to icq yet. Try again in a few minutes");

    tell(100);
    send_to(1, "Hi");
    EXPECT_EQ(result, "You have not been successfully connected to icq since your password was wrong");
    // The pause varies: 120 to 134 seconds are accepted after a wrong password, and 10 to 24
    // below, after a session that the server ended.
    EXPECT_NEAR(seconds_to_next_login(), 127, 7);
    // What follows the end of a session in its datagram has nobody to go to.
    tell(530, "\2" + framed(packet(250)) + framed(packet(90, localhost)));
    EXPECT_NEAR(seconds_to_next_login(), 17, 7);

    enter_account(ann);
    // Ann has entered bob's number. Neither her login nor her logout may send anything or disturb
    // his session.
    log_in(ann);  // the number is taken
    user_logout2(1, ann);
    expect_silence();
    // No wait follows: the new password itself must bring the new login.
    user_value_set(bob, "icq_password", "right");
    EXPECT_PRED2(contains, expect(1000).parameters, counted("right"));
}

TEST_F(Icq, AMessageIsSentAgainUntilTheServerHasItAndTheSenderHearsHowItEnded) {
    connect_bob();
    // The closing zero counts towards the 450 bytes, so 449 letters are the most that fit.
    send_to(7, std::string(450, 'x'));
    EXPECT_EQ(result, "Message too long (450 byte maximum)");
    send_to(7, std::string(449, 'x'));
    const client_packet message = expect(270);
    EXPECT_EQ(message.parameters, le32(7) + le16(1) + counted(std::string(449, 'x')));
    EXPECT_EQ(result, "1 Successfully delivered ICQ message to ICQ server");

    send_to(7, "lost");
    // Left unacknowledged, which starts the repeats.
    const client_packet lost = expect(270, false);
    wait(9);
    expect_silence();
    EXPECT_EQ(result, "waiting");
    // Each ten seconds bring one repeat, byte for byte the same packet. The sender hears of the
    // failure at the first, though four more follow; after the fifth there is silence.
    for (int resent = 0; resent < 5; resent++) {
        wait(10);
        EXPECT_EQ(next_packet().bytes, lost.bytes);
        EXPECT_EQ(result, "No response from ICQ server");
    }
    wait(20);
    expect_silence();
}

TEST_F(Icq, SeveralContactsAreWaitedForInOneSendAndALateFailureIsToldByMessage) {
    connect_bob();
    chan& c = *chan_new(chan_class::always);
    c.internal = true;
    chan_add(c);
    umessage_parameters request;
    request.from_hid = 1;
    request.from_uid = bob;
    request.text = "Hi";
    const umsg_recipient contacts[] = {{0, 1, outside_uid, "7@icq"}, {0, 1, outside_uid, "8@icq"}};
    size_t reached = 0;
    cmd_deliver_messages(c, request, contacts,
                         [&](const auto&, const send_outcome& outcome) { reached = outcome.reached.size(); });
    // Both are held unacknowledged, so that the outcome can be seen to wait for the second answer.
    const client_packet first = expect(270, false), second = expect(270, false);
    acknowledge_packet(first);
    EXPECT_EQ(reached, 0);
    acknowledge_packet(second);
    EXPECT_EQ(reached, 2);

    request.text = "later";
    // With 0 for the channel no request is waiting, so the failure has to reach bob as a message.
    ASSERT_TRUE(icqm_send_message(bob, 7, request, 0, 0));
    expect(270, false);
    wait(10);
    EXPECT_EQ(inbox(), (lines{"7@icq <7@icq>: Your message to 7@icq could not be delivered. No response from ICQ "
                              "server\n\nOriginal message:\n\nlater"}));
}

TEST_F(Icq, MessagesOfEveryKindArrive) {
    befriend("Eve", "1@icq");
    connect_bob();
    // Single-byte text becomes UTF-8, while the next message, already UTF-8, stays as it is. The
    // literal is split because \xDF would otherwise swallow the e as a hex digit.
    tell(260, le32(1) + le16(1) +
                  counted("Gr\xFC\xDF"
                          "e"));
    tell(260, le32(1) + le16(4) + counted("Grüße\xFEhttp://x.test"));
    tell(260, le32(1) + le16(8) + counted("nick\xFE"));
    tell(260, le32(1) + le16(19) + counted("contacts"));
    // The length claims 400 bytes where three follow; what is there still arrives.
    tell(260, le32(1) + le16(1) + le16(400) + "cut");
    EXPECT_EQ(inbox(), (lines{"Eve <1@icq>: Grüße", "Eve <1@icq>: Grüße\n\nhttp://x.test",
                              "Eve <1@icq>: This ICQ user asks to add you to a contact list.", "Eve <1@icq>: cut"}));

    // The packet's date has no seconds, so only a whole minute can come back unchanged. A time in
    // the future, or one from 1970, is replaced by the present.
    const time_t earlier = (now - 86400) / 60 * 60;
    for (const time_t stamp : {earlier, now + 3600, time_t(1000)}) {
        const tm utc = lib_gmtime(stamp);
        const std::string date{char(utc.tm_mon + 1), char(utc.tm_mday), char(utc.tm_hour), char(utc.tm_min)};
        tell(220, le32(1) + le16(utc.tm_year + 1900) + date + le16(1) + counted("stored"));
        EXPECT_EQ(umsg_read_last(bob)->send_time, stamp == earlier ? earlier : now);
    }
    tell(230);
    expect(1090);
}

TEST_F(Icq, AStrangersMessagesWaitInOrderForHisName) {
    connect_bob();
    const auto write = [&](uint32_t number, const std::string& text) {
        tell(260, le32(number) + le16(1) + counted(text));
        EXPECT_EQ(expect(1120).parameters, le32(number));
    };
    write(2, "one");
    write(2, "two");
    write(3, "three");
    // The name releases both waiting messages of number 2 in their order, with the angle brackets
    // taken out of it; number 3 goes on waiting.
    tell(280, le32(2) + counted("max") + counted("Max") + counted("<Muster>") + counted("") + "\1");
    EXPECT_EQ(inbox(), (lines{"Max (Muster) <2@icq>: one", "Max (Muster) <2@icq>: two"}));
    // By the next check but one, "three" has waited six seconds and is delivered under the bare
    // number, while "four" has waited one.
    wait(5);
    write(4, "four");
    EXPECT_EQ(inbox(), lines{});
    wait(1);
    EXPECT_EQ(inbox(), lines{"icq number 3 <3@icq>: three"});
    // Shutting down must deliver what still waits for a name, not drop it.
    icqm_free_all();
    EXPECT_EQ(inbox(), lines{"icq number 4 <4@icq>: four"});
}

TEST_F(Icq, OnlyWholePacketsOfTheSessionFromTheServerCount) {
    befriend("Eve", "1@icq");
    connect_bob();
    const auto message = [&](const std::string& text) { return packet(260, le32(1) + le16(1) + counted(text)); };
    std::string foreign = message("foreign");
    // Flips a bit of the session id, which starts at offset 3.
    foreign[3] ^= 1;
    // In turn: another session, one byte less than the header, and a text that is too long.
    for (const std::string& bytes : {foreign, message("short").substr(0, 20), message(std::string(500, 'x'))})
        send_raw(bytes);
    int port = any_udp_port;
    const int real_fd = std::exchange(server_fd, tcp_listen(port, "127.0.0.7"));
    send_raw(message("stranger"));
    close(std::exchange(server_fd, real_fd));

    // The foreign packet ends the reading of its bundle, so even the good one behind it is lost.
    tell(530, "\3" + framed(message("one")) + framed(foreign) + framed(message("behind it")));
    // A bundle inside a bundle is unpacked. The second length, 200, is more than what follows, so
    // that packet is dropped.
    tell(530, "\2" + framed(packet(530, "\1" + framed(message("two")))) + le16(200) + message("cut"));
    EXPECT_EQ(inbox(), (lines{"Eve <1@icq>: one", "Eve <1@icq>: two"}));
}

TEST_F(Icq, AContactIsCalledDirectlyUntilThatConnectionEnds) {
    befriend("Eve", "1@icq");
    const int port = connect_bob();
    listener eve;
    tell(110, le32(1) + "\x0A\0\0\1"s + le32(eve.port()) + localhost + "\4" + le32(0));  // behind our own router
    // More than the server route takes, so it can arrive only by the direct connection.
    const std::string long_text(1000, 'x');
    send_to(1, long_text);
    connection peer = accept_from(eve);
    // Our sequence numbers count down from -2, and the peer's acknowledgement must repeat the
    // number.
    expect_bytes(peer, introduction(12345, port) + direct(12345, 2030, long_text, -2, port));
    peer.send(direct(1, 2010, "", -2));
    EXPECT_TRUE(run_until([&] { return result == "1 Successfully delivered ICQ message to ICQ client"; }));

    send_to(1, "Hi");
    expect_bytes(peer, direct(12345, 2030, "Hi", -3, port));
    wait(15);
    EXPECT_EQ(result, "No response from remote ICQ client");

    const int chan_id = icq_find_contact(*icq_find_local_user(12345), 1)->chan_id;
    peer.close();
    // The loop has to notice the closing before the next send, which then takes the server route
    // again.
    run_until([&] { return !chan_find(chan_id)->is_open(); });
    send_to(1, "Hi");
    expect(270);
}

TEST_F(Icq, ACallerIsHeardUnlessTheServerKnowsHimToBeElsewhere) {
    befriend("Eve", "1@icq");
    const int port = connect_bob();
    connection early = connection::to(port);
    // A text before the introduction is ignored. Afterwards the introduction decides who is
    // speaking: the packet that names 9 arrives as Eve's. The last byte is kept back to show that
    // a packet waits until it is whole.
    const std::string bytes = direct(1, 2030, "too early", 5) + introduction(1) + direct(9, 2030, "Hi", 6);
    early.send(bytes.substr(0, bytes.size() - 1));
    EXPECT_EQ(expect(1340).parameters, le32(1));
    early.send(bytes.substr(bytes.size() - 1));
    expect_bytes(early, direct(12345, 2010, "", 6, port));
    EXPECT_EQ(inbox(), lines{"Eve <1@icq>: Hi"});

    tell_online(1, elsewhere, 1);
    EXPECT_EQ(receive_all(early), "");
    connection impostor = connection::to(port), eve = connection::to(port, "127.0.0.7");
    impostor.send(introduction(1) + direct(1, 2030, "false", 1));
    EXPECT_EQ(receive_all(impostor), "");
    eve.send(introduction(1) + direct(1, 2030, "true", 1));
    expect_bytes(eve, direct(12345, 2010, "", 1, port));
    EXPECT_EQ(inbox(), lines{"Eve <1@icq>: true"});

    // The loopback address does not match 10.*, so the caller gets the refusal and then the end of
    // the stream.
    configure("connections_from 10.*");
    connection stranger = connection::to(port);
    EXPECT_EQ(receive_all(stranger), "520 Can't connect from your ip address\r\n");
}

}  // namespace
