// What crosses the subsystems, on a master whose every store is filled and whose every listener and child runs.
#include <gtest/gtest.h>

#include "admin/console_site.h"
#include "messages/message_site.h"
#include "support/test_network.h"
#include "support/test_relay.h"

namespace {

// Groups and chat rooms are numbered in one series, so the group that SetUp makes first has gid 1
// and the room that follows has gid 2.
const form_fields group{{"gid", "1"}}, first_article{{"gid", "1"}, {"item", "1"}}, room{{"gid", "2"}},
    user_group{{"ugid", "1"}}, talk{{"tid", "1"}, {"hid", "1"}};

// Ann (1) is the administrator. Bob (2) has something everywhere, and Cid (3) shares it with him.
class Seams : public testing::Test {
protected:
    // The order of the steps decides the numbers that the tests use: the first post is item 1, the
    // first talk tid 1, Bob's message to Cid mid 1. A step put in between could shift them. A
    // failed ASSERT here also keeps the test body from running.
    void SetUp() override {
        // The settings must be in place before servers.start(). The listeners they name are open
        // by now, so a call to one connects even if no test accepts it, as with news.
        server.set(relay.settings() + "smtp_listen true\nsmtp_port " + std::to_string(smtp_port) +
                   "\nnntp_listen true\nnntp_port " + std::to_string(nntp_port) + "\npull_host " + address_of(news) +
                   "\njabber_gateways_enabled true\njabber_server_port " + std::to_string(jabber_port) +
                   "\njabber_gateway gw.test " + address_of(gateway) +
                   " @icq ICQ Number Password 1\nexternal_process /bin/cat\nchat_timeout 1 hour\n");
        ASSERT_TRUE(servers.start() && ann.join() && bob.join() && cid.join());

        bob.send("r_newgroup", {{"title", "Workshop"}, {"defaultpost", "on"}});
        bob.send("r_newchat", {{"title", "Hall"}, {"defaultpost", "on"}});
        bob.upload("r_post", {{"gid", "1"}, {"subject", "Quagmire"}, {"message", "Bog"}},
                   {{"attach", "map.txt", "text/plain", "North"}});
        for (test_user* each : {&bob, &cid}) {
            each->send("group_items", group);
            each->send("chat_list", room);
        }
        bob.send("cmd_chat_say", {{"gid", "2"}, {"message", "Good morning"}});
        // Each member starts with the host and user number: 1:2 is Bob and 1:3 is Cid, both on
        // host 1. The tests then ask for the team as ugid 1.
        ann.send("cmd_ugroup_save", {{"ugid", "0"},
                                     {"ugroup_name", "Team"},
                                     {"v1", desktop_client},
                                     {"mv_1", "1:2:011100000:bob"},
                                     {"mv_2", "1:3:011101000:cid"}});
        cid.send("u_friends_add", {{"user", "bob"}});
        write_to(bob, "cid", "Hello Cid");
        bob.send("u_talk", {{"hid", "1"}, {"uid", "3"}});
        bob.send("cmd_talk_say", {{"tid", "1"}, {"hid", "1"}, {"message", "A word in private"}});
        cid.send("cmd_talk_refresh", talk);
        bob.send("cmd_save_prefs", {{"is_jabber_gateways_listed", "1"},
                                    {"tr__icq_user", "12345"},
                                    {"tr__icq_pass", "pw"},
                                    {"is_check_email", "1"},
                                    {"ce_host_1", address_of(mailbox)},
                                    {"ce_user_1", "bob"},
                                    {"ce_pass_1", "pw"},
                                    {"ce_enabled_1", "1"}});
    }

    static std::string address_of(const listener& peer) { return "127.0.0.1:" + std::to_string(peer.port()); }

