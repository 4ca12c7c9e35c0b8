// The groups in the running server: what other servers ask, the report, and the administrator's own programs.
#include <gtest/gtest.h>
#include <signal.h>

#include "support/group_fixture.h"
#include "support/test_user.h"

namespace {

using enum group_flag;

// Speaks to the server as host 2, the one that hosts_dat() describes. A test that calls this has
// to write hosts.dat first.
http_reply host_command(const test_server& server, const std::string& name, form_fields fields) {
    fields.insert(fields.begin(), {{"cmd", "host_cmd"}, {"host_cmd", name}, {"host_id", "2"}});
    return server.post(fields);
}

// The address is this machine, so what the server sends to host 2 arrives at the test's listener
// on that port. Tests that expect no such call pass port 1.
std::string hosts_dat(int port) {
    return "2 far.example 127.0.0.1 " + std::to_string(port) + " /parlevo\n";
}

// The body of the next host command that the server sends, which is answered.
std::string next_command(listener& peer) {
    // Waits until the server connects, so call it only after something that makes the server send.
    connection call = peer.accept();
    const std::string head = call.read_until("\r\n\r\n");
    // The body has no end mark, so its length must come from the header. Without that header
    // nothing is read and the result is empty.
    std::string body = call.read(std::stoul(match_of(head, "Content-[Ll]ength: ([0-9]+)").value_or("0")));
    // The length of 6 counts "1 OK" and its line end.
    call.send("HTTP/1.0 200 OK\r\nContent-Length: 6\r\n\r\n1 OK\r\n");
    // Undoes the escape for the underscore alone, so that command names can be searched for as
    // they are written. Other escapes stay.
    return str_replace(body, "%5F", "_");
}

TEST(GroupServer, AnotherServersUserJoinsOnlyWhatHeMayRead) {
    listener peer;
    test_server server;
    server.write("hosts.dat", hosts_dat(peer.port()));
    write_groups(server.dir(), {test_group(1, " Public"), test_group(2, " Private", {isgroup, isprivate}),
                                test_group(3, " Invited", {isgroup, isprivate})});
    // The user 2:9 is already in the private group 3 but not in the private group 2, which makes
    // the difference between the two below.
    write_members(server.dir(), 3, {{.hid = 2, .uid = 9, .can_post = true, .subscribed = true}});
    ASSERT_TRUE(server.start());
    const auto join = [&](int gid, const char* name = "remote_member_default2") {
        return host_command(server, name,
                            {{"uid", "9"},
                             {"gid", std::to_string(gid)},
                             {"display", "Eve"},
                             {"email", "eve@example.org"},
                             {"sendmail", "1"},
                             {"send_im", "0"},
                             {"auto_open", "0"},
                             {"delete_it", "0"}})
            .body;
    };
    // The answer is the same for a public group, a private one and one that does not exist, so it
    // tells the other server nothing; the files show what really happened. Group 1 is asked twice
    // to show that no second record is made.
    for (const int gid : {1, 1, 2, 3, 44}) EXPECT_EQ(join(gid), "1 OK\r\n");

    member_struct eve{
        .hid = 2, .uid = 9, .display = "Eve", .email = "eve@example.org", .subscribed = true, .sendmail = true};
    EXPECT_EQ(server.read("items/1/members.dat"), record_head({728}) + member_encode(eve));
    // In group 3 the old record took the new name, address and choices but kept its right to post,
    // which the request does not carry.
    eve.can_post = true;
    EXPECT_EQ(server.read("items/3/members.dat"), record_head({728}) + member_encode(eve));
    EXPECT_FALSE(server.exists("items/2") || server.exists("items/44"));

    // Under this name the reply is empty, and the result follows as a host command of the server's
    // own, which the listener receives.
    EXPECT_EQ(join(1, "remote_member_default"), "");
    const std::string answer = next_command(peer);
    EXPECT_TRUE(contains(answer, "remote_member_default_ok") && contains(answer, "gid=1&uid=9")) << answer;
}

TEST(GroupServer, ASubscriptionComesFromTheGroupsServerAndItsEndGoesThere) {
    listener peer;
    test_server server;
    server.write("hosts.dat", hosts_dat(peer.port()));
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.join() && bob.join());
    // User 77 does not exist. He gets the same answer as Bob, and no directory is made for him.
    for (const char* uid : {"2", "77"})
        EXPECT_EQ(host_command(server, "remote_subscribe2",
                               {{"gid", "5"}, {"uid", uid}, {"send_im", "1"}, {"last_item", "12"}})
                      .body,
                  "1 OK\r\n");
    // After the head come nine numbers for one subscription, among them host 2, group 5 and the
    // last item 12. The lowest byte of 0x00010001 comes from send_im.
    EXPECT_EQ(server.read("users/u0/2/sub.dat"), record_head({100, 0, 2, 5, 12, 0, 0, 0, 0x00010001, 0}));
    EXPECT_FALSE(server.exists("users/u0/77"));

