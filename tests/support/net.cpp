/*
 * Gives tests blocking TCP, TLS and simple HTTP on this machine. Received bytes all pass through
 * connection::read_more, which waits up to the patience and appends to unread_; the reading
 * methods take their share from that buffer, and the rest stays for the next call. A connect or
 * accept that fails yields a connection without a descriptor, on which sending fails and reading
 * returns nothing, so http_exchange then ends in a reply of status 0.
 */
#include "support/net.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <strings.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdio>
#include <random>
#include <stdexcept>

namespace {

// Below the range from which the system numbers outgoing connections.
constexpr int first_test_port = 20000, last_test_port = 32000;

sockaddr_in address_of(const char* dotted, int port) {
    return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {inet_addr(dotted)}};
}

// -1 when the port is taken.
int bound_socket(const char* dotted, int port) {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    // For a client the choice of port is left to connect, so binding to a source address does not
    // use up a port by itself.
    if (port == 0) setsockopt(fd, IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT, &on, sizeof on);
    const sockaddr_in address = address_of(dotted, port);
    if (bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return fd;
    close(fd);
    return -1;
}

bool unused(int port) {
    const int fd = bound_socket("0.0.0.0", port);
    return fd >= 0 && close(fd) == 0;
}

// The claim is an abstract socket name, which the system drops when this process ends.
bool claim(int port) {
    sockaddr_un name{.sun_family = AF_UNIX};
    std::snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "parlevo-test-port-%d", port);
    const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // The descriptor stays open on success, for closing it would give up the claim. A second claim
    // fails even within this process, so no port is given out twice.
    if (bind(fd, reinterpret_cast<sockaddr*>(&name), sizeof name) == 0) return true;
    close(fd);
    return false;
}

// A limit of up to a glance is one look.
bool readable(int fd, std::chrono::milliseconds limit) {
    constexpr std::chrono::milliseconds glance = 100ms;
    const auto look = [fd](std::chrono::milliseconds time) {
        pollfd wait{fd, POLLIN};
        return poll(&wait, 1, int(time.count())) > 0;
    };
    // poll skips a negative descriptor and would sleep out the limit.
    if (fd < 0) return false;
    if (look(std::min(limit, glance))) return true;
    if (limit <= glance) return false;
    // A limit of 250 ms is one look of 100 ms and then more such looks until another 150 ms are
    // over, so the wait can exceed the limit by nearly a glance.
    for (const time_limit rest(limit - glance); !rest.is_over();)
        if (look(glance)) return true;
    return false;
}

std::string percent_encoded(std::string_view text) {
    std::string out;
    for (const unsigned char c : text) {
        if (std::isalnum(c) || c == '_' || c == '.' || c == '-')
            out += char(c);
        else
            out += {'%', "0123456789ABCDEF"[c >> 4], "0123456789ABCDEF"[c & 15]};
    }
    return out;
}

}  // namespace

int free_port() {
    std::random_device random;
    for (;;) {
        // Even ports only, 20000 to 31998: a remainder of 4711 becomes 4710 and the port 24710.
        // The claim thus covers 24711 too, which no other caller can draw.
        const int port = first_test_port + int(random() % (last_test_port - first_test_port)) / 2 * 2;
        if (claim(port) && unused(port) && unused(port + 1)) return port;
    }
}

