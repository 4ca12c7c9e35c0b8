// A user group of the master with a member on its slave: both sides hear of what the other decides.
#include <algorithm>
#include <csignal>

#include "messages/message_site.h"
#include "support/test_network.h"

namespace {

// Runs two or three real servers and checks that a user group kept on one of them stays in step
// with the members' lists on the others. The first test follows a single member through
// invitation, joining, writing, a visit to the group's page, renaming and deletion. The fixture
// below keeps the group on server 2 with members on servers 1 and 3, for tests of sender names,
// deleted accounts and a server that is down. News travels between servers on its own time, so
// results on the far side are polled for, not read once.
TEST(UserGroupAcrossServers, ItsMemberJoinsReceivesWritesAndLosesIt) {
    test_network servers(1);
    ASSERT_TRUE(servers.start());
    test_user ann(servers[1], "ann", desktop_client), root(servers[2], "root"), bob(servers[2], "bob");
    ASSERT_TRUE(ann.join() && root.join() && bob.join());
    // Always group 1. Extra fields go in front, and deletion is this same command with a second
    // cmd_ugroup_save field that names the other button.
    const auto save = [&](const char* name, form_fields more = {}) {
        more.insert(more.end(), {{"ugid", "1"}, {"ugroup_name", name}});
        return ann.send("cmd_ugroup_save", more).body;
    };
    // Compares the whole file, so a stale or doubled line fails too. The 100 is the file's first
    // line and stays when the list is empty.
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
    // His rights make 46 on the master (see 2, send and find 4 + 8, choose to receive 32), but his
    // own server lists 44: the bit for seeing is held back until he joins.
    ASSERT_TRUE(bobs_list_becomes("1|1|44|0|0|R&D + Sales\n")) << ann.last.body;
    EXPECT_HAS(bob.send("cmd_ugroup_list").body, "No user groups");
    EXPECT_HAS(bob.send("cmd_ugroup_search", {{"words", "sales"}}).body, "R&amp;D + Sales");
    const form_fields by_name{{"to", "r&d + sales"}, {"message", "By its name"}};
    // The name is matched without regard to case, yet finding the group is not enough to write to
    // it.
    EXPECT_HAS(page_after(bob, "u_send_message", by_name), "Join the user group r&amp;d + sales first");
    // root is the administrator of server 2 but no member, and the invitation is Bob's alone.
    EXPECT_HAS(root.send("cmd_ugroup_join", {{"hid", "1"}, {"ugid", "1"}}).body, "join non-local user groups");
    // Joining sends him on to the master with a token that starts with his own server and uid,
    // 2_2_.
    EXPECT_HAS(bob.send("cmd_ugroup_join", {{"hid", "1"}, {"ugid", "1"}}).body,
               ":" + std::to_string(servers[1].port) + "/parlevo?tok=2_2_");
    bob.send("cmd_ugroup_list_save", {{"c_i_1", "x"}, {"c_hid_1", "1"}, {"c_ugid_1", "1"}, {"c_receive_1", "on"}});
    // 47 is the 44 from before, plus 2 for seeing and 1 for receiving.
    ASSERT_TRUE(group_has("\n2:2:47:Bob\n"));

    write(ann, "From the master");
    EXPECT_HAS(opened(bob, 1), "From the master");
    write(bob, "From the slave");
    EXPECT_LACKS(page_after(bob, "u_send_message", by_name), "Join");
    EXPECT_HAS(ann.send("read_old_messages").body, "From the slave");
    EXPECT_HAS(write(root, "Not a member"), "allowed to send to the user group");

    // On the group's page, which is the master's, he has a member's rights and no more.
    test_user visitor = bob.visiting(servers[1]);
    EXPECT_HAS(visitor.get("cmd=cmd_get_ugroup&ugid=1").body, "Your membership");
    // He tries to rename the group and sends his own row without any right ticked. All that comes
    // of it is that he stops receiving, 47 to 46, and the name stays.
    visitor.send("cmd_ugroup_save", {{"ugid", "1"},
                                     {"ugroup_name", "Mine"},
                                     {"c_i_0", "x"},
                                     {"c_hid_0", "2"},
                                     {"c_uid_0", "2"},
                                     {"c_display_0", "Bob"}});
    EXPECT_TRUE(bobs_list_becomes("1|1|46|0|0|R&D + Sales\n"));

    save("Trade");
    // A new name has to reach the slave without Bob doing anything, and must leave his 46 as it
    // was.
    EXPECT_TRUE(bobs_list_becomes("1|1|46|0|0|Trade\n"));
    EXPECT_HAS(save("Trade", {{"cmd_ugroup_save", "cmd_ugroup_delete"}}), "has been deleted");
    EXPECT_TRUE(bobs_list_becomes(""));
}

// A user group of server 2, with members on two others.
class UserGroupOfThreeServers : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(servers.start());
        // The order fixes the uids used in the rows below: Ann is 1:1, Dan 1:2, Bob 2:1 and Cid
        // 3:2. root joins before Cid so that Cid is not the administrator of server 3.
        ASSERT_TRUE(ann.join() && dan.join() && bob.join() && root.join() && cid.join());
        bob.send("cmd_ugroup_save", {{"ugroup_name", "Sales"},
                                     {"mv_1", "1:1:011110000:Ann"},
                                     {"mv_2", "1:2:010000000:Dan"},
                                     {"mv_3", "3:2:011110000:Cid"}});
        // Without this wait a test could send before server 1 has heard of the group.
        ASSERT_TRUE(servers[1].wait_for("users/u0/2/ugroups.dat", "2|1|1|0|0|Sales"));  // he only receives
    }

    static form_fields to_group(const std::string& text) {
        return {{"to_hid", "2"}, {"to_uid", "1"}, {"to_group", "1"}, {"to_display", "Sales"}, {"message", text}};
    }

    static std::string message_of(test_user& user, int mid) {
        const form_fields wanted = {{"mid", std::to_string(mid)}};
        // The message may still be on its way, so it is asked for until it is there; user.last
        // then holds the reply that succeeded.
        EXPECT_TRUE(eventually([&] { return contains(user.send("show_msg", wanted).body, "success"); }));
        return user.last.body;
    }

    static std::string sender_of(const std::string& message) {
        return match_of(message, "msg_from ([^\r]*)").value_or("");
    }

    // Declared before the users, who keep references to its servers and so must be destroyed
    // first.
    test_network servers{2};
    test_user ann{servers[1], "ann", desktop_client}, dan{servers[1], "dan", desktop_client},
        bob{servers[2], "bob", desktop_client}, root{servers[3], "root"}, cid{servers[3], "cid", desktop_client};
};

