// chan.h: every network connection of the server is one chan. This layer owns the records, their limit, the
// buffered input and output, closing and the time-outs; the protocols above fill in a type and callbacks.
//
//     chan* c = chan_new(chan_class::accepted);
//     c->type = chan_type::smtp;
//     c->on_read = smtp_read;      // calls chan_readin, then chan_lines
//     c->keep_alive = true;        // or it closes once its output has gone
//     chan_set_socket(*c, fd);     // or chan_tcp_openx (web_out.h)
//     chan_add(*c);
//
// A callback may close or free any channel, its own too: no record's memory goes while a callback runs. Between
// passes of the loop it may, so keep an id and ask chan_find, or drop the pointer in the close callback.
#pragma once

#include <any>
#include <cstdint>
#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/byte_queue.h"
#include "core/chunked.h"
#include "core/head.h"
#include "core/tcp_ssl.h"

struct chan;
struct chan_caller;
struct loggedin_entry;
struct Uinf;

enum class chan_type {
    bad = 0,  // not set, or an outgoing request that is over
    http = 1,
    nntp = 2,
    to_master = 3,
    to_slave = 4,
    user = 5,
    listen = 6,
    email = 7,
    smtp = 8,
    web_request = 9,
    email_pop_auth = 10,
    check_email = 11,
    icq = 12,
    jabber_ours = 13,    // a stream that we have opened
    jabber_theirs = 14,  // one that another server has opened
};

// Which limit a new channel must respect. Every channel counts towards all of them.
enum class chan_class {
    accepted = 0,  // chan_max_allowed()
    outgoing = 1,  // 100 more, so that a full server still reaches its peers
    always = 2,    // none
    mailbox = 3,   // chan_max_allowed()
    icq = 4,       // chan_max_allowed()
};

using chan_callback = void (*)(chan&);

// What a parked request is resumed with.
struct wait_answer {
    bool ok;     // a real answer; otherwise the text says what failed
    bool final;  // it came on its own, after the handler that parked the request had returned
    int arg;     // the channel's wait_arg, as the sender of the answer passed it back
    std::string request;
    std::string text;
};

// How an outgoing request (web_out.h) ended.
struct web_result {
    int request_id;
    int arg;
    bool ok;
    bool final;             // false when it failed before web_request returned
    std::string_view text;  // the reply's body, or what failed; valid during the call
    chan* channel;          // with a reply only
    bool reached = false;   // the connection took some of it
    bool timed_out = false;
};
using web_result_callback = std::function<void(const web_result&)>;

// A chat room (hid, gid) or a talk whose changes are pushed on a connection.
struct changes_entry {
    int talk_id = 0;
    int hid = 0;
    int gid = 0;
};

void chan_write(chan& c);  // the usual write callback, see below

struct chan {
    chan() = default;
    chan(const chan&) = delete;
    chan& operator=(const chan&) = delete;

    int id = 0;   // from 1000 up
    int fd = -1;  // -1 when closed; only chan_set_socket changes it
    chan_type type = chan_type::bad;

    // Set by the owner
    chan_callback on_read = nullptr;
    chan_callback on_write = chan_write;
    // All output has gone: the moment to queue the next piece of a long text. While an HTTP channel has one, its reply
    // is not complete, and no further request is served.
    chan_callback on_drained = nullptr;
    chan_callback on_close = nullptr;
    chan_callback on_request = nullptr;  // with web_read (web.h): a complete request is in `head` and `body`
    std::any protocol_state;             // the owner's own record; goes with the channel
    bool keep_alive = false;             // stay open when all output has gone
    bool free_when_closed = false;       // set by every close; without it the owner calls chan_free
    bool datagram = false;               // never closed for silence or errors
    bool accepted = false;
    int local_port = 0;  // where an accepted connection came in

    // Listeners
    int listen_port = 0;
    std::string listen_address;  // as the setting bind_address was
    bool listen_tried = false;
    bool ssl_listener = false;

    // Traffic
    byte_queue input;            // the read callback drops what it has used
    bool input_backlog = false;  // what the input holds must wait (chan_loop.h); nothing is read meanwhile
    bool input_ended = false;    // the peer sends no more, but still gets his answer
    size_t gathered_bytes = 0;   // of a text that has not come to its end, which its protocol keeps
    byte_queue output;           // only chan_send adds to it
    std::string output_behind;   // what on_drained sends piece by piece
    bool secret_output = false;  // while set, the tcp_data log gets only the size of what is sent
    bool secret_input = false;   // and of what is received
    bool sending() const { return !output.empty(); }
    bool ssl = false;                    // the connection runs, or is to run, over SSL
    std::unique_ptr<tcp_ssl> ssl_state;  // from the start of the handshake to the close notification
    time_t created = 0, last_activity = 0, last_read = 0, last_write = 0;
    std::string remote_ip;  // read it with chan_remote_ip

