#include "mail_news/line_server.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan_listen.h"
#include "core/chan_loop.h"
#include "core/chan_share.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "outbox/email.h"
#include "outbox/mail_text.h"
#include "web/lang.h"

namespace {

constexpr size_t least_input_bytes = 2000;
constexpr size_t max_reply_bytes = 500;  // both protocols allow 512 with code and line end

std::string why_full() {
    return lang_get("Rejecting connection - too many existing connections");
}

// When they are all taken, whoever has most of them gives one up to somebody else.
bool has_free_session(line_service& service, int newcomer_fd) {
    std::vector<chan*> sessions;
    std::erase_if(service.session_ids, [&](int id) {
        chan* c = chan_find(id);
        if (!c || !c->is_open()) return true;
        sessions.push_back(c);
        return false;
    });
    if (sessions.size() < service.most_sessions) return true;
    // A sender who does not hear that his mail has been delivered brings it again.
    std::erase_if(sessions, [](const chan* c) { return c->waiting; });
    const std::shared_ptr<chan_caller> newcomer = chan_caller_at(tcp_get_add(newcomer_fd));
    chan* given_up = chan_to_give_up(sessions, newcomer.get());
    if (!given_up || given_up->caller == newcomer) return false;
    imsg("All %s channels are taken, and channel %d gives up its own\n", service.name, given_up->id);
    const std::string unsent(given_up->output.view());
    chan_send_and_close(*given_up, unsent + str_format("%d %s\r\n", service.full_code, why_full().c_str()));
    return true;
}

// Null when there is no room.
chan* new_session(line_service& service, const chan& listener, int fd) {
    if (!has_free_session(service, fd)) {
        emsg("Ran out of %s channels, probably %s\n", service.name, service.why_full);
        cmsg("New connection to port %d from %s, but closing since ran out of %s channels\n", listener.listen_port,
             tcp_remoteip(fd).c_str(), service.name);
        return nullptr;
    }
    chan* c = chan_admit(listener, fd);
    if (c)
        service.session_ids.push_back(c->id);
    else
        imsg("Rejecting %s connection - too many existing connections\n", service.name);
    return c;
}

void admit(line_service& service, const chan& listener, int fd) {
    if (!chan_peer_allowed(fd, service.allowed_from) || !chan_peer_allowed(fd, setting::connections_from))
        return chan_turn_away(
            fd, service.refusal_code,
            str_format("%s (%s)", lang_get("Can't connect from your IP address"), tcp_remoteip(fd).c_str()));
    chan* c = new_session(service, listener, fd);
    if (!c) return chan_turn_away(fd, service.full_code, why_full());

    c->type = service.type;
    c->on_close = chan_free;  // until the sweep, a busy sender's closed connections would use up the channels
    service.begin(*c);
    line_reply(*c, service.greeting_code, lib_host_name() + " " + kalto_program_name() + " " + kalto_program_version());
}

void accept_connections(chan& listener) {
    line_service& service = *std::any_cast<line_service*>(listener.protocol_state);
    kalto_set_cmd(str_format("Accept %s connection on port %d", service.name, listener.listen_port));
    imsg("accept incoming %s connection\n", service.name);
    chan_accept_each(listener, [&](int fd) { admit(service, listener, fd); });
}

bool takes_lines(const chan& c) {
    return c.is_open() && c.keep_alive && !c.waiting && chan_has_room(c);
}

}  // namespace

chan& line_listener(line_service& service, int port) {
    chan& listener = *chan_new_listener(chan_class::always, port, accept_connections);
    listener.protocol_state = &service;
    return listener;
}

bool line_read(chan& c) {
    if (c.input_backlog || c.input.size() < std::max(chan_max_in_bytes(), least_input_bytes)) return chan_readin(c);
    wmsg("Ending a conversation with a line of more than %s\n", lib_bytes_string(c.input.size()).c_str());
    line_reply(c, 500, lang_get("Line too long"));
    c.keep_alive = false;
    c.input.drop(c.input.size());
    return false;
}

void line_serve(chan& c, bool (*handler)(chan&, const std::string& line)) {
    c.input_backlog = false;
    bool goes_on = takes_lines(c);
    if (goes_on) {
        chan_lines(c, [&](chan& same, const std::string& line) {
            goes_on = handler(same, line) && takes_lines(same);
            return goes_on && !chan_share_is_over();
        });
    }
    if (c.input.empty() || !c.is_open() || !c.keep_alive) return;
    if (!goes_on)
        c.input_backlog = true;  // until its output has gone
    else if (chan_share_is_over())
        chan_go_on_in_turn(c);
}

void line_drained(chan& c) {
    if (c.keep_alive) chan_go_on_in_turn(c);
}

void line_reply(chan& c, int code, std::string_view text) {
    e_printf(c, "%d %s\r\n", code, stringwidth(str_until(text, "\r\n"), max_reply_bytes).c_str());
}

size_t nntp_max_in() {
    return 2 * size_t(std::max(ini_get_bytes(setting::max_file_size), 0)) + 100'000;
}

bool incoming_text::add(chan& c, std::string_view line) {
    c.gathered_bytes = 0;
    if (line == ".") return false;
    if (too_large) return true;
    if (line.starts_with('.')) line.remove_prefix(1);
    bytes += line.size();
    in_header = in_header && !mime_ends_head(line);
    // The second limit is for one who sends nothing but line ends.
    too_large = bytes >= nntp_max_in() || text.size() >= (in_header ? mail_max_header_bytes : 2 * nntp_max_in());
    if (too_large)
        std::string().swap(text);
    else
        text.append(line).append("\n");
    c.gathered_bytes = text.size();
    return true;
}

std::string incoming_text::why_too_large() const {
    if (in_header && bytes < nntp_max_in())
        return lang_stringf("The header is too large. Maximum allowed is %s",
                            lib_bytes_string(mail_max_header_bytes).c_str());
    return lang_stringf("Article too large. Maximum allowed is %s", lib_bytes_string(nntp_max_in()).c_str());
}
