#include "federation/link.h"

#include <algorithm>
#include <cstdint>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/kalto.h"
#include "core/web.h"

namespace {

constexpr int update_interval_s = 30;
constexpr size_t logged_data_bytes = 200;

// In one piece: were the end of a message refused, the peer would take the next one for it.
bool send_whole(chan& link, const char* sender, const std::string& message) {
    if (!link.is_open()) return false;
    if (chan_send(link, message)) return true;
    imsg("Write overvlow in %s %d\n", sender, int(message.size()));
    return false;
}

bool send_form(chan& link, const char* sender, const char* first_line, std::string_view form) {
    std::string message = str_format("%s\r\nServer: Parlevo %s\r\nConnection: keep-alive\r\nMIME-version: 1.0\r\n"
                                     "Content-Type: application/x-www-form-urlencoded\r\nContent-Length: %d\r\n\r\n",
                                     first_line, kalto_program_version(), int(form.size()) + 2);
    return send_whole(link, sender, message.append(form).append("\r\n\r\n"));
}

std::string for_log(std::string_view data) {
    return stringwidth(data, logged_data_bytes);
}

}  // namespace

link_peer& link_peer_of(chan& link) {
    auto* peer = std::any_cast<link_peer>(&link.protocol_state);
    return peer ? *peer : link.protocol_state.emplace<link_peer>();
}

bool link_peer_is_at_least(chan& link, std::string_view version) {
    return link_peer_of(link).version >= lib_version_to_int(version);
}

bool link_update_is_due(time_t& last_sent) {
    const time_t now = time_now();
    if (now >= last_sent && now <= last_sent + update_interval_s) return false;  // the clock may have been set back
    last_sent = now;
    return true;
}

// ---- Sending

// It only shows that the peer is one of our kind; who he is, the password and the address say.
int slave_hash(int challenge) {
    uint32_t mixed = uint32_t(challenge) * 2654435761U;
    mixed ^= mixed >> 15;
    return int(mixed >> 1 | 2);
}

bool slave_post(chan& link, std::string_view form) {
    imsg("Sending POST, len %d\n", int(form.size()) + 2);
    return send_form(link, "slave_post", "POST /parlevo HTTP/1.0 200", form);
}

bool master_respond(chan& link, std::string_view form) {
    dmsg("Sending Response, len %d\n", int(form.size()) + 2);
    return send_form(link, "master_respond", "HTTP/1.0 200 OK", form);
}

bool slave_send_dataid(chan& link, std::string_view name, int request_id, std::string_view data) {
    const std::string command = "cmd " + std::string(name) + " " + std::to_string(request_id) + "\r\n";
    std::string message = "Content-Length: " + std::to_string(command.size() + data.size()) + "\r\n\r\n" + command;
    dmsg("Sending Response, len %d\n", int(command.size() + data.size()));
    return send_whole(link, "send_data", message.append(data).append("\r\n"));
}

bool slave_send_data(chan& link, std::string_view name, std::string_view data) {
    return slave_send_dataid(link, name, no_request_id, data);
}

// ---- Receiving

std::optional<link_message> parse_body(const char* caller, std::string_view body) {
    if (body.empty()) {
        imsg("No data in %s\n", caller);
        return std::nullopt;
    }
    const text_halves line = str_cut(body, '\n');
    if (!line.found || !lib_stri_begins_with(line.before, "cmd ")) {
        imsg("Expected %s data to begin with \"cmd ????\n\", but it didn't\n", caller);
        imsg("%s data beginning is {%s}\n", caller, for_log(body).c_str());
        return std::nullopt;
    }
    const text_halves command = str_cut(str_trim_right(line.before.substr(4), "\r"), ' ');
    return link_message{command.before, command.found ? str_to_int(command.after) : no_request_id, line.after};
}

bool link_dispatch(chan& link, const link_message& message, std::span<const link_row> rows) {
    imsg("%s cmd=%s\ndata={%s}\n", link.server_link ? "master" : "slave", for_log(message.name).c_str(),
         for_log(message.data).c_str());
    const auto row = std::ranges::find(rows, message.name, &link_row::name);
    if (row == rows.end()) return false;
    kalto_set_cmd("Link " + std::string(row->name));
    row->handler(link, message);
    return true;
}

void toboth_update(chan&, const link_message& message) {
    dmsg("Got [%s]\n", for_log(message.data).c_str());
}

void link_work_in_turns(chan& link, turn_work work) {
    link.wait_deadline = 0;  // none, whatever a request before the login has left
    turns_begin([id = link.id, work = std::move(work)](const turn& time) {
        chan* c = chan_find(id);
        if (!c || !c->is_open()) return false;
        c->waiting = work(time);
        web_request_finish(*c);
        return c->waiting;
    });
}
