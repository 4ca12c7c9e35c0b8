/*
 * Tests the table of servers: how hosts.dat is read and saved, the links made from it, which
 * connections may speak for a server, and a request to one that is not listed. The table belongs
 * to the process and not to a test, so load() writes a new file and reads it in before the table
 * is used. The process itself is server 1.
 */
#include "hosts/hosts.h"

#include <gtest/gtest.h>

#include "base/lib_misc.h"
#include "hosts/host_request.h"
#include "support/data_dir.h"
#include "support/net.h"

namespace {

class Hosts : public testing::Test {
protected:
    // Number 1 then means this server, which can be looked up without a line in the file.
    Hosts() { set_host_id(1); }

    bool load(const std::string& text) {
        write_file(dir / "hosts.dat", text);
        return hosts_load();
    }

    data_dir dir{"port 8132"};
};

TEST_F(Hosts, TheFileIsReadByItsRulesAndWrittenBackTheSame) {
    // Server 2 has two lines and the later one wins, and server 3 is left out because its line has
    // no path. Tabs, a carriage return and a blank at the end do no harm, and the sixth field may
    // be absent.
    ASSERT_TRUE(load("# 9 comment 10.0.0.9 80 /p\n2 old.example 10.0.0.1 80 /p\n3 short.example 10.0.0.3 80\n"
                     "4\tfour.example 10.0.0.4 8132 /chat 10.1.*\r\n2 two.example 10.0.0.2 80 /parlevo \n"));
    const hosts two{2, "two.example", "10.0.0.2", 80, "/parlevo", ""};
    const hosts four{4, "four.example", "10.0.0.4", 8132, "/chat", "10.1.*"};
    EXPECT_EQ(hosts_list(), (std::list{four, two}));

    ASSERT_TRUE(hosts_save());
    // Empties the table, so that what is compared next can only come from the saved file.
    hosts_free();
    ASSERT_TRUE(hosts_load());
    // The entries are the same, but a round trip through the file turns their order about.
    EXPECT_EQ(hosts_list(), (std::list{two, four}));

    // A file without a single server is refused, and the table in use stays as it was.
    EXPECT_FALSE(load("# nothing\n"));
    EXPECT_EQ(hosts_list().size(), 2U);
}

TEST_F(Hosts, LinksNameTheRightServerAndPort) {
    ASSERT_TRUE(load("2 two.example 10.0.0.2 80 /parlevo\n4 four.example 10.0.0.4 8142 /chat\n"
                     "6 six'.example 10.0.0.6 80 /a_b\"><script>?\n"));
    // The link to ourselves is relative; the full one takes its port from the settings. Port 80 is
    // left out of links, as is 443 for https below.
    EXPECT_EQ(hosts_get(1), "/parlevo");
    EXPECT_EQ(hosts_get_full(1), "http://test.example:8132/parlevo");
    EXPECT_EQ(hosts_get(2), "http://two.example/parlevo");
    EXPECT_EQ(hosts_get(4), "http://four.example:8142/chat");
    EXPECT_EQ(hosts_get(5), "");
    // Quotes, brackets and the question mark are escaped, so a name or path from the file cannot
    // break out of an HTML attribute.
    EXPECT_EQ(hosts_get(6), "http://six%27.example/a_b%22%3E%3Cscript%3E%3F");
    EXPECT_EQ(hosts_domain(4), "10.0.0.4");
    EXPECT_EQ(hosts_get_data(1), "1:test.example:8132:/parlevo");
    // A name may also be a number, but only that of a known server: 5 is not listed and 0 is none.
    for (const auto& [name, hid] : {std::pair{"4", 4}, {"5", -1}, {"0", -1}, {"test.example", 1}, {"two.example", 2}})
        EXPECT_EQ(host_find_name(name), hid) << name;

    // From here links and data use the address in place of the name, except for our own, which
    // keeps its name.
    dir.load("remote_use_ip true\nssl_port 443");
    EXPECT_EQ(hosts_get(4), "http://10.0.0.4:8142/chat");
    EXPECT_EQ(hosts_get_data(4), "4:10.0.0.4:8142:/chat");
    EXPECT_EQ(hosts_self_ref(true), "https://test.example");
}

TEST_F(Hosts, OnlyItsOwnAddressesAndThisMachineSpeakForAServer) {
    ASSERT_TRUE(load("1 us 127.0.0.5 80 /p 127.0.1.*\n2 a 127.0.0.2 80 /p\n3 b 10.0.0.3 80 /p 127.0.1.*,!127.0.1.9\n"));
    const struct {
        int hid;
        const char *from, *reason;
    } cases[] = {
        {2, "127.0.0.2", ""},
        {77, "127.0.0.1", ""},
        {3, "127.0.1.8", ""},
        {1, "127.0.0.5", "Invalid originating ip address 127.0.0.5 for host 1 (expected )"},
        {1, "127.0.1.8", "Invalid originating ip address 127.0.1.8 for host 1 (expected )"},
        {2, "127.0.1.8", "Invalid originating ip address 127.0.1.8 for host 2 (expected 127.0.0.2)"},
        {77, "127.0.0.2", "Invalid originating ip address 127.0.0.2 for host 77 (expected )"},
        {3, "127.0.1.9",
         "Invalid originating ip address 127.0.1.9 for host 3 (expected 10.0.0.3 or 127.0.1.*,!127.0.1.9)"},
    };
    listener here;
    for (const auto& [hid, from, expected] : cases) {
        // The peer binds to the given loopback address, and the check reads it back from the
        // accepted socket.
        const connection peer = connection::to(here.port(), from), accepted = here.accept();
        std::string reason;
        EXPECT_EQ(host_from_ip_ok(hid, accepted.fd(), reason), !*expected) << from;
        EXPECT_EQ(reason, expected);
    }

    // Now the address of server 2 is right, and the connection is still refused because this very
    // process opened it: our own request must not pass for the word of another server.
    ASSERT_TRUE(load("2 a 127.0.0.1 " + std::to_string(here.port()) + " /p\n"));
    hosts_tell(2, "user_list", "uid=1");
    const connection from_ourselves = here.accept();
    std::string reason;
    EXPECT_FALSE(host_from_ip_ok(2, from_ourselves.fd(), reason));
    // Closes the channel that hosts_tell() left open.
    chan_exit();
}

TEST_F(Hosts, ARequestToAnUnknownServerFailsAtOnce) {
    std::string told;
    hosts_request(5, 6, 9, "user_list", "uid=1", [&](const web_result& result) {
        EXPECT_TRUE(result.request_id == 5 && result.arg == 6 && !result.ok && !result.final);
        // Adding instead of assigning would show a second call of the callback.
        told += result.text;
    });
    // Checked without running the loop, so the callback must come before hosts_requests returns.
    EXPECT_EQ(told, "No such host 9");
    EXPECT_EQ(chan_get_num_chans(), 0);
}

}  // namespace
