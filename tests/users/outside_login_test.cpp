// Logins to the real server that wait for an external program or a POP3 server.
#include <gtest/gtest.h>

#include "support/test_relay.h"
#include "support/test_user.h"

namespace {

std::string login_request(const std::string& name, const std::string& password) {
    return post_request("/parlevo", form_text({{"user", name}, {"pass", password}, {"r_login", "Login"}}),
                        "Connection: keep-alive\r\n");
}

class OutsideLogin : public testing::Test {
protected:
    connection begin_login(const std::string& name, const std::string& password, const char* from = "127.0.0.1") const {
        connection browser = connection::to(server.port, from);
        browser.send(login_request(name, password));
        return browser;
    }

    // "in", or the page that refuses him.
    std::string outcome(connection& browser) const {
        const http_reply reply = read_reply(browser);
        return test_user(server, "").take_token(reply) ? "in" : reply.body;
    }

    std::string login(const std::string& name, const std::string& password) const {
        connection browser = begin_login(name, password);
        return outcome(browser);
    }

    bool has_account(const std::string& name) const {
        return contains(server.command("cmd_get_uid_" + name), "+OK User");
    }

    static std::string invitation_settings(const test_relay& relay) {
        return relay.settings() + "email_from robot@test.example\ninvite_users true\n";
    }

    static form_fields invitation(test_user& from, const std::string& name, const std::string& address) {
        return {{"invite_code", match_of(from.send("cmd_invite_user").body, "^invite_code ([a-z]+)").value_or("")},
                {"user", name},
                {"email", address},
                {"text", "**USER** **PASSWORD**"},
                {"add_friend", "on"}};
    }

    test_user invited(const relayed_mail& mail) const {
        test_user user(server, match_of(mail.body(), "^([^ ]+) ").value_or(""));
        user.password = match_of(mail.body(), " ([a-z]+)").value_or("");
        return user;
    }

    void expect_clean_logs() {
        EXPECT_EQ(server.stop(), 0);
        const std::string logs = server.all_logs() + server.console();
        EXPECT_TRUE(contains(logs, "auth_check_que("));
        EXPECT_EQ(match_of(logs, "^(.*(pondfox|guess|biscuit).*)$"), std::nullopt);
    }

    test_server server{every_log_on};
};

class ExternalProgram : public OutsideLogin {
protected:
    void SetUp() override {
        server.set("authent_process " + auth_program(server.dir()) +
                   "\nauthent_process_num 1\nauth_pop_timeout 60 seconds\nmust_setup false\n");
    }
    bool was_asked(std::string_view line) const { return server.wait_for("asked", line); }
};

class Pop3 : public OutsideLogin {
protected:
    void SetUp() override {
        server.set("auth_pop_host 127.0.0.1:" + std::to_string(pop.port()) +
                   "\nauth_append @x.example\nauth_pop_timeout 60 seconds\nmust_setup false\n");
    }

    // Takes a connection, says each reply and hears a line after each, then hangs up. Gives what it heard.
    std::string serve(const std::vector<std::string>& replies = {"+OK hi", "+OK", "+OK", "+OK bye"}) {
        connection client = pop.accept();
        std::string heard;
        for (const std::string& reply : replies)
            if (client.send(reply + "\r\n")) heard += client.read_line();
        return heard;
    }

    listener pop;
};

}  // namespace

TEST_F(ExternalProgram, ItDecidesWhoGetsInAndHearsOfChanges) {
    server.set("authent_translate_fields email=mail\nauthent_write_fields email display\nauth_check_cookie PORTAL\n"
               "external_authent_create_accounts true\n");
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(contains(login("ann", "guess"), "-ERR no"));
    EXPECT_FALSE(has_account("ann"));

    test_user ann(server, "ann");
    ann.password = "pondfox";
    ASSERT_TRUE(ann.login());
    EXPECT_EQ(server.read("asked"), "check ann guess 127.0.0.1\ncheck ann pondfox 127.0.0.1\n");

    ann.send("r_setuser", {{"uid", std::to_string(ann.uid)}, {"display", "Ann B"}, {"email", "a@b.example"}});
    EXPECT_TRUE(was_asked("\nset ann (NULL) display=\"Ann B\" mail=\"a@b.example\"\n"));
    ann.send("r_setuser", {{"uid", std::to_string(ann.uid)}, {"display", "A\nset bob x"}});
    EXPECT_EQ(login("ann", "fields"), "in");
    EXPECT_FALSE(contains(server.read("asked"), "\nset bob"));
    EXPECT_TRUE(contains(server.read("users.dat"), "ann@outside.example"));

    test_user cy(server, "cy");
    cy.cookies["PORTAL"] = "stale";
    EXPECT_TRUE(contains(cy.visit("/parlevo?cmd=cmd_cookie_login").body, "Authentication module out of sync"));
    cy.cookies["PORTAL"] = "biscuit";
    EXPECT_TRUE(cy.take_token(cy.visit("/parlevo?cmd=cmd_cookie_login")));
    EXPECT_TRUE(has_account("cy"));

    for (int n = 0; n < 10; n++) login(n % 2 ? "BOB" : "bob", "guess");
    EXPECT_TRUE(contains(login("Bob", "pondfox"), "Too many recent failed logins"));
    expect_clean_logs();
    EXPECT_TRUE(server.read("asked").ends_with("\nexit\n"));
}

