// Real servers with each other.
#include <csignal>

#include "account/answers.h"
#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "support/test_network.h"

namespace {

// Ann is on the master; Bob and Cid, at desktop clients, on a slave each.
class Network : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(servers.start());
        ASSERT_TRUE(ann.join() && bob.join() && cid.join());
    }

    static form_fields named(const test_user& user) {
        return {{"hid", std::to_string(user.hid)}, {"uid", std::to_string(user.uid)}, {"display", user.name}};
    }

    static void befriend(test_user& user, const test_user& other) {
        EXPECT_TRUE(answers(user.send("u_friends_add", named(other)), "+"));
    }

    static testing::AssertionResult sees(test_user& user, const test_user& other, int state) {
        const std::string line = str_format("friend %d:%d:%d:", other.hid, other.uid, state);
        if (eventually([&] { return contains(user.send("cmd_friends").body, line); }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << user.last.body;
    }

    static form_fields message_to(const test_user& user, const std::string& text) {
        return {{"to_hid", std::to_string(user.hid)}, {"to_uid", std::to_string(user.uid)}, {"message", text}};
    }

    test_network servers{2};
    test_user ann{servers[1], "ann", desktop_client}, bob{servers[2], "bob", desktop_client},
        cid{servers[3], "cid", desktop_client};
};

TEST_F(Network, UsersFindWatchAndWriteToEachOther) {
    const auto bob_finds = [&](const char* hids) {
        return eventually([&] {
            return column_of(bob.send("r_search_user", {{"search_text", ""}}), "user", 0) == hids;
        });
    };
    EXPECT_TRUE(bob_finds("1 2 3")) << bob.last.body;
    befriend(bob, cid);
    EXPECT_TRUE(sees(bob, cid, 2));
    cid.logout();
    EXPECT_TRUE(sees(bob, cid, 1));
    ASSERT_TRUE(cid.login());
    EXPECT_TRUE(sees(bob, cid, 2));
    for (const char* name : {"Cid: the 2nd", "Cidney"}) {
        cid.send("r_setuser", {{"display", name}});
        EXPECT_TRUE(eventually([&] { return contains(bob.send("cmd_friends").body, lib_string_encode(name)); }))
            << name;
    }
    EXPECT_EQ(column_of(bob.send("user_list", named(cid)), "user", 2), "2") << bob.last.body;

    const std::string text = std::string(9000, 'x') + " the end";
    EXPECT_TRUE(answers(bob.upload("u_send_message", message_to(cid, text), {{"attach", "a.bin", "a/b", {"A\0B", 3}}}),
                        "+Sent to online user"));
    const std::string shown = cid.send("show_msg", {{"mid", "1"}}).body;
    EXPECT_TRUE(contains(shown, text) && contains(shown, "a.bin")) << shown;

    EXPECT_TRUE(answers(bob.visiting(servers[3]).send("r_search_user", {{"admin_search", "true"}}), "-You must be"));
    test_user forger = bob.visiting(servers[3]);
    forger.token = "2_1_12345";
    EXPECT_TRUE(answers(forger.send("r_search_user"), "-Could not authenticate you"));
}

// A token stands in every link, and so in histories and logs.
TEST_F(Network, ATokenIsWorthNothingElsewhereFromAnAddressThatItsServerDoesNotKnow) {
    test_user dan(servers[2], "dan");
    ASSERT_TRUE(dan.join());
    const auto enters = [&](test_user visitor, const char* address) {
        visitor.address = address;
        return contains(visitor.get("cmd=r_search_user&search_text=").body, "bob");
    };
    for (const test_user& user : {dan, bob}) {  // at a browser and at a desktop client
        EXPECT_FALSE(enters(user.visiting(servers[3]), "127.0.0.9")) << user.name;
        EXPECT_TRUE(enters(user.visiting(servers[3]), "127.0.0.1")) << user.name;
        EXPECT_FALSE(enters(user.visiting(servers[3]), "127.0.0.9")) << user.name;
    }

    // He reaches that server from another address than his own: his cookie there lets him through.
    test_user moved = dan.visiting(servers[3]);
    moved.address = "127.0.0.9";
    const auto target_of = [](const http_reply& reply) {
        return match_of(reply.head, "Location: http://[^/]*(/[^\r]*)").value_or("none");
    };
    const std::string way = target_of(moved.get("cmd=r_search_user&search_text="));
    test_user thief(servers[2], "thief");
    thief.address = "127.0.0.9";
    EXPECT_EQ(target_of(thief.visit(way)), "none");
    const std::string back = target_of(dan.visit(way));
    EXPECT_TRUE(contains(moved.visit(back).body, "bob")) << back;
    EXPECT_TRUE(contains(moved.send("r_search_user", {{"search_text", ""}}).body, "bob"));
    moved.address = "127.0.0.8";
    EXPECT_FALSE(contains(moved.visit(back).body, "bob"));
}

// To each server all its visitors come from the same address.
TEST_F(Network, BehindProxiesALinkOfHisOwnServerLetsAUserIn) {
    cid.send("r_newgroup", {{"title", "Workshop"}, {"isworld", "on"}, {"days", "10"}});
    const auto by_proxy_for = [](test_user user, const std::string& address) {
        user.address = "127.0.0.2";
        user.extra_headers = "X-Forwarded-For: " + address + "\r\n";
        return user;
    };
    test_user dan = by_proxy_for(test_user(servers[2], "dan"), "10.0.0.1");
    ASSERT_TRUE(dan.join());
    std::string link;
    ASSERT_TRUE(eventually([&] {
        const std::string page = dan.get("cmd=r_search_group&search_text=").body;
        link = match_of(page, "(/parlevo[?][^\"]*&link_pass=[0-9]+)").value_or("");
        return !link.empty();
    })) << dan.last.body;

    const auto sees_group = [](test_user visitor, const std::string& target) {
        return contains(visitor.visit(target).body, "Workshop");
    };
    const test_user there = by_proxy_for(dan.visiting(servers[3]), "10.0.0.1");
    const test_user thief = by_proxy_for(there, "10.0.0.3");
    const std::string bare = "/parlevo?cmd=group_items&gid=1&tok=" + dan.token;
    EXPECT_FALSE(sees_group(thief, bare));
    EXPECT_TRUE(sees_group(there, link)) << link;
    EXPECT_TRUE(sees_group(there, bare));
    EXPECT_FALSE(sees_group(thief, bare));
    EXPECT_FALSE(sees_group(thief, link));

    const std::string page = dan.get("cmd=r_search_group&search_text=").body;
    const std::string next = match_of(page, "(/parlevo[?][^\"]*&link_pass=[0-9]+)").value_or("");
    EXPECT_NE(next, link);
    EXPECT_TRUE(sees_group(there, next));
    EXPECT_FALSE(sees_group(thief, next)) << "he did not need that pass, but has used it";
}

TEST_F(Network, TheUsersOfALostSlaveGoOfflineAndTheirFriendsAreToldOfUndeliveredMessages) {
    befriend(ann, cid);
    befriend(bob, cid);
    ASSERT_TRUE(sees(ann, cid, 2) && sees(bob, cid, 2));
    servers[3].end_by(SIGKILL);
    EXPECT_TRUE(answers(bob.send("u_send_message", message_to(cid, "Hello")), "-Could not connect"));
    EXPECT_TRUE(contains(bob.send("user_list", named(cid)).body, "cid"));  // from the master
    EXPECT_TRUE(sees(ann, cid, 1) && sees(bob, cid, 1));
    EXPECT_TRUE(contains(servers[1].command("cmd_connection_status"), "Offline Slave Servers:\r\nhid:3 "));

    ASSERT_TRUE(servers[3].start() && cid.login());
    EXPECT_TRUE(sees(ann, cid, 2) && sees(bob, cid, 2));
}

// Nobody waits for their answers: what they did not take, their sender hears of.
TEST_F(Network, ADelayedMessageWaitsForAServerThatIsAwayAndItsRefusalIsTold) {
    const auto later = [&](const char* text, const std::vector<uploaded_file>& files) {
        form_fields fields = message_to(cid, text);
        fields.push_back({"delay", "1"});
        bob.upload("u_send_message", fields, files);
    };
    cid.send("u_ignore_add", named(bob));
    later("Hello", {});
    EXPECT_TRUE(eventually([&] {
        const std::string told = bob.send("show_msg", {{"mid", "2"}}).body;
        return contains(told, "is ignoring you") && contains(told, "still among your reminders");
    })) << bob.last.body;
    cid.send("u_ignore_del", named(bob));

    servers[3].end_by(SIGKILL);
    later("With a file", {{"attach", "a.bin", "a/b", "AB"}});
    EXPECT_TRUE(servers[2].wait_for("work/host_tell_3.dat", ":1|a.bin|a/b\n")) << bob.last.body;
    later("Without", {});
    EXPECT_TRUE(servers[2].wait_for("work/host_tell_3.dat", "message=Without")) << bob.last.body;
}

TEST_F(Network, WithoutTheMasterOthersAreUnknownButStillReached) {
    befriend(bob, ann);
    ASSERT_TRUE(sees(bob, ann, 2));
    servers[1].end_by(SIGKILL);
    EXPECT_TRUE(sees(bob, ann, 5));
    EXPECT_EQ(column_of(bob.send("r_search_user", {{"search_text", ""}}), "user", 0), "2");
    EXPECT_TRUE(answers(bob.send("u_send_message", message_to(cid, "Hello")), "+Sent to online user"));
}

TEST_F(Network, ALoginNameMeansWhoHasItNowOnWhateverServer) {
    test_user dan(servers[2], "dan");
    ASSERT_TRUE(dan.join());
    dan.send("r_setuser", {{"display", "Daniel"}});
    const auto writes = [](test_user& user, const char* name) {
        return answers(user.send("u_send_message", {{"to", name}, {"message", "Hello"}}), "+Sent to");
    };
    EXPECT_TRUE(eventually([&] { return writes(ann, "dan"); })) << "only the master knows it: " << ann.last.body;

    for (test_user* user : {&ann, &cid}) befriend(*user, dan);
    EXPECT_TRUE(writes(cid, "dan"));
    const int left = dan.uid;
    dan.send("r_delete_user", {{"uid", std::to_string(left)}});
    EXPECT_FALSE(writes(cid, "dan")) << "his server says that he is gone";
    ASSERT_TRUE(dan.join() && dan.uid != left);
    for (test_user* user : {&ann, &cid}) {
        befriend(*user, dan);
        EXPECT_TRUE(eventually([&] { return writes(*user, "dan"); })) << "he is not two: " << user->last.body;
    }
}

TEST(HiddenAddresses, AreUsedByOtherServersAndToldToNobody) {
    test_network servers(1, "smtp_host 127.0.0.1:9\n");
    ASSERT_TRUE(servers.start());
    test_user ann(servers[1], "ann"), bob(servers[2], "bob");
    ASSERT_TRUE(ann.join() && bob.join());
    bob.send("r_setuser", {{"email", "bob@home.example"}, {"details_visible", "4"}});
    ann.send("r_newgroup", {{"title", "World"}, {"isworld", "on"}, {"defaultpost", "on"}, {"days", "10"}});
    ASSERT_TRUE(eventually([&] {
        bob.send("cmd_sub_set", {{"hid", "1"}, {"gid", "1"}, {"email", "1"}});
        return contains(servers[1].read("items/1/members.dat"), "bob@home.example");
    }));
    test_user visitor = bob.visiting(servers[1]);
    visitor.send("r_post", {{"gid", "1"}, {"subject", "Hello"}, {"message", "World"}});
    std::string mails;
    ASSERT_TRUE(eventually([&] { return contains(mails = servers[1].read("work/email.que"), "[World] Hello"); }));
    EXPECT_TRUE(contains(mails, "To: bob@home.example")) << mails;
    EXPECT_FALSE(match_of(mails, "(From: [^\n]*bob@home)")) << mails;
    EXPECT_TRUE(contains(ann.send("r_members", {{"gid", "1"}}).body, "Bob"));
    EXPECT_FALSE(contains(ann.last.body, "bob@home.example"));

    // She sends back what she was shown, and enters him again.
    const auto stored_after = [&](const char* cmd, const char* address) {
        ann.send(cmd, {{"gid", "1"},
                       {"c_i_0", "1"},
                       {"c_hid_0", "2"},
                       {"c_uid_0", std::to_string(bob.uid)},
                       {"c_display_0", "Bob"},
                       {"c_user_email_0", address},
                       {"c_email_0", address}});
        return servers[1].read("items/1/members.dat");
    };
    EXPECT_TRUE(contains(stored_after("r_members_set", ""), "bob@home.example"));
    EXPECT_TRUE(contains(stored_after("r_members_adding", ""), "bob@home.example"));
    EXPECT_TRUE(contains(stored_after("r_members_set", "bob@new.example"), "bob@new.example"));
}

TEST(VisibleHereOnly, AUserIsFoundOnHisOwnServerAlone) {
    test_network servers(1);
    servers[2].write("user_fields.dat", str_replace(servers[2].read("user_fields.dat"), "f_local_visible_usage 0",
                                                    "f_local_visible_usage 1"));
    ASSERT_TRUE(servers.start());
    test_user ann(servers[1], "ann", desktop_client), bob(servers[2], "bob", desktop_client), dan(servers[2], "dan");
    ASSERT_TRUE(ann.join() && bob.join() && dan.join());
    const auto finds_him = [](test_user& user) {
        return column_of(user.send("r_search_user", {{"search_text", "dan"}}), "user", 0) == "2";
    };
    ASSERT_TRUE(eventually([&] { return finds_him(ann); }));
    EXPECT_TRUE(answers(dan.send("r_setuser", {{"f_local_visible", "1"}}), "+"));
    EXPECT_TRUE(eventually([&] { return !finds_him(ann); }));
    EXPECT_TRUE(finds_him(bob)) << bob.last.body;
}

}  // namespace
