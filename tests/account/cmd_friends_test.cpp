// The commands on the lists of friends and of ignored users.
#include <csignal>

#include "answers.h"

namespace {

// Runs the commands on friends and ignored users against a real server and checks both the answer
// and the list that results. Bob acts in most tests: names() reads his list back by a further
// request, so a step is judged by what the server has kept. The accounts join in a fixed order,
// and the tests count on the numbers that this gives: Ann 1, Bob 2, Carl 3. Members are built in
// the order of their declaration, so the server has to stand before the users that refer to it.
class Friends : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(server.start());
        ASSERT_TRUE(ann.join() && bob.join() && carl.join());
    }

    // Field 3, counted from zero, is the name shown: in "1:3:1:Al::carl" it is Al, and field 5 is
    // carl. A call sends a request and so replaces bob.last.
    std::string names() { return column_of(bob.send("cmd_friends"), "friend", 3); }

    test_server server{"user_add_self_friend false\nfriends_of_all_users nobody\nuser_max_add_all_friends 5"};
    test_user ann{server, "ann"}, bob{server, "bob", desktop_client}, carl{server, "carl"};
};

TEST_F(Friends, AreAddedAndDeletedInEveryWayAndOutlastACrash) {
    // The steps build on each other; list is what Bob sees after the step, sorted by name. The
    // outcome is only the beginning of the answer, so a bare "+" takes any success. A failed step
    // must leave the list alone: the mistyped name keeps cmd_save_friends from deleting Ann,
    // though her row is ticked. In the step after it row 1 deletes Ann, the user field adds Bob,
    // and row 2 turns Dora into Emma, all at once.
    const struct {
        const char* command;
        form_fields fields;
        const char *outcome, *list;
    } steps[] = {
        {"u_friends_add", {{"user", "CARL"}}, "+Carl has been added", "Carl"},
        {"u_friends_add", {{"uid", "3"}, {"hid", "1"}}, "+Carl is on your list of friends already", "Carl"},
        {"u_friends_add", {{"user", "nobody"}}, "-There is no user called nobody", "Carl"},
        {"u_friends_add", {{"uid", "99"}, {"display", "Ghost"}}, "-No such user", "Carl"},
        {"u_friends_add", {{"uid", "1"}, {"hid", "9"}, {"display", "Ghost"}}, "-No such user", "Carl"},
        {"u_friends_add", {{"email", "d@x.example"}, {"display", "Dora"}}, "+Dora has been added", "Carl Dora"},
        {"u_friends_add", {{"email", "D@X.example"}}, "+D@X.example is on your list", "Carl Dora"},
        {"r_friends_add", {{"c_uid_1", "1"}}, "-Tick the people", "Carl Dora"},
        {"r_friends_add",
         {{"c_i_7", "on"}, {"c_uid_7", "1"}, {"c_display_7", "Forged"}, {"c_i_8", "on"}, {"c_user_8", "ann"}},
         "+Ann has been added",
         "Ann Carl Dora"},
        {"u_friends_del", {{"uid", "3"}, {"hid", "1"}}, "+Carl has been deleted from your list of friends", "Ann Dora"},
        {"u_friends_del", {{"uid", "3"}, {"hid", "1"}}, "-That user is not on your list", "Ann Dora"},
        {"del_friend", {{"uid", "1"}, {"hid", "1"}}, "+", "Dora"},
        {"cmd_add_all_friends", {}, "+2 friends have been added", "Ann Carl Dora"},
        {"cmd_save_friends",
         {{"c_i_1", "1"}, {"c_uid_1", "1"}, {"c_delete_1", "on"}, {"user", "typo"}},
         "-There is no user called typo",
         "Ann Carl Dora"},
        {"cmd_delete_friends",
         {{"c_i_1", "1"},
          {"c_uid_1", "1"},
          {"c_delete_1", "on"},
          {"user", "bob"},
          {"c_i_2", "1"},
          {"c_uid_2", "-3"},
          {"c_address_2", "d@x.example"},
          {"c_email_2", "e@x.example"},
          {"c_display_2", "Emma"}},
         "+",
         "Bob Carl Emma"},
        {"cmd_set_friend",
         {{"uid", "3"}, {"display", "Al"}, {"hot_key", "65"}, {"tell_online", "1"}, {"tell_offline", "0"}},
         "+",
         "Al Bob Emma"},
        {"set_contacted", {{"uid", "3"}, {"time", "1000000000"}}, "+", "Al Bob Emma"},
    };
    for (const auto& [command, fields, outcome, list] : steps) {
        EXPECT_TRUE(answers(bob.send(command, fields), outcome)) << command;
        EXPECT_EQ(names(), list) << outcome;
    }
    // SIGKILL gives the server no time to write at its end, so whatever is read back below was on
    // the disk already.
    server.end_by(SIGKILL);
    ASSERT_TRUE(server.start() && bob.login());
    EXPECT_TRUE(match_of(bob.send("cmd_friends").body, "^friend 1:3:1:Al::carl:[0-9]+:5:65:1000000000\r"));
    // Reads the same reply as the line above, so no request may come between. The order is that of
    // the shown names Al, Bob, Emma.
    EXPECT_EQ(column_of(bob.last, "friend", 5), "carl bob e@x.example");

    // Five accounts now meet the limit of 5 from the settings; with three the same command went
    // through above.
    ASSERT_TRUE(test_user(server, "dora").create() && test_user(server, "emma").create());
    EXPECT_TRUE(answers(bob.send("cmd_add_all_friends"), "-There are too many users"));
}

