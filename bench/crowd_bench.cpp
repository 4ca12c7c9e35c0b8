// How long a visitor waits for the smallest page while others are many, or greedy, and what they make the server keep.
// Run it with `bench/run.sh crowd`. Aims: no second's wait for 60 browsers that ask at once; 200 ms for any request,
// and 130 MB more than before, under all the rest.
#include <sys/resource.h>

#include <csignal>
#include <cstdio>

#include "core/ini.h"
#include "many_users.h"
#include "support/group_fixture.h"
#include "support/test_user.h"
#include "waiting.h"

namespace {

constexpr int browsers = 60, busy_rounds = 20;
constexpr std::chrono::milliseconds busy_time = 50ms, attack_time = 8s;
constexpr size_t packet_bytes = 64 * 1024;
constexpr const char* greedy_address = "127.0.0.2";
const std::string kept = "Connection: keep-alive\r\n";

double percentile(std::vector<double> values, double share) {
    std::ranges::sort(values);
    return values[static_cast<size_t>(share * static_cast<double>(values.size() - 1))];
}

double memory_mb(const test_server& server) {
    const std::string status = read_file("/proc/" + std::to_string(server.pid()) + "/status");
    return std::atof(status.c_str() + status.find("VmRSS:") + 6) / 1024;
}

void report(const char* what, const std::vector<double>& waits_ms, double more_mb) {
    std::printf("%-52s %7zu %8.1f %8.1f %8.1f %8.1f\n", what, waits_ms.size(), percentile(waits_ms, 0.5),
                percentile(waits_ms, 0.99), percentile(waits_ms, 1), more_mb);
}

// The server is stopped for a moment, which is what a long request looks like from outside.
std::string smileys_of(int count) {
    std::string text;
    while (count-- > 0) text += ":)";
    return text;
}

void open_the_same_page(const test_server& server) {
    std::vector<double> waits_ms(browsers * busy_rounds);
    const double before_mb = memory_mb(server);
    for (int round = 0; round < busy_rounds; round++) {
        kill(server.pid(), SIGSTOP);
        std::vector<std::jthread> class_room;
        for (int i = 0; i < browsers; i++)
            class_room.emplace_back(
                [&, i] { waits_ms[round * browsers + i] = milliseconds_of([&] { server.get("/blank.htm"); }); });
        std::this_thread::sleep_for(busy_time);
        kill(server.pid(), SIGCONT);
    }
    report("60 browsers at once, the server busy for 50 ms", waits_ms, memory_mb(server) - before_mb);
}

struct attack {
    const char* what;
    int connections;
    void (*run)(const test_server& server, int number, const std::stop_token& stop);
};

std::string packet_of(const std::function<std::string()>& request, int& count) {
    std::string packet;
    for (count = 0; packet.size() < packet_bytes; count++) packet += request();
    return packet;
}

std::string packet_of_lines(const std::string& line) {
    int count = 0;
    return packet_of([&] { return line + "\r\n"; }, count);
}

void sign_up(const test_server& server, int number, const std::stop_token& stop) {
    int user = 0, count = 0;
    connection peer = connection::to(server.port);
    while (!stop.stop_requested()) {
        peer.send(packet_of(
            [&] {
                return get_request("/parlevo?cmd=r_newuser&user=u" + std::to_string(number) + "x" +
                                       std::to_string(user++) + "&pass=abcdefgh&pass2=abcdefgh",
                                   kept);
            },
            count));
        while (count-- > 0 && !stop.stop_requested()) read_reply(peer);
    }
}

void send_and_leave(const test_server& server, std::string_view requests, const std::stop_token& stop) {
    connection peer = connection::to(server.port, greedy_address);
    peer.send(requests);
    while (!stop.stop_requested()) std::this_thread::sleep_for(10ms);
}

void read_nothing(const test_server& server, int, const std::stop_token& stop) {
    int count = 0;
    send_and_leave(server, packet_of([] { return get_request("/css/parlevo.css", kept); }, count), stop);
}

void leave_a_large_file(const test_server& server, int, const std::stop_token& stop) {
    send_and_leave(server, get_request("/files/im_setup.exe", kept), stop);
}

void ask_for_slow_pages(const test_server& server, const std::string& address, const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        connection peer = connection::to(server.port, address.c_str());
        peer.send(get_request("/parlevo?cmd=nothing"));
        while (peer.patience = 100ms, peer.read(1).empty() && !peer.ended() && !stop.stop_requested()) continue;
    }
}

