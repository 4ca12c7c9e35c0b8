// cmd.h: the road of an HTTP request, from the complete request to its reply; requests that wait; their statistics.
//
// cmd_web decodes the fields (form.h), hands the request to whoever serves its path (routes.h), sends what he wrote
// (reply.h) and forgets the request. Commands go by account/command_route.h, which finds the session and offers them to
// the chains (chains.h).
#pragma once

#include <functional>
#include <string>
#include <string_view>

struct chan;
struct wait_answer;
struct web_result;

// ---- The road

void cmd_web(chan& c);               // answers the request that the connection holds, or parks it
void cmd_clear_and_decode(chan& c);  // an empty reply, the request's fields, its language
// Ends a request that did not come through cmd_web: cmd_request_reset, and then the answers that were held back.
void cmd_request_done();

bool cmd_is_update_request();  // one of the polls, which are kept cheap

void cmd_ini_loaded();
int cmd_client_version_required();  // the oldest desktop client that a local user may have

// ---- Waiting for an answer from elsewhere
//
// A handler parks its request and returns; nothing is sent. When the answer comes, or the time is over, the request
// is decoded again, its user is current again, and the waiting handler runs. It may park the request once more.
// An answer that comes at once (no such server, no link) finds the request still running: only its reply is cleared.

// Writes the request's reply, or parks it again.
using wait_handler_fn = std::function<void(const wait_answer& answer)>;

// Only parks; the caller asks for the answer himself and has it passed to wait_command_results. One who sets
// c.wait_raw_handler afterwards gets the bare connection: nothing is decoded for him, and nothing sent.
void wait_park(chan& c, int timeout_s, int argument, std::string_view request, wait_handler_fn handler,
               bool always_final = false);

// For a handler that has had one of several answers: the tickets of the others stay good.
void wait_park_again(chan& c, int timeout_s, int argument, wait_handler_fn handler);

// These park for the setting remote_server_timeout, and ask.
void host_wait_command(chan& c, int argument, int hid, std::string_view command, std::string_view request,
                       wait_handler_fn handler, bool always_final = false);
void host_wait_mime_command(chan& c, int argument, int hid, std::string_view command, std::string_view boundary,
                            std::string_view data, wait_handler_fn handler, bool always_final = false);
void master_wait_command(chan& c, int argument, std::string_view message, std::string_view request,
                         wait_handler_fn handler, bool always_final = false);

// Resumes the request of that connection; nothing when it is gone or waits no longer. While another request is
// running, the answer is held back until that one is done.
void wait_command_results(int chan_id, int argument, bool ok, bool final, std::string_view answer);
void wait_deliver_held_answers();

// For an answer that may come late: by then the connection may have been told that the time is over, and be parked
// for another request, to which the answer must not go.
struct wait_ticket {
    int chan_id = 0;
    int waits_ended = 0;
};
wait_ticket wait_ticket_for(int chan_id);             // for the wait that it is in, or is about to begin
chan* wait_ticket_holder(const wait_ticket& ticket);  // null once that wait is over, or the connection closed
// As wait_command_results, unless that wait is over.
void wait_ticket_results(const wait_ticket& ticket, int argument, bool ok, bool final, std::string_view answer);

// The ticket of the connection's wait, in the forms in which other servers' answers come back.
std::function<void(const web_result&)> host_wait_command_cb(const chan& c);
int master_request_id(const chan& c);                               // the master echoes it
void master_wait_results(int request_id, std::string_view answer);  // for the reader of the link to the master

// Who makes the connection's user and his pages' variables current again when the request is resumed: account/ does.
struct wait_resume_hook {
    explicit wait_resume_hook(void (*resume)(chan& c));
};
void cmd_setstuff(chan& c);  // and so are its content type and its kind of templates

// ---- Statistics, over one interval of the status log

enum class request_kind { nntp = 0, smtp = 1, http };

void cmd_begin_request(request_kind kind);    // counts one and starts its clock
void cmd_end_request(std::string_view name);  // of a news or mail request
void cmd_end_web_request();
void cmd_count_win_request(int client_version);
void cmd_count_web_cgi_request();
void cmd_count_other_request();

void cmd_status_log(const std::function<void(std::string_view line)>& print);  // the report; then cmd_status_clear
void cmd_status_clear();

// ---- For trying a server out

void cmd_login_test_cb();  // a row callback: three rows with i and hello
void cmd_bounds_test();
void do_test();  // writes a small page