    // Deleting Bob must also end his membership in group 5 of host 2, so the server reports it
    // there with delete_it=1.
    ann.send("r_delete_user", {{"hid", "1"}, {"uid", "2"}});
    const std::string told = next_command(peer);
    EXPECT_TRUE(contains(told, "remote_member_default2")) << told;
    EXPECT_TRUE(match_of(told, "uid=2&gid=5&display=[Bb]ob&email=[^&]*&sendmail=0&send_im=0&auto_open=0&delete_it=1"))
        << told;
}

TEST(GroupServer, AnotherServerSubscribesNobodyWithoutLimit) {
    test_server server;
    server.write("hosts.dat", hosts_dat(1));
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    // Builds a file with 999 subscriptions, one below the limit, which saves making them one by
    // one through the server.
    std::string subs = record_head({100});
    for (int gid = 1; gid <= 999; gid++) subs += record_head({0, 2, gid, 0, 0, 0, 0, 0x00010000, 0});
    server.write("users/u0/1/sub.dat", subs);
    ann.logout();
    const auto subscribe = [&](const char* gid) {
        return host_command(server, "remote_subscribe2", {{"gid", gid}, {"uid", "1"}, {"last_item", "5"}}).body;
    };
    // Group 1000 fills the last place. Group 7 is already in the list, so it is changed in place
    // and must be accepted although the list is now full.
    for (const char* gid : {"1000", "7"}) EXPECT_EQ(subscribe(gid), "1 OK\r\n") << gid;
    EXPECT_TRUE(subscribe("1001").starts_with("0 "));
    // A thousand records of 36 bytes behind the head of 4 bytes: 36004. Neither the repeated group
    // 7 nor the refused 1001 has added one.
    EXPECT_EQ(server.read("users/u0/1/sub.dat").size(), 4 + 1000 * 36u);
}

