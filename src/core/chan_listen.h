// chan_listen.h: the server's HTTP and SSL ports. Owns one listener for each, keeps them in step with the settings
// and turns accepted connections into HTTP channels. The other protocols' servers are made of the same parts.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/chan.h"
#include "core/setting.h"

void chan_init();              // opens the listeners
void chan_recheck_ini_vals();  // after a reload: ports that stay are not touched
void chan_main_check();        // tries again those that could not listen
bool chan_is_listening();      // on one of them at least

// The main port, whatever it is, then the distinct positive ones of the list; at most 100 in all.
std::vector<int> chan_parse_ports(int main_port, std::string_view extra_ports);

// A listener without a socket yet; null when its limit is reached. It outlasts its socket, until chan_free.
chan* chan_new_listener(chan_class limit, int port, chan_callback on_read);
// Port 0 is any; listen_port then says which. After a failure tcperror says why.
[[nodiscard]] bool chan_open_listener(chan& listener);

// Opens the socket on listen_port unless it is open or there is no port. The label (" NNTP") stands in the log lines:
// one error for the first failure, info lines for further ones.
bool chan_try_listen2(chan& listener, const char* label);

// For the read callback of such a listener: the sockets of those who wait, a limited number in one pass.
void chan_accept_each(const chan& listener, const std::function<void(int fd)>& take);

// Each of those sockets is admitted or turned away.
bool chan_peer_allowed(int fd, setting patterns);  // everybody is, while that setting is empty
// A channel that stays open, still without type and callbacks; null when there are too many. The TCP log gets the
// label.
chan* chan_admit(const chan& listener, int fd, const char* label = "New Connection");
void chan_turn_away(int fd, int code, const std::string& why);  // says it in one line, and closes

// Accepts the waiting connections, as far as connections_from and the channel limit allow.
void chan_listen_read(chan& listener);
void chan_bad_ip_message_and_close(int fd);

std::string chan_server_certificate_name();
std::string chan_server_private_key_name();
