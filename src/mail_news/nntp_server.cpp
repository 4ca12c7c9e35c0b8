/*
 * Runs the news server's listeners and sessions, and turns each line from a newsreader into a
 * command or a part of a posting. nntp_begin puts a fresh session into a channel, and
 * nntp_read_line then takes its lines one by one. A command answers at once or leaves a source in
 * the session's long_reply; send_piece empties that piece by piece, and the next line waits until
 * it is done, so replies keep the order of the commands. nntp_ini_loaded settles which ports are
 * wanted, and nntp_idle opens their listeners afterwards.
 */
#include "mail_news/nntp_server.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "core/chan_listen.h"
#include "core/chan_loop.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "discussions/group_record.h"
#include "discussions/nntp_article.h"
#include "mail_news/nntp_session.h"
#include "users/user_table.h"
#include "web/cmd.h"
#include "web/lang.h"

namespace {

constexpr size_t most_sessions = 5000, most_extra_ports = 10;
constexpr size_t max_command_bytes = 100, max_argument_bytes = 200;

// ---- The commands

void nntp_quit(chan& c, const nntp_arguments&) {
    line_reply(c, 205, "Goodbye");
    c.keep_alive = false;
}

void nntp_help(chan& c, const nntp_arguments&) {
    chan_send(c, "100 Help text follows\r\n"
                 "  authinfo user Name|pass Password\r\n"
                 "  article [MessageID|Number]\r\n"
                 "  body [MessageID|Number]\r\n"
                 "  check MessageID\r\n"
                 "  date\r\n"
                 "  group newsgroup\r\n"
                 "  head [MessageID|Number]\r\n"
                 "  help\r\n"
                 "  last\r\n"
                 "  list [active|active.times|newsgroups|subscriptions]\r\n"
                 "  listgroup newsgroup\r\n"
                 "  newgroups yymmdd hhmmss [GMT] [<distributions>]\r\n"
                 "  next\r\n"
                 "  post\r\n"
                 "  slave\r\n"
                 "  stat [MessageID|Number]\r\n"
                 "  takethis MessageID \r\n"
                 "  xhdr header [range|MessageID]\r\n"
                 "  xover [range]\r\n"
                 ".\r\n");
}

void nntp_slave(chan& c, const nntp_arguments&) {
    line_reply(c, 202, "Slave status noted");
}

void nntp_newnews(chan& c, const nntp_arguments&) {
    line_reply(c, 500, lang_get("sorry newnews is not implemented"));
}

struct nntp_command {
    std::string_view name;
    void (*run)(chan&, const nntp_arguments&);
    // False by default, so a command added to the table needs a login unless it says otherwise.
    bool before_login = false;
};

// Names must be in lower case, because run_command lowers what the reader typed before it searches
// here.
constexpr nntp_command commands[] = {
    {"quit", nntp_quit, true},     {"help", nntp_help, true}, {"authinfo", nntp_authinfo, true},
    {"article", nntp_article},     {"post", nntp_post},       {"body", nntp_body},
    {"head", nntp_head},           {"stat", nntp_stat},       {"group", nntp_group},
    {"last", nntp_last},           {"list", nntp_list},       {"listgroup", nntp_listgroup},
    {"newgroups", nntp_newgroups}, {"newnews", nntp_newnews}, {"next", nntp_next},
    {"slave", nntp_slave},         {"xover", nntp_xover},     {"xhdr", nntp_xhdr},
};

void run_command(chan& c, std::string_view line) {
    // Each call takes one word off the front of the line, so the order of the calls below matters.
    // A missing word becomes an empty string.
    const auto next_word = [&line](size_t max) { return stringwidth(token_next(line, " \t\r").value_or(""), max); };
    const std::string name = str_lower(next_word(max_command_bytes));
    nntp_arguments words{next_word(max_argument_bytes)};
    // Taken between the first word and the second: "authinfo pass my word" gives "pass" as first,
    // "my word" here, then "my" and "word". It is a view, so a command that wants to keep it must
    // copy it.
    words.after_first = utf8_cut(str_trim(line), max_argument_bytes);
    words.second = next_word(max_argument_bytes);
    words.third = next_word(max_argument_bytes);
    kalto_set_cmd("NNTP " + name);

    const auto command = std::ranges::find(commands, name, &nntp_command::name);
    const bool known = command != std::end(commands);
    // While a login is required, an unknown command gets 480 as well, not 500.
    if (ini_true(setting::nntp_must_auth) && !nntp_user(nntp_session_of(c)) && !(known && command->before_login))
        line_reply(c, 480, lang_get("You must be authenticated. Setup your news-server name and password"));
    else if (known)
        command->run(c, words);
    else
        line_reply(c, 500, lang_get("Command not recognized"));
}

// ---- The session

// One piece in a pass of the loop, so that a long reply holds up nobody.
void send_piece(chan& c, nntp_session& session) {
    if (!chan_has_room(c)) return;
    std::string piece;
    // The last piece may still hold text, so the dot goes after it. A source must therefore end
    // its text with a complete line.
    if (!session.long_reply(piece)) {
        session.long_reply = nullptr;
        piece += ".\r\n";
    }
    // A source may use up its turn without text, as each_article does over a run of hidden items.
    // Nothing is sent then, so another turn has to be asked for.
    if (piece.empty())
        chan_go_on_in_turn(c);
    else
        chan_send(c, piece);
}

bool nntp_read_line(chan& c, const std::string& line) {
    nntp_session& session = nntp_session_of(c);
    if (session.posting && session.posting->add(c, line)) return true;

    const Uinf* user = nntp_user(session);
    if (!user) session.hid = session.uid = anonymous_id;  // his account may have been deleted, or banned
    const lang_scope his_language(uinfo_gets(user, user_text::language));
    cmd_begin_request(request_kind::nntp);
    if (session.posting) {
        // The posting is taken out of the session first, so the next line is read as a command
        // again.
        nntp_postit(c, *std::exchange(session.posting, std::nullopt));
    } else {
        // The rest of an AUTHINFO line is kept out of the log, as it may hold a password.
        dmsg("nntp[%d] < %s\n", c.id, lib_stri_begins_with(str_trim(line), "authinfo") ? "authinfo" : line.c_str());
        run_command(c, line);
    }
    if (session.long_reply) send_piece(c, session);
    cmd_end_request("NNTP");
    return !session.long_reply;
}

void nntp_go_on(chan& c) {
    nntp_session& session = nntp_session_of(c);
    // This may finish the reply, so the test below is made anew and waiting lines are served in
    // the same pass.
    if (session.long_reply) send_piece(c, session);
    if (!session.long_reply) line_serve(c, nntp_read_line);
}

void nntp_read(chan& c) {
    kalto_set_cmd("nntp_read");
    if (line_read(c)) nntp_go_on(c);
}

void nntp_begin(chan& c) {
    c.protocol_state = nntp_session();
    c.on_read = nntp_read;
    c.on_drained = line_drained;
}

// ---- The listeners

line_service service = {.name = "nntp",
                        .type = chan_type::nntp,
                        .greeting_code = 200,
                        .refusal_code = 400,
                        .full_code = 400,
                        .allowed_from = setting::nntp_users_from,
                        .most_sessions = most_sessions,
                        .why_full = "leaking",
                        .begin = nntp_begin};
std::map<int, int> listener_ids;  // by port; 0 until it is made

std::vector<int> wanted_ports() {
    if (!ini_true(setting::nntp_listen)) return {};
    std::vector<int> ports = chan_parse_ports(ini_get_int(setting::nntp_port), ini_get(setting::nntp_extra_ports));
    // At most 11 ports: the main one and 10 extra.
    ports.resize(std::min(ports.size(), 1 + most_extra_ports));
    return ports;
}

}  // namespace

