// The real server, from its sockets to a framed request.
#include <openssl/x509.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <thread>

#include <gtest/gtest.h>

#include "core/encrypt_lib.h"
#include "core/kalto.h"
#include "support/test_server.h"

namespace {

// Both names contain the server's domain and are relative to its directory, so they go through
// server.path.
constexpr const char* key_file = "private_key_test.example.pem";
constexpr const char* certificate_file = "certificate_test.example.pem";
// The two requests differ in what follows the reply: after the first the server closes, which
// answer_to relies on, and after the second the connection can be used again with next_reply.
const std::string blank_request = get_request("/blank.htm");
const std::string kept_request = get_request("/blank.htm", "Connection: keep-alive\r\n");

// The whole expected reply, byte for byte, with a star in place of the date. Compare it only with
// text that has gone through undated. The length of 13 is that of the empty page at the end.
std::string blank_reply(const std::string& connection_line = "close") {
    return std::string("HTTP/1.1 200 OK\r\nServer: Parlevo ") + kalto_program_version() +
           "\r\nContent-Length: 13\r\nConnection: " + connection_line +
           "\r\nMIME-version: 1.0\r\nDate: *\r\nPragma: no-cache\r\nCache-control: no-cache\r\n"
           "Content-Type: text/html\r\n\r\n<html></html>";
}

std::string undated(std::string text) {
    for (size_t at = 0; (at = text.find("\r\nDate: ", at)) != text.npos;) {
        // Skips the 8 characters of the search text, so that the value alone is replaced and the
        // search goes on behind it. That way all replies in a longer answer are covered.
        at += 8;
        text.replace(at, text.find('\r', at) - at, "*");
    }
    return text;
}

std::string next_reply(connection& from) {
    // Takes exactly one reply off the stream and leaves the rest for the next call.
    http_reply reply = read_reply(from);
    return undated(reply.head + reply.body);
}

// All that the server says to these bytes, when it closes after that.
std::string answer_to(connection peer, std::string_view bytes) {
    peer.send(bytes);
    std::string answer = undated(peer.read_all());
    // If the server keeps the connection open, the added words make an exact comparison fail, even
    // though the bytes before them are right.
    return peer.ended() ? answer : answer + " (and no end of the stream)";
}

bool stays_silent(connection& peer, std::chrono::milliseconds time) {
    // The peer's patience is swapped for the given time and put back afterwards. An ended stream
    // does not count as silent, and a byte that does arrive is used up by the check.
    auto usual = std::exchange(peer.patience, time);
    bool silent = peer.read(1).empty() && !peer.ended();
    peer.patience = usual;
    return silent;
}

std::string repeated(const std::string& text, int times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
}

int days_from_now(const ASN1_TIME* time) {
    int days = 0, seconds = 0;
    ASN1_TIME_diff(&days, &seconds, nullptr, time);
    // Rounds to the nearest day, since both parts have the same sign and 43,200 seconds are half a
    // day. Five seconds after its creation a certificate for 3650 days has 3649 days and 86,395
    // seconds left, which gives 3650. A start of two days and five seconds ago stays at -2.
    return days + (seconds > 43'200) - (seconds < -43'200);
}

}  // namespace

