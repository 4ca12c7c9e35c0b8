// What a chat room costs.
// A line to 500 listening desktop clients, beside a channel of 500 on ngIRCd: the time until the last has it. Aim: no
// slower. A browser's poll that finds nothing new, beside nginx serving that answer as a file. Aim: 0.8 of its rate.
// A message to a user group of 10,000. Aim: it holds up other requests for at most 20 ms.
// 300 who leave at once after 7,500 lines, each with his transcript. Aim: they hold up other requests for at most 50
// ms.
#include <sys/epoll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "core/ini.h"
#include "load.h"
#include "many_users.h"
#include "nginx.h"
#include "support/group_fixture.h"
#include "support/test_user.h"
#include "user_groups/ugroup.h"
#include "waiting.h"

namespace {

// Runs four measurements one after another, each printing one line of results. For a spoken line,
// a room is filled on both servers, its last member speaks, and epoll tells when the word in
// last_word has reached the others. For the empty poll, one request is replayed through run_load
// against both servers. The other two start a server of their own and time small requests while it
// is busy with something large. Failures are thrown up to main, which prints them and returns 1.
constexpr int listeners = 500, lines = 200, rounds = 5;
// Both rooms' sayings must contain this word exactly once, at their end, because say_one counts
// its occurrences to know how many listeners have the line.
constexpr std::string_view last_word = "finis";

// A room of either server: everybody's connection, and what the speaker sends for one line.
struct room {
    // Its processor time is read before and after a run, so this must be the process that does the
    // serving.
    pid_t server;
    std::vector<connection> members;  // the speaker is the last, and is not waited for
    std::string saying;
};

// Microseconds until every listener has read the end of the line.
double say_one(room& in, int poller) {
    const auto start = std::chrono::steady_clock::now();
    in.members.back().send(in.saying);
    // Counts down by the words found, not by the reads, so a read that brings just the beginning
    // of a line takes nothing off.
    for (int missing = listeners; missing > 0;) {
        epoll_event ready[64];
        // The 30 seconds hold for a single wait, not for the whole line.
        const int count = epoll_wait(poller, ready, std::size(ready), 30'000);
        if (count <= 0) throw std::runtime_error(std::to_string(missing) + " listeners did not get the line");
        for (int i = 0; i < count; i++) {
            char bytes[65536];
            const ssize_t length = read(ready[i].data.fd, bytes, sizeof bytes);
            if (length <= 0) throw std::runtime_error("a listener was dropped");
            // The speaker's connection is in the poller too. What it receives has to be read, or
            // the level-triggered epoll would report it again and again, but it does not count, as
            // he is not one of the 500.
            if (ready[i].data.fd != in.members.back().fd()) missing -= count_of({bytes, size_t(length)}, last_word);
        }
    }
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count();
}

// per_second holds the median time of a line, in microseconds.
load_result say_many(room& in) {
    const int poller = epoll_create1(0);
    for (const connection& member : in.members) {
        epoll_event wanted{EPOLLIN, {.fd = member.fd()}};
        epoll_ctl(poller, EPOLL_CTL_ADD, member.fd(), &wanted);
    }
    say_one(in, poller);  // behind what is left of the others' arrivals
    // Read after the first line, so that the processor time belongs to the timed lines alone.
    const double before = processor_seconds(in.server);
    std::vector<double> times;
    for (int line = 0; line < lines; line++) times.push_back(say_one(in, poller));
    close(poller);
    std::ranges::sort(times);
    // The median is element 100 of the 200 sorted times. If the server used 0.1 s of processor
    // time in the run, that gives 0.1 * 1e6 / 200 = 500 us for a line.
    return {times[lines / 2], (processor_seconds(in.server) - before) * 1e6 / lines};
}

// Logs in users 1 to 501. The saying is composed anew for each of them, so it ends up as that of
// user 501, with his token. He is connected but leaves the loop before asking to listen, which
// puts him at the back of members, where say_one looks for the speaker.
room fill_our_room(const test_server& server) {
    room ours{server.pid()};
    for (int uid = 1; uid <= listeners + 1; uid++) {
        test_user user(server, many_users_name(uid), desktop_client);
        user.password = many_users_password;
        if (!user.login()) throw std::runtime_error(user.name + " cannot log in");
        const auto request = [&](const std::string& fields) {
            return post_request("/parlevo", fields + "&gid=1&v1=2.9e&tok=" + user.token, "Connection: keep-alive\r\n");
        };
        ours.saying = request("cmd=cmd_chat_say&is_chat_listening=1&message=A+line+of+the+usual+length,+finis");
        connection& member = ours.members.emplace_back(connection::to(server.port));
        if (uid > listeners) break;
        member.send(request("cmd=cmd_changes&zelvik_listen=true"));
        // Waits for the beginning of the answer, so that the server has taken up this listener
        // before the next user comes. The connection stays open, and the lines arrive on it later.
        member.read_until("chat_info");
    }
    return ours;
}

// An ngIRCd on a free port, configured by a file in a scratch folder. The order of the fields
// matters: port and folder must exist when the constructor writes the file, and the process,
// declared last, is destroyed before the folder it was started from.
class ngircd {
public:
    ngircd() {
        // All 501 clients come from one address and log in at once, so the limit on connections
        // from an address and the penalty times are set to 0, which switches them off. Without DNS
        // and ident lookups no login waits for an answer from elsewhere.
        write_file(dir_ / "ngircd.conf",
                   "[Global]\nName = bench.example\nInfo = bench\nListen = 127.0.0.1\nMotdPhrase = bench\nPorts = " +
                       std::to_string(port_) +
                       "\n[Limits]\nMaxConnectionsIP = 0\nMaxPenaltyTime = 0\nPingTimeout = 3600\n"
                       "[Options]\nDNS = no\nIdent = no\nPAM = no\n");
        // With -n the program stays in the foreground, so the pid of this process is the server's
        // own and its processor time can be measured.
        running_ =
            std::make_unique<process>(std::vector<std::string>{"/usr/sbin/ngircd", "-n", "-f", dir_ / "ngircd.conf"});
        // Ends at the first connection that succeeds, or once the program has exited, so that a
        // failed start is reported without waiting any longer.
        eventually([&] { return !running_->running() || connection::to(port_); });
        if (!running_->running()) throw std::runtime_error("ngircd did not start: " + running_->output());
    }

    room fill() const {
        room theirs{running_->pid(), {}, "PRIVMSG #room :A line of the usual length, finis\r\n"};
        for (int n = 0; n <= listeners; n++) {
            connection& member = theirs.members.emplace_back(connection::to(port_));
            member.send("NICK u" + std::to_string(n) + "\r\nUSER u 0 * :u\r\nJOIN #room\r\n");
        }
        // The joins have all been sent by now, so the server works on them together. Waiting here
        // for each member's own reply ensures that the whole channel is present before the first
        // line is spoken.
        for (connection& member : theirs.members) member.read_until(" 366 ");  // the end of the channel's names
        return theirs;
    }

private:
    const int port_ = free_port();
    scratch_dir dir_;
    std::unique_ptr<process> running_;
};

void compare_lines(const test_server& server) {
    const ngircd yardstick;
    room ours = fill_our_room(server), theirs = yardstick.fill();
    std::vector<load_result> our_rounds, their_rounds;
    for (int round = 0; round < rounds; round++) {
        // The two servers take turns, so that a slow spell of the machine does not fall on one of
        // them alone.
        our_rounds.push_back(say_many(ours));
        their_rounds.push_back(say_many(theirs));
    }
    const load_result we = median_of(our_rounds), they = median_of(their_rounds);
    // per_second holds times here, so the ratio is theirs over ours: 1,000 us for ngIRCd and 800
    // us for Parlevo print as 1.25, and more than 1 means that Parlevo is faster.
    std::printf("a line to %d:  Parlevo %.0f us (cpu %.0f)  ngIRCd %.0f us (cpu %.0f)  speed %.2f of it\n", listeners,
                we.per_second, we.server_us, they.per_second, they.server_us, they.per_second / we.per_second);
}

void compare_polls(const test_server& server) {
    nginx yardstick(server.path("private_key_test.example.pem"), server.path("certificate_test.example.pem"));
    // User 502, who is neither a listener nor the speaker of fill_our_room.
    test_user user(server, many_users_name(listeners + 2));
    user.password = many_users_password;
    if (!user.login()) throw std::runtime_error("nobody can log in");
    const std::string target = "/parlevo?cmd=cmd_chat_refresh&gid=1&chat_from=1&tok=" + user.token;
    const std::string expected = "id=\"next\"";
    // nginx gets the very body that the server has just given for this poll, so both send the same
    // answer.
    yardstick.serve("poll.htm", server.get(target, user.headers()).body);
    std::vector<load_result> our_rounds, their_rounds;
    for (int round = 0; round < rounds; round++) {
        our_rounds.push_back(
            run_load({server.pid(), server.port, false, get_request(target, user.headers()), expected}));
        their_rounds.push_back(run_load({yardstick.pid(), yardstick.port, false, get_request("/poll.htm"), expected}));
    }
    const load_result we = median_of(our_rounds), they = median_of(their_rounds);
    // These are rates, so the ratio is ours over theirs, the other way round than for a line.
    std::printf("an empty poll:  Parlevo %.0f/s (cpu %.1f us)  nginx %.0f/s (cpu %.1f us)  speed %.2f of it\n",
                we.per_second, we.server_us, they.per_second, they.server_us, we.per_second / they.per_second);
}

// The sender owns the group; with the default member and the others it is as large as one can be.
void write_to_a_full_user_group(const std::string& settings) {
    constexpr int users = ugroup_max_members - 1, send_rounds = 3;
    test_server server(settings);
    write_many_users(server.path("users.dat"), users);
    // The length is given because the bytes begin with a zero, at which a C string would end.
    server.write("work/reminders.dat", std::string_view("\0\0\0\1", 4));  // or it is gathered meanwhile
    test_user sender(server, many_users_name(1), desktop_client);
    sender.password = many_users_password;
    if (!server.start() || !sender.login()) throw std::runtime_error("the start failed: " + server.console());
    const auto expect_success = [](const http_reply& reply) {
        if (!reply.body.starts_with("result success")) throw std::runtime_error(reply.body.substr(0, 500));
    };
    constexpr int rows_per_save = 5000;  // a request cannot have a field for each
    // The first save has ugid 0, the later ones name group 1, which is also where the message
    // goes. As last is counted from uid and included, a full save has 5,001 rows: uids 1 to 5001,
    // then from 5002 up to users.
    for (int uid = 1; uid <= users;) {
        form_fields fields{{"ugid", uid == 1 ? "0" : "1"}, {"ugroup_name", "Everybody"}};
        for (const int last = std::min(uid + rows_per_save, users); uid <= last; uid++)
            fields.emplace_back("mv_" + std::to_string(uid),
                                "1:" + std::to_string(uid) + ":010100000:" + many_users_name(uid));
        expect_success(sender.send("cmd_ugroup_save", fields));
    }
    const form_fields message{
        {"to_hid", "1"}, {"to_uid", "1"}, {"to_group", "1"}, {"to_display", "Everybody"}, {"message", "To all"}};
    const waiting_times times =
        measure_waiting(server, send_rounds, [&] { expect_success(sender.send("u_send_message", message)); });
    std::printf("a message to a user group of %d:  answer %.0f ms (cpu %.0f)  slowest other request %.1f ms\n", users,
                times.answer_ms, times.server_ms, times.slowest_other_ms);
}

void leave_after_a_long_evening(const std::string& settings) {
    constexpr int leaving = 300, said = 1500, lines_each = 5;
    test_server server(settings);
    write_many_users(server.path("users.dat"), leaving);
    write_groups(server.dir(), {test_group(1, " Hall", {group_flag::defaultpost})});
    if (!server.start()) throw std::runtime_error("the server did not start: " + server.console());
    std::vector<connection> browsers;
    std::vector<test_user> users;
    for (int uid = 1; uid <= leaving; uid++) {
        // The reference holds until the next emplace_back, which may move the users, so it is not
        // kept beyond this turn of the loop.
        test_user& user = users.emplace_back(server, many_users_name(uid));
        user.password = many_users_password;
        if (!user.login()) throw std::runtime_error(user.name + " cannot log in");
        user.get("cmd=chat_list&gid=1");
    }
    const auto request = [](const std::string& fields, const test_user& user) {
        return post_request("/parlevo", fields + "&gid=1&hid=1&tok=" + user.token,
                            user.headers() + "Connection: keep-alive\r\n");
    };
    connection speaker = connection::to(server.port);
    std::string words;
    // %0A is a line feed in a form field, so one message has five lines, and 1,500 messages make
    // the 7,500.
    for (int line = 0; line < lines_each; line++) words += std::string(120, 'x') + "%0A";
    for (int n = 0; n < said; n++) {
        speaker.send(request("cmd=cmd_chat_say&message=" + words, users[0]));
        // Reading the answer before the next message is sent keeps the messages in step with the
        // server.
        read_reply(speaker);
    }
    // Connected beforehand, so that opening 300 connections is not part of what is measured.
    for (int n = 0; n < leaving; n++) browsers.push_back(connection::to(server.port));
    server.get("/blank.htm");
    // Sends all 300 requests before reading the first reply, so that the leaves pile up at the
    // server.
    const auto leave = [&] {
        for (int n = 0; n < leaving; n++) browsers[n].send(request("cmd=cmd_chat_leave", users[n]));
        for (connection& browser : browsers)
            if (!contains(read_reply(browser).body, "View transcript")) throw std::runtime_error("no transcript");
    };
    const std::future<void> running = std::async(std::launch::async, leave);
    double slowest = 0;
    // Asks at least once, and then again until the other thread is done; wait_for with 0 s just
    // looks and does not wait. The slowest answer counts, since one long pause would vanish in an
    // average.
    do slowest = std::max(slowest, milliseconds_of([&] { server.get("/blank.htm"); }));
    while (running.wait_for(0s) != std::future_status::ready);
    std::printf("%d who leave after %d lines:  slowest other request %.1f ms\n", leaving, said * lines_each, slowest);
}

}  // namespace

int main() try {
    std::signal(SIGPIPE, SIG_IGN);
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    // The two rooms need 1,002 sockets in this process alone, close to the common soft limit of
    // 1,024. The limit is set before the first server starts, because child processes inherit it.
    files.rlim_cur = std::min<rlim_t>(files.rlim_max, 4096);
    setrlimit(RLIMIT_NOFILE, &files);

    const std::string settings = std::string("log_info ") + ini_get_default(setting::log_info) + "\n";  // not flushed
    write_to_a_full_user_group(settings);
    leave_after_a_long_evening(settings);

    test_server server(settings);
    // 500 listeners, the speaker, and the user who polls.
    write_many_users(server.path("users.dat"), listeners + 2);
    write_groups(server.dir(), {test_group(1, " Hall", {group_flag::defaultpost})});
    if (!server.start()) throw std::runtime_error("the server did not start: " + server.console());
    compare_polls(server);
    compare_lines(server);
} catch (const std::exception& failure) {  // caught, so that all servers are stopped
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
