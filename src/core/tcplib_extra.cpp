// Socket options, and waiting for single sockets outside the main loop.
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "base/emsg.h"
#include "core/tcplib.h"

namespace {

constexpr int linger_scale = 100;
constexpr size_t longest_line = 65536;

template <typename Value>
bool set_option(int fd, int option, const Value& value) {
    return setsockopt(fd, SOL_SOCKET, option, &value, sizeof value) == 0;
}

template <typename Value>
std::optional<Value> get_option(int fd, int option) {
    Value value{};
    socklen_t size = sizeof value;
    if (getsockopt(fd, SOL_SOCKET, option, &value, &size) != 0) return std::nullopt;
    return value;
}

void set_buffer_size(int fd, int option, int bytes, const char* name, print_fn log) {
    log("%s buffer was %d\n", name, get_option<int>(fd, option).value_or(0));
    set_option(fd, option, bytes);
    log("%s buffer is now  %d\n", name, get_option<int>(fd, option).value_or(0));
}

}  // namespace

void tcp_setblockraw(int fd, bool blocking) {
    int non_blocking = !blocking;
    if (ioctl(fd, FIONBIO, &non_blocking) != 0)
        emsg("Failed to set block on %d to %d\n", fd, blocking);
    else
        dmsg("Set block on %d to %d\n", fd, blocking);
}

void close_on_exec(int fd) {
    imsg("Set close on exec %d\n", fd);
    if (fcntl(fd, F_SETFD, FD_CLOEXEC) != 0) emsg("Error doing close on exit fcntl");
}

void tcp_set_reuse(int fd, bool on) {
    imsg("Force listening on socket %d\n", fd);
    if (!set_option(fd, SO_REUSEADDR, int{on})) emsg("setsockopt failed\n");
}

void tcp_setlinger_values(int fd, tcp_linger wanted) {
    if (!set_option(fd, SO_LINGER, linger{wanted.on, wanted.interval * linger_scale}))
        dmsg("linger(%d,%d,%d) failed %d(%s)\n", fd, wanted.on, wanted.interval, errno, strerror(errno));
}

void tcp_setlinger(int fd) {
    tcp_setlinger_values(fd, {true, 60});
}

tcp_linger tcp_getlinger_values(int fd) {
    std::optional<linger> held = get_option<linger>(fd, SO_LINGER);
    if (!held) {
        emsg("get linger failed %s\n", strerror(errno));
        return {};
    }
    imsg("We got linger on %d as %d,%d\n", fd, held->l_onoff, held->l_linger);
    return {held->l_onoff != 0, held->l_linger};
}

void tcp_setrcvbf(int fd, int bytes) {
    set_buffer_size(fd, SO_RCVBUF, bytes, "receiev", dmsg2);
}

void tcp_acknowledge_now(int fd) {
    const int on = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
}

void tcp_setsndbf(int fd, int bytes) {
    set_buffer_size(fd, SO_SNDBUF, bytes, "send", imsg2);
}

void socket_soft_close_test(int fd) {
    tcp_setlinger_values(fd, {false, 10});
    socket_close(fd);
}

bool tcp_waitfor(int fd, int wait_ms) {
    return tcp_waitlist({&fd, 1}, wait_ms).front();
}

std::vector<bool> tcp_waitlist(std::span<const int> fds, int wait_ms) {
    std::vector<pollfd> watched;
    for (int fd : fds) watched.push_back({.fd = fd, .events = POLLIN});
    poll(watched.data(), watched.size(), wait_ms);
    std::vector<bool> ready;
    for (const pollfd& each : watched) ready.push_back(each.revents & (POLLIN | POLLHUP | POLLERR));
    return ready;
}

bool tcp_check_open_socket(int fd) {
    pollfd watched{.fd = fd, .events = POLLPRI};
    return fd >= 0 && !(poll(&watched, 1, 0) > 0 && (watched.revents & (POLLPRI | POLLNVAL)));
}

std::optional<std::string> tcp_readln(int fd) {
    std::string line;
    while (line.size() < longest_line) {
        char byte;
        int count = tcp_read(fd, {&byte, 1});
        if (count < 0) break;
        if (count == 0) {
            tcp_waitfor(fd, -1);
        } else if (byte != '\n') {
            line += byte;
        } else {
            if (line.ends_with('\r')) line.pop_back();
            return line;
        }
    }
    return std::nullopt;
}

int socket_read_timed(int fd, std::span<char> buffer, int wait_ms) {
    tcp_setblockraw(fd, false);
    tcp_waitfor(fd, wait_ms);
    int count = tcp_read(fd, buffer);
    tcp_setblockraw(fd, true);
    return count;
}

int socket_read_block_timed(int fd, std::span<char> buffer, int wait_ms) {
    for (std::span rest = buffer; !rest.empty();) {
        int count = socket_read_timed(fd, rest, wait_ms);
        if (count <= 0) return -1;
        rest = rest.subspan(count);
    }
    return static_cast<int>(buffer.size());
}
