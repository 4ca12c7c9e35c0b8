// The pages of a discussion: beside nginx serving the finished page as a file, and in a large group beside a small one.
// Aims: 0.2 of nginx's rate; at most 1.5 times the cost in the large group; and a filter that matches nothing makes
// no other request wait for more than 20 ms. An argument gives the large group another size.
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "core/ini.h"
#include "nginx.h"
#include "support/test_user.h"
#include "waiting.h"

namespace {

constexpr int rounds = 3;
constexpr int small_count = 1'000, usual_large_count = 1'000'000;
constexpr int newest_threads = 20, replies = 4, batch = 20'000;

void post(test_user& author, int gid, int copies, int reply_to = 0) {
    const form_fields fields{
        {"gid", std::to_string(gid)}, {"num_copies", std::to_string(copies)}, {"item", std::to_string(reply_to)}};
    if (!contains(author.send("cmd_test_post", fields).body, ">OK<"))
        throw std::runtime_error("posting failed: " + author.last.body);
}

void fill(test_user& author, int gid, int count) {
    author.send("r_newgroup", {{"title", "Group " + std::to_string(gid)}, {"defaultpost", "on"}});
    int posted = count - newest_threads * (replies + 1);
    for (int left = posted; left > 0; left -= batch) post(author, gid, std::min(left, batch));
    for (; posted < count; posted += replies + 1) {
        post(author, gid, 1);
        post(author, gid, replies, posted + 1);
    }
}

void compare(const char* title, const test_server& server, nginx& yardstick, test_user& reader,
             const std::string& small, const std::string& large) {
    const std::string body = reader.get(small).body, expected = "Test Posts";
    const auto request = [&](const std::string& query) {
        return get_request("/parlevo?tok=" + reader.token + "&" + query, reader.headers());
    };
    yardstick.serve("page.htm", body);
    std::vector<load_result> in_small, in_large, as_file;
    for (int round = 0; round < rounds; round++) {
        in_small.push_back(run_load({server.pid(), server.port, false, request(small), expected}));
        in_large.push_back(run_load({server.pid(), server.port, false, request(large), expected}));
        as_file.push_back(run_load({yardstick.pid(), yardstick.port, false, get_request("/page.htm"), expected}));
    }
    const load_result ours = median_of(in_small), theirs = median_of(as_file);
    const double large_us = median_of(in_large).server_us;
    std::printf("%-18s %6zu %10.0f %7.1f %8.0f %7.1f %8.2f %9.1f %8.2f\n", title, body.size(), ours.per_second,
                ours.server_us, theirs.per_second, theirs.server_us, ours.per_second / theirs.per_second, large_us,
                large_us / ours.server_us);
}

}  // namespace

int main(int argc, char** argv) try {
    const int large_count = argc > 1 ? std::max(std::atoi(argv[1]), small_count) : usual_large_count;
    std::signal(SIGPIPE, SIG_IGN);
    test_server server("itemspace 10 GB\nlog_discussion off 1MB 2 no-flush\nlog_info " +
                       std::string(ini_get_default(setting::log_info)));
    if (!server.start()) throw std::runtime_error("the server did not start: " + server.console());
    nginx yardstick(server.path("private_key_test.example.pem"), server.path("certificate_test.example.pem"));
    test_user ann(server, "ann"), bob(server, "bob");
    if (!ann.join() || !bob.join()) throw std::runtime_error("nobody can log in");
    fill(ann, 1, small_count);
    fill(ann, 2, large_count);

    std::printf("                    bytes  Parlevo/s  cpu us  nginx/s  cpu us of nginx  large us of small\n");
    for (const std::string layout : {"threaded", "flat"}) {
        bob.send("cmd_save_prefs", {{"is_thread_items", "1"}, {"thread_items", layout == "threaded" ? "on" : ""}});
        compare(("list, " + layout).c_str(), server, yardstick, bob, "cmd=group_items&gid=1", "cmd=group_items&gid=2");
        compare(("article, " + layout).c_str(), server, yardstick, bob,
                "cmd=group_item&gid=1&item=" + std::to_string(small_count),
                "cmd=group_item&gid=2&item=" + std::to_string(large_count));
    }

    const waiting_times search =
        measure_waiting(server, rounds, [&] { bob.get("cmd=group_items&gid=2&search_string=nothing"); });
    std::printf(
        "\nA filter that matches none of %d articles: %.0f ms (%.0f ms of the processor); others wait %.1f ms at most\n",
        large_count, search.answer_ms, search.server_ms, search.slowest_other_ms);
} catch (const std::exception& failure) {  // caught, so that both servers are stopped
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
