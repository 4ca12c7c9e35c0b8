// test_network.h: a master (host id 1) and its slaves (2, 3, ...), all real servers at 127.0.0.1.
//
//     test_network servers(1);
//     ASSERT_TRUE(servers.start());
//     test_user ann(servers[1], "ann"), bob(servers[2], "bob");
//     ASSERT_TRUE(ann.join() && bob.join());
//     test_user visitor = bob.visiting(servers[1]);  // Bob at the master, with the token of his own server
#pragma once

#include <deque>

#include "support/test_server.h"

// A block of slaves.dat, with the password "pw".
inline std::string slave_block(int hid, int port, int max_groups = 5, const std::string& host = "127.0.0.1") {
    return "hid " + std::to_string(hid) + "\nhost " + host + "\npassword pw\nport " + std::to_string(port) +
           "\nmax_groups " + std::to_string(max_groups) + "\n";
}

class test_network {
public:
    // The settings are for all of them. Each slave may own five world-wide groups.
    explicit test_network(int slaves, const std::string& settings = "") {
        const test_server& master = servers_.emplace_back(settings + "domain 127.0.0.1\n");
        std::string table;
        for (int hid = 2; hid <= slaves + 1; hid++) {
            const test_server& slave =
                servers_.emplace_back(settings + "domain 127.0.0.1\nslave_pass pw\nhid " + std::to_string(hid) +
                                      "\nmaster 127.0.0.1:" + std::to_string(master.port) + "\n");
            table += slave_block(hid, slave.port);
        }
        master.write("slaves.dat", table);
    }

    test_server& operator[](int hid) { return servers_.at(hid - 1); }

    // True once every slave has logged in and knows the others.
    bool start() {
        for (test_server& server : servers_)
            if (!server.start()) return false;
        for (const test_server& server : servers_)
            if (!server.wait_for("hosts.dat", "127.0.0.1")) return false;
        return true;
    }

private:
    std::deque<test_server> servers_;
};
