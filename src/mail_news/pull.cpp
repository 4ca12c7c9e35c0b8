// The client of the upstream news server. Each function named on_* takes one line from it, and says by `expect` which
// one gets the next.
#include "mail_news/pull.h"

#include <algorithm>
#include <climits>
#include <deque>
#include <optional>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/mfile.h"
#include "base/repeated_trouble.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "core/web_out.h"
#include "discussions/group.h"
#include "discussions/nntp_article.h"
#include "mail_news/ingest.h"
#include "mail_news/line_server.h"
#include "mail_news/pull_queue.h"
#include "mail_news/pull_thread.h"
#include "outbox/email.h"
#include "web/lang.h"

namespace {

constexpr int nntp_port = 119;
constexpr int failed_connect_wait_s = 60, failure_wait_s = 180, no_host_wait_s = 600;
constexpr int most_tried_blindly = 100;  // of more, the server is first asked which ones it has
constexpr size_t most_per_pass = 499;
constexpr int most_tries = 3;  // to store an article of which the server dies
constexpr size_t piece_bytes = 65536;

using line_handler = void (*)(chan&, const std::string& line);

struct pulled_group {
    int gid = 0;
    std::string name;
    int upto = 0;            // the next upstream number to fetch
    int last = 0;            // upstream's, or the last that is fetched in this pass
    std::deque<int> wanted;  // the first is being fetched
    bool has_more = false;   // than one pass takes
};

struct pull_session {
    int chan_id;
    bool renumber;
    line_handler expect;

    std::optional<line_reader> outgoing;  // while an article is being sent
    int64_t queue_at = 0, queue_after = 0;

