/*
 * Exercises the channel layer over real loopback sockets, with the test playing both the main loop
 * and the peers. A test makes a linked pair, acts on the peer's end, lets passes of the loop move
 * the data and then looks at the channel's input, its flags or the count of close callbacks. The
 * loop runs here without its timers, so silence is simulated by setting a channel's times back and
 * calling the idle check by hand. Callbacks without captures report through static variables,
 * which have to be reset where a test counts with them.
 */
#include <unistd.h>

#include "chan_fixture.h"
#include "core/chan_listen.h"
#include "core/chan_share.h"
#include "core/web.h"
#include "core/web_out.h"

using namespace std::string_literals;

namespace {

using Channels = chan_fixture;

std::string numbered_lines(int first, int count) {
    std::string text;
    for (int i = first; i < first + count; i++) text += std::to_string(i) + std::string(90, '.') + "\n";
    return text;
}

// Enough passes without traffic for a quiet channel to be parked, which the tests below need
// before they wake it again.
void pass_quietly() {
    for (int i = 0; i < 100; i++) chan_run(0);
}

}  // namespace

TEST_F(Channels, EachClassHasItsLimitAndIdsAreNotUsedAgain) {
    configure("max_chans 5000\n");
    chan* first = chan_new(chan_class::accepted);
    int first_id = first->id;
    EXPECT_GE(first_id, 1000);
    EXPECT_FALSE(chan_find(first_id));
    chan_add(*first);
    EXPECT_EQ(chan_find(first_id), first);

    while (chan_new(chan_class::accepted)) continue;
    // Channels count from chan_new on, although only the first was added. Accepted ones stop at
    // 904 despite the setting of 5000, a mailbox gets nothing at that level, and outgoing ones
    // have 100 places more.
    EXPECT_EQ(chan_get_num_chans(), 904);
    EXPECT_FALSE(chan_new(chan_class::mailbox));
    while (chan_new(chan_class::outgoing)) continue;
    EXPECT_EQ(chan_get_num_chans(), 1004);

    chan_free(*first);
    EXPECT_FALSE(chan_find(first_id));
    // The 1004 channels took the ids from first_id to first_id + 1003, and the three refused calls
    // used up none. The freed place is given out again, but under the next new id.
    EXPECT_EQ(chan_new(chan_class::outgoing)->id, first_id + 1004);
    EXPECT_TRUE(chan_new(chan_class::always));
}

TEST_F(Channels, TheCallsThatSomebodyCausesTakeHisPlacesAndNoOneElses) {
    configure("max_chans 20\n");
    const listener silent;
    int failed = 0;
    const auto call = [&](uint32_t address, int times) {
        // The charge lasts until the lambda returns, so all requests of the loop are booked on
        // this caller. Address 0 stands for calls that nobody caused.
        const chan_charge charge(address ? chan_caller_at(address) : nullptr);
        for (int i = 0; i < times; i++)
            web_request(
                0, 0, {"127.0.0.1", silent.port()}, "", [&](const web_result&) { failed++; }, true);
    };
    call(0, 2);
    call(1, 1);
    call(2, 50);
    // Calls may go beyond the limit of 20 at first. With the next one there are 54, and after the
    // pass 34 have failed, all taken from caller 2, who keeps 16.
    EXPECT_EQ(chan_get_num_chans(), 53);
    call(1, 1);
    chan_run(0);
    EXPECT_EQ(chan_get_num_chans(), 20);
    EXPECT_EQ(failed, 34);
    EXPECT_EQ(std::ranges::count(chan_getlist(), chan_caller_at(1), &chan::caller), 2);
    EXPECT_EQ(std::ranges::count(chan_getlist(), nullptr, &chan::caller), 2);
}

