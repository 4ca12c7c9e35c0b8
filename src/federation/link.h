// link.h: the one connection between a slave and its master, as both sides see it: the forms of the login, and the
// counted data messages that follow (docs/formats.md). The roles are in slave.h and master.h.
#pragma once

#include <ctime>
#include <optional>
#include <span>
#include <string_view>

#include "web/turns.h"

struct chan;

// What is known of the other end.
struct link_peer {
    int version = 0;        // by lib_version_to_int
    int clock_ahead_s = 0;  // on a slave: by how much the master's local time is ahead of ours
};
link_peer& link_peer_of(chan& link);
bool link_peer_is_at_least(chan& link, std::string_view version);

constexpr int link_grace_s = 10;  // presence outlives a lost link for so long

// Each side sends "update" twice a minute, since a link that is silent for a minute is closed. True when it is time
// for the next; `last_sent` is then now.
bool link_update_is_due(time_t& last_sent);

// ---- Sending. False when the link is closed or too much is waiting on it: the message is lost then.

int slave_hash(int challenge);
bool slave_post(chan& link, std::string_view form);  // both add the form's line end
bool master_respond(chan& link, std::string_view form);

constexpr int no_request_id = -1;
bool slave_send_dataid(chan& link, std::string_view name, int request_id, std::string_view data);  // any bytes
bool slave_send_data(chan& link, std::string_view name, std::string_view data);

// ---- Receiving

struct link_message {
    std::string_view name;
    int request_id = no_request_id;
    std::string_view data;  // lies in the link's body, and lasts until the message has been dealt with
};
std::optional<link_message> parse_body(const char* caller, std::string_view body);

struct link_row {
    std::string_view name;
    void (*handler)(chan& link, const link_message& message);
};
// Hands the message to the handler of its name; false when there is none.
bool link_dispatch(chan& link, const link_message& message, std::span<const link_row> rows);
void toboth_update(chan& link, const link_message& message);

// For a handler whose work grows with the message. The link's next message waits until it is done, and others do
// not. It is given up when the link closes.
void link_work_in_turns(chan& link, turn_work work);