TEST(GroupServer, OnALowDiskAnotherServerChangesAndEndsWhatIsThereAndAddsNothing) {
    test_server server;
    server.write("hosts.dat", hosts_dat(1));
    write_groups(server.dir(), {test_group(1, " Public")});
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    // Sends the same change through three commands. The number n is the user in the first and the
    // group in the other two, so one call covers members.dat, sub.dat and ugroups.dat.
    const auto all_say = [&](const std::string& n, const form_fields& change, const std::string& answer) {
        const std::pair<const char*, form_fields> commands[] = {
            {"remote_member_default2", {{"gid", "1"}, {"uid", n}, {"display", "Eve"}}},
            {"remote_subscribe2", {{"gid", n}, {"uid", "1"}, {"last_item", "5"}}},
            {"umember_sub_set", {{"ugid", n}, {"uid", "1"}, {"name", "Club"}}}};
        for (auto [name, fields] : commands) {
            fields.insert(fields.end(), change.begin(), change.end());
            EXPECT_TRUE(host_command(server, name, fields).body.starts_with(answer)) << name << ' ' << n;
        }
    };
    const form_fields first = {{"flags", "12"}}, changed = {{"flags", "4"}, {"sendmail", "1"}},
                      ended = {{"flags", "0"}, {"delete_it", "1"}};
    all_say("7", first, "1 ");
    // More free space than a disk has, so after the reload the server takes its disk for nearly
    // full.
    server.set("min_free_disk_space 1000000 GB");
    ASSERT_TRUE(server.reload());
    all_say("8", first, "0 ");
    // Ending something that was never there adds nothing, so it succeeds even now.
    all_say("8", ended, "1 ");
    all_say("7", changed, "1 ");
    // The flags went from 12 to 4 in the one line, and nothing of number 8 was stored.
    EXPECT_EQ(server.read("users/u0/1/ugroups.dat"), "100\n2|7|4|0|0|Club\n");
    EXPECT_EQ(server.read("users/u0/1/sub.dat"), record_head({100, 0, 2, 7, 5, 0, 0, 0, 0x01010000, 0}));
    all_say("7", ended, "1 ");
    EXPECT_EQ(server.read("users/u0/1/ugroups.dat"), "100\n");
    // Room for one member, 732 bytes: the end of the membership has not lengthened the file, and
    // user 8 never got a record.
    EXPECT_EQ(server.read("items/1/members.dat").size(), 4 + 728u);
}

TEST(GroupServer, TheReportListsOursAndTheirs) {
    test_server server;
    // The title is cut to 20 letters in the report, its leading space included. Without isgroup
    // this group counts as a chat, hence the 1 under ischat.
    gdat theirs = test_group(7, " A title of more than twenty letters", {isworld}, 2);
    theirs.min = 3, theirs.max = 9, theirs.tot = 6, theirs.users = 2;
    write_groups(server.dir(), {test_group(1, "comp.misc General", {isgroup, isworld}), theirs});
    // Five bytes, yet the report counts 4096, the whole block that they take on the disk.
    server.write("items/1/f_1.dat", "12345");
    ASSERT_TRUE(server.start());
    const std::string heading = "HID   GID   ischat isglobal title                  min     max     tot     users\r\n";
    const std::string report = server.command("cmd_group_status");
    EXPECT_TRUE(contains(report, "Total group file storage 0 mb 4096 bytes of 100 mb (filespace setting) maximum"))
        << report;
    EXPECT_TRUE(contains(
        report, "Current Locally Hosted Group Status:\r\n" + heading +
                    "1     1     0      1        comp.misc General      0       0       0       0      \r\n"
                    "Hosting 1 global groups\r\n\r\nCurrent Remote Global Group Status:\r\n" +
                    heading +
                    "2     7     1      1         A title of more tha   3       9       6       2      \r\n\r\n"))
        << report;
}

