#include "gateways/jabber_stream.h"

#include <algorithm>
#include <deque>
#include <unordered_map>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/refusal.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/chan_listen.h"
#include "core/chan_loop.h"
#include "core/chan_share.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "core/web_out.h"
#include "gateways/jabber_stanza.h"
#include "gateways/jabber_transports.h"
#include "gateways/jabber_users.h"
#include "web/lang.h"

namespace {

constexpr int standard_port = 5269;
constexpr size_t key_length = 50;
constexpr size_t piece_bytes = 4096;      // of a stream's input, in one pass of the loop
constexpr size_t stranger_bytes = 65536;  // all that a domain may leave with us where none of our users has an account
constexpr size_t most_address_bytes = 3071;  // the protocol's limit
constexpr size_t most_waiting_refusals = 1000;
constexpr int most_waiting_domains = 200;                // for what one caller sends; the next ones count as silent
constexpr size_t most_waiting_bytes = 16 * 1024 * 1024;  // of one caller's, until his messages are refused
constexpr size_t least_waiting_bytes = 4096;             // each stanza counts for that much: it costs time as well
constexpr int most_expired_messages = 500;               // at once: each is told to its sender
constexpr int unproved_silence_s = 30;
constexpr std::pair<const char*, const char*> required_namespaces[] = {
    {"xmlns", "jabber:server"},
    {"xmlns:db", "jabber:server:dialback"},
};

// The protocol_state of a stream's channel.
struct jabber_info {
    chan* channel;
    bool outgoing;
    std::shared_ptr<xml_reader> reader;
    std::string remote_host;  // the domain that we called; else the one that the peer claims to be
    std::string stream_id;    // chosen by the side that accepted
    std::string dialback_key = {};
    bool header_sent = false;
    bool verified = false;
    size_t input_bytes = stranger_bytes;  // of its unfinished stanza, if that is more

