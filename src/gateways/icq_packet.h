// icq_packet.h: the bytes of the ICQ protocol, version 5 (docs/formats.md). Numbers are little-endian; IPv4 addresses
// stand in dotted order, and are held as lib_ip_to_int gives them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

constexpr size_t icq_max_packet_bytes = 512;
constexpr size_t icq_client_header_bytes = 24;

// What we send to the login server.
enum class icq_command : uint16_t {
    ack = 10,
    send_message = 270,
    login = 1000,
    contact_list = 1030,
    keep_alive = 1070,
    text_code = 1080,
    ack_messages = 1090,
    login_1 = 1100,
    info_request = 1120,
    status_change = 1240,
    add_to_list = 1340,
};

struct icq_client_header {
    uint32_t number, session_id;
    icq_command command;
    uint16_t seq1, seq2;
};

std::string icq_client_packet(const icq_client_header& header, std::string_view parameters);
// Adds the check code, for which it needs some parameters. This keeps nothing secret: the key travels with the packet.
std::string icq_encrypt_packet(std::string packet);

void icq_append_string(std::string& packet, std::string_view text);  // its length, the text, a zero byte

// Takes the fields of a received packet one after the other. Past its end numbers are 0, and is_short is set.
struct icq_reader {
    std::string_view rest;
    bool is_short = false;

    std::string_view bytes(size_t count);
    uint8_t u8();
    uint16_t u16();
    uint32_t u32();
    uint32_t address();
    std::string_view text(size_t length);  // up to a zero byte, or the packet's end
    std::string_view string();             // one with its length in front; "" when it would run past the end
};
