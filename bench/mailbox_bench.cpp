// What the message pages cost, request by request, in a mailbox of 100 messages and in one of 100,000.
// Aim: the same, within a ratio of 1.5; and what has to go through the whole mailbox holds up nobody else.
#include <csignal>
#include <cstdio>
#include <future>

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
    // Steps by two because one send makes two messages: 100 messages take 50 sends.
    for (int n = 0; n < messages; n += 2)
        require(contains(user.send("u_send_message", {{"to", user.name}, {"message", text}}).body, "Sent to"),
                "a send failed");
}

// Takes turns between the mailboxes and compares medians of the server's processor time per
// request. The rate is ignored, so a measure may leave it 0.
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

// Runs the work on a second thread while this one keeps fetching a tiny page. The longest fetch
// shows how long the work held up somebody else; a server that did it all in one go would show
// nearly the full time there.
void beside_others(const char* what, const test_server& server, const std::function<void()>& work) {
    using clock = std::chrono::steady_clock;
    const auto ms_since = [](clock::time_point start) {
        return std::chrono::duration<double, std::milli>(clock::now() - start).count();
    };
    const clock::time_point start = clock::now();
    std::future<void> working = std::async(std::launch::async, work);
    double longest_ms = 0;
    // The wait is also the pause between two fetches. A fetch begun just before the work ends is
    // still finished and counts in both figures.
    while (working.wait_for(1ms) != std::future_status::ready) {
        const clock::time_point asked = clock::now();
        server.get("/blank.htm");
        longest_ms = std::max(longest_ms, ms_since(asked));
    }
    // Rethrows what the work threw, which would otherwise be lost.
    working.get();
    std::printf("%-36s %9.0f %9.1f\n", what, ms_since(start), longest_ms);
}

// The ids of a mailbox in portions that one request can name.
void change_all(test_user& user, const char* command, const form_fields& more = {}) {
    // Covers ids 1 to 100,000 in 20 requests, the last from 95,001. The portion size stands here
    // and in the inner loop, and both must agree.
    for (int first = 1; first <= large_count; first += 5000) {
        form_fields fields = more;
        std::string& mids = fields.emplace_back("mid", "").second;
        for (int mid = first; mid < first + 5000; mid++) mids += std::to_string(mid) + ",";
        user.send(command, fields);
    }
}

}  // namespace

int main() try {
    std::signal(SIGPIPE, SIG_IGN);
    test_server server(std::string("log_info ") + ini_get_default(setting::log_info));  // not flushed
    test_user small(server, "ann"), large(server, "bob");
    require(server.start() && small.join() && large.join(), "the server did not start");
    // Must come before the measurements: the pages opened below name message 51, so even the small
    // mailbox has to be filled.
    write_to_self(large, large_count);
    write_to_self(small, small_count);

    const auto page = [&](const char* what, const std::string& query) {
        compare(what, small, large, [&](test_user& user) {
            const std::string request = get_request("/parlevo?tok=" + user.token + "&cmd=" + query, user.headers());
            // One client for 300 ms, so the five rounds on two mailboxes take about 3 s a page. A
            // reply without the list's rows ends the benchmark, so an error page cannot pass for a
            // fast one.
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
        // Twenty messages are ten sends, and the cost is divided by sends. The five rounds add 100
        // messages, so the small mailbox ends at about 200.
        write_to_self(user, 2 * sends_per_round);
        return load_result{0, (processor_seconds(server.pid()) - before) * 1e6 / sends_per_round};
    });
    page("a message beside a vain search", "show_msg&mid=51&message_search=absent");

    const auto whole = [&](const char* what, const std::string& query) {
        beside_others(what, server, [&] { large.get("cmd=" + query); });
    };
    std::printf("\n%-36s %9s %9s\n", "milliseconds, with 100,000 messages", "in all", "others");
    whole("a search that finds nothing", "read_old_messages&message_search=absent");
    whole("the last page of the list", "read_old_messages&page=100000");
    whole("deleting all attachments", "del_all_msg_attachments");
    // Fills the folder that the next step deletes. That step names it by number, so it relies on
    // this new folder getting 10.
    change_all(large, "cmd_move_messages", {{"new_folder", "All"}});
    whole("deleting their folder", "delete_folder&folder=10");
    // Has to precede the last measurement, which would otherwise find little to empty.
    change_all(large, "cmd_trash_msgs");
    whole("emptying the trash", "cmd_empty_trash");
} catch (const std::exception& failure) {
    std::printf("FAILED: %s\n", failure.what());
    return 1;
}
