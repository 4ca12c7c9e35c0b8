// An account as its owner, an administrator and others change and see it.
#include "answers.h"

namespace {

// Ann is the administrator, at a browser; Bob is at a desktop client.
class Account : public testing::Test {
protected:
    void SetUp() override {
        // Written before the start, so that the server has these fields from its first request on.
        // With city_change 3 Bob can fill in his empty city; with phone_change 1 a phone that he
        // sends is not taken.
        append_file(server.path("user_fields.dat"), "birthday_usage 1\ncustom0_usage 1\ncity_usage 1\ncity_change 3\n"
                                                    "phone_usage 1\nphone_change 1\nf_broadcast_change 0\n");
        ASSERT_TRUE(server.start());
        // They join one after the other for the numbers that the tests use: Ann 1, Bob 2, Carl 3.
        ASSERT_TRUE(ann.join() && bob.join() && carl.join());
    }

    void reload_with(const std::string& settings) {
        server.set(settings);
        // An ASSERT leaves only this function; the test that called it goes on after a failed
        // reload.
        ASSERT_TRUE(server.reload());
    }

    // Asked without a session, and with the name in capitals, which has to find bob all the same.
    std::string state_of_bob() { return outcome_of(server.get("/parlevo?cmd=get_state&user=BOB")); }