TEST_F(ExternalProgram, ASignUpAsksItForTheNameAndTellsItThePassword) {
    server.set("external_authent_create_accounts true\nauthent_write_fields email\n");
    ASSERT_TRUE(server.start());
    for (const char* name : {"taken", "dora"})
        server.post({{"cmd", "r_newuser"},
                     {"user", name},
                     {"display", "Somebody"},
                     {"pass", "pondfox"},
                     {"pass2", "pondfox"},
                     {"email", "d@x.example"}});
    EXPECT_TRUE(was_asked("lookup taken\nlookup dora\nset dora pondfox email=\"d@x.example\"\n"))
        << server.read("asked");
    EXPECT_FALSE(has_account("taken"));
    EXPECT_EQ(login("dora", "pondfox"), "in");
    EXPECT_EQ(count_of(server.read("asked"), "set dora"), 1);
    expect_clean_logs();
}

TEST_F(ExternalProgram, ItIsAskedAboutTheVeryAccountThatIsEntered) {
    server.set("auth_append _mail\n");
    ASSERT_TRUE(server.start());
    for (const char* name : {"Ann", "ann_mail"}) EXPECT_EQ(login(name, "pondfox"), "in");
    EXPECT_EQ(server.read("asked"), "check Ann_mail pondfox 127.0.0.1\ncheck ann_mail pondfox 127.0.0.1\n");
}

// Whoever names him, by hand or in a file or setting, may write what he himself types.
TEST_F(ExternalProgram, ALoginNameMeansTheAccountThatItEnters) {
    server.set("auth_append @x.example\nfriends_of_all_users boss@x.example\n");
    ASSERT_TRUE(server.start());
    server.write("add_users.txt", "user=\"boss@x.example\" display=\"The Boss\"\n");
    EXPECT_TRUE(contains(server.command("cmd_add_users_txt"), "Added 1 "));
    EXPECT_TRUE(contains(server.command("cmd_set_users_txt"), "Added 0 users, and modified 1 "));
    ASSERT_TRUE(server.reload());

    test_user boss(server, "Boss@x.example"), ann(server, "ann");
    boss.password = ann.password = "pondfox";
    ASSERT_TRUE(boss.login() && ann.login());
    EXPECT_EQ(boss.uid, 1);
    EXPECT_TRUE(contains(boss.get("cmd=cmd_main_frame").body, "name=\"user\" value=\"boss@x.example\""));
    EXPECT_TRUE(contains(ann.send("cmd_friends").body, "The Boss"));
    ann.send("u_send_message", {{"to", "boss@X.example"}, {"message", "Good morning"}});
    EXPECT_TRUE(contains(boss.get("cmd=read_old_messages").body, "Good morning"));
    EXPECT_TRUE(contains(ann.send("r_search_user", {{"search_text", "boss@x.example"}}).body, "The Boss"));
}

// After a restart the old password is not known here.
TEST_F(ExternalProgram, APasswordThatAnAdministratorSetsEndsTheSession) {
    server.set("external_authent_write_password true\n");
    test_user ann(server, "ann"), bob(server, "bob");
    ann.password = bob.password = "pondfox";
    ASSERT_TRUE(server.start() && ann.login() && bob.login());
    ASSERT_EQ(server.stop(), 0);
    ASSERT_TRUE(server.start() && contains(bob.send("login_check").body, "YES"));
    ann.send("r_setuser", {{"uid", "2"}, {"pass", "another"}, {"pass2", "another"}});
    EXPECT_TRUE(was_asked("set bob another"));
    EXPECT_FALSE(contains(bob.send("login_check").body, "YES"));
}

