/*
 * Runs the receiving side of SMTP on the server's own port. smtp_idle keeps a listener open, and
 * smtp_begin gives each connection an empty session. Each line read then goes through
 * smtp_read_line, which treats it as a command or, between DATA and the final dot, as text of the
 * mail. MAIL and RCPT fill the envelope in the session. The final dot hands envelope and text to
 * smtp_post, whose result becomes the reply. A conversation has to greet with HELO or EHLO before
 * it may do more than ask for help or quit.
 */
#include "mail_news/smtp_server.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan_listen.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "core/tollmere.h"
#include "mail_news/line_server.h"
#include "mail_news/smtp_route.h"
#include "outbox/email.h"
#include "web/cmd.h"
#include "web/lang.h"

namespace {

// The tenth RCPT of a mail is still taken, the eleventh gets 452.
constexpr size_t most_conversations = 11, most_recipients = 10;
// A longer command name or argument is cut to these sizes in run_command, not refused.
constexpr size_t max_command_bytes = 100, max_argument_bytes = 200;

// Kept in the connection's protocol_state. Whether `data` is set decides how the next line is
// read: unset means a command, set means text of the mail.
struct smtp_session {
    bool greeted = false;
    smtp_envelope envelope;
    std::optional<incoming_text> data;  // from DATA to the final dot
};

// Returns a reference, so that changes stay in the connection. any_cast throws if smtp_begin has
// not put a session there.
smtp_session& session_of(chan& c) {
    return std::any_cast<smtp_session&>(c.protocol_state);
}

// ---- The commands

void smtp_helo(chan& c, const std::string& name) {
    session_of(c).greeted = true;
    line_reply(c, 250, lib_host_name() + ". Hello " + name);
}

void smtp_ehlo(chan& c, const std::string& name) {
    session_of(c).greeted = true;
    // The dash after the first 250 says that another line follows; the last line of a reply has a
    // space there.
    e_printf(c, "250-%s. Hello %s\r\n250 HELP\r\n", lib_host_name().c_str(), name.c_str());
}

void smtp_mail(chan& c, const std::string& argument) {
    const text_halves halves = str_cut(argument, ':');
    if (!halves.found) return line_reply(c, 501, lang_get("Invalid syntax"));
    session_of(c).envelope = {.sender = std::string(halves.after)};
    line_reply(c, 250, "Command mail OK");
}

void smtp_rcpt(chan& c, const std::string& argument) {
    std::vector<smtp_recipient>& recipients = session_of(c).envelope.recipients;
    // 452 makes the sender bring the mail once more, for the others.
    if (recipients.size() >= most_recipients)
        return line_reply(c, 452, lang_stringf("Message can only have up to %d recipients", int{most_recipients}));
    const size_t colon_at = argument.find(":<");
    if (colon_at == argument.npos) return line_reply(c, 501, lang_get("Invalid syntax"));
    const smtp_recipient found = smtp_find_recipient(std::string_view(argument).substr(colon_at + 2));
    if (found.why_not) return line_reply(c, 501, *found.why_not);
    recipients.push_back(found);
    line_reply(c, 250, "Command rcpt OK");
}

void smtp_data(chan& c, const std::string&) {
    // From here on smtp_read_line gives every line to this text, until end_data clears it.
    session_of(c).data.emplace();
    line_reply(c, 354, "Command DATA Start mail input; end with <CRLF>.<CRLF>");
}

void smtp_rset(chan& c, const std::string&) {
    // Forgets sender and recipients but not the greeting, so the client may go on with MAIL at
    // once.
    session_of(c).envelope = {};
    line_reply(c, 250, "Command RSET ok");
}

void smtp_noop(chan& c, const std::string&) {
    line_reply(c, 250, "Command NOOP ok");
}

void smtp_vrfy(chan& c, const std::string&) {
    line_reply(c, 550, std::string("VRFY ") + lang_get("Not implemented"));
}

void smtp_help(chan& c, const std::string&) {
    e_printf(c,
             "214-Help for %s %s\r\n214-Available commands:\r\n214-    HELO    EHLO    MAIL    RCPT    DATA\r\n"
             "214-    RSET    NOOP    QUIT    HELP\r\n214 OK \r\n",
             kalto_program_name().c_str(), kalto_program_version());
}

void smtp_quit(chan& c, const std::string&) {
    line_reply(c, 221, "Command QUIT closing channel");
    c.keep_alive = false;
}

struct smtp_command {
    std::string_view name;
    void (*run)(chan&, const std::string& argument);
    bool before_greeting = false;
};

// The names must be in lower case, since run_command lowers what was sent before it compares. A
// command without `true` is refused until the greeting.
constexpr smtp_command commands[] = {
    {"helo", smtp_helo, true}, {"ehlo", smtp_ehlo, true}, {"quit", smtp_quit, true}, {"help", smtp_help, true},
    {"mail", smtp_mail},       {"rcpt", smtp_rcpt},       {"data", smtp_data},       {"rset", smtp_rset},
    {"noop", smtp_noop},       {"vrfy", smtp_vrfy},
};

void run_command(chan& c, const std::string& line) {
    dmsg("smtp[%d] < %s\n", c.id, line.c_str());
    const std::string name = str_lower(stringwidth(get_word(line, 0), max_command_bytes));
    const auto command = std::ranges::find(commands, name, &smtp_command::name);
    const bool known = command != std::end(commands);
    if (!session_of(c).greeted && !(known && command->before_greeting))
        return line_reply(c, 500, lang_get("expecting helo hostname"));
    if (!known) return;
    cmd_begin_request(request_kind::smtp);
    command->run(c, stringwidth(str_until(get_word(line, 1), "\r"), max_argument_bytes));
    cmd_end_request("SMTP " + name);
}

// ---- The conversation

void answer_data(chan& c, const post_result& result) {
    if (result)
        line_reply(c, 250, "Message delivered ok");
    else if (result.try_later)
        line_reply(c, 481,
                   str_format("%s (%s)", lang_get("Failure Saving Message"),
                              std::string(str_trim(str_until(result.error, "\r\n"))).c_str()));
    else
        line_reply(c, 582, result.error);
}

void end_data(chan& c, smtp_session& session) {
    cmd_begin_request(request_kind::smtp);
    for (const smtp_recipient& each : session.envelope.recipients)
        gmsg({log_id::actions, log_id::email_in}, "Received Email from [%s] to [%s]\n", session.envelope.sender.c_str(),
             each.local_part.c_str());
    // A mail that is too large goes to none of its recipients.
    if (session.data->too_large)
        answer_data(c, post_refused(session.data->why_too_large()));
    else
        smtp_post(c, session.envelope, session.data->text, [&c](const post_result& result) { answer_data(c, result); });
    // Must come after smtp_post, which gets envelope and text by reference. It also unsets `data`,
    // so the next line is a command again, and keeps the greeting for another mail.
    session = {.greeted = true};
    cmd_end_request("SMTP POST");
}

bool smtp_read_line(chan& c, const std::string& line) {
    smtp_session& session = session_of(c);
    if (!session.data)
        run_command(c, line);
    else if (!session.data->add(c, line))
        end_data(c, session);
    return true;
}

void smtp_go_on(chan& c) {
    line_serve(c, smtp_read_line);
}

void smtp_read(chan& c) {
    kalto_set_cmd("smtp_read");
    if (line_read(c)) smtp_go_on(c);
}

void smtp_begin(chan& c) {
    c.protocol_state = smtp_session();
    c.on_read = smtp_read;
    c.on_drained = line_drained;
}

line_service service = {.name = "smtp",
                        .type = chan_type::smtp,
                        .greeting_code = 220,
                        .refusal_code = 520,
                        .full_code = 421,
                        .allowed_from = setting::smtp_users_from,
                        .most_sessions = most_conversations,
                        .why_full = "too many (more than 10) simultaneous incoming email connections",
                        .begin = smtp_begin};
// An id and not a pointer, because smtp_recheck_ini_vals may free the listener. chan_find then
// finds nothing, and smtp_idle makes a new one.
int listener_id = 0;

}  // namespace

void smtp_idle() {
    if (!ini_smtp_listen()) return;
    const int port = ini_smtp_port();
    if (!chan_find(listener_id)) listener_id = line_listener(service, port).id;
    chan& listener = *chan_find(listener_id);
    if (listener.fd >= 0) return;
    // While the port stays closed each call tries again, but only the first failure of a listener
    // is logged.
    const bool tried_before = std::exchange(listener.listen_tried, true);
    if (port > 0 && chan_open_listener(listener))
        imsg("We are now listening on port %d for email\n", port);
    else if (!tried_before)
        emsg("Could not listen on port %d %s\n", port, port > 0 ? tcperror() : "(set smtp_port)");
}

void smtp_recheck_ini_vals() {
    chan* listener = chan_find(listener_id);
    // Only closes. The next smtp_idle opens a listener on the new port, if listening is still
    // switched on.
    if (listener && (!ini_smtp_listen() || ini_smtp_port() != listener->listen_port)) chan_free(*listener);
}
