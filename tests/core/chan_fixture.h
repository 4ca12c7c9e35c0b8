// chan_fixture.h: the channel layer inside the test's own process, which plays the main loop and the peers.
#pragma once

#include <gtest/gtest.h>

#include "core/chan.h"
#include "core/dns2.h"
#include "core/ini.h"
#include "core/tcplib.h"
#include "support/net.h"

class chan_fixture : public testing::Test {
protected:
    chan_fixture() { configure(""); }
    ~chan_fixture() override {
        chan_exit();
        gethostbyname_free();
        gethostbyname_cache_free_all();
        ini_free();
    }

    void configure(const std::string& settings) {
        write_file(dir / "parlevosvr.ini", settings + "path " + dir.path() + "\ndomain test.example\n");
        ini_setini(dir / "parlevosvr.ini");
        ASSERT_TRUE(ini_load());
    }

    // Runs passes of the loop, without its timers.
    static bool run_until(const std::function<bool()>& done) {
        const time_limit limit(30s);
        while (!done() && !limit.is_over()) {
            chan_run(10);
            gethostbyname_poll(false);
        }
        return done();
    }

    // Reads from a peer while the loop runs, until so much has come or the stream ends.
    static std::string receive(connection& peer, size_t count = SIZE_MAX) {
        std::string bytes;
        peer.patience = 0ms;
        run_until([&] {
            bytes += peer.read(count - bytes.size());
            return bytes.size() == count || peer.ended();
        });
        return bytes;
    }

    struct link {
        chan& c;
        connection peer;
    };

    // An accepted channel that is kept alive, only collects its input, and counts its close callbacks.
    link accept_link(chan_type type = chan_type::smtp) {
        int port = 0;
        int listen_fd = tcp_listen(port, "127.0.0.1");
        connection peer = connection::to(port);
        tcp_waitfor(listen_fd, 30'000);

        chan& c = *chan_new(chan_class::always);
        c.type = type;
        c.accepted = c.keep_alive = true;
        c.on_read = [](chan& ready) { chan_readin(ready); };
        c.on_close = [](chan&) { closes++; };
        chan_set_socket(c, tcp_accept(listen_fd));
        chan_add(c);
        socket_close(listen_fd);
        return {c, std::move(peer)};
    }

    void SetUp() override { closes = 0; }

    scratch_dir dir;
    static inline int closes;
};
