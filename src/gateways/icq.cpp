// The sessions, and what they send to the login server.
#include "gateways/icq.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <span>
#include <unordered_map>

#include "base/bytes.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "gateways/icq_layer.h"
#include "web/lang.h"

icq_layer_state icq_layer;

namespace {

constexpr size_t numbers_per_list_packet = (icq_max_packet_bytes - icq_client_header_bytes - 1) / 4;

std::unordered_map<uint32_t, icq_session> sessions;  // by number

icq_client_header next_header(icq_session& session, icq_command command) {
    return {session.number, session.id, command, session.seq1++, session.seq2++};
}

// A failure is one more way to lose a packet, which is sent again in any case.
void icq_send_udp_packet(std::string_view bytes) {
    const sockaddr_in to{
        .sin_family = AF_INET, .sin_port = htons(icq_layer.server_port), .sin_addr = {htonl(icq_layer.server_ip)}};
    if (sendto(icq_layer.socket, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to) < 0)
        dmsg("An ICQ packet could not be sent (error %d)\n", errno);
}

icq_udp_packet& queue_packet(icq_session& session, const icq_client_header& header, std::string_view parameters) {
    session.queue.push_back({header.seq1, icq_encrypt_packet(icq_client_packet(header, parameters)), icq_layer.ttl_s});
    icq_udp_packet& packet = session.queue.back();
    dmsg("icq_send_udp_packet(%d,size=%d ack=%d)\n", int(header.command), int(packet.bytes.size()), packet.seq1);
    icq_send_udp_packet(packet.bytes);
    return packet;
}

}  // namespace

// ---- The layer

void icq_init(const icq_settings& settings) {
    icq_shutdown();
    icq_layer = {settings};
}

void icq_shutdown() {
    sessions.clear();
}

void icq_process_queue() {
    std::vector<std::pair<uint32_t, uint16_t>> lost_messages;
    for (auto& [number, session] : sessions) {
        for (icq_udp_packet& packet : session.queue) {
            if (--packet.life_s > 0 && packet.life_s % icq_layer.retry_s == 0) icq_send_udp_packet(packet.bytes);
            if (packet.life_s == 0 && packet.is_message) lost_messages.emplace_back(number, packet.seq1);
        }
        std::erase_if(session.queue, [](const icq_udp_packet& packet) { return packet.life_s <= 0; });
    }
    for (const auto& [number, seq1] : lost_messages)
        if (icq_session* session = icq_find_local_user(number))
            icq_layer.tell.message_result(*session, false, {0, seq1});
}

void icq_do_keep_alive() {
    for (auto& [number, session] : sessions)
        if (++session.ticks % icq_layer.keepalive_s == 0 && session.connected)
            icq_queue_command(session, icq_command::keep_alive, icq_random_parameters());
}

// ---- Sessions

icq_session* icq_find_local_user(uint32_t number) {
    const auto found = sessions.find(number);
    return found == sessions.end() ? nullptr : &found->second;
}

icq_session& icq_add_local_user(uint32_t number) {
    icq_session& session = sessions[number] =
        icq_session{.number = number, .id = uint32_t(lib_rand() & 0x3FFFFFFF), .seq1 = uint16_t(lib_rand() & 0x7FFF)};
    icq_layer.tell.listen(session);
    return session;
}

void icq_remove_session_hash(icq_session& session) {
    if (session.listen_chan_id) icq_layer.tell.close(session.listen_chan_id);
    sessions.erase(uint32_t(session.number));
}

icq_contact* icq_find_contact(icq_session& session, uint32_t number) {
    const auto found = std::ranges::find(session.contacts, number, &icq_contact::number);
    return found == session.contacts.end() ? nullptr : &*found;
}

icq_contact& icq_add_contact(icq_session& session, uint32_t number) {
    icq_contact* known = icq_find_contact(session, number);
    return known ? *known : session.contacts.emplace_back(icq_contact{number});
}

// ---- Commands

icq_udp_packet& icq_queue_command(icq_session& session, icq_command command, std::string_view parameters) {
    return queue_packet(session, next_header(session, command), parameters);
}

std::string icq_number_parameter(uint32_t number) {
    std::string parameters;
    append_le32(parameters, number);
    return parameters;
}

std::string icq_random_parameters() {
    return icq_number_parameter(lib_rand());
}

void icq_ack(icq_session& session, uint16_t servers_seq1) {
    icq_client_header header = next_header(session, icq_command::ack);
    header.seq1 = servers_seq1;
    icq_send_udp_packet(icq_encrypt_packet(icq_client_packet(header, icq_random_parameters())));
}

// The bare numbers are those that every client of this version sends.
void icq_login(icq_session& session, std::string_view password, int32_t status) {
    constexpr uint8_t takes_calls = 4, takes_no_calls = 6;
    std::string parameters;
    append_le32(parameters, time_now());
    append_le32(parameters, session.listen_port);
    icq_append_string(parameters, utf8_cut(password, icq_max_password_bytes));
    append_le32(parameters, 152);
    append_be32(parameters, icq_layer.local_ip);
    parameters += char(session.listen_port ? takes_calls : takes_no_calls);
    for (const int32_t word : {status | 0x20000, 3, 0, 0x980010}) append_le32(parameters, word);
    icq_queue_command(session, icq_command::login, parameters);
}

void icq_send_logout_packet(icq_session& session) {
    using namespace std::string_view_literals;
    icq_client_header header = next_header(session, icq_command::text_code);
    header.seq2 = 0;
    queue_packet(session, header, "B_USER_DISCONNECTED\0\5\0"sv);
}

void icq_contact_list(icq_session& session) {
    for (std::span<const icq_contact> rest = session.contacts; !rest.empty();) {
        const size_t count = std::min(rest.size(), numbers_per_list_packet);
        std::string parameters(1, char(count));
        for (const icq_contact& contact : rest.first(count)) append_le32(parameters, contact.number);
        icq_queue_command(session, icq_command::contact_list, parameters);
        rest = rest.subspan(count);
    }
}

void icq_status_change(icq_session& session, int32_t status) {
    icq_queue_command(session, icq_command::status_change, icq_number_parameter(status));
}

void icq_info_req(icq_session& session, uint32_t number) {
    icq_queue_command(session, icq_command::info_request, icq_number_parameter(number));
}

icq_send_result icq_send_message(icq_session& session, uint32_t recipient, std::string_view text) {
    if (text.size() >= icq_max_message_bytes) return {.error = lang_get("Message too long (450 byte maximum)")};
    std::string parameters = icq_number_parameter(recipient);
    append_le16(parameters, icq_plain_message);
    icq_append_string(parameters, text);
    icq_udp_packet& packet = icq_queue_command(session, icq_command::send_message, parameters);
    packet.is_message = true;
    return {.key = {0, packet.seq1}};
}
