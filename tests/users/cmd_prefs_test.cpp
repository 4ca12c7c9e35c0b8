// The preference commands, with the real server.
#include <gtest/gtest.h>

#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "support/test_user.h"
#include "users/pref_table.h"

namespace {

using named_values = std::map<std::string, std::string>;

// As an old desktop client gets them, which has a line for each.
named_values prefs_of(test_user user) {
    // user is a copy, so the caller's own keeps its version. This version gets a line of "pref_",
    // name and value for each preference, and substr(5) takes off the prefix.
    user.version = "2.0a";
    named_values prefs;
    for (const std::string& line : line_split(user.send("reload_prefs").body))
        if (const text_halves halves = str_cut(line, ' '); line.starts_with("pref_"))
            prefs[std::string(halves.before.substr(5))] = lib_string_decode(halves.after);
    EXPECT_FALSE(prefs.empty()) << user.last.body;
    return prefs;
}

named_values with(named_values prefs, const named_values& changes) {
    for (const auto& [name, value] : changes) prefs[name] = value;
    return prefs;
}

TEST(PrefCommands, AFormChangesWhatItMarksAndNothingElse) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());

    // A browser sends nothing for an empty checkbox, so is_X tells that X was on the form. Marked
    // without a value, play_sound becomes false; sent at all, even as "0", it becomes true. The
    // page size is kept within limits: 500 becomes 100, and a missing one 2. Without a mark, or
    // with an empty one, nothing changes.
    const std::pair<form_fields, named_values> steps[] = {
        {{{"is_page_size", "1"}, {"page_size", "500"}, {"is_play_sound", "1"}},
         {{"page_size", "100"}, {"play_sound", "false"}}},
        {{{"page_size", "50"}, {"play_sound", "on"}, {"is_page_size", ""}}, {}},
        {{{"is_page_size", "1"}, {"is_play_sound", "1"}, {"play_sound", "0"}},
         {{"page_size", "2"}, {"play_sound", "true"}}},
        {{{"is_message_signature", "1"}, {"message_signature", "</textarea>\nAnn"}},
         {{"message_signature", "</textarea>\nAnn"}}},
        {{{"is_show_menu", "1"}, {"is_custom_text_10", "1"}, {"custom_text_10", "x"}},
         {{"show_menu", "false"}, {"custom_text_10", "x"}}},
        // The server's own counter, and what this server has no use for
        {{{"is_num_ugroups", "1"},
          {"num_ugroups", "5"},
          {"is_forward_to_email", "1"},
          {"forward_to_email", "on"},
          {"is_icq_enabled", "1"}},
         {}},
    };
    named_values expected = prefs_of(ann);
    const named_values defaults = expected;
    for (const auto& [fields, changes] : steps) {
        EXPECT_TRUE(contains(ann.send("cmd_save_prefs", fields).body, "Preferences Saved"));
        expected = with(expected, changes);
        // The whole map is compared, and expected carries the earlier steps along, so a change to
        // some other preference fails here too.
        EXPECT_EQ(prefs_of(ann), expected) << fields[0].first;
    }
    EXPECT_TRUE(contains(ann.get("cmd=cmd_prefs").body, "&lt;/textarea&gt;\nAnn</textarea>"));

    // A kill leaves only what had reached the disk, so the answered changes must have been saved
    // by then.
    server.end_by(SIGKILL);
    ASSERT_TRUE(server.start() && ann.login());
    EXPECT_EQ(prefs_of(ann), expected);
    ann.send("restore_default_prefs");
    EXPECT_EQ(prefs_of(ann), defaults);

    // A file inside info.dat.tmp makes that path a directory, so no file of that name can be
    // written. The failed save must not leave its change in memory either, as the comparison with
    // the defaults shows.
    server.write("users/u0/1/info.dat.tmp/in_the_way", "");
    for (const char* command : {"cmd_save_prefs", "cmd_set_prefs", "restore_default_prefs", "cmd_save_friend_prefs"})
        EXPECT_TRUE(contains(ann.send(command, {{"is_play_sound", "1"}}).body, "could not be saved")) << command;
    EXPECT_EQ(prefs_of(ann), defaults);
}

