// What a request costs in the connection layer: the smallest page, a new connection each time, beside nginx.
// Aims: at least 0.7 of nginx's rate, at most 10 % lost to 700 idle connections, and no work while nobody asks.
#include <csignal>
#include <cstdio>

#include "core/ini.h"
#include "load.h"
#include "nginx.h"
#include "support/test_server.h"

namespace {

constexpr int rounds = 5;
constexpr int idle_count = 700;
constexpr const char* page = "<html></html>";
// The header is needed: idle_connections throws unless each reply says keep-alive.
const std::string kept_request = get_request("/blank.htm", "Connection: keep-alive\r\n");

struct contender {
    pid_t pid;
    int port, ssl_port;
};

// The bystanders are opened before the load starts and live until the return, so they stay
// connected for the whole run. They use the plain port even when TLS is measured. Client count and
// duration stay at the defaults of load: four threads, one second.
load_result measure(const contender& server, bool tls, int idle) {
    std::vector<connection> bystanders = idle_connections(server.port, idle, kept_request);
    return run_load({server.pid, tls ? server.ssl_port : server.port, tls, get_request("/blank.htm"), page});
}

void compare(const contender& parlevo, const contender& yardstick, bool tls) {
    struct row {
        int idle;
        std::vector<load_result> ours, theirs;
    } rows[] = {{0}, {idle_count}};
    // Both servers are measured with 0 and with 700 idle connections in every round, so a slow
    // spell of the machine spreads over all four series.
    for (int round = 0; round < rounds; round++) {
        for (row& each : rows) {
            each.ours.push_back(measure(parlevo, tls, each.idle));
            each.theirs.push_back(measure(yardstick, tls, each.idle));
        }
    }
    for (const row& each : rows) {
        load_result ours = median_of(each.ours), theirs = median_of(each.theirs);
        // The last column divides by rows[0], so the row without idle connections must stay first.
        // It prints 1.00 there, and 0.90 in the second row means that 10 % was lost to them.
        std::printf("%-5s %4d %10.0f %8.1f %10.0f %8.1f %8.2f %9.2f\n", tls ? "TLS" : "plain", each.idle,
                    ours.per_second, ours.server_us, theirs.per_second, theirs.server_us,
                    ours.per_second / theirs.per_second, ours.per_second / median_of(rows[0].ours).per_second);
    }
}

void measure_rest(const contender& server) {
    constexpr auto rest = 5s;
    std::vector<connection> bystanders = idle_connections(server.port, idle_count, kept_request);
    // Read after the connections are open, so that serving them once is not counted. From here,
    // 0.005 s of processor time within the 5 s prints as 0.100 %.
    double before = processor_seconds(server.pid);
    std::this_thread::sleep_for(rest);
    std::printf("at rest with %d idle connections: %.3f %% of a processor\n", idle_count,
                (processor_seconds(server.pid) - before) * 100 / rest.count());
}

}  // namespace

int main() try {
    // Writing to a connection that the other side has closed would otherwise kill this process,
    // and no destructor would stop the servers.
    std::signal(SIGPIPE, SIG_IGN);
    test_server server(std::string("log_info ") + ini_get_default(setting::log_info));  // as installed, not flushed
    if (!server.start()) return 1;
    nginx yardstick(server.path("private_key_test.example.pem"), server.path("certificate_test.example.pem"));
    yardstick.serve("blank.htm", page);

    contender ours{server.pid(), server.port, server.ssl_port};
    std::printf("      idle  Parlevo/s   cpu us    nginx/s   cpu us of nginx of 0 idle\n");
    for (bool tls : {false, true}) compare(ours, {yardstick.pid(), yardstick.port, yardstick.ssl_port}, tls);
    measure_rest(ours);
} catch (const std::exception& failure) {  // caught, so that both servers are stopped
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
