#include "core/web_out.h"

#include <utility>

#include "base/emsg.h"
#include "base/lang_get.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/dns2.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "core/web.h"

namespace {

constexpr int request_limit_s = 10;  // for lookup, connect, sending and reply together
constexpr size_t longest_remote_host = 99;

bool start_connect(chan& c, const std::string& address, int port) {
    int fd = tcp_openx(address, port, ini_get(setting::bind_address_out));
    if (fd < 0) return false;
    c.connecting = true;
    chan_set_socket(c, fd);
    return true;
}

void chan_lookup_cb(int id, const std::string& name, const std::string& address) {
    dmsg("chan lookup callback %d [%s]->[%s]\n", id, name.c_str(), address.c_str());
    chan* c = chan_find(id);
    if (!c || !std::exchange(c->lookup_pending, false)) return;

    int port = c->pending_port;
    if (address.empty())
        cmsg("Name lookup of [%s] failed on chan %d\n", name.c_str(), id);
    else if (start_connect(*c, address, port))
        return;
    else
        cmsg("Connection to [%s:%d] (%s:%d) failed on chan %d\n", name.c_str(), port, address.c_str(), port, id);
    chan_connect_failed(*c);
}

std::string form_lines(std::string_view boundary) {
    std::string lines =
        str_format("Server: Parlevo %s\r\nMIME-version: 1.0\r\nContent-Type: ", kalto_program_version());
    lines += boundary.empty() ? "application/x-www-form-urlencoded" : "multipart/form-data; boundary=";
    return lines.append(boundary).append("\r\n");
}

// Plain text to everybody. But a server of ours, of any release, takes for a URL-encoded form whatever does not have
// "multipart/form-data" somewhere in its type; with that it looks for parts, and finds none.
constexpr std::string_view text_lines = "Content-Type: text/plain; unlike=\"multipart/form-data; boundary=none\"\r\n";

// The request is over before its callback runs, which may close the channel and so come round again.
void end_request(chan& c, bool ok, std::string_view text, bool timed_out = false) {
    web_result_callback on_result = std::exchange(c.on_result, nullptr);
    c.request_done = true;
    c.type = chan_type::bad;
    c.keep_alive = false;
    c.free_when_closed = true;
    if (!on_result) return;
    chan* channel = ok ? &c : nullptr;
    on_result({c.web_request_id, c.request_arg, ok, true, text, channel, c.written_bytes > 0, timed_out});
}

// The lines are those of the head that tell more than the length.
void post(int request_id, int arg, const web_target& to, std::string_view lines, std::string_view body,
          web_result_callback on_result, int more_time_s = 0) {
    auto fail = [&](std::string_view text) {
        if (on_result) on_result({.request_id = request_id, .arg = arg, .ok = false, .final = false, .text = text});
    };
    chan* c = chan_new(chan_class::outgoing);
    if (!c) {
        imsg("Can't create web request channel - too many existing channels\n");
        return fail(lang_get("Can't create channel - too many existing channels"));
    }
    chan_add(*c);
    if (!chan_tcp_openx(*c, to.host, to.port, to.ssl)) {
        imsg("failed to connect");
        chan_free(*c);
        return fail("Could not create a socket");
    }

    c->type = chan_type::web_request;
    c->on_read = web_read;
    c->on_request = web_request_response_process;
    c->keep_alive = true;  // for the reply
    c->most_reply_bytes = to.most_reply_bytes;
    c->web_request_id = request_id;
    c->request_arg = arg;
    c->request_deadline = time_now() + request_limit_s + more_time_s;
    c->on_result = std::move(on_result);
    std::string request = "POST /parlevo HTTP/1.0 200\r\n";
    request.append(lines).append("Content-Length: " + std::to_string(body.size()) + "\r\n\r\n");
    request.reserve(request.size() + body.size() + 2);  // a body may be large, and to grow is to copy it
    request.append(body).append("\r\n");
    // In one piece, so that the limit on waiting output cannot refuse the end of it.
    chan_send(*c, request);
}

}  // namespace

bool chan_tcp_openx(chan& c, std::string_view host, int port, bool ssl) {
    host_and_port to = tcp_split_host(host, port);
    c.ssl = ssl;
    c.lookup_pending = c.shutting_down = false;
    c.remote_host = host.substr(0, longest_remote_host);
    cmsg("Opening %sconnection to [%s:%d] on chan %d\n", ssl ? "SSL " : "", to.host.c_str(), to.port, c.id);

    std::string address;  // stays empty for a name that cannot be had
    if (isip(to.host)) {
        address = to.host;
    } else if (auto cached = gethostbyname_non_blocking_cache_lookup(to.host)) {
        imsg("cached lookup [%s]->[%s]\n", to.host.c_str(), cached->c_str());
        address = *cached;
    } else if (gethostbyname_non_blocking(c.id, to.host, chan_lookup_cb)) {
        c.lookup_pending = true;
        c.pending_port = to.port;
        return true;
    } else {
        wmsg("Failing lookup and connection to [%s:%d]. Too many pending name lookups\n", to.host.c_str(), to.port);
    }

    if (start_connect(c, address, to.port)) return true;
    cmsg("Connection to [%s:%d] failed on chan %d\n", to.host.c_str(), to.port, c.id);
    return false;
}

std::string chan_remote_host(chan& c) {
    return c.remote_host.empty() ? chan_remote_ip(c) : c.remote_host;
}

void web_request2(int request_id, int arg, const web_target& to, std::string_view body, web_result_callback on_result,
                  bool raw, std::string_view boundary, int more_time_s) {
    post(request_id, arg, to, raw ? "" : form_lines(boundary), body, std::move(on_result), more_time_s);
}

void web_request(int request_id, int arg, const web_target& to, std::string_view body, web_result_callback on_result,
                 bool raw) {
    web_request2(request_id, arg, to, body, std::move(on_result), raw, "");
}

void web_request_text(int request_id, int arg, const web_target& to, std::string_view text,
                      web_result_callback on_result) {
    post(request_id, arg, to, text_lines, text, std::move(on_result));
}

void chan_test_cb(const web_result& result) {
    int length = static_cast<int>(result.text.size());
    tmsg("chan_test_cb(%d,%d,%d,%d) %d bytes [%s]\n", result.request_id, result.arg, result.ok, result.final, length,
         std::string(result.text).c_str());
}

void web_request_response_process(chan& c) {
    end_request(c, true, c.body);
}

void chan_timeout(chan& c) {
    if (c.type != chan_type::web_request || c.request_deadline > time_now()) return;
    tmsg("web_request time-out on chan %d (web_request_id %d)\n", c.id, c.web_request_id);
    end_request(c, false, lang_get("No reply received from remote server"), true);
    chan_do_close(c);
}

void web_request_closed(chan& c, bool tell) {
    if (c.type != chan_type::web_request) return;
    if (!tell) c.on_result = nullptr;
    end_request(c, false, tell ? lang_get("Could not connect to remote server") : "");
}
