// sendmsg.h: how a desktop client gets its messages: pushed as they arrive, on the connection that it holds open or to
// a port on which it listens, and in the feed that it asks for. The lines are in docs/formats.md.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

struct chan;
struct loggedin_entry;
struct umsg;
struct umsg_recipient;

// ---- Clients that listen on a port of their own

struct listen_offer {
    int port;
    bool ssl;
};
std::optional<listen_offer> sendmsg_form_find_lport();  // the request's field "lport", or for SSL "slport"
// Whether that is how he listens; `ips` are the client's addresses, between blanks.
bool sendmsg_match(const loggedin_entry& entry, listen_offer offer, int token, std::string_view ips);
// Calls his client with these lines. False when he does not listen that way; a call that fails ends his listening.
bool sendmsg_user(int uid, std::string_view text);

// ---- Either kind of client

bool sendmsg_push(int uid, std::string_view text);  // false when he has no client that listens

enum class push_result { none = 0, displayed = 1, pushed = 2 };  // displayed: an old client has shown it, so it is read
push_result send_updates_messages(const umsg& message, int hid, int uid);

// ---- The feed

std::string umsg_client_lines(const umsg& message);
std::string umsg_client_recipient_lines(std::span<const umsg_recipient> recipients);
// Writes the current user's counters, folders and messages from that id on, and what has become of those that the
// request says the client holds.
void cmd_get_messages(chan& c, int from_mid);
