// What a million users cost beside a thousand.
// Aims: ready within 6 s, at most 1,200 bytes for each, and no request more than 1.5 times as dear.
// A search by a part of a name answers within 200 ms, and other requests are served while it runs.
#include <cstdio>
#include <functional>
#include <random>

#include "load.h"
#include "many_users.h"
#include "support/test_user.h"
#include "waiting.h"

namespace {

using namespace std::string_view_literals;

constexpr int few = 1000, many = 1'000'000;
constexpr int rounds = 7, requests_in_a_round = 300;
constexpr const char* settings = "log_debug off\nlog_info off\nlog_tcp_info off\nlog_tcp_data off\nlog_actions off\n";

long resident_bytes(pid_t pid) {
    return 1024 * std::stol(match_of(read_file("/proc/" + std::to_string(pid) + "/status"), "^VmRSS:(.*)").value());
}

void expect(bool done, const char* what) {
    if (!done) throw std::runtime_error(std::string(what) + " failed");
}

// A running server with that many users.
struct site {
    explicit site(int user_count) : users(user_count) {
        write_many_users(server.path("users.dat"), users);
        // A site that has grown to this size has its list of reminders. Without one the server gathers it from all
        // stores in the background, and that work would be counted as the requests'.
        server.write("work/reminders.dat", "\0\0\0\1"sv);
        const auto start = std::chrono::steady_clock::now();
        expect(server.start(), "the start");
        ready_s = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        ready_processor_s = processor_seconds(server.pid());
        bytes = resident_bytes(server.pid());
    }

    std::string anybody() { return many_users_name(std::uniform_int_distribution(1, users)(random)); }

    test_user logged_in() {
        test_user user(server, anybody());
        user.password = many_users_password;
        expect(user.login(), "a login");
        return user;
    }

    // The server's processor time for one call.
    load_result cost_of(const std::function<void(int)>& request) {
        const double before = processor_seconds(server.pid());
        for (int n = 0; n < requests_in_a_round; n++) request(n);
        return {.server_us = (processor_seconds(server.pid()) - before) * 1e6 / requests_in_a_round};
    }

    const int users;
    test_server server{settings};
    double ready_s = 0, ready_processor_s = 0;
    long bytes = 0;
    std::mt19937 random;
};

// With a logout, so that the same number of users are online at both sites.
load_result login(site& at) {
    return at.cost_of([&](int) { at.logged_in().logout(); });
}

load_result look_up(site& at) {
    return at.cost_of([&](int) {
        expect(contains(at.server.get("/parlevo?cmd=get_state&user=" + at.anybody()).body, "line"), "a look-up");
    });
}

load_result presence(site& at) {
    std::vector<test_user> online;
    for (int n = 0; n < 10; n++) online.push_back(at.logged_in());
    const load_result cost = at.cost_of([&](int n) {
        const char* state = n / online.size() % 2 ? "2" : "3";
        expect(online[n % online.size()].send("cmd_set_state", {{"state", state}}).status == 200, "a change");
    });
    for (test_user& user : online) user.logout();
    return cost;
}

constexpr struct {
    const char* name;
    load_result (*measure)(site&);
} requests[] = {{"login and logout", login}, {"look-up by name", look_up}, {"change of presence", presence}};

// ---- Searching

constexpr struct {
    const char *text, *what;
} searches[] = {
    {"anna", "a common part"}, {"bel99990", "a rare part"}, {"xavier", "in nobody's name"},
    {"w1", "two letters"},     {"#", "every record read"},  {"ample.exam", "all nearly match"},
};

void print_searches(site& at) {
    test_user searcher = at.logged_in();
    std::printf("\n%-32s %10s %10s %28s\n", "search among 1,000,000", "answer ms", "server ms",
                "slowest other request, ms");
    for (const auto& [text, what] : searches) {
        const auto search = [&] {
            expect(contains(searcher.send("r_search_user", {{"search_text", text}}).body, "search_text"), "a search");
        };
        const waiting_times times = measure_waiting(at.server, rounds, search);
        std::printf("%-12s %-19s %10.1f %10.1f %28.1f\n", text, what, times.answer_ms, times.server_ms,
                    times.slowest_other_ms);
    }
}

}  // namespace

int main() {
    site small(few), large(many);
    std::printf("ready with %d users in %.2f s, with %d in %.2f s (%.2f s of processor time)\n", few, small.ready_s,
                many, large.ready_s, large.ready_processor_s);
    std::printf("%ld bytes for each user\n\n", (large.bytes - small.bytes) / (many - few));

    std::printf("%-20s %10s %10s %6s\n", "server us", "1,000", "1,000,000", "ratio");
    for (const auto& [name, measure] : requests) {
        std::vector<load_result> with_few, with_many;
        for (int round = 0; round < rounds; round++) {
            // The same users in every round: a first login makes a directory, which is not what is compared.
            small.random.seed(1);
            large.random.seed(1);
            with_few.push_back(measure(small));
            with_many.push_back(measure(large));
        }
        const double few_us = median_of(with_few).server_us, many_us = median_of(with_many).server_us;
        std::printf("%-20s %10.1f %10.1f %6.2f\n", name, few_us, many_us, many_us / few_us);
    }
    print_searches(large);
}