TEST_F(Friends, ALongListGrowsOnlyWhileTheDiskHasRoom) {
    // No disk has that much room, so the server finds itself short of space on whatever machine
    // the test runs.
    server.set("min_free_disk_space 1000000 GB");
    ASSERT_TRUE(server.reload());
    // The numbers start at 0 in each call, so add(300) repeats the ten addresses of add(10) and
    // asks for 290 new ones.
    const auto add = [&](int count) {
        form_fields rows;
        for (int n = 0; n < count; n++) {
            const std::string number = std::to_string(n);
            rows.insert(rows.end(), {{"c_i_" + number, "on"}, {"c_email_" + number, "friend" + number + "@x.example"}});
        }
        return bob.send("r_friends_add", rows);
    };
    EXPECT_TRUE(answers(add(10), "+10 friends have been added"));
    EXPECT_TRUE(answers(add(300), "-That could not be saved"));
}

TEST_F(Friends, AreWatchedFromTheMomentTheyAreAddedUntilTheyAreDeleted) {
    const auto news_after = [&](const char* state) {
        // This first poll takes up news left from before, so that the second reports Carl's change
        // alone. The three calls use three different states, so that each is a real change.
        ann.get("cmd=r_popup_sub");
        carl.send("cmd_set_state", {{"state", state}});
        return match_of(ann.get("cmd=r_popup_sub").body, "data-friends=\"true\"").has_value();
    };
    EXPECT_FALSE(news_after("idle"));
    ann.send("u_friends_add", {{"user", "carl"}});
    EXPECT_TRUE(news_after("offline"));
    ann.send("u_friends_del", {{"uid", "3"}});
    EXPECT_FALSE(news_after("online"));
}

TEST_F(Friends, AreFoundByTheNameThatTheyShowWhenNobodyElseShowsIt) {
    carl.send("r_setuser", {{"display", "Charles the Bald"}});
    carl.send("r_setuser", {{"display", "Charles"}});
    // The name before the last one no longer finds him. The present one does, in any case of
    // letters, until Ann shows it too and it fits two people.
    EXPECT_TRUE(answers(bob.send("u_friends_add", {{"user", "charles the bald"}}), "-There is no user called"));
    EXPECT_TRUE(answers(bob.send("u_friends_add", {{"user", "cHARLES"}}), "+Charles has been added"));
    ann.send("r_setuser", {{"display", "Charles"}});
    EXPECT_TRUE(answers(bob.send("u_friends_add", {{"user", "Charles"}}), "-There is no user called Charles"));
}

