#include "core/chan_loop.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "base/emsg.h"
#include "base/lib_time.h"
#include "core/fd_watch.h"
#include "core/kalto.h"
#include "core/lib_active.h"
#include "core/tcplib.h"

namespace {

constexpr int share_ms = 1;
constexpr int stage_ms = 5;

std::vector<int> due_ids;
std::deque<int> greetings, backlogs;  // the ids of those who wait for their turn
int64_t share_end_ms = 0, stage_end_ms = 0;

bool wants_write(const chan& c) {
    if (c.connecting) return true;
    if (c.ssl_state && c.ssl_state->want_write) return true;  // the close notification too
    if (c.shutting_down) return false;
    return c.sending() && (!c.ssl_state || c.ssl_state->established);
}

bool wants_read(const chan& c) {
    return !c.input_backlog || c.shutting_down;
}

// False when the channel has been closed as a failed connect.
bool tcp_chan_connected(chan& c) {
    c.connecting = false;
    bool connected = tcp_connect_ok(c.fd);
    if (connected) tmsg("Connect on chan %d\n", c.id);
    if (connected && c.ssl) {
        c.ssl_state = tcp_ssl_takeover(c.fd, false);
        connected = c.ssl_state != nullptr;  // never go on in the clear
    }
    if (!connected) chan_connect_failed(c);
    return connected;
}

// Once it is over, nobody's share lasts longer than one request.
void begin_stage() {
    stage_end_ms = lib_milli_time() + stage_ms;
}

void run_callback(chan& c, bool is_read) {
    chan_callback callback = is_read ? c.on_read : c.on_write;
    if (!callback) return;
    dmsg("%s on chan %d\n", is_read ? "read" : "write", c.id);
    kalto_time_cmd_start(is_read, c.id);
    share_end_ms = std::min(lib_milli_time() + share_ms, stage_end_ms);
    callback(c);
    kalto_time_cmd_end();
}

void serve(chan& c, bool read, bool write) {
    if (std::exchange(c.read_again, false) || read) run_callback(c, true);
    if (!c.is_open() || c.connecting) return;

    c.due = c.read_again;
    if (write || wants_write(c)) run_callback(c, false);
    if (c.is_open() && wants_read(c) && c.ssl_state && tcp_ssl_has_input(*c.ssl_state)) chan_read_again(c);
    chan_watch(c);
}

void wait_for_turn(chan& c, std::deque<int>& line) {
    if (c.listed && !std::exchange(c.in_turn, true)) line.push_back(c.id);
}

void serve_ready(const fd_event& event, time_t now) {
    chan* c = chan_find(event.owner);
    if (!c || c->fd != event.fd) return;  // an earlier callback of this pass has closed it

    c->last_activity = now;
    if (event.readable) c->last_read = now;
    if (event.writable) c->last_write = now;

    if (event.broken && c->datagram) {
        if (c->on_close) c->on_close(*c);
    } else if (event.broken) {
        chan_connect_failed(*c);
    } else if (c->shutting_down) {
        chan_shutdown_continue(*c);
    } else if (c->accepted && c->ssl_state && !c->ssl_state->established) {
        wait_for_turn(*c, greetings);
    } else if (!c->connecting || tcp_chan_connected(*c)) {
        // An SSL read may have been waiting for room to write.
        serve(*c, wants_read(*c) && (event.readable || c->ssl_state), event.writable);
    }
}

// Whoever becomes due meanwhile waits for the next round, so that no channel can hold the loop.
void serve_due() {
    static std::vector<int> round;
    round.swap(due_ids);
    for (int id : round) {
        chan* c = chan_find(id);
        if (!c || !std::exchange(c->due, false)) continue;
        if (c->is_open() && !c->connecting) serve(*c, false, false);
    }
    round.clear();
}

void serve_turns(std::deque<int>& line, void (*serve_one)(chan&)) {
    begin_stage();
    for (size_t left = line.size(); left > 0 && lib_milli_time() < stage_end_ms; left--) {
        chan* c = chan_find(line.front());
        line.pop_front();
        if (!c) continue;
        c->in_turn = false;
        if (c->is_open() && !c->connecting) serve_one(*c);
    }
}

void serve_greeting(chan& c) {
    serve(c, true, false);
}

void serve_backlog(chan& c) {
    serve(c, true, false);
    chan_close_if_over(c);  // its output may have gone while there was still something to do
}

}  // namespace

bool tcp_waitchans(int wait_ms) {
    const auto has_work = [] { return !due_ids.empty() || !greetings.empty() || !backlogs.empty(); };
    auto events = fd_watch_wait(has_work() ? 0 : wait_ms);
    if (events.empty() && !has_work()) return false;

    kalto_timing_start(false);
    time_t now = time_now();
    begin_stage();
    for (const fd_event& event : events) serve_ready(event, now);
    serve_due();
    serve_turns(greetings, serve_greeting);
    serve_turns(backlogs, serve_backlog);
    std::erase_if(due_ids, [](int id) {  // those that were served after all must not keep the next pass from waiting
        const chan* c = chan_find(id);
        return !c || !c->due;
    });
    kalto_timing_end();
    return !events.empty();
}

void chan_watch(const chan& c) {
    if (c.listed && c.fd >= 0) fd_watch_set(c.fd, c.id, {wants_read(c), wants_write(c)});
}

void chan_make_due(chan& c) {
    if (c.listed && c.fd >= 0 && !std::exchange(c.due, true)) due_ids.push_back(c.id);
}

void chan_read_again(chan& c) {
    c.read_again = true;
    chan_make_due(c);
}

bool chan_share_is_over() {
    return lib_milli_time() >= share_end_ms;
}

void chan_go_on_in_turn(chan& c) {
    c.input_backlog = true;
    wait_for_turn(c, backlogs);
}
