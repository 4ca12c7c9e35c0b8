// web_out.h: connections that the server opens, and the HTTP requests it sends to peers and to desktop clients.
#pragma once

#include <string>
#include <string_view>

#include "core/chan.h"

// Begins to connect, after a lookup in the background when the host is a name; "host:port" wins over the port.
// Output may be queued at once. False when it failed already; a later failure sets connect_failed and closes the
// channel with its callbacks.
bool chan_tcp_openx(chan& c, std::string_view host, int port, bool ssl);
std::string chan_remote_host(chan& c);  // the host as it was given, else the peer's address

struct web_target {
    std::string_view host;
    int port;
    bool ssl = false;
    size_t most_reply_bytes = SIZE_MAX;  // a longer one is no reply; max_tcp_data_size is the limit for all
};
// Of one who answers with a line, or with a page when something is wrong there.
constexpr size_t most_line_reply_bytes = 256 * 1024;

// Posts the body to /parlevo on a new connection. The callback, which may be empty, is called exactly once, within
// 10 seconds and the time that is given besides, perhaps before this returns. "raw" leaves out all head lines but the
// length; a boundary declares the body a multipart form.
void web_request2(int request_id, int arg, const web_target& to, std::string_view body, web_result_callback on_result,
                  bool raw, std::string_view boundary, int more_time_s = 0);
void web_request(int request_id, int arg, const web_target& to, std::string_view body, web_result_callback on_result,
                 bool raw);
// The same for a text that is no form: "raw", and declared so that no server finds fields in it.
void web_request_text(int request_id, int arg, const web_target& to, std::string_view text,
                      web_result_callback on_result);
void chan_test_cb(const web_result& result);  // for trying a peer out: logs the result

// For the channel layer: the three ways in which a request ends.
void web_request_response_process(chan& c);
void chan_timeout(chan& c);  // nothing before the deadline
void web_request_closed(chan& c, bool tell);
