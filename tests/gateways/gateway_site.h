// gateway_site.h: the gateways inside the test's own process, which plays the main loop, the clock and the peers.
#pragma once

#include "core/chan.h"
#include "messages/store_site.h"
#include "support/net.h"
#include "users/online.h"
#include "web/turns.h"

using lines = std::vector<std::string>;

// Runs the server's loop and its peers in turn on one thread, so a helper that blocked would also
// stop the side it waits for. Waiting therefore goes through run_until, which turns the loop
// between two looks at a condition, while sockets are polled with no patience.
class gateway_site : public store_site {
protected:
    // Channels are closed here, before the base class takes the store down.
    ~gateway_site() override { chan_exit(); }

    static bool run_until(const std::function<bool()>& done) {
        const time_limit limit(30s);
        // A condition that already holds costs no turn of the loop.
        while (!done()) {
            if (limit.is_over()) return false;
            chan_run(1);
            turns_continue();
        }
        return true;
    }

    static connection accept_from(listener& peer) {
        std::optional<connection> accepted;
        // After the time limit this leaves a connection that nobody made.
        run_until([&] { return bool(accepted.emplace(peer.accept(0ms))); });
        return std::move(*accepted);
    }

    // Reads while the loop runs, until it is enough or the stream ends.
    static std::string receive(connection& peer, const std::function<bool(const std::string&)>& enough) {
        std::string bytes;
        peer.patience = 0ms;
        EXPECT_TRUE(run_until([&] {
            // Byte by byte, so that reading stops exactly where enough is satisfied and the rest
            // is left for the next call.
            for (std::string byte; !enough(bytes) && !(byte = peer.read(1)).empty();) bytes += byte;
            return enough(bytes) || peer.ended();
        })) << bytes;
        return bytes;
    }
    static std::string receive_until(connection& peer, std::string_view end) {
        return receive(peer, [&](const std::string& bytes) { return bytes.ends_with(end); });
    }
    static std::string receive_all(connection& peer) {
        return receive(peer, [](const std::string&) { return false; });
    }

    static void befriend(const std::string& display, const std::string& address) {
        ASSERT_TRUE(user_friends_add(bob, 1, outside_uid, display, address));
    }
    static void set_state(int state) { user_state_set(1, bob, state); }
    static int state_of(std::string_view address) { return friend_state_get(bob, 1, outside_uid, address); }
    // Emptied by reading, so each call gives only what is new. Bob must be online.
    static std::string notices() { return std::exchange(user_find_online(bob)->popup, ""); }

    // What bob has been sent since the last call: "sender: text".
    lines inbox() {
        lines arrived;
        // start_mid is the first number wanted, hence one more than the last one seen.
        for (const umsg& each : umsg_get_list(bob, {.start_mid = next_mid_}).messages) {
            arrived.push_back(each.from_display + ": " + each.text);
            next_mid_ = each.mid + 1;
        }
        return arrived;
    }

private:
    int next_mid_ = 0;
};