connection connection::to(int port, const char* from_address) {
    connection made(bound_socket(from_address, 0));
    const sockaddr_in address = address_of("127.0.0.1", port);
    if (connect(made.fd_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) made.close();
    return made;
}

connection connection::tls_to(int port) {
    static SSL_CTX* const context = SSL_CTX_new(TLS_client_method());
    connection made = to(port);
    if (!made) return made;
    // SSL_connect reads the socket itself, without readable(), so this bounds the wait for a
    // silent peer in the handshake.
    const timeval limit{.tv_sec = 30};
    setsockopt(made.fd_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    made.ssl_ = SSL_new(context);
    SSL_set_security_level(made.ssl_, 1);
    // With automatic retry, SSL_read would go on to block after a record that holds no data, past
    // the patience. read_more relies on its returning instead.
    SSL_clear_mode(made.ssl_, SSL_MODE_AUTO_RETRY);
    SSL_set_fd(made.ssl_, made.fd_);
    if (SSL_connect(made.ssl_) != 1) made.close();
    return made;
}

connection::connection(connection&& other) noexcept
    : patience(other.patience), fd_(std::exchange(other.fd_, -1)), ssl_(std::exchange(other.ssl_, nullptr)),
      unread_(std::move(other.unread_)), ended_(other.ended_) {}

connection::~connection() {
    close();
}

void connection::end_tls() {
    SSL_shutdown(ssl_);
}

bool connection::renew_tls_keys() {
    // The first call only schedules the message, the second sends it. Needs TLS 1.3; the result is
    // false otherwise.
    return SSL_key_update(ssl_, SSL_KEY_UPDATE_NOT_REQUESTED) == 1 && SSL_do_handshake(ssl_) == 1;
}

void connection::close() {
    SSL_free(std::exchange(ssl_, nullptr));
    if (fd_ >= 0) ::close(std::exchange(fd_, -1));
}

bool connection::send(std::string_view bytes) {
    while (!bytes.empty()) {
        const long sent = ssl_ ? SSL_write(ssl_, bytes.data(), int(bytes.size()))
                               : ::send(fd_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent <= 0) return false;
        bytes.remove_prefix(sent);
    }
    return true;
}

bool connection::read_more() {
    if (ended_ || !readable(fd_, patience)) return false;
    char block[65536];  // more than a TLS record, so nothing stays behind in the library
    const long got = ssl_ ? SSL_read(ssl_, block, sizeof block) : recv(fd_, block, sizeof block, 0);
    // A TLS record without data, such as a session ticket, reports WANT_READ: the stream goes on,
    // and true sends the caller round again. Any other failure counts as the end.
    if (got > 0)
        unread_.append(block, got);
    else
        ended_ = !ssl_ || SSL_get_error(ssl_, int(got)) != SSL_ERROR_WANT_READ;
    return !ended_;
}

std::string connection::read(size_t count) {
    while (unread_.size() < count && read_more()) {
    }
    std::string taken = unread_.substr(0, count);
    unread_.erase(0, count);
    return taken;
}

std::string connection::read_until(std::string_view end) {
    size_t at;
    // The whole buffer is searched again each time, so an end split between two blocks is found.
    // If it never comes, all that arrived is returned.
    while ((at = unread_.find(end)) == unread_.npos && read_more()) {
    }
    return read(at == unread_.npos ? unread_.size() : at + end.size());
}

std::string connection::read_all() {
    return read(std::string::npos);
}

listener::listener(int port) : port_(port), fd_(bound_socket("127.0.0.1", port)) {
    if (listen(fd_, 128) != 0) throw std::runtime_error("cannot listen on port " + std::to_string(port));
}

listener::~listener() {
    close(fd_);
}

connection listener::accept(std::chrono::milliseconds limit) {
    return connection(readable(fd_, limit) ? accept4(fd_, nullptr, nullptr, SOCK_CLOEXEC) : -1);
}

std::string http_reply::header(std::string_view name) const {
    // The colon and blank are compared too, so CL does not match a longer name that starts alike.
    const std::string start = std::string(name) + ": ";
    for (size_t at = 0, end; (end = head.find("\r\n", at)) != head.npos; at = end + 2)
        if (strncasecmp(head.c_str() + at, start.c_str(), start.size()) == 0)
            return head.substr(at + start.size(), end - at - start.size());
    return "";
}

http_reply read_reply(connection& from) {
    http_reply reply{.head = from.read_until("\r\n\r\n")};
    if (reply.head.starts_with("HTTP/")) reply.status = std::atoi(reply.head.c_str() + reply.head.find(' '));
    // The length stands under one of two names; the missing one adds an empty string.
    const std::string length = reply.header("Content-Length") + reply.header("CL");
    if (!reply.head.empty()) reply.body = length.empty() ? from.read_all() : from.read(std::stoul(length));
    return reply;
}

http_reply http_exchange(int port, std::string_view request) {
    connection server = connection::to(port);
    server.send(request);
    return read_reply(server);
}

std::string get_request(std::string_view target, std::string_view headers) {
    return "GET " + std::string(target) + " HTTP/1.0\r\n" + std::string(headers) + "\r\n";
}

std::string post_request(std::string_view target, std::string_view body, std::string_view headers,
                         std::string_view type) {
    return "POST " + std::string(target) + " HTTP/1.0\r\nContent-Type: " + std::string(type) +
           "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n" + std::string(headers) + "\r\n" +
           std::string(body);
}

// A gid of 1 and a message of Good morning give gid=1&message=Good%20morning.
std::string form_text(const form_fields& fields) {
    std::string text;
    for (const auto& [name, value] : fields)
        text += (text.empty() ? "" : "&") + percent_encoded(name) + "=" + percent_encoded(value);
    return text;
}
