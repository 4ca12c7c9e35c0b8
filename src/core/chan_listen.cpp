#include "core/chan_listen.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/chan_loop.h"
#include "core/chan_share.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "core/web.h"

namespace {

constexpr size_t most_ports = 100;
constexpr int standard_port = 8132;
constexpr int most_accepts_per_pass = 64;  // a flood must leave time for those who are connected

struct port_list {
    setting main_port, extra_ports;
    bool ssl;
    std::vector<int> listener_ids;

    std::vector<int> wanted() const { return chan_parse_ports(ini_get_int(main_port), ini_get(extra_ports)); }

    std::vector<chan*> listeners() const {
        std::vector<chan*> found;
        for (int id : listener_ids)
            if (chan* listener = chan_find(id)) found.push_back(listener);
        return found;
    }
};

port_list port_lists[] = {
    {setting::port, setting::extra_ports, false},
    {setting::ssl_port, setting::extra_ssl_ports, true},
};

const char* port_word(const chan& listener) {
    return listener.ssl_listener ? "SSL port" : "port";
}

void chan_create_main(port_list& list, int port) {
    imsg("chan_create_main(%d,%d)\n", port, list.ssl);
    chan& listener = *chan_new_listener(chan_class::always, port, chan_listen_read);
    listener.ssl_listener = list.ssl;
    chan_sethost(listener, -1);
    list.listener_ids.push_back(listener.id);
    chan_try_listen2(listener, "");
}

void drop_unwanted_listeners(port_list& list) {
    std::vector<int> wanted = list.wanted();
    for (chan* listener : list.listeners()) {
        if (std::ranges::count(wanted, listener->listen_port) > 0) {
            imsg("Still ok listening on port %d\n", listener->listen_port);
            continue;
        }
        imsg("Don't need to listen on port %d anymore\n", listener->listen_port);
        std::erase(list.listener_ids, listener->id);
        chan_free(*listener);
    }
}

void add_missing_listeners(port_list& list) {
    std::vector<chan*> kept = list.listeners();
    for (int port : list.wanted()) {
        if (std::ranges::count(kept, port, &chan::listen_port) > 0) {
            imsg("Still have channel listening on port %d\n", port);
            continue;
        }
        imsg("Need to create new channel for listening on port %d\n", port);
        chan_create_main(list, port);
    }
}

bool listen_at(chan& listener, const std::string& address) {
    const int fd = tcp_listen(listener.listen_port, address);
    if (fd < 0) return false;
    listener.listen_address = address;
    chan_set_socket(listener, fd);
    return true;
}

// Those of the other protocols too. One port of all addresses and of a single one cannot both be open, so the old
// socket goes first; with an address that cannot be used nobody could reach the console any more, hence the way back.
void follow_bind_address() {
    const std::string& wanted = ini_get(setting::bind_address);
    for (chan* listener : chan_getlist()) {
        if (listener->type != chan_type::listen || listener->fd < 0 || listener->listen_address == wanted) continue;
        socket_close(listener->fd);
        chan_set_socket(*listener, -1);
        if (listen_at(*listener, wanted)) {
            imsg("Port %d has moved to the address [%s]\n", listener->listen_port, wanted.c_str());
            continue;
        }
        emsg("Can not listen on port %d of the address [%s] (%s), staying with [%s]\n", listener->listen_port,
             wanted.c_str(), tcperror(), listener->listen_address.c_str());
        (void)listen_at(*listener, std::string(listener->listen_address));
    }
}

// Null when there is no place for it, even after somebody else has given one up.
chan* new_accepted(int fd) {
    std::shared_ptr<chan_caller> caller = chan_caller_at(tcp_get_add(fd));
    chan_make_room(chan_max_allowed() - 1, caller.get());
    chan* c = chan_new(chan_class::accepted);
    if (c) chan_set_caller(*c, std::move(caller));
    return c;
}

void admit(const chan& listener, int fd) {
    chan_inc_tot_accepted();
    chan* c = new_accepted(fd);
    if (!c) {
        imsg("Rejecting connection - too many existing connections\n");
        return chan_upper.refuse(chan_refusal::too_many_connections, fd, nullptr);
    }
    c->type = chan_type::http;
    c->on_read = web_read;
    c->on_request = chan_upper.on_request;
    c->accepted = true;
    c->local_port = listener.listen_port;
    c->free_when_closed = true;
    if (listener.ssl_listener) {
        c->ssl_state = tcp_ssl_takeover(fd, true);
        c->ssl = c->ssl_state != nullptr;
        dmsg("takeover %s\n", c->ssl ? "ok" : "failed");
    }
    chan_set_socket(*c, fd);
    chan_add(*c);
    cmsg("New Connection [%d] to %s %d from [%s]\n", c->id, port_word(listener), listener.listen_port,
         chan_remote_ip(*c).c_str());
    // The request has usually arrived with the connection.
    if (!c->ssl) chan_read_again(*c);
}

}  // namespace

