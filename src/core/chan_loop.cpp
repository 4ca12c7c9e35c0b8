#include "core/chan_loop.h"

#include <algorithm>
#include <memory>
#include <tuple>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/lib_time.h"
#include "core/chan_share.h"
#include "core/fd_watch.h"
#include "core/kalto.h"
#include "core/lib_active.h"
#include "core/tcplib.h"
#include "core/web.h"

namespace {

constexpr int share_ms = 1;
constexpr int stage_ms = 5;

std::vector<int> due_ids;

struct waiter {
    int id;
    std::shared_ptr<chan_caller> caller;
    bool is_shared;
};

// Those who wait for their turn, in the order in which they came: to have their input served, or their request.
std::vector<waiter> inputs, requests;
int64_t share_end_ms = 0, stage_end_ms = 0;
const chan_caller* only_caller = nullptr;  // of all that the pass serves now, so that he needs to wait for nobody

bool wants_write(const chan& c) {
    if (c.connecting) return true;
    if (c.ssl_state && c.ssl_state->want_write) return true;  // the close notification too
    if (c.shutting_down) return false;
    return c.sending() && (!c.ssl_state || c.ssl_state->established);
}

// Who waits for his turn reads on after it. Sooner, the end of the stream would take away the request that waits.
bool wants_read(const chan& c) {
    return (!c.input_backlog && !c.in_turn && !c.input_ended) || c.shutting_down;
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

bool stage_is_over() {
    return lib_milli_time() >= stage_end_ms;
}

void run_callback(chan& c, chan_callback callback, bool is_read) {
    if (!callback) return;
    dmsg("%s on chan %d\n", is_read ? "read" : "write", c.id);
    kalto_time_cmd_start(is_read, c.id);
    if (is_read) share_end_ms = std::min(lib_milli_time() + share_ms, stage_end_ms);
    callback(c);
    kalto_time_cmd_end();
}

void serve(chan& c, bool read, bool write) {
    const chan_charge charge(&c);
    const bool again = std::exchange(c.read_again, false) && !c.in_turn;
    if (again || read) run_callback(c, c.on_read, true);
    if (!c.is_open() || c.connecting) return;

    c.due = c.read_again;
    if (write || wants_write(c)) run_callback(c, c.on_write, false);
    if (c.is_open() && wants_read(c) && c.ssl_state && tcp_ssl_has_input(*c.ssl_state)) chan_read_again(c);
    chan_watch(c);
}

void wait_for_turn(chan& c, std::vector<waiter>& line) {
    if (!c.listed || std::exchange(c.in_turn, true)) return;
    line.push_back({c.id, c.caller, chan_is_shared(c)});
    if (c.caller) c.caller->waiting++;
}

// Those who share an account need not wait for each other.
bool must_read_first(const waiter& each) {
    return each.caller && !each.is_shared && chan_must_read_first(*each.caller);
}

// Each that waits counts as a millisecond, so that a new address cannot have many served before it has used anything.
double taken_ms(const waiter& each) {
    return each.caller ? each.caller->used_ms + each.caller->waiting : 0;
}

// What is nobody's, such as a link between servers, has every other turn: no account tells how much it has taken.
std::vector<waiter>::iterator next_in(std::vector<waiter>& line) {
    static bool was_nobodys = false;
    const auto place = [](const waiter& each) {
        return std::tuple(must_read_first(each), was_nobodys == !each.caller, taken_ms(each));
    };
    const auto next = std::ranges::min_element(line, {}, place);
    was_nobodys = !next->caller;
    return next;
}

bool takes_turns(const chan& c) {
    return c.accepted && c.caller;
}

// Reads for a connection, unless the time of this pass is over. Then that waits for its turn too.
bool may_read_now(chan& c) {
    if (!takes_turns(c) || !stage_is_over()) return true;
    wait_for_turn(c, inputs);
    return false;
}

bool has_request_to_serve() {
    return !std::ranges::all_of(requests, must_read_first);
}

void serve_ready(const fd_event& event, chan* c, time_t now) {
    if (!c || !c->listed || c->fd != event.fd) return;  // an earlier callback of this pass has closed it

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
        wait_for_turn(*c, inputs);
        chan_watch(*c);
    } else if (!c->connecting || tcp_chan_connected(*c)) {
        // An SSL read may have been waiting for room to write.
        const bool read = wants_read(*c) && (event.readable || c->ssl_state) && may_read_now(*c);
        serve(*c, read, event.writable);
    }
}

// Null when there are several. Their records stay until the pass is over.
const chan_caller* only_caller_of(std::span<chan* const> channels) {
    const chan_caller* first = nullptr;
    for (const chan* c : channels) {
        if (!c || !c->caller) continue;
        if (first && c->caller.get() != first) return nullptr;
        first = c->caller.get();
    }
    return first;
}

void serve_events(std::span<const fd_event> events) {
    static std::vector<chan*> owners;
    owners.clear();
    for (const fd_event& event : events) owners.push_back(chan_find(event.owner));
    only_caller = only_caller_of(owners);
    const time_t now = time_now();
    for (size_t i = 0; i < events.size(); i++) serve_ready(events[i], owners[i], now);
}

// Whoever becomes due meanwhile waits for the next round, so that no channel can hold the loop.
void serve_due() {
    static std::vector<int> ids;
    static std::vector<chan*> round;
    ids.swap(due_ids);
    round.clear();
    for (int id : ids) round.push_back(chan_find(id));
    ids.clear();
    only_caller = only_caller_of(round);
    for (chan* c : round) {
        if (!c || !c->listed || !std::exchange(c->due, false) || !c->is_open() || c->connecting) continue;
        c->read_again = c->read_again && may_read_now(*c);
        serve(*c, false, false);
    }
}

void serve_turns(std::vector<waiter>& line, void (*serve_one)(chan&)) {
    if (line.empty()) return;
    begin_stage();
    for (size_t left = line.size(); left > 0 && !stage_is_over(); left--) {
        const auto next = next_in(line);
        if (&line == &requests && must_read_first(*next)) return;
        chan* c = chan_find(next->id);
        if (next->caller) next->caller->waiting--;
        line.erase(next);
        if (!c) continue;
        c->in_turn = false;
        if (c->is_open() && !c->connecting) serve_one(*c);
    }
}

void serve_input(chan& c) {
    const bool had_backlog = c.input_backlog;
    serve(c, true, false);
    if (had_backlog) chan_close_if_over(c);  // its output may have gone while there was still something to do
}

void serve_request(chan& c) {
    const chan_charge charge(&c);
    run_callback(c, web_request_begin, true);
    if (c.is_open()) serve(c, false, false);
}

}  // namespace

bool tcp_waitchans(int wait_ms) {
    const auto has_work = [] { return !due_ids.empty() || !inputs.empty() || has_request_to_serve(); };
    auto events = fd_watch_wait(has_work() ? 0 : wait_ms);
    if (events.empty() && !has_work()) return false;

    kalto_timing_start(false);
    const bool had_requests = has_request_to_serve();
    begin_stage();
    serve_events(events);
    serve_due();
    only_caller = nullptr;
    // After something long, those who came meanwhile must be in line first.
    if (had_requests || !stage_is_over()) serve_turns(requests, serve_request);
    serve_turns(inputs, serve_input);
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

bool chan_request_waits(chan& c) {
    if (!takes_turns(c)) return false;
    if (c.caller.get() == only_caller && requests.empty() && !stage_is_over() && !chan_must_read_first(c)) return false;
    kalto_set_cmd("");  // what it takes is logged with its turn
    wait_for_turn(c, requests);
    return true;
}

void chan_go_on_in_turn(chan& c) {
    c.input_backlog = true;
    wait_for_turn(c, inputs);
}