TEST_F(ExternalProgram, InvitedUsersAndGuestsAreNoneOfItsBusiness) {
    const test_relay relay;
    server.set(invitation_settings(relay) + "external_authent_create_accounts true\nguest_logins 1\n" +
               "external_authent_write_password true\nauthent_write_fields email display\n");
    test_user ann(server, "ann", desktop_client);
    ann.password = "pondfox";
    ASSERT_TRUE(server.start() && ann.login());
    ann.send("r_invite_user_send_email", invitation(ann, "carl", "carl@far.example"));
    test_user carl = invited(relay.wait_for("carl@far.example"));
    ASSERT_TRUE(carl.login());
    EXPECT_TRUE(contains(carl.send("r_setuser", {{"pass", "a\nb"}, {"pass2", "a\nb"}}).body, "Invalid password"));
    EXPECT_TRUE(contains(carl.send("r_setuser", {{"pass", "mine"}, {"pass2", "mine"}}).body, "details saved"));
    ann.send("r_setuser", {{"uid", std::to_string(carl.uid)}, {"f_banned", "1"}});
    EXPECT_TRUE(contains(login("carl", "mine"), "You have been banned"));
    EXPECT_EQ(login("guest", ""), "in");
    ASSERT_EQ(server.stop(), 0);
    EXPECT_EQ(match_of(server.read("asked"), "^((set|check) (carl|guest).*)"), std::nullopt);
}

TEST_F(ExternalProgram, AnInvitationThatWaitsEndsWithItsSender) {
    const test_relay relay;
    server.set(invitation_settings(relay));
    test_user ann(server, "ann");
    ann.password = "pondfox";
    ASSERT_TRUE(server.start() && ann.login());
    for (const bool has_session : {true, false}) {
        test_user bob(server, "bob", desktop_client);
        bob.password = "pondfox";
        ASSERT_TRUE(bob.login());
        const std::string uid = std::to_string(bob.uid);
        ann.send("r_setuser", {{"uid", uid}, {"permissions", "5"}});
        form_fields form = invitation(bob, "held", "held@far.example");
        form.insert(form.end(), {{"cmd", "r_invite_user_send_email"}, {"tok", bob.token}});
        if (!has_session) {
            bob.logout();
            form.insert(form.end(), {{"auth_user", "bob"}, {"auth_pass", "pondfox"}});
        }
        std::remove(server.path("go").c_str());
        server.write("asked", "");
        connection waiting = connection::to(server.port);
        waiting.send(post_request("/parlevo", form_text(form)));
        ASSERT_TRUE(was_asked("lookup held"));

        ann.send("r_delete_user", {{"uid", uid}});
        server.write("go", "");
        EXPECT_TRUE(contains(read_reply(waiting).body, "You must be")) << has_session;
        EXPECT_FALSE(has_account("held") || server.exists("users/u0/" + uid)) << has_session;
    }
}

TEST_F(ExternalProgram, NoFaultOfItLetsAnybodyInOrKeepsTheNextOneOut) {
    server.set("authent_process_timeout 3 seconds\n");
    ASSERT_TRUE(server.start());
    const std::pair<const char*, const char*> cases[] = {
        {"halves", "in"},
        {"noisy", "in"},
        {"stranger", "Authentication module out of sync"},
        {"bare", "Invalid authentication response"},
        {"death", "-ERR External process failed"},
        {"silence", "-ERR External process failed"},
        {"pondfox\t10.0.0.1", "Password contains invalid characters"},
        {"twice", "in"},
    };
    for (const auto& [password, expected] : cases) {
        const std::string result = login("ann", password);
        EXPECT_TRUE(expected == std::string("in") ? result == "in" : contains(result, expected)) << password;
    }
    ASSERT_TRUE(eventually([&] { return server.exists("said_twice"); }));
    EXPECT_TRUE(contains(login("ann", "guess"), "-ERR no"));

    EXPECT_TRUE(contains(login("ann", "chatter"), "hello"));
    EXPECT_TRUE(eventually([&] { return count_of(server.read("log/info.log"), "Restarting authentication") == 3; }));
    EXPECT_EQ(login("ann", "pondfox"), "in");

    server.set("authent_process /no/such/program\n");
    ASSERT_TRUE(server.reload());
    for (int n = 0; n < 10; n++) EXPECT_TRUE(contains(login("ann", "pondfox"), "-ERR External process failed"));
    EXPECT_TRUE(server.wait_for("log/info.log", "Error on exec /no/such/program"));
    SetUp();
    ASSERT_TRUE(server.reload());
    EXPECT_EQ(login("ann", "pondfox"), "in");
    expect_clean_logs();
}

