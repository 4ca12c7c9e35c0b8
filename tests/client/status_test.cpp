#include <gtest/gtest.h>

#include "support/test_user.h"

namespace {

// The first word of every line.
std::string keys_of(const std::string& body) {
    std::string keys;
    for (size_t at = 0; at < body.size(); at = std::min(body.find('\n', at), body.size()) + 1)
        keys += body.substr(at, body.find_first_of(" \r", at) - at) + " ";
    return keys;
}

std::string line_of(const std::string& body, const std::string& key) {
    return match_of(body, "^" + key + " ([^\r]*)\r$").value_or("(none)");
}

TEST(ClientStatus, HasTheFormThatEachVersionReads) {
    test_server server("user_quota 2MB\ncheck_email_enabled false\nadmin_from 127.0.0.1\n");
    ASSERT_TRUE(server.start());
    test_user root(server, "root", "1.5a"), bob(server, "bob", "1.4z");
    ASSERT_TRUE(root.join() && bob.join());

    EXPECT_EQ(keys_of(root.send("s_info").body), "+ vv ");
    EXPECT_TRUE(match_of(root.last.body, "^vv (-1|0):1:1:0:0:1:1:1:1:1:0:1:0:0:0:0:0:[0-9]+:[0-9]+:0\r$"))
        << root.last.body;
    root.address = "127.0.0.9";
    ASSERT_TRUE(root.login());
    EXPECT_TRUE(match_of(root.last.body, "^vv (-1|0):1:1:0:0:1:1:1:1:0:1:0:")) << root.last.body;

    EXPECT_TRUE(keys_of(bob.send("s_info").body).starts_with("result server_info quota_used ")) << bob.last.body;
    EXPECT_TRUE(contains(bob.last.body, "\r\ncan_modify_account true\r\n"));
    EXPECT_FALSE(contains(bob.last.body, "is_root") || contains(bob.last.body, "broadcast"));
    EXPECT_EQ(line_of(bob.send("get_quota_used").body, "message"), "0");
    bob.version = desktop_client;
    EXPECT_TRUE(match_of(bob.send("s_info").body, "^vv 0:.*:2048:0\r$")) << bob.last.body;

    server.set("user_quota 0\n");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(match_of(bob.send("s_info").body, "^vv -1:.*:0:0\r$")) << bob.last.body;
    EXPECT_EQ(line_of(bob.send("get_quota_used").body, "message"), "");
    EXPECT_EQ(server.post({{"cmd", "listen_check"}, {"v1", "2.9e"}}).body, "+ OK\r\n");
}

TEST(ClientStatus, TheLoginBringsTheServersData) {
    test_server server(
        "max_file_size 1MB\nlocal_name a:b\nmanager boss@x.example\nfts_min_substring_length 6\nencryption_default 2\n"
        "default_ugroup_filter_index 3\nuse_chat_rooms false\nclient_run_external_program c:\\x\nguest_logins 4\n"
        "fts_enabled false\n");
    ASSERT_TRUE(server.start());
    test_user root(server, "root"), bob(server, "bob", desktop_client);
    ASSERT_TRUE(root.create() && bob.join());
    const std::string data = bob.last.body;
    EXPECT_TRUE(match_of(line_of(data, "ser_data"),
                         "^1048576:20000:10:0:[01]:1:[01]:0:0:0:0:a\\\\cb:0:[01]:6:1:1:1:1:1:0:2:1:0:3:1$"))
        << line_of(data, "ser_data");
    EXPECT_EQ(line_of(data, "sd"), "boss@x.example::1:0:1:0");
    EXPECT_EQ(count_of(line_of(data, "todo_vis"), ":"), 4);
    EXPECT_EQ(line_of(data, "run_external_program"), "c\\c\\\\x");

    const std::string rest = "todo_vis jg run_external_program result server_info vv ";
    const std::pair<const char*, std::string> forms[] = {
        {"2.4c", "ser_data server_info to_filter_list sd categories " + rest},
        {"2.0g", "ser_data server_info to_filter_list ae categories " + rest},
        {"2.0f",
         "server_version max_file_size max_msg_size max_attachments category1 category2 category3 category4 category5 "
         "category6 to_filter_list " +
             rest},
    };
    for (const auto& [version, keys] : forms) {
        bob.version = version;
        ASSERT_TRUE(bob.login());
        EXPECT_TRUE(contains(keys_of(bob.last.body), keys)) << keys_of(bob.last.body);
    }
    EXPECT_EQ(keys_of(server.post({{"cmd", "cmd_get_server_info"}, {"v1", "2.0g"}}).body),
              "result languages pop_host can_create guest_logins brand_text brand_image brand_image_checksum "
              "brand_web_page ");
}

TEST(ClientStatus, SavedDetailsBringTheServersDataAgainAndANewLanguageItsPhrases) {
    test_server server("languages English,Deutsch(German)\n");
    ASSERT_TRUE(server.start());
    test_user root(server, "root", desktop_client), bob(server, "bob", desktop_client);
    ASSERT_TRUE(root.join() && bob.join());
    const auto keys = [](const auto& reply) { return keys_of(reply.body); };
    const form_fields::value_type german{"language", "Deutsch(German)"};

    EXPECT_TRUE(keys(bob.send("update_details", {{"name", "Robert"}})).starts_with("result message ser_data "))
        << bob.last.body;
    EXPECT_EQ(keys(bob.send("update_details", {german, {"display", "<b>"}})), "result message ");
    EXPECT_TRUE(contains(keys(bob.send("update_details", {german})), " cur_language ser_data ")) << bob.last.body;
    EXPECT_EQ(line_of(bob.last.body, "xlt_name"), "Deutsch(German)");
    EXPECT_EQ(line_of(bob.last.body, "cur_language"), "Deutsch(German)");

    // He has those phrases already; and another's account changes nothing for an administrator's client.
    bob.send("r_setuser", {{"language", "English"}, {"lang_English", "999"}});
    EXPECT_TRUE(keys(bob.last).starts_with("result message cur_language ser_data ")) << bob.last.body;
    EXPECT_EQ(keys(root.send("r_setuser", {german, {"uid", "2"}})), "result message ");
    EXPECT_EQ(line_of(root.last.body, "result"), "success");
}

TEST(ClientStatus, AClientThatListensElsewhereThanWeThinkIsToldSo) {
    test_server server;
    ASSERT_TRUE(server.start());
    const std::string port = std::to_string(free_port());
    const form_fields listening{{"lport", port}, {"ctok", "7"}, {"ips", "10.0.0.1 127.0.0.1"}};
    test_user ann(server, "ann", desktop_client), bob(server, "bob");
    const auto complaint = [&](const form_fields& fields, const char* command = "s_info") {
        const std::string body = ann.send(command, fields).body;
        return keys_of(body) == "result message " ? line_of(body, "message") : "";
    };
    ASSERT_TRUE(ann.join() && bob.join());
    EXPECT_EQ(complaint(listening), "You were not listening on port " + port + " at login time");

    ASSERT_TRUE(ann.login(listening));
    EXPECT_EQ(complaint(listening), "");
    EXPECT_EQ(complaint({{"lport", port}, {"ctok", "8"}, {"ips", "127.0.0.1"}}), "Listen parameters don't match");
    EXPECT_EQ(complaint({}, "cmd_sub_data"), "You should be listening on port " + port);
    ann.version = "2.0c";
    EXPECT_EQ(complaint({}, "cmd_sub_data"), "");
    EXPECT_NE(complaint({}), "");

    bob.send("u_send_message", {{"to", "ann"}, {"message", "Nobody is at that port"}});
    EXPECT_TRUE(eventually(
        [&] { return complaint(listening) == "I couldn't connect to port " + port + " last time I tried"; }));
}

TEST(ClientStatus, WhatHasWaitedIsHandedOverAndUpdatesOnlyOnce) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client), bob(server, "bob", desktop_client);
    ASSERT_TRUE(ann.join() && bob.join());
    ann.send("u_friends_add", {{"hid", "1"}, {"uid", "2"}});
    bob.send("u_send_message", {{"to", "ann"}, {"message", "Hello"}});
    bob.send("u_talk", {{"hid", "1"}, {"uid", "1"}});

    const std::string first = ann.send("cmd_update_data").body;
    EXPECT_TRUE(keys_of(first).starts_with("result talk_request friend friend TYPE msg_counts ")) << first;
    EXPECT_EQ(line_of(first, "talk_request"), "1:2:1:Bob");
    EXPECT_TRUE(line_of(first, "TYPE").starts_with("xmsg new_friend 1\\c2\\c")) << first;
    EXPECT_EQ(line_of(first, "message"), "Hello");
    EXPECT_EQ(keys_of(ann.send("cmd_update_data", {{"small_update", "1"}, {"msg_from", "999"}}).body),
              "result talk_request msg_counts ");
}

}  // namespace
