#include "gateways/gateway_listen.h"

#include "base/emsg.h"
#include "core/ini.h"
#include "core/tcplib.h"

chan* gateway_listen(chan_class limit, int port, chan_callback on_read) {
    chan* listener = chan_new(limit);
    if (!listener) return nullptr;
    const int fd = tcp_listen(port, ini_get(setting::bind_address));
    if (fd < 0) {
        chan_free(*listener);
        return nullptr;
    }
    listener->type = chan_type::listen;
    listener->listen_port = port;
    listener->on_read = on_read;
    chan_set_socket(*listener, fd);
    chan_add(*listener);
    return listener;
}

chan* gateway_admit(const chan& listener, int fd, const char* label) {
    chan* c = chan_new(chan_class::accepted);
    if (!c) return nullptr;
    chan_inc_tot_accepted();
    c->accepted = c->keep_alive = true;
    c->local_port = listener.listen_port;
    chan_set_socket(*c, fd);
    chan_add(*c);
    cmsg("%s [%d] to port %d from [%s]\n", label, c->id, c->local_port, chan_remote_ip(*c).c_str());
    return c;
}

void gateway_turn_away(int fd, std::string_view why) {
    tcp_write(fd, "520 " + std::string(why) + "\r\n");
    socket_soft_close(fd);
}