    test_server server;
    test_user ann{server, "ann"}, bob{server, "bob", desktop_client}, carl{server, "carl"};
};

TEST_F(Account, AUserChangesHisOwnFieldsAndNoOthers) {
    EXPECT_EQ(column_of(bob.send("user_setup_data"), "field", 0),
              "user display pass email name hello details_visible messages_from birthday city custom0");
    EXPECT_TRUE(answers(
        bob.send("update_details", {{"display", "Robert"}, {"birthday", "1990-02-28"}, {"city", "Oslo"}}), "+"));
    // February has no 30th day, and the refusal covers the whole request: the record read next
    // still says Robert, not Lost.
    EXPECT_TRUE(answers(bob.send("update_details", {{"display", "Lost"}, {"birthday", "1990-02-30"}}), "-That is not"));
    const std::string before = record_of(server, "bob");
    EXPECT_TRUE(contains(before, "|4:Robert|7:Oslo|") && contains(before, "|0=1990128|"));

    const form_fields not_his = {{"user", "robert"},        {"city", "Rome"},    {"phone", "555"},
                                 {"permissions", "5"},      {"f_root", "1"},     {"f_broadcast", "1"},
                                 {"f_deleted", "1"},        {"quota", "9GB"},    {"last_ip", "x"},
                                 {"is_admin_page", "true"}, {"certificate", "x"}};
    // He is told of a success, though none of these values may reach his record; even Oslo has to
    // stand.
    EXPECT_TRUE(answers(bob.send("r_setuser", not_his), "+User details saved"));
    // Masks the one character behind "|1=", which a save may change: "|1=3" and "|1=4" both become
    // "|1=N". A second digit would stay and show as a difference.
    const auto unnumbered = [](std::string line) { return line.replace(line.find("|1=") + 3, 1, "N"); };
    EXPECT_EQ(unnumbered(record_of(server, "bob")), unnumbered(before));

    for (const char* command : {"r_setuser", "u_modify", "r_delete_user"}) {
        EXPECT_TRUE(answers(bob.send(command, {{"uid", "3"}, {"display", "Taken"}}), "-You must be an administrator"));
        EXPECT_TRUE(answers(ann.send(command, {{"uid", "3"}, {"hid", "2"}}), "-That user's account is on another"));
    }
    // Unlike the commands above, update_details does not refuse a foreign uid, but Carl's display
    // name has to stay as it was.
    EXPECT_TRUE(answers(bob.send("update_details", {{"uid", "3"}, {"name", "Mine"}}), "+"));
    EXPECT_TRUE(contains(record_of(server, "carl"), "|4:Carl|"));

    EXPECT_TRUE(answers(carl.send("r_setuser", {{"pass", "new-one"}}), "-The two passwords"));
    // Two empty passwords mean no change: he can still log in with the old one.
    EXPECT_TRUE(answers(carl.send("r_setuser", {{"pass", ""}, {"pass2", ""}}), "+") && carl.login());
    EXPECT_TRUE(answers(carl.send("r_setuser", {{"pass", "new-one"}, {"pass2", "new-one"}}), "+"));
    // The session outlasts the change of password, so this has to be asked before he logs in
    // again.
    EXPECT_TRUE(answers(carl.send("login_check"), "+YES"));
    EXPECT_FALSE(carl.login());
    EXPECT_TRUE(carl.login({{"pass", "new-one"}}));
}

TEST_F(Account, TheFullNameGoesWithTheDisplayNameUntilAnotherIsGiven) {
    // Each row goes on from the record that the one before has left. |3: holds the full name and
    // |4: the one displayed. In the first row Bob comes back unchanged, so the full name moves to
    // Zoe with the display name. Zoe Brown in the second is a choice of its own and stays from
    // then on, even past the fourth row, where both are equal.
    const struct {
        const char *display, *name, *stored;
    } steps[] = {{"Zoe", "Bob", "|3:Zoe|4:Zoe|"},  // the page sends back what it has shown
                 {"Zoe", "Zoe Brown", "|3:Zoe Brown|4:Zoe|"},
                 {"Zed", "Zoe Brown", "|3:Zoe Brown|4:Zed|"},
                 {"Zoe Brown", "Zoe Brown", "|3:Zoe Brown|4:Zoe Brown|"},
                 {"Zed", "Zoe Brown", "|3:Zoe Brown|4:Zed|"}};  // it only happened to be the same
    EXPECT_FALSE(contains(record_of(server, "bob"), "|g:")) << "accounts of earlier releases have no mark either";
    for (const auto& [display, name, stored] : steps) {
        EXPECT_TRUE(answers(bob.send("r_setuser", {{"display", display}, {"name", name}}), "+"));
        EXPECT_TRUE(contains(record_of(server, "bob"), stored)) << record_of(server, "bob");
    }
}

TEST_F(Account, AnAdministratorChangesRightsAndBans) {
    EXPECT_TRUE(contains(ann.send("u_modify", {{"uid", "2"}}).body, "name=\"f_banned\""));
    EXPECT_FALSE(contains(ann.last.body, "name=\"f_root\"")) << "it would count for nothing beside a default group";
    EXPECT_TRUE(answers(ann.send("r_setuser", {{"uid", "2"}, {"permissions", "77"}}), "-Invalid option"));
    EXPECT_TRUE(answers(ann.send("r_setuser", {{"uid", "2"}, {"permissions", "5"}, {"phone", "555"}}), "+"));
    // His new permissions let him change Carl's account, which a plain user is refused.
    EXPECT_TRUE(answers(bob.send("r_setuser", {{"uid", "3"}, {"f_banned", "1"}}), "+"));
    EXPECT_FALSE(answers(carl.send("login_check"), "+YES") || carl.login());

    // A form without f_banned says nothing of the ban, so it stays. Below, is_f_banned tells that
    // the box was there, and the missing f_banned that it was not ticked; that lifts the ban.
    EXPECT_TRUE(answers(ann.send("r_setuser", {{"uid", "3"}, {"name", "Still Banned"}}), "+"));
    EXPECT_FALSE(carl.login());
    EXPECT_TRUE(answers(ann.send("r_setuser", {{"uid", "3"}, {"is_f_banned", "true"}}), "+"));
    EXPECT_TRUE(carl.login());

    // Replaces the groups while the server runs. They count from the reload on, and Carl then may
    // not even change his own name.
    server.write("permission_groups.dat", "100\nv:4|h:0|u:1|4:Fixed|f:524288|s:1|\n");
    reload_with("guest_logins 2");
    EXPECT_TRUE(answers(carl.send("r_setuser", {{"name", "Free"}}), "-You are not allowed"));
    EXPECT_FALSE(contains(carl.send("cmd_setup").body, "<button>Save"));
}

TEST_F(Account, DeletingEndsTheSessionAndFreesTheName) {
    EXPECT_TRUE(answers(ann.send("r_delete_user", {{"uid", "1"}}), "-The first account"));
    // Without a uid the command picks nobody, not even the caller.
    EXPECT_TRUE(answers(bob.send("r_delete_user"), "-No such user"));
    EXPECT_TRUE(answers(bob.send("r_delete_user", {{"uid", "2"}}), "+User account successfully deleted"));
    EXPECT_FALSE(answers(bob.send("login_check"), "+YES") || bob.login());
    EXPECT_TRUE(answers(ann.send("user_list", {{"uid", "2"}}), "-No such user"));
    // The name is free again but the number is not used twice: the new bob gets 4, not 2.
    EXPECT_TRUE(bob.join() && bob.uid == 4);

    reload_with("users_delete_accounts false\nguest_logins 2");
    EXPECT_TRUE(answers(carl.send("r_delete_user", {{"uid", "3"}}), "-Only an administrator"));
    EXPECT_TRUE(answers(ann.send("r_delete_user", {{"uid", "3"}}), "+"));
    EXPECT_FALSE(carl.login());

    reload_with("users_delete_accounts true");
    test_user guest(server, "guest");
    ASSERT_TRUE(guest.login({{"pass", ""}}));
    // The setting that lets users delete their accounts is on again, so it is his being a guest
    // that refuses him.
    EXPECT_TRUE(answers(guest.send("r_delete_user", {{"uid", std::to_string(guest.uid)}}), "-Only an administrator"));
    EXPECT_TRUE(answers(guest.send("r_setuser", {{"display", "Mine now"}}), "-You are not allowed"));
}

TEST_F(Account, OthersSeeOnlyWhatHeShowsThem) {
    const form_fields details = {{"email", "carl@secret.example"}, {"name", "Carl Hidden"}, {"custom0", "Never shown"}};
    const form_fields page = {{"uid", "3"}}, search = {{"search_text", "secret.ex"}};
    test_user dora(server, "dora");
    ASSERT_TRUE(dora.join());
    // Returns whether the viewer can find Carl by a piece of his e-mail address, and demands that
    // the page and the search result show his details in just that case. Otherwise a search could
    // tell what the page keeps back.
    const auto sees = [&](test_user& viewer) {
        const std::string shown = viewer.send("user_list", page).body,
                          listed = viewer.send("r_search_user", {{"search_text", "carl"}}).body;
        const bool found = contains(viewer.send("r_search_user", search).body, "Carl");
        EXPECT_TRUE(contains(shown, "Carl") && contains(listed, "Carl"));
        EXPECT_FALSE(contains(shown + listed, "Never shown") || contains(shown + listed, "abcdefgh"));
        for (const char* detail : {"secret.example", "Carl Hidden"}) {
            EXPECT_EQ(contains(shown, detail), found) << viewer.name;
            EXPECT_EQ(contains(listed, detail), found) << viewer.name;
        }
        return found;
    };
    ASSERT_TRUE(answers(carl.send("r_setuser", details), "+"));
    EXPECT_TRUE(sees(bob) && sees(dora));

    ASSERT_TRUE(answers(carl.send("r_setuser", {{"details_visible", "2"}}), "+"));
    // Putting Carl on their own lists must not open his details to them. What counts is whom he
    // has on his, as the step with Bob below shows.
    ASSERT_TRUE(answers(dora.send("u_friends_add", page), "+") && answers(bob.send("u_friends_add", page), "+"));
    EXPECT_FALSE(sees(bob) || sees(dora));
    EXPECT_FALSE(contains(bob.send("cmd_search_friends").body + bob.send("cmd_friends").body, "secret"));
    EXPECT_TRUE(sees(ann) && sees(carl));

    ASSERT_TRUE(answers(carl.send("u_friends_add", {{"user", "bob"}}), "+"));
    EXPECT_TRUE(sees(bob));
    EXPECT_FALSE(sees(dora));
    EXPECT_TRUE(answers(bob.send("user_list", {{"hid", "9"}, {"uid", "3"}}), "-"));
}

TEST_F(Account, AGuestWhoOnlyCameForSupportLearnsOfNobodyAndMailsNobody) {
    test_user guest(server, "guest");
    reload_with("guest_logins 1");
    ASSERT_TRUE(guest.login({{"pass", ""}}));
    EXPECT_TRUE(contains(guest.send("r_search_user", {{"search_text", ""}}).body, "Carl"));

    reload_with("guest_logins_for_online_support_only true");
    // The guest is still in the session from before the reload, so the setting has to count for
    // open sessions too. One set of fields serves all these commands.
    for (const char* command : {"r_search_user", "r_search_user_down", "user_list", "u_friends_add", "u_ignore_add",
                                "cmd_add_all_friends", "cmd_search_friends", "get_certificate", "r_send_email"})
        EXPECT_TRUE(answers(guest.send(command, {{"search_text", ""}, {"uid", "3"}, {"user", "carl"}}), "-Guests"))
            << command;
}

TEST_F(Account, PresenceFollowsTheUserBeforeHisKeyboard) {
    // The rows run on one session. Idle from the keyboard gives way to cmd_state_not_idle, but a
    // state that he has chosen does not: Offline and Idle both stand. The 2 is Idle to
    // cmd_set_state_new and Online to cmd_set_state, and an unknown word leaves the state as it
    // was.
    const struct {
        const char* command;
        form_fields fields;
        const char* state;
    } steps[] = {
        {"cmd_state_idle", {{"idle", "600"}}, "+Idle"},
        {"cmd_state_not_idle", {}, "+Online"},
        {"cmd_set_state", {{"state", "offline"}}, "+Offline"},
        {"cmd_state_idle", {}, "+Offline"},
        {"cmd_state_not_idle", {}, "+Offline"},
        {"cmd_set_state_new", {{"state", "2"}}, "+Idle"},
        {"cmd_state_not_idle", {}, "+Idle"},
        {"cmd_set_state", {{"state", "2"}, {"message", "At lunch\r\nsecond line"}}, "+Online"},
        {"cmd_set_state", {{"state", "asleep"}}, "+Online"},
    };
    for (const auto& [command, fields, state] : steps) {
        bob.send(command, fields);
        EXPECT_EQ(state_of_bob(), state) << command;
    }
    // Only the first line was kept, and the unknown state sent after it has not cleared it.
    EXPECT_TRUE(contains(record_of(server, "bob"), "|29:At lunch|"));
    // In UTF-8 the ü takes two bytes, here the 49th and 50th. The record ends after the 48th, so
    // the cut does not leave half a character.
    EXPECT_TRUE(answers(bob.send("set_status_message", {{"message", std::string(48, 'x') + "ü and more"}}), "+"));
    EXPECT_TRUE(contains(record_of(server, "bob"), "|29:" + std::string(48, 'x') + "|"));
    EXPECT_TRUE(answers(server.get("/parlevo?cmd=get_state&uid=99"), "-No such user"));

    bob.send("cmd_set_state", {{"state", "offline"}});
    server.stop();
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(answers(bob.send("login_check"), "+YES"));
    EXPECT_EQ(state_of_bob(), "+Offline");
}

TEST_F(Account, AToDoListIsReadByThoseWhomItsOwnerChose) {
    const auto can_read = [&](test_user& reader) { return contains(reader.send("todo", {{"uid", "3"}}).body, "Milk"); };
    const auto save = [&](const form_fields& fields) {
        return answers(carl.send("save_todo", form_fields{{"text", "Milk\r\n<b>|eggs"}} + fields), "+");
    };
    ASSERT_TRUE(save({}));
    // The line end comes back as a bare newline and the markup as text.
    EXPECT_TRUE(contains(carl.send("todo").body, "Milk\n&lt;b&gt;|eggs</textarea>"));
    EXPECT_FALSE(can_read(bob) || can_read(ann));
    ASSERT_TRUE(save({{"visibility", "3"}}));
    EXPECT_TRUE(can_read(ann) && !can_read(bob)) << "the administrator is everybody's friend at first";
    ASSERT_TRUE(save({{"visibility", "1"}, {"reminder", "on"}}));
    // A desktop client gets the text on one line, so the line break arrives as \n and the bar as
    // \b, two characters each.
    EXPECT_EQ(column_of(bob.send("todo", {{"uid", "3"}}), "text", 0), "Milk\\n<b>\\beggs");
    EXPECT_TRUE(answers(carl.send("save_todo", {{"text", std::string(20'001, 'x')}}), "-The to-do list is too long"));

    ASSERT_TRUE(carl.login());
    EXPECT_TRUE(contains(carl.get("cmd=r_popup_sub").body, "There is something on your to-do list"));
    reload_with("use_todo false");
    EXPECT_FALSE(can_read(carl) || save({}));
}

TEST(StatusMessage, OneThatCouldNotBeKeptIsNotConfirmed) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client);
    ASSERT_TRUE(ann.join());
    // A directory in place of the file makes writing fail even for root, whom permissions would
    // not stop. The file has to go first, as create_directories cannot put a directory over it.
    std::filesystem::remove(server.path("users/u0/1/info.dat"));
    std::filesystem::create_directories(server.path("users/u0/1/info.dat"));
    EXPECT_TRUE(answers(ann.send("set_status_message", {{"message", "At lunch"}}), "-That could not be saved"));
}

}  // namespace
