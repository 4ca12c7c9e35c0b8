// jabber_stream.h: the server-to-server streams between us and the gateways. Owns the listener, the streams and the
// stanzas that wait for one.
//
// A stream carries stanzas one way, from the server that opened it, and only once that server has proved its domain
// by dialback: it shows a key, and the other asks the domain itself, on a stream of its own, whether the key is good.
// So a gateway in use has two streams, and our port must be open to it.
#pragma once

#include "gateways/xml.h"

struct chan;

constexpr int jabber_remote_server_timeout_s = 15;

enum class stanza_origin {
    peer,       // its "from" is of the domain that the peer has proved, its "to" of ours
    unreached,  // one of our own that found no stream in time, turned into the error that answers it
};
using jabber_handler = void (*)(xml_element stanza, stanza_origin origin);

void jabber_streams_init(jabber_handler handler);  // it gets every iq, message and presence
void jabber_streams_idle();                        // once a second: the waiting stanzas, the listener
void jabber_streams_free();

// Sends it on our stream to that domain, which is opened if need be. The handler is never called from here.
void jabber_server_send(std::string_view host, xml_element stanza);
bool jabber_has_room(std::string_view host);  // for a further message, if it had to wait
// Answers one that came from a peer with error 403.
void jabber_refuse(xml_element stanza, std::string_view why);
