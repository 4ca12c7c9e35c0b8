// New accounts: signed up for, made by an administrator or by invitation; and passwords that are sent by mail.
#include <csignal>

#include "answers.h"
#include "support/test_relay.h"

namespace {

// The two logs are switched on so that the tests can check that mailed passwords do not turn up in
// them.
const std::string mail_settings =
    "email_from robot@test.example\nlog_debug on 10MB 2 flush\nlog_email_out on 10MB 2 flush\n";

// The given fields take the place of those with the same name in the standard form, so a case
// names just what it changes.
http_reply sign_up(test_user& user, const form_fields& fields = {}) {
    return user.send("r_newuser", sign_up_form(user.name) + fields);
}

TEST(SignUp, EachRuleRefusesWithItsReasonAndSpendsNoId) {
    test_server server("min_password_length 5\nguest_logins 3");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), visitor(server, "bob");
    ASSERT_TRUE(answers(sign_up(ann), "+Your account has been created"));

    const std::string long_text(60, 'x');
    // Each entry spoils one thing in an otherwise valid form, so the refusal can be put down to
    // that one rule. The texts also fix how input is echoed: lower case for names, &lt; for
    // markup, asterisks for a password.
    const std::pair<form_fields, const char*> cases[] = {
        {{{"user", "a"}}, "-User name needs at least two characters"},
        {{{"user", "a b"}}, "-Invalid user name (a b), it needs at least two characters"},
        {{{"user", "USER_x"}}, "-Invalid user name (user_x), User name may not begin with user_"},
        {{{"user", "12_abc"}}, "-Invalid user name (12_abc), User name may not start with digits"},
        {{{"user", "ANN"}}, "-The user name ann is taken"},
        {{{"user", "guest3"}}, "-Invalid user name (guest3)"},
        {{{"user", long_text}}, "-User name is too long"},
        {{{"pass2", "abcdefgH"}}, "-The two passwords are not the same"},
        {{{"pass", "äöüß"}, {"pass2", "äöüß"}}, "-The password must have at least 5 characters"},
        {{{"pass", "two\nlines"}, {"pass2", "two\nlines"}}, "-Invalid password (*********)"},
        {{{"pass", long_text}, {"pass2", long_text}}, "-Password is too long"},
        {{{"pass", "extauthed"}, {"pass2", "extauthed"}}, "-That password cannot be used"},
        {{{"display", "<b>Bob"}}, "-Invalid display name (&lt;b&gt;Bob)"},
        {{{"email", "b@x.example\r\nBcc: c@x.example"}}, "-b@x.exampleBcc: c@x.example is not an e-mail address"},
        {{{"details_visible", "9"}}, "-Invalid option selected"},
    };
    for (const auto& [fields, refusal] : cases) {
        // The quoted name has to come back escaped in the form, so that the visitor need not type
        // it again, while the password must not be sent back.
        EXPECT_TRUE(answers(sign_up(visitor, form_fields{{"name", "Kept \"Name\""}} + fields), refusal)) << refusal;
        EXPECT_TRUE(contains(visitor.last.body, "value=\"Kept &quot;Name&quot;\"")) << refusal;
        EXPECT_FALSE(contains(visitor.last.body, "abcdefgh"));
    }
    // ann has id 1, so the three accounts must get 2, 3 and 4. A refusal that used up an id would
    // shift these numbers.
    int uid = 1;
    // These names lie just inside the rules tested above: two characters, digits followed by a
    // letter, and a leading underscore.
    for (const char* name : {"ab", "1a_bc", "_ab"}) {
        test_user user(server, name, desktop_client);
        EXPECT_TRUE(answers(sign_up(user), "+")) << name;
        EXPECT_TRUE(contains(record_of(server, name), "|u:" + std::to_string(++uid) + "|")) << name;
    }
}

