// icqm_channels.h: the ICQ gateway's sockets: the one to the login server, a listener for each session, and the direct
// connections. All but the first function are callbacks of icq.h.
#pragma once

#include "gateways/icq.h"

int icqm_open_udp_socket(uint32_t server_ip);  // it takes datagrams from that address only; -1 on failure

void icqm_create_listen_socket(icq_session& session);
int icqm_create_outgoing_socket(const std::string& address, int port, icq_link link);
bool icqm_tcp_write_cb(int chan_id, std::string_view bytes);
void icqm_tcp_close_cb(int chan_id);
