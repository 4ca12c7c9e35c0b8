#include "core/web_out.h"

#include <unistd.h>

#include "chan_fixture.h"
#include "core/kalto.h"

namespace {

class Outgoing : public chan_fixture {
protected:
    // "id arg ok final text" for every call of the callback.
    void request(const web_target& to, std::string_view body, bool raw = true, std::string_view boundary = "") {
        auto note = [this](const web_result& r) {
            results.push_back(std::to_string(r.request_id) + " " + std::to_string(r.arg) + (r.ok ? " ok" : " failed") +
                              (r.final ? " later " : " at once ") + std::string(r.text));
            if (r.channel) chan_do_close(*r.channel);
        };
        web_request2(5, 6, to, body, note, raw, boundary);
    }

    // Also makes sure that no second result follows and no channel is left.
    std::string only_result() {
        run_until([&] { return !results.empty(); });
        EXPECT_TRUE(run_until([] { return chan_get_num_chans() == 0; }));
        chan_idle();
        EXPECT_EQ(results.size(), 1u);
        return results.empty() ? "" : std::exchange(results, {}).front();
    }

    void start_lookups() {
        ASSERT_EQ(symlink(program_path("parlevodns").c_str(), (dir / "parlevodns").c_str()), 0);
        gethostbyname_init();
    }

    listener server;
    std::vector<std::string> results;
};

}  // namespace

TEST_F(Outgoing, TheRequestIsWrittenAsPeersExpectItAndTheReplyDeliveredOnce) {
    const std::string full =
        std::string("Server: Parlevo ") + kalto_program_version() + "\r\nMIME-version: 1.0\r\nContent-Type: ";
    const struct {
        bool raw;
        std::string boundary, lines, reply, result;
    } cases[] = {
        {true, "", "", "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n1 okGET / HTTP/1.0\r\n\r\n", "1 ok"},
        {false, "", full + "application/x-www-form-urlencoded\r\n", "HTTP/1.1 200 OK\r\n\r\n", ""},
        {false, "B", full + "multipart/form-data; boundary=B\r\n", "HTTP/1.0 200\r\nContent-Length: 1\r\n\r\nx", "x"},
    };
    for (const auto& [raw, boundary, lines, reply, result] : cases) {
        request({"127.0.0.1:" + std::to_string(server.port()), 1}, "a=b", raw, boundary);
        connection peer = server.accept();
        std::string expected = "POST /parlevo HTTP/1.0 200\r\n" + lines + "Content-Length: 3\r\n\r\na=b\r\n";
        EXPECT_EQ(receive(peer, expected.size()), expected);
        peer.send(reply);
        EXPECT_EQ(receive(peer), "");
        peer.close();
        EXPECT_EQ(only_result(), "5 6 ok later " + result);
    }

    // Whoever finds a body too large says so, and need not read it.
    request({"127.0.0.1", server.port()}, std::string(9'000'000, 'a'));
    connection peer = server.accept();
    receive(peer, 1);
    peer.send("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\ntoo large");
    EXPECT_TRUE(run_until([&] { return !results.empty(); }));
    peer.close();
    EXPECT_EQ(only_result(), "5 6 ok later too large");
}

TEST_F(Outgoing, EveryFailureIsToldExactlyOnce) {
    request({"127.0.0.1", free_port()}, "refused");
    EXPECT_EQ(only_result(), "5 6 failed later Could not connect to remote server");

    request({"127.0.0.1", server.port()}, "cut short");
    server.accept().send("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf");
    EXPECT_EQ(only_result(), "5 6 failed later Could not connect to remote server");

    request({"127.0.0.1", server.port(), false, 5}, "too much");
    server.accept().send("HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nlonger");
    EXPECT_EQ(only_result(), "5 6 failed later Could not connect to remote server");

    request({"127.0.0.1", server.port()}, "never answered");
    connection mute = server.accept();
    receive(mute, 1);
    chan_getlist().front()->request_deadline -= 10;
    chan_idle();
    mute.close();
    EXPECT_EQ(only_result(), "5 6 failed later No reply received from remote server");

    request({"no.lookup.program", 80}, "");
    EXPECT_EQ(only_result(), "5 6 failed at once Could not create a socket");

    configure("max_chans -100\n");
    request({"127.0.0.1", server.port()}, "");
    EXPECT_EQ(only_result(), "5 6 failed at once Can't create channel - too many existing channels");
}

TEST_F(Outgoing, NamesAreLookedUpInTheBackgroundAndFailuresRemembered) {
    start_lookups();
    request({"LocalHost", server.port()}, "");
    chan_idle();  // must not sweep a channel that has no socket yet
    ASSERT_TRUE(run_until([] { return chan_getlist().front()->fd >= 0; }));
    server.accept().send("HTTP/1.0 200\r\n\r\n");
    EXPECT_EQ(only_result(), "5 6 ok later ");
    EXPECT_EQ(gethostbyname_non_blocking_cache_lookup("localhost"), "127.0.0.1");

    request({"no..name", 80}, "");
    EXPECT_EQ(only_result(), "5 6 failed later Could not connect to remote server");
    request({"no..name", 80}, "");
    EXPECT_EQ(only_result(), "5 6 failed at once Could not create a socket");
}

TEST_F(Outgoing, SslCarriesMoreThanTheSocketsHoldInBothDirections) {
    ASSERT_TRUE(kalto_ssl_init());
    int port = 0;
    int listen_fd = tcp_listen(port, "127.0.0.1");
    std::string big;
    for (int i = 0; big.size() < 9'000'000; i++) big += std::to_string(i);
    request({"127.0.0.1", port, true}, big);
    const chan& sender = *chan_getlist().front();

    tcp_waitfor(listen_fd, 30'000);
    chan& echo = *chan_new(chan_class::accepted);
    chan_set_socket(echo, tcp_accept(listen_fd));
    socket_close(listen_fd);
    echo.ssl_state = tcp_ssl_takeover(echo.fd, true);
    echo.type = chan_type::http;
    echo.keep_alive = true;
    // A request, sent back, reads as a reply. Its output grows, and moves, under unfinished writes.
    echo.on_read = [](chan& c) {
        if (!chan_readin(c)) return;
        chan_send(c, c.input.view());
        c.input.clear();
    };
    for (const int fd : {sender.fd, echo.fd}) tcp_setsndbf(fd, 4096);
    chan_add(echo);
    EXPECT_TRUE(run_until([&] { return sender.written_bytes > 0; }));
    EXPECT_LT(echo.written_bytes + echo.output.size(), 1'000'000u) << "a slow reader would seem to take nothing";
    EXPECT_TRUE(only_result() == "5 6 ok later " + big);
}

TEST_F(Outgoing, NothingIsSentInTheClearToAPeerThatDoesNotSpeakSsl) {
    ASSERT_FALSE(tcp_ssl_init());
    request({"127.0.0.1", server.port(), true}, "pass=secret");
    connection peer = server.accept();
    peer.send("HTTP/1.1 200 OK\r\n\r\n");
    EXPECT_FALSE(contains(receive(peer), "secret"));
    peer.close();
    EXPECT_EQ(only_result(), "5 6 failed later Could not connect to remote server");
}