TEST(SignUp, AVisitorSetsOnlyWhatIsHisAndTheAccountOutlastsACrash) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob", desktop_client), plain(server, "plain", desktop_client);
    ASSERT_TRUE(answers(sign_up(ann), "+") && answers(sign_up(plain), "+"));
    // Fields a visitor has no say in, sent along with an ordinary form. They must be ignored
    // rather than refused, since the sign-up itself has to succeed.
    const form_fields not_his = {{"f_root", "1"},  {"permissions", "5"},      {"quota", "9GB"}, {"uid", "1"},
                                 {"hid", "7"},     {"f_is_guest", "1"},       {"last_ip", "x"}, {"total_posts", "9"},
                                 {"phone", "555"}, {"is_admin_page", "true"}, {"f_banned", "1"}};
    // The line break in the name is folded to one space and the outer blanks go, giving "Bob
    // Brown". In the greeting the break is kept, stored as an escaped \n.
    ASSERT_TRUE(answers(sign_up(bob, not_his + form_fields{{"name", " Bob\r\n Brown "}, {"hello", "a\r\nb"}}), "+"));
    // SIGKILL leaves the server no chance to save on its way out, so what the record shows
    // afterwards was already stored when the sign-up was answered.
    server.end_by(SIGKILL);
    ASSERT_TRUE(server.start());

    const std::string record = record_of(server, "bob");
    EXPECT_TRUE(contains(record, "|h:1|u:3|") && contains(record, "|3:Bob Brown|4:Somebody|5:a\\nb|27:English|"));
    // plain signed up without the extra fields and serves as the measure: whatever the pattern
    // finds in his record, or does not find, must be the same for bob. Comparing avoids fixing the
    // default values here.
    for (const char* part : {"\\|(6=[0-9]+)", "\\|(f:[0-9]+)", "\\|(g:[0-9]+)", "\\|(8:|9:|28:|16=)"})
        EXPECT_EQ(match_of(record, part), match_of(record_of(server, "plain"), part)) << part;
    EXPECT_TRUE(contains(record_of(server, "plain"), "|3:Somebody|4:Somebody|")) << "without a full name of his own";
    ASSERT_TRUE(bob.login());
    EXPECT_EQ(column_of(bob.send("cmd_friends"), "friend", 5), "bob ann");
    EXPECT_TRUE(answers(bob.send("r_newuser_admin", sign_up_form("carl")), "-You must be an administrator"));
}

TEST(SignUp, NobodyIsAskedForWhatAdministratorsKeepButAnAdministratorIs) {
    test_server server;
    // Here city and custom7 are fields that an ordinary user is not asked for, and custom7 takes
    // its value from a list of options.
    append_file(server.path("user_fields.dat"), "city_usage 2\ncity_change 1\npass_change 1\n"
                                                "custom7_usage 1\ncustom7_change 1\ncustom7_is_options 1\n"
                                                "custom7_options Please choose,Sales\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob", desktop_client);
    ASSERT_TRUE(ann.join() && bob.join());
    // bob has neither a city nor a department, yet saving his own details must not fail over
    // fields he is not asked for.
    EXPECT_TRUE(answers(bob.send("r_setuser", {{"email", "bob@new.example"}}), "+User details saved"));

    const form_fields carl = sign_up_form("carl"), city = {{"city", "Oslo"}}, department = {{"custom7", "Sales"}};
    // The two values are left out in turn, so each is shown to be demanded of the administrator,
    // and both together are enough.
    EXPECT_TRUE(answers(ann.send("r_newuser_admin", carl + department), "-You must specify a value for City"));
    EXPECT_TRUE(answers(ann.send("r_newuser_admin", carl + city), "-Invalid option selected"));
    EXPECT_TRUE(answers(ann.send("r_newuser_admin", carl + city + department), "+"));
}

