// What the status log and the administrator are told about the channels.
#include <algorithm>
#include <utility>

#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan.h"

namespace {

constexpr size_t most_ports = 100;

// Grows with each chan_inc_tot_accepted and goes back to zero when chan_status_log reports it.
int tot_accepted = 0;

struct port_use {
    int port;
    int connections = 0;
    int clients = 0;
};

// Ports stand in the order in which they are first met. Once most_ports are listed, a connection
// to a further one is left out, while those already listed still count.
void count_connection(std::vector<port_use>& ports, const chan& c) {
    auto use = std::ranges::find(ports, c.local_port, &port_use::port);
    if (use == ports.end()) {
        if (ports.size() == most_ports) return;
        // The insertion may move the elements, so the iterator that it returns replaces the old
        // one.
        use = ports.insert(use, {c.local_port});
    }
    use->connections++;
    use->clients += c.client;
}

// A count of 0 gives an empty text, so that kind drops out of the line; 2 and "listening" give "2
// listening channels ".
std::string counted(int count, const char* kind) {
    return count > 0 ? str_format("%d %s channels ", count, kind) : "";
}

// Each piece ends in a space, since chan_debug puts the next one right behind it.
std::string describe_socket(chan& c) {
    if (c.fd < 0) return "Invalid socket ";
    std::string text = !c.accepted && c.listen_port > 0
                           ? str_format("Port:%d ", c.listen_port)
                           : str_format("%s:%s ", c.accepted ? "From" : "To", chan_remote_ip(c).c_str());
    if (c.peer_hid > 0) str_appendf(text, "Slave-id:%d ", c.peer_hid);
    if (c.user) str_appendf(text, "User: %s ", chan_upper.user_text(*c.user).c_str());
    return text;
}

}  // namespace

void chan_inc_tot_accepted() {
    tot_accepted++;
}

void chan_status_log(const chan_printer& print, bool with_accepted) {
    std::string use =
        str_format("Currently using %d channels of %d maximum.", chan_get_num_chans(), chan_max_allowed());
    // Only a log that shows the number starts a new count; one without it leaves the sum for
    // later.
    if (with_accepted) str_appendf(use, " Accepted %d connections since last log", std::exchange(tot_accepted, 0));
    print(use + "\n");

    std::vector<port_use> ports;
    int disconnected = 0, listening = 0, other = 0;
    for (const chan* c : chan_getlist()) {
        // The socket is looked at first, so a listener that has not opened its port yet counts as
        // disconnected, not as listening.
        if (c->fd < 0)
            disconnected++;
        else if (c->accepted)
            count_connection(ports, *c);
        else
            (c->listen_port > 0 ? listening : other)++;
    }
    for (const port_use& each : ports) {
        std::string clients = each.clients > 0 ? str_format(" (%d windows client)", each.clients) : "";
        print(str_format("%d connections to port %d%s\n", each.connections, each.port, clients.c_str()));
    }
    print(counted(disconnected, "disconnected") + counted(listening, "listening") + counted(other, "other") + "\n");
}

void chan_debug(const chan_printer& print) {
    print("Current open channels:\r\n");
    for (chan* c : chan_getlist()) {
        // A client is shown by its version in place of the channel type.
        std::string type = c->client ? "wc " + lib_int_to_version(c->client_version) : chan_type_name(c->type);
        print(str_format("Chan:%d Type:%s%s %sCreated on:%s \r\n", c->id, c->ssl ? "SSL " : "", type.c_str(),
                         describe_socket(*c).c_str(), short_time(c->created).c_str()));
    }
}
