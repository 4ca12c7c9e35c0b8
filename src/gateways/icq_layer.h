// icq_layer.h: what the three files behind icq.h share: icq.cpp sends to the login server, icq_server.cpp reads what
// that sends, icq_direct.cpp talks to other clients.
#pragma once

#include "gateways/icq.h"

constexpr uint16_t icq_plain_message = 1;

struct icq_layer_state : icq_settings {
    uint32_t our_external_ip = 0;  // as the first login reply has it
};
extern icq_layer_state icq_layer;

icq_udp_packet& icq_queue_command(icq_session& session, icq_command command, std::string_view parameters);
std::string icq_random_parameters();  // for a command that has none of its own
std::string icq_number_parameter(uint32_t number);
void icq_ack(icq_session& session, uint16_t servers_seq1);
icq_send_result icq_send_message(icq_session& session, uint32_t recipient, std::string_view text);

// Whether he may be the one who calls from there: the server has reported that address for him, or none at all.
bool icq_contact_is_at(const icq_contact& contact, uint32_t ip);