TEST(SignUp, WhereVisitorsMayNotAnAdministratorStillCan) {
    test_server server("user_accounts false");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.join());
    EXPECT_TRUE(answers(bob.send("cmd_newuser"), "-Only an administrator"));
    EXPECT_TRUE(answers(sign_up(bob), "-Only an administrator"));

    EXPECT_TRUE(contains(ann.send("cmd_newuser_admin").body, "name=\"permissions\""));
    // The administrator's form does honour permissions, unlike a visitor's. That bob can then open
    // the administrator's sign-up page shows that the value took effect.
    EXPECT_TRUE(answers(ann.send("r_newuser_admin", sign_up_form("bob") + form_fields{{"permissions", "5"}}),
                        "+The account bob has been created"));
    ASSERT_TRUE(bob.login());
    EXPECT_TRUE(contains(bob.send("cmd_newuser_admin").body, "r_newuser_admin"));

    // The third argument gives this user a client version, which has to be too low for the sign-up
    // page.
    test_user far(server, "far"), old(server, "old", "0.5e");
    far.address = "127.0.0.9";
    server.set("user_accounts true\nlocal_users_from 127.0.0.1");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(answers(sign_up(far), "-Accounts cannot be created from your address"));
    EXPECT_TRUE(answers(old.send("cmd_newuser"), "-Your program is too old"));
}

TEST(SignUp, AFullDiskRefusesAndLeavesTheNameFree) {
    // The threshold of zero keeps the check for low space out of the way, so the refusals below
    // come from writes that really fail on the small disk.
    test_server server("min_free_disk_space 0", 60'000);
    // Without a mounted disk of limited size there is nothing that could be filled, so the test is
    // skipped instead of failing.
    if (!server.disk().mounted()) GTEST_SKIP();
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.join());
    // What the login leaves to do frees blocks of the disk.
    ASSERT_TRUE(eventually([&] { return server.read("work/msg_unsaved.dat").empty(); }));
    server.disk().fill();
    EXPECT_TRUE(answers(sign_up(bob), "-That could not be saved"));
    // Other things that are saved must report the failure as well, and the to-do text comes back
    // in its text area so that it is not lost.
    EXPECT_TRUE(answers(ann.send("u_friends_add", {{"user", "a@b.example"}}), "-That could not be saved"));
    EXPECT_TRUE(answers(ann.send("save_todo", {{"text", "Milk"}}), "-That could not be saved"));
    EXPECT_TRUE(contains(ann.last.body, "Milk</textarea>"));
    server.disk().free_ballast();
    // The same name goes through once there is room, so the failed attempt has left no half-made
    // account holding it.
    EXPECT_TRUE(answers(sign_up(bob), "+") && bob.login());
}

TEST(SignUp, NothingNewIsMadeWhileFreeSpaceIsLowButTheFirstAccount) {
    // The demanded space is far beyond any disk the test runs on, so the check always finds too
    // little. ann still gets in because hers is the first account.
    test_server server("min_free_disk_space 90000 GB");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client), bob(server, "bob");
    ASSERT_TRUE(ann.join());
    // Kept as a table because the same forms are sent twice: refused while space counts as low,
    // accepted once the limit is gone. That rules out a fault in the forms as the reason for the
    // refusal.
    const std::pair<const char*, form_fields> groups[] = {
        {"r_newgroup", {{"title", "Workshop"}, {"days", "10"}}},
        {"cmd_ugroup_save", {{"ugid", "0"}, {"ugroup_name", "Team"}}},
    };
    const auto is_refused = [](const http_reply& reply) { return contains(reply.body, "free disk space is too low"); };
    EXPECT_TRUE(is_refused(sign_up(bob)));
    for (const auto& [command, form] : groups) EXPECT_TRUE(is_refused(ann.send(command, form))) << command;
    // The refusal has to come before anything is created, so the directory of user 2 must not
    // exist.
    EXPECT_FALSE(server.exists("users/u0/2"));

    server.set("min_free_disk_space 0");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(answers(sign_up(bob), "+"));
    for (const auto& [command, form] : groups) EXPECT_TRUE(answers(ann.send(command, form), "+")) << command;
}

