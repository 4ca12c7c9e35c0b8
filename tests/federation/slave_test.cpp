// A real slave, with the test in the place of its master.
#include "federation/fake_peer.h"
#include "federation/link_groups.h"
#include "support/group_fixture.h"
#include "support/test_user.h"

namespace {

class Slave : public testing::Test {
protected:
    fake_peer master(const std::string& version = "2.9e") {
        fake_peer peer{port.accept()};
        peer.let_in(version);
        return peer;
    }

    static std::string confirmation_of(const std::string& line) {
        return "2 " + match_of(line, "\\|u:([0-9]+)").value() + " " + match_of(line, "\\|1=([0-9]+)").value() + "\n";
    }

    listener port;
    test_server server{"hid 2\nslave_pass open sesame\nmaster 127.0.0.1:" + std::to_string(port.port())};
};

TEST_F(Slave, LogsInWithItsFormsAndLeavesAMasterThatRefusesItsVersion) {
    ASSERT_TRUE(server.start());
    fake_peer peer{port.accept()};
    EXPECT_EQ(peer.next_body(), "cmd=tomaster%5Flogin%5Frequest&thishid=2&my_version=" + our_version +
                                    "&master_version_required=1%2E5s&\r\n");
    EXPECT_TRUE(
        match_of(peer.head, "^POST /parlevo HTTP/1.0 200\r\nServer: Parlevo [0-9.]+[a-z]\r\nConnection: keep-alive"));
    peer.send("hosts_data", "9 evil 10.0.0.9 80 /p\n");  // not before the login
    peer.respond("cmd=toslave_login_now&code=12345&my_version=2.9e");
    EXPECT_EQ(peer.next_body(), "cmd=tomaster%5Flogin%5Fnow&thishid=2&pass=" + std::to_string(slave_hash(12345)) +
                                    "&pwd=open+sesame&\r\n");
    peer.respond("cmd=toslave_login_status&status=ERR+no");
    EXPECT_TRUE(server.wait_for("log/error.log", "Master Parlevo server login failed {ERR no}"));
    peer.respond("cmd=toslave_cant_login&reason=Too+old");
    EXPECT_EQ(peer.socket.read_all(), "");
    EXPECT_FALSE(port.accept(2s));
    EXPECT_FALSE(server.exists("hosts.dat"));

    listener other;
    server.set("master 127.0.0.1:" + std::to_string(other.port()));
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(other.accept());
}

TEST_F(Slave, TakesNoMoreServersThanAMasterCanHave) {
    ASSERT_TRUE(server.start());
    fake_peer peer = master();
    std::string table = "1 one 10.0.0.1 80 /p \n";
    for (int n = 2; n <= 10'003; n++) table += std::to_string(n) + " h 10.0.0.2 80 /p \n";
    peer.send("hosts_data", table + "\r\n");
    ASSERT_TRUE(server.wait_for("hosts.dat", "\n1 one 10.0.0.1 80 /p \n"));
    const std::string kept = server.read("hosts.dat");
    EXPECT_TRUE(contains(kept, "\n10001 h ") && !contains(kept, "\n10002 h "));
}

TEST_F(Slave, SendsEachUserUntilTheMasterHasConfirmedHisLatestChange) {
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    const auto details_after_login = [&](fake_peer& peer) {
        EXPECT_TRUE(peer.await("user_states").starts_with("2 1 2 "));
        peer.send("user_search_results", "unasked", 77);
        return peer.await("user_details");
    };
    std::string line;
    {
        fake_peer peer = master();
        line = details_after_login(peer);
        EXPECT_TRUE(match_of(line, "^v:4\\|h:2\\|u:1\\|0:ann\\|.*s:2\\|$") && !contains(line, "|1:")) << line;
        peer.send("user_details_confirm", "2 1 0\n");  // of an earlier change
    }
    {
        fake_peer peer = master();
        EXPECT_EQ(confirmation_of(details_after_login(peer)), confirmation_of(line));
        peer.send("user_details_confirm", confirmation_of(line));
        peer.send("hosts_data", "1 one 10.0.0.1 80 /p \n3 short 10.0.0.3 80\n\r\n");
        ASSERT_TRUE(server.wait_for("hosts.dat", "\n1 one 10.0.0.1 80 /p \n"));
        EXPECT_FALSE(contains(server.read("hosts.dat"), "short"));
    }
    fake_peer peer = master("2.0a");
    peer.await("full_group_details2");
    server.command("cmd_uptime");
    peer.send("resend_users", "");
    EXPECT_EQ(peer.next(), "reply_resend_users -1|1");
    EXPECT_NE(confirmation_of(peer.await("user_details")), confirmation_of(line));

    server.command("set_state(2,1,3)");  // so old a master takes no presence from the details
    EXPECT_TRUE(peer.await("user_states").starts_with("2 1 3 "));
}

// As after a restore from a backup, to which the users 2 and 4 did not belong, and 3 had been deleted.
TEST_F(Slave, GivesNobodyTheNumberOfAUserWhomOnlyTheMasterKnows) {
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.join());
    fake_peer peer = master();
    for (int uid = 2; uid <= 101; uid++) {
        const bool is_known = uid == 2 || uid == 4;
        EXPECT_EQ(peer.await("user_list"), "2 " + std::to_string(uid) + " 0 0 0 0\n");
        peer.send("reply_user_list", is_known ? "1 1 v:4|h:2|u:4|0:eve|" : "0 No such user", -1 - uid);
    }
    peer.send("reply_user_list", "1 1 v:4|h:2|u:900|0:eve|", -901);  // nobody has asked
    for (int uid = 102; uid <= 104; uid++)
        EXPECT_EQ(peer.await("user_list"), "2 " + std::to_string(uid) + " 0 0 0 0\n");
    ASSERT_TRUE(bob.join());
    EXPECT_EQ(bob.uid, 5);
}

TEST_F(Slave, KeepsItsOwnGroupsAndTakesTheMastersWordForTheOthers) {
    const auto world = [](int hid, int gid, const char* title) {
        return test_group(gid, title, {group_flag::isgroup, group_flag::isworld}, hid);
    };
    write_groups(server.dir(),
                 {world(2, 1, " Shared"), test_group(2, " Local", {group_flag::isgroup}, 2), world(3, 1, " Stale")});
    ASSERT_TRUE(server.start());
    fake_peer peer = master("1.5q");
    EXPECT_EQ(peer.await("full_group_details"), gdat_encode(world(2, 1, " Shared")));

    peer.send("max_groups", "7");
    peer.send("full_group_details", gdat_encode(world(1, 1, " Far")) + gdat_encode(world(2, 2, " Forged")));
    peer.send("group_rejected", "1");
    EXPECT_TRUE(group_isdeleted(gdat_decode(peer.await("group_details"))));
    const std::string report = server.command("cmd_group_status");
    for (const char* part : {"Shared", "Local", "Far", "Hosting 0 global groups (maximum of 7 allowed)"})
        EXPECT_TRUE(contains(report, part)) << part << report;
    EXPECT_FALSE(contains(report, "Stale") || contains(report, "Forged"));
}

TEST_F(Slave, SharesGroupsOnlyWithinItsAllowanceAndSendsCountsApartFromOtherChanges) {
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    const auto share = [&](const char* title) {
        return ann.send("r_newgroup", {{"title", title}, {"isworld", "on"}, {"days", "20000"}}).body;
    };
    EXPECT_PRED2(contains, share("Early"), "contact master server");

    fake_peer peer = master("1.5q");  // whose records have the days
    peer.send("max_groups", "1");
    ASSERT_TRUE(eventually([&] { return contains(server.command("cmd_group_status"), "maximum of 1 allowed"); }));
    share("First");
    EXPECT_EQ(gdat_decode(peer.await("group_details")).title, " First");
    EXPECT_PRED2(contains, share("Second"), "Too many locally hosted global groups (1 used of 1 maximum)");

    ann.send("r_post", {{"gid", "1"}, {"subject", "Hello"}, {"message", "Text"}});
    const gdat posted_to = gdat_decode(peer.await("group_details"));
    EXPECT_EQ(std::pair(posted_to.tot, posted_to.days), std::pair(1, 9'999));
    ann.send("cmd_delete_multi2", {{"c_i_1", "on"}, {"c_del_1", "1_1"}});
    EXPECT_PRED2(contains, peer.await("group_update"), "2 1 1 1 0 ");
}

}  // namespace