void nntp_ini_loaded() {
    std::map<int, int> unwanted = std::exchange(listener_ids, {});
    // Moves the ids of ports still wanted to the new map and leaves 0 behind. With listeners 7 on
    // port 119 and 9 on 8119, and 119 and 2119 now wanted, 119 keeps 7, 2119 gets 0 until
    // nntp_idle opens it, and only 9 is closed below.
    for (const int port : wanted_ports()) listener_ids[port] = std::exchange(unwanted[port], 0);
    for (const auto& [port, id] : unwanted)
        if (chan* listener = chan_find(id)) chan_free(*listener);
    nntp_add_init();
}

void nntp_idle() {
    for (auto& [port, id] : listener_ids) {
        if (!chan_find(id)) id = line_listener(service, port).id;
        chan_try_listen2(*chan_find(id), " NNTP");
    }
}

void nntp_free() {
    nntp_add_free();
}

void nntp_lock_out(int hid, int uid) {
    for (const int id : service.session_ids) {
        chan* c = chan_find(id);
        if (!c || !c->is_open()) continue;
        nntp_session& session = nntp_session_of(*c);
        if (session.hid != hid || session.uid != uid) continue;
        session.hid = session.uid = anonymous_id;
        // A reply under way was begun with the old rights, so the connection is closed; other
        // sessions stay connected as anonymous.
        if (session.long_reply) chan_do_close(*c);
    }
}

nntp_session& nntp_session_of(chan& c) {
    // Throws if the channel holds no news session, so nntp_begin must have run on it.
    return std::any_cast<nntp_session&>(c.protocol_state);
}

const Uinf* nntp_user(const nntp_session& session) {
    const Uinf* user = session.uid > 0 ? uinfo_find(session.hid, session.uid) : nullptr;
    return user && ini_true(setting::nntp_ban) && uinfo_getf(user, user_flag::banned) ? nullptr : user;
}

int nntp_offset(const chan& c, const gdat& group) {
    // Only the main port uses the group's offset; on the extra ports it is 0, so the same article
    // can have different numbers on the two.
    return c.local_port == ini_get_int(setting::nntp_port) ? group.nntp_offset : 0;
}
