// Requests that wait for an answer from elsewhere. Their state is not kept: the connection still holds the request,
// and it is decoded again when the answer comes.
#include <climits>
#include <deque>
#include <map>
#include <utility>

#include "base/before_main.h"
#include "base/emsg.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/chan_share.h"
#include "core/ini.h"
#include "core/web.h"
#include "federation/link.h"
#include "federation/slave.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"
#include "web/cmd.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// Holds the channel's id and not a pointer, because the channel may be gone when the answer is
// delivered; resume looks it up again.
struct held_answer {
    int chan_id;
    wait_answer answer;
};

// Answers that came in the middle of another request, as when an administrator's reload cancels password checks.
std::deque<held_answer> held_answers;

// What the master has been asked, by the number that its answer will bring back.
std::map<int, wait_ticket> asked_of_master;
// The number given out last. Zero only means that none has been given out yet, since
// master_request_id starts at 1.
int last_master_request = 0;

// Set through wait_resume_hook, where a later hook replaces an earlier one. While it is null,
// resumed requests skip this step.
void (*resume_session)(chan& c) = nullptr;

void park_for_server(chan& c, int argument, std::string_view request, wait_handler_fn handler, bool always_final) {
    wait_park(c, ini_get_time(setting::remote_server_timeout), argument, request, std::move(handler), always_final);
}

// The handlers are copies, because each may park the request again and so replace itself.
void run_handlers(chan& c, wait_answer& answer) {
    const auto handler = c.wait_handler;
    const auto raw_handler = c.wait_raw_handler;
    answer.request = std::exchange(c.wait_request, {});
    // Cleared before the handlers run, so that finding it set afterwards can only mean that a
    // handler parked the request again. The new handlers must then be left alone.
    c.waiting = false;
    // Makes the tickets of this wait invalid, so a late second answer cannot reach a later wait of
    // the same channel.
    c.waits_ended++;
    if (handler) handler(answer);
    if (raw_handler) raw_handler(c, answer.ok, answer.text);
    if (c.waiting) return;
    c.wait_handler = nullptr;
    c.wait_raw_handler = nullptr;
}

// The handler that parked the request has not returned yet. It may still use its fields, and its end sends the reply.
void resume_running(chan& c, wait_answer& answer) {
    // What the running handler has written so far is dropped in favour of the answer, but its
    // cookies are put aside and brought back. Raw handlers and internal channels keep their
    // output.
    if (!c.wait_raw_handler && !c.internal) {
        std::vector<reply_cookie> cookies = std::move(cur.reply.cookies);
        hclear();
        cur.reply.cookies = std::move(cookies);
    }
    // wait_value holds the always_final given at parking, so such a request treats even an
    // intermediate answer as the last.
    answer.final |= c.wait_value != 0;
    run_handlers(c, answer);
}

// Decoding comes first because the session hook and the handler work on the decoded request. If
// the handler parks again, nothing is sent yet, but the decoded state is still dropped: the next
// answer decodes it anew.
void resume_web_request(chan& c, wait_answer& answer) {
    cmd_request_reset();
    cmd_clear_and_decode(c);
    if (resume_session) resume_session(c);
    cmd_setstuff(c);
    answer.final = true;
    run_handlers(c, answer);
    if (!c.waiting) hsend(c);
    cmd_request_reset();
    web_request_finish(c);
}

void resume(int chan_id, wait_answer answer) {
    chan* c = chan_find(chan_id);
    // Answers can come after the connection has closed or the wait has ended; they are logged and
    // dropped. An internal channel does not need to be open.
    if (!c || !c->waiting || (!c->is_open() && !c->internal)) return imsg("channel no longer waiting for results\n");
    const chan_charge charge(c);
    // The order of these cases matters. The running request must be recognised first, or its own
    // answer would be held back behind it. While another request or an admin command runs, the
    // answer is queued, because `cur` describes one request at a time.
    if (cur.chan == c) {
        resume_running(*c, answer);
    } else if (cur.chan || cur.is_admin_cmd) {
        held_answers.push_back({chan_id, std::move(answer)});
    } else if (c->internal) {
        cur.chan = c;
        run_handlers(*c, answer);
        // Left set, it would look like a running request, and later answers for other channels
        // would stay in the queue.
        cur.chan = nullptr;
    } else if (c->wait_raw_handler) {
        run_handlers(*c, answer);
        cmd_request_reset();
        if (c->type == chan_type::http) web_request_finish(*c);
    } else {
        resume_web_request(*c, answer);
    }
}

const before_main deadlines{[] {
    chan_upper.on_wait_over = [](chan& c) {
        // An expired wait ends like any failed answer, with ok false and final true, so handlers
        // need no separate path for timeouts.
        wait_command_results(c.id, c.wait_arg, false, true, lang_get("No reply from remote server"));
    };
}};

}  // namespace

// A channel has one wait at a time, and parking overwrites the previous one, its raw handler
// included. The request text is copied, so the caller's view need not outlive the call.
void wait_park(chan& c, int timeout_s, int argument, std::string_view request, wait_handler_fn handler,
               bool always_final) {
    c.waiting = true;
    c.wait_deadline = time_now() + timeout_s;
    c.wait_request = request;
    c.wait_handler = std::move(handler);
    c.wait_raw_handler = nullptr;
    c.wait_value = always_final;
    c.wait_arg = argument;
}