TEST(Connections, RequestsAreFramedHoweverTheyAreCut) {
    test_server server;
    ASSERT_TRUE(server.start());
    EXPECT_EQ(answer_to(connection::to(server.port), blank_request), blank_reply());
    // An empty line ahead of a request is skipped. Two requests sent together are both answered,
    // although neither asks for the connection to be kept.
    EXPECT_EQ(answer_to(connection::to(server.port), "\r\n" + blank_request + blank_request),
              blank_reply() + blank_reply());
    // The body looks like the start of another request and must be skipped by its length alone.
    // The reply is therefore the same as for an empty body, followed by that of the real second
    // request.
    EXPECT_EQ(answer_to(connection::to(server.port), post_request("/blank.htm", "\r\nGET ") + "\r\n" + blank_request),
              answer_to(connection::to(server.port), post_request("/blank.htm", "")) + blank_reply());
    // Neither the plain nor the percent-encoded way up may lead to the page.
    for (const char* target : {"/../blank.htm", "/%2e%2e/blank.htm"})
        EXPECT_NE(answer_to(connection::to(server.port), get_request(target)), blank_reply()) << target;

    connection kept = connection::to(server.port);
    kept.send(kept_request);
    EXPECT_EQ(next_reply(kept), blank_reply("keep-alive"));
    EXPECT_EQ(answer_to(std::move(kept), blank_request), blank_reply());

    // The first reply goes out while the second request, which does not ask to be kept, waits for its body.
    connection late = connection::to(server.port);
    late.send(kept_request + "POST /blank.htm HTTP/1.0\r\nContent-Length: 10\r\n\r\n");
    EXPECT_EQ(next_reply(late), blank_reply("keep-alive"));
    // The body is still 10 bytes short, so nothing may be answered yet. Once they arrive there is
    // one reply, not two.
    EXPECT_TRUE(stays_silent(late, 2s));
    EXPECT_EQ(count_of(answer_to(std::move(late), "a=34567890"), "<html></html>"), 1);
}

TEST(Connections, AChunkedBodyIsOneRequestAndNothingRunsBehindAnUnclearOne) {
    test_server server("max_tcp_data_size 100000\n");
    ASSERT_TRUE(server.start());
    const std::string head = "POST /parlevo HTTP/1.1\r\nConnection: keep-alive\r\nTransfer-Encoding: chunked\r\n\r\n";
    // Two chunks of 8 bytes make up the command, one with an extension behind its size and one
    // with leading zeros. A trailer follows the last chunk, and the next request begins right
    // after it.
    const std::string body = "8;why=not\r\nv1=1.5a&\r\n00008\r\ncmd=ping\r\n0\r\nX-After: it\r\n\r\n";
    // The same command with an ordinary body sets the expected answer.
    const std::string pong = server.post({{"v1", "1.5a"}, {"cmd", "ping"}}).body;
    ASSERT_FALSE(pong.empty());
    for (const size_t piece : {size_t(1), size_t(1000)}) {
        connection peer = connection::to(server.port);
        const std::string sent = head + body + kept_request;
        // Cut into single bytes, the text breaks within sizes, line ends and trailer alike.
        for (size_t at = 0; at < sent.size(); at += piece) peer.send(std::string_view(sent).substr(at, piece));
        EXPECT_EQ(read_reply(peer).body, pong);
        EXPECT_EQ(next_reply(peer), blank_reply("keep-alive"));
    }

    const std::string refusal = "HTTP/1.1 400 Bad Request\r\nConnection: close\r\nContent-Length: 0\r\n\r\n";
    // Two statements of the length contradict each other, so it is unclear where the next request
    // begins.
    const std::string both = "POST / HTTP/1.1\r\nContent-Length: 5\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n";
    // The others have a size that is no number, a chunk with 6 bytes instead of 5, and a negative
    // size. The request before each is answered, the refusal follows, and the one behind must not
    // run, because its start cannot be known.
    for (const std::string& bad : {both, head + "x\r\n", head + "5\r\n123456\r\n0\r\n\r\n", head + "-1\r\n"})
        EXPECT_EQ(answer_to(connection::to(server.port), kept_request + bad + blank_request),
                  blank_reply("keep-alive") + refusal);
    // This size is well formed but enormous, so the answer names the limit instead of calling the
    // request bad.
    EXPECT_TRUE(contains(answer_to(connection::to(server.port), head + "fffffffffffffff\r\n"), "100,000"));
}

TEST(Connections, HeadIsAnsweredAsGetWithoutTheBody) {
    test_server server;
    ASSERT_TRUE(server.start());
    for (const char* target : {"/blank.htm", "/", "/css/parlevo.css", "/no/such"}) {
        const std::string get = get_request(target, "Connection: keep-alive\r\n");
        connection peer = connection::to(server.port);
        // The same request as GET, then as HEAD by exchanging the first three letters, then a
        // third one. If a body followed the HEAD reply, the third reply would not start where it
        // is read.
        peer.send(get + "HEAD" + get.substr(3) + kept_request);
        const std::string expected = undated(read_reply(peer).head);
        EXPECT_EQ(undated(peer.read_until("\r\n\r\n")), expected);
        EXPECT_EQ(next_reply(peer), blank_reply("keep-alive")) << target;
    }
}