TEST(PrefCommands, TheDesktopClientKnowsThemByPosition) {
    test_server server("log_debug on 10MB 2 flush\nlog_tcp_data on 10MB 2 flush\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", "2.4c");
    ASSERT_TRUE(ann.join());
    EXPECT_TRUE(ann.send("reload_prefs")
                    .body.starts_with("result success\r\nonline_tellme true\r\noffline_tellme false\r\nprefs "));

    // A preference is named by its position in p_, or by c_name_ and c_value_ that share a number
    // with c_i_. Position 999 lies beyond the 321 values and x is no number; both are passed over
    // without an error.
    const form_fields changes = {{"p_210", "false"},         {"p_999", "x"},         {"p_x", "x"}, {"c_i_1", "1"},
                                 {"c_name_1", "online_msg"}, {"c_value_1", "a:b\nc"}};
    EXPECT_EQ(ann.send("cmd_set_prefs", changes).body, "result success\r\nmessage Preferences Saved\r\n");
    // The field for online is missing and so turned off, while offline is turned on: the two lines
    // go from true and false to false and true.
    EXPECT_EQ(ann.send("cmd_save_friend_prefs", {{"offline_check", "1"}}).body, "result success\r\nmessage OK\r\n");

    const std::vector<std::string> lines = line_split(ann.send("reload_prefs").body);
    ASSERT_EQ(lines.size(), 6u);  // the last two are about mailboxes
    EXPECT_EQ(lines[1] + "," + lines[2], "online_tellme false,offline_tellme true");
    const std::vector<std::string> values = lib_fields_decode(lines[3].substr(strlen("prefs ")), ':');
    ASSERT_EQ(values.size(), 321u);
    EXPECT_EQ(values[210], "false");
    EXPECT_EQ(values[pref_find("online_msg")->position], "a:b\nc");

    ann.send("cmd_set_prefs", {{"c_i_1", "1"}, {"c_name_1", "num_ugroups"}, {"c_value_1", "-500"}});
    EXPECT_EQ(prefs_of(ann)["num_ugroups"], "0") << "or he would lift his own limit";
    EXPECT_TRUE(ann.send("restore_default_prefs").body.starts_with("result success\r\nonline_tellme true\r\n"));
    EXPECT_TRUE(contains(ann.send("cmd_default_prefs_new").body, "\r\npref page_size:1:2:20:Messages on a page:"));

    // The same word is stored once by position and once by name. The client gets both back in
    // plain text, but neither the logs nor info.dat may show it.
    ann.send("cmd_set_prefs", {{"p_" + std::to_string(pref_find("icq_password")->position), "swordfish"}});
    ann.send("cmd_set_prefs", {{"c_i_1", "1"}, {"c_name_1", "jabber_gateways"}, {"c_value_1", "swordfish"}});
    EXPECT_EQ(prefs_of(ann)["icq_password"], "swordfish");
    EXPECT_TRUE(contains(ann.send("reload_prefs").body, ":swordfish:swordfish:"));
    ASSERT_EQ(server.stop(), 0);
    // This proves that the traffic was logged at all; otherwise the absence of the word below
    // would mean nothing.
    EXPECT_TRUE(contains(server.read("log/tcp_data.log"), "online_tellme"));
    for (const char* file : {"log/debug.log", "log/tcp_data.log", "users/u0/1/info.dat"})
        EXPECT_FALSE(contains(server.read(file), "swordfish")) << file;
}

TEST(PrefCommands, ThePositionsAreWrittenForTheClientsSources) {
    test_server server;
    // The result is looked for in the server's directory, so the tool has to run there.
    ASSERT_EQ(chdir(server.dir().c_str()), 0);
    EXPECT_EQ(server.tool({"-clientprefs"}).status, 0);
    EXPECT_TRUE(contains(server.read("cl/pref_nums.c"), "\nconst int pref_num_show_menu = 210;\n"));
}

