#include "core/web.h"

#include <algorithm>

#include "base/emsg.h"
#include "core/chan_loop.h"
#include "core/chan_share.h"
#include "core/ini.h"
#include "core/kalto.h"

namespace {

constexpr size_t kept_body_bytes = 8192;         // a larger body's memory is given back with its request
constexpr size_t most_head_bytes = 128 * 1024;   // whatever a body may have
constexpr size_t most_read_ahead_bytes = 65536;  // behind a request that waits for its answer

size_t most_body_bytes(const chan& c) {
    return std::min(c.most_reply_bytes, chan_max_in_bytes());
}

void refuse_too_large(chan& c) {
    c.type == chan_type::web_request ? chan_do_close(c) : chan_send_tomuchmsg_and_close(c);
}

// What the peer sends after this cannot be told from the body.
void refuse(chan& c) {
    c.keep_alive = false;
    c.request_done = true;
    c.head.reset();
    c.body.clear();
    c.input.clear();
    chan_upper.refuse(chan_refusal::bad_request, c.fd, &c);
}

// Moves a complete head from the input into c.head. False while there is none, and when it is refused.
bool web_headers(chan& c) {
    if (c.input.view().starts_with("\r\n")) {  // some senders, we too, put one after a body
        dmsg("Removing crlf from front of next request\n");
        c.input.drop(2);
    }
    size_t length = c.input.length_through("\r\n\r\n");
    if (length == 0) {
        if (c.input.size() > most_head_bytes) refuse_too_large(c);
        return false;
    }
    head& h = c.head.emplace(head_parse(c.input.view().substr(0, length)));
    c.input.drop(length);

    c.msie = h.is_msie;
    if (h.is_msie && c.ssl_state && ini_true(setting::ssl_msie_bug_workarounds)) {
        tmsg("Applying ie keep-alive fix for ssl\n");
        h.keep_alive = false;
    }
    if (static_cast<size_t>(h.content_length) > most_body_bytes(c)) {
        tmsg("Too much at content-length\n");
        refuse_too_large(c);
        return false;
    }
    if (h.unclear_length) {
        refuse(c);
        return false;
    }
    c.keep_alive = h.keep_alive;
    c.chunks = {};
    chan_lend_to_visitor(c);
    return true;
}

bool take_chunked_body(chan& c) {
    const chunked_result result = chunked_read(c.chunks, c.input, c.body, most_body_bytes(c));
    if (result == chunked_result::too_large) refuse_too_large(c);
    if (result == chunked_result::malformed) refuse(c);
    return result == chunked_result::complete;
}

bool take_body(chan& c) {
    if (c.head->chunked) return take_chunked_body(c);
    size_t length = c.head->content_length;
    if (c.input.size() < length) {
        dmsg("Waiting for content, len=%d upto=%d\n", c.head->content_length, static_cast<int>(c.input.size()));
        return false;
    }
    c.input.take(length, c.body);
    return true;
}

void dispatch(chan& c) {
    const chan_charge charge(&c);  // the head may have told who pays after the callback had begun
    c.dispatching = true;
    c.on_request(c);
    c.dispatching = false;
}

void end_request(chan& c) {
    dmsg("request finished on chan %d\n", c.id);
    c.head.reset();
    c.body.clear();
    if (c.body.capacity() > kept_body_bytes) c.body.shrink_to_fit();
    c.body_at = 0;
    c.framed = false;
    chan_close_if_over(c);
}

}  // namespace

void web_read(chan& c) {
    dmsg("web read on chan %d\n", c.id);
    if (!chan_readin(c) || c.input.empty()) return;
    kalto_set_cmd("web_read");
    if (!c.framed) return web_request_process(c);
    imsg("Still processing waiting request\n");
    c.input_backlog = c.input.size() > most_read_ahead_bytes;
}

void web_request_process(chan& c) {
    c.input_backlog = false;
    if (c.request_done) return c.input.clear();  // an outgoing request has one reply, and nothing follows a refusal
    for (bool is_first = true; !c.framed && !c.shutting_down && !c.request_done; is_first = false) {
        if (!is_first && !c.input.empty() && chan_share_is_over()) return chan_go_on_in_turn(c);
        // The reply to a request of ours may come before that has gone, and two servers that both waited for the other
        // to read first would wait for ever.
        const bool has_room = !c.on_drained && chan_has_room(c);
        if (c.type == chan_type::http && !c.input.empty() && !has_room) {
            c.input_backlog = true;
            return;
        }
        if (!c.head && !web_headers(c)) return;
        if (!take_body(c)) return;
        c.framed = true;
        if (chan_request_waits(c)) return;
        dispatch(c);
        if (!c.waiting) end_request(c);
    }
}

void web_request_begin(chan& c) {
    dispatch(c);
    web_request_finish(c);
}

void web_request_finish(chan& c) {
    if (!c.framed || c.dispatching || c.waiting) return;
    end_request(c);
    if (!c.input.empty()) chan_go_on_in_turn(c);
}