    // What its address takes from the others (chan_share.h)
    std::shared_ptr<chan_caller> caller;  // who has called, or made us call; null when nobody has caused it
    std::shared_ptr<chan_caller> proxy;   // whose connection it is, while the caller is one of that proxy's visitors
    size_t counted_bytes = 0;             // of the output, in his account
    int64_t written_bytes = 0;            // to the socket
    int64_t taken_bytes = 0;              // by the peer, as of the latest time that he took some
    time_t taken_time = 0;

    // Closing
    bool shutting_down = false;  // stays set once the channel has closed
    bool callbacks_pending = false;
    time_t shutdown_time = 0;
    bool is_open() const { return fd >= 0 && !shutting_down; }

    // Connecting
    std::string remote_host;  // as given to chan_tcp_openx
    int pending_port = 0;
    bool lookup_pending = false;
    bool connecting = false;
    bool connect_failed = false;

    // The HTTP request in hand, from its head to web_request_finish
    std::optional<::head> head;
    std::string body;
    chunked_body chunks;       // how far a chunked body has come
    size_t body_at = 0;        // for chan_ingetc
    bool framed = false;       // head and body are complete; its handler has run, or its turn will come
    bool dispatching = false;  // its handler is running
    bool msie = false;

    // What the web layer knows of the caller
    bool client = false;  // the desktop client
    int client_version = 0;
    int server_version_required = 0;
    int remote_server_version_required = 0;
    bool update_request = false;   // this request only polls for news
    bool client_listens = false;   // the client takes pushed messages
    bool update_listener = false;  // this connection is held open for them
    bool told_new_version = false;
    std::vector<changes_entry> changes;
    Uinf* user = nullptr;
    loggedin_entry* loggedin = nullptr;
    int token_num = 0;
    bool internal = false;  // no socket: made only to run a command, and never answered

    // A request parked until an outside answer comes. Nothing more is framed meanwhile.
    bool waiting = false;
    time_t wait_deadline = 0;  // 0: none
    std::string wait_request;
    std::function<void(const wait_answer&)> wait_handler;  // writes the reply, or parks again
    std::function<void(chan&, bool ok, std::string_view text)> wait_raw_handler;
    int wait_value = 0;
    int wait_arg = 0;
    int waits_ended = 0;  // tells a late answer to an earlier request from the answer to this one

    // An outgoing request
    int web_request_id = 0;
    int request_arg = 0;
    time_t request_deadline = 0;
    size_t most_reply_bytes = SIZE_MAX;
    web_result_callback on_result;
    bool request_done = false;

    // A link between master and slave
    bool server_link = false;  // on the master
    int peer_hid = 0;          // set with chan_sethost
    int code = 0;              // the login challenge

    // The loop's own notes (chan_loop.h)
    bool listed = false;
    bool due = false;
    bool read_again = false;
    bool in_turn = false;
};

// Why a connection is refused.
enum class chan_refusal { too_many_connections, address_not_allowed, too_much_data, bad_request };

// What the folders above do for every connection. They fill it in with before_main (base/before_main.h).
struct chan_callbacks {
    chan_callback on_request = [](chan&) {};    // what an accepted HTTP connection gets as its own
    chan_callback on_wait_over = [](chan&) {};  // a parked request has had no answer until its deadline
    // The connection has closed; then, or without that, its record goes.
    void (*on_gone)(chan& c, bool record_goes) = [](chan&, bool) {};
    // Says why on a page and ends the connection. One that may not even come in has no record.
    void (*refuse)(chan_refusal why, int fd, chan* c) = [](chan_refusal, int, chan*) {};
    std::string (*user_text)(const Uinf& user) = [](const Uinf&) { return std::string(); };  // for the status
};
inline constinit chan_callbacks chan_upper;

// ---- The records

chan* chan_new(chan_class limit);  // null, with a warning, when the limit is reached; it is the payer's (chan_share.h)
void chan_add(chan& c);            // from now on it is served, and found
void chan_set_socket(chan& c, int fd);  // the channel owns the socket from now on; -1 lets go of it unclosed
void chan_free(chan& c);                // closes hard what is open, without callbacks
void chan_exit();                       // frees them all