TEST_F(Channels, OutputForASlowReaderKeepsItsOrderAndHasALimit) {
    configure("max_tcp_data_size 1MB\n");
    auto [c, peer] = accept_link();
    std::string queued;
    for (int first = 0;; first += 1000) {
        std::string piece = numbered_lines(first, 1000);
        // A refused piece must leave nothing behind in the output: it is not added to the expected
        // text, so even a part of it would spoil the comparison below.
        if (!chan_send(c, piece)) break;
        queued += piece;
        chan_run(0);
    }
    EXPECT_EQ(chan_out_left(c), 0u);
    pass_quietly();  // long enough to be parked while it waits for room

    // Without keep_alive the stream ends once the output has drained, and that end is what lets
    // receive return.
    c.keep_alive = false;
    EXPECT_TRUE(receive(peer) == queued);
    EXPECT_EQ(closes, 0) << "not before the peer has finished too";
    peer.close();
    EXPECT_TRUE(run_until([] { return closes == 1; }));
}

TEST_F(Channels, ALongTextIsQueuedPieceByPieceAsTheOutputDrains) {
    auto [c, peer] = accept_link();
    c.keep_alive = false;
    c.protocol_state = 1;
    c.on_drained = [](chan& drained) {
        int& piece = std::any_cast<int&>(drained.protocol_state);
        if (piece < 100) chan_send(drained, numbered_lines(piece++ * 1000, 1000));
    };
    chan_send(c, numbered_lines(0, 1000));
    EXPECT_TRUE(receive(peer) == numbered_lines(0, 100'000));
}

TEST_F(Channels, LinesAreWholeHoweverTheyArrive) {
    auto [c, peer] = accept_link();
    std::vector<std::string> lines;
    auto take = [&](chan&, const std::string& line) { return lines.emplace_back(line) != "STOP"; };
    // The s suffix keeps the zero byte inside the literal, where a plain C string would end. One
    // byte at a time, a line is reported when its newline comes, with or without a carriage return
    // before it. The zero byte is dropped and "rest" stays in the input.
    for (char byte : "HELO a\r\n\r\nbare\nze\0ro\r\nrest"s) {
        c.input.append({&byte, 1});
        chan_lines(c, take);
    }
    EXPECT_EQ(lines, (std::vector<std::string>{"HELO a", "", "bare", "zero"}));

    // The first newline completes "rest". The false returned for STOP ends the reading after that
    // line is consumed, so what follows stays in the input for another reader.
    c.input.append("\nSTOP\r\nunread\r\n");
    chan_lines(c, take);
    EXPECT_EQ(lines.size(), 6u);
    EXPECT_EQ(lines[4], "rest");
    EXPECT_EQ(c.input.view(), "unread\r\n");
}

TEST_F(Channels, LongQuietConnectionsAreStillHeardWrittenToAndClosed) {
    std::vector<link> links;
    for (int i = 0; i < 30; i++) links.push_back(accept_link());
    // The second round shows that a channel which was woken once can be parked and woken again.
    for (int round = 1; round <= 2; round++) {
        pass_quietly();
        links[7].peer.send("x");
        EXPECT_TRUE(run_until([&] { return std::ssize(links[7].c.input) == round; }));
    }
    chan_send(links[8].c, "pushed");
    EXPECT_EQ(receive(links[8].peer, 6), "pushed");
    links[9].peer.close();
    EXPECT_TRUE(run_until([] { return closes == 1; }));

    // The next connection gets the number of one that was closed while it was parked.
    int number = links[0].c.fd;
    chan_free(links[0].c);
    link next = accept_link();
    link after = accept_link();
    // Channels 9 and 0 have both given up their numbers by now, so either of the two new
    // connections may have inherited this one.
    link& heir = next.c.fd == number ? next : after;
    ASSERT_EQ(heir.c.fd, number);
    pass_quietly();
    heir.peer.send("y");
    EXPECT_TRUE(run_until([&] { return heir.c.input.view() == "y"; }));
    EXPECT_FALSE(chan_run(0)) << "nothing is left that would keep the loop spinning";
}

TEST_F(Channels, ACallbackMayFreeChannelsThatAreReadyInTheSamePass) {
    static int calls;
    calls = 0;
    link a = accept_link(), b = accept_link();
    for (link* each : {&a, &b}) {
        each->c.on_read = [](chan& own) {
            calls++;
            for (chan* c : chan_getlist()) chan_free(*c);
            // The callback frees its own channel too, yet the object must stay readable until the
            // callback returns. The other channel was ready in the same pass, and its callback
            // must not run any more.
            EXPECT_EQ(own.fd, -1);
        };
        each->peer.send("x");
        tcp_waitfor(each->c.fd, 30'000);
    }
    chan_run(0);
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(chan_get_num_chans(), 0);
}

TEST_F(Channels, ABadDescriptorCostsOnlyItsOwnChannel) {
    link bad = accept_link(), good = accept_link();
    // Closed behind the layer's back, so that the loop itself has to find out which descriptor is
    // bad.
    close(bad.c.fd);
    good.peer.send("x");
    EXPECT_TRUE(run_until([&] { return good.c.input.size() == 1; }));
    EXPECT_TRUE(bad.c.connect_failed);
    EXPECT_EQ(closes, 1);
}

TEST_F(Channels, ASlaveThatEndsWhileItIsToldSomethingIsGone) {
    auto [c, peer] = accept_link(chan_type::to_slave);
    c.server_link = true;
    peer.close();
    tcp_waitfor(c.fd, 30'000);
    chan_send(c, "x");
    chan_run(0);
    EXPECT_FALSE(c.is_open());
}

TEST_F(Channels, SilenceClosesAChannelByTheRuleForItsKind) {
    constexpr int minute = 60, hour = 3600;
    const struct {
        const char* name;
        chan_type type;
        int idle_s, silent_s;
        bool sending, datagram, closes;
    } cases[] = {
        {"recent", chan_type::smtp, 4 * minute, 13 * hour, false, false, false},
        {"idle", chan_type::smtp, 6 * minute, 6 * minute, false, false, true},
        {"stalled for a while", chan_type::smtp, hour, hour, true, false, false},
        {"stalled for good", chan_type::smtp, 3 * hour, 3 * hour, true, false, true},
        {"endless download", chan_type::http, 0, 13 * hour, true, false, true},
        {"link", chan_type::to_slave, 0, 30, false, false, false},
        {"silent link", chan_type::to_master, 0, 61, false, false, true},
        {"datagram", chan_type::bad, 13 * hour, 13 * hour, false, true, false},
    };
    // The table brackets each limit from both sides. Idle mail connections go between 4 and 6
    // minutes, or between 1 and 3 hours while output is pending. A download with fresh activity
    // still ends when its peer has sent nothing for 13 hours. Links are judged by what they hear,
    // and a datagram channel outlasts any of these times.
    for (const auto& each : cases) {
        auto [c, peer] = accept_link(each.type);
        if (each.sending) chan_send(c, "x");
        c.datagram = each.datagram;
        // Set back after the send, so that nothing the send does to these times can undo the
        // silence.
        c.last_activity -= each.idle_s;
        c.last_read -= each.silent_s;
        chan_idle();
        EXPECT_EQ(c.is_open(), !each.closes) << each.name;
    }
}

TEST_F(Channels, APeerThatNeverFinishesIsCutOffAndTheOwnerToldOnce) {
    auto [c, peer] = accept_link();
    // Kept apart because the channel itself is gone by the time it is looked up.
    int id = c.id;
    chan_do_close(c);
    chan_do_close(c);
    EXPECT_EQ(receive(peer), "");
    peer.send("late input is dropped");
    pass_quietly();
    chan_idle();
    EXPECT_EQ(closes, 0);
    EXPECT_TRUE(c.input.empty());

    // Eleven seconds after the shutdown the patience with the peer is over. Two close requests
    // still lead to a single callback.
    c.shutdown_time -= 11;
    chan_idle();
    EXPECT_EQ(closes, 1);
    EXPECT_FALSE(chan_find(id));
}

TEST_F(Channels, TooMuchInputEndsAnyProtocolWithItsCloseCallback) {
    configure("max_tcp_data_size 10000\n");
    auto [c, peer] = accept_link();
    peer.send(std::string(20'000, 'x'));
    receive(peer);
    // Input stops exactly at the limit, and the other half of the 20,000 bytes never gets into the
    // buffer.
    EXPECT_EQ(c.input.size(), 10'000u);
    peer.close();
    EXPECT_TRUE(run_until([] { return closes == 1; }));
}

TEST_F(Channels, OfTooMuchUnfinishedInputWhatHasStoppedGoesFirstThenWhatHasComeLeastFar) {
    // The room is 256 parts. The first four links hold 100 + 70 + 40 + 20 = 230, so nothing
    // closes. The third caller's 30 make 260, and the silent link goes, which leaves 240. His 20
    // more make 260 again, and now the early link has come least far.
    const size_t part = chan_unfinished_room() / 256, often = 16 << 20;
    const auto link_with = [&](uint32_t address, size_t parts) {
        link each = accept_link();
        chan_set_caller(each.c, chan_caller_at(address));
        each.c.gathered_bytes = parts * part;
        return each;
    };
    const link other = link_with(1, 100), far = link_with(2, 70), early = link_with(2, 40), silent = link_with(2, 20);
    silent.c.last_read -= 60;
    chan_count_input(1);
    EXPECT_EQ(closes, 0);  // it looks only now and then
    chan_count_input(often);
    EXPECT_EQ(closes, 0);
    const link third = link_with(3, 30);
    chan_count_input(often);
    EXPECT_EQ(closes, 1);
    EXPECT_FALSE(silent.c.is_open());
    third.c.gathered_bytes += 20 * part;
    chan_count_input(often);
    EXPECT_EQ(closes, 2);
    EXPECT_FALSE(early.c.is_open());
}

TEST_F(Channels, WhatABrowserOnlyKeepsGivesUpItsPlaceFirst) {
    std::vector<chan*> his;
    const auto add = [&](chan_type type, int silent_s) -> chan& {
        chan& c = accept_link(type).c;
        chan_set_caller(c, chan_caller_at(1));
        // Only last_activity is moved, so its distance from last_read serves below as a label that
        // identifies the channel.
        c.last_activity -= silent_s;
        his.push_back(&c);
        return c;
    };
    add(chan_type::http, 1);
    add(chan_type::http, 2);
    add(chan_type::nntp, 3);
    add(chan_type::http, 4).update_listener = true;
    add(chan_type::http, 5).client = true;
    chan& uploading = add(chan_type::http, 6);
    uploading.head.emplace();
    add(chan_type::http, 7).framed = true;
    std::vector<time_t> silent_s;
    while (const chan* c = chan_to_give_up(his, nullptr)) {
        silent_s.push_back(c->last_read - c->last_activity);
        std::erase(his, c);
    }
    // The two plain browser connections go first, the longer idle one ahead. The framed one has
    // been quiet longest and is still the one that remains.
    EXPECT_EQ(silent_s, (std::vector<time_t>{2, 1, 6, 5, 4, 3}));  // and nobody loses his only one
}

TEST_F(Channels, AProxysConnectionIsTheVisitorsFromHisHeadUntilHisAnswerHasGone) {
    static std::shared_ptr<chan_caller> payer;
    static const std::string reply(20'000'000, 'x');
    const auto proxy = chan_caller_at("127.0.0.1");
    auto [c, peer] = accept_link(chan_type::http);
    chan_set_caller(c, proxy);
    c.on_read = web_read;
    c.on_request = [](chan& served) {
        payer = chan_payer();
        chan_send(served, served.head->post ? reply : "ok");
    };
    const auto ask = [&](const std::string& lines) {
        peer.send(get_request("/", "Connection: keep-alive\r\n" + lines));
        EXPECT_EQ(receive(peer, 2), "ok");
        EXPECT_EQ(c.caller, proxy);
        return payer;
    };
    const struct {
        const char *calls_from, *lines, *pays;
    } cases[] = {
        {"127.0.0.1", "X-Forwarded-For: 203.0.113.5\r\n", "203.0.113.5"},
        {"127.0.0.1", "X-Forwarded-For: 2001:db8:1:2:3:4:5:6\r\n", "2001:db8:1:2::"},
        {"127.0.0.1", "", "127.0.0.1"},
        {"127.0.0.1", "Via: 1.1 proxy\r\n", "127.0.0.1"},
        {"198.51.100.7", "X-Forwarded-For: 203.0.113.5\r\n", "127.0.0.1"},  // not believed
    };
    for (const auto& each : cases) {
        // Changes only whom the header seems to come from. The booked caller is still the proxy,
        // so he pays when the header is not believed. An IPv6 visitor is booked under the first
        // four groups of his address.
        c.remote_ip = each.calls_from;
        EXPECT_EQ(ask(each.lines), chan_caller_at(each.pays)) << each.calls_from << " " << each.lines;
    }

    c.remote_ip = "127.0.0.1";
    peer.send(post_request("/", "", "Connection: keep-alive\r\nX-Forwarded-For: 203.0.113.9\r\n"));
    const auto visitor = chan_caller_at("203.0.113.9");
    // The request is over once the head is gone, but the reply is too large for the sockets to
    // hold. What is unread must stay on the visitor's account until the peer has taken it all.
    ASSERT_TRUE(run_until([&] { return payer == visitor && !c.head; }));
    EXPECT_GT(visitor->unread_bytes, 0u);
    EXPECT_EQ(proxy->unread_bytes, 0u);
    EXPECT_EQ(c.caller, visitor);
    EXPECT_EQ(receive(peer, reply.size()).size(), reply.size());
    EXPECT_EQ(visitor->unread_bytes, 0u);
    EXPECT_EQ(visitor->waiting + proxy->waiting, 0);
    EXPECT_EQ(c.caller, proxy);
}

TEST_F(Channels, ARefusedConnectIsSeenAsFailedWithoutAnyOutput) {
    chan& c = *chan_new(chan_class::always);
    c.on_close = [](chan&) { closes++; };
    chan_add(c);
    ASSERT_TRUE(chan_tcp_openx(c, "127.0.0.1", free_port(), false));
    EXPECT_TRUE(run_until([] { return closes == 1; }));
    EXPECT_TRUE(c.connect_failed);
}

TEST_F(Channels, AParkedRequestHoldsItsChannelAndTheRequestsBehindIt) {
    auto [c, peer] = accept_link(chan_type::http);
    c.on_read = web_read;
    c.keep_alive = false;
    c.head.emplace();
    // Set up by hand as a request whose answer comes later. Output still flows meanwhile, but the
    // input behind it must stay untouched.
    c.framed = c.waiting = true;
    chan_send(c, "earlier reply;");
    std::string next = post_request("/parlevo", "cmd=x");
    next.pop_back();  // so that it is framed up to its body, and no further
    peer.send(next);

    EXPECT_EQ(receive(peer, 14), "earlier reply;");
    ASSERT_TRUE(run_until([&] { return c.input.size() == next.size(); }));
    web_request_finish(c);
    EXPECT_TRUE(c.is_open() && c.framed) << "it is still waiting";

    chan_send(c, "late reply;");
    c.waiting = false;
    web_request_finish(c);
    EXPECT_EQ(receive(peer, 11), "late reply;");
    ASSERT_TRUE(c.is_open() && c.head);
    EXPECT_EQ(c.head->path, "parlevo");
    // The next head was taken off the input when the wait ended. Its body lacks one byte, so it
    // stays where it is.
    EXPECT_EQ(c.input.view(), "cmd=");
}

TEST_F(Channels, WhoSendsManyRequestsAtOnceGoesOnInTurnAndReadsHisReplies) {
    static std::map<int, int> served;
    served.clear();
    const auto serve_requests = [this](chan_callback on_request) {
        link made = accept_link(chan_type::http);
        made.c.on_read = web_read;
        made.c.on_request = on_request;
        return made;
    };
    const chan_callback work = [](chan& c) {
        served[c.id]++;
        std::this_thread::sleep_for(1ms);
    };
    std::string many;
    for (int i = 0; i < 200; i++) many += "GET / HTTP/1.0\r\nConnection: keep-alive\r\n\r\n";

    link greedy = serve_requests(work), other = serve_requests(work);
    greedy.peer.send(many);
    ASSERT_TRUE(run_until([&] { return served[greedy.c.id] > 0; }));
    other.peer.send(get_request("/"));
    ASSERT_TRUE(run_until([&] { return served[other.c.id] == 1; }));
    EXPECT_LT(served[greedy.c.id], 100);
    // All 200 requests came in one go, so the loop has to continue from the buffer without any new
    // bytes on the socket.
    EXPECT_TRUE(run_until([&] { return served[greedy.c.id] == 200; }));

    static const std::string reply(1'000'000, 'x');
    link deaf = serve_requests([](chan& c) {
        served[c.id]++;
        chan_send(c, reply);
    });
    deaf.peer.send(many);
    // The peer reads nothing, so serving must stop while a reply is pending, or the output would
    // grow towards 200 MB.
    for (int pass = 0; pass < 100; pass++) chan_run(1);
    EXPECT_LT(served[deaf.c.id], 50) << "the sockets hold some of it";
    EXPECT_LT(deaf.c.output.size(), 2 * reply.size());
    EXPECT_EQ(receive(deaf.peer, 200 * reply.size()).size(), 200 * reply.size());
    deaf.peer.send(get_request("/"));
    EXPECT_TRUE(run_until([&] { return served[deaf.c.id] == 201; }));
}

TEST_F(Channels, SocketsMoveHighButNeverOntoAnOpenFile) {
    link first = accept_link();
    EXPECT_GE(first.c.fd, 256);
    std::vector<int> files;
    for (int number = 256; number < 1024; number++)
        if (number != first.c.fd) files.push_back(dup2(STDERR_FILENO, number));
    link crowded = accept_link();
    EXPECT_LT(crowded.c.fd, 256);
    chan_send(crowded.c, "x");
    EXPECT_EQ(receive(crowded.peer, 1), "x");
    for (int file : files) EXPECT_EQ(close(file), 0);
}

TEST_F(Channels, TheStatusCountsEveryChannelOnceAndLinksAreFoundByHost) {
    link browser = accept_link(chan_type::http), client = accept_link(chan_type::http), slave = accept_link();
    browser.c.local_port = client.c.local_port = 80;
    client.c.client = client.c.ssl = true;
    client.c.client_version = 1401;
    slave.c.type = chan_type::to_slave;
    slave.c.accepted = false;
    slave.c.server_link = true;
    chan_sethost(slave.c, 7);
    chan_add(*chan_new(chan_class::always));

    std::string text;
    auto print = [&](const std::string& line) { text += line; };
    chan_status_log(print, false);
    // The socketless channel counts as disconnected and the slave link as other. The limit of 800
    // holds when nothing is set.
    EXPECT_EQ(text, "Currently using 4 channels of 800 maximum.\n2 connections to port 80 (1 windows client)\n"
                    "1 disconnected channels 1 other channels \n");
    chan_debug(print);
    for (const char* part : {"Type:bad Invalid socket Created on:", "Type:to slave To:127.0.0.1 Slave-id:7 Created",
                             "Type:SSL wc 1.4a From:127.0.0.1 Created"})
        EXPECT_TRUE(contains(text, part)) << part << " in " << text;

    EXPECT_EQ(chan_findhost(7), &slave.c);
    chan_for_each_slave(chan_free);
    EXPECT_FALSE(chan_findhost(7));
    EXPECT_EQ(chan_get_num_chans(), 3);
}

TEST(Addresses, DottedTextsAndPortLists) {
    // Only the shape counts: four groups of digits, if need be in brackets, without a check of
    // their range.
    for (const char* text : {"10.1.2.3", "[10.1.2.3]", "999.1.2.3"}) EXPECT_TRUE(isip(text)) << text;
    for (const char* text : {"", "10.1.2", "10..1.2", ".10.1.2", "10.1.2.3.", "10.1.2.", "a.b.c.d", "1.2.3.4:80"})
        EXPECT_FALSE(isip(text)) << text;

    // The first argument leads the list. Repeated ports, zero, negative numbers and words are
    // dropped, and a list of 199 is cut to 100.
    EXPECT_EQ(chan_parse_ports(8132, "8132 80\t80,81, 82 0 -5 x"), (std::vector{8132, 80, 81, 82}));
    std::string many;
    for (int port = 1; port < 200; port++) many += std::to_string(port) + " ";
    EXPECT_EQ(chan_parse_ports(0, many).size(), 100u);
}