TEST_F(Friends, KeepTheNamesTheyWereGivenAndOtherwiseFollowTheirOwn) {
    bob.send("cmd_add_all_friends");
    bob.send("cmd_set_friend", {{"uid", "1"}, {"display", "Boss"}});
    ann.send("r_setuser", {{"display", "Annie"}});
    carl.send("r_setuser", {{"display", "Aaron"}});
    EXPECT_EQ(names(), "Aaron Boss");
    bob.send("cmd_set_friend", {{"uid", "1"}, {"display", ""}});
    EXPECT_EQ(names(), "Aaron Annie");
    // With the following switched off the list shows the names stored with the entries: Carl from
    // when he was added, Annie from when her given name was emptied.
    bob.send("cmd_friends", {{"set_user_pref_update_friend_names", "false"}});
    EXPECT_EQ(names(), "Annie Carl");

    ann.send("u_friends_add", {{"user", "bob"}});
    bob.send("r_setuser", {{"display", "Robert"}});
    bob.logout();
    ASSERT_TRUE(bob.login());
    EXPECT_TRUE(contains(ann.get("cmd=r_popup_sub").body, "Robert is online"));
    EXPECT_TRUE(answers(ann.send("u_friends_del", {{"uid", "2"}}), "+Robert has been deleted"));
}

TEST_F(Friends, AreAddedByTheNameThatOthersSeeWhenOnlyOneHasIt) {
    carl.send("r_setuser", {{"display", "Carl Cox"}});
    EXPECT_TRUE(answers(ann.send("u_friends_add", {{"user", "cox"}}),
                        "-There is no user called cox. Did you mean: carl (Carl Cox)?"));
    EXPECT_TRUE(answers(ann.send("u_friends_add", {{"user", "carl COX"}}), "+Carl Cox has been added"));
}

TEST_F(Friends, NoListTellsOfAUserWhoIsOutOfReach) {
    server.set("authent_uses_full_email_address true");
    ASSERT_TRUE(server.reload() && test_user(server, "dora@far.example").create());
    // Dora has number 4, yet the answer is the one that a number without an account gets.
    for (const char* command : {"u_friends_add", "u_ignore_add", "user_list"})
        EXPECT_TRUE(answers(bob.send(command, {{"uid", "4"}}), "-No such user")) << command;
}

TEST_F(Friends, AnIgnoredUserGetsNoMessageThrough) {
    const form_fields message = {{"to", "bob"}, {"message", "Hello"}};
    EXPECT_TRUE(answers(bob.send("u_ignore_add", {{"uid", "2"}}), "-You cannot ignore yourself"));
    EXPECT_TRUE(answers(bob.send("u_ignore_add", {{"uid", "3"}, {"hid", "1"}, {"display", "Forged"}}),
                        "+Ignoring Carl - You will not receive any more messages from them"));
    EXPECT_EQ(column_of(bob.send("cmd_friends"), "ignore", 2), "Carl");
    EXPECT_FALSE(contains(carl.send("u_send_message", message).body, "Sent to"));
    bob.logout();
    EXPECT_FALSE(contains(carl.send("u_send_message", message).body, "Sent to"));

    ASSERT_TRUE(bob.login());
    EXPECT_TRUE(answers(bob.send("u_ignore_del", {{"uid", "3"}}), "+You can now receive messages from Carl"));
    EXPECT_TRUE(answers(bob.send("u_ignore_del", {{"uid", "3"}}), "-You are not ignoring"));
    carl.send("u_send_message", {{"to", "ann"}, {"message", "Be my friend"}});
    EXPECT_TRUE(
        contains(ann.send("add_friend_and_do", {{"uid", "3"}, {"hid", "1"}, {"mid", "1"}}).body, "Be my friend"));
    // That she can delete him shows that add_friend_and_do has put him on her list besides showing
    // the message.
    EXPECT_TRUE(answers(ann.send("u_friends_del", {{"uid", "3"}}), "+Carl has been deleted"));
}

}  // namespace
