// Each function named on_* takes one line from the server, and says by `expect` which one gets the next.
#include "mail_news/mailbox_pop.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/chan.h"
#include "core/kalto.h"
#include "core/web_out.h"
#include "mail_news/mail_to_user.h"
#include "outbox/email.h"
#include "users/user_create.h"
#include "users/user_prefs.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr int pop_port = 110;
constexpr int max_header_lines = 200;
constexpr size_t max_header_line_bytes = 4999, max_text_bytes = 9'999'999;

struct pop_session;
using line_handler = void (*)(chan&, pop_session&, std::string_view line);

struct pop_session {
    mailbox_check check;
    void (*done)(const mailbox_check&);
    line_handler handler = nullptr;
    bool expects_status = true;  // else a line of a listing or of a mail

    std::deque<std::string> listed = {};  // the last ids of the listing
    int listing_lines = 0, last_number = 0;

    int number = 1;  // of the mail in hand; during the listing, of the first behind those that are known
    std::string uidl = {}, headers = {}, text = {};  // the text is the whole mail, when it is wanted
    int header_lines = 0;

    void expect(line_handler next) { handler = next, expects_status = true; }
    void expect_lines(line_handler next) { handler = next, expects_status = false; }
};

void save(const mailbox_check& check) {
    user_value_set(check.uid, check_email_slot_name(check.slot), check_email_to_pref(check.account));
}

void quit(chan& c, pop_session& session) {
    e_printf(c, "QUIT\r\n");
    session.expect_lines([](chan& same, pop_session&, std::string_view) { chan_do_close(same); });
}

// ---- One mail

void next_mail(chan& c, pop_session& session);

mail_text head_of(const pop_session& session) {
    return {mail_parse(session.headers + "\n").headers, ""};
}

// Its header alone: the fields that tell how its body is coded would not fit another.
received_mail envelope_of(const pop_session& session) {
    mail_text text = head_of(session);
    std::erase_if(text.headers, [](const std::string& header) { return lib_stri_begins_with(header, "Content-"); });
    return mail_decode(mail_join(text));
}

void check_email_give_msg(const pop_session& session) {
    const mailbox_check& check = session.check;
    const auto give = [&](const received_mail& mail) {
        return smtp_post_to_user(mail, check.uid, user_display(host_id(), check.uid), never_mail_again, true);
    };
    // Of a mail that cannot be taken, such as one with too large a file, he is told all the same.
    mail_text mail = head_of(session);
    mail.body = mime_cut_head(session.text).after;
    if (!mail.body.empty() && give(mail_decode(mail_join(mail)))) return;
    received_mail notice = envelope_of(session);
    notice.text.body =
        lang_stringf("You have new email at %s", (check.account.user + "@" + check.account.host).c_str()) + "\r\n";
    if (const post_result result = give(notice); !result)
        imsg("User %d could not be told of new email (%s)\n", check.uid, result.error.c_str());
}

void mail_done(chan& c, pop_session& session) {
    std::vector<std::string>& seen = session.check.account.seen;
    if (!session.uidl.empty()) {
        if (seen.size() == max_seen_uidls) seen.erase(seen.begin());
        seen.push_back(session.uidl);
        save(session.check);
    }
    session.number++;
    next_mail(c, session);
}

void on_text_line(chan& c, pop_session& session, std::string_view line) {
    if (line == ".") {
        check_email_give_msg(session);
        return mail_done(c, session);
    }
    if (line.starts_with('.')) line.remove_prefix(1);
    if (session.text.size() + line.size() < max_text_bytes) session.text.append(line).append("\n");
}

void end_of_header(chan& c, pop_session& session) {
    const check_email_account& account = session.check.account;
    mail_text header = envelope_of(session).text;
    for (const std::string& line : head_of(session).headers)
        if (lib_stri_begins_with(line, "Content-")) header.headers.push_back(line);
    const bool is_wanted = check_email_match_msg(account.rules, header);
    if (is_wanted && account.send_full_message) {
        e_printf(c, "RETR %d\r\n", session.number);
        return session.expect([](chan&, pop_session& same, std::string_view) { same.expect_lines(on_text_line); });
    }
    if (is_wanted) check_email_give_msg(session);
    mail_done(c, session);
}

void on_header_line(chan& c, pop_session& session, std::string_view line) {
    if (line == ".") return end_of_header(c, session);
    if (line.starts_with('.')) line.remove_prefix(1);
    line = utf8_cut(line, max_header_line_bytes);
    const bool has_room =
        session.header_lines < max_header_lines && session.headers.size() + line.size() < mail_max_header_bytes;
    if (line.empty() || !has_room) return;
    session.header_lines++;
    session.headers.append(line).append("\n");
}