TEST_F(ExternalProgram, AWaitingLoginHoldsUpOnlyItsOwnConnection) {
    ASSERT_TRUE(server.start());
    connection browser = connection::to(server.port);
    browser.send(login_request("ann", "held") + login_request("bob", "guess"));
    ASSERT_TRUE(was_asked("check ann held"));
    browser.send(get_request("/blank.htm"));

    EXPECT_EQ(server.get("/blank.htm").status, 200);
    EXPECT_TRUE(contains(login("cy", "pondfox"), "Too many pending authentications"));
    EXPECT_FALSE(contains(server.read("asked"), "bob"));
    server.write("go", "");
    EXPECT_EQ(outcome(browser), "in");
    EXPECT_TRUE(contains(outcome(browser), "-ERR no"));
    EXPECT_EQ(read_reply(browser).body, "<html></html>");

    std::vector<connection> crowd;
    for (int n = 0; n < 30; n++) crowd.push_back(begin_login("user" + std::to_string(n), "pondfox"));
    for (connection& each : crowd) EXPECT_EQ(outcome(each), "in");
}

TEST_F(ExternalProgram, ACrowdFromOneAddressHoldsUpOnlyItself) {
    ASSERT_TRUE(server.start());
    std::vector<connection> crowd;
    for (int n = 0; n < 20; n++) crowd.push_back(begin_login("mal" + std::to_string(n), "held", "127.0.0.66"));
    ASSERT_TRUE(was_asked("check mal"));
    connection ann = begin_login("ann", "pondfox");
    ASSERT_TRUE(eventually([&] { return count_of(server.read("log/warning.log"), "failing a request") >= 2; }));
    server.write("go", "");
    EXPECT_EQ(outcome(ann), "in");
    EXPECT_TRUE(match_of(server.read("asked"), "^(check mal[^\n]*\ncheck ann)")) << server.read("asked");
}

TEST_F(ExternalProgram, AnAnswerThatNobodyWaitsForAnyMoreLetsNobodyIn) {
    server.set("authent_process_num 3\n");
    ASSERT_TRUE(server.start());
    connection leaver = begin_login("leaver", "held");
    ASSERT_TRUE(was_asked("check leaver"));
    leaver.close();

    // His own check runs out of time; then he claims another name on the same connection, and the first answer comes.
    server.set("auth_pop_timeout 1 second\n");
    ASSERT_TRUE(server.reload());
    connection cheat = begin_login("cheat", "held");
    EXPECT_TRUE(contains(outcome(cheat), "No reply from remote server"));
    server.set("auth_pop_timeout 60 seconds\n");
    ASSERT_TRUE(server.reload());
    cheat.send(login_request("victim", "silence"));
    ASSERT_TRUE(was_asked("check victim"));
    server.write("go", "");
    ASSERT_TRUE(server.wait_for("log/debug.log", "done [+OK cheat x]"));
    ASSERT_TRUE(server.wait_for("log/debug.log", "done [+OK leaver x]"));

    server.set("authent_process_num 2\n");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(contains(outcome(cheat), "-ERR Aborted"));
    EXPECT_FALSE(has_account("leaver") || has_account("cheat") || has_account("victim"));
    EXPECT_EQ(login("ann", "pondfox"), "in");

    connection last = begin_login("last", "silence");
    ASSERT_TRUE(was_asked("check last"));
    EXPECT_EQ(server.stop(), 0);
}

