// tcplib.h: IPv4 sockets. Every socket made here is non-blocking, closes on exec and has a number that select can
// watch; -1 is no socket. Listening and accepted ones get numbers from 256 up while there are any, which leaves the
// low ones to files and pipes.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct host_and_port {
    std::string host;  // in lower case
    int port;
};
host_and_port tcp_split_host(std::string_view text, int default_port);  // "host" or "host:port"

// ---- Opening

// Begins to connect; the socket turns writable when that has ended. Blocks only to look a name up.
int tcp_openx(std::string_view host, int port, const std::string& bind_address);
constexpr int any_udp_port = -1;
// Port 0 is any TCP port. On success the port is the one that was bound.
int tcp_listen(int& port, const std::string& bind_address);
int tcp_accept(int listen_fd);  // -1 when nobody waits

// Reading and writing: the count; 0 for "try again"; -1 when the stream has ended or failed.

int tcp_read(int fd, std::span<char> buffer);
// At most 5,000,000 bytes. "closing" promises that the shutdown follows, so that both travel in one packet.
int tcp_write(int fd, std::string_view bytes, bool closing = false);
int tcp_unsent_bytes(int fd);  // written, but not acknowledged by the peer; 0 when that cannot be told

// ---- Closing

bool socket_close(int fd);
void socket_hard_close(int fd);
void socket_soft_close(int fd);  // after a reply: drops unread input first, which would make the close a reset
bool socket_drain(int fd);       // drops a bounded amount of input; true when the peer has finished
bool socket_try_close(int fd);   // closes when the peer has finished; false: try again when it is readable
bool socket_shutdown(int fd);    // ends our direction, then socket_try_close
void socket_soft_close_test(int fd);

// ---- Waiting for one socket: for tools, never in the main loop.

bool tcp_waitfor(int fd, int wait_ms);                                  // true when it is readable
std::vector<bool> tcp_waitlist(std::span<const int> fds, int wait_ms);  // which of them are
bool tcp_check_open_socket(int fd);
std::optional<std::string> tcp_readln(int fd);  // without the line end; nothing when the stream ends first
// Both leave the socket blocking. The second fills the buffer or gives -1.
int socket_read_timed(int fd, std::span<char> buffer, int wait_ms);
int socket_read_block_timed(int fd, std::span<char> buffer, int wait_ms);

// ---- Options

struct tcp_linger {
    bool on;
    int interval;
};
void tcp_setblockraw(int fd, bool blocking);
void close_on_exec(int fd);
void tcp_set_reuse(int fd, bool on);
void tcp_setlinger_values(int fd, tcp_linger linger);  // the system is given 100 times the interval
void tcp_setlinger(int fd);
tcp_linger tcp_getlinger_values(int fd);  // as the system holds it
void tcp_setrcvbf(int fd, int bytes);
void tcp_setsndbf(int fd, int bytes);
void tcp_acknowledge_now(int fd);  // what has come so far, instead of waiting for something to send with it

// ---- Addresses

constexpr const char* unknown_address = "unknown";

bool isip(std::string_view text);  // four dotted numbers of any size, perhaps in square brackets
std::string tcp_hostname();
std::string tcp_my_ip();  // the setting bind_address, else this host's name looked up (blocking); "" when that fails
std::string tcp_myip(int fd);  // the local address; "unknown" when there is none
// The peer's address, or "unknown". A peer that has the socket's own address is "127.0.0.1" when map_local is set.
std::string tcp_remoteip2(int fd, bool map_local);
std::string tcp_remoteip(int fd);  // mapped
uint32_t tcp_get_add(int fd);      // the peer's, in network order; 0 when there is none
bool tcp_is_same_add(int fd, uint32_t address);
int tcp_get_port(int fd);                             // the local one; 0 when there is none
bool tcp_is_other_end(int fd, int other_fd);          // of one connection, which this process has with itself
bool tcp_is_own_address(const std::string& address);  // of this machine; true also when that cannot be told

// The peer again; here -1 is no socket, which has the address "badip" and matches nothing.
std::string lib_ip(int socket);
// The patterns are those of lib_match: "10.0.*,!10.0.0.1". An empty list matches nothing.
bool lib_ip_from_match(int socket, std::string_view patterns);
bool lib_ip_from_match2(int socket, std::string_view exact, std::string_view patterns);  // or it is that address

// ---- The error of the last call here that failed

const char* tcperror();
bool tcp_errbusy();           // it only could not go on yet
bool tcp_connect_ok(int fd);  // once a connecting socket is ready: whether it got through
