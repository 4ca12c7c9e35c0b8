// How channels end: the orderly and the hard close, and the time-outs of the idle pass.
//
// An orderly close sends SSL's close notification, shuts our direction of the socket, and then drops input until the
// peer has finished too. Closing earlier would answer late input with a reset, which can destroy the last reply.
#include <utility>

#include "base/emsg.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/chan_listen.h"
#include "core/chan_loop.h"
#include "core/chan_share.h"
#include "core/ini.h"
#include "core/tcplib.h"
#include "core/web_out.h"

namespace {

constexpr int shutdown_limit_s = 10;
constexpr int server_link_silence_s = 60;

void socket_has_closed(chan& c) {
    chan_drop_output(c);
    chan_set_socket(c, -1);
    c.free_when_closed = true;
}

void close_hard(chan& c) {
    chan_free_ssl(c);
    if (c.fd >= 0) socket_hard_close(c.fd);
    socket_has_closed(c);
}

// False while the close notification waits for room in the socket.
bool finish_ssl(chan& c) {
    if (!c.ssl_state) return true;
    if (c.msie && ini_true(setting::ssl_msie_bug_workarounds)) {
        dmsg("SSL IE shutdown");
    } else {
        int result = tcp_ssl_shutdown(*c.ssl_state);
        dmsg("SSL shutdown %d=%d\n", c.id, result);
        if (result == 0 && !socket_drain(c.fd)) return false;
    }
    c.ssl_state.reset();
    return true;
}

// Goes as far as the socket allows; true when it is closed.
bool shutdown_step(chan& c, bool socket_is_shut) {
    if (socket_is_shut ? socket_try_close(c.fd) : finish_ssl(c) && socket_shutdown(c.fd)) {
        socket_has_closed(c);
        return true;
    }
    chan_watch(c);
    return false;
}

void do_close_by(chan& c, bool by_us) {
    if (c.shutting_down) {
        imsg("Called chan_do_close(%d), but it is already shutting down\n", c.id);
    } else if (chan_close(c, by_us) && c.on_close) {
        c.on_close(c);
    }
}

// Logs why, when the channel has been silent for longer than it may.
bool has_expired(const chan& c, time_t now) {
    int idle_s = static_cast<int>(now - c.last_activity);
    int silent_s = static_cast<int>(now - c.last_read);
    bool is_connection = c.listen_port == 0 && !c.datagram;
    bool is_link = c.type == chan_type::to_master || c.type == chan_type::to_slave;

    if (is_connection && !c.sending() && idle_s > ini_get_time(setting::socket_expire))
        cmsg("Closing chan %d - it's hasn't done anything for %d seconds and has no data waiting to be sent\n", c.id,
             idle_s);
    else if (is_connection && idle_s > ini_get_time(setting::socket_expire_pending))
        cmsg("Closing chan %d - it's hasn't done anything for %d seconds\n", c.id, idle_s);
    else if (c.type == chan_type::http && !c.datagram && silent_s > ini_get_time(setting::socket_read_expire))
        cmsg("Closing chan %d - it's hasn't sent anything for %d seconds\n", c.id, silent_s);
    else if (is_link && silent_s > server_link_silence_s)
        cmsg("Closing master/slave channel %d - it hasn't sent anything for %d seconds\n", c.id, silent_s);
    else
        return false;
    return true;
}

void check_deadlines(chan& c, time_t now) {
    if (c.fd >= 0 && c.shutting_down && c.shutdown_time + shutdown_limit_s < now) {
        tmsg("The socket (%d,%d) has been shutdown for too long - hard closing now\n", c.id, c.fd);
        close_hard(c);
        chan_do_callbacks(c);
    }
    if (c.is_open() && has_expired(c, now)) chan_do_close(c);
    if (c.waiting && c.wait_deadline != 0 && c.wait_deadline <= now) {
        imsg("wait time-out on chan %d\n", c.id);
        chan_upper.on_wait_over(c);
    }
    chan_timeout(c);
}

}  // namespace

void chan_do_close(chan& c) {
    do_close_by(c, true);
}

void chan_do_close_by_them(chan& c) {
    do_close_by(c, false);
}

void chan_abandon(chan& c) {
    c.on_read = c.on_drained = c.on_close = nullptr;
    c.free_when_closed = true;
    if (c.is_open() || c.lookup_pending) chan_do_close(c);
}

bool chan_close(chan& c, bool by_us) {
    return chan_close2(c, {.by_us = by_us});
}

bool chan_close2(chan& c, chan_closing how) {
    if (chan_log_data(c)) cmsg("Channel [%d] closing %s\n", c.id, how.by_us ? "by us" : "by them");
    if (std::exchange(c.lookup_pending, false)) c.free_when_closed = true;  // its answer must not connect any more
    if (c.fd >= 0) {
        c.free_when_closed = true;
        cmsg("Closing socket on chan %d\n", c.id);
        if (how.hard) {
            close_hard(c);
        } else if (!chan_shutdown(c)) {
            c.callbacks_pending = how.run_callbacks;
            return false;
        }
    }
    if (how.run_callbacks) chan_upper.on_gone(c, false);
    web_request_closed(c, how.run_callbacks);
    return true;
}

bool chan_shutdown(chan& c) {
    if (c.shutting_down) {
        imsg("Already shutdown chan %d\n", c.id);
        return c.fd < 0;
    }
    c.shutting_down = true;
    c.shutdown_time = time_now();
    chan_drop_output(c);
    if (c.connecting) close_hard(c);  // there is no peer yet to wait for
    if (c.fd >= 0 && !shutdown_step(c, false)) {
        dmsg("Failed to shutdown chan %d\n", c.id);
        return false;
    }
    dmsg("shutdown and closed chan %d\n", c.id);
    return true;
}

void chan_shutdown_continue(chan& c) {
    dmsg("read on shutdown chan %d\n", c.id);
    if (!shutdown_step(c, !c.ssl_state)) return;
    imsg("Closed chan %d\n", c.id);
    chan_do_callbacks(c);
}

void chan_do_callbacks(chan& c) {
    if (!std::exchange(c.callbacks_pending, false)) return;
    chan_upper.on_gone(c, false);
    if (c.on_close) c.on_close(c);
    web_request_closed(c, true);
}

void chan_free_ssl(chan& c) {
    if (c.ssl_state && !c.shutting_down) tcp_ssl_shutdown(*c.ssl_state);
    c.ssl_state.reset();
}

void chan_connect_failed(chan& c) {
    cmsg("Fail connect on chan %d\n", c.id);
    close_hard(c);
    c.connect_failed = true;
    if (c.shutting_down)
        chan_do_callbacks(c);
    else
        chan_do_close(c);
}

void chan_end(chan& c) {
    if (!c.shutting_down) c.callbacks_pending = true;
    close_hard(c);
    chan_do_callbacks(c);
}

void chan_idle() {
    time_t now = time_now();
    chan_main_check();
    for (chan* c : chan_getlist())
        if (c->listed) check_deadlines(*c, now);  // an earlier one's callback may have freed it
    chan_share_idle();
    chan_sweep();
}
