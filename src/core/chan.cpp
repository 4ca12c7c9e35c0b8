// The table of channels: making, finding and freeing them.
#include "core/chan.h"

#include <algorithm>
#include <climits>
#include <unordered_map>

#include "base/emsg.h"
#include "base/lang_get.h"
#include "base/lib_time.h"
#include "core/chan_loop.h"
#include "core/chan_share.h"
#include "core/fd_watch.h"
#include "core/ini.h"
#include "core/tcplib.h"

namespace {

constexpr int first_id = 1000;
constexpr int most_chans = 1004;  // select's descriptors, less a few for files
constexpr int outgoing_above_normal = 100;

struct type_row {
    const char* name;
    bool log_data;
};

constexpr type_row types[] = {
    {"bad", false},
    {"http", true},
    {"nntp", true},
    {"to master", true},
    {"to slave", true},
    {"user", false},
    {"listen", false},
    {"email", true},
    {"smtp", true},
    {"web request", true},
    {"email_pop_auth", true},
    {"check_email", true},
    {"icq", false},
    {"jabber_server_incoming", true},  // as the peer sees it; so is the next
    {"jabber_server_outgoing", true},
};

std::unordered_map<int, std::unique_ptr<chan>> chans;  // by id
int last_id = first_id - 1;
std::vector<chan*> peers;                  // those with a host id, in the order they got it
std::vector<int> just_closed;              // since the last pass ended
std::vector<std::unique_ptr<chan>> freed;  // kept until no callback can be using them

int next_id() {
    do last_id = last_id == INT_MAX ? first_id : last_id + 1;
    while (chans.contains(last_id));
    return last_id;
}

int limit_of(chan_class limit) {
    switch (limit) {
    case chan_class::always: return INT_MAX;
    case chan_class::outgoing: return chan_max_allowed() + outgoing_above_normal;
    default: return chan_max_allowed();
    }
}

bool is_dead(const chan& c) {
    return c.fd < 0 && c.free_when_closed && !c.lookup_pending;
}

// Dead channels count towards the limit, and a busy server closes more than that in the second between two sweeps.
// Channels of other protocols wait for the sweep: their owners' timers may still want to see how they ended.
void free_closed_requests() {
    for (size_t i = 0; i < just_closed.size(); i++) {  // freeing one may close another
        chan* c = chan_find(just_closed[i]);
        if (c && is_dead(*c) && (c->type == chan_type::http || c->request_done)) chan_free(*c);
    }
    just_closed.clear();
    freed.clear();
}

}  // namespace

chan* chan_new(chan_class limit) {
    if (chan_get_num_chans() >= limit_of(limit)) {
        wmsg("Too many open channels (%d of %d)\n", chan_get_num_chans(), chan_max_allowed());
        return nullptr;
    }
    int id = next_id();
    chan& c = *(chans[id] = std::make_unique<chan>());
    c.id = id;
    if (limit != chan_class::always)
        c.caller = chan_payer();  // the others serve everybody, and have limits of their own
    c.created = c.last_activity = c.last_read = c.last_write = c.taken_time = time_now();
    dmsg("created chan %d\n", id);
    return &c;
}

void chan_add(chan& c) {
    c.listed = true;
    chan_watch(c);
}

void chan_set_socket(chan& c, int fd) {
    fd_watch_remove(c.fd);
    c.fd = fd;
    if (fd < 0) {
        c.connecting = false;
        just_closed.push_back(c.id);
        return;
    }
    c.shutting_down = false;
    c.remote_ip.clear();
    chan_watch(c);
}

void chan_free(chan& c) {
    auto entry = chans.extract(c.id);
    if (!entry) return;
    freed.push_back(std::move(entry.mapped()));
    c.listed = false;
    std::erase(peers, &c);
    if (c.fd >= 0) chan_close2(c, {.hard = true, .run_callbacks = false});
    chan_upper.on_gone(c, true);
    chan_set_caller(c, nullptr);
}

void chan_sweep() {
    for (chan* c : chan_getlist())
        if (is_dead(*c)) chan_free(*c);
    freed.clear();
}

void chan_exit() {
    // All are closed before the first is freed, so that nobody is told of the others' leaving.
    for (chan* c : chan_getlist()) chan_close2(*c, {.hard = true, .run_callbacks = false});
    while (!chans.empty()) chan_free(*chans.begin()->second);
    just_closed.clear();
    freed.clear();
}

bool chan_run(int wait_ms) {
    bool any_ready = tcp_waitchans(wait_ms);
    free_closed_requests();
    if (chan_get_num_chans() > chan_max_allowed()) chan_make_room(chan_max_allowed(), nullptr);
    return any_ready;
}

chan* chan_find(int id) {
    auto found = chans.find(id);
    return found != chans.end() && found->second->listed ? found->second.get() : nullptr;
}

std::vector<chan*> chan_getlist() {
    std::vector<chan*> list;
    list.reserve(chans.size());
    for (const auto& [id, c] : chans)
        if (c->listed) list.push_back(c.get());
    std::ranges::sort(list, std::greater(), &chan::id);
    return list;
}

int chan_get_num_chans() {
    return static_cast<int>(chans.size());
}

int chan_max_allowed() {
    return std::min(ini_get_int(setting::max_chans), most_chans - outgoing_above_normal);
}

void chan_sethost(chan& c, int hid) {
    c.peer_hid = hid;
    chan_set_caller(c, nullptr);  // what a server takes is not its address's
    std::erase(peers, &c);
    if (hid > 0) peers.push_back(&c);
}

chan* chan_findhost(int hid) {
    for (auto c = peers.rbegin(); c != peers.rend(); ++c)
        if ((*c)->peer_hid == hid) return *c;
    return nullptr;
}

void chan_for_each_slave(const std::function<void(chan&)>& visit) {
    for (chan* c : std::vector(peers))  // a copy, since a visit may free one
        if (c->server_link && c->listed) visit(*c);
}

const char* chan_type_name(chan_type type) {
    return types[static_cast<int>(type)].name;
}

bool chan_log_data(const chan& c) {
    return types[static_cast<int>(c.type)].log_data;
}

const std::string& chan_remote_ip(chan& c) {
    if (c.remote_ip.empty() || c.remote_ip == unknown_address) c.remote_ip = tcp_remoteip(c.fd);
    return c.remote_ip;
}

std::string chan_my_ip(int fd) {
    return fd == 0 ? lang_get("Unknown") : tcp_myip(fd);
}
