#include "core/tcplib.h"

#include <arpa/inet.h>

#include <gtest/gtest.h>

#include "support/net.h"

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
