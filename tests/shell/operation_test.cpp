// The server at work, with users, messages and mail: what the start, the reload, the daily jobs and the alerts do then.
#include <unistd.h>

#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "messages/message_site.h"
#include "support/test_relay.h"

namespace {

constexpr long mb = 1024 * 1024;

bool is_sent(test_user& from, const std::string& to, const std::string& text) {
    return contains(write_to(from, to, text), "Sent to");
}

// The ids are separated by single blanks, so three ids hold two of them: 2 + 1 = 3. The empty list
// needs its own case, or it would count as one.
int messages_listed(test_user& user) {
    const std::string ids = listed(user);
    return ids.empty() ? 0 : count_of(ids, " ") + 1;
}

}  // namespace

TEST(Operation, AFirstStartSaysWhereToGoOnAndNothingFromThereToTheStopIsAnError) {
    message_site site("log_info on 10MB 2 no-flush\nlanguages English,Español(Spanish),Deutsch(German)");
    const test_server& server = site.server;
    const std::string console = server.tool({}).output;
    EXPECT_HAS(console, "please go to\n http://test.example:" + std::to_string(server.port) + "/");
    EXPECT_HAS(console, "\n https://test.example:" + std::to_string(server.ssl_port) + "/");
    EXPECT_EQ(match_of(console, "^.*(ERROR|WARNING|Could not|Can't|Failed).*$"), std::nullopt);

    // The first call returned when the server had detached; joining has to wait until it is ready.
    ASSERT_TRUE(eventually([&] { return server.exists("work/parlevo.active"); }));
    ASSERT_TRUE(site.ann.join() && site.bob.join() && site.cid.join());
    // Held open until the end of the test, so the stop also has to deal with a connection that is
    // still listening.
    const connection listening = site.cid.listen();
    EXPECT_TRUE(is_sent(site.ann, "bob", "Hello") && is_sent(site.bob, "cid", "Hello"));
    EXPECT_HAS(server.tool({"-stop"}).output, "Parlevo has stopped");
    EXPECT_TRUE(server.wait_for("log/info.log", "All memory correctly freed"));
    EXPECT_HAS(server.read("log/info.log"), "All files correctly closed");
    EXPECT_EQ(match_of(server.read("log/warning.log"), "^.*(ERROR|WARNING).*$"), std::nullopt);

    // By now there are users, so the hint for a first start must not come again.
    EXPECT_LACKS(server.tool({}).output, "please go to");
}

TEST(Operation, ReloadsUnderLoadLoseNoRequestSessionOrMessage) {
    message_site site;
    ASSERT_TRUE(site.start());
    const test_server& server = site.server;
    connection kept = connection::tls_to(server.ssl_port);

    std::atomic<bool> done = false;
    // Plain integers will do, because the main thread reads them only after the join.
    int sent = 0, failures = 0;
    std::thread load([&] {
        while (!done) {
            // The same TLS connection is used in each round, so a reload that closed it would show
            // up as a failure.
            kept.send(get_request("/blank.htm", "Connection: keep-alive\r\n"));
            failures += read_reply(kept).status != 200;
            failures += !is_sent(site.bob, "cid", "Number " + std::to_string(++sent));
        }
    });
    server.set("languages Deutsch(German),English\nextra_ports " + std::to_string(free_port()));
    // Expectations and not assertions until the join: leaving the test early would destroy a
    // running thread and end the whole program.
    EXPECT_TRUE(server.reload());
    server.tool({"-fast_reload"});
    for (const char* command : {"cmd_set_ini_languages-English", "cmd_recreate_private_key", "cmd_daily_now"})
        EXPECT_HAS(server.command(command), "+OK");
    done = true;
    load.join();

    EXPECT_EQ(failures, 0);
    // Equal numbers mean that no message was lost and none was delivered twice.
    EXPECT_EQ(count_of(server.read("log/actions.log"), "Deliver to: cid"), sent);
    EXPECT_EQ(site.server.stop(), 0);
    EXPECT_EQ(match_of(server.read("log/error.log"), "^.*ERROR.*$"), std::nullopt);
}

TEST(Operation, TheDailyJobsWorkThroughThousandsOfUsersBetweenRequests) {
    constexpr int users = 3000;
    test_server server("ops_on_startup true\ndelete_accounts_never_used 2 days\ndelete_accounts_force true");
    std::string table;
    for (int uid = 2; uid <= users; uid++) {
        // Every hundredth id from 100 to 3000, which makes 30 users for the jobs to delete.
        const bool is_unused = uid % 100 == 0;
        const std::string record = "v:4|h:1|u:" + std::to_string(uid) + "|0:user" + std::to_string(uid) + "|";
        // Two records for each user, of which the later one counts. The daily jobs must drop the
        // outdated first one from the file.
        table += record + "4:Outdated|s:1|\n" + record + (is_unused ? "3=1000|14=1000|g:8|" : "") + "s:1|\n";
    }
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.create());
    ASSERT_EQ(server.stop(), 0);
    // Appended while the server is down and behind the records it wrote for ann, who has id 1; the
    // table therefore begins with 2.
    append_file(server.path("users.dat"), table);

    ASSERT_TRUE(server.start() && ann.login());
    ASSERT_TRUE(server.wait_for("log/info.log", "Finished background operations", 90s));
    // 3000 less the 30 unused accounts leaves 2970.
    EXPECT_HAS(ann.send("cmd_list_users").body, "There are " + std::to_string(users - users / 100) + " users");
    EXPECT_EQ(count_of(server.read("users.dat"), "Outdated"), 0);
    EXPECT_HAS(server.command("cmd_get_uid_user2999"), "user-id=2999");
}