TEST_F(Pop3, ItIsAskedOnceForEachNewPassword) {
    const std::string dialogue = "USER ann@x.example\r\nPASS pondfox\r\nQUIT\r\n";
    ASSERT_TRUE(server.start());
    connection first = begin_login("ann", "pondfox");
    EXPECT_EQ(serve(), dialogue);
    EXPECT_EQ(outcome(first), "in");
    EXPECT_EQ(login("ann", "pondfox"), "in");
    EXPECT_FALSE(pop.accept(0ms));

    connection browser = connection::to(server.port);
    browser.send(login_request("ann@x.example", "guess") + login_request("nobody", "guess"));
    EXPECT_EQ(serve({"+OK hi", "+OK", "-ERR <wrong>"}), "USER ann@x.example\r\nPASS guess\r\nQUIT\r\n");
    EXPECT_TRUE(contains(outcome(browser), "authentication server said: -ERR &lt;wrong&gt;"));
    EXPECT_EQ(serve({"+OK hi", "-ERR who"}), "USER nobody@x.example\r\nQUIT\r\n");
    EXPECT_TRUE(contains(outcome(browser), "authentication server said: -ERR who"));

    server.set("pass_disk_cache false\n");
    ASSERT_TRUE(server.reload());
    for (int n = 0; n < 2; n++) {
        browser.send(login_request("ann", "pondfox"));
        EXPECT_EQ(serve(), dialogue);
        EXPECT_EQ(outcome(browser), "in");
    }

    const auto be_refused = [&](const char* reason) {
        browser.send(login_request("ANN", "guess"));
        serve({"+OK hi", "+OK", reason});
        return outcome(browser);
    };
    for (int n = 0; n < 10; n++) EXPECT_TRUE(contains(be_refused("-ERR [SYS/TEMP] later"), "later"));
    for (int n = 0; n < 9; n++) EXPECT_TRUE(contains(be_refused("-ERR wrong"), "wrong"));
    EXPECT_TRUE(contains(login("ann", "pondfox"), "Too many recent failed logins"));
    expect_clean_logs();
}

TEST_F(Pop3, ACrowdFromOneAddressHoldsUpOnlyItself) {
    ASSERT_TRUE(server.start());
    std::vector<connection> crowd;
    const auto queued = [&] { return count_of(server.read("log/debug.log"), "auth_check_que("); };
    for (int n = 0; n < 51; n++) {
        crowd.push_back(begin_login("mal" + std::to_string(n), "guess", "127.0.0.66"));
        ASSERT_TRUE(eventually([&] { return queued() == n + 1; }));
    }
    connection late = begin_login("late", "guess", "127.0.0.66"), ann = begin_login("ann", "pondfox");
    EXPECT_TRUE(contains(outcome(late), "Too many pending authentications"));
    EXPECT_TRUE(contains(outcome(crowd[0]), "Too many pending authentications"));
    EXPECT_EQ(serve(), "USER ann@x.example\r\nPASS pondfox\r\nQUIT\r\n");
    EXPECT_EQ(outcome(ann), "in");
    EXPECT_TRUE(serve({"+OK hi"}).starts_with("USER mal1@"));
}

TEST_F(Pop3, AGreetingOfTwoLinesLetsNobodyInWithAWrongPassword) {
    ASSERT_TRUE(server.start());
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"+OK hi", "+OK welcome", "+OK", "-ERR wrong\r\n+OK bye"}, "server said: -ERR wrong"},
        {{"+OK hi\r\n+OK and\r\n+OK welcome", "+OK", "-ERR wrong"}, "server said: -ERR wrong"},
        {{"+OK hi", "+OK welcome", "+OK", "-ERR wrong"}, "server said: -ERR wrong"},  // the second came late
        {{"+OK hi", "+OK welcome", "+OK\r\n-ERR wrong"}, "server said: -ERR wrong"},
        {{"+OK hi\r\n+OK welcome", "+OK", "+OK"}, "in"},  // it hangs up without an answer to QUIT
    };
    for (const auto& [replies, expected] : cases) {
        connection ann = begin_login("ann", "pondfox");
        EXPECT_EQ(serve(replies), "USER ann@x.example\r\nPASS pondfox\r\nQUIT\r\n");
        const std::string result = outcome(ann);
        EXPECT_TRUE(expected == "in" ? result == "in" : contains(result, expected)) << replies[0] << replies.size();
    }
}

