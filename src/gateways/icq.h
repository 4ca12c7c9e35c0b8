// icq.h: the ICQ protocol, version 5, for many accounts at once: sessions with the login server over one UDP socket,
// and direct TCP connections with other clients.
//
// Owns the sessions and the packets that wait for an acknowledgement. Knows nothing of our users or channels: all that
// goes through the callbacks, which icqm.h provides. Any of the reports among them may remove any session.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "gateways/icq_packet.h"

constexpr int32_t icq_status_offline = -1;
constexpr int32_t icq_status_online = 0, icq_status_away = 0x1, icq_status_not_available = 0x4;
constexpr int32_t icq_status_invisible = 0x100;

constexpr size_t icq_max_message_bytes = 450;  // through the server, with the zero byte
constexpr size_t icq_max_password_bytes = 99;

struct icq_contact {
    uint32_t number;
    uint32_t external_ip = 0, real_ip = 0, port = 0;  // as the server has reported them

    // The direct connection. Its id stays when it has closed, so that later messages go through the server.
    int chan_id = 0;
    uint32_t caller_ip = 0;  // when he has opened it
    uint32_t sequence = 0;
};

// A packet is sent again and again until the server acknowledges it.
struct icq_udp_packet {
    uint16_t seq1;
    std::string bytes;  // scrambled
    int life_s;
    bool is_message = false;
};

struct icq_session {
    uint32_t number;
    uint32_t id;
    uint16_t seq1, seq2 = 1;
    int owner = 0;  // our user
    int listen_port = 0, listen_chan_id = 0;
    bool connected = false;
    int ticks = 0;
    std::vector<icq_contact> contacts = {};
    std::vector<icq_udp_packet> queue = {};
};

// Tells the result of one message from that of another.
struct icq_message_key {
    uint32_t client;    // who has it directly; 0 when it went through the server
    uint32_t sequence;  // of its packet
    bool operator==(const icq_message_key&) const = default;
};

// The protocol_state of a direct connection, and of the listener that accepts them.
struct icq_link {
    uint32_t session_number;
    uint32_t contact_number = 0;  // 0 until a caller has said who he is
};

struct icq_user_info {
    uint32_t number;
    std::string nickname, first_name, last_name;
};

enum class icq_refusal { go_away, wrong_password, not_connected, try_again };

// Texts are UTF-8.
struct icq_callbacks {
    void (*listen)(icq_session& session);  // sets listen_port and listen_chan_id, if it can
    int (*connect)(const std::string& address, int port, icq_link link);  // the channel's id, or 0
    bool (*write)(int chan_id, std::string_view bytes);
    void (*close)(int chan_id);

    // Reports
    void (*user_info)(const icq_user_info& info);
    void (*connected)(icq_session& session);
    void (*disconnected)(icq_session& session, icq_refusal why);
    void (*message)(icq_session& session, uint32_t sender, const std::string& text, time_t time);
    void (*message_result)(icq_session& session, bool delivered, icq_message_key key);
    void (*status_change)(icq_session& session, uint32_t contact, int32_t status);
};

struct icq_settings {
    int socket = -1;
    uint32_t server_ip = 0;
    int server_port = 0;
    uint32_t local_ip = 0;
    int ttl_s = 60, retry_s = 10, keepalive_s = 115;
    icq_callbacks tell = {};
};

// ---- The layer

void icq_init(const icq_settings& settings);
void icq_shutdown();  // forgets all sessions, and sends nothing

void icq_process_queue();  // these two once a second
void icq_do_keep_alive();

bool icq_incoming_udp_data(std::string_view datagram);  // from the login server; false when it was dropped
// One packet of a direct connection, without its length. False when the caller is not who he says: close it then.
bool icq_tcp_data(int chan_id, uint32_t peer_ip, std::string_view packet, icq_link& link);

// ---- Sessions

icq_session* icq_find_local_user(uint32_t number);
icq_session& icq_add_local_user(uint32_t number);  // which has none
void icq_remove_session_hash(icq_session& session);

icq_contact* icq_find_contact(icq_session& session, uint32_t number);
icq_contact& icq_add_contact(icq_session& session, uint32_t number);  // unless he is there; the server is not told

// ---- Commands to the server

void icq_login(icq_session& session, std::string_view password, int32_t status);
void icq_send_logout_packet(icq_session& session);
void icq_contact_list(icq_session& session);
void icq_status_change(icq_session& session, int32_t status);
void icq_info_req(icq_session& session, uint32_t number);  // answered with the report user_info

// ---- Messages

struct icq_send_result {
    icq_message_key key = {};     // that message_result will bring
    const char* error = nullptr;  // in the current language, when it was not sent
};

// Directly, when the server has said where he is and that has not failed before; else through the server.
icq_send_result icq_send_icq_message(icq_session& session, uint32_t recipient, std::string_view text);
