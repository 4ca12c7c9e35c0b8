// gateway_listen.h: the listening ports of both gateways, and the connections that they accept.
#pragma once

#include "core/chan_listen.h"

// Port 0 is any; listen_port then says which. Null when the port or the channel cannot be had.
chan* gateway_listen(chan_class limit, int port, chan_callback on_read);

// Each socket of chan_accept_each is admitted or turned away.
// A channel that stays open, still without callbacks; null when there are too many. The TCP log gets the label.
chan* gateway_admit(const chan& listener, int fd, const char* label);
void gateway_turn_away(int fd, std::string_view why);