TEST_F(UserGroupOfThreeServers, WhoHasWrittenIsNamedAndNobodyElse) {
    // Line break, plus, percent, ampersand and quotes all change in a form's encoding. The cases
    // below compare this text, so it must come through two servers unaltered.
    const std::string words = "Who has the figures?\nI need them + 5% & \"more\"";
    ann.send("u_send_message", to_group(words));
    cid.send("u_send_message", to_group("I do"));
    std::vector<std::string> senders = {sender_of(message_of(dan, 1)), sender_of(message_of(dan, 2))};
    // The two messages come from different servers and may arrive in either order.
    std::ranges::sort(senders);
    EXPECT_EQ(senders, (std::vector<std::string>{"1:1:ann:Ann", "3:2:cid:Cid"}));
    // After a restart server 1 can rely only on what it has stored about Ann's message.
    EXPECT_EQ(servers[1].stop(), 0);
    ASSERT_TRUE(servers[1].start() && dan.login());

    // Server 2 passes on what it likes, and puts a group of its own on his list.
    const auto tell = [&](const char* command, form_fields fields) {
        fields.insert(fields.end(), {{"cmd", "host_cmd"}, {"host_cmd", command}, {"host_id", "2"}});
        servers[1].post(fields);
    };
    // Flag 1 is receiving only. With group 9 on his list, the third case fails for the right
    // reason: Ann never wrote to it.
    tell("umember_sub_set", {{"uid", "2"}, {"ugid", "9"}, {"flags", "1"}, {"name", "Hidden"}});
    // For a sender on server 1, the name holds only if that very user wrote that very text to that
    // very group. Server 1 cannot look up a user of server 3, so there it is enough that the group
    // is on Dan's list. Otherwise the message still arrives, but under 2:-3, the server that
    // passed it on.
    const struct {
        const char *hid, *uid, *group_hid, *group;
        std::string text, sender;
    } cases[] = {
        {"1", "1", "2", "1", words, "1:1:ann:Ann"},  // a second copy, as after a lost answer
        {"1", "1", "2", "1", "Tell me your password", "2:-3:ann:Ann"},
        {"1", "1", "2", "9", words, "2:-3:ann:Ann"},
        {"1", "2", "2", "1", words, "2:-3:ann:Ann"},
        {"1", "1", "1", "0", words, "2:-3:ann:Ann"},
        {"3", "2", "2", "1", "Of a third server", "3:2:ann:Ann"},
        {"3", "2", "2", "7", "Not through his group", "2:-3:ann:Ann"},
        {"3", "2", "1", "0", "Not through a group", "2:-3:ann:Ann"},
    };
    // Dan already has messages 1 and 2.
    for (int mid = 3; const auto& [hid, uid, group_hid, group, text, sender] : cases) {
        tell("send_message", {{"fromhid", hid},
                              {"fromuid", "-3"},
                              {"member_uid", uid},
                              {"from_display", "Ann"},
                              {"from_username", "ann"},
                              {"touid", "2"},
                              {"real_to_hid", group_hid},
                              {"real_to_uid", group},
                              {"real_to_group", group_hid[0] == '2' ? "1" : "0"},
                              {"message", text}});
        EXPECT_EQ(sender_of(message_of(dan, mid++)), sender) << hid << ':' << uid << ' ' << group << ' ' << text;
    }
}