// To be called from within a handler. If waits_ended was 4, run_handlers has made it 5 and this
// makes it 4 again, so tickets given out earlier still fit and further answers to the same
// question get through. The kept request text is given up.
void wait_park_again(chan& c, int timeout_s, int argument, wait_handler_fn handler) {
    wait_park(c, timeout_s, argument, "", std::move(handler));
    c.waits_ended--;  // which run_handlers has just counted
}

web_result_callback host_wait_command_cb(const chan& c) {
    // The ticket is made now, not when the result comes, so that it stands for the present wait.
    return [ticket = wait_ticket_for(c.id)](const web_result& result) {
        tmsg("host_wait_command_cb(%d,%d,%d,%d)\n", result.request_id, result.arg, result.ok, result.final);
        // A transfer that succeeded but brought something other than an answer is reported as a
        // failure, with the error text in place of what came.
        if (result.ok && !hosts_is_answer(result.text))
            wait_ticket_results(ticket, result.arg, false, result.final, lang_get("No reply from remote server"));
        else
            wait_ticket_results(ticket, result.arg, result.ok, result.final, result.text);
    };
}

int master_request_id(const chan& c) {
    // Questions whose wait ended without an answer are cleared out whenever a new number is given,
    // which keeps the map from growing with them.
    std::erase_if(asked_of_master, [](const auto& asked) { return !wait_ticket_holder(asked.second); });
    // After INT_MAX comes 1: the remainder is 0 before 1 is added, so the number neither overflows
    // nor becomes 0.
    last_master_request = last_master_request % INT_MAX + 1;
    asked_of_master[last_master_request] = wait_ticket_for(c.id);
    return last_master_request;
}

void master_wait_results(int request_id, std::string_view answer) {
    // Taking the entry out means that a second answer with the same number no longer finds its
    // ticket. The handler gets 0 as argument here, not the one given at parking.
    const auto asked = asked_of_master.extract(request_id);
    wait_ticket_results(asked ? asked.mapped() : wait_ticket{}, 0, true, true, answer);
}

void host_wait_command(chan& c, int argument, int hid, std::string_view command, std::string_view request,
                       wait_handler_fn handler, bool always_final) {
    // Parked before the request is sent, so that a result delivered from inside hosts_request
    // already finds the channel waiting.
    park_for_server(c, argument, request, std::move(handler), always_final);
    hosts_request(c.id, argument, hid, command, request, host_wait_command_cb(c));
}

void host_wait_mime_command(chan& c, int argument, int hid, std::string_view command, std::string_view boundary,
                            std::string_view data, wait_handler_fn handler, bool always_final) {
    park_for_server(c, argument, data, std::move(handler), always_final);
    hosts_mime_request(c.id, argument, hid, command, boundary, data, host_wait_command_cb(c));
}

void master_wait_command(chan& c, int argument, std::string_view message, std::string_view request,
                         wait_handler_fn handler, bool always_final) {
    park_for_server(c, argument, request, std::move(handler), always_final);
    imsg("master_wait command on chan %d {%s} request {%s}\n", c.id, std::string(message).c_str(),
         c.wait_request.c_str());
    // Both failures below end the wait through the usual path, so the handler can run before this
    // function returns.
    chan* master = get_master_chan();
    if (!master)
        wait_command_results(c.id, argument, false, false, lang_get("Master server could not be contacted"));
    else if (!slave_send_dataid(*master, message, master_request_id(c), request))
        wait_command_results(c.id, argument, false, false, lang_get("Could not send request to master server"));
}

void wait_command_results(int chan_id, int argument, bool ok, bool final, std::string_view answer) {
    // Without the text: after a password check it is the password.
    dmsg("wait_command_results(%d,%d,%d,%d)\n", chan_id, argument, ok, final);
    resume(chan_id, {.ok = ok, .final = final, .arg = argument, .text = std::string(answer)});
    wait_deliver_held_answers();
}

void wait_deliver_held_answers() {
    while (!held_answers.empty() && !cur.chan && !cur.is_admin_cmd) {
        // Taken off the queue before resume, because a handler may lead back to this loop and
        // would otherwise deliver the same answer twice.
        held_answer held = std::move(held_answers.front());
        held_answers.pop_front();
        resume(held.chan_id, std::move(held.answer));
    }
}

// The id alone would also fit a later wait of the channel; the count of ended waits tells them
// apart.
wait_ticket wait_ticket_for(int chan_id) {
    const chan* c = chan_find(chan_id);
    return {chan_id, c ? c->waits_ended : 0};
}

// Does not tell whether the channel is parked at this moment; resume tests that itself.
chan* wait_ticket_holder(const wait_ticket& ticket) {
    chan* c = chan_find(ticket.chan_id);
    return c && c->waits_ended == ticket.waits_ended && (c->is_open() || c->internal) ? c : nullptr;
}

void wait_ticket_results(const wait_ticket& ticket, int argument, bool ok, bool final, std::string_view answer) {
    if (wait_ticket_holder(ticket))
        wait_command_results(ticket.chan_id, argument, ok, final, answer);
    else
        imsg("channel no longer waiting for results\n");
}

wait_resume_hook::wait_resume_hook(void (*resume)(chan& c)) {
    resume_session = resume;
}

void cmd_setstuff(chan& c) {
    // From here on resume takes this channel for the running request, until `cur` is reset.
    cur.chan = &c;
    cur.reply.content = c.client ? "text" : "text/html";
    if (!cur.is_admin_cmd) tpl_set("action", hosts_get_local());
    cmd_set_client_mode(c.client);
}
