// Our news server beside INN, with one reader; our mail server beside Postfix, under smtp-source; and the pull from
// INN. Aims: twice their rates, 1.5 times INN's for reading articles; and a pull far above the 22 articles a second
// that delayed acknowledgements would allow. Postfix waits for the disk before it answers 250, and we do not. It needs
// root, for the peers (mail_news_peers.py).
#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "core/ini.h"
#include "core/tcplib.h"
#include "load.h"
#include "support/group_fixture.h"
#include "support/test_user.h"

namespace {

// The settings in main spell out 1119 and 2525 as text, so a port changed here must be changed
// there too.
constexpr int inn_port = 119, our_news_port = 1119, postfix_port = 25, our_mail_port = 2525;
constexpr int rounds = 5, posts_per_round = 2000, mails_per_round = 1000;
// 5 rounds of 2,000 make 10,000, which the XOVER command below repeats as text. Change them
// together.
constexpr int articles = rounds * posts_per_round;

void require(bool holds, const std::string& what) {
    if (!holds) throw std::runtime_error(what);
}

// One logged-in news session that works in lockstep: each command waits for its reply before the
// next goes out, so the rates include a round trip per command.
class reader {
public:
    // The greeting and the reply to MODE READER are read only to keep replies in step with
    // commands. The login is checked: 3xx asks for the password, 2xx accepts it. Both servers must
    // therefore know ann with this password.
    explicit reader(int port) : server_(connection::to(port)) {
        server_.read_line();
        server_.send("MODE READER\r\n");
        server_.read_line();
        ask("AUTHINFO USER ann", '3');
        ask("AUTHINFO PASS secret", '2');
    }

    // Compares just the first digit of the status code. An empty reply fails as well, and the
    // exception carries the reply as its text.
    void ask(const std::string& text, char expected) {
        server_.send(text + "\r\n");
        tcp_acknowledge_now(server_.fd());
        const std::string reply = server_.read_line();
        require(reply.starts_with(expected), reply);
    }

    // Counts the lines between the status line and the lone dot, neither of them included. A blank
    // line of an article still arrives as CR LF, so an empty string means that no line came, and
    // the loop must end there. Text lines that begin with a dot are sent with a second one, so
    // they cannot be taken for the end.
    size_t fetch(const std::string& command) {
        ask(command, '2');
        size_t count = 0;
        for (std::string line; (line = server_.read_line()) != ".\r\n"; count++) require(!line.empty(), command);
        return count;
    }

private:
    connection server_;
};

double per_second(int count, const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return count / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// `work` gets 0 for us and 1 for the peer, in turns.
void compare(const char* what, int count, const std::function<void(int side, int round)>& work) {
    // Only per_second is filled in, so that median_of can be reused; its other figure stays 0 and
    // is not read.
    std::vector<load_result> rates[2];
    for (int round = 0; round < rounds; round++)
        for (const int side : {0, 1}) rates[side].push_back({per_second(count, [&] { work(side, round); })});
    const double ours = median_of(rates[0]).per_second, theirs = median_of(rates[1]).per_second;
    std::printf("%-28s %10.0f %10.0f %8.2f\n", what, ours, theirs, ours / theirs);
}

void compare_news() {
    // The order must match `side`: 0 is ours, 1 is INN. Both sessions stay open through all three
    // comparisons.
    reader readers[] = {reader(our_news_port), reader(inn_port)};
    std::string body;
    while (body.size() < 1200) body += "Some words that fill a line of an ordinary article of a group.\r\n";
    compare("POST, beside INN", posts_per_round, [&](int side, int round) {
        // Numbers run on from round to round: round 2 posts 4000 to 5999.
        for (int n = round * posts_per_round; n < (round + 1) * posts_per_round; n++) {
            readers[side].ask("POST", '3');
            // The body ends in CR LF and ask adds another after the dot, which makes the lone dot
            // that ends a post.
            readers[side].ask("From: ann@far.example\r\nNewsgroups: local.test\r\nSubject: Number " +
                                  std::to_string(n) + "\r\n\r\n" + body + ".",
                              '2');
        }
    });
    for (reader& each : readers) each.ask("GROUP local.test", '2');
    // Round 0 reads articles 1 to 2000 and round 4 reads 8001 to 10000, so no round asks for an
    // article again. This needs the posts above to be stored under these numbers in both groups.
    compare("ARTICLE", posts_per_round, [&](int side, int round) {
        for (int n = 1; n <= posts_per_round; n++)
            readers[side].fetch("ARTICLE " + std::to_string(round * posts_per_round + n));
    });
    compare("lines of XOVER 1-10000", articles,
            [&](int side, int) { require(readers[side].fetch("XOVER 1-10000") == articles, "XOVER is short"); });
}

void compare_mail() {
    compare("mails, beside Postfix", mails_per_round, [](int side, int) {
        // Five parallel sessions send 1,000 mails of 2,000 bytes. Starting the program is part of
        // the time on both sides. The recipient differs because each server is given an address in
        // a different domain.
        const run_result sent = run({"smtp-source", "-s", "5", "-m", std::to_string(mails_per_round), "-l", "2000",
                                     "-f", "sue@far.test", "-t", side == 0 ? "ann@test.example" : "ann@far.test",
                                     "127.0.0.1:" + std::to_string(side == 0 ? our_mail_port : postfix_port)});
        require(sent.status == 0, sent.output);
    });
}

// Starts a second server of ours that pulls the group from INN, so it has to run after
// compare_news has filled that group. The clock starts once the first article has arrived, which
// leaves out start-up and login, and stops when the group's highest number reaches 499.
void measure_pull(const std::string& settings) {
    constexpr int one_pass = 499;
    test_server server(settings + "pull_host 127.0.0.1\npull_user ann\npull_pass secret\n");
    write_groups(server.dir(), {test_group(1, "local.test Tests", {group_flag::isgroup, group_flag::ispull})});
    const auto wait_for = [&](int count) {
        require(eventually([&] { return gdat_decode(server.read("groups.dat").substr(4)).max >= count; }), "no pull");
    };
    require(server.start(), "no server");
    wait_for(1);
    std::printf("%-28s %10.0f\n", "articles pulled from INN", per_second(one_pass, [&] { wait_for(one_pass); }));
}

}  // namespace

int main(int argc, char**) try {
    // Without an argument the process is replaced by the Python script and gets here no further;
    // execlp returns only on failure, and its -1 becomes the exit status. With an argument, the
    // peers must already be listening.
    if (argc == 1)
        return execlp("python3", "python3", "-B", source_path("bench/mail_news_peers.py").c_str(),
                      program_path("..").c_str(), nullptr);
    std::signal(SIGPIPE, SIG_IGN);
    std::string settings;  // the logs as installed, not flushed
    for (const char* log : {"log_info", "log_actions", "log_email_in"})
        settings += std::string(log) + " " + ini_get_default_by_name(log) + "\n";
    test_server server(settings + "nntp_listen true\nnntp_port 1119\nsmtp_listen true\nsmtp_port 2525\n");
    write_groups(server.dir(), {test_group(1, "local.test Tests", {group_flag::isgroup, group_flag::isnntp})});
    // The account has to exist before compare_news, whose readers log in with this name and
    // password.
    test_user ann(server, "ann");
    ann.password = "secret";
    require(server.start() && ann.create(), "no server");

    std::printf("%-28s %10s %10s %8s\n", "", "Parlevo/s", "peer/s", "times");
    compare_news();
    measure_pull(settings);
    compare_mail();
} catch (const std::exception& failure) {  // caught, so that the server is stopped
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
