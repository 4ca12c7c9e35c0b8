#include "core/web.h"

#include <utility>

#include "base/emsg.h"
#include "core/chan_loop.h"
#include "core/ini.h"
#include "core/kalto.h"

namespace {

constexpr size_t kept_body_bytes = 8192;   // a larger body's memory is given back with its request
constexpr int link_messages_per_pass = 2;  // so that fifty busy slaves keep nobody waiting

bool is_link(const chan& c) {
    return c.server_link || c.type == chan_type::to_master;
}

// Moves a complete head from the input into c.head. False while there is none, and when it is refused.
bool web_headers(chan& c) {
    if (c.input.view().starts_with("\r\n")) {  // some senders, we too, put one after a body
        dmsg("Removing crlf from front of next request\n");
        c.input.drop(2);
    }
    size_t length = c.input.length_through("\r\n\r\n");
    if (length == 0) return false;
    head& h = c.head.emplace(head_parse(c.input.view().substr(0, length)));
    c.input.drop(length);

    c.msie = h.is_msie;
    if (h.is_msie && c.ssl_state && ini_true(setting::ssl_msie_bug_workarounds)) {
        tmsg("Applying ie keep-alive fix for ssl\n");
        h.keep_alive = false;
    }
    if (static_cast<size_t>(h.content_length) > chan_max_in_bytes()) {
        tmsg("Too much at content-length\n");
        chan_send_tomuchmsg_and_close(c);
        return false;
    }
    c.keep_alive = h.keep_alive;
    return true;
}

bool take_body(chan& c) {
    size_t length = c.head->content_length;
    if (c.input.size() < length) {
        dmsg("Waiting for content, len=%d upto=%d\n", c.head->content_length, static_cast<int>(c.input.size()));
        return false;
    }
    c.body = c.input.view().substr(0, length);
    c.input.drop(length);
    return true;
}

void dispatch(chan& c) {
    c.framed = c.dispatching = true;
    c.on_request(c);
    c.dispatching = false;
}

void end_request(chan& c) {
    dmsg("request finished on chan %d\n", c.id);
    if (c.is_open() && !c.sending() && !c.keep_alive) {
        dmsg("Closing as not keepalive\n");
        chan_do_close(c);
    }
    c.head.reset();
    c.body.clear();
    if (c.body.capacity() > kept_body_bytes) c.body.shrink_to_fit();
    c.body_at = 0;
    c.framed = false;
}

}  // namespace

void web_read(chan& c) {
    dmsg("web read on chan %d\n", c.id);
    // What a server sends faster than we can take it waits in its own output, not in our input.
    const bool behind = is_link(c) && (c.waiting || std::exchange(c.input_backlog, false));
    if ((!behind && !chan_readin(c)) || c.input.empty()) return;
    kalto_set_cmd("web_read");
    if (c.waiting)
        imsg("Still processing waiting request\n");
    else
        web_request_process(c);
}

void web_request_process(chan& c) {
    // An outgoing request has one reply: what its peer sends after that is not a request to us.
    for (int served = 0; !c.framed && !c.shutting_down && !c.request_done; served++) {
        if (served == link_messages_per_pass && is_link(c)) {
            c.input_backlog = true;
            return chan_read_again(c);
        }
        if (!c.head && !web_headers(c)) return;
        if (!take_body(c)) return;
        dispatch(c);
        if (!c.waiting) end_request(c);
    }
}

void web_request_finish(chan& c) {
    if (!c.framed || c.dispatching || c.waiting) return;
    end_request(c);
    if (!c.input.empty()) chan_read_again(c);
}
