#include "core/tcplib.h"

#include <arpa/inet.h>

#include <gtest/gtest.h>

#include "support/net.h"

TEST(Addresses, AConnectionFromThePortOfAnotherOneIsNotThatOnesOtherEnd) {
    const auto from_port = [](int port, int to) {
        const int fd = socket(AF_INET, SOCK_STREAM, 0), on = 1;
        setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        const auto at = [](int number) { return sockaddr_in{AF_INET, htons(number), {htonl(INADDR_LOOPBACK)}}; };
        const sockaddr_in here = at(port), there = at(to);
        EXPECT_EQ(bind(fd, reinterpret_cast<const sockaddr*>(&here), sizeof here), 0);
        EXPECT_EQ(connect(fd, reinterpret_cast<const sockaddr*>(&there), sizeof there), 0);
        return connection(fd);
    };
    listener ours, other;
    const int port = free_port();
    const connection to_ours = from_port(port, ours.port()), elsewhere = from_port(port, other.port());
    const connection accepted = ours.accept();
    EXPECT_TRUE(tcp_is_other_end(accepted.fd(), to_ours.fd()));
    EXPECT_FALSE(tcp_is_other_end(accepted.fd(), elsewhere.fd()));
}

TEST(Addresses, ThePeerIsMatchedAgainstAList) {
    const int port = free_port(), listening = socket(AF_INET, SOCK_STREAM, 0), on = 1;
    setsockopt(listening, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    const sockaddr_in address = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
    ASSERT_EQ(bind(listening, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(listening, 1), 0);
    const connection peer = connection::to(port, "127.0.0.9");
    const int accepted = accept(listening, nullptr, nullptr);

    EXPECT_EQ(lib_ip(accepted), "127.0.0.9");
    EXPECT_TRUE(lib_ip_from_match(accepted, "10.*, 127.0.0.*"));
    EXPECT_FALSE(lib_ip_from_match(accepted, "127.*,!127.0.0.9"));
    EXPECT_FALSE(lib_ip_from_match(accepted, ""));
    EXPECT_TRUE(lib_ip_from_match2(accepted, "127.0.0.9", ""));
    EXPECT_EQ(lib_ip(-1), "badip");
    EXPECT_FALSE(lib_ip_from_match(-1, "*"));
}
