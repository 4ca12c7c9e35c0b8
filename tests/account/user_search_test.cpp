/*
 * Checks the search for users, from the pages a browser or client sees down to the text form in
 * which a search is passed on. Most tests write a user file of known names before the server
 * starts, so that the expected ids follow from the names. Paging, order, limits and rights are
 * checked through commands, and a large file shows that a long search leaves room for other
 * requests. The last two tests call the conversion to and from text directly and need no server.
 */
#include "account/user_search.h"

#include "answers.h"
#include "users/user_line.h"

namespace {

// "member2" and on, behind the first account.
void write_users(const test_server& server, int count) {
    std::string text = "100\n";
    for (int uid = 1; uid <= count; uid++) {
        Uinf user{.hid = 1, .uid = uid};
        // With a count of 9 this gives ann, member2 to member8 and, as number 9, plain "member".
        // The last one is thus the one whole match for "member", and the others match in part.
        const std::string name = uid == 1 ? "ann" : uid == count ? "member" : "member" + std::to_string(uid);
        for (const user_text field : {user_text::user, user_text::display}) uinfo_sets(user, field, name);
        uinfo_sets(user, user_text::pass, "abcdefgh");
        text += uinfo_to_file(user, false) + "\n";
    }
    server.write("users.dat", text);
}

TEST(UserSearch, IsPagedOrderedAndLimited) {
    // Eight names match "member", but five at most are kept: 9, 5, 2, 3 and 4. With three to a
    // page that makes 9 5 2 and then 3 4, both marked as cut.
    test_server server("search_page_size 3\nmax_search_size 5");
    write_users(server, 9);
    ASSERT_TRUE(server.start());
    // five logs in so that user 5 is online and moves ahead of 2 in the standard order. With
    // sort_by 2 that has no effect, and 9 2 3 comes first.
    test_user ann(server, "ann", desktop_client), five(server, "member5");
    ASSERT_TRUE(ann.login() && five.login());
    const struct {
        const char* command;
        form_fields fields;
        const char *ids, *flags;
    } cases[] = {
        {"r_search_user", {}, "9 5 2", "ismore is_cut"},  // the whole name, then who is online
        {"r_search_user2", {{"sort_by", "2"}}, "9 2 3", "ismore is_cut"},
        {"r_search_user_down", {{"from", "0"}}, "3 4", "isless is_cut"},
        {"r_search_user", {{"from", "0"}, {"r_search_user_down", "Next"}}, "3 4", "isless is_cut"},
        {"r_search_user_down", {{"from", "2147483647"}}, "3 4", "isless is_cut"},
        {"r_search_user_up", {{"from", "1"}}, "9 5 2", "ismore is_cut"},
        {"r_search_user", {{"search_text", "BER7"}}, "7", ""},
        {"r_search_user", {{"search_text", "nobody"}, {"from", "-4"}}, "", ""},
    };
    for (const auto& [command, fields, ids, flags] : cases) {
        // The fields of a case come after the default search text and replace it where they have
        // one of their own.
        EXPECT_EQ(column_of(ann.send(command, form_fields{{"search_text", "member"}} + fields), "user", 1), ids)
            << command;
        for (const std::string flag : {"isless", "ismore", "is_cut"})
            EXPECT_EQ(column_of(ann.last, flag, 0) == "true", contains(flags, flag)) << command << " " << flag;
    }

    const form_fields as_admin = {{"admin_search", "true"}, {"search_text", "ann"}};
    EXPECT_EQ(column_of(ann.send("r_search_user", as_admin), "user", 7), "None (Admin)");
    // Paging is a command of its own, so it has to check the right to an administrator's search by
    // itself.
    for (const char* command : {"r_search_user", "r_search_user_down"})
        EXPECT_TRUE(answers(five.send(command, as_admin), "-You must be an administrator"));

    // A search made to pick members for group 12 must carry that purpose along, both in the form
    // and in the links to further pages, or the choice would be lost on the second page.
    five.send("r_search_user", {{"adding", "members"}, {"gid", "12"}, {"search_text", "member"}});
    EXPECT_TRUE(contains(five.last.body, "name=\"add_members\"") &&
                contains(five.last.body, "name=\"gid\" value=\"12\""));
    EXPECT_TRUE(match_of(five.last.body, "cmd=r_search_user_down[^\"]*&adding=members&gid=12"));

    server.set("user_partial_search false");
    ASSERT_TRUE(server.reload());
    // Without partial search only the whole name counts, still regardless of case, which leaves
    // number 9.
    EXPECT_EQ(column_of(ann.send("r_search_user", {{"search_text", "Member"}}), "user", 1), "9");
}

// Every name has this text, and none is it: so every record is looked at, which takes many turns.
TEST(UserSearch, ALongOneIsFinishedBetweenOtherRequests) {
    test_server server("user_partial_search false\nlog_stats on 10MB 2 flush");
    write_users(server, 60'000);
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.login());
    // Gives one record close to the end of the file a display name that matches, so the search has
    // to go through nearly everything to find it.
    ann.send("r_setuser", {{"uid", "59999"}, {"display", "Memb"}});

    // The connection is a temporary that ends with the statement, so nobody waits for these three
    // searches. They must not disturb the one that follows.
    for (int abandoned = 0; abandoned < 3; abandoned++)
        connection::to(server.port).send(get_request("/parlevo?cmd=r_search_user&search_text=memb&tok=" + ann.token));
    // Adding a friend with the way back to the search runs the search again within the same
    // request. The message and the results have to arrive on one page, still with ann's token.
    ann.send("r_friends_add", {{"c_i_1", "on"}, {"c_uid_1", "59999"}, {"back", "search"}, {"search_text", "memb"}});
    EXPECT_TRUE(answers(ann.last, "+Memb has been added"));
    EXPECT_TRUE(contains(ann.last.body, "member59999") && contains(ann.last.body, "tok=" + ann.token));
    EXPECT_EQ(count_of(ann.last.body, "class=\"line\""), 1);
}

TEST(UserSearch, TravelsAsText) {
    user_search search{.text = "a:b\n", .order = search_order::user, .hid = 2, .uid = 7, .cut = true};
    search.found = {{2, 8, 3, "Bob: B", "bob", "Bob|Brown", "bob@x.example"}, {1, 1, 1, "Ann", "ann", "", ""}};
    const std::string text = user_search_tobf(search, true);
    // The first line has server, user, order, cut and text, then comes a line for each user found.
    // Colons, line breaks and bars inside a value are written as \c, \n and \b, so that they
    // cannot be taken for separators.
    EXPECT_EQ(text, "search:2:7:2:1:a\\cb\\n\n2:8:3:Bob\\c B:bob:Bob\\bBrown:bob@x.example\n1:1:1:Ann:ann::\n");
    EXPECT_EQ(user_search_tobf(user_search_parse(text, false).value(), true), text);
    // With false as the second argument the e-mail address is left out of the text, so it is empty
    // after reading.
    EXPECT_EQ(user_search_parse(user_search_tobf(search, false), false).value().found.at(0).email, "");
    // With true the parser takes the search itself and leaves the users found unread.
    EXPECT_TRUE(user_search_parse(text, true).value().found.empty());
    EXPECT_TRUE(user_search_parse(user_search_tobf({}, true), true));
    // In turn: nothing at all, a first line that is too short, a wrong first word, and a user line
    // with too few fields.
    for (const char* broken : {"", "search:1:2", "other:2:7:2:1:a\n", "search:2:7:2:1:a\n2:8\n"})
        EXPECT_FALSE(user_search_parse(broken, false)) << broken;
}

TEST(UserSearch, OfAnAnswerNoMoreIsReadThanASearchMayFind) {
    std::string answer = "search:2:7:2:0:a\n";
    for (int uid = 1; uid <= 3000; uid++) answer += "5:" + std::to_string(uid) + ":2:Ann:ann\n";
    const user_search search = user_search_parse(answer, false).value();
    // The answer offers 3000 users and says that it is not cut. The reader stops after two and
    // sets the mark itself, so the other side cannot make it keep a list of any length.
    EXPECT_EQ(std::pair(search.found.size(), search.cut), std::pair(size_t{2}, true)) << "without settings it is one";
}

}  // namespace
