// A Jabber stream after its header. The first byte is the size of the pieces in which it arrives.
#include "fuzz/fuzz_site.h"
#include "gateways/jabber_stanza.h"

namespace {

constexpr std::string_view header = "<stream:stream>";

// What we would send back must be one stanza that reads as itself.
void check_echo(const xml_element& stanza) {
    const std::string text = xml_to_text(stanza);
    const xml_input again = xml_read(*xml_reader_new(1 << 24), std::string(header) + text);
    require(!again.error && again.events.size() == 2 && xml_to_text(again.events[1].element) == text);
    jabber_masked(jabber_error_reply(stanza, jabber_error_code(stanza), jabber_from(stanza).server));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const size_t piece = data[0] + 1;
    const auto reader = xml_reader_new(20'000);
    xml_read(*reader, header);
    for (size_t at = 1; at < size; at += piece)
        for (const xml_event& event : xml_read(*reader, fuzz_text(data, size).substr(at, piece)).events)
            if (event.kind == xml_event::stanza) check_echo(event.element);
    return 0;
}
