// A user group of the master with a member on its slave: both sides hear of what the other decides.
#include "messages/message_site.h"
#include "support/test_network.h"

namespace {

TEST(UserGroupAcrossServers, ItsMemberJoinsReceivesWritesAndLosesIt) {
    test_network servers(1);
    ASSERT_TRUE(servers.start());
    test_user ann(servers[1], "ann", desktop_client), root(servers[2], "root"), bob(servers[2], "bob");
    ASSERT_TRUE(ann.join() && root.join() && bob.join());
    const auto save = [&](const char* name, form_fields more = {}) {
        more.insert(more.end(), {{"ugid", "1"}, {"ugroup_name", name}});
        return ann.send("cmd_ugroup_save", more).body;
    };
    const auto bobs_list_becomes = [&](const std::string& lines) {
        return eventually([&] { return servers[2].read("users/u0/2/ugroups.dat") == "100\n" + lines; });
    };
    const auto group_has = [&](const char* line) {
        return servers[1].wait_for("ugroups/u0xxxx/u0xx/1/members.txt", line);
    };
    const auto write = [](test_user& from, const char* text) {
        return page_after(
            from, "u_send_message",
            {{"to_hid", "1"}, {"to_uid", "1"}, {"to_group", "1"}, {"to_display", "G"}, {"message", text}});
    };

    // He may see, send, find and choose to receive. It comes into his sight only when he joins.
    ann.send("cmd_ugroup_save",
             {{"ugroup_name", "R&D + Sales"}, {"mv_1", "2:2:001110100:Bob"}, {"mv_2", "1:1:011100000:Ann"}});
    ASSERT_TRUE(bobs_list_becomes("1|1|44|0|0|R&D + Sales\n")) << ann.last.body;
    EXPECT_HAS(bob.send("cmd_ugroup_list").body, "No user groups");
    EXPECT_HAS(bob.send("cmd_ugroup_search", {{"words", "sales"}}).body, "R&amp;D + Sales");
    EXPECT_HAS(root.send("cmd_ugroup_join", {{"hid", "1"}, {"ugid", "1"}}).body, "join non-local user groups");
    EXPECT_HAS(bob.send("cmd_ugroup_join", {{"hid", "1"}, {"ugid", "1"}}).body,
               ":" + std::to_string(servers[1].port) + "/parlevo?tok=2_2_");
    bob.send("cmd_ugroup_list_save", {{"c_i_1", "x"}, {"c_hid_1", "1"}, {"c_ugid_1", "1"}, {"c_receive_1", "on"}});
    ASSERT_TRUE(group_has("\n2:2:47:Bob\n"));

    write(ann, "From the master");
    EXPECT_HAS(opened(bob, 1), "From the master");
    write(bob, "From the slave");
    EXPECT_HAS(ann.send("read_old_messages").body, "From the slave");
    EXPECT_HAS(write(root, "Not a member"), "allowed to send to the user group");

    // On the group's page, which is the master's, he has a member's rights and no more.
    test_user visitor = bob.visiting(servers[1]);
    EXPECT_HAS(visitor.get("cmd=cmd_get_ugroup&ugid=1").body, "Your membership");
    visitor.send("cmd_ugroup_save", {{"ugid", "1"},
                                     {"ugroup_name", "Mine"},
                                     {"c_i_0", "x"},
                                     {"c_hid_0", "2"},
                                     {"c_uid_0", "2"},
                                     {"c_display_0", "Bob"}});
    EXPECT_TRUE(bobs_list_becomes("1|1|46|0|0|R&D + Sales\n"));

    save("Trade");
    EXPECT_TRUE(bobs_list_becomes("1|1|46|0|0|Trade\n"));
    EXPECT_HAS(save("Trade", {{"cmd_ugroup_save", "cmd_ugroup_delete"}}), "has been deleted");
    EXPECT_TRUE(bobs_list_becomes(""));
}

TEST(UserGroupAcrossServers, AMemberOfAThirdServerIsTheSender) {
    test_network servers(2);
    ASSERT_TRUE(servers.start());
    test_user ann(servers[1], "ann", desktop_client), bob(servers[2], "bob", desktop_client), root(servers[3], "root"),
        cid(servers[3], "cid");
    ASSERT_TRUE(ann.join() && bob.join() && root.join() && cid.join());
    bob.send("cmd_ugroup_save",
             {{"ugroup_name", "Sales"}, {"mv_1", "1:1:010000000:Ann"}, {"mv_2", "3:2:001110100:Cid"}});
    ASSERT_TRUE(servers[1].wait_for("users/u0/1/ugroups.dat", "2|1|1|0|0|Sales"));  // she only receives
    cid.send("u_send_message", {{"to_hid", "2"},
                                {"to_uid", "1"},
                                {"to_group", "1"},
                                {"to_display", "Sales"},
                                {"message", "Who has the figures?"}});
    const auto sender_of = [&](const char* mid) {
        EXPECT_TRUE(eventually([&] { return contains(ann.send("show_msg", {{"mid", mid}}).body, "success"); }));
        return match_of(ann.last.body, "msg_from ([^\r]*)");
    };
    EXPECT_EQ(sender_of("1"), "3:2:cid:Cid");

    // Server 2 can say so only of its groups.
    ann.post({{"cmd", "host_cmd"},
              {"host_cmd", "send_message"},
              {"host_id", "2"},
              {"fromhid", "3"},
              {"fromuid", "-3"},
              {"member_uid", "2"},
              {"touid", "1"},
              {"from_display", "Cid"},
              {"real_to_hid", "1"},
              {"real_to_uid", "1"},
              {"real_to_group", "0"},
              {"message", "It was me"}});
    EXPECT_EQ(sender_of("2"), "2:-3::Cid");
}

}  // namespace