chan* chan_find(int id);
std::vector<chan*> chan_getlist();  // newest first
int chan_get_num_chans();
int chan_max_allowed();

void chan_sethost(chan& c, int hid);
chan* chan_findhost(int hid);
void chan_for_each_slave(const std::function<void(chan&)>& visit);  // server links that have their host id

const char* chan_type_name(chan_type type);
bool chan_log_data(const chan& c);           // whether its traffic goes to the tcp_data log
const std::string& chan_remote_ip(chan& c);  // dotted, or "unknown"
std::string chan_my_ip(int fd);              // the local address, for a page

// ---- Output

// Queues bytes, which go out when the running callback has returned. False, with an error, and nothing queued, when
// more than max_tcp_data_size is waiting already.
bool chan_send(chan& c, std::string_view bytes);
// The same behind a text that on_drained sends piece by piece.
bool chan_send_behind(chan& c, std::string_view bytes);
[[gnu::format(printf, 2, 3)]] bool chan_printf(chan& c, const char* format, ...);
// One line of a mail or news protocol; the format brings the line end. Logged, without credentials.
[[gnu::format(printf, 2, 3)]] bool e_printf(chan& c, const char* format, ...);
// The usual write callback. When all has gone it closes the channel, unless that is kept alive, is a server link or
// has a further request in hand.
void chan_write(chan& c);
void chan_close_if_over(chan& c);  // that closing, for whoever has ended the last request without an answer
size_t chan_out_size(const chan& c);
size_t chan_out_left(const chan& c);  // the room below max_tcp_data_size
// Whether there is room for a further reply, or piece of one. Who does not read his replies gets no more of them.
bool chan_has_room(const chan& c);
// Writes a last text at once, past the queue (through SSL where that is on), and begins the shutdown.
void chan_send_and_close(chan& c, std::string_view text);

// For code that prints without knowing where to.
void chan_set_cur_chan(chan* c);
bool chan_cur_print(std::string_view text);
[[gnu::format(printf, 1, 2)]] bool chan_cur_printf(const char* format, ...);

// ---- Input

// Adds what has arrived, perhaps nothing, to c.input; behind a backlog that is nothing. False when nothing more will:
// the peer has gone, or has sent more than chan_max_in_bytes(). The channel closes, at once or behind his last answer.
bool chan_readin(chan& c);
size_t chan_max_in_bytes();
void chan_send_tomuchmsg_and_close(chan& c);
// Hands over each complete line, without line end and zero bytes, until the handler says false or closes the channel.
void chan_lines(chan& c, const std::function<bool(chan&, const std::string& line)>& handler);

// The request's body byte by byte; 0 at its end.
char chan_ingetc(chan& c);
char chan_inpeekc(const chan& c);
void chan_instart(chan& c);
bool chan_feof(const chan& c);

// Closing. Output that has not gone yet is dropped: to close after it, clear keep_alive instead.

struct chan_closing {
    bool by_us = true;
    bool hard = false;  // at once, without waiting for the peer's end
    bool run_callbacks = true;
};

// The usual way: an orderly close, with the close callback now or when it is complete. Does nothing the second time.
void chan_do_close(chan& c);
void chan_do_close_by_them(chan& c);
// The same for an owner who is done with the channel, open or not: he hears no more of it, and it frees itself.
void chan_abandon(chan& c);
// True when the channel is closed; its close callback is then not called. Otherwise the shutdown goes on.
bool chan_close(chan& c, bool by_us);
bool chan_close2(chan& c, chan_closing how);
// Ends SSL and our direction of the socket; true when the peer had finished too and the socket is closed.
bool chan_shutdown(chan& c);
void chan_shutdown_continue(chan& c);  // for the loop, when the socket is ready again
void chan_do_callbacks(chan& c);       // those of a close that had to wait
void chan_free_ssl(chan& c);
void chan_connect_failed(chan& c);  // closes hard, sets connect_failed and runs the callbacks
void chan_end(chan& c);             // closes hard and runs the callbacks, whatever the channel was doing

// ---- The main loop's calls

void chan_sweep();           // frees the closed channels that are marked free_when_closed
bool chan_run(int wait_ms);  // one pass; true when a socket was ready
void chan_idle();            // once a second: listeners, time-outs, deadlines, freeing

// ---- Status

using chan_printer = std::function<void(const std::string& line)>;  // gets each line with its line end
void chan_inc_tot_accepted();
void chan_status_log(const chan_printer& print, bool with_accepted);  // with_accepted also resets that count
void chan_debug(const chan_printer& print);                           // a line for each channel
