// net.h: the other end of a connection, with blocking calls: a client of the server, or a peer that it calls.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "support/scratch.h"

struct ssl_st;

// A port of 127.0.0.1 that no other test gets while this process lives; nor the next one.
int free_port();

// One TCP connection. A read that gets nothing within the patience returns what it has.
class connection {
public:
    static connection to(int port, const char* from_address = "127.0.0.1");
    static connection tls_to(int port);  // takes any certificate
    explicit connection(int fd) : fd_(fd) {}
    connection(connection&& other) noexcept;
    ~connection();

    explicit operator bool() const { return fd_ >= 0; }
    int fd() const { return fd_; }
    bool send(std::string_view bytes);
    std::string read(size_t count);
    std::string read_until(std::string_view end);  // with the end
    std::string read_line() { return read_until("\n"); }
    std::string read_all();                // until the peer closes
    bool ended() const { return ended_; }  // a read met the end of the stream
    void end_tls();                        // says that nothing more will come
    bool renew_tls_keys();                 // and nothing else
    void close();

    std::chrono::milliseconds patience = 30s;

private:
    bool read_more();

    int fd_;
    ssl_st* ssl_ = nullptr;
    std::string unread_;
    bool ended_ = false;
};

// A listening socket, for playing the server's peer.
class listener {
public:
    explicit listener(int port = free_port());
    listener(const listener&) = delete;
    ~listener();

    int port() const { return port_; }
    connection accept(std::chrono::milliseconds limit = 30s);  // false when nobody came

private:
    int port_, fd_;
};

struct http_reply {
    int status = 0;    // 0: no reply, or the desktop client's compact one, which has no status line
    std::string head;  // with the empty line
    std::string body;

    std::string header(std::string_view name) const;  // the first of that name, in any case; "" when there is none
};

using form_fields = std::vector<std::pair<std::string, std::string>>;

http_reply read_reply(connection& from);  // one reply: as long as its head says, else until the peer closes
http_reply http_exchange(int port, std::string_view request);
// "headers" are whole lines, each ended by CR LF.
std::string get_request(std::string_view target, std::string_view headers = "");
std::string post_request(std::string_view target, std::string_view body, std::string_view headers = "",
                         std::string_view type = "application/x-www-form-urlencoded");
std::string form_text(const form_fields& fields);  // URL-encoded
