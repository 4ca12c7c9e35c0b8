// A real master, with the test in the place of its slaves.
#include <thread>

#include "federation/fake_peer.h"
#include "federation/link_groups.h"
#include "support/group_fixture.h"
#include "support/test_user.h"

namespace {

const std::string login_ok = "OK%2C+Login+successful";

gdat world_group(int hid, int gid, const std::string& title) {
    return test_group(gid, title, {group_flag::isgroup, group_flag::isworld}, hid);
}

std::string user_line(int hid, int uid, const std::string& name, int state, const std::string& more = "1=1|") {
    return "v:4|h:" + std::to_string(hid) + "|u:" + std::to_string(uid) + "|0:" + name + "|4:" + name + "|" + more +
           "s:" + std::to_string(state) + "|";
}

class Master : public testing::Test {
protected:
    Master() {
        server.write("slaves.dat", slave_block(2, 8142, 2) + slave_block(3, 8152) + slave_block(4, 80, 0, "127.0.0.4"));
    }

    fake_peer caller(const char* from = "127.0.0.1") { return {connection::to(server.port, from)}; }

    fake_peer slave(int hid, const std::string& version = "2.9e") {
        fake_peer peer = caller();
        EXPECT_EQ(peer.log_in(hid, "pw", version), login_ok);
        peer.all_so_far();
        return peer;
    }