void ask_from_one_address(const test_server& server, int, const std::stop_token& stop) {
    ask_for_slow_pages(server, greedy_address, stop);
}

void ask_from_ten_addresses(const test_server& server, int number, const std::stop_token& stop) {
    ask_for_slow_pages(server, "127.0.0." + std::to_string(2 + number % 10), stop);
}

void leave_a_large_page(const test_server& server, int, const std::stop_token& stop) {
    send_and_leave(server, get_request("/help/large.htm", kept), stop);
}

void listen_to_nothing(const test_server& server, int number, const std::stop_token& stop) {
    test_user user(server, many_users_name(number + 1), desktop_client);
    user.password = many_users_password;
    user.address = greedy_address;
    if (!user.login()) throw std::runtime_error(user.name + " cannot log in");
    const auto request = [&](const std::string& fields) {
        return post_request("/parlevo", fields + "&gid=1&v1=2.9e&tok=" + user.token, kept);
    };
    if (number > 0) return send_and_leave(server, request("cmd=cmd_changes&zelvik_listen=true"), stop);
    const std::string line = request("cmd=cmd_chat_say&is_chat_listening=1&message=" + std::string(4000, 'x'));
    connection speaker = connection::to(server.port, greedy_address);
    while (!stop.stop_requested()) {
        speaker.send(line);
        read_reply(speaker);
    }
}

void take_all_places(const test_server& server, int, const std::stop_token& stop) {
    std::vector<connection> idle;
    while (!stop.stop_requested()) {
        if (idle.size() < 950)
            idle.push_back(connection::to(server.port, greedy_address));
        else
            std::this_thread::sleep_for(10ms);
    }
}

void greet(const test_server& server, int, const std::stop_token& stop) {
    while (!stop.stop_requested()) connection::tls_to(server.ssl_port);
}

void renew_keys(const test_server& server, int, const std::stop_token& stop) {
    connection peer = connection::tls_to(server.ssl_port);
    while (!stop.stop_requested() && peer.renew_tls_keys()) continue;
}

// Each head is nearly complete; then the last bytes of all come at once.
void send_large_heads(const test_server& server, int, const std::stop_token& stop) {
    const std::string head = get_request("/blank.htm", packet_of_lines("User-Agent: " + std::string(4000, 'w')));
    while (!stop.stop_requested()) {
        std::vector<connection> peers;
        for (int i = 0; i < 300; i++) {
            peers.push_back(connection::to(server.port, greedy_address));
            peers.back().send(std::string_view(head).substr(0, head.size() - 1));
        }
        for (connection& peer : peers) peer.send("\n");
        for (connection& peer : peers) peer.read_all();
    }
}

void show_many_smileys(const test_server& server, int number, const std::stop_token& stop) {
    test_user user(server, many_users_name(number + 1));
    user.password = many_users_password;
    user.address = "127.0.1." + std::to_string(number + 1);
    if (!user.login()) throw std::runtime_error(user.name + " cannot log in");
    while (!stop.stop_requested()) user.get("cmd=cmd_thread_items&gid=2&thread_item=1");
}

const int jabber_port = free_port();

// Each claim to be a domain is to be checked by calling that domain.
void claim_domains(const test_server&, int number, const std::stop_token& stop) {
    int count = 0;
    const std::string claim = "<db:result from='127.0.1." + std::to_string(number) +
                              "' to='im.test'>K</db:result><iq/><db:result type='valid'/>";
    const std::string packet = packet_of([&] { return claim; }, count);
    while (!stop.stop_requested()) {
        connection peer = connection::to(jabber_port);
        peer.send("<stream:stream xmlns='jabber:server' xmlns:db='jabber:server:dialback'>" + packet);
        peer.read_all();
    }
}

