// request_site.h: the road of a request inside the test's own process, with a handler of the test's choosing.
#pragma once

#include <sys/socket.h>

#include <functional>

#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "core/web.h"
#include "support/net.h"
#include "web/cmd.h"
#include "web/lang_site.h"
#include "web/tpl.h"

// Rows that tests add to the chains stand from here on.
constexpr int first_test_position = 1000;

// What the command "test" runs.
inline std::function<void(chan&)> test_handler;

class request_site : public lang_site {
protected:
    void SetUp() override {
        lang_site::SetUp();
        write("tpl/ok.htm", "page ||message||");
        write("tplzk/ok.htm", "success ||message||");
        write("tplzk/not_ok.htm", "failure ||message||");
        configure("");
    }
    void TearDown() override {
        chan_exit();
        lang_site::TearDown();
    }

    void configure(const std::string& settings) {
        set(settings + "\ndomain test.example");
        set_host_id(1);
        lib_init();
        cmd_ini_loaded();
        tpl_cache_clear();
    }

    // An accepted connection whose output stays queued, since no loop runs.
    static chan& open_chan() {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
        chan& c = *chan_new(chan_class::accepted);
        c.type = chan_type::http;
        c.on_request = cmd_web;
        chan_set_socket(c, ends[0]);
        chan_add(c);
        return c;
    }

    static std::string take_output(chan& c) {
        std::string bytes;
        while (!c.output.empty()) {
            bytes += c.output.view();
            c.output.clear();
            if (c.on_drained) c.on_drained(c);
        }
        return bytes;
    }

    static std::string serve(chan& c, std::string_view request) {
        c.input.append(request);
        web_request_process(c);
        return take_output(c);
    }

    // All that is sent for a request that this handler answers.
    static std::string answer_of(std::function<void(chan&)> handler, const std::string& fields = "",
                                 std::string_view headers = "") {
        test_handler = std::move(handler);
        return serve(open_chan(), get_request("/parlevo?cmd=test" + fields, headers));
    }

    static std::string body_of(const std::string& reply) {
        const size_t end = reply.find("\r\n\r\n");
        return end == reply.npos ? "no reply" : reply.substr(end + 4);
    }
};