    test_server server{every_log_on + "master_ip 127.0.0.1\nmax_tcp_data_size 2000000"};
};

TEST_F(Master, TheLoginSpeaksItsFormsToTheByte) {
    ASSERT_TRUE(server.start());
    fake_peer peer = caller();
    const std::string request = "cmd=tomaster%5Flogin%5Frequest&thishid=2&master_version_required=1%2E5s&my_version=";
    const std::string answer = "cmd=tomaster%5Flogin%5Fnow&thishid=2&pass=1&pwd=pw";
    EXPECT_TRUE(contains(peer.post(answer), "&status=ERR%2C+login%5Frequest+not+sent%0A&"));
    EXPECT_TRUE(match_of(peer.post(request + "2%2E9e"),
                         "^cmd=toslave%5Flogin%5Fnow&code=[1-9][0-9]*&my_version=" + our_version +
                             "&u_day=[0-9]+&u_hour=[0-9]+&u_min=[0-9]+&u_sec=[0-9]+&\r$"));
    EXPECT_TRUE(match_of(peer.head, "^HTTP/1.0 200 OK\r\nServer: Parlevo [0-9.]+[a-z]\r\nConnection: keep-alive\r\n"));
    EXPECT_EQ(peer.post(answer), "cmd=toslave%5Flogin%5Fstatus&status=ERR%2C+Slave+login+failed+%28Bad+hash+code%29"
                                 "&version=" +
                                     our_version + "&\r\n");
    EXPECT_EQ(peer.post(request + "1%2E5r"), "cmd=toslave%5Fcant%5Flogin&reason=Your+version+%281%2E5r%29+is+to+old%2E"
                                             "+Need+at+least+version+1%2E5s&\r\n");
    EXPECT_TRUE(contains(peer.post(request + "9.0a&master_version_required=3.0a"), "reason=This+master+server+"));
}

TEST_F(Master, AUserWithAStrayIdCostsLittleMoreThanHisRecord) {
    ASSERT_TRUE(server.start());
    const auto resident_kb = [&] {
        const std::string status = read_file("/proc/" + std::to_string(server.pid()) + "/status");
        return std::stol(match_of(status, "VmRSS:[^0-9]*([0-9]+)").value());
    };
    fake_peer peer = slave(2);
    const long before_kb = resident_kb();
    constexpr int users = 5000;
    for (int n = 1; n <= users; n++) peer.send("user_details", user_line(2, n * 1024, "u" + std::to_string(n), 1));
    EXPECT_TRUE(eventually([&] { return contains(server.read("users.dat"), "|0:u" + std::to_string(users) + "|"); }));
    EXPECT_LT(resident_kb() - before_kb, users * 20);
}

TEST_F(Master, ASlaveNeedsItsOwnPasswordAndAddress) {
    server.write("slaves_resend.dat", "# marks\n12 1\n4 1\n");
    server.write("slaves.dat", server.read("slaves.dat") + "hid 5\nhost 127.0.0.5\nmatch_ip 127.*\n");
    ASSERT_TRUE(server.start());
    const struct {
        int hid;
        const char *password, *from, *status;
    } refused[] = {
        {4, "wrong-secret", "127.0.0.4", "Bad+Host%2Did%2Fpassword"},
        {4, "", "127.0.0.4", "Bad+Host%2Did%2Fpassword"},
        {9, "pw", "127.0.0.1", "Bad+Host%2Did%2Fpassword"},
        {4, "pw", "127.0.0.5", "Invalid+originating+ip+address"},
        {5, "", "127.0.0.1", "It+has+no+password"},
    };
    for (const auto& [hid, password, from, status] : refused) {
        fake_peer peer = caller(from);
        EXPECT_TRUE(contains(peer.log_in(hid, password), status)) << status;
        peer.send("user_details", user_line(hid, 1, "intruder", 2));
        peer.socket.read_all();
    }

    EXPECT_EQ(caller("127.0.0.5").log_in(5, ""), login_ok);
    fake_peer peer = caller("127.0.0.4");
    ASSERT_EQ(peer.log_in(4), login_ok);
    EXPECT_EQ(peer.next(), "max_groups -1|0");
    EXPECT_TRUE(contains(peer.await("hosts_data"), "\n4 127.0.0.4 127.0.0.4 80 /parlevo \n"));
    EXPECT_EQ(peer.next(), "resend_users -1|");
    peer.send("reply_resend_users", "1");
    peer.all_so_far();
    EXPECT_EQ(server.read("slaves_resend.dat"), "12 1\n4 0\n");

    server.write("slaves.dat", slave_block(2, 8142));
    ASSERT_TRUE(server.reload());
    EXPECT_EQ(peer.await("never"), "(the link has ended)");
    EXPECT_FALSE(contains(server.read("hosts.dat"), "127.0.0.4"));
    server.stop();
    EXPECT_FALSE(contains(server.read("users.dat"), "intruder"));
    EXPECT_FALSE(contains(server.all_logs(), "secret"));
}

TEST_F(Master, ASlaveSpeaksOnlyForItsOwnUsers) {
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    fake_peer two = slave(2), three = slave(3, "2.2b");
    for (const char* wanted : {"2 7 1 3", "1 1 1 3", "2 8 1 2", "nonsense"}) three.send("user_updates", wanted);
    EXPECT_TRUE(match_of(three.all_so_far(), "^user_states -1\\|2 7 5 -1 \nuser_states -1\\|1 1 2 0 [^\n]*\n$"));

    two.send("user_details", user_line(2, 7, "bob\\nBcc", 2, "3:" + std::string(5000, 'n') + "|29:At lunch|1=6|"));
    two.send("user_details", user_line(2, 8, "cid", 2));
    two.send("user_details", user_line(1, 1, "mallory", 1));
    two.send("user_details", user_line(2, -1, "nobody", 2));
    two.send("user_details", "|");
    two.socket.send("Content-Length: 0\r\n\r\nContent-Length: 5\r\n\r\nhello\r\n");
    two.send("no_such_message", "");
    two.send("user_states", "1 1 1\n2 7 99\n2 7\n2 7 3\n");
    EXPECT_EQ(two.all_so_far(), "user_details_confirm -1|2 7 6\nuser_details_confirm -1|2 8 1\n");
    EXPECT_TRUE(
        match_of(three.all_so_far(), "^user_states -1\\|2 7 2 1 At lunch\nuser_states -1\\|2 7 3 1 At lunch\n$"));

    three.send("user_list", "2 7 1 0 0\n", 41);
    EXPECT_TRUE(match_of(three.next(), "^reply_user_list 41\\|1 3 v:4\\|h:2\\|u:7\\|0:bob\\|3:n{99}\\|"));
    three.send("user_list", "1 1 1 0 0\n", 42);
    EXPECT_FALSE(contains(three.await("reply_user_list"), "|1:"));  // the password
    three.send("user_list", "2 9 1 0 0\n", 43);
    EXPECT_EQ(three.next(), "reply_user_list 43|0 No such user (2:9)");
    three.send("user_search", "garbage", 44);
    three.send("user_search", "search:1:1:6:0:bo\n", 45);
    EXPECT_EQ(three.next(), "user_search_results 45|search:-1:-1:6:0:bo\n2:7:3:bob:bob\n");  // the older form

    two.send("user_details", user_line(2, 7, "bob", 2, "1=7|f:2048|"));  // deleted, or hidden from other servers
    EXPECT_TRUE(three.await("user_states").starts_with("2 7 1 "));
    three.send("user_list", "2 7 1 0 0\n", 46);
    EXPECT_EQ(three.await("reply_user_list"), "0 No such user (2:7)");
}

TEST_F(Master, OnALowDiskNoUserOfASlaveIsNewOrGrowsButHisPresenceIsToldOn) {
    ASSERT_TRUE(server.start());
    fake_peer two = slave(2), three = slave(3);
    two.send("user_details", user_line(2, 7, "bob", 2, "1=1|"));
    two.all_so_far();
    server.set("min_free_disk_space 1000000 GB");
    ASSERT_TRUE(server.reload());
    three.send("user_updates", "2 7 1 3");
    for (fake_peer* peer : {&two, &three}) peer->all_so_far();

    two.send("user_details", user_line(2, 7, "bobby", 2, "1=2|"));
    two.send("user_details", user_line(2, 7, "bobby", 3, "5:" + std::string(900, 'h') + "|1=3|"));
    two.send("user_details", user_line(2, 8, "cid", 2));
    EXPECT_EQ(two.all_so_far(), "user_details_confirm -1|2 7 2\n");
    EXPECT_TRUE(contains(three.all_so_far(), "user_states -1|2 7 3 "));
    EXPECT_TRUE(contains(server.read("users.dat"), "|0:bobby|"));
    EXPECT_FALSE(contains(server.read("users.dat"), "hhh") || contains(server.read("users.dat"), "cid"));
}

TEST_F(Master, ASlaveThatIsBackAtOnceKeepsOnlyTheUsersThatItNames) {
    ASSERT_TRUE(server.start());
    fake_peer old_link = slave(2), three = slave(3);
    for (const int uid : {7, 8}) old_link.send("user_details", user_line(2, uid, "u" + std::to_string(uid), 2));
    old_link.send("user_updates", "3 1 1 2");
    old_link.all_so_far();
    for (const char* wanted : {"2 7 1 3", "2 8 1 3"}) three.send("user_updates", wanted);
    three.all_so_far();

    fake_peer two = slave(2);
    EXPECT_EQ(old_link.await("never"), "(the link has ended)");
    EXPECT_EQ(three.all_so_far(), "");
    two.send("user_states", "2 7 2 0 \n");
    two.all_so_far();
    three.send("user_details", user_line(3, 1, "watched_no_more", 2));
    EXPECT_TRUE(match_of(three.all_so_far(), "^user_states -1\\|2 7 2 1 \nuser_states -1\\|2 8 1 1 \nuser_details_c"));
    EXPECT_EQ(two.all_so_far(), "");
}

TEST_F(Master, GroupsArePassedOnWithinTheirServersAllowance) {
    write_groups(server.dir(), {world_group(1, 1, " Ours"), test_group(2, " Private"), world_group(2, 9, " Stale"),
                                world_group(2, 1, " First")});
    ASSERT_TRUE(server.start());
    fake_peer two = slave(2), three = slave(3);
    const gdat first = world_group(2, 1, " First: renamed"), second = world_group(2, 2, " Second");

    two.send("full_group_details", gdat_encode(first) + "x");  // a wrong length changes nothing
    two.send("group_details2", slave_encode_group(world_group(3, 1, " Not its own")));
    two.send("group_details2", slave_encode_group(world_group(1, 1, " Nor this")));
    two.send("group_update", "1 1 1 9 9 0\n0 1 1\r\n");
    two.send("group_update", "2 77 1 9 9 0\n0 1 0\r\n");
    EXPECT_EQ(two.all_so_far(), "");
    EXPECT_EQ(three.all_so_far(), "");

    // The group that is no longer listed makes room for the new one.
    two.send("full_group_details2", slave_encode_group(first) + slave_encode_group(second));
    EXPECT_EQ(two.all_so_far(), "full_group_details2 -1|" + slave_encode_group(world_group(1, 1, " Ours")));
    EXPECT_EQ(three.all_so_far(), "group_update -1|2 9 0 0 0 0\n0 0 1\r\ngroup_details2 -1|" +
                                      slave_encode_group(first) + "group_details2 -1|" + slave_encode_group(second));

    std::string unterminated = gdat_encode(world_group(2, 3, "x"));
    unterminated.replace(212, 100, 100, 'T');
    two.send("group_details", unterminated);
    EXPECT_EQ(two.all_so_far(), "group_rejected -1|3\n");
    two.send("group_update", "2 2 1 5 4 0\n3 1 1\r\n");  // deleted, which frees its place at once
    two.send("group_details", unterminated);
    two.send("group_update", "2 1 1 5 4 0\n3 1 0\r\n");
    EXPECT_EQ(two.all_so_far(), "");
    EXPECT_TRUE(
        match_of(three.all_so_far(), "2 2 0 0 0 0\n0 1 1\r\n.*:T{99}:0:\r\ngroup_update -1\\|2 1 1 5 4 0\n3 1 0"));

    server.write("slaves.dat", slave_block(2, 8142, 1) + slave_block(3, 8152));
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(two.all_so_far().starts_with("max_groups -1|1\ngroup_rejected -1|3\n"));
    EXPECT_TRUE(
        contains(server.command("cmd_connection_status"),
                 "Connected Slave Servers:\r\nhid:2 host:127.0.0.1:8142:/parlevo (using 1 of 1 allowed global"));
    two.send("full_group_details2", "");
    two.all_so_far();
    EXPECT_TRUE(contains(three.all_so_far(), "group_update -1|2 1 1 5 4 0\n3 1 1\r\n"));
}

// More than max_tcp_data_size in all, behind a message that takes many turns.
TEST_F(Master, AFloodIsTakenInOrderAndHoldsUpNobody) {
    server.set("log_debug off\nlog_tcp_data off");
    ASSERT_TRUE(server.start());
    fake_peer two = slave(2);
    two.send("user_details", user_line(2, 7, "bob", 2));
    std::string lines, flood;
    for (int n = 0; n < 20'000; n++) lines += n % 2 ? "2 7 3\n" : "2 7 2\n";
    for (int n = 0; n < 3'000; n++) flood += fake_peer::message("update", std::string(1000, 'x'));
    std::jthread sender([&] { two.socket.send(fake_peer::message("user_states", lines) + flood); });

    EXPECT_EQ(server.get("/blank.htm").status, 200);
    sender.join();
    two.send("user_list", "2 7 1 0 0\n", 5);
    EXPECT_TRUE(two.await("reply_user_list").starts_with("1 3 "));
}

TEST_F(Master, NamesAreLookedUpAndOneThatFailsKeepsItsAddress) {
    server.write("slaves.dat", slave_block(2, 8142, 1, "localhost") + slave_block(3, 8152, 1, "bad..name"));
    server.write("hosts.dat", "3 bad..name 10.0.0.3 80 /parlevo\n5 gone.example 10.0.0.5 80 /parlevo\n");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(server.wait_for("hosts.dat", "\n2 localhost 127.0.0.1 8142 /parlevo \n"));
    EXPECT_TRUE(contains(server.read("hosts.dat"), "\n3 bad..name 10.0.0.3 8152 /parlevo \n"));
    EXPECT_TRUE(contains(server.read("hosts.dat"), "\n1 test.example 127.0.0.1 "));
    EXPECT_FALSE(contains(server.read("hosts.dat"), "gone"));
    EXPECT_TRUE(server.wait_for("log/error.log", "DNS lookup for [bad..name] failed"));
    EXPECT_FALSE(server.exists("work/now.dns") || server.exists("work/done.dns"));
}

}  // namespace