    // Whether the peer's key is good, until there is a stream on which to ask his domain.
    xml_element question = {};
    time_t question_expiry = 0;  // 0: there is none
};

struct jabber_to_send {
    time_t expiry;
    xml_element stanza;
    size_t bytes;
    std::shared_ptr<chan_caller> caller;  // who has caused it
};

jabber_handler stanza_handler = nullptr;

// Channel ids. Peers choose how many streams, stanzas and domains there are, so nothing may go through all of them for
// one element of theirs.
text_map_nocase<int> our_streams;                    // by the domain that we called
std::unordered_map<std::string, int> their_streams;  // by the stream id that we gave

text_map_nocase<std::deque<jabber_to_send>> server_send_pending;  // by domain, oldest first
struct {
    size_t count, bytes;
} waiting_refusals;  // of those, at the last pass, and of all that have joined them since
struct waiting_share {
    int domains = 0;
    size_t bytes = 0;
};
std::unordered_map<std::shared_ptr<chan_caller>, waiting_share> waiting_shares;  // the same, by who has caused them

size_t large_input_bytes = 0;  // of the unfinished stanzas of all streams, what is beyond a stranger's share
int listener_id = 0;

// ---- The streams

jabber_info& info_of(chan& c) {
    return std::any_cast<jabber_info&>(c.protocol_state);
}

// Not once either side has begun to close it.
bool is_in_use(const chan& c) {
    return c.keep_alive && (c.is_open() || c.lookup_pending);
}

template <class streams>
jabber_info* find_stream(const streams& where, std::string_view key) {
    const auto found = where.find(typename streams::key_type(key));
    chan* c = found == where.end() ? nullptr : chan_find(found->second);
    return c && is_in_use(*c) ? &info_of(*c) : nullptr;
}

jabber_info* find_outgoing(std::string_view host) {
    return find_stream(our_streams, host);
}

std::string jabber_create_dialback_or_id_key() {
    std::string key;
    while (key.size() < key_length) key += "0123456789ABCDEF"[lib_randn(16)];
    return key;
}

// Whole elements are traced in place of the bytes, in which a secret could be split over two reads.
void trace(const jabber_info& stream, const char* direction, const xml_element& element) {
    if (!log_debug() && !gmsg_log_enabled(log_id::tcp_data)) return;
    const std::string line = str_format("[%d] Jabber %s %s (%s):\n%s\n", stream.channel->id, direction,
                                        chan_remote_host(*stream.channel).c_str(), stream.remote_host.c_str(),
                                        jabber_masked(element).c_str());
    dmsg("%s", line.c_str());
    cdmsg("%s", line.c_str());
}

// On a stream that the peer opened we only answer him, so he has no reason to leave much unread.
bool has_room(const jabber_info& stream) {
    return chan_out_size(*stream.channel) < stranger_bytes;
}

// Ends the stream when the peer does not take what he gets.
bool jabber_send(const jabber_info& stream, const xml_element& element) {
    trace(stream, "out", element);
    if ((stream.outgoing || has_room(stream)) && chan_send(*stream.channel, xml_to_text(element))) return true;
    imsg("Closing jabber stream %d: the peer does not read it\n", stream.channel->id);
    if (is_in_use(*stream.channel)) chan_do_close(*stream.channel);
    return false;
}

void send_header(jabber_info& stream) {
    xml_element header{"stream:stream", {{"xmlns:stream", "http://etherx.jabber.org/streams"}}};
    for (const auto& [name, value] : required_namespaces) xml_set(header, name, value);
    if (!stream.outgoing) xml_set(header, "id", stream.stream_id);
    trace(stream, "out", header);
    stream.header_sent = chan_send(*stream.channel, xml_start_tag(header));
}

void count_input(jabber_info& stream, size_t bytes) {
    bytes = std::max(bytes, stranger_bytes);
    large_input_bytes += bytes - std::exchange(stream.input_bytes, bytes);  // it may wrap
}

// At the end of a stream, which may take its time.
void drop_input(jabber_info& stream) {
    count_input(stream, 0);
    stream.reader.reset();
}

// The channel closes when this has gone out.
void jabber_error(jabber_info& stream, const std::string& text) {
    imsg("Closing jabber stream %d: %s\n", stream.channel->id, text.c_str());
    chan_printf(*stream.channel, "<stream:error>%s; connection closed.</stream:error>\n", text.c_str());
    stream.channel->keep_alive = false;
    drop_input(stream);
}

// In memory a small element takes thirty times the bytes that were sent.
void end_largest_input() {
    jabber_info* largest = nullptr;
    for (const auto& [stream_id, chan_id] : their_streams)
        if (jabber_info* each = find_stream(their_streams, stream_id))
            if (!largest || each->input_bytes > largest->input_bytes) largest = each;
    if (largest) jabber_error(*largest, "too many large stanzas are unfinished");
}

void jabber_s_read(chan& c);

void forget_stream(chan& c) {
    jabber_info& stream = info_of(c);
    drop_input(stream);
    const auto ours = our_streams.find(stream.remote_host);
    if (!stream.outgoing)
        their_streams.erase(stream.stream_id);
    else if (ours != our_streams.end() && ours->second == c.id)
        our_streams.erase(ours);
}

jabber_info& add_stream(chan& c, bool outgoing, std::string_view host) {
    c.type = outgoing ? chan_type::jabber_ours : chan_type::jabber_theirs;
    c.on_read = jabber_s_read;
    c.on_close = forget_stream;
    c.keep_alive = c.secret_input = c.secret_output = true;
    c.protocol_state = jabber_info{&c, outgoing, xml_reader_new(stranger_bytes), std::string(host),
                                   outgoing ? "" : jabber_create_dialback_or_id_key()};
    jabber_info& stream = info_of(c);
    if (outgoing)
        our_streams[stream.remote_host] = c.id;
    else
        their_streams[stream.stream_id] = c.id;
    return stream;
}

// Strangers and users can name a domain, but only the settings can name a port.
void jabber_server_connect(std::string_view host) {
    if (host.empty() || str_contains(host, ":") || equal_nocase(host, jabber_domain())) return;
    const bool serves_all = std::ranges::any_of(
        jabber_transports(), [&](const jabber_transport& each) { return equal_nocase(each.domain, host); });
    const chan_charge charge(serves_all ? nullptr : chan_payer());
    chan* c = chan_new(chan_class::outgoing);
    if (!c) return;
    chan_add(*c);
    if (chan_tcp_openx(*c, jabber_server_host_fix(host), standard_port, false))
        return send_header(add_stream(*c, true, host));
    dmsg("failed to connect to %s\n", std::string(host).c_str());
    chan_free(*c);
}

// ---- Stanzas that wait

bool try_send(std::string_view host, const xml_element& stanza) {
    const jabber_info* stream = find_outgoing(host);
    return stream && stream->verified && jabber_send(*stream, stanza);
}

// A refusal holds all that it answers, and anybody with a domain can cause them and then take none.
bool is_one_too_many(std::string_view host) {
    const jabber_info* stream = find_outgoing(host);
    return (stream && !has_room(*stream)) || waiting_refusals.count >= most_waiting_refusals ||
           waiting_refusals.bytes > chan_max_in_bytes();
}

void count_refusal(size_t bytes) {
    waiting_refusals.count++;
    waiting_refusals.bytes += bytes;
}

void count_share(const jabber_to_send& waiting) {
    if (waiting.caller) waiting_shares[waiting.caller].bytes += std::max(waiting.bytes, least_waiting_bytes);
}

void send_or_queue(std::string_view host, xml_element stanza) {
    const bool is_refusal = jabber_is_error(stanza);
    if (is_refusal && is_one_too_many(host))
        return dmsg("Too many errors are waiting: dropping one to %s\n", std::string(host).c_str());
    if (try_send(host, stanza)) return;
    const size_t bytes = xml_to_text(stanza).size();
    if (is_refusal) count_refusal(bytes);
    dmsg("send delayed to %s\n", std::string(host).c_str());
    std::deque<jabber_to_send>& waiting = server_send_pending[std::string(host)];
    const std::shared_ptr<chan_caller> caller = chan_payer();
    const bool is_lost = waiting.empty() ? caller && waiting_shares[caller].domains++ >= most_waiting_domains
                                         : waiting.front().expiry == 0;
    waiting.push_back({is_lost ? 0 : time_now() + jabber_remote_server_timeout_s, std::move(stanza), bytes, caller});
    count_share(waiting.back());
}

void send_pending(std::string_view host) {
    const auto waiting = server_send_pending.find(host);
    if (waiting == server_send_pending.end()) return;
    std::deque<jabber_to_send>& stanzas = waiting->second;
    while (!stanzas.empty() && try_send(host, stanzas.front().stanza)) stanzas.pop_front();
    if (stanzas.empty()) server_send_pending.erase(waiting);
}

bool is_stanza(const xml_element& element) {
    return element.name == "iq" || element.name == "message" || element.name == "presence";
}

void expire(xml_element stanza) {
    imsg("*** expire jabber_to_send packet\n\n%s\n\n", jabber_masked(stanza).c_str());
    if (jabber_is_error(stanza)) return;  // so that no error is ever answered
    stanza_handler(jabber_reply(std::move(stanza), "error"), stanza_origin::unreached);
}

std::vector<xml_element> take_expired() {
    std::vector<xml_element> lost;
    int messages = 0;
    for (auto& [host, stanzas] : server_send_pending)
        for (; !stanzas.empty() && stanzas.front().expiry < time_now(); stanzas.pop_front()) {
            if (stanzas.front().stanza.name == "message" && ++messages > most_expired_messages) break;
            lost.push_back(std::move(stanzas.front().stanza));
        }
    std::erase_if(server_send_pending, [](const auto& each) { return each.second.empty(); });
    return lost;
}

void jabber_server_pending_connect() {
    for (xml_element& stanza : take_expired()) expire(std::move(stanza));
    waiting_refusals = {};
    waiting_shares.clear();
    for (const auto& [host, stanzas] : server_send_pending) {
        if (stanzas.front().caller) waiting_shares[stanzas.front().caller].domains++;
        const chan_charge charge(stanzas.front().caller);
        if (!find_outgoing(host)) jabber_server_connect(host);
        for (const jabber_to_send& each : stanzas) {
            if (jabber_is_error(each.stanza)) count_refusal(each.bytes);
            count_share(each);
        }
    }
}

// ---- Dialback

xml_element dialback_answer(const char* name, const xml_element& question) {
    return {name, {{"to", xml_attribute(question, "from")}, {"from", xml_attribute(question, "to")}}};
}

// Asks the domain that a peer claims. That cannot wait for our own proof: the domain may be waiting for ours first.
void ask(jabber_info& theirs) {
    const jabber_info* ours = find_outgoing(theirs.remote_host);
    if (ours && has_room(*ours) && jabber_send(*ours, theirs.question)) theirs.question_expiry = 0;
}

void ask_pending() {
    for (const auto& [stream_id, chan_id] : their_streams) {
        jabber_info* theirs = find_stream(their_streams, stream_id);
        if (!theirs || theirs->question_expiry == 0) continue;
        if (theirs->question_expiry < time_now()) {
            theirs->question_expiry = 0;
            continue;
        }
        const chan_charge charge(theirs->channel);
        if (!find_outgoing(theirs->remote_host)) jabber_server_connect(theirs->remote_host);
        ask(*theirs);
    }
}

void send_verdict(const jabber_info& stream, xml_element answer, bool valid) {
    xml_set(answer, "type", valid ? "valid" : "invalid");
    jabber_send(stream, answer);
}

// We have called, and show our key.
void on_answering_header(jabber_info& stream, const xml_element& header) {
    stream.stream_id = xml_attribute(header, "id");
    if (stream.dialback_key.empty()) stream.dialback_key = jabber_create_dialback_or_id_key();
    jabber_send(stream, {"db:result", {{"to", stream.remote_host}, {"from", jabber_domain()}}, stream.dialback_key});
}

// The peer asks us, as the domain, whether a key that he was shown is ours.
void on_verify_request(const jabber_info& stream, const xml_element& request) {
    const std::string &from = xml_attribute(request, "from"), &id = xml_attribute(request, "id");
    const jabber_info* ours = find_outgoing(from);
    const bool valid = ours && !id.empty() && id == ours->stream_id && secret_equal(request.text, ours->dialback_key);
    if (!valid) imsg("No stream to host [%s] has that dialback key and the stream id [%s]\n", from.c_str(), id.c_str());
    xml_element answer = dialback_answer("db:verify", request);
    xml_set(answer, "id", id);
    send_verdict(stream, std::move(answer), valid);
}

void on_our_result(jabber_info& stream, bool valid) {
    if (!valid) {
        imsg("jabber:error: DB_RESULT INVALID (%s)\n", stream.remote_host.c_str());
        return chan_do_close(*stream.channel);
    }
    if (!stream.outgoing || stream.verified) return;
    stream.verified = true;
    send_pending(stream.remote_host);  // at once, or later stanzas would overtake them
}

void on_calling_header(jabber_info& stream, const xml_element& header) {
    for (const auto& [name, value] : required_namespaces)
        if (xml_attribute(header, name) != value)
            return jabber_error(stream, str_format("expected attribute '%s' to have value '%s'", name, value));
    send_header(stream);
}

// The peer has called, and shows his key. Whatever he has proved before, he is nobody until the domain has answered.
void on_result_request(jabber_info& stream, const xml_element& request) {
    if (stream.outgoing) {
        imsg("jabber:error: got a db:result request on outgoing channel (%s)\n", stream.remote_host.c_str());
        return chan_do_close(*stream.channel);
    }
    if (request.text.empty()) return imsg("Empty db:result call\n");
    stream.verified = false;
    stream.remote_host.clear();
    stream.question_expiry = 0;
    // A key that was made for another server may be good, and would let that server pass for the gateway.
    if (!equal_nocase(xml_attribute(request, "to"), jabber_domain()))
        return send_verdict(stream, dialback_answer("db:result", request), false);

    stream.remote_host = xml_attribute(request, "from");
    stream.question = dialback_answer("db:verify", request);
    xml_set(stream.question, "id", stream.stream_id);
    stream.question.text = request.text;
    stream.question_expiry = time_now() + jabber_remote_server_timeout_s;
    ask(stream);
}

// The answer counts only from the domain itself, which is whom we reached by calling it.
void on_verify_answer(const jabber_info& stream, const xml_element& answer, bool valid) {
    if (!stream.outgoing) return;
    jabber_info* theirs = find_stream(their_streams, xml_attribute(answer, "id"));
    if (!theirs || !equal_nocase(theirs->remote_host, stream.remote_host)) return;
    theirs->verified = valid;
    send_verdict(*theirs, dialback_answer("db:result", answer), valid);
}

// Whoever names a domain makes us call it, and that may say nothing.
void end_silent_strangers() {
    for (chan* c : chan_getlist()) {
        const bool is_stream = c->type == chan_type::jabber_ours || c->type == chan_type::jabber_theirs;
        if (!is_stream || !is_in_use(*c) || info_of(*c).verified) continue;
        if (time_now() - c->last_read > unproved_silence_s) chan_do_close(*c);
    }
}

// ---- What a peer sends

// Of a stanza on a verified stream.
refusal address_check(const jabber_info& stream, const xml_element& stanza) {
    if (xml_attribute(stanza, "from").empty()) return "You must supply a valid from field";
    if (xml_attribute(stanza, "to").empty()) return "You must supply a valid to field";
    const std::string from = jabber_from(stanza).server, to = jabber_to(stanza).server;
    if (!equal_nocase(from, stream.remote_host))
        return str_format("From server name does not match verified host name (%s)(%s)", from.c_str(),
                          stream.remote_host.c_str());
    if (!equal_nocase(to, jabber_domain()))
        return str_format("To server name does not match our host name (%s)(%s)", to.c_str(), jabber_domain().c_str());
    return {};
}

void refuse_to(std::string_view host, xml_element stanza, std::string_view why) {
    if (!jabber_is_error(stanza))
        jabber_server_send(host, jabber_error_reply(std::move(stanza), jabber_forbidden, why));
}

void on_stanza(jabber_info& stream, xml_element stanza) {
    if (std::max(xml_attribute(stanza, "from").size(), xml_attribute(stanza, "to").size()) > most_address_bytes)
        return jabber_error(stream, "an address is too long");  // an answer would hold it
    if (!stream.verified)
        jabber_send(stream, jabber_error_reply(
                                std::move(stanza), jabber_unauthorized,
                                "Server dialback authentication must be completed before you can do anything else"));
    else if (refusal why = address_check(stream, stanza))
        refuse_to(stream.remote_host, std::move(stanza), *why);
    else
        stanza_handler(std::move(stanza), stanza_origin::peer);
}

void on_element(jabber_info& stream, xml_element element) {
    const std::string type = xml_attribute(element, "type");
    const bool valid = type == "valid", is_verdict = valid || type == "invalid";
    if (element.name == "db:verify")
        return is_verdict ? on_verify_answer(stream, element, valid) : on_verify_request(stream, element);
    if (element.name == "db:result")
        return is_verdict ? on_our_result(stream, valid) : on_result_request(stream, element);

    if (type == "error" || element.name == "stream:error")
        imsg("Got Jabber Error:\n%s\n", jabber_masked(element).c_str());
    else if (!is_stanza(element))
        imsg("unrecognized jabber stanza (%s)\n", element.name.c_str());
    if (is_stanza(element)) on_stanza(stream, std::move(element));
}

void jabber_s_packet(jabber_info& stream, xml_event event) {
    if (event.kind == xml_event::end) return dmsg("End of jabber stream %d\n", stream.channel->id);
    trace(stream, "in", event.element);
    if (event.kind == xml_event::header && stream.outgoing)
        on_answering_header(stream, event.element);
    else if (event.kind == xml_event::header && !stream.header_sent)
        on_calling_header(stream, event.element);
    else
        on_element(stream, std::move(event.element));
}

// A gateway sends its stanzas on the stream that it opened.
size_t most_input_bytes(const jabber_info& stream) {
    const bool is_gateway = !stream.outgoing && stream.verified && jabber_transport_is_used(stream.remote_host);
    return is_gateway ? chan_max_in_bytes() : stranger_bytes;
}

xml_input read_elements(jabber_info& stream, std::string_view bytes) {
    xml_reader_limit(*stream.reader, most_input_bytes(stream));
    xml_input input = xml_read(*stream.reader, bytes);
    count_input(stream, xml_bytes_in_hand(*stream.reader));
    return input;
}

// A little in each pass, so that no peer can hold the loop.
void jabber_s_read(chan& c) {
    kalto_set_cmd("jabber_s_read");
    c.input_backlog = false;
    if (c.input.empty() && !chan_readin(c)) return;
    jabber_info& stream = info_of(c);
    const std::string piece(c.input.view().substr(0, piece_bytes));
    c.input.drop(piece.size());
    xml_input input = is_in_use(c) ? read_elements(stream, piece) : xml_input();
    for (xml_event& event : input.events)
        if (is_in_use(c)) jabber_s_packet(stream, std::move(event));
    if (input.error && is_in_use(c)) jabber_error(stream, input.error);
    if (large_input_bytes > chan_max_in_bytes()) end_largest_input();
    if (!c.input.empty()) chan_go_on_in_turn(c);
}

// ---- The listener

void jabber_s_listen_read(chan& listener) {
    kalto_set_cmd(str_format("Jabber Server Accept on port %d", listener.listen_port));
    chan_accept_each(listener, [&](int fd) {
        if (chan* c = chan_admit(listener, fd)) return void(add_stream(*c, false, ""));
        imsg("Rejecting jabber server connection - too many existing connections\n");
        chan_turn_away(fd, 520, lang_get("Rejecting connection - too many existing connections"));
    });
}

// A port that is taken is not tried again until the setting changes.
void keep_listener() {
    const int port = ini_get_int(setting::jabber_server_port);
    chan* old = chan_find(listener_id);
    if (old && old->listen_port == port) return;
    if (old) chan_free(*old);
    if (port <= 0) return;
    chan& listener = *chan_new_listener(chan_class::always, port, jabber_s_listen_read);
    listener.on_close = chan_free;  // one that breaks is made anew
    listener_id = listener.id;
    if (chan_open_listener(listener))
        imsg("We are now listening on port %d for jabber server connections\n", port);
    else
        emsg("Could not listen on jabber port %d %s\n", port, tcperror());
}

}  // namespace

void jabber_streams_init(jabber_handler handler) {
    stanza_handler = handler;
}

void jabber_streams_idle() {
    jabber_server_pending_connect();
    ask_pending();
    end_silent_strangers();
    keep_listener();
}

void jabber_streams_free() {
    our_streams.clear();
    their_streams.clear();
    server_send_pending.clear();
    waiting_refusals = {};
    waiting_shares.clear();
    large_input_bytes = 0;
    listener_id = 0;
}

bool jabber_has_room(std::string_view host) {
    const jabber_info* stream = find_outgoing(host);
    const auto share = waiting_shares.find(chan_payer());
    return (stream && stream->verified) || share == waiting_shares.end() || share->second.bytes <= most_waiting_bytes;
}

void jabber_server_send(std::string_view host, xml_element stanza) {
    send_or_queue(host, std::move(stanza));
    if (find_outgoing(host) || kalto_is_freeing()) return;
    imsg("No connection currently open to %s, so opening one now\n", std::string(host).c_str());
    jabber_server_connect(host);
}

void jabber_refuse(xml_element stanza, std::string_view why) {
    const std::string host = jabber_from(stanza).server;
    refuse_to(host, std::move(stanza), why);
}
