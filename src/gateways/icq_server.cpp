// What the login server sends; declared in icq.h.
#include <algorithm>
#include <optional>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "gateways/gateway_delivery.h"
#include "gateways/icq_layer.h"
#include "web/charset.h"
#include "web/lang.h"

namespace {

constexpr uint16_t server_ack = 10, server_container = 530;
constexpr uint16_t web_address_message = 4, authorization_request = 8;

// The parameters are a view into the datagram, so a packet may be used no longer than the bytes it
// was decoded from.
struct server_packet {
    uint32_t session_id;
    uint16_t command, seq1;
    uint32_t number;
    icq_reader parameters;
};

// The fixed header takes 3 + 4 + 2 + 2 + 2 + 4 + 4 = 21 bytes. A shorter packet sets is_short on
// the way and is refused at the end, as is one of more than 512 bytes; until then the reader
// yields zeros, so no step needs its own check.
std::optional<server_packet> icq_decode_data(std::string_view bytes) {
    icq_reader in{bytes};
    server_packet packet;
    in.bytes(3);  // the version
    packet.session_id = in.u32();
    packet.command = in.u16();
    packet.seq1 = in.u16();
    in.u16();  // seq2
    packet.number = in.u32();
    in.u32();  // a check code
    // The reader is copied where it stands, just after the header, so a handler begins with the
    // first parameter.
    packet.parameters = in;
    return in.is_short || bytes.size() > icq_max_packet_bytes ? std::nullopt : std::optional(packet);
}

// Null unless the number belongs to a local session and the session id matches too. Callers ask
// again instead of keeping the pointer, because handling a packet can remove the session.
icq_session* session_of(const server_packet& packet) {
    icq_session* session = icq_find_local_user(packet.number);
    return session && session->id == packet.session_id ? session : nullptr;
}

// Adds what a container holds, up to the first packet that is broken or another session's. False when one was.
bool unpack(const server_packet& container, std::vector<server_packet>& packets) {
    icq_reader in = container.parameters;
    // The count is skipped: the loop goes by the bytes that are left, so a wrong count does no
    // harm.
    in.u8();  // their number
    while (!in.rest.empty()) {
        const std::optional<server_packet> part = icq_decode_data(in.bytes(in.u16()));
        // The container's own session was found before, so a part whose session is unknown gives
        // null here and fails the comparison as well.
        if (in.is_short || !part || session_of(*part) != session_of(container)) return false;
        packets.push_back(*part);
        // The recursion is bounded by the size limit. A container inside another is at least 24
        // bytes smaller (21 of header, 1 of count, 2 of length), so 512 bytes hold about twenty
        // levels.
        if (part->command == server_container && !unpack(*part, packets)) return false;
    }
    return true;
}

// ---- The session

void on_ack(icq_session& session, server_packet& packet) {
    // An ack carries the seq1 of our packet that it confirms. A second ack for the same packet
    // finds nothing in the queue and is dropped.
    const auto acknowledged = std::ranges::find(session.queue, packet.seq1, &icq_udp_packet::seq1);
    if (acknowledged == session.queue.end()) return;
    // Read before the erase, which invalidates the iterator.
    const bool is_message = acknowledged->is_message;
    session.queue.erase(acknowledged);
    // Client 0 in the key stands for the server; icqm_notify_message_result finds the waiting send
    // by this same key.
    if (is_message) icq_layer.tell.message_result(session, true, {0, packet.seq1});
}

void on_login_reply(icq_session& session, server_packet& packet) {
    if (icq_layer.our_external_ip == 0) {
        icq_layer.our_external_ip = packet.parameters.address();
        imsg("*** global ip=%s\n", lib_int_to_ip(icq_layer.our_external_ip).c_str());
    }
    // Set before the callback, since icqm_notify_connect sends contacts and state only to a
    // session that counts as connected.
    session.connected = true;
    // Queued before the callback, so that it comes ahead of the contact list which the callback
    // sends.
    icq_queue_command(session, icq_command::login_1, icq_random_parameters());
    icq_layer.tell.connected(session);
}

// The reason is a template argument so that each refusal fits the plain function pointer of
// server_commands.
template <icq_refusal why>
void on_refusal(icq_session& session, server_packet& packet) {
    imsg("The ICQ server has ended the session of %u with command %d\n", session.number, packet.command);
    if (why == icq_refusal::not_connected) icq_send_logout_packet(session);
    session.connected = false;
    // This must stay the last step: the callback removes the session, and the reference is dead
    // afterwards.
    icq_layer.tell.disconnected(session, why);
}

// ---- Contacts

void report_status(icq_session& session, const icq_reader& in, uint32_t number, int32_t status) {
    if (!in.is_short && icq_find_contact(session, number)) icq_layer.tell.status_change(session, number, status);
}

void on_user_online(icq_session& session, server_packet& packet) {
    icq_reader& in = packet.parameters;
    // The initialisers of one declaration run from left to right, so the fields are taken in the
    // order they have in the packet. Reordering the variables would change what each one reads.
    const uint32_t number = in.u32(), external_ip = in.address(), port = in.u32(), real_ip = in.address();
    in.u8();  // whether he takes calls
    const int32_t status = in.u32();
    // A packet that ended early gives no contact, so half-read addresses are not stored.
    if (icq_contact* contact = in.is_short ? nullptr : icq_find_contact(session, number)) {
        contact->external_ip = external_ip;
        contact->real_ip = real_ip;
        contact->port = port;
        // Somebody has called in his name, and is now known to be somewhere else.
        if (contact->caller_ip && !icq_contact_is_at(*contact, contact->caller_ip)) {
            icq_layer.tell.close(std::exchange(contact->chan_id, 0));
            contact->caller_ip = 0;
        }
    }
    report_status(session, in, number, status);
}

void on_user_offline(icq_session& session, server_packet& packet) {
    const uint32_t number = packet.parameters.u32();
    report_status(session, packet.parameters, number, icq_status_offline);
}

void on_status_update(icq_session& session, server_packet& packet) {
    const uint32_t number = packet.parameters.u32(), status = packet.parameters.u32();
    report_status(session, packet.parameters, number, status);
}

void icq_parse_info_reply(icq_session&, server_packet& packet) {
    icq_reader& in = packet.parameters;
    const uint32_t number = in.u32();
    // Inside braces the arguments are evaluated from left to right, so the three strings are taken
    // in packet order. In an ordinary call with parentheses that order would not be fixed.
    if (!in.is_short)
        icq_layer.tell.user_info(
            {number, mime_guess_utf8(in.string()), mime_guess_utf8(in.string()), mime_guess_utf8(in.string())});
}

// ---- Messages

void icq_deliver_message(icq_session& session, icq_reader& in, uint32_t sender, time_t time) {
    const uint16_t type = in.u16();
    const size_t length = in.u16();
    // A text of 512 bytes or more cannot fit in a packet that has at most 512 with its header. A
    // smaller length that is still too large is cut by text() at the packet's end.
    if (in.is_short || length >= icq_max_packet_bytes) return;
    const std::string_view text = in.text(length);
    if (type == icq_plain_message) {
        icq_layer.tell.message(session, sender, mime_guess_utf8(text), time);
    } else if (type == web_address_message) {
        // The byte FE parts two texts, which are shown with an empty line between them: "a", FE,
        // "b" becomes "a", a blank line, "b". Each half is converted by itself, after the cut,
        // because FE cannot occur in UTF-8.
        const text_halves parts = str_cut(text, '\xFE');
        icq_layer.tell.message(session, sender, mime_guess_utf8(parts.before) + "\n\n" + mime_guess_utf8(parts.after),
                               time);
    } else if (type == authorization_request) {
        const lang_scope his_language(gateway_language_of(session.owner));
        icq_layer.tell.message(session, sender, lang_get("This ICQ user asks to add you to a contact list."), time);
    }
}

void on_message(icq_session& session, server_packet& packet) {
    const uint32_t sender = packet.parameters.u32();
    // This kind of message carries no time, so the moment of arrival is used.
    icq_deliver_message(session, packet.parameters, sender, time_now());
}

void on_stored_message(icq_session& session, server_packet& packet) {
    icq_reader& in = packet.parameters;
    const uint32_t sender = in.u32();
    const int year = in.u16(), month = in.u8(), day = in.u8(), hour = in.u8(), minute = in.u8();
    // tm counts months from 0 and years from 1900: March 2001 becomes tm_mon 2 and tm_year 101.
    // timegm reads the fields as UTC, whatever the zone of this machine.
    tm utc{.tm_min = minute, .tm_hour = hour, .tm_mday = day, .tm_mon = month - 1, .tm_year = year - 1900};
    // Year 0 gives time 0, which icqm_incoming_message later replaces with the present. A packet
    // that was too short for its date still has is_short set and is dropped in the call.
    icq_deliver_message(session, in, sender, year == 0 ? 0 : timegm(&utc));
}

void on_stored_messages_done(icq_session& session, server_packet&) {
    icq_queue_command(session, icq_command::ack_messages, icq_random_parameters());
}

struct server_command {
    uint16_t number;
    void (*handle)(icq_session&, server_packet&);
};

// A command that is missing here is acknowledged but has no further effect; the container is one
// of these, as its parts are handled in its place.
constexpr server_command server_commands[] = {
    {server_ack, on_ack},
    {40, on_refusal<icq_refusal::go_away>},
    {90, on_login_reply},
    {100, on_refusal<icq_refusal::wrong_password>},
    {110, on_user_online},
    {120, on_user_offline},
    {220, on_stored_message},
    {230, on_stored_messages_done},
    {240, on_refusal<icq_refusal::not_connected>},
    {250, on_refusal<icq_refusal::try_again>},
    {260, on_message},
    {280, icq_parse_info_reply},
    {420, on_status_update},
};

}  // namespace

bool icq_incoming_udp_data(std::string_view datagram) {
    const std::optional<server_packet> first = icq_decode_data(datagram);
    if (!first || !session_of(*first)) return false;
    // The ack goes out before any handler runs, because a handler may end the session. Acks are
    // not acknowledged themselves, or the two sides would answer each other without end. The parts
    // of a container get no ack of their own.
    if (first->command != server_ack) icq_ack(*session_of(*first), first->seq1);

    std::vector<server_packet> packets{*first};
    // The result is ignored on purpose: the parts before a broken one are still handled.
    if (first->command == server_container) unpack(*first, packets);
    for (server_packet& packet : packets) {
        icq_session* session = session_of(packet);
        if (!session) break;  // the packet before has ended it
        dmsg("icq_incoming_udp_data(%d)\n", packet.command);
        const auto* command = std::ranges::find(server_commands, packet.command, &server_command::number);
        if (command != std::end(server_commands)) command->handle(*session, packet);
    }
    return true;
}
