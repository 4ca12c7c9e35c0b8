// Opening, using and closing sockets, and their addresses. Options and waiting are in tcplib_extra.cpp.
#include "core/tcplib.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <linux/sockios.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/fd_watch.h"
#include "core/ini.h"

namespace {

// socket_low moves listening and accepted sockets to this number or above; those that tcp_openx
// makes keep the number they got.
constexpr int first_high_fd = 256;
constexpr int listen_backlog = 1024;  // the kernel drops what it cannot hold, and browsers ask again after a second
constexpr size_t most_bytes_per_write = 5'000'000;
constexpr size_t most_bytes_per_drain = 1 << 20;  // a peer that keeps sending must not hold the only thread
constexpr int largest_port = 65535;

// The error of the last call that failed here, kept apart from errno so that a later close or log
// line cannot overwrite it. Success does not reset it, so tcperror and tcp_errbusy mean something
// only right after a failure.
int werrno = 0;

// The default is read at the moment of the call, so nothing that may change errno can come between
// the failing system call and this.
int failed(int error = errno) {
    werrno = error;
    return -1;
}

// Turns the result of recv or send into bytes moved, 0 for "try again" or -1 for failure. A count
// of 0 passes unchanged, so a caller for whom it means the end of the stream must look at it
// first.
int transfer_result(ssize_t count) {
    if (count >= 0) return static_cast<int>(count);
    failed();
    return tcp_errbusy() || werrno == EINTR ? 0 : -1;
}

// Wrap it directly round the call that makes the descriptor, whose errno it saves. A refused
// descriptor is closed here, so the caller has nothing left to close.
int if_watchable(int fd) {
    if (fd < 0) return failed();
    if (fd < fd_watch_limit) return fd;
    emsg("Refusing socket %d: only %d descriptors can be served\n", fd, fd_watch_limit);
    close(fd);
    return failed(EMFILE);
}

// Moves a socket to the lowest free number of the high range; when that is full it keeps its own.
int socket_low(int fd) {
    if (fd < 0 || fd >= first_high_fd) return fd;
    int high = fcntl(fd, F_DUPFD_CLOEXEC, first_high_fd);
    // EINVAL means that the process limit on descriptors does not reach 256. A range that is
    // merely full gives another error and passes in silence.
    if (high < 0 && errno == EINVAL) {
        emsg("*** Warning *** dup2 failed , please set ulimit -n 1024 in start script\n");
        emsg("socket=%d i=%d [%s]\n", fd, first_high_fd, strerror(errno));
    }
    if (high < 0) return fd;
    // Just one of the two numbers is closed, or the socket would leak or be lost. With 256 to 299
    // taken, socket 12 becomes 300 if that is below fd_watch_limit; otherwise the duplicate goes
    // and 12 stays.
    close(high < fd_watch_limit ? fd : high);
    return high < fd_watch_limit ? high : fd;
}

// We write whole messages, so holding a small one back could only delay it. Accepted sockets inherit this.
int new_socket(int kind) {
    int fd = if_watchable(socket(AF_INET, kind | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    int on = 1;
    if (fd >= 0 && kind == SOCK_STREAM) setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return fd;
}

std::string dotted(in_addr address) {
    char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, &address, text, sizeof text);
}

// inet_aton takes short forms too: "10.1" is 10.0.0.1. tcp_openx asks isip first, but a bind
// address comes straight here.
std::optional<in_addr> parse_dotted(std::string_view text) {
    in_addr address;
    if (inet_aton(std::string(str_trim(text, "[]")).c_str(), &address)) return address;
    return std::nullopt;
}

// Blocks the calling thread until the resolver answers, which is why the time is measured and slow
// answers are logged as errors.
std::optional<in_addr> look_up(const std::string& name) {
    dmsg("Host Lookup of (%s)\n", name.c_str());
    time_t start = time_now();
    addrinfo wanted{.ai_family = AF_INET}, *found = nullptr;
    int error = getaddrinfo(name.c_str(), nullptr, &wanted, &found);
    int took_s = static_cast<int>(time_now() - start);
    if (error != 0) {
        LOG_FROM_HERE((took_s > 1 ? emsg2 : imsg2),
                      "HOST LOOKUP FAILED (%s) TOOK %d SECONDS, correct name or fix dns or use ip numbers (%s)\n",
                      name.c_str(), took_s, gai_strerror(error));
        return std::nullopt;
    }
    if (took_s > 4)
        emsg("HOST LOOKUP (%s) TOOK %d SECONDS, correct name or fix dns or use ip numbers\n", name.c_str(), took_s);
    // Only the first address found is used. The cast holds because the hint asked for AF_INET
    // alone.
    in_addr address = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr;
    freeaddrinfo(found);
    return address;
}

// The call is bind or connect.
int with_address(decltype(connect)* call, int fd, std::optional<in_addr> address, int port) {
    // Checked before htons, which would cut 65616 down to port 80. Port 0 is allowed and lets bind
    // pick a free one.
    if (!address || port < 0 || port > largest_port) return failed(EADDRNOTAVAIL);
    sockaddr_in where{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = *address};
    return call(fd, reinterpret_cast<const sockaddr*>(&where), sizeof where) == 0 ? 0 : failed();
}

// The call is getsockname or getpeername.
std::optional<sockaddr_in> end_of(decltype(getsockname)* call, int fd) {
    sockaddr_in end{};
    socklen_t size = sizeof end;
    if (fd < 0 || call(fd, reinterpret_cast<sockaddr*>(&end), &size) != 0 || end.sin_family != AF_INET)
        return std::nullopt;
    return end;
}

}  // namespace

host_and_port tcp_split_host(std::string_view text, int default_port) {
    text_halves halves = str_cut(text, ':');
    return {str_lower(halves.before), halves.found ? str_to_int(halves.after) : default_port};
}

// The socket returned may still be connecting; tcp_connect_ok tells the outcome later. A port
// within `host` wins over `port`.
int tcp_openx(std::string_view host, int port, const std::string& bind_address) {
    host_and_port to = tcp_split_host(host, port);
    LOG_FROM_HERE((to.host.empty() ? imsg2 : dmsg2), "tcp_openx(%s,%d)\n", to.host.c_str(), to.port);
    if (to.host.empty()) return failed(EADDRNOTAVAIL);
    std::optional<in_addr> address = isip(to.host) ? parse_dotted(to.host) : look_up(to.host);
    if (!address) return failed(EADDRNOTAVAIL);

    int fd = new_socket(SOCK_STREAM);
    if (fd < 0) {
        imsg("Failed to open socket, invalid address\n");
        return -1;
    }
    if (!bind_address.empty()) {
        // A failure here is only logged: the connection then goes out from whatever address the
        // system picks.
        if (with_address(bind, fd, parse_dotted(bind_address), 0) < 0)
            emsg("Couldn't bind to %s\n", bind_address.c_str());
        else
            dmsg("Bound to %s\n", bind_address.c_str());
    }
    // A non-blocking connect normally fails with EINPROGRESS, which counts as success here.
    if (with_address(connect, fd, address, to.port) < 0 && !tcp_errbusy()) {
        imsg("Failed to connect socket %s\n", tcperror());
        close(fd);
        return -1;
    }
    dmsg("Connection established\n");
    return fd;
}

// On success `port` receives the number really bound, which matters for 0 and any_udp_port, where
// the system chooses. On failure it is left alone.
int tcp_listen(int& port, const std::string& bind_address) {
    bool stream = port != any_udp_port;
    imsg("Socket listen on %d \n", port);
    int fd = new_socket(stream ? SOCK_STREAM : SOCK_DGRAM);
    if (fd < 0) {
        imsg("Invalid socket (%s)\n", tcperror());
        return -1;
    }
    tcp_set_reuse(fd, true);

    if (!bind_address.empty()) tmsg("bind in [%s]\n", bind_address.c_str());
    // An address that cannot be parsed stays empty and makes with_address fail, so a mistyped
    // setting never opens the port on all interfaces.
    std::optional<in_addr> address = bind_address.empty() ? in_addr{INADDR_ANY} : parse_dotted(bind_address);
    if (with_address(bind, fd, address, stream ? port : 0) < 0) {
        imsg("Bind failed (%d) (%s)\n", fd, tcperror());
    } else if (stream && listen(fd, listen_backlog) != 0) {
        failed();
        imsg("Listen failed (%d) (%s)\n", fd, tcperror());
    } else {
        port = tcp_get_port(fd);
        dmsg("port=%d\n", port);
        return socket_low(fd);
    }
    close(fd);
    return -1;
}

// Linux does not hand the listening socket's non-blocking flag on, so it is asked for again. With
// nobody waiting this gives -1 and tcp_errbusy is true.
int tcp_accept(int listen_fd) {
    return socket_low(if_watchable(accept4(listen_fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC)));
}

// The end of the stream becomes -1, which leaves 0 to mean "nothing yet". An empty buffer would
// look like that end, so offer at least one byte.
int tcp_read(int fd, std::span<char> buffer) {
    ssize_t count = recv(fd, buffer.data(), buffer.size(), 0);
    return count == 0 ? -1 : transfer_result(count);
}

// May take fewer bytes than offered; the caller keeps the rest. MSG_NOSIGNAL turns a vanished peer
// into an error instead of SIGPIPE, and MSG_MORE lets the last bytes travel with the close.
int tcp_write(int fd, std::string_view bytes, bool closing) {
    size_t length = std::min(bytes.size(), most_bytes_per_write);
    return transfer_result(send(fd, bytes.data(), length, MSG_NOSIGNAL | (closing ? MSG_MORE : 0)));
}

// Linux counts here what the peer has not acknowledged, so bytes already on their way are
// included.
int tcp_unsent_bytes(int fd) {
    int bytes = 0;
    return ioctl(fd, SIOCOUTQ, &bytes) == 0 ? bytes : 0;
}

bool socket_close(int fd) {
    // Before the close, since the number may be given to a new socket at once.
    fd_watch_remove(fd);
    if (close(fd) == 0) return true;
    failed();
    emsg("socket_close(%d) failed (%s)\n", fd, tcperror());
    return false;
}

void socket_hard_close(int fd) {
    dmsg("socket_hard_close()\n");
    tcp_setlinger_values(fd, {false, 0});
    shutdown(fd, SHUT_RDWR);
    socket_close(fd);
}

void socket_soft_close(int fd) {
    tcp_setlinger_values(fd, {false, 10});
    shutdown(fd, SHUT_WR);
    // Closing with unread input makes Linux send a reset, which can cost the peer our last output.
    // So what has arrived is read away first, though the socket is closed whatever the drain
    // finds.
    socket_drain(fd);
    if (socket_close(fd)) imsg("socket_close2(%d) ok\n", fd);
}

// True when nothing more can come, because the peer has closed or the connection failed; false
// when input has merely run dry or the limit is reached. Short pieces count in full, so there are
// at most 16 calls of recv.
bool socket_drain(int fd) {
    constexpr size_t piece_bytes = 65536;
    for (size_t total = 0; total < most_bytes_per_drain; total += piece_bytes) {
        ssize_t count = recv(fd, nullptr, piece_bytes, MSG_DONTWAIT | MSG_TRUNC);  // dropped without being copied
        if (count <= 0) return count == 0 || transfer_result(count) < 0;
    }
    return false;
}

// Call it again until it is true, then forget the number.
bool socket_try_close(int fd) {
    if (fd < 0) return true;
    if (!socket_drain(fd)) return false;
    socket_close(fd);  // the number is free even when this reports an error
    dmsg("Closed socket %d\n", fd);
    return true;
}

// Tells the peer that we are done. If he has not closed his side yet, the socket stays open and
// socket_try_close must finish the work.
bool socket_shutdown(int fd) {
    shutdown(fd, SHUT_WR);
    return socket_try_close(fd);
}

bool isip(std::string_view text) {
    if (text.starts_with('[')) text.remove_prefix(1);
    if (text.ends_with(']')) text.remove_suffix(1);
    return std::ranges::count(text, '.') == 3 && text.find_first_not_of("0123456789.") == text.npos &&
           !text.starts_with('.') && !text.ends_with('.') && !str_contains(text, "..");
}

std::string tcp_hostname() {
    // The size passed below is one less than the array's, so a name that is cut short still ends
    // in a zero.
    char name[HOST_NAME_MAX + 1] = "";
    if (gethostname(name, sizeof name - 1) != 0) imsg("tcp: Can't get host name %s\n", strerror(errno));
    return name;
}

std::string tcp_my_ip() {
    if (ini_def(setting::bind_address)) return ini_get(setting::bind_address);
    std::optional<in_addr> address = look_up(tcp_hostname());
    return address ? dotted(*address) : "";
}

std::string tcp_myip(int fd) {
    auto local = end_of(getsockname, fd);
    return local ? dotted(local->sin_addr) : unknown_address;
}

std::string tcp_remoteip2(int fd, bool map_local) {
    auto peer = end_of(getpeername, fd);
    if (!peer) return unknown_address;
    bool is_local = peer->sin_addr.s_addr == htonl(INADDR_LOOPBACK);
    if (map_local && !is_local) {
        auto local = end_of(getsockname, fd);
        is_local = local && local->sin_addr.s_addr == peer->sin_addr.s_addr;
    }
    return is_local ? "127.0.0.1" : dotted(peer->sin_addr);
}

std::string tcp_remoteip(int fd) {
    return tcp_remoteip2(fd, true);
}

// In network byte order; 0 when there is no IPv4 peer.
uint32_t tcp_get_add(int fd) {
    auto peer = end_of(getpeername, fd);
    return peer ? peer->sin_addr.s_addr : 0;
}

bool tcp_is_same_add(int fd, uint32_t address) {
    // Without the test for 0, two unknown peers would count as the same.
    return address != 0 && tcp_get_add(fd) == address;
}

int tcp_get_port(int fd) {
    auto local = end_of(getsockname, fd);
    return local ? ntohs(local->sin_port) : 0;
}

// Another process may call us from the port of a connection of ours that leads elsewhere.
bool tcp_is_other_end(int fd, int other_fd) {
    const auto is_one = [](const std::optional<sockaddr_in>& a, const std::optional<sockaddr_in>& b) {
        return a && b && a->sin_port == b->sin_port && a->sin_addr.s_addr == b->sin_addr.s_addr;
    };
    // Both directions must agree: if `fd` runs from port 5000 to 80, `other_fd` must run from 80
    // to 5000, with matching addresses.
    return is_one(end_of(getpeername, fd), end_of(getsockname, other_fd)) &&
           is_one(end_of(getsockname, fd), end_of(getpeername, other_fd));
}

// Only an address of its own can be bound.
bool tcp_is_own_address(const std::string& address) {
    const std::optional<in_addr> dotted = parse_dotted(address);
    const int fd = new_socket(SOCK_DGRAM);
    // Only EADDRNOTAVAIL from a real bind proves the address foreign. Text that does not parse, or
    // a lack of sockets, therefore counts as our own.
    const bool is_foreign = dotted && fd >= 0 && with_address(bind, fd, dotted, 0) < 0 && werrno == EADDRNOTAVAIL;
    if (fd >= 0) close(fd);
    return !is_foreign;
}

const char* tcperror() {
    return strerror(werrno);
}

bool tcp_errbusy() {
    return werrno == EAGAIN || werrno == EINPROGRESS;
}

// Ask once the socket has become writable, as a connection still under way shows no error either.
// Reading SO_ERROR also clears it, so a second call would not see the failure again.
bool tcp_connect_ok(int fd) {
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &size) != 0) error = errno;
    if (error != 0) failed(error);
    return error == 0;
}

std::string lib_ip(int socket) {
    return socket == -1 ? "badip" : tcp_remoteip(socket);
}

bool lib_ip_from_match(int socket, std::string_view patterns) {
    return lib_ip_from_match2(socket, "", patterns);
}

bool lib_ip_from_match2(int socket, std::string_view exact, std::string_view patterns) {
    if (socket == -1) return false;
    const std::string address = tcp_remoteip(socket);
    dmsg("connection from [%s]\n", address.c_str());
    return address == exact || lib_match(str_replace(patterns, " ", ","), address);  // "10.0.0.*, 10.1.0.*"
}