TEST(PrefCommands, OnlyAnAdministratorSetsDefaultsAndGivesThemToAll) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob", desktop_client), cat(server, "cat"), dan(server, "dan");
    ASSERT_TRUE(ann.join() && bob.join() && cat.join());
    bob.send("cmd_save_prefs");
    cat.send("cmd_save_prefs", {{"is_page_size", "1"}, {"page_size", "30"}});

    form_fields fields = {{"is_page_size", "1"}, {"page_size", "30"}, {"is_default_prefs", "true"}};
    for (const char* command :
         {"cmd_default_prefs", "cmd_default_prefs_new", "cmd_save_default_prefs", "cmd_save_prefs"})
        EXPECT_TRUE(contains(cat.send(command, fields).body, "You must be an administrator")) << command;
    EXPECT_TRUE(contains(ann.send("cmd_save_prefs", fields).body, "name=\"is_default_prefs\""));
    ASSERT_TRUE(dan.join());
    EXPECT_EQ(prefs_of(dan)["page_size"], "30");
    // A new default alone reaches dan, who joined after it, but not bob, who had saved his
    // preferences before.
    EXPECT_EQ(prefs_of(bob)["page_size"], "20");

    // Bob has to be listening before the save, or the reload_prefs meant for him could be missed.
    // The select_ field added below carries the value to existing users as well.
    connection pushes = bob.listen();
    fields.push_back({"select_page_size", "on"});
    EXPECT_TRUE(contains(ann.send("cmd_save_default_prefs", fields).body, "(and updated for 2 of 4 local users)"));
    EXPECT_EQ(prefs_of(bob)["page_size"], "30");
    EXPECT_TRUE(contains(read_reply(pushes).body, "reload_prefs"));

    // More than are done within the request
    server.write("users/u2/254/info.dat", "page_size 50\n");
    // With the four from before, 250 more make 254, so the file written above belongs to the last
    // of them. Its 50 turned into 40 shows that the work reached the end.
    ann.send("cmd_add_users", {{"base_name", "user"}, {"num_to_add", "250"}});
    fields[1].second = "40";
    EXPECT_TRUE(contains(ann.send("cmd_save_default_prefs", fields).body, "for 254 of 254 local users)"));
    EXPECT_TRUE(contains(ann.last.body, "name=\"tok\" value=\"1_1_")) << "the page that comes late still works";
    EXPECT_EQ(server.read("users/u2/254/info.dat"), "page_size 40\n");
}

TEST(PrefCommands, TheChoiceOfFeaturesIsACookieAndThreePreferences) {
    test_server server("use_discussions false\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    // Each step starts from what the one before it left. In the third, the text behind the line
    // break must not reach the cookie, where it would begin a header of its own. The last marks
    // chat rooms alone, yet instant messages are taken from the form too and come back on.
    const struct {
        form_fields fields;
        const char *cookie, *messages, *chat_rooms;
    } steps[] = {
        {{}, "", "true", "true"},
        {{{"show_features", "3"}}, "3", "", "true"},
        {{{"show_features", "9\r\nX-Mine: 1"}}, "9", "", ""},
        {{{"is_use_chat_rooms", "1"}, {"use_instant_messages", "on"}}, "1", "true", ""},
    };
    for (const auto& step : steps) {
        ann.send("cmd_save_prefs", step.fields);
        EXPECT_EQ(ann.cookies["SHOW_FEATURES"], step.cookie);
        named_values prefs = prefs_of(ann);
        // A feature that this choice turned off reads as an empty text here, not as "false".
        EXPECT_EQ(prefs["use_instant_messages"] + "," + prefs["use_chat_rooms"],
                  std::string(step.messages) + "," + step.chat_rooms);
        EXPECT_EQ(prefs["use_discussions"], "true") << "what he may not use stays";
    }
}

TEST(PrefCommands, EachUserChoosesWhetherHeSeesSmileys) {
    test_server server;
    // With a template of nothing but the signature, the whole reply can be compared.
    server.write("tpl/prefs.htm", "||html_ref_encode_message_signature||");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.join() && bob.join());
    form_fields fields = {{"is_message_signature", "1"}, {"message_signature", "Hi :-)"}};
    bob.send("cmd_save_prefs", fields);
    // Marked without a value, show_smileys is off for ann, so she gets the text as typed. Bob sent
    // his form without the mark and still sees pictures.
    fields.push_back({"is_show_smileys", "1"});
    EXPECT_EQ(ann.send("cmd_save_prefs", fields).body, "Hi :-)");
    EXPECT_TRUE(contains(bob.send("cmd_prefs").body, "<img")) << bob.last.body;
}

}  // namespace