void chan_init() {
    for (port_list& list : port_lists) {
        list.listener_ids.clear();
        for (int port : list.wanted()) chan_create_main(list, port);
    }
}

void chan_recheck_ini_vals() {
    follow_bind_address();
    // All dropping comes first, so that a port can move from one list to the other.
    for (port_list& list : port_lists) drop_unwanted_listeners(list);
    for (port_list& list : port_lists) add_missing_listeners(list);
}

void chan_main_check() {
    for (const port_list& list : port_lists)
        for (chan* listener : list.listeners()) chan_try_listen2(*listener, "");
}

bool chan_is_listening() {
    return std::ranges::any_of(port_lists, [](const port_list& list) {
        return std::ranges::any_of(list.listeners(), [](const chan* listener) { return listener->fd >= 0; });
    });
}

std::vector<int> chan_parse_ports(int main_port, std::string_view extra_ports) {
    std::vector<int> ports{main_port};
    while (auto word = token_next(extra_ports, ", \t\r")) {
        int port = str_to_int(*word);
        if (port <= 0 || std::ranges::count(ports, port) > 0) continue;
        if (ports.size() == most_ports) {
            wmsg("More than %d ports in one list: not listening on %d and those after it", int{most_ports}, port);
            break;
        }
        ports.push_back(port);
    }
    return ports;
}

chan* chan_new_listener(chan_class limit, int port, chan_callback on_read) {
    chan* listener = chan_new(limit);
    if (!listener) return nullptr;
    listener->type = chan_type::listen;
    listener->listen_port = port;
    listener->on_read = on_read;
    listener->on_close = [](chan& broken) { broken.free_when_closed = false; };  // it stays, to listen again
    chan_add(*listener);
    return listener;
}

bool chan_open_listener(chan& listener) {
    return listen_at(listener, ini_get(setting::bind_address));
}

bool chan_try_listen2(chan& listener, const char* label) {
    if (listener.fd >= 0 || listener.listen_port <= 0) return true;
    imsg("chan_try_listen(%d)\n", listener.listen_port);
    bool tried_before = listener.listen_tried;
    listener.listen_tried = true;

    if (!chan_open_listener(listener)) {
        LOG_FROM_HERE((tried_before ? imsg2 : emsg2), "Can not listen on%s socket(%s %d) %s%s\n", label,
                      port_word(listener), listener.listen_port, tcperror(),
                      tried_before ? "" : ". The server goes on trying");
        return false;
    }

    std::string news =
        str_format("We are now listening on%s %s %d\n", label, port_word(listener), listener.listen_port);
    if (tried_before) emsg_log(news);
    imsg("%s", news.c_str());
    tmsg("%s", news.c_str());
    if (listener.listen_port == standard_port) (void)file_replace(file_root("started.once"), "x\n");
    return true;
}

void chan_accept_each(const chan& listener, const std::function<void(int fd)>& take) {
    for (int count = 0, fd; count < most_accepts_per_pass && (fd = tcp_accept(listener.fd)) >= 0; count++) take(fd);
}

bool chan_peer_allowed(int fd, setting patterns) {
    return !ini_def(patterns) || lib_ip_from_match(fd, ini_get(patterns));
}

chan* chan_admit(const chan& listener, int fd, const char* label) {
    chan* c = new_accepted(fd);
    if (!c) return nullptr;
    chan_inc_tot_accepted();
    c->accepted = c->keep_alive = c->free_when_closed = true;
    c->local_port = listener.listen_port;
    chan_set_socket(*c, fd);
    chan_add(*c);
    cmsg("%s [%d] to port %d from [%s]\n", label, c->id, c->local_port, chan_remote_ip(*c).c_str());
    return c;
}

void chan_turn_away(int fd, int code, const std::string& why) {
    tcp_write(fd, str_format("%d %s\r\n", code, why.c_str()));
    socket_soft_close(fd);
}

void chan_listen_read(chan& listener) {
    static long long total = 0;
    dmsg("accept incoming connection\n");
    kalto_set_cmd(str_format("Accept on %s %d", port_word(listener), listener.listen_port));

    int accepted = 0;
    for (int fd; accepted < most_accepts_per_pass && (fd = tcp_accept(listener.fd)) >= 0; accepted++) {
        if (!chan_peer_allowed(fd, setting::connections_from))
            chan_bad_ip_message_and_close(fd);
        else
            admit(listener, fd);
    }
    total += accepted;
    dmsg("Accepted %d connections (%lld total)\n", accepted, total);
    if (accepted == 0) imsg("failed to accept incoming connection\n");
}

void chan_bad_ip_message_and_close(int fd) {
    chan_upper.refuse(chan_refusal::address_not_allowed, fd, nullptr);
}

std::string chan_server_certificate_name() {
    return file_root("certificate_" + kalto_domain() + ".pem");
}

std::string chan_server_private_key_name() {
    return file_root("private_key_" + kalto_domain() + ".pem");
}
