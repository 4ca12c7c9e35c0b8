// tcp_ssl.h: SSL on non-blocking sockets, and the server's own key and certificate.
// Owns the two contexts, one for accepted and one for outgoing connections. The channel layer calls the rest.
// Peers' certificates are not checked: the servers of an installation sign their own.
#pragma once

#include <memory>
#include <source_location>
#include <span>
#include <string>
#include <string_view>

#include "base/refusal.h"

struct ssl_st;

// The SSL state of one connection.
struct tcp_ssl {
    tcp_ssl(ssl_st* new_handle, bool is_server) : handle(new_handle), server_side(is_server) {}
    tcp_ssl(const tcp_ssl&) = delete;
    tcp_ssl& operator=(const tcp_ssl&) = delete;
    ~tcp_ssl();

    ssl_st* const handle;
    const bool server_side;
    bool established = false;  // the handshake is complete
    bool failed = false;       // nothing more may be sent, not even the close notification
    bool want_write = false;   // the last call goes on when the socket takes output
    bool starved = false;      // the last read found no complete record
    int retry_length = 0;      // an unfinished write is repeated with the same length
    bool has_read = false;     // the socket, in the present call of the library
};

// At start-up and after every reload: makes the key and the certificate where they are missing, loads them and
// applies the settings. False, with errors logged, when SSL connections cannot be accepted.
bool kalto_ssl_init();
const char* kalto_ssl_version();

// The steps of kalto_ssl_init.
refusal tcp_ssl_init();
refusal tcp_ssl_set_keys(const std::string& key_file, const std::string& certificate_file);
bool tcp_ssl_has_ciphers(const std::string& cipher_list);  // one at least for TLS 1.2, as that setting names them
void tcp_ssl_set_methods(bool allow_tls1, bool allow_ssl2, bool allow_ssl3, const std::string& cipher_list);

// Starts SSL on a connected, non-blocking socket; null when that fails. A client says its greeting at once; the
// server's answer to one comes with the first read, since it costs too much to be given to many in one pass.
std::unique_ptr<tcp_ssl> tcp_ssl_takeover(int fd, bool server_side);

// These answer 0 for "try again" and -1 for "closed or failed". Reads and writes carry the handshake on.
int tcp_ssl_connected_or_accepted(tcp_ssl& ssl);  // 1 when the handshake is complete
int tcp_ssl_read(tcp_ssl& ssl, std::span<char> buffer);
int tcp_ssl_write(tcp_ssl& ssl, std::string_view bytes);  // after a 0, offer the same bytes again, or more
int tcp_ssl_shutdown(tcp_ssl& ssl);                       // 1 when the close notification has gone

// Whether a read may give bytes that are off the socket already, where select cannot see them.
bool tcp_ssl_has_input(const tcp_ssl& ssl);

// Empties the library's error queue into the warning log.
void tcp_ssl_log_errors2(std::source_location where = std::source_location::current());
