/*
 * Connects the ICQ protocol to the server's channels. Datagrams from the login server go to
 * icq_incoming_udp_data; direct connections, accepted or opened by us, are cut into packets for
 * icq_tcp_data. What a channel needs to know is kept in its protocol_state: the server's address
 * on the UDP channel, an icq_link on listeners and direct connections. The protocol refers to
 * channels by id, so the callbacks look each one up again.
 */
#include "gateways/icqm_channels.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include "base/bytes.h"
#include "base/emsg.h"
#include "base/safe.h"
#include "core/chan_listen.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "core/web_out.h"

namespace {

// A limit, so that a steady stream of datagrams cannot hold up everything else.
constexpr int most_datagrams_per_pass = 256;

// The protocol_state is the login server's address.
void icqm_read(chan& c) {
    // A datagram of 600 bytes arrives here cut to 513, which icq_decode_data refuses as more than
    // 512.
    char datagram[icq_max_packet_bytes + 1];  // so that one that is too long shows
    for (int count = 0; count < most_datagrams_per_pass; count++) {
        sockaddr_in from{};
        socklen_t from_size = sizeof from;
        const ssize_t size =
            recvfrom(c.fd, datagram, sizeof datagram, 0, reinterpret_cast<sockaddr*>(&from), &from_size);
        // Ends on any failure; on a nonblocking socket that is also how an empty one shows.
        if (size < 0) return;
        // The address is compared first, so datagrams from elsewhere do not reach the protocol.
        // The cast must name the exact type stored by icqm_open_udp_socket, or it throws.
        if (ntohl(from.sin_addr.s_addr) != std::any_cast<uint32_t>(c.protocol_state) ||
            !icq_incoming_udp_data({datagram, size_t(size)}))
            dmsg("Dropped an ICQ datagram of %d bytes\n", int(size));
    }
}

void icqm_tcp_read(chan& c) {
    if (!chan_readin(c)) return;
    const uint32_t peer_ip = ntohl(tcp_get_add(c.fd));
    // Each packet has its length in front, in two bytes, low one first: 03 00 means that three
    // more follow, and five are dropped in all. is_open is asked again each time, as the packet
    // before may have ended the connection.
    while (c.is_open() && c.input.size() >= 2) {
        const size_t length = get_le16(c.input.view().data());
        // The incomplete packet stays in the input until more has arrived.
        if (c.input.size() < 2 + length) return;
        // A copy, because the drop on the next line takes these bytes out of the buffer.
        const std::string packet(c.input.view().substr(2, length));
        c.input.drop(2 + length);
        if (!icq_tcp_data(c.id, peer_ip, packet, std::any_cast<icq_link&>(c.protocol_state))) chan_abandon(c);
    }
}

void make_direct(chan& c, icq_link link) {
    c.type = chan_type::icq;
    c.on_read = icqm_tcp_read;
    c.keep_alive = true;
    c.protocol_state = link;
}

void icqm_listen_read(chan& listener) {
    kalto_set_cmd(str_format("ICQ Accept on port %d", listener.listen_port));
    chan_accept_each(listener, [&](int fd) {
        // The address is checked before a channel is admitted, so a refused caller takes up none.
        if (!chan_peer_allowed(fd, setting::connections_from))
            chan_turn_away(fd, 520, "Can't connect from your ip address");
        else if (chan* c = chan_admit(listener, fd, "New ICQ connection"))
            make_direct(*c, std::any_cast<icq_link>(listener.protocol_state));
        else
            chan_turn_away(fd, 520, "Rejecting connection  - too many existing connections");
    });
}

}  // namespace

int icqm_open_udp_socket(uint32_t server_ip) {
    int port = any_udp_port;
    const int fd = tcp_listen(port, ini_get(setting::bind_address));
    if (fd < 0) return fd;
    chan& c = *chan_new(chan_class::always);
    c.type = chan_type::icq;
    c.datagram = true;
    c.on_read = icqm_read;
    c.protocol_state = server_ip;
    chan_set_socket(c, fd);
    chan_add(c);
    imsg("icqm_init(%d)\n", c.id);
    return fd;
}

void icqm_create_listen_socket(icq_session& session) {
    chan* listener = chan_new_listener(chan_class::icq, 0, icqm_listen_read);
    // Port 0 leaves the choice to the system, so the real port can be read only after the opening
    // has succeeded. On failure the session simply has no new listener.
    if (!listener || !chan_open_listener(*listener)) {
        if (listener) chan_free(*listener);
        return imsg("icqm_create_listen_socket failed\n");
    }
    listener->protocol_state = icq_link{session.number};
    session.listen_port = listener->listen_port;
    session.listen_chan_id = listener->id;
}

// Returns the channel's id, or 0 on failure. The handlers are set before the connection is opened,
// so that it is ready for whatever arrives.
int icqm_create_outgoing_socket(const std::string& address, int port, icq_link link) {
    chan* c = chan_new(chan_class::icq);
    if (!c) return 0;
    make_direct(*c, link);
    chan_add(*c);
    if (chan_tcp_openx(*c, address, port, false)) return c->id;
    imsg("icqm_create_outgoing_socket failed\n");
    chan_free(*c);
    return 0;
}

// False also when the channel has gone since the protocol noted its id.
bool icqm_tcp_write_cb(int chan_id, std::string_view bytes) {
    chan* c = chan_find(chan_id);
    return c && c->is_open() && chan_send(*c, bytes);
}

void icqm_tcp_close_cb(int chan_id) {
    if (chan* c = chan_find(chan_id)) chan_free(*c);
}
