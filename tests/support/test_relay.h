// test_relay.h: a mail server for the server to send to. It takes every mail, unless it is told to refuse.
//
//     test_relay relay;
//     test_server server(relay.settings() + "email_from robot@test.example\n");
//     ...
//     const relayed_mail mail = relay.wait_for("ann@x.example");
//     EXPECT_TRUE(contains(mail.body(), "password"));
#pragma once

#include <atomic>
#include <mutex>
#include <thread>

#include "support/net.h"

struct relayed_mail {
    std::string from, to;  // the envelope, in angle brackets
    std::string text;      // as it came: with CR LF and doubled dots, without the final "."

    explicit operator bool() const { return !to.empty(); }
    std::string header(std::string_view name) const;  // its first line; "" when there is none
    std::string body() const;
};

class test_relay {
public:
    test_relay();
    ~test_relay();

    std::string settings() const;  // the line smtp_host

    // The next `times` commands that begin so get this reply; "" hangs up instead. The greeting answers "(connect)",
    // and "." is the end of a mail's text.
    void answer(std::string command, std::string reply, int times = 1);

    // The first accepted mail that has this text in its envelope recipient or in itself; false when none comes.
    relayed_mail wait_for(std::string_view part, std::chrono::milliseconds limit = 30s) const;
    std::vector<relayed_mail> mails() const;
    std::vector<std::string> commands() const;  // all so far, with "(connect)" and "."
    bool wait_for_command(std::string_view command, int times = 1) const;

private:
    struct scripted_reply {
        std::string command, reply;
        int times;
    };

    void talk(connection& server);
    std::string read_line(connection& server) const;
    std::string reply_to(const std::string& command);

    listener listener_;
    mutable std::mutex mutex_;
    std::vector<scripted_reply> script_;
    std::vector<std::string> commands_;
    std::vector<relayed_mail> mails_;
    std::atomic<bool> ending_ = false;
    std::thread thread_;
};
