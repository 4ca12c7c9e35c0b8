// Direct connections with other ICQ clients, and the choice of a message's route; declared in icq.h.
#include "base/bytes.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "gateways/icq_layer.h"
#include "web/charset.h"

namespace {

constexpr uint16_t tcp_version = 3;
constexpr uint16_t tcp_message = 2030, tcp_ack = 2010;
constexpr uint16_t status_of_message = 16;
constexpr char init_mark = '\xFF', takes_calls = 4;
constexpr size_t init_bytes = 26, least_message_bytes = 35;
constexpr uint32_t first_sequence = -2;  // and it counts down

bool icq_send_tcp_packet(int chan_id, std::string_view packet) {
    std::string framed;
    append_le16(framed, packet.size());
    return packet.size() <= UINT16_MAX && icq_layer.tell.write(chan_id, framed.append(packet));
}

bool icq_tcp_init(const icq_session& session, const icq_contact& contact) {
    std::string packet(1, init_mark);
    append_le16(packet, tcp_version);
    append_le16(packet, 0);
    append_le32(packet, session.listen_port);
    append_le32(packet, session.number);
    append_be32(packet, icq_layer.local_ip);
    append_be32(packet, icq_layer.local_ip);
    packet += takes_calls;
    append_le32(packet, 0);
    return icq_send_tcp_packet(contact.chan_id, packet);
}

std::string icq_new_tcp_packet(const icq_session& session, uint16_t command, std::string_view text, uint32_t sequence) {
    std::string packet;
    append_le32(packet, session.number);
    append_le16(packet, tcp_version);
    append_le16(packet, command);
    append_le16(packet, 0);
    append_le32(packet, session.number);
    append_le16(packet, icq_plain_message);
    icq_append_string(packet, text);
    append_be32(packet, icq_layer.local_ip);
    append_be32(packet, icq_layer.local_ip);
    append_le32(packet, session.listen_port);
    packet += takes_calls;
    append_le16(packet, 0);
    append_le16(packet, command == tcp_message ? status_of_message : 0);
    append_le32(packet, sequence);
    return packet;
}

// One who is behind the same router as we are is reached at his own address.
uint32_t address_to_call(const icq_contact& contact) {
    const bool is_near = contact.external_ip == icq_layer.our_external_ip && contact.real_ip != 0;
    return is_near || contact.external_ip == 0 ? contact.real_ip : contact.external_ip;
}

void icq_connect_contact(const icq_session& session, icq_contact& contact) {
    const uint32_t ip = address_to_call(contact);
    if (ip == 0 || contact.port == 0 || contact.port > UINT16_MAX) return;
    contact.chan_id = icq_layer.tell.connect(lib_int_to_ip(ip), int(contact.port), {session.number, contact.number});
    if (contact.chan_id == 0) return;
    contact.sequence = first_sequence;
    icq_tcp_init(session, contact);
}

// A caller says who he is.
bool on_init(icq_session& session, int chan_id, uint32_t peer_ip, std::string_view packet, icq_link& link) {
    const uint32_t number = get_le32(&packet[9]);
    if (number == 0) return false;
    icq_contact& contact = icq_add_contact(session, number);
    if (!icq_contact_is_at(contact, peer_ip)) {
        imsg("A caller from %s claims to be ICQ user %u, who is elsewhere\n", lib_int_to_ip(peer_ip).c_str(), number);
        return false;
    }
    contact.chan_id = chan_id;
    contact.caller_ip = peer_ip;
    contact.sequence = 0;
    link.contact_number = number;
    icq_queue_command(session, icq_command::add_to_list, icq_number_parameter(number));
    return true;
}

// It is from the contact of this connection, whatever number it has in it.
void on_message_or_ack(icq_session& session, int chan_id, icq_contact& contact, std::string_view packet) {
    const uint32_t sequence = get_le32(&packet[packet.size() - 4]);
    if (contact.sequence == 0) contact.sequence = sequence;
    if (get_le16(&packet[6]) == tcp_ack)
        return icq_layer.tell.message_result(session, true, {contact.number, sequence});

    contact.sequence--;
    icq_send_tcp_packet(chan_id, icq_new_tcp_packet(session, tcp_ack, "", sequence));
    icq_reader in{packet.substr(16)};
    icq_layer.tell.message(session, contact.number, mime_guess_utf8(in.text(in.u16())), time_now());
}

}  // namespace

bool icq_contact_is_at(const icq_contact& contact, uint32_t ip) {
    return (contact.external_ip == 0 && contact.real_ip == 0) || ip == contact.external_ip ||
           ip == address_to_call(contact);
}

bool icq_tcp_data(int chan_id, uint32_t peer_ip, std::string_view packet, icq_link& link) {
    icq_session* session = icq_find_local_user(link.session_number);
    if (!session || packet.size() < init_bytes) return true;
    icq_contact* contact = icq_find_contact(*session, link.contact_number);
    if (!contact) return packet[0] != init_mark || on_init(*session, chan_id, peer_ip, packet, link);
    if (chan_id != contact->chan_id && !icq_contact_is_at(*contact, peer_ip)) return false;
    if (packet.size() >= least_message_bytes) on_message_or_ack(*session, chan_id, *contact, packet);
    return true;
}

icq_send_result icq_send_icq_message(icq_session& session, uint32_t recipient, std::string_view text) {
    text = text.substr(0, text.find('\0'));
    icq_contact* contact = icq_find_contact(session, recipient);
    if (contact && contact->chan_id == 0) icq_connect_contact(session, *contact);
    if (contact && contact->chan_id != 0) {
        const uint32_t sequence = contact->sequence--;
        if (icq_send_tcp_packet(contact->chan_id, icq_new_tcp_packet(session, tcp_message, text, sequence)))
            return {.key = {recipient, sequence}};
    }
    return icq_send_message(session, recipient, text);
}