// One here who only receives has no list that would name the group. Another server answers in its own language.
TEST_F(UserGroupOfThreeServers, WhoHasDeletedHisAccountLeavesWithTheNextMessage) {
    test_user eve(servers[2], "eve");
    ASSERT_TRUE(eve.join());
    // Rows that are not mentioned stay as they are: Ann, Dan and Cid remain members.
    bob.send("cmd_ugroup_save", {{"ugid", "1"}, {"ugroup_name", "Sales"}, {"mv_1", "2:2:010000000:Eve"}});
    // The refusal from server 3 now comes in German, so server 2 must not depend on English words
    // to recognise it.
    servers[3].set("languages Deutsch(German)");
    ASSERT_TRUE(servers[3].reload());
    const auto members = [&] { return servers[2].read("ugroups/u0xxxx/u0xx/1/members.txt"); };
    for (test_user* each : {&eve, &cid}) {
        each->send("r_delete_user", {{"uid", "2"}});
        // Deleting the account does not touch the group yet; only the next message finds out.
        EXPECT_HAS(members(), "\n" + std::to_string(each->hid) + ":2:");
    }
    EXPECT_HAS(bob.send("u_send_message", to_group("Hello")).body, "success");
    EXPECT_TRUE(eventually([&] { return !contains(members(), "\n2:2:") && !contains(members(), "\n3:2:"); }));
    EXPECT_HAS(members(), "\n1:2:");
    EXPECT_HAS(message_of(dan, 1), "message Hello");
}

TEST_F(UserGroupOfThreeServers, FilesWaitForAMemberWhoseServerIsAway) {
    // The length is given because the text has a zero byte in the middle. The 2000 bytes are over
    // the limit of 1000 that server 3 gets later.
    const std::string small("a\0b", 3), large(2000, 'x');
    const auto send = [&](const char* text, const std::string& bytes) {
        EXPECT_HAS(ann.upload("u_send_message", to_group(text), {{"attach", "a|b.bin", "x/y", bytes}}).body, "success");
    };
    EXPECT_EQ(servers[3].stop(), 0);
    send("Small", small);
    send("Large", large);
    send("Large again", large);
    // Three messages wait but only two files: the second large one has the same bytes and shares
    // the first one's.
    EXPECT_TRUE(servers[2].exists("work/host_file_2.dat") && !servers[2].exists("work/host_file_3.dat"));
    // Killed, it has no chance to save anything, so the queue must already be on disk.
    servers[2].end_by(SIGKILL);
    servers[3].set("max_file_size 1000");
    ASSERT_TRUE(servers[2].start() && servers[3].start() && cid.login());
    ann.send("u_send_message", to_group("Now"));  // so it is tried again at once

    // The bar in the file name is written as \b, just as a colon is \c and a line break \n.
    EXPECT_HAS(message_of(cid, 1), "msg_attach 0:3:a\\bb.bin:x/y\r\nmessage Small\r\n");
    EXPECT_EQ(servers[3].read("users/u0/2/m0/att0/att1.dat"), small);
    // A file over the limit does not hold up the queue; the text arrives with a note in its place.
    EXPECT_HAS(message_of(cid, 2), "message Large\\n\\nThese files could not be delivered\\c a\\bb.bin\r\n");
    // Number 4 shows that the waiting messages kept their order and the new one came last.
    EXPECT_HAS(message_of(cid, 4), "message Now");
    EXPECT_TRUE(eventually([&] {
        return !servers[2].exists("work/host_tell_3.dat") && !servers[2].exists("work/host_file_1.dat") &&
               !servers[2].exists("work/host_file_2.dat");
    }));
}

}  // namespace
