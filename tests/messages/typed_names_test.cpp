// Whom a typed name means, when somebody else has taken it.
#include "message_site.h"

namespace {

// Users and groups with overlapping names are set up on a server, and each test types such a name
// as a recipient, a friend or somebody to ignore. The server either acts on it or answers that
// there is more than one, and the tests then read the message lists and files to see that nobody
// else got anything. SetUp makes the clashes afresh for each test, so a test may rename or delete
// users freely.
class TypedNames : public testing::Test, protected message_site {
protected:
    void SetUp() override {
        ASSERT_TRUE(start());
        // The order matters: ann, bob and cid have the ids 1 to 3, so kim becomes 4 and chris 5,
        // and the tests look for these numbers in pages.
        for (test_user* user : {&kim, &chris, &dan, &mum}) ASSERT_TRUE(user->join());
        // From here on "Chris" is the display name of both kim and chris, while "kim" still means
        // one user only.
        kim.send("r_setuser", {{"display", "Chris"}});
        dan.send("r_setuser", {{"display", "Dan Dare"}});
        // Both have kim as a friend, and an outside address under the name Mum, which the user mum
        // shows too.
        for (test_user* user : {&bob, &cid}) {
            user->send("u_friends_add", {{"uid", std::to_string(kim.uid)}});
            user->send("u_friends_add", {{"email", "mother@home.example"}, {"display", "Mum"}});
        }
        form_group("Chess club", "c_can_see_1");
        form_group("ann", "c_can_see_1");
        form_group("sales@corp.example", "c_can_see_1");
        form_group("2024001", "c_can_see_1");
        form_group("Dan Dare", "c_can_find_1");
    }

    // Eve's part is played by a user group of the administrator's, with bob and cid in it.
    void form_group(const std::string& name, const std::string& right) {
        form_fields fields{{"ugroup_name", name}, {"showing_advanced_options", "1"}};
        for (test_user* member : {&bob, &cid}) {
            // The uid serves as the row number in the field names. The last character of right is
            // replaced by it, so c_can_see_1 becomes c_can_see_2 for bob and c_can_see_3 for cid;
            // right must therefore end in a single digit.
            const std::string row = std::to_string(member->uid);
            fields.insert(fields.end(), {{"c_i_" + row, "on"},
                                         {"c_hid_" + row, "1"},
                                         {"c_uid_" + row, row},
                                         {"c_receive_" + row, "on"},
                                         {"c_can_send_to_" + row, "on"},
                                         {right.substr(0, right.size() - 1) + row, "on"}});
        }
        ann.send("cmd_ugroup_save", fields);
    }