TEST(GroupServer, AFileThatCameByNewsIsScannedAndServedToThoseWhoMayReadIt) {
    const int nntp_port = free_port();
    // The scanner is replaced by touch, which leaves a file beside the one it is given. That file
    // proves that the command ran and with which path.
    test_server server("nntp_listen true\nnntp_must_auth false\nnntp_port " + std::to_string(nntp_port) +
                       "\nexternal_viruschecker /usr/bin/touch $FILE$.seen\n");
    write_groups(server.dir(), {test_group(1, "comp.misc General", {isgroup, isnntp, defaultpost})});
    ASSERT_TRUE(server.start());
    connection news = connection::to(nntp_port);
    // The greeting has to be read first, and then the answer to POST, or the later check for 240
    // would look at the wrong line.
    news.read_line();
    news.send("POST\r\n");
    news.read_line();
    news.send("From: eve@example.org\r\nNewsgroups: comp.misc\r\nSubject: Look\r\nMIME-Version: 1.0\r\n"
              "Content-Type: multipart/mixed; boundary=B\r\n\r\n--B\r\nContent-Type: text/plain\r\n\r\nHere\r\n--B\r\n"
              "Content-Type: image/png; name=a.png\r\nContent-Disposition: attachment; filename=a.png\r\n"
              "Content-Transfer-Encoding: base64\r\n\r\nQUJD\r\n--B--\r\n.\r\n");
    ASSERT_EQ(news.read_line().substr(0, 3), "240");
    // The scan need not be finished when the article is accepted, so this waits for its trace.
    EXPECT_TRUE(eventually([&] { return server.exists("items/1/f_1.dat.seen"); }));
    const http_reply file = server.get("/files/1/1/a.png");
    EXPECT_EQ(file.body, "ABC");
    EXPECT_EQ(file.header("Content-Type"), "image/png");
    EXPECT_TRUE(contains(server.get("/files/1/2/a.png").body, "has been deleted"));

    // The records are rewritten while the server is down, and the next start reads them. The four
    // bytes skipped are the head of groups.dat.
    server.stop();
    gdat group = gdat_decode(server.read("groups.dat").substr(4));
    group.flags.set(isprivate);
    write_groups(server.dir(), {group});
    write_members(server.dir(), 1, {{.hid = 1, .uid = 2}});
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob"), carl(server, "carl");
    // The order of joining matters: Bob must be user 2, the one member written above. Ann takes 1
    // and Carl 3.
    ASSERT_TRUE(ann.join() && bob.join() && carl.join());
    EXPECT_TRUE(contains(server.get("/files/1/1/a.png").body, "not available to unauthenticated users"));
    EXPECT_EQ(bob.get("cmd=cmd_read_file&gid=1&fid=1").body, "ABC");
    EXPECT_TRUE(contains(carl.get("cmd=cmd_read_file&gid=1&fid=1").body, "don't have permission"));
}

TEST(ExternalProcess, IsHeardAndGivenUpAfterThreeRestarts) {
    test_server server("external_process /bin/sh -c \"echo hello; echo trouble >&2\"\n");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(server.wait_for("log/error.log", "echo trouble >&2\"] has died 3 times today - giving up"));
    const std::string log = server.read("log/ex_process.log");
    // One start and three restarts make four lines each, and both output streams reach the log.
    // The command line itself holds both words, so this also shows that it is not written to this
    // log.
    EXPECT_EQ(count_of(log, "hello"), 4) << log;
    EXPECT_EQ(count_of(log, "trouble"), 4) << log;
}

TEST(ExternalProcess, FollowsItsSettingAndEndsWithADetachedServer) {
    const auto setting = [](const std::string& name) {
        // The shell writes its own process id and is then replaced by sleep, which keeps that id.
        // So the number in the log belongs to the process that goes on running.
        return "external_process /bin/sh -c \"echo " + name + "=$$; exec /bin/sleep 100\"\n";
    };
    test_server server(setting("first"));
    // Waits until the program has reported itself. Each setting uses a different name because the
    // log still holds the earlier ones.
    const auto pid_of = [&](const std::string& name) {
        EXPECT_TRUE(server.wait_for("log/ex_process.log", name + "="));
        return std::stoi(match_of(server.read("log/ex_process.log"), name + "=([0-9]+)").value_or("0"));
    };
    ASSERT_EQ(server.tool({}).status, 0);
    const pid_t first = pid_of("first");
    // A reload with the same setting must leave the running program alone.
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(process_alive(first));

    server.set(setting("second"));
    ASSERT_TRUE(server.reload());
    const pid_t second = pid_of("second");
    EXPECT_TRUE(!process_alive(first) && process_alive(second));
    server.tool({"-stop"});
    EXPECT_TRUE(eventually([&] { return !process_alive(second); }));

    server.set(setting("third"));
    ASSERT_EQ(server.tool({}).status, 0);
    const pid_t third = pid_of("third");
    const pid_t detached = server.pid_on_file();
    // Needed before the kill: 0 or a negative number would send the signal to a whole group of
    // processes, the test's own among them.
    ASSERT_GT(detached, 0);
    // This signal cannot be caught, so the server has no chance to end its program; the program
    // must go all the same.
    kill(detached, SIGKILL);
    EXPECT_TRUE(eventually([&] { return !process_alive(third); }));
}

}  // namespace