TEST(SignUp, ANameOfTheAuthenticationProgramIsNotTakenOver) {
    test_server server;
    server.set("authent_process " + auth_program(server.dir()));
    ASSERT_TRUE(server.start());
    test_user taken(server, "taken"), fresh(server, "fresh");
    // With an authentication program in charge, sign-up is closed until
    // external_authent_create_accounts opens it.
    EXPECT_TRUE(answers(sign_up(fresh), "-Accounts are not created here"));

    server.set("external_authent_create_accounts true");
    ASSERT_TRUE(server.reload());
    // No account named taken was made on this server. The name is refused because the program
    // knows it, and the check at the end makes sure that its password was not overwritten.
    EXPECT_TRUE(answers(sign_up(taken), "-The user name taken is taken"));
    // The program is told a new password in a line of words, as "set fresh abcdefgh" shows, and
    // this password has blanks in it.
    EXPECT_TRUE(answers(sign_up(fresh, {{"pass", "a b c"}, {"pass2", "a b c"}}), "-That password cannot be used"));
    EXPECT_TRUE(answers(sign_up(fresh), "+"));
    EXPECT_TRUE(server.wait_for("asked", "set fresh abcdefgh"));
    EXPECT_FALSE(contains(server.read("asked"), "set taken"));

    // /bin/false ends at once without an answer. A program that cannot be asked must lead to a
    // refusal, not to an account under a name that may belong to somebody.
    server.set("authent_process /bin/false");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(answers(sign_up(taken), "-"));
    EXPECT_EQ(record_of(server, "taken"), "");
}

TEST(PasswordByMail, ANewOneProvesTheAddressAndAForgottenOneComesAgain) {
    test_relay relay;
    // The empty email_from stands before the one in mail_settings, and the From header expected
    // further down is the postmaster's, not the robot's.
    test_server server("email_from\nlog_users on 10MB 2 flush\n" + relay.settings() + mail_settings +
                       "email_password true");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob", desktop_client);
    EXPECT_FALSE(contains(ann.send("cmd_newuser").body, "type=\"password\""));
    EXPECT_TRUE(answers(sign_up(ann), "-Enter the e-mail address"));
    EXPECT_TRUE(answers(sign_up(ann, {{"email", "ann@x.example"}}), "+Your account has been created. Your password"));
    // The user does not choose a password in this mode, so the login fails until the one from the
    // mail is taken over: nine small letters on an indented line.
    EXPECT_FALSE(ann.login());
    ann.password = match_of(relay.wait_for("ann@x.example").body(), "^    ([a-z]{9})\r").value_or("");
    EXPECT_TRUE(ann.login());

    ASSERT_TRUE(bob.create());
    // Unknown names, an account without a mail and the several spellings of ann all get the same
    // answer, which thus does not tell who has an account.
    for (const char* name : {"nobody", "bob", "nobody@x.example", "Ann@x.example", "ANN", "ann"})
        EXPECT_TRUE(answers(bob.send("cmd_fetch_password", {{"user", name}, {"email", "thief@x.example"}}), "+If "));
    // One mail is from the sign-up and one from the requests, although three of the six meant ann.
    // The second goes to the address of the account and not to the one sent with the request.
    ASSERT_TRUE(eventually([&] { return relay.mails().size() == 2; }));
    EXPECT_EQ(relay.mails()[1].to, "<ann@x.example>");
    EXPECT_TRUE(contains(relay.mails()[1].header("From"), "postmaster@test.example"));
    EXPECT_EQ(count_of(server.read("log/users.log"), "Mailed the password"), 1) << "one mail in five minutes";
    EXPECT_TRUE(contains(relay.mails()[1].body(), ann.password));
    EXPECT_FALSE(contains(server.read("log/email_out.log") + server.read("log/debug.log"), ann.password));
    const std::string login_page = server.post({{"cmd", "cmd_fetch_password"}, {"user", "ann@x.example"}}).body;
    EXPECT_TRUE(contains(login_page, "name=\"user\" value=\"\"")) << "the address is not his name";

    server.set("email_forgotten_password false");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(answers(bob.send("cmd_fetch_password", {{"user", "ann"}}), "-Passwords are not sent"));
}