    test_user kim{server, "kim"}, chris{server, "chris"}, dan{server, "dan"}, mum{server, "mum"};
};

// A user name does not win over another's display name: "chris" is asked about because kim shows
// himself as Chris. Case makes no difference, as "Chess Club" finds the group Chess club, and a
// name that looks like an email address is refused even though a group bears it.
TEST_F(TypedNames, MeanOneOrAreAskedAbout) {
    const struct {
        const char *typed, *answer;
    } cases[] = {
        {"kim", "Sent to Chris"},
        {"chris", "There is more than one chris. Did you mean: chris (Chris), kim (Chris)?"},
        {"Mum", "There is more than one Mum. Did you mean: mum (Mum), mother@home.example (Mum)?"},
        {"ann", "There is more than one ann. Did you mean: ann (Ann), ann (user group 2 of ann)?"},
        {"Chess Club", "Sent to Chess club"},
        {"2024001", "Sent to 2024001"},
        {"Dan Dare", "Sent to Dan Dare"},  // the user group of that name is hidden from him
        {"mother@home.example", "send to email addresses on this system"},
        {"sales@corp.example", "send to email addresses on this system"},
    };
    for (const auto& [typed, answer] : cases) EXPECT_HAS(write_to(bob, typed, "Private"), answer) << typed;
    // One message each for kim and dan, and empty lists for chris, mum and ann: a name that is
    // asked about is delivered to none of its candidates.
    EXPECT_EQ(listed(kim) + "/" + listed(chris) + "/" + listed(mum) + "/" + listed(dan) + "/" + listed(ann), "1///1/");
    // The answer to cid has its colon written as \c, so the question is compared in that form.
    EXPECT_HAS(write_to(cid, "chris", "Private"), "more than one chris. Did you mean\\c chris (Chris), kim (Chris)?");
}

TEST_F(TypedNames, AreSettledByTheSendersChoice) {
    const std::string question = write_to(bob, "dan, chris", "Lunch?");
    EXPECT_HAS(question, "name=\"to\" value=\"chris\"");
    // The 4 is kim's id, so bob picks kim and not the user named chris. The choice has the number
    // 0 although chris is the second name typed.
    const auto choice = match_of(question, "type=\"radio\" name=\"to_choice_0\" value=\"(0:1:4:[^\"]*)\"");
    ASSERT_TRUE(choice) << question;
    // An empty choice settles nothing, and the question comes again.
    EXPECT_HAS(write_to(bob, "chris", "Lunch?", {{"to_choice_0", ""}}), "There is more than one chris");
    EXPECT_HAS(write_to(bob, "dan, chris", "Lunch?", {{"to_choice_0", *choice}}), "Sent to Dan Dare and Chris");
    EXPECT_EQ(listed(kim) + "/" + listed(chris), "1/");
}

TEST_F(TypedNames, OfStrangersAreNotGivenToWhoeverLogsInSo) {
    const std::string question = "There is more than one Chris. Did you mean: chris (Chris), kim (Chris)?";
    EXPECT_HAS(write_to(dan, "Chris", "Private"), question);
    EXPECT_HAS(dan.send("u_friends_add", {{"user", "Chris"}}).body, question);
    // Adding by uid needs no question, and once chris is on dan's list the bare name means him,
    // though kim still shows the same one.
    dan.send("u_friends_add", {{"uid", std::to_string(chris.uid)}});
    EXPECT_HAS(write_to(dan, "Chris", "Lunch?"), "Sent to Chris");
    EXPECT_EQ(listed(kim) + "/" + listed(chris), "/1");

    server.set("smtp_host 127.0.0.1:9\nphone_gateway @sms.example 49 +49\n");
    ASSERT_TRUE(server.reload());
    test_user caller(server, "+4917112345");
    ASSERT_TRUE(caller.join());
    const std::string page = write_to(dan, caller.name, "4711");
    EXPECT_HAS(page, "There is more than one +4917112345");
    const auto outside = match_of(page, "name=\"to_choice_0\" value=\"(0:1:-3:[^\"]*)\"");
    ASSERT_TRUE(outside) << page;
    EXPECT_HAS(write_to(dan, caller.name, "4711", {{"to_choice_0", *outside}}), "Sent to");
    EXPECT_HAS(server.read("work/email.que"), "4917112345@sms.example");
    // The same number as a group member: the row names -3 and not the caller's uid, so this
    // message has to reach the mail queue too, and the caller's own list stays empty.
    dan.send("cmd_ugroup_save", {{"ugroup_name", "Callers"},
                                 {"showing_advanced_options", "1"},
                                 {"c_i_0", "on"},
                                 {"c_hid_0", "1"},
                                 {"c_uid_0", "-3"},
                                 {"c_display_0", caller.name},
                                 {"c_receive_0", "on"}});
    write_to(dan, "Callers", "By way of a group");
    EXPECT_HAS(server.read("work/email.que"), "By way of a group");
    EXPECT_EQ(listed(caller), "");
}

TEST_F(TypedNames, ThatAFriendHasTakenSinceSettleNothing) {
    chris.send("r_setuser", {{"name", "Chris Miller"}});
    EXPECT_HAS(write_to(dan, "chris miller", "Lunch?"), "Sent to Chris");
    kim.send("r_setuser", {{"display", "Chris Miller"}});
    // bob has had kim as a friend since SetUp, but a display name that kim took later does not
    // make the friend the obvious answer.
    EXPECT_HAS(write_to(bob, "Chris Miller", "Private"),
               "more than one Chris Miller. Did you mean: kim (Chris Miller)");
    EXPECT_HAS(write_to(dan, "Chris Miller", "Private"), "Did you mean: ");
    chris.send("r_setuser", {{"details_visible", "4"}});
    EXPECT_HAS(write_to(dan, "Chris Miller", "Hello"), "Sent to Chris Miller") << "nobody is told of a hidden name";
    EXPECT_HAS(write_to(bob, "Chris", "Hello"), "more than one Chris") << "the name on his list still counts";
    // The one for chris is "Lunch?", sent before kim took the name. The one for kim is dan's
    // "Hello", which found only him once chris had hidden his details.
    EXPECT_EQ(listed(chris) + "/" + listed(kim), "1/1");
}

// They take the question for a failure.
TEST_F(TypedNames, MeanTheirOwnersToWhoeverCannotBeAsked) {
    test_user eve(server, "eve"), client(server, "client", desktop_client);
    ASSERT_TRUE(eve.join() && client.join());
    eve.send("r_setuser", {{"display", "Dan"}});
    eve.send("cmd_ugroup_save", {{"ugroup_name", "Dan"},
                                 {"showing_advanced_options", "1"},
                                 {"c_i_0", "on"},
                                 {"c_hid_0", "1"},
                                 {"c_uid_0", std::to_string(client.uid)},
                                 {"c_can_see_0", "on"}});
    // Makes sure that the client really sees eve's group; otherwise the next sends would succeed
    // for lack of a clash.
    ASSERT_TRUE(contains(server.read("users/u0/" + std::to_string(client.uid) + "/ugroups.dat"), "|Dan\n"));
    EXPECT_HAS(write_to(client, "dan", "By the client"), "result success");
    EXPECT_HAS(client.send("u_friends_add", {{"user", "dan"}}).body, "Dan Dare has been added");

    server.post({{"auth_user", mum.name},
                 {"auth_pass", mum.password},
                 {"cmd", "u_send_message"},
                 {"to", "dan"},
                 {"message", "By a script"}});
    write_to(mum, "dan", "By a script that has logged in");
    // Three senders who cannot be asked have each reached dan: the client, a script that gives its
    // password along with the request, and one with a session but without a browser's headers.
    EXPECT_EQ(listed(dan), "3 2 1");
    // Browsers send this header by themselves; with it mum counts as somebody who can answer, and
    // is asked.
    mum.extra_headers = "Sec-Fetch-Site: same-origin\r\n";
    EXPECT_HAS(write_to(mum, "dan", "At a browser"), "There is more than one dan");

    // With kim on the client's list the name no longer goes to its owner without question, so the
    // send fails and chris gets nothing.
    client.send("u_friends_add", {{"uid", std::to_string(kim.uid)}});
    EXPECT_HAS(write_to(client, "chris", "Private"), "more than one chris") << "his friend is called so";
}

TEST_F(TypedNames, AddAndIgnoreNobodyElse) {
    const std::string page = bob.send("u_friends_add", {{"user", "Chris"}}).body;
    EXPECT_HAS(page, "There is more than one Chris");
    EXPECT_HAS(page, "name=\"uid\" value=\"5\"");
    EXPECT_HAS(cid.send("u_ignore_add", {{"user", "Chris"}}).body, "There is more than one Chris");
    // The question alone must write nothing into either list.
    EXPECT_LACKS(server.read("users/u0/2/friends.dat") + server.read("users/u0/3/ignore.dat"), "|chris\n");
    // Sends the uid that the page offered, which is enough to add chris without another question.
    EXPECT_HAS(bob.send("u_friends_add", {{"hid", "1"}, {"uid", "5"}}).body, "Chris has been added");
}

TEST_F(TypedNames, OfADeletedFriendAreForgotten) {
    // bob is away while kim is deleted, so his file still names kim afterwards. The login is what
    // removes the entry.
    bob.logout();
    ann.send("r_delete_user", {{"uid", std::to_string(kim.uid)}});
    EXPECT_HAS(server.read("users/u0/2/friends.dat"), "|kim\n");
    ASSERT_TRUE(bob.login());
    EXPECT_LACKS(server.read("users/u0/2/friends.dat"), "|kim\n");
    EXPECT_LACKS(bob.get("cmd=send_message_to").body, "value=\"kim\"");
}

}  // namespace
