// The SMTP client: one conversation with the relay at a time, in which all waiting records go, one after another.
// A record leaves the queue only when the relay has taken it or refused it for good, so a broken connection can
// repeat a mail but never lose one.
#include <algorithm>
#include <cstdarg>
#include <utility>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/repeated_trouble.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tollmere.h"
#include "core/web_out.h"
#include "mail_news/email_bounce.h"
#include "outbox/email.h"
#include "outbox/email_queue.h"

namespace {

constexpr int smtp_port = 25;
constexpr int retry_wait_s = 10, failed_connect_wait_s = 60, no_relay_wait_s = 600;
constexpr int day_s = 24 * 3600, give_up_after_s = 5 * day_s;
// Refusals for now, and connections lost, in a row: then the relay itself may be in trouble, and gets a rest. A new
// mail ends that, and other senders have had their turns between them.
constexpr int most_refusals_in_a_row = 20, most_losses_in_a_row = 3;
constexpr int most_given_up_at_once = 100;
constexpr size_t max_credential_chars = 100;
constexpr size_t piece_bytes = 65536;  // of a mail's text, in one pass of the loop

// What the relay's next reply answers. From `mail` to `text` it is about the record in hand.
enum class step { greeting, ehlo, helo, auth, mail, rcpt, data, transmitting, text, rset, quit };

struct conversation {
    int chan_id;
    std::string relay;
    queued_mail mail;
    step at = step::greeting;
    std::optional<record_reader> record;  // from DATA on
};

std::optional<conversation> smtp;

int put_off_in_a_row = 0;
bool was_early = false;  // the relay has answered before a text's end, for which it gets a second chance

repeated_trouble trouble;  // of the relay itself
time_t last_taken = 0;     // when the relay took a mail
std::string taken_by;      // relay_and_login() at that time

void hang_up() {
    chan* c = chan_find(smtp->chan_id);
    smtp.reset();
    if (c) chan_abandon(*c);
}

void end_with_error() {
    put_off_in_a_row = 0;
    email_wait(retry_wait_s);
    hang_up();
}

// The mail in hand has been dealt with, and the others need not wait because the connection has ended over it.
void call_again() {
    email_clear_wait();
    hang_up();
}

// ---- What becomes of a record

// The record in hand has left the queue.
void go_on_with_next(chan& c) {
    smtp->record.reset();
    if (smtp->at == step::transmitting || !c.is_open()) return call_again();  // RSET would be taken for text
    e_printf(c, "RSET\r\n");
    smtp->at = step::rset;
}

void finish_record(chan& c) {
    put_off_in_a_row = 0;
    go_on_with_next(c);
}

// Takes it from the head of the queue, and tells its sender. False when the queue cannot be read.
bool give_up(const queued_mail& mail, const std::string& reason) {
    const std::optional<int64_t> end = email_eat_message(mail);
    if (!end) return false;
    gmsg({log_id::actions, log_id::email_out}, "Failed to send email to [%s] from [%s]: %s\n", mail.recipient.c_str(),
         mail.sender.c_str(), reason.c_str());
    email_bounce_message(mail, reason);
    email_write_upto(*end);
    return true;
}

void refused_for_good(chan& c, const std::string& reply) {
    if (!give_up(smtp->mail, reply)) return end_with_error();
    finish_record(c);
}

// The relay takes no mail at all, so it refuses none. Those that have waited as long as a refused one may, end. One
// that an older version has queued begins to wait now.
void end_without_relay(const std::string& reason, int wait_s) {
    for (int n = 0; n < most_given_up_at_once; n++) {
        const std::optional<queued_mail> mail = email_getone(mail_order::oldest_first);
        if (!mail) break;
        const time_t since = mail->refused_since != 0 ? mail->refused_since : mail->queued;
        const time_t now = time_now();
        if (since == 0 ? !email_step_back(*mail, now) : now - since < give_up_after_s || !give_up(*mail, reason)) break;
    }
    email_wait(wait_s);  // last, as a notice that goes by mail would be tried at once
    hang_up();
}

// The others must not wait for one whose mailbox is full, or over whom the relay hangs up.
void refused_for_now(chan& c, const std::string& reply, bool is_lost = false) {
    const time_t now = time_now(), since = smtp->mail.refused_since != 0 ? smtp->mail.refused_since : now;
    if (now - since >= give_up_after_s) return refused_for_good(c, reply);
    if (!email_step_back(smtp->mail, since)) return end_with_error();
    imsg("Email to %s will be tried again later\n", smtp->mail.recipient.c_str());
    if (++put_off_in_a_row >= (is_lost ? most_losses_in_a_row : most_refusals_in_a_row)) return end_with_error();
    if (is_lost) return call_again();
    go_on_with_next(c);
}

// That may have nothing to do with the record. But a relay that always hangs up on it refuses it as surely as one that
// says so.
void connection_lost(chan& c, const std::string& reason) {
    refused_for_now(c, reason, true);
}

void refused(chan& c, const std::string& reply) {
    const bool is_early = smtp->at == step::transmitting && !reply.starts_with('4') && !reply.starts_with('5');
    if (is_early && !std::exchange(was_early, true)) return end_with_error();
    was_early = false;
    if (is_early || reply.starts_with("421"))
        connection_lost(c, reply);
    else if (reply.starts_with('4'))
        refused_for_now(c, reply);
    else
        refused_for_good(c, reply);
}

// ---- What is sent

void start_mail(chan& c) {
    e_printf(c, "MAIL FROM:%s\r\n", smtp->mail.give_bounces ? smtp->mail.sender.c_str() : "<>");
    smtp->at = step::mail;
}

void send_credentials(chan& c) {
    std::string message;
    for (const setting which : {setting::smtp_user, setting::smtp_pass})
        message.append(1, '\0').append(ini_get(which), 0, max_credential_chars);
    e_printf(c, "auth PLAIN %s\r\n", encode_base64(message).c_str());
    smtp->at = step::auth;
}

// Also the channel's callback for when the last piece has gone.
void send_piece(chan& c) {
    if (smtp->at != step::transmitting) return;
    std::string piece;
    for (std::optional<std::string_view> line; piece.size() < piece_bytes && (line = smtp->record->next());) {
        const size_t begin = piece.size();
        piece += *line;
        // A relay that takes a lone CR for a line end could be made to see the end of the text, and then commands.
        std::replace_if(
            piece.begin() + begin, piece.end(), [](char byte) { return byte == '\r' || byte == '\0'; }, ' ');
        piece += "\r\n";
    }
    if (smtp->record->end()) {
        piece += ".\r\n";
        smtp->at = step::text;
    }
    if (piece.empty() || !chan_send(c, piece)) {
        emsg("email data bad (%s)\n", "the queue could not be read");
        end_with_error();
    }
}

// ---- The replies. Only their first digit counts.

bool has_credentials() {
    return ini_def(setting::smtp_user) && ini_def(setting::smtp_pass);
}

std::string relay_and_login() {
    return ini_smtp_host() + " " + (has_credentials() ? ini_get(setting::smtp_user) : "");
}

void say_helo(chan& c) {
    e_printf(c, "HELO %s\r\n", lib_host_name().c_str());
    smtp->at = step::helo;
}

// Many relays take a login only after EHLO, with which they offer it.
void on_greeting(chan& c) {
    if (!has_credentials()) return say_helo(c);
    e_printf(c, "EHLO %s\r\n", lib_host_name().c_str());
    smtp->at = step::ehlo;
}

void on_helo(chan& c) {
    if (has_credentials())
        send_credentials(c);
    else
        start_mail(c);
}

void on_sender_taken(chan& c) {
    e_printf(c, "RCPT TO:%s\r\n", smtp->mail.recipient.c_str());
    smtp->at = step::rcpt;
}

void on_recipient_taken(chan& c) {
    e_printf(c, "DATA\r\n");
    smtp->at = step::data;
}

void on_go_ahead(chan& c) {
    smtp->record.emplace(smtp->mail);
    smtp->at = step::transmitting;
    c.secret_output = smtp->mail.secret;
    send_piece(c);
}

void on_text_taken(chan& c) {
    gmsg({log_id::actions, log_id::email_out}, "Sent email to [%s] from [%s]\n", smtp->mail.recipient.c_str(),
         smtp->mail.sender.c_str());
    email_write_upto(*smtp->record->end());
    trouble = {};
    last_taken = time_now();
    taken_by = relay_and_login();
    finish_record(c);
}

void on_reset(chan& c) {
    c.secret_output = false;
    if (std::optional<queued_mail> next = email_getone()) {
        smtp->mail = std::move(*next);
        return start_mail(c);
    }
    e_printf(c, "QUIT\r\n");
    smtp->at = step::quit;
}

struct good_reply {
    step at;
    char digit;
    void (*go_on)(chan&);
};

constexpr good_reply good_replies[] = {
    {step::greeting, '2', on_greeting}, {step::ehlo, '2', on_helo},         {step::helo, '2', on_helo},
    {step::auth, '2', start_mail},      {step::mail, '2', on_sender_taken}, {step::rcpt, '2', on_recipient_taken},
    {step::data, '3', on_go_ahead},     {step::text, '2', on_text_taken},   {step::rset, '2', on_reset},
};

// What relays say to one who has not logged in, or whose address they do not know. That is no word about the mail,
// unless they have taken another since the day before they refused this one first: some take mail for their own people
// only.
bool refuses_us(const std::string& reply) {
    constexpr std::string_view words[] = {"relay access denied", "client host rejected", "relay not permitted",
                                          "relaying denied", "unable to relay"};
    if (smtp->at < step::mail || smtp->at > step::text) return false;
    if (reply.starts_with("530")) return true;  // it wants a login
    const time_t refused = smtp->mail.refused_since != 0 ? smtp->mail.refused_since : time_now();
    return last_taken < refused - day_s &&
           std::ranges::any_of(words, [&](std::string_view each) { return strstri(reply, each).has_value(); });
}

void on_bad_reply(chan& c, const std::string& reply) {
    const char* said = reply.c_str();
    if (refuses_us(reply)) {
        if (is_new_trouble(trouble, "no relay for us"))
            emsg("The mail server does not send mail for us. Check the smtp_host, smtp_user and smtp_pass settings. "
                 "(%s)\n",
                 said);
        return refused_for_now(c, reply);
    }
    switch (smtp->at) {
    case step::greeting:
        if (is_new_trouble(trouble, "welcome")) emsg("email welcome bad (%s)\n", said);
        return end_without_relay(reply, retry_wait_s);
    case step::ehlo: return say_helo(c);
    case step::helo:
        if (is_new_trouble(trouble, "helo")) emsg("email helo bad (%s)\n", said);
        return end_without_relay(reply, retry_wait_s);
    case step::auth:
        if (is_new_trouble(trouble, "login"))
            emsg("Outgoing email authentication failed. Fix the smtp_user and smtp_pass settings. (%s)\n", said);
        return end_without_relay(reply, retry_wait_s);
    case step::mail:
        emsg("Email, cannot send from this user (%s) (%s)\n", smtp->mail.sender.c_str(), said);
        return refused(c, reply);
    case step::rcpt:
        wmsg("Email, cannot send to this user (%s)(%s)\n", smtp->mail.recipient.c_str(), said);
        return refused(c, reply);
    case step::data: emsg("email data bad (%s)\n", said); return refused_for_now(c, reply, reply.starts_with("421"));
    case step::transmitting:
    case step::text: wmsg("Email send failed (%s)\n", said); return refused(c, reply);
    case step::rset:
        if (!reply.starts_with("421")) emsg("email sent data as rset response (%s)\n", said);
        return call_again();
    case step::quit: return hang_up();
    }
}

bool email_read_line(chan& c, const std::string& reply) {
    dmsg("Email < %s\n", reply.c_str());
    const bool is_continued = reply.size() > 3 && reply[3] == '-';
    if (is_continued || reply.empty()) return true;
    const auto good = std::ranges::find(good_replies, smtp->at, &good_reply::at);
    if (good != std::end(good_replies) && reply.starts_with(good->digit))
        good->go_on(c);
    else
        on_bad_reply(c, reply);
    if (!smtp) return false;
    // What has come before the question is no answer to it.
    chan_lines(c, [](chan&, const std::string&) { return true; });
    return true;
}

void email_read(chan& c) {
    kalto_set_cmd("email_read");
    if (chan_readin(c)) chan_lines(c, email_read_line);
}

void email_close(chan& c) {
    if (smtp->at >= step::mail && smtp->at <= step::text) {
        constexpr const char* reason = "The connection to the mail server was lost";
        if (is_new_trouble(trouble, reason)) wmsg("Email send failed (%s)\n", reason);
        return connection_lost(c, reason);
    }
    if (smtp->at > step::text) return call_again();
    const char* reason = c.connect_failed ? "Could not connect to mail server" : "The mail server took no mail";
    if (is_new_trouble(trouble, reason)) emsg("%s (%s)\n", reason, smtp->relay.c_str());
    end_without_relay(reason, c.connect_failed ? failed_connect_wait_s : retry_wait_s);
}

void connect_to(const std::string& relay, queued_mail first) {
    chan& c = *chan_new(chan_class::always);
    c.type = chan_type::email;
    c.on_read = email_read;
    c.on_drained = send_piece;
    c.on_close = email_close;
    c.keep_alive = true;
    chan_add(c);
    smtp = conversation{.chan_id = c.id, .relay = relay, .mail = std::move(first)};

    dmsg("Opening connection to mail server (%s)\n", relay.c_str());
    if (!chan_tcp_openx(c, relay, smtp_port, false)) chan_connect_failed(c);
}

}  // namespace

void email_idle() {
    if (smtp) return;
    if (const int seconds = email_wait_left()) {
        dmsg("Waiting for %d more seconds to send email again\n", seconds);
        return;
    }
    const std::string relay = ini_smtp_host();
    if (relay.empty()) {
        imsg("not sending mail since no smtp host not defined in %s\n", "parlevosvr.ini");
        return email_wait(no_relay_wait_s);
    }
    std::optional<queued_mail> first = email_getone();
    if (!first) return;
    email_wait(retry_wait_s);
    dmsg("Email, found an item\n");
    connect_to(relay, std::move(*first));
}

void email_recheck_ini_vals() {
    if (smtp && smtp->relay != ini_smtp_host()) hang_up();
    if (taken_by != relay_and_login()) last_taken = 0;  // what it took says nothing of another, or without the login
    trouble = {};
    email_clear_wait();
    email_take_up_later_records_now();
}