void on_id(chan& c, pop_session& session, std::string_view reply) {
    session.uidl = str_cut(str_cut(reply, ' ').after, ' ').after.substr(0, max_uidl_bytes);
    session.headers.clear();
    session.text.clear();
    session.header_lines = 0;
    e_printf(c, "TOP %d 0\r\n", session.number);
    session.expect([](chan&, pop_session& same, std::string_view) { same.expect_lines(on_header_line); });
}

void next_mail(chan& c, pop_session& session) {
    if (session.number > session.last_number) return quit(c, session);
    e_printf(c, "UIDL %d\r\n", session.number);
    session.expect(on_id);
}

// ---- The listing

// What is kept as seen is what the server still lists before the new mails, so the list never outgrows the mailbox.
void end_of_listing(chan& c, pop_session& session) {
    mailbox_check& check = session.check;
    if (std::exchange(check.record_only, false)) session.number = session.last_number + 1;
    const auto new_ones = std::min<ptrdiff_t>(session.last_number + 1 - session.number, std::ssize(session.listed));
    const std::vector<std::string> known(session.listed.begin(), session.listed.end() - new_ones);
    if ((new_ones == 0 || !known.empty()) && known != check.account.seen) {
        check.account.seen = known;
        save(check);
    }
    next_mail(c, session);
}

void on_listing_line(chan& c, pop_session& session, std::string_view line) {
    if (line.starts_with('.')) return end_of_listing(c, session);
    if (line.starts_with('+')) return;  // a greeting of two lines has put off all answers by one
    const text_halves halves = str_cut(line, ' ');
    if (!halves.found || str_to_int(halves.before) != ++session.listing_lines) return;
    session.last_number = session.listing_lines;
    const std::string_view uidl = halves.after.substr(0, max_uidl_bytes);
    if (std::ranges::count(session.check.account.seen, uidl) > 0) session.number = session.last_number + 1;
    if (session.listed.size() == max_seen_uidls) session.listed.pop_front();
    session.listed.emplace_back(uidl);
}

// ---- The conversation

void on_logged_in(chan& c, pop_session& session, std::string_view) {
    e_printf(c, "UIDL\r\n");
    session.expect([](chan&, pop_session& same, std::string_view) { same.expect_lines(on_listing_line); });
}

void on_user_taken(chan& c, pop_session& session, std::string_view) {
    e_printf(c, "PASS %s\r\n", session.check.account.password.c_str());
    session.expect(on_logged_in);
}

void on_greeting(chan& c, pop_session& session, std::string_view) {
    e_printf(c, "USER %s\r\n", session.check.account.user.c_str());
    session.expect(on_user_taken);
}

bool check_email_read_line(chan& c, const std::string& line) {
    pop_session& session = std::any_cast<pop_session&>(c.protocol_state);
    if (!session.expects_status || line.starts_with('+')) {
        session.handler(c, session, line);
        // What has come before the question is no answer to it.
        if (session.expects_status) chan_lines(c, [](chan&, const std::string&) { return true; });
        return true;
    }
    const check_email_account& account = session.check.account;
    dmsg("pop check of %s at %s refused (%s)\n", account.user.c_str(), account.host.c_str(), line.c_str());
    if (session.handler == on_greeting)
        chan_do_close(c);
    else
        quit(c, session);
    return true;
}

void check_email_read(chan& c) {
    kalto_set_cmd("check_email_read");
    if (!chan_readin(c)) return;
    const int uid = std::any_cast<pop_session&>(c.protocol_state).check.uid;
    const lang_scope his_language(uinfo_gets(uinfo_find(host_id(), uid), user_text::language));
    chan_lines(c, check_email_read_line);
}

void check_email_close(chan& c) {
    const pop_session& session = std::any_cast<pop_session&>(c.protocol_state);
    c.on_close = nullptr;
    c.free_when_closed = true;
    session.done(session.check);
}

}  // namespace

void mailbox_check_begin(chan& c, mailbox_check check, void (*done)(const mailbox_check&)) {
    const std::string host = check.account.host;
    c.type = chan_type::check_email;
    c.protocol_state = pop_session{.check = std::move(check), .done = done, .handler = on_greeting};
    c.on_read = check_email_read;
    c.on_close = check_email_close;
    c.keep_alive = true;
    chan_add(c);
    if (!chan_tcp_openx(c, host, pop_port, false)) chan_connect_failed(c);
}
