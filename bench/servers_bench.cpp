// A master with real slaves, all on this machine: how long 50 of them take to join with 100,000 users and how long an
// ordinary request waits meanwhile (aim: 50 ms); how long a change of presence takes to a friend on another slave, with
// 2 slaves and with 50 (aim: 50 ms); and messages to another server against local ones (aim: 0.4 of the rate).
#include <csignal>
#include <cstdio>

#include "load.h"
#include "many_users.h"
#include "support/test_network.h"
#include "support/test_user.h"

namespace {

using clock_type = std::chrono::steady_clock;

// Builds a network of one master and some slaves, lets the slaves join, and then measures on the
// joined network, first with 2 slaves and then with 50. Server 1 is the master and servers from 2
// on are slaves, whose number is also the hid of their users. The steps depend on their order:
// join writes the users and starts the servers, and presence and messages log in users of servers
// 2 and 3, so there must be at least two slaves.
constexpr int users_of_each = 2'000;
constexpr int presence_rounds = 100;
const std::string settings = "user_quota 1000 MB\n";

void require(bool done, const std::string& what) {
    if (!done) throw std::runtime_error("failed: " + what);
}

double ms_since(clock_type::time_point start) {
    return std::chrono::duration<double, std::milli>(clock_type::now() - start).count();
}

// None of them is known to the master yet.
void write_users(const test_server& server, int hid) {
    // The uids 1 to 2,000 are the same on each slave; the hid tells the users apart at the master.
    std::string text = "100\n";
    for (int uid = 1; uid <= users_of_each; uid++) {
        Uinf user = many_users_record(uid);
        user.hid = hid;
        text += uinfo_to_file(user, false) + "          \n";
    }
    server.write("users.dat", text);
}

test_user user_of(const test_server& server, int uid) {
    test_user user(server, many_users_name(uid), desktop_client);
    user.password = many_users_password;
    require(user.login(), "a login");
    return user;
}

// The master is stopped while the slaves start, so that they all find it at the same moment.
void join(test_network& servers, int slaves) {
    test_server& master = servers[1];
    for (int hid = 2; hid <= slaves + 1; hid++) write_users(servers[hid], hid);
    require(master.start(), "starting the master");
    // The master has to be up before it is stopped. While it is stopped it answers nobody, so the
    // slaves come up without being served, and SIGCONT releases them together.
    kill(master.pid(), SIGSTOP);
    for (int hid = 2; hid <= slaves + 1; hid++) require(servers[hid].start(), "starting a slave");
    kill(master.pid(), SIGCONT);

    const auto start = clock_type::now();
    const double processor_before = processor_seconds(master.pid());
    std::vector<double> waits_ms;
    double most_work_ms = 0;  // of the master during one wait; other work on the machine disturbs this less
    // Sends small requests to the master throughout the joining. waits_ms and most_work_ms belong
    // to this thread until it has been joined, so nothing else may touch them before that.
    std::jthread asker([&](const std::stop_token& stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(2ms)) {
            const auto asked = clock_type::now();
            const double before = processor_seconds(master.pid());
            master.get("/blank.htm");
            waits_ms.push_back(ms_since(asked));
            most_work_ms = std::max(most_work_ms, (processor_seconds(master.pid()) - before) * 1000);
        }
    });
    // Counts the user records in the master's own file: 50 slaves must give 50 * 2,000 = 100,000.
    // As it looks about every 100 ms, the time for joining may come out that much too long.
    const auto all_known = [&] {
        std::this_thread::sleep_for(100ms);
        return count_of(master.read("users.dat"), "\nv:") == slaves * users_of_each;
    };
    require(eventually(all_known, 120s), "joining");
    const double took_ms = ms_since(start);
    // Assigning an empty jthread asks the old one to stop and joins it. The lists may be read and
    // sorted after this line, not before.
    asker = {};
    std::ranges::sort(waits_ms);
    const std::string status = read_file("/proc/" + std::to_string(master.pid()) + "/status");
    printf("%d slaves, %d users: joined in %.1f s (the master computed for %.1f s); its memory %d MB; a request waited "
           "%.1f ms in the middle, %.1f ms at most (%.1f ms of the master's work)\n",
           slaves, slaves * users_of_each, took_ms / 1000, processor_seconds(master.pid()) - processor_before,
           std::stoi(*match_of(status, "^VmHWM:[^0-9]*([0-9]+)")) / 1024, waits_ms[waits_ms.size() / 2],
           waits_ms.back(), most_work_ms);
}

void presence(test_network& servers, int slaves) {
    test_user bob = user_of(servers[2], 5), cid = user_of(servers[3], 6);
    bob.send("u_friends_add", {{"hid", "3"}, {"uid", "6"}, {"display", "Cid"}});
    std::vector<double> took_ms;
    for (int round = 0; round < presence_rounds; round++) {
        // Alternates between 3 and 2, so each round is a real change, and the list from the round
        // before cannot pass for the new one.
        const std::string state = round % 2 ? "2" : "3";
        const auto start = clock_type::now();
        cid.send("cmd_set_state", {{"state", state}});
        // Bob asks without a pause until his list shows the new state, so the result includes his
        // last request. A change that takes 10 seconds ends the benchmark.
        while (!contains(bob.send("cmd_friends").body, "friend 3:6:" + state))
            require(ms_since(start) < 10'000, "a change of presence: " + cid.last.body);
        took_ms.push_back(ms_since(start));
    }
    std::ranges::sort(took_ms);
    printf("%d slaves: presence reaches a friend in %.1f ms in the middle, %.1f ms at most\n", slaves,
           took_ms[took_ms.size() / 2], took_ms.back());
}

void messages(test_network& servers) {
    const test_user bob = user_of(servers[2], 5);
    // Bob is on server 2, so hid 2 stays on his own server and hid 3 goes to another slave. Apart
    // from the recipient the requests are the same, so the difference is the way between the
    // servers.
    const auto rate_to = [&](const char* hid, int uid) {
        const form_fields fields = {{"cmd", "u_send_message"},       {"tok", bob.token},
                                    {"v1", desktop_client},          {"to_hid", hid},
                                    {"to_uid", std::to_string(uid)}, {"message", std::string(200, 'x')}};
        return run_load({.server = servers[2].pid(),
                         .port = servers[2].port,
                         .request = post_request("/parlevo", form_text(fields)),
                         .expected = "result success"});
    };
    std::vector<load_result> local, remote;
    for (int round = 0; round < 3; round++) {
        // Each round writes to a different user, 10, 11 and 12, so that one mailbox does not
        // collect the messages of all rounds. Local and remote take turns, so a slow spell of the
        // machine affects both.
        local.push_back(rate_to("2", 10 + round));
        remote.push_back(rate_to("3", 10 + round));
    }
    const double here = median_of(local).per_second, there = median_of(remote).per_second;
    printf("messages a second: %.0f to a local user, %.0f to one of another slave: %.2f\n", here, there, there / here);
}

}  // namespace

int main() {
    for (const int slaves : {2, 50}) {
        // Lives for one turn of the loop, so the small network is gone before the large one is
        // built.
        test_network servers(slaves, settings);
        join(servers, slaves);
        presence(servers, slaves);
        if (slaves == 2) messages(servers);
    }
}