TEST(Invitation, MakesOneAccountAndMailsItsPassword) {
    test_relay relay;
    test_server server(relay.settings() + mail_settings + "invite_users true");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client), bob(server, "bob"), carl(server, "carl", desktop_client);
    ASSERT_TRUE(ann.join() && bob.join());
    EXPECT_TRUE(answers(bob.send("cmd_invite_user"), "-You are not allowed"));
    EXPECT_TRUE(answers(ann.send("r_invite_user"), "-Your program is too old"));

    const form_fields form = {{"invite_code", column_of(ann.send("cmd_invite_user"), "invite_code", 0)},
                              {"email", "carl@x.example"},
                              {"text", "**USER**/**PASSWORD** at **DOWNLOAD_URL**"},
                              {"add_friend", "1"}};
    const auto invite = [&](const form_fields& other) { return ann.send("r_invite_user_send_email", form + other); };
    EXPECT_TRUE(answers(bob.send("r_invite_user_send_email", form), "-You are not allowed"));
    EXPECT_TRUE(answers(invite({{"invite_code", ""}}), "-This invitation has expired"));
    // These three refusals must not use up the code, because the same code has to work right after
    // them. Once the invitation is sent, using it again counts as expired.
    EXPECT_TRUE(answers(invite({{"email", "a@x.example,b@x.example"}}), "-a@x.example,b@x.example is not"));
    EXPECT_TRUE(answers(invite({{"user", "Bob"}}), "-The user name bob is taken"));
    EXPECT_TRUE(answers(invite({{"text", "Come"}}), "-Leave **PASSWORD**"));
    EXPECT_TRUE(answers(invite({}), "+Your invitation has been sent to carl@x.example"));
    EXPECT_TRUE(answers(invite({{"user", "carl2"}}), "-This invitation has expired"));

    // The mail is the inviter's text with its placeholders filled in, so the pattern finds the
    // name, the password and the start of the download address in one line.
    carl.password =
        match_of(relay.wait_for("carl@x.example").body(), "^carl/([a-z]+) at http://test.example").value_or("");
    EXPECT_TRUE(carl.login());
    // Comes from add_friend in the form: carl stands in ann's list of friends next to herself.
    EXPECT_EQ(column_of(ann.send("cmd_friends"), "friend", 3), "Ann Carl");
    EXPECT_FALSE(contains(server.read("log/email_out.log") + server.read("log/debug.log"), carl.password));
}

TEST(SignUp, LeavesAFullNameThatTheSiteDoesNotUseEmptySoThatArticlesFollowTheDisplayName) {
    test_server server;
    // The setting is appended to the existing file, so the other fields keep theirs. Without it,
    // the record would have a field 3 with "Somebody" as well, as for plain in the crash test.
    server.write("user_fields.dat", server.read("user_fields.dat") + "name_usage 0\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client);
    ASSERT_TRUE(answers(sign_up(ann), "+"));
    EXPECT_TRUE(contains(record_of(server, "ann"), "|4:Somebody|"));
    EXPECT_FALSE(contains(record_of(server, "ann"), "|3:"));
}

TEST(Invitation, SaysWhenTheFriendshipCouldNotBeSaved) {
    test_relay relay;
    test_server server(relay.settings() + mail_settings + "invite_users true");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client);
    ASSERT_TRUE(ann.join());
    // A directory in place of the file makes the write fail whoever runs the test, whereas taking
    // away permissions would not stop root.
    std::filesystem::remove(server.path("users/u0/1/friends.dat"));
    std::filesystem::create_directories(server.path("users/u0/1/friends.dat"));
    const form_fields form = {{"invite_code", column_of(ann.send("cmd_invite_user"), "invite_code", 0)},
                              {"email", "carl@x.example"},
                              {"text", "**PASSWORD**"},
                              {"add_friend", "1"}};
    // The answer still begins with a plus because the account exists and the mail is out. The lost
    // friendship is added as a remark, for a refusal would invite a second try with a used code.
    EXPECT_TRUE(answers(ann.send("r_invite_user_send_email", form),
                        "+Your invitation has been sent to carl@x.example, but a list of friends could not"));
}

}  // namespace