    // Members are built in this order: nntp_port needs smtp_port, whose successor free_port has
    // checked too, and server and the users need servers. Destruction runs backwards, so the
    // listeners and the relay outlive the servers.
    const int smtp_port = free_port(), nntp_port = smtp_port + 1, jabber_port = free_port();
    test_relay relay;
    listener news, gateway, mailbox;
    test_network servers{1};
    test_server& server = servers[1];
    test_user ann{server, "ann"}, bob{server, "bob"}, cid{server, "cid"};
};

struct sight {
    const char* command;
    form_fields fields;
    const char* text;
};

TEST_F(Seams, ADeletedUserIsGoneFromEveryListAndWhatHeWroteStays) {
    const sight lists[] = {{"cmd_friends", {}, "uid=2"},
                           {"r_members", group, "Bob"},
                           {"cmd_chat_users", room, "user-1-2"},
                           {"cmd_get_ugroup", user_group, "uid=2"},
                           {"cmd_talk", talk, "Leave Conversation"}};
    // Without this round before the deletion, a wrong command or a misspelt text would pass the
    // EXPECT_LACKS below.
    for (const sight& each : lists) EXPECT_HAS(page_after(cid, each.command, each.fields), each.text);

    EXPECT_HAS(page_after(ann, "r_delete_user", {{"uid", "2"}}), "successfully deleted");
    for (const sight& each : lists) EXPECT_LACKS(page_after(cid, each.command, each.fields), each.text);
    EXPECT_HAS(page_after(cid, "group_item", first_article), "map.txt");
    EXPECT_HAS(opened(cid, 1), "Hello Cid");
    // Bob said this in the talk and did not send it as a message; Cid finds it as message 2,
    // behind the greeting that is message 1.
    EXPECT_HAS(opened(cid, 2), "A word in private");

    ASSERT_EQ(server.stop(), 0);  // which hands out the transcripts of the rooms
    // Looked at after the stop, so that a directory written again during shutdown would be noticed
    // too.
    EXPECT_FALSE(server.exists("users/u0/2"));
}

TEST_F(Seams, EveryStoreFollowsANewHostId) {
    // Both hosts are down before the number changes, so the next start has to carry the stored ids
    // from 1 to 12. The accounts exist by then, hence login and not join.
    for (const int hid : {2, 1}) ASSERT_EQ(servers[hid].stop(), 0);
    server.set("hid 12");
    ASSERT_TRUE(servers.start() && bob.login() && cid.login());

    const sight his_own[] = {{"cmd_list_groups", {}, "Workshop"},
                             {"cmd_group_mod", group, "Delete the group"},
                             {"cmd_edit", first_article, "Bog"},
                             {"r_files_search", group, "map.txt"},
                             {"cmd_chat_config", room, "Delete the room"},
                             {"cmd_ugroup_list", {}, "Team"},
                             {"cmd_prefs", {}, "12345"}};
    for (const sight& each : his_own) EXPECT_HAS(page_after(bob, each.command, each.fields), each.text);
    // The links in these pages name Bob by host and user. A record left at the old number would
    // give hid=1&uid=2, which does not match.
    const sight seen_by_cid[] = {{"cmd_friends", {}, "hid=12&uid=2"},
                                 {"show_msg", {{"mid", "1"}}, "hid=12&uid=2"},
                                 {"group_item", first_article, "hid=12&uid=2"},
                                 {"cmd_get_ugroup", user_group, "hid=12&uid=2"}};
    for (const sight& each : seen_by_cid) EXPECT_HAS(page_after(cid, each.command, each.fields), each.text);
    // The search word is from the text of the post and the expected one from its subject, so a
    // page that merely repeats the query does not pass. The index may lag behind, hence the
    // repeated asking.
    EXPECT_TRUE(eventually([&] { return contains(cid.get("cmd=ft_search&search_string=bog").body, "Quagmire"); }));
    EXPECT_TRUE(servers[2].wait_for("hosts.dat", "\n12 "));
}

TEST_F(Seams, AReloadTheDailyJobsAndAStopLeaveNothingBehindWhileEveryPeerIsConnected) {
    // Keeps the connections open until the test ends, through the reload, the daily jobs and the
    // stops. A failed attempt leaves only a closed entry behind.
    std::vector<connection> held;
    for (const int port : {smtp_port, nntp_port, jabber_port})
        ASSERT_TRUE(eventually([&] { return bool(held.emplace_back(connection::to(port))); })) << port;
    for (listener* peer : {&gateway, &mailbox}) ASSERT_TRUE(held.emplace_back(peer->accept()));
    // Compared by pid below: a child that the reload or the daily jobs restarted, added or lost
    // would change the list.
    const std::vector<pid_t> programs = server.processes();
    EXPECT_EQ(programs.size(), 4u) << "server, watchdog, lookups, indexer";

    ASSERT_TRUE(server.reload());
    EXPECT_HAS(server.command("cmd_daily_now"), "+OK");
    // The daily jobs may still run when the command has answered, so their log line is awaited
    // before the processes are compared.
    ASSERT_TRUE(server.wait_for("log/info.log", "Finished background operations"));
    EXPECT_EQ(server.processes(), programs);
    EXPECT_HAS(page_after(cid, "group_item", first_article), "map.txt");
    EXPECT_HAS(page_after(cid, "cmd_chat_items", room), "Good morning");
    EXPECT_HAS(page_after(cid, "cmd_talk", talk), "Leave Conversation");

    for (const int hid : {1, 2}) {
        ASSERT_EQ(servers[hid].stop(), 0);
        EXPECT_TRUE(servers[hid].processes().empty());
        EXPECT_HAS(servers[hid].read("log/info.log"), "All files correctly closed");
        EXPECT_HAS(servers[hid].read("log/info.log"), "All memory correctly freed");
    }
}

// A feature can be switched off by a permission or, for the whole server, by a setting. Either way
// its place has to vanish and each command in refusals has to be answered with its text.
struct feature {
    const char* setting;
    const char* permission;
    const char* place;  // in the menu, or on the page of friends
    std::vector<sight> refusals;
};

const feature features[] = {
    {"use_discussions",
     "disable_discussions",
     "discussions_only=on",
     {{"r_newgroup", {{"title", "Another"}}, "not allowed to use groups"},
      {"group_item", first_article, "not allowed to use groups"},
      {"r_post", {{"gid", "1"}, {"subject", "S"}, {"message", "M"}}, "allowed to post"}}},
    {"use_chat_rooms",
     "disable_chat_rooms",
     "chats_only=on",
     {{"r_newchat", {{"title", "Another"}}, "allowed to create chat rooms"},
      {"cmd_chat_say", {{"gid", "2"}, {"message", "M"}}, "not allowed to use chat rooms"}}},
    {"use_user_groups",
     "disable_user_groups",
     "cmd=cmd_ugroup_list",
     {{"cmd_ugroup_send", user_group, "may not use user groups"}}},
    {"use_instant_messages",
     "disable_instant_messages",
     "cmd=read_old_messages",
     {{"u_send_message", {{"to", "cid"}, {"message", "M"}}, "may not use the instant message feature"}}},
    {"use_todo", "disable_todo_feature", "cmd=todo", {{"save_todo", {{"text", "Milk"}}, "not allowed"}}},
};

TEST_F(Seams, AFeatureThatIsSwitchedOffIsRefusedAndGoneFromThePages) {
    // Both pages in one string: an entry is found when either has it, and gone only when neither
    // has.
    const auto places = [&] { return page_after(bob, "quick_menu") + page_after(bob, "cmd_friends"); };
    const auto expect_off = [&](const feature& off) {
        SCOPED_TRACE(off.setting);
        EXPECT_LACKS(places(), off.place);
        for (const sight& refusal : off.refusals)
            EXPECT_HAS(page_after(bob, refusal.command, refusal.fields), refusal.text);
    };

    const form_fields permissions = form_of(page_after(ann, "cmd_get_permissions"), "cmd_set_permissions");
    std::string all_off;
    for (const feature& each : features) {
        EXPECT_HAS(places(), each.place);
        ann.post(with(permissions, {{std::string("c_f_") + each.permission + "_0", "on"}}));
        expect_off(each);
        // Restores the permissions, so that each round tests one feature alone and the refusals
        // after the reload come from the settings, not from a leftover permission.
        ann.post(permissions);
        all_off += std::string(each.setting) + " false\n";
    }

    server.set(all_off);
    ASSERT_TRUE(server.reload());
    for (const feature& each : features) expect_off(each);
}

}  // namespace