constexpr attack attacks[] = {
    {"100 slow pages at a time, for one address", 100, ask_from_one_address},
    {"100 slow pages at a time, for ten addresses", 100, ask_from_ten_addresses},
    {"100 connections that do not read a page of 9 MB", 100, leave_a_large_page},
    {"100 clients that listen to a room and read nothing", 100, listen_to_nothing},
    {"950 idle connections of one address", 1, take_all_places},
    {"40 connections with 64 KB of sign-ups each", 40, sign_up},
    {"100 connections that do not read their replies", 100, read_nothing},
    {"100 connections that do not read a file of 4 MB", 100, leave_a_large_file},
    {"200 that greet us over SSL, again and again", 200, greet},
    {"100 Jabber servers with 64 KB of false claims each", 100, claim_domains},
    {"8 that only ask for new SSL keys", 8, renew_keys},
    {"300 request heads of 64 KB that end at once", 1, send_large_heads},
    {"100 addresses that read 100,000 smileys", 100, show_many_smileys},
};

void endure(const test_server& server, const attack& attack) {
    const double before_mb = memory_mb(server);
    double most_mb = before_mb;
    std::vector<std::jthread> attackers;
    for (int i = 0; i < attack.connections; i++)
        attackers.emplace_back([&, i](const std::stop_token& stop) { attack.run(server, i, stop); });
    std::vector<double> waits_ms;
    for (const auto end = std::chrono::steady_clock::now() + attack_time; std::chrono::steady_clock::now() < end;) {
        waits_ms.push_back(milliseconds_of([&] { server.get("/blank.htm"); }));
        most_mb = std::max(most_mb, memory_mb(server));
        std::this_thread::sleep_for(5ms);
    }
    for (std::jthread& attacker : attackers) attacker.request_stop();
    attackers.clear();
    report(attack.what, waits_ms, most_mb - before_mb);
}

}  // namespace

int main() try {
    std::signal(SIGPIPE, SIG_IGN);
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = std::min<rlim_t>(files.rlim_max, 4096);
    setrlimit(RLIMIT_NOFILE, &files);

    test_server server(std::string("log_info ") + ini_get_default(setting::log_info) +
                       "\njabber_gateways_enabled true\njabber_domain im.test\njabber_server_port " +
                       std::to_string(jabber_port));
    server.write("im_setup.exe", std::string(4'000'000, 'x'));
    server.write("help/large.htm", std::string(9'000'000, 'x'));
    // An unknown command gets this page, which takes some 80 ms.
    std::string nothing, slow;
    for (int i = 0; i < 600'000; i++) nothing += "||nothing||\\\n";
    for (int i = 0; i < 5; i++) slow += "||include||nothing.htm||\\\n";
    server.write("tpl/nothing.htm", nothing);
    server.write("tpl/request_error.htm", slow);
    write_many_users(server.path("users.dat"), 100);
    write_groups(server.dir(), {test_group(1, " Hall", {group_flag::defaultpost}),
                                test_group(2, "Faces", {group_flag::isgroup, group_flag::defaultpost})});
    if (!server.start()) return 1;
    test_user author(server, many_users_name(1));
    author.password = many_users_password;
    if (!author.login()) return 1;
    for (const char* thread : {"0", "1"})
        author.send("r_post", {{"gid", "2"}, {"item", thread}, {"subject", "Hi"}, {"message", smileys_of(49'900)}});
    std::printf("%-52s %7s %8s %8s %8s %8s\n", "", "asked", "median", "99 %", "longest", "more MB");
    open_the_same_page(server);
    for (const char* page : {"/help/large.htm", "/parlevo?cmd=nothing"})
        server.get(page);  // once read, they stay in memory
    for (const attack& each : attacks) endure(server, each);
} catch (const std::exception& failure) {  // caught, so that the server is stopped
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
