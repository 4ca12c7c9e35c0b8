// What the message pages cost, request by request, in a mailbox of 100 messages and in one of 100,000.
// Aim: the same, within a ratio of 1.5.
#include <csignal>
#include <cstdio>

#include "core/ini.h"
#include "load.h"
#include "support/test_user.h"

namespace {

constexpr int rounds = 5, small_count = 100, large_count = 100'000, sends_per_round = 10;
const std::string text(200, 'x');

void require(bool done, const char* what) {
    if (!done) throw std::runtime_error(what);
}

// Each message that he writes to himself is there twice, as sent and as received.
void write_to_self(test_user& user, int messages) {
    for (int n = 0; n < messages; n += 2)
        require(contains(user.send("u_send_message", {{"to", user.name}, {"message", text}}).body, "Sent to"),
                "a send failed");
}

void compare(const char* what, test_user& small, test_user& large,
             const std::function<load_result(test_user&)>& measure) {
    std::vector<load_result> in_small, in_large;
    for (int round = 0; round < rounds; round++) {
        in_small.push_back(measure(small));
        in_large.push_back(measure(large));
    }
    const double a = median_of(in_small).server_us, b = median_of(in_large).server_us;
    std::printf("%-36s %9.0f %9.0f %6.2f\n", what, a, b, b / a);
}

}  // namespace

int main() try {
    std::signal(SIGPIPE, SIG_IGN);
    test_server server(std::string("log_info ") + ini_get_default(setting::log_info));  // not flushed
    test_user small(server, "ann"), large(server, "bob");
    require(server.start() && small.join() && large.join(), "the server did not start");
    write_to_self(large, large_count);
    write_to_self(small, small_count);

    const auto page = [&](const char* what, const std::string& query) {
        compare(what, small, large, [&](test_user& user) {
            const std::string request = get_request("/parlevo?tok=" + user.token + "&cmd=" + query);
            return run_load({server.pid(), server.port, false, request, "id=\"rows\"", 1, 300ms});
        });
    };
    std::printf("%-36s %9s %9s %6s\n", "server microseconds, in a mailbox of", "100", "100,000", "ratio");
    page("the list", "read_old_messages");
    page("the list of new messages", "read_old_messages&page_type=0");
    page("the list of drafts, which is empty", "read_old_messages&page_type=4");
    page("a message beside the list", "show_msg&mid=51");
    page("the composer beside the list", "send_message_to");
    compare("sending", small, large, [&](test_user& user) {  // few, or the small one would not stay small
        const double before = processor_seconds(server.pid());
        write_to_self(user, 2 * sends_per_round);
        return load_result{0, (processor_seconds(server.pid()) - before) * 1e6 / sends_per_round};
    });
    page("a search that finds nothing", "read_old_messages&message_search=absent");
} catch (const std::exception& failure) {
    std::printf("FAILED: %s\n", failure.what());
    return 1;
}