TEST_F(Pop3, AnErrorBehindWhichItHangsUpIsThatOfThePasswordOrOfTheLeave) {
    const auto serve_and_hang_up = [&](const std::vector<std::string>& replies) {
        connection client = pop.accept();
        for (const std::string& reply : replies)
            if (client.send(reply + "\r\n") && reply.starts_with('+')) client.read_line();
    };
    ASSERT_TRUE(server.start());
    connection ann = begin_login("ann", "guess");
    serve_and_hang_up({"+OK hi", "+OK welcome", "+OK", "-ERR wrong"});  // the second line came late
    serve_and_hang_up({"+OK hi\r\n+OK welcome", "+OK", "-ERR wrong"});
    EXPECT_TRUE(contains(outcome(ann), "server said: -ERR wrong"));

    ASSERT_EQ(server.stop(), 0);
    ASSERT_TRUE(server.start());
    connection bob = begin_login("bob", "pondfox");
    for (int n = 0; n < 2; n++) serve_and_hang_up({"+OK hi", "+OK", "+OK", "-ERR some mails were not removed"});
    EXPECT_EQ(outcome(bob), "in");
}

TEST_F(Pop3, AnAcceptedPasswordCountsHoweverTheServerTakesItsLeave) {
    ASSERT_TRUE(server.start());
    const std::pair<std::vector<std::string>, const char*> cases[] = {
        {{"+OK hi", "+OK", "+OK", "-ERR [AUTH] wrong"}, "server said: -ERR [AUTH]"},  // which is no word on QUIT
        {{"+OK hi", "+OK", "+OK", "-ERR some mails were not removed"}, "in"},
        {{"+OK hi", "+OK", "+OK"}, "in"},
    };
    for (const auto& [replies, expected] : cases) {
        connection ann = begin_login("ann" + std::to_string(replies.size()), "pondfox");
        connection client = pop.accept();  // which stays open
        for (const std::string& reply : replies)
            if (client.send(reply + "\r\n") && reply.starts_with('+')) client.read_line();
        const std::string result = outcome(ann);
        EXPECT_TRUE(expected == std::string("in") ? result == "in" : contains(result, expected)) << replies.back();
    }
}

TEST_F(Pop3, AnInvitationTakesNoNameThatItMayHave) {
    const test_relay relay;
    server.set(invitation_settings(relay));
    test_user ann(server, "ann", desktop_client);
    ASSERT_TRUE(server.start() && ann.join());
    const auto invite = [&](const char* name, const char* address) {
        return ann.send("r_invite_user_send_email", invitation(ann, name, address)).body;
    };
    for (const char* address : {"boss@x.example", "Boss@X.example", "boss@test.example"})
        EXPECT_TRUE(contains(invite("", address), "needs no invitation")) << address;
    EXPECT_TRUE(contains(invite("boss", "Boss@far.example"), "has been sent"));
    test_user stranger = invited(relay.wait_for("Boss@far.example"));
    EXPECT_EQ(stranger.name, "boss@far.example");
    EXPECT_TRUE(stranger.login());

    connection boss = begin_login("boss", "pondfox");
    EXPECT_EQ(serve(), "USER boss@x.example\r\nPASS pondfox\r\nQUIT\r\n");
    EXPECT_EQ(outcome(boss), "in");
}

TEST_F(Pop3, ABrokenServerIsNeitherHammeredNorWaitedForInVain) {
    ASSERT_TRUE(server.start());
    connection ann = begin_login("ann", "pondfox");
    EXPECT_EQ(serve({"+OK hi"}), "USER ann@x.example\r\n");
    EXPECT_TRUE(contains(outcome(ann), "No reply from remote server"));

    // It falls silent; the next login need not wait for it once this one has gone.
    connection leaver = begin_login("leaver", "pondfox");
    connection silent = pop.accept();
    silent.send("+OK hi\r\n");
    EXPECT_EQ(silent.read_line(), "USER leaver@x.example\r\n");
    connection queued_leaver = begin_login("queued", "pondfox");
    ASSERT_TRUE(server.wait_for("log/debug.log", "auth_check_que(queued"));
    ann.send(login_request("ann", "pondfox"));
    ASSERT_TRUE(eventually([&] { return count_of(server.read("log/debug.log"), "auth_check_que(ann") == 2; }));
    queued_leaver.close();
    leaver.close();

    // The next attempt waits for the round of every ten seconds, so two of them cannot follow each other closely.
    EXPECT_EQ(serve({"-ERR busy"}), "");
    const auto refused = std::chrono::steady_clock::now();
    EXPECT_EQ(serve({"-ERR busy"}), "");
    EXPECT_EQ(serve(), "USER ann@x.example\r\nPASS pondfox\r\nQUIT\r\n");
    EXPECT_GT(std::chrono::steady_clock::now() - refused, 5s);
    EXPECT_EQ(outcome(ann), "in");
}
