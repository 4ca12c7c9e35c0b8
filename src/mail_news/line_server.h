// line_server.h: what our mail and news servers have in common: admitting a connection, taking its lines no faster
// than it takes the replies, and gathering a text that ends with a dot.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/chan.h"
#include "core/setting.h"

struct line_service {
    const char* name;  // for the logs
    chan_type type;
    int greeting_code, refusal_code, full_code;  // the last when another try may succeed
    setting allowed_from;                        // besides connections_from
    size_t most_sessions;
    const char* why_full;  // the likely reason, for the error log, when they are all taken
    void (*begin)(chan&);  // gives a new connection its protocol_state, and its read and drained callbacks

    std::vector<int> session_ids = {};
};

// A listener for that port, without a socket yet. It stays until it is given to chan_free.
chan& line_listener(line_service& service, int port);

// Reads what has come. False when there is nothing more to do: a line without an end has filled all the room that there
// is for input, and ends the conversation.
bool line_read(chan& c);

// Hands over the lines that have come. It stops while much output is waiting, while the channel waits for an answer
// from elsewhere, after the last reply (keep_alive is off), and when the handler says false. It goes on when the read
// callback comes round again, which line_drained sees to.
void line_serve(chan& c, bool (*handler)(chan&, const std::string& line));
void line_drained(chan& c);  // the drained callback: the read callback is called again, in turn

void line_reply(chan& c, int code, std::string_view text);  // always one line, whatever the text holds

// ---- Texts

size_t nntp_max_in();  // the bytes of a mail or an article, without its line ends

struct incoming_text {
    std::string text;  // with LF line ends; empty once it is too large
    size_t bytes = 0;
    bool in_header = true, too_large = false;

    // As it came on that channel, with a doubled dot; false for the line that ends the text.
    bool add(chan& c, std::string_view line);
    std::string why_too_large() const;
};
