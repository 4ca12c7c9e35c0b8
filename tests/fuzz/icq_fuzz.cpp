// Both ICQ readers, for one session with the contacts 1 and 2. The input is a row of packets: a byte that says where
// each comes from, two for its length, and its bytes. A datagram is given the session's number and id.
#include "base/bytes.h"
#include "base/lib_text.h"
#include "fuzz/fuzz_site.h"
#include "gateways/icq.h"
#include "web/charset.h"

namespace {

constexpr uint32_t our_number = 12345;

constexpr icq_callbacks callbacks{
    .listen = [](icq_session&) {},
    .connect = [](const std::string&, int, icq_link) { return 1; },
    .write = [](int, std::string_view bytes) { return require(get_le16(bytes.data()) + 2u == bytes.size()), true; },
    .close = [](int) {},
    .user_info = [](const icq_user_info&) {},
    .connected = icq_contact_list,
    .disconnected = [](icq_session& session, icq_refusal) { icq_remove_session_hash(session); },
    .message =
        [](icq_session& session, uint32_t sender, const std::string& text, time_t) {
            require(mime_to_utf8(text, "utf-8") == text && !str_contains(text, {"", 1}));
            icq_send_icq_message(session, sender, text);
        },
    .message_result = [](icq_session&, bool, icq_message_key) {},
    .status_change = [](icq_session&, uint32_t, int32_t) {},
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    fuzz_site();
    icq_init({.tell = callbacks});
    icq_session& session = icq_add_local_user(our_number);
    session.id = session.seq1 = 0;
    for (const uint32_t number : {1, 2}) icq_add_contact(session, number);

    icq_link links[2] = {{our_number}, {our_number, 2}};
    for (icq_reader in{fuzz_text(data, size)}; !in.rest.empty();) {
        const int source = in.u8() % 3;
        const std::string_view bytes = in.bytes(in.u16());
        std::vector<char> packet(bytes.begin(), bytes.end());  // a block of its own, for the sanitizer
        if (source == 2 && packet.size() >= 17) {
            put_le32(&packet[3], 0);
            put_le32(&packet[13], our_number);
        }
        if (source == 2)
            icq_incoming_udp_data({packet.data(), packet.size()});
        else
            icq_tcp_data(source + 1, 0x7F000001, {packet.data(), packet.size()}, links[source]);
    }
    return 0;
}