    int64_t scan_position = group_scan_start;
    pulled_group group;
    incoming_text article;
};

std::optional<pull_session> session;
time_t pull_wait = 0;     // no session begins before
time_t posting_wait = 0;  // nor, for the sake of the queue alone, before this
time_t suck_time = 0;     // when the groups are due
bool do_renumber_now = false;
repeated_trouble trouble;  // of the upstream server itself

void expect(line_handler handler) {
    session->expect = handler;
}

void hang_up() {
    chan* c = chan_find(session->chan_id);
    session.reset();
    if (c) chan_abandon(*c);
}

void fail(int wait_s = failure_wait_s) {
    suck_time = pull_wait = time_now() + wait_s;
    hang_up();
}

// ---- Fetching

void next_group(chan& c);
void next_article(chan& c);

bool save_upto(int upto) {
    session->group.upto = upto;
    return group_setupto(host_id(), session->group.gid, upto);
}

post_result store(const incoming_text& article) {
    if (article.too_large) return post_refused(article.why_too_large());
    return smtp_post_file2(mail_decode(article.text), session->group.gid, {.source = article_source::pull});
}

// An article that does us harm must not be fetched for ever. So while one is being stored, a file says which one, and
// how often that has been begun.
post_result store_counted(int gid, int number) {
    const std::string path = file_work("pull.storing"), which = str_format("%d %d ", gid, number);
    const std::string last(line_reader(path).next().value_or(""));
    const int tries = last.starts_with(which) ? str_to_int(std::string_view(last).substr(which.size())) + 1 : 1;
    if (tries > most_tries) return post_refused("The server has died of it several times");
    if (!file_replace(path, which + std::to_string(tries) + "\n"))
        return post_not_saved("The work directory cannot be written");
    return store(session->article);
}

// The number is passed last, so that no article is lost when the server is killed.
void on_article_line(chan& c, const std::string& line) {
    if (session->article.add(c, line)) return;
    pulled_group& group = session->group;
    if (!group_local(group.gid)) return next_group(c);
    const int number = group.wanted.front();
    const post_result result = store_counted(group.gid, number);
    mem_remove(file_work("pull.storing"));
    if (result.try_later || !save_upto(number + 1)) {
        wmsg("Pulling news group from external NNTP server. Unable to store item (%s)\n", result.error.c_str());
        return fail();
    }
    if (!result) imsg("Discarding item (%s)\n", result.error.c_str());
    group.wanted.pop_front();
    next_article(c);
}

void on_article_reply(chan& c, const std::string& reply) {
    if (reply.starts_with('2')) {
        session->article = {};
        return expect(on_article_line);
    }
    dmsg("pull-article nntp missing item %d %s\n", session->group.wanted.front(), reply.c_str());
    session->group.wanted.pop_front();
    next_article(c);
}

void next_article(chan& c) {
    const pulled_group& group = session->group;
    if (!group.wanted.empty()) {
        e_printf(c, "ARTICLE %d\r\n", group.wanted.front());
        return expect(on_article_reply);
    }
    if (session->renumber) group_set_nntp_offset(group.gid, group.last);
    // A full pass of missing articles would otherwise be asked for again, and what lies behind them never.
    if (group.has_more) save_upto(group.last + 1);
    next_group(c);
}

void on_number(chan& c, const std::string& line) {
    pulled_group& group = session->group;
    if (line == ".") return next_article(c);
    const int number = str_to_int(line);
    if (number < group.upto || number == INT_MAX) return;
    group.has_more = group.wanted.size() == most_per_pass;
    if (group.has_more) return;
    group.wanted.push_back(number);
    group.last = number;
}

void skip_group(chan& c, const std::string& reply) {
    imsg("pull-nntp cannot read group (%s)(%s)\n", session->group.name.c_str(), reply.c_str());
    next_group(c);
}

void on_listgroup_reply(chan& c, const std::string& reply) {
    if (!reply.starts_with('2')) return skip_group(c, reply);
    expect(on_number);
}

void on_group_reply(chan& c, const std::string& reply) {
    pulled_group& group = session->group;
    const int first = str_to_int(get_word(reply, 2)), last = str_to_int(get_word(reply, 3));
    if (!reply.starts_with('2') || first < 0 || last < 0 || last == INT_MAX) return skip_group(c, reply);
    imsg("Fetching group %s upto %d end is %d\n", group.name.c_str(), group.upto, last);
    group.last = last;
    save_upto(std::max(std::min(group.upto, last + 1), first));
    if (last - group.upto >= most_tried_blindly) {
        e_printf(c, "listgroup\r\n");
        return expect(on_listgroup_reply);
    }
    for (int number = group.upto; number <= last; number++) group.wanted.push_back(number);
    next_article(c);
}

void finish() {
    if (session->renumber) {
        wmsg("Finished NNTP group renumbering\n");
        do_renumber_now = false;
    }
    if (time_now() >= posting_wait) trouble = {};
    hang_up();
}

void next_group(chan& c) {
    if (session->group.gid > 0) pull_thread_group(session->group.gid);
    while (const gdat* group = group_scan_next(session->scan_position)) {
        if (group->hid != host_id() || !(group_ispull(*group) || group_ispullonly(*group))) continue;
        session->group = {.gid = group->gid, .name = nntp_name(group->title), .upto = group->upto};
        e_printf(c, "GROUP %s\r\n", session->group.name.c_str());
        return expect(on_group_reply);
    }
    finish();
}

// ---- Posting

void next_post(chan& c);

void on_posted(chan& c, const std::string& reply) {
    // 400 says nothing of the article: the server is going away.
    if (session->outgoing || reply.starts_with("400")) {
        emsg("pull-nntp posting broken off (%s)\n", reply.c_str());
        return fail();
    }
    // An article for several groups comes from each of them, and one that was sent before a crash comes again.
    if (!reply.starts_with('2'))
        LOG_FROM_HERE((strstri(reply, "duplicate") ? imsg2 : emsg2), "pull-nntp message rejected (%s)\n",
                      reply.c_str());
    pull_write_upto(session->queue_after);
    next_post(c);
}

// Also the channel's callback for when the last piece has gone.
void send_piece(chan& c) {
    std::string piece;
    while (session->outgoing && piece.size() < piece_bytes) {
        const std::optional<std::string_view> line = session->outgoing->next();
        if (!line) {
            emsg("pull data bad (%s)\n", "the queue could not be read");
            return fail();
        }
        piece.append(str_without(*line, "\r")).append("\r\n");
        session->queue_after = session->outgoing->line_end();
        if (*line == ".") session->outgoing.reset();
    }
    if (!piece.empty()) chan_send(c, piece);
}

void on_post_reply(chan& c, const std::string& reply) {
    if (!reply.starts_with('3')) {
        if (is_new_trouble(trouble, "post"))
            emsg("Expecting 340, cannot post news to the external nntp host (%s)\n", reply.c_str());
        posting_wait = time_now() + failure_wait_s;
        return next_group(c);
    }
    session->outgoing.emplace(pull_queue_path(), session->queue_at);
    expect(on_posted);
    send_piece(c);
}

void next_post(chan& c) {
    const std::optional<int64_t> queued = pull_getone();
    if (!queued) return next_group(c);
    session->queue_at = *queued;
    e_printf(c, "POST\r\n");
    expect(on_post_reply);
}

// ---- The beginning and the end

void on_password_reply(chan& c, const std::string& reply) {
    if (reply.starts_with('2')) return next_post(c);
    if (is_new_trouble(trouble, "password"))
        emsg("Expecting 281, cannot login to the pull server (%s)\n", reply.c_str());
    fail();
}

void on_user_reply(chan& c, const std::string& reply) {
    if (!reply.starts_with('3')) {
        if (is_new_trouble(trouble, "user"))
            emsg("Expecting 381, cannot login to the pull server (%s)\n", reply.c_str());
        return fail();
    }
    e_printf(c, "AUTHINFO PASS %s\r\n", ini_get(setting::pull_pass).c_str());
    expect(on_password_reply);
}

void on_mode_reply(chan& c, const std::string&) {
    if (!ini_def(setting::pull_user)) return next_post(c);
    e_printf(c, "AUTHINFO USER %s\r\n", ini_get(setting::pull_user).c_str());
    expect(on_user_reply);
}

void on_greeting(chan& c, const std::string& reply) {
    if (!reply.starts_with('2')) {
        if (is_new_trouble(trouble, "welcome")) emsg("pull welcome bad (%s)\n", reply.c_str());
        return fail();
    }
    e_printf(c, "mode reader\r\n");
    expect(on_mode_reply);
}

bool pull_read_line(chan& c, const std::string& line) {
    session->expect(c, line);
    return session.has_value();
}

void pull_read(chan& c) {
    kalto_set_cmd("pull_read");
    if (!chan_readin(c)) return;
    // A server that writes status line and article apart holds the second back until the first is acknowledged.
    tcp_acknowledge_now(c.fd);
    chan_lines(c, pull_read_line);
}

void pull_close(chan& c) {
    const char* what =
        c.connect_failed ? "Could not connect to news server" : "The connection to the news server was lost";
    if (is_new_trouble(trouble, what)) wmsg("%s (%s)\n", what, ini_get(setting::pull_host).c_str());
    fail(failed_connect_wait_s);
}

void begin_session() {
    chan& c = *chan_new(chan_class::always);
    c.type = chan_type::nntp;
    c.on_read = pull_read;
    c.on_drained = send_piece;
    c.on_close = pull_close;
    c.keep_alive = true;
    chan_add(c);
    session = pull_session{.chan_id = c.id, .renumber = do_renumber_now, .expect = on_greeting};
    if (do_renumber_now) wmsg("Starting NNTP group renumbering now\n");

    dmsg("Opening connection to news server (%s)\n", ini_get(setting::pull_host).c_str());
    if (!chan_tcp_openx(c, ini_get(setting::pull_host), nntp_port, false)) chan_connect_failed(c);
}

}  // namespace

void pull_idle() {
    const time_t now = time_now();
    if (session || now < pull_wait) return;
    if (!ini_def(setting::pull_host)) {
        imsg("pull: not pulling or sending as no news server defined pull_host\n");
        pull_wait = now + no_host_wait_s;
        return;
    }
    if (now >= suck_time) {
        imsg("Time to suck news groups again\n");
        suck_time = now + ini_get_time(setting::pull_time);
    } else if (now < posting_wait || !pull_getone()) {
        return;
    }
    begin_session();
}

void pull_start() {
    imsg("pull_start\n");
    pull_wait = suck_time = 0;
}

void pull_clear_wait() {
    if (time_now() < pull_wait) suck_time = 0;
    pull_wait = posting_wait = 0;
    trouble = {};
}

void pull_free() {
    if (session) hang_up();
}

void pull_set_renumber_now() {
    wmsg("Starting NNTP group renumbering soon\n");
    do_renumber_now = true;
}