TEST(Operation, ADiskThatFillsWhileNobodyWritesIsToldByMessageAndMail) {
    const test_relay relay;
    test_server server(relay.settings() + "manager boss@y.test\nemail_from robot@test.example", 100 * 1024);
    if (!server.disk().mounted()) GTEST_SKIP() << "this machine allows no mounts";
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(server.start() && ann.join() && bob.join());
    for (int second = 0; second < 2; second++) server.command("uptime");  // the guard has come to rest

    // Leaves 24.5 MB, just below the minimum of 25 MB, so messages are refused. The 34 MB further
    // down are enough to send again but still bring a warning.
    server.disk().fill(24 * mb + mb / 2);
    EXPECT_FALSE(is_sent(bob, "ann", "One"));
    EXPECT_FALSE(is_sent(bob, "ann", "Two"));
    EXPECT_EQ(relay.wait_for("dropped below minimum of 25 MB").header("Subject"), "Error on your Parlevo server");
    // This one is the alert itself; neither refused message was stored.
    EXPECT_EQ(messages_listed(ann), 1);

    server.disk().fill(34 * mb);
    EXPECT_TRUE(is_sent(bob, "ann", "Three"));
    EXPECT_EQ(relay.wait_for("Free disk space is currently").header("Subject"), "Warning for your Parlevo server");
    // The alert, bob's third message and the warning.
    EXPECT_EQ(messages_listed(ann), 3);
    // One mail for each of the two states, although two messages were refused in the first.
    EXPECT_EQ(relay.mails().size(), 2u);
}

TEST(Operation, UsersKeepTheirMessagesAndIdsThroughANewHostIdAndLostCounters) {
    message_site site;
    ASSERT_TRUE(site.start());
    test_server& server = site.server;
    ASSERT_TRUE(is_sent(site.ann, "bob", "Before"));
    // Changed while messages for host id 1 exist; bob must still find his under the new id after
    // the restart.
    EXPECT_HAS(server.command("cmd_set_ini_hid-12"), "+OK");
    ASSERT_EQ(server.stop(), 0);

    ASSERT_TRUE(server.start() && site.bob.login());
    EXPECT_EQ(site.bob.hid, 12);
    const std::string message = opened(site.bob, std::stoi(listed(site.bob)));
    EXPECT_HAS(message, "Before");
    EXPECT_TRUE(is_sent(site.bob, "ann", "After"));
    ASSERT_EQ(server.stop(), 0);

    // Cuts both the counters and their backup to 1000 of 2004 bytes, so neither can be used and
    // the ids must be found in other data.
    for (const char* counters : {"work/vars.dat", "work/vars.dat2"})
        ASSERT_EQ(truncate(server.path(counters).c_str(), 1000), 0);
    test_user dan(server, "dan");
    ASSERT_TRUE(server.start() && dan.join());
    // ann, bob and cid have the ids 1 to 3, so a count that began anew would have given dan an id
    // in use.
    EXPECT_EQ(std::pair(dan.hid, dan.uid), std::pair(12, 4));
}

TEST(Operation, ANewSiteStartsOnVolumesOfTheirOwn) {
    test_server server;
    // A new volume may bring its own lost+found. The 12 in it looks like a mailbox number but must
    // not be taken for a trace of earlier users.
    for (const char* volume : {"users", "items"}) server.write(std::string(volume) + "/lost+found/12/file", "");
    EXPECT_TRUE(server.start()) << server.console();
}

TEST(Operation, AfterHalfARestoreNobodyBecomesTheAdministratorOrGetsAnOldMailbox) {
    test_server server;
    // What remains of the old site: a mailbox of user 12 and an item of group 107, without the
    // files that list users and groups.
    server.write("users/u0/12/msg.sum", "");
    server.write("items/high/g0/g1/107/intro.dat", "");
    EXPECT_HAS(server.tool({}).output, "users.dat is missing, though there were users");
    // First a file with nothing but its head, then one whose records cannot be read. Both must be
    // refused like the missing file.
    for (const char* lost : {"100\n", "100\n#:4|h:1|u:1|0:ann|s:1|\nrubbish\n"}) {
        server.write("users.dat", lost);
        EXPECT_HAS(server.tool({}).output, "users.dat is without its users");
    }
    server.write("users.dat", "");
    ASSERT_TRUE(server.start());
    EXPECT_HAS(server.console(), "groups.dat is missing, though there were groups");
    // Bytes 8 to 11 hold the number in big-endian order, and 0x6b is 107, the group found on the
    // disk. The length 4 is needed because the literal begins with zero bytes.
    EXPECT_EQ(server.read("work/vars.dat").substr(8, 4), std::string("\0\0\0\x6b", 4)) << "the last group's id";
    ASSERT_EQ(server.stop(), 0);
    ASSERT_TRUE(server.start({"-set", "ops_on_startup", "true"})) << "an empty file is meant so, until a user comes";
    EXPECT_HAS(server.command("cmd_set_user_ann-open"), "+OK");
    // One more than the 12 of the mailbox left behind, so ann gets neither that mailbox nor id 1.
    EXPECT_HAS(server.command("cmd_get_uid_ann"), "user-id=13");
    EXPECT_TRUE(server.read("users.dat").starts_with("100\nv:4|h:1|u:13|")) << server.read("users.dat");
}