TEST(Connections, TheDesktopClientsCompactHeadGetsACompactReply) {
    test_server server;
    ASSERT_TRUE(server.start());
    connection client = connection::to(server.port);
    for (int round = 0; round < 2; round++) {
        // The body has 16 bytes, as CL says. The reply has no status line and keeps the connection
        // open even for HTTP/1.0, so the second round can use it again.
        client.send("POST /parlevo HTTP/1.0\r\nCL: 16\r\n\r\nv1=1.5a&cmd=ping");
        http_reply reply = read_reply(client);
        EXPECT_EQ(reply.head, "CL: " + std::to_string(reply.body.size()) + "\r\nKA: 1\r\nContent-Type: text\r\n\r\n");
    }
    EXPECT_TRUE(stays_silent(client, 100ms));
    // With another header line before CL, the reply is an ordinary one with a status.
    EXPECT_EQ(http_exchange(server.port, "POST /parlevo HTTP/1.0\r\nX-A: b\r\nCL: 16\r\n\r\nv1=1.5a&cmd=ping").status,
              200);
}

TEST(Connections, SslWorksFromNothingAndFollowsItsFiles) {
    test_server server;
    ASSERT_TRUE(server.start());
    struct stat status;
    // The server has made the key and certificate itself at its start. The key may be read and
    // written by its owner alone.
    ASSERT_EQ(stat(server.path(key_file).c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    certificate_ptr first = encrypt_lib_read_certificate(server.path(certificate_file));
    ASSERT_TRUE(first);
    char subject[100];
    EXPECT_STREQ(X509_NAME_oneline(X509_get_subject_name(first.get()), subject, sizeof subject), "/CN=test.example");
    EXPECT_EQ(ASN1_INTEGER_get(X509_get0_serialNumber(first.get())), 0);
    EXPECT_EQ(days_from_now(X509_get0_notBefore(first.get())), -2);
    EXPECT_EQ(days_from_now(X509_get0_notAfter(first.get())), 3650);
    EXPECT_EQ(X509_get_signature_nid(first.get()), NID_sha256WithRSAEncryption);
    EXPECT_EQ(EVP_PKEY_get_bits(X509_get0_pubkey(first.get())), 2048);

    auto over_ssl = [&](std::string_view bytes) { return answer_to(connection::tls_to(server.ssl_port), bytes); };
    EXPECT_EQ(over_ssl(blank_request), blank_reply());
    // A TLS record holds at most 16,384 bytes, so the larger body needs at least 184 of them and
    // arrives over many reads.
    for (size_t size : {16'000, 3'000'000})
        EXPECT_TRUE(over_ssl(post_request("/blank.htm", std::string(size, 'a'))).ends_with("<html></html>")) << size;
    // This browser asks for the connection to be kept over SSL and is told that it closes.
    EXPECT_EQ(over_ssl(get_request("/blank.htm", "Connection: keep-alive\r\nUser-Agent: MSIE 6.0\r\n")), blank_reply());
    connection::tls_to(server.ssl_port).close();  // a browser that just hangs up
    connection::to(server.ssl_port).close();

    // Requests of a record each that arrive together, and with them the end.
    connection quick = connection::tls_to(server.ssl_port);
    // While the server is stopped, all five requests and the end of the stream pile up, so it
    // finds them together. It must answer them all before it acts on the end.
    kill(server.pid(), SIGSTOP);
    for (int i = 0; i < 5; i++) quick.send(kept_request);
    quick.end_tls();
    kill(server.pid(), SIGCONT);
    for (int i = 0; i < 5; i++) EXPECT_EQ(next_reply(quick), blank_reply("keep-alive"));

    // Reloads, checks that SSL still serves and tells whether the certificate file holds the first
    // key. It looks at the file, not at the pair in use.
    auto reloaded_key_is_the_first = [&] {
        EXPECT_TRUE(server.reload());
        EXPECT_EQ(over_ssl(blank_request), blank_reply());
        return EVP_PKEY_eq(encrypt_lib_read_public_key(server.path(certificate_file)).get(),
                           X509_get0_pubkey(first.get())) == 1;
    };
    std::filesystem::remove(server.path(certificate_file));
    // Without its certificate file, the server writes a new one for the key it still has.
    EXPECT_TRUE(reloaded_key_is_the_first());
    std::filesystem::remove(server.path(key_file));
    server.set("ssl_private_key_bits 1024");
    // Without the key, the certificate that was left is useless, so both are made anew.
    EXPECT_FALSE(reloaded_key_is_the_first());
    EXPECT_FALSE(contains(server.console(), "SSL_ERROR")) << server.console();

    // A certificate for another key is reported, and the pair in use stays.
    ASSERT_TRUE(encrypt_lib_write_certificate(server.path(certificate_file), first));
    // The file now holds the first certificate beside the second key. True here means that the
    // reload did not overwrite it, while requests are still answered with the earlier pair.
    EXPECT_TRUE(reloaded_key_is_the_first());
    EXPECT_TRUE(contains(server.console(), "SSL Key Initialisation fail ("));

    // Renewed with a key of another kind, it is the only one for all clients.
    ASSERT_EQ(run({"openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes",
                   "-subj", "/CN=renewed", "-keyout", server.path(key_file), "-out", server.path(certificate_file)})
                  .status,
              0);
    EXPECT_FALSE(reloaded_key_is_the_first());
    const std::string address = "127.0.0.1:" + std::to_string(server.ssl_port);
    const auto greeted_as = [&](const char* ciphers) {
        // TLS 1.2 is forced because its cipher names decide the kind of key the server must show.
        // An OpenSSL context can hold one certificate per kind, so an RSA pair left over from
        // before would still answer the aRSA client.
        return run({"openssl", "s_client", "-tls1_2", "-cipher", ciphers, "-connect", address}).output;
    };
    EXPECT_TRUE(contains(greeted_as("ALL"), "CN = renewed"));
    EXPECT_FALSE(contains(greeted_as("aRSA"), "CN ="));
    EXPECT_EQ(server.stop(), 0);
}

TEST(Connections, SlowGreedyAndBarredPeersDoNotHarmTheOthers) {
    test_server server("max_tcp_data_size 100000\nconnections_from 127.0.0.*,!127.0.0.9\n");
    ASSERT_TRUE(server.start());

    connection slow = connection::to(server.port);
    // Sends all but the last byte, one at a time, and has another peer served after each.
    for (size_t at = 0; at < blank_request.size() - 1; at++) {
        slow.send(blank_request.substr(at, 1));
        EXPECT_EQ(server.get("/blank.htm").body, "<html></html>");
        if (at + 4 >= blank_request.size()) std::this_thread::sleep_for(1s);  // idle passes see the unfinished head
    }
    EXPECT_EQ(answer_to(std::move(slow), "\n"), blank_reply());

    // The first never finishes a head, the second has a body one byte over the limit. The third
    // claims 2^32 bytes, which would be 0 in 32 bits, and then the request behind it would run. A
    // single reply shows that it does not.
    for (const std::string& greedy : {std::string(150'000, 'x'), post_request("/parlevo", std::string(100'001, 'x')),
                                      "POST / HTTP/1.0\r\nContent-Length: 4294967296\r\n\r\n" + blank_request}) {
        for (bool ssl : {false, true}) {
            std::string answer =
                answer_to(ssl ? connection::tls_to(server.ssl_port) : connection::to(server.port), greedy);
            EXPECT_TRUE(contains(answer, "100,000")) << answer;
            EXPECT_EQ(count_of(answer, "HTTP/1."), 1);
        }
    }

    server.set("max_tcp_data_size 10MB\n");
    ASSERT_TRUE(server.reload());
    // The line never ends and is far below the new limit, yet a reply must come.
    EXPECT_TRUE(contains(answer_to(connection::to(server.port), "GET /" + std::string(200'000, 'x')), "HTTP/1."));

    // The barred address is told so before it sends anything, while its neighbour is served as
    // usual.
    EXPECT_TRUE(contains(connection::to(server.port, "127.0.0.9").read_all(), "127.0.0.9"));
    EXPECT_EQ(answer_to(connection::to(server.port, "127.0.0.8"), blank_request), blank_reply());
    EXPECT_EQ(server.stop(), 0);
}

TEST(Connections, AFullHouseTakesAPlaceFromWhoeverHasMost) {
    test_server server("max_chans 800\n");
    ASSERT_TRUE(server.start());
    // More than the high descriptors; the two listeners count too.
    std::vector<connection> flood;
    for (int i = 0; i < 798; i++) {
        flood.push_back(connection::to(server.port));
        flood.back().send(kept_request);
        // Waiting for the reply makes sure that this connection has its place and is idle before
        // the next one comes.
        ASSERT_EQ(next_reply(flood.back()), blank_reply("keep-alive")) << i;
    }
    for (int i = 0; i < 20; i++)
        ASSERT_EQ(answer_to(connection::to(server.port, i % 2 ? "127.0.0.1" : "127.0.0.2"), blank_request),
                  blank_reply());
    // Its place was given to a newcomer, so the first connection finds the end of the stream
    // without a word. The last one is still served.
    EXPECT_EQ(flood.front().read_all(), "");
    EXPECT_TRUE(flood.front().ended());
    flood.back().send(kept_request);
    EXPECT_EQ(next_reply(flood.back()), blank_reply("keep-alive"));

    // A few free places serve any number of short connections, however fast they follow each other.
    for (int i = 0; i < 5; i++) flood.pop_back();
    // Five places are free now. Each of these connections must give its place back quickly enough
    // for those that follow.
    for (int i = 0; i < 100; i++) ASSERT_EQ(answer_to(connection::to(server.port), blank_request), blank_reply()) << i;
    EXPECT_EQ(server.stop(), 0);
}

TEST(Connections, WhoHasOnlyOnePlaceKeepsIt) {
    test_server server("max_chans 5\n");
    ASSERT_TRUE(server.start());
    std::vector<connection> guests;
    for (const char* address : {"127.0.0.2", "127.0.0.3", "127.0.0.4"}) {
        // Three guests and two listeners fill the five places. As each guest has a single
        // connection, a newcomer finds nobody to take one from.
        guests.push_back(connection::to(server.port, address));
        guests.back().send(kept_request);
        ASSERT_EQ(next_reply(guests.back()), blank_reply("keep-alive"));
    }
    // Nothing is sent here: the refusal comes on its own, as an ordinary page.
    const std::string refusal = connection::to(server.port, "127.0.0.5").read_all();
    EXPECT_TRUE(refusal.starts_with("HTTP/1.1 200 OK") && contains(refusal, "too many")) << refusal;
    EXPECT_TRUE(server.wait_for("log/info.log", "Too many open channels (5 of 5)"));
    for (connection& guest : guests) {
        guest.send(kept_request);
        EXPECT_EQ(next_reply(guest), blank_reply("keep-alive"));
    }
}

TEST(Connections, WhoHasTakenLeastIsServedNext) {
    for (const bool by_proxy : {false, true}) {  // which keeps one address for all
        test_server server;
        // An unknown command gets this page, which takes a while.
        server.write("tpl/slow.htm", repeated("||nothing||\\\n", 100'000));
        // Ten times 100,000 lines make a page of a million template lines, slow enough for the
        // other requests to queue up behind it.
        server.write("tpl/request_error.htm", repeated("||include||slow.htm||\\\n", 10));
        ASSERT_TRUE(server.start());
        const auto ask = [&](const char* address, const std::string& target) {
            // Sends without reading, so that many requests can wait at once. By proxy, the
            // connections share one address and the header tells the visitors apart.
            connection peer = connection::to(server.port, by_proxy ? "127.0.0.2" : address);
            peer.send(get_request(target, by_proxy ? std::string("X-Forwarded-For: ") + address + "\r\n" : ""));
            return peer;
        };
        std::vector<connection> greedy;
        for (int i = 0; i < 40; i++) greedy.push_back(ask("127.0.0.4", "/parlevo?cmd=nothing"));
        EXPECT_EQ(undated(ask("127.0.0.3", "/blank.htm").read_all()), blank_reply());
        int served_before = 0;
        for (connection& each : greedy) {
            each.patience = 0ms;
            // A first byte shows that this request had its turn before the single one was
            // answered. That byte is used up, which is why the later check looks for "/1.1"
            // without what comes before it.
            served_before += !each.read(1).empty();
            each.patience = 30s;
        }
        EXPECT_LT(served_before, 20);
        for (int i = 0; i < 30; i++) greedy.pop_back();  // the stop comes before their turns
        for (connection& each : greedy) EXPECT_TRUE(contains(each.read_all(), "/1.1 200 OK"));
        EXPECT_EQ(server.stop(), 0);
    }
}

TEST(Connections, WhoEndsOnlyHisSendingSideGetsHisAnswer) {
    test_server server;
    // 80,000 lines of 100 characters make 8 MB, more than the sockets take at once, so this answer
    // must go on long after the peer has ended his side.
    const std::string large = repeated(std::string(99, 'x') + "\n", 80'000);
    server.write("help/large.htm", large);
    ASSERT_TRUE(server.start());
    std::vector<connection> peers;
    // Stopped, so that request and end of stream are both there when the server first looks. The
    // end must not be taken for a hang-up.
    kill(server.pid(), SIGSTOP);
    for (int i = 0; i < 20; i++) {  // several addresses, so that they wait for each other
        peers.push_back(connection::to(server.port, i % 2 ? "127.0.0.1" : "127.0.0.2"));
        peers.back().send(i < 2 ? get_request("/help/large.htm") : i % 3 ? blank_request : kept_request);
        shutdown(peers.back().fd(), SHUT_WR);
    }
    kill(server.pid(), SIGCONT);
    for (size_t i = 2; i < peers.size(); i++) EXPECT_TRUE(peers[i].read_all().ends_with("<html></html>")) << i;
    for (size_t i = 0; i < 2; i++) EXPECT_TRUE(peers[i].read_all().ends_with(large)) << i;
}

TEST(Connections, WhoOnlyAsksForNewKeysHoldsUpNobody) {
    test_server server;
    ASSERT_TRUE(server.start());
    std::atomic<int> renewals = 0;
    // Declared after the server and the counter, so that it is stopped and joined before either of
    // them goes away.
    const std::jthread restless([&](const std::stop_token& stop) {
        connection peer = connection::tls_to(server.ssl_port);
        while (!stop.stop_requested() && peer.renew_tls_keys()) renewals++;
    });
    // If the server broke off the connection, the loop would end and this count would not be
    // reached.
    EXPECT_TRUE(eventually([&] { return renewals > 50'000; }));
    EXPECT_EQ(answer_to(connection::to(server.port), blank_request), blank_reply());
    EXPECT_EQ(answer_to(connection::tls_to(server.ssl_port), blank_request), blank_reply());
}

TEST(Connections, WhoReadsNothingKeepsNoMemoryFromOthers) {
    test_server server;
    server.write("help/large.htm", repeated(std::string(99, 'x') + "\n", 80'000));
    ASSERT_TRUE(server.start());
    const auto ask_for_it = [&](const char* address) {
        connection peer = connection::to(server.port, address);
        peer.send(get_request("/help/large.htm"));
        return peer;
    };
    connection slow = ask_for_it("127.0.0.4");
    std::vector<connection> deaf;
    // Together these ask for 240 MB and read none of it.
    for (int i = 0; i < 30; i++) deaf.push_back(ask_for_it("127.0.0.2"));

    // Who reads slowly gets all of it. Meanwhile others are served, and behind a proxy also those with the same
    // address.
    size_t got = 0;
    std::atomic<bool> is_over = false;
    std::jthread slow_reader([&] {
        // At most 20,000 bytes every 200 ms, about 100 KB a second, until 7 MB have come or the
        // rest of the test is done. What is left is then read at full speed.
        for (; !is_over && got < 7'000'000; std::this_thread::sleep_for(200ms)) got += slow.read(20'000).size();
        got += slow.read_all().size();
    });
    connection neighbour = connection::to(server.port, "127.0.0.2");
    neighbour.patience = 120s;  // the first large pages may be before him
    neighbour.send(get_request("/blank.htm", "Via: 1.1 proxy\r\n"));
    const time_limit limit(240s);
    // Between looks at the log, a peer from a third address must be answered each time, until the
    // server reports a reader who leaves too much unread.
    while (!server.wait_for("log/info.log", "bytes unread", 200ms) && !limit.is_over())
        ASSERT_EQ(answer_to(connection::to(server.port, "127.0.0.3"), blank_request), blank_reply());
    EXPECT_FALSE(limit.is_over());
    EXPECT_EQ(undated(neighbour.read_all()), blank_reply());
    is_over = true;
    // The thread writes its count without a lock, so it may be read only after the join. More than
    // 8,000,000 means the page and its head came whole.
    slow_reader.join();
    EXPECT_GT(got, 8'000'000u);
    EXPECT_EQ(server.stop(), 0);
}

TEST(Connections, ListenersWaitForABusyPortAndFollowTheSettings) {
    auto occupant = std::make_unique<listener>();
    int busy = occupant->port(), moving = free_port();
    std::string busy_text = std::to_string(busy), moving_text = std::to_string(moving);
    test_server server("extra_ports " + busy_text + "\nextra_ssl_ports " + moving_text + "\n");
    ASSERT_TRUE(server.start());

    std::string complaint = "Can not listen on socket(port " + busy_text + ")";
    // The server starts without the busy port and keeps trying. Each failure goes to the info log,
    // but the error log gets a single complaint.
    EXPECT_TRUE(eventually([&] { return count_of(server.read("log/info.log"), complaint) >= 3; }));
    occupant.reset();
    EXPECT_TRUE(server.wait_for("log/error.log", "We are now listening on port " + busy_text));
    EXPECT_EQ(count_of(server.read("log/error.log"), complaint), 1);

    connection kept = connection::to(busy);
    kept.send(kept_request);
    EXPECT_EQ(next_reply(kept), blank_reply("keep-alive"));
    // The first port is given up, and the second changes from SSL to plain in the same reload.
    server.set("extra_ports " + moving_text + "\nextra_ssl_ports 0\n");
    ASSERT_TRUE(server.reload());
    EXPECT_FALSE(connection::to(busy));
    // A connection outlives the listener that accepted it.
    EXPECT_EQ(answer_to(std::move(kept), blank_request), blank_reply());
    EXPECT_EQ(answer_to(connection::to(moving), blank_request), blank_reply());
    // The main port was not affected by the change, so its listener must not have been opened a
    // second time.
    EXPECT_EQ(count_of(server.read("log/info.log"), "Socket listen on " + std::to_string(server.port)), 1);

    const std::pair<const char*, bool> addresses[] = {
        {"127.0.0.7", false}, {"192.0.2.1", false},  // not this machine's, so the one before stays
        {"127.0.0.1", true},  {"192.0.2.1", true},  {"", true},
    };
    // The order matters, as each address is tried on top of the one before. An address that cannot
    // be bound leaves the previous one in force, so the same foreign address first yields no
    // answer and later yields one.
    for (const auto& [address, answers] : addresses) {
        server.set(std::string("bind_address ") + address + "\n");
        ASSERT_TRUE(server.reload());
        EXPECT_EQ(bool(connection::to(server.port)), answers) << address;
    }
    EXPECT_TRUE(contains(server.read("log/error.log"), "staying with [127.0.0.7]"));
}
