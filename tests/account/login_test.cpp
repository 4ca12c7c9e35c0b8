// The ways in, tried on the real server by their owners and by strangers.
#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>

#include "account/auto_login.h"
#include "base/lib_text.h"
#include "support/test_user.h"
#include "web/chains.h"

namespace {

// Plays browsers, desktop clients and other servers against a running server, to settle who gets a
// session, what proves it later and what ends it. A test_user carries a token, cookies and an
// address; a copy of one stands for a second window, for an earlier state or, with something taken
// away, for somebody who has only the link. Requests change both sides: a reply can set or clear
// cookies, and an accepted request can move a session to another address. So the order of the
// checks within a test matters.
constexpr const char* wrong_password = "Invalid user or password";

// A session that counts gets an answer about the user's own certificate, and as none is stored the
// words say so. It therefore fails for a user who has saved one, and being a request it can itself
// move the session or bring cookies.
bool is_in(test_user& user) {
    const std::string body = user.send("get_certificate", {{"user", user.name}}).body;
    return contains(body, "has no certificate");
}

bool is_login_page(const http_reply& reply) {
    return contains(reply.body, "name=\"r_login\"");
}

TEST(Login, APasswordOpensASessionAndTheLogoutEndsItForGood) {
    // The logs are turned up, the traffic included, so that the search for secrets at the end has
    // something to search.
    test_server server("log_debug on 10MB 2 flush\nlog_tcp_data on 10MB 2 flush");
    server.write("users.dat", "100\nv:4|h:1|u:1|0:ann|4:Ann|s:1|\nv:4|h:1|u:2|0:imported|s:1|\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), stranger(server, "nobody");
    ASSERT_TRUE(ann.create());

    // The unknown name, the password one letter short and the account without a password all get
    // the same words, so the answer does not tell which names exist.
    for (const auto& [name, password] :
         form_fields{{"nobody", "abcdefgh"}, {"ann", "abcdefg"}, {"ann", ""}, {"imported", ""}, {"", ""}}) {
        EXPECT_FALSE(stranger.login({{"user", name}, {"pass", password}})) << name;
        EXPECT_TRUE(is_login_page(stranger.last) && contains(stranger.last.body, wrong_password)) << name;
    }
    // Blanks around the name and the case of its letters do not count.
    ASSERT_TRUE(ann.login({{"user", " ANN "}}));
    EXPECT_TRUE(match_of(ann.last.head, "Set-Cookie: TOKEN_1_[0-9_]+=[0-9]+; path=/; HttpOnly; SameSite=Lax"));
    EXPECT_TRUE(is_in(ann));

    // Keeps the token and cookie of the first session, which the second login has to end.
    test_user earlier = ann;
    ASSERT_TRUE(ann.login());
    EXPECT_FALSE(is_in(earlier));
    EXPECT_TRUE(contains(earlier.send("relogin").body, "somewhere else"));

    ann.send("set_status_message", {{"message", "At lunch"}});
    // SIGTERM can be handled and SIGKILL cannot. The token has to be good after either, so a
    // session may not wait for the server's end to be saved.
    for (const int signal : {SIGTERM, SIGKILL}) {
        server.end_by(signal);
        ASSERT_TRUE(server.start());
        EXPECT_TRUE(contains(ann.send("quick_menu").body, "At lunch")) << signal;
    }
    // The copy still has token and cookie after the logout, so it shows that the server itself has
    // dropped the session, not just the browser.
    test_user copy = ann;
    EXPECT_TRUE(contains(ann.get("cmd_logout=Logout").body, "You have logged out"));
    EXPECT_FALSE(ann.cookies.contains(ann.site_cookie("TOKEN_1")));
    EXPECT_FALSE(is_in(copy));

    const std::pair<const char*, const char*> pages[] = {
        {"https://site.example/bye", "https://site.example/bye"}, {"/bye", "/bye"}, {"javascript:alert(1)", ""}};
    for (const auto& [page, location] : pages) {
        ASSERT_TRUE(ann.login({{"after_logout_page", page}}));
        EXPECT_EQ(ann.send("cmd_logout").header("Location"), location);
    }

    // Stopped first, so that the logs are complete. Of the token only the number is looked for:
    // substr(4) drops the "1_1_" of server and user.
    server.stop();
    const std::string logs = server.all_logs();
    for (const std::string& secret : {ann.password, copy.token.substr(4), copy.cookies[copy.site_cookie("TOKEN_1")]})
        EXPECT_EQ(match_of(logs, "^.*" + secret + ".*$").value_or(""), "");
}

TEST(Login, ASessionFromBeforeAnUpgradeKeepsItsShorterCookieAndGetsItAnewForThisSite) {
    // With this setting the address alone admits no browser, so is_in really tests the cookie.
    test_server server("require_cookies true\n");
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.join() && is_in(ann));
    const std::string name = ann.site_cookie("TOKEN_1");
    const int64_t cookie = std::stoll(ann.cookies[name]);
    EXPECT_GT(cookie, INT_MAX);

    server.stop();
    const char* session = "users/u0/1/u_login.dat";
    std::string image = server.read(session);
    // Zeroes four bytes of the saved session while no server is running. The server then goes by
    // the lower 31 bits of the cookie, which the & INT_MAX below computes: 8589934597, which is
    // 2^33 + 5, would become 5.
    server.write(session, image.replace(28, 4, 4, '\0'));
    ASSERT_TRUE(server.start());
    EXPECT_FALSE(is_in(ann));
    const std::string shorter = std::to_string(cookie & INT_MAX);
    // Only the older name with the short value; the reply has to set the same value under the name
    // of this site.
    ann.cookies = {{"TOKEN_1", shorter}};
    EXPECT_TRUE(is_in(ann));
    EXPECT_EQ(ann.cookies[name], shorter);
    EXPECT_TRUE(ann.take_token(ann.visit("/")));

    test_user guesser(server, "");
    // Ten wrong values, put back each time as a reply may have cleared the cookie. After them even
    // the right short one is refused.
    for (int n = 0; n < 10; n++) {
        guesser.cookies[name] = "1";
        guesser.visit("/");
    }
    guesser.cookies[name] = shorter;
    EXPECT_FALSE(guesser.take_token(guesser.visit("/"))) << "one so short could be guessed on the login page";
}

TEST(Login, SitesOnOneMachineLeaveEachOthersLoginsAlone) {
    // Both are given one port number, so the port within the cookies' names cannot keep the two
    // apart.
    test_server one, other("port " + std::to_string(one.port));  // as inside two containers
    ASSERT_TRUE(one.start() && other.start());
    test_user ann(one, "ann"), bob(other, "bob");  // in one browser, which keeps its cookies for the host
    ASSERT_TRUE(ann.join() && ann.login({{"remember", "on"}}));
    // The cookies go to Bob and then back to Ann, so each login meets what the other has left, as
    // in one browser.
    bob.cookies = ann.cookies;
    ASSERT_TRUE(bob.join() && bob.login({{"remember", "on"}}));
    ann.cookies = bob.cookies;
    EXPECT_TRUE(is_in(ann) && is_in(bob));

    const char* remembers = "name=\"remember\" value=\"on\"";  // the frame, when his session has ended

    // An earlier version there uses names without the port.
    const std::map<std::string, std::string> others = {{"TOKEN_1", "1"}, {"qz_user", "ann"}, {"qz_pass", "x"}};
    const std::string key = ann.cookies[ann.site_cookie("qz_pass")];
    ann.cookies = others;
    // Cookies under the bare names may belong to another site: they must neither log her in nor be
    // cleared, and twelve visits with them must not keep her from logging in afterwards.
    for (int n = 0; n < 12; n++) EXPECT_TRUE(is_login_page(ann.visit("/")));
    for (const auto& [name, value] : others) EXPECT_EQ(ann.cookies[name], value) << name;
    EXPECT_TRUE(ann.login());
    EXPECT_FALSE(contains(ann.last.body, remembers)) << "who has not asked for it must not be kept logged in";

    const std::map<std::string, std::string> ours = {{"qz_user", "ann"}, {"qz_pass", key}};  // of our earlier version
    ann.cookies = ours;
    // A key that is known here is taken even under the older name, and moves unchanged to the name
    // of this site.
    EXPECT_TRUE(ann.take_token(ann.visit("/")));
    EXPECT_TRUE(contains(ann.last.body, remembers));
    EXPECT_EQ(ann.cookies[ann.site_cookie("qz_pass")], key);
    ann.cookies = ours;
    EXPECT_TRUE(ann.login());
    // Puts the old key back, as the login may have changed the cookies; it is the server that must
    // have forgotten it.
    ann.cookies = ours;
    EXPECT_TRUE(is_login_page(ann.visit("/"))) << "the login without the box has ended it";
}

TEST(Login, TheLoginPageKeepsTheNameThroughAnUpgradeUntilSomebodyIsNotToBeRemembered) {
    test_server server;
    test_user bob(server, "bob");
    ASSERT_TRUE(server.start() && bob.create());
    // The box and the name have to go together: ticked with ann filled in, or neither.
    const auto names_ann = [&] {
        const std::string page = bob.visit("/").body;
        EXPECT_EQ(contains(page, "name=\"remember\" checked"), contains(page, "value=\"ann\""));
        return contains(page, "value=\"ann\"");
    };
    const std::string ours = bob.site_cookie("qz_user");
    // Two older forms of the name: the bare one, and today's cut off at its last underscore.
    for (const std::string& earlier : {std::string("qz_user"), ours.substr(0, ours.rfind('_'))}) {
        bob.cookies = {{earlier, "ann"}};
        EXPECT_TRUE(names_ann()) << earlier;
        ASSERT_TRUE(bob.login());
        bob.logout();
        EXPECT_FALSE(names_ann()) << earlier;
        EXPECT_EQ(bob.cookies[earlier], "ann") << "it may be another site's";
    }
}

TEST(Login, ASessionOutlivesAChangeOfTheSitesPorts) {
    test_server server("require_cookies true\n");
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.join());
    // The port told to others is part of the cookie's name, which grows from "_PORT_" to
    // "_PORT80_". The session has to be found by the former name once more and gets its cookie
    // under the new one.
    server.set("port_tell 80");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(is_in(ann));
    const std::string port = "_" + std::to_string(server.port) + "_";
    EXPECT_TRUE(ann.cookies.contains(str_replace(ann.site_cookie("TOKEN_1"), port, port + "80_")));

    ASSERT_TRUE(ann.login({{"remember", "on"}}));
    server.set("port_tell 81");
    ASSERT_TRUE(server.reload());
    // Without the session's cookies only the remembered key is left, and that has to be found
    // under its former name.
    std::erase_if(ann.cookies, [](const auto& each) { return each.first.starts_with("TOKEN_"); });
    EXPECT_TRUE(ann.take_token(ann.visit("/")) && is_in(ann)) << "a remembered login, too";
}

TEST(Login, ATokenNeedsItsAddressOrItsCookie) {
    test_server server("local_users_from 127.0.0.*");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob", desktop_client);
    ASSERT_TRUE(ann.join() && bob.join());
    // The user comes by value, so Ann herself stays as she is, but the server's record of where
    // her session lives can change. Without the cookie a wrong one is sent, not none.
    const auto from = [](test_user user, const char* address, bool with_cookie, const char* version = nullptr) {
        user.address = address;
        if (!with_cookie) user.cookies = {{user.site_cookie("TOKEN_1"), "0"}, {user.site_cookie("TOKEN_2"), "0"}};
        if (version) user.version = version;
        return is_in(user);
    };
    EXPECT_TRUE(from(ann, "127.0.0.1", false));
    EXPECT_FALSE(from(ann, "127.0.0.2", false));
    EXPECT_FALSE(from(bob, "127.0.0.2", false));
    EXPECT_FALSE(from(ann, "127.0.1.1", true)) << "where he could not log in";
    EXPECT_TRUE(from(ann, "127.0.0.2", true));
    EXPECT_FALSE(from(ann, "127.0.0.1", false)) << "the session has moved";

    server.set("require_cookies true");
    ASSERT_TRUE(server.reload());
    // Now not even the session's present address will do without the cookie, and calling oneself a
    // desktop client does not help. Bob, who logged in as one, stays in.
    EXPECT_FALSE(from(ann, "127.0.0.2", false));
    EXPECT_FALSE(from(ann, "127.0.0.2", false, desktop_client));
    EXPECT_TRUE(from(ann, "127.0.0.2", true));
    EXPECT_TRUE(is_in(bob));
    for (const char* address : {"127.0.0.2", "127.0.0.1"}) {
        ann.address = address;
        EXPECT_EQ(contains(ann.visit("/").body, ann.token), address == std::string("127.0.0.2"));
    }

    // Bob's number with a wrong user or server, then a zero, a missing part and a negative one.
    // The last has 4294967298, which is 2^32 + 2 and would become Bob's 2 if it were cut to 32
    // bits.
    const std::string number = bob.token.substr(4);
    for (const std::string& token : {"1_1_" + number, "0_2_" + number, std::string("1_2_0"), std::string("1_2"),
                                     std::string("1_-4_1"), "1_4294967298_" + number}) {
        test_user forger = bob;
        forger.token = token;
        EXPECT_FALSE(is_in(forger)) << token;
    }

    ann.address = "127.0.1.1";
    EXPECT_FALSE(ann.login());
    // A password sent along with a single request is bound to the allowed addresses as well.
    EXPECT_TRUE(contains(ann.post({{"cmd", "cmd_setup"}, {"auth_user", "ann"}, {"auth_pass", ann.password}}).body,
                         "cannot log in from your ip address"));

    EXPECT_EQ(bob.send("cmd_token_user").body, "1 bob\r\n");
    bob.address = "127.0.0.2";
    EXPECT_EQ(bob.send("cmd_token_user").body, "0 Invalid Token\r\n");
}

TEST(Login, NobodyElseAtTheSameAddressComesInByALink) {
    test_server server;
    test_user ann(server, "ann"), bob(server, "bob"), eve(server, "eve");
    ASSERT_TRUE(server.start() && ann.join() && bob.join() && eve.join());
    // Lets the server see that Bob's browser returns its cookie, so that his link alone is not
    // enough. This has to outlast the kill as well, hence the second round.
    ASSERT_TRUE(is_in(bob));
    test_user has_bobs_link = bob;
    has_bobs_link.cookies.clear();
    EXPECT_FALSE(is_in(has_bobs_link));
    server.end_by(SIGKILL);
    ASSERT_TRUE(server.start());
    EXPECT_FALSE(is_in(has_bobs_link));
    EXPECT_TRUE(is_in(bob));

    test_user has_eves_link = eve;
    // Bob's browser has cookies, but none of Eve's session, so her link does not work in it.
    has_eves_link.cookies = bob.cookies;
    EXPECT_FALSE(is_in(has_eves_link)) << "he would write in her name, where she reads it";
    test_user keeps_no_cookies = eve;
    for (int request = 0; request < 2; request++) {
        // A browser that never returns a cookie is let in by its address, time after time. A reply
        // may set one, so the cookies are emptied before each request.
        keeps_no_cookies.cookies.clear();
        EXPECT_TRUE(is_in(keeps_no_cookies));
    }
    bob.cookies.insert(eve.cookies.begin(), eve.cookies.end());  // two accounts in one browser
    eve.cookies = bob.cookies;
    EXPECT_TRUE(is_in(bob) && is_in(eve));
}

TEST(Login, WhoComesHomeByAnotherNameIsSentToTheOneThatHasHisCookie) {
    test_server server;
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.join());
    const auto asked_at = [&](const std::string& name, test_user browser, bool has_cookie) {
        if (!has_cookie) browser.cookies.clear();
        browser.extra_headers = "Host: " + name + "\r\nUser-Agent: Mozilla/5.0\r\n";
        return browser.get("cmd=cmd_friends").body;
    };
    const std::string home = "url=http://short:8132/parlevo?tok=" + ann.token;
    // This request brings the cookie under the name short:8132, which makes that the home of the
    // session. The checks after it count on this.
    asked_at("short:8132", ann, true);
    EXPECT_TRUE(contains(asked_at("stranger.example", ann, false), home));
    EXPECT_TRUE(contains(asked_at("test.example", ann, false), home)) << "a name without a cookie is not kept";
    EXPECT_TRUE(contains(asked_at("short:8132", ann, false), "url=/parlevo?")) << "a page from there asks once more";
    test_user guesser = ann;
    // A wrong number must not learn the name of the session's home.
    guesser.token = "1_1_5";
    EXPECT_FALSE(contains(asked_at("test.example", guesser, false), "short"));
    ASSERT_TRUE(ann.login());
    EXPECT_FALSE(contains(asked_at("test.example", ann, false), "short")) << "the new session has no cookie there";
}

TEST(Login, AnAddressThatAProxySharesAmongManyAdmitsNobody) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob", desktop_client);
    const auto named = [](const std::string& address) { return "X-Forwarded-For: " + address + "\r\n"; };
    ann.extra_headers = named("10.0.0.1");
    bob.extra_headers = named("10.0.0.2");
    ASSERT_TRUE(ann.join() && bob.join());
    // Only the header tells the visitors apart. Ann's copy has her address but no cookie; Bob's
    // has another address, as a desktop client gets no cookie that could be missing.
    test_user anns_thief = ann, bobs_thief = bob;
    anns_thief.cookies.clear();
    bobs_thief.extra_headers = named("10.0.0.3");
    for (const char* sessions_are : {"in memory", "read anew"}) {
        EXPECT_FALSE(is_in(anns_thief)) << sessions_are;
        EXPECT_FALSE(is_in(bobs_thief)) << sessions_are;
        EXPECT_TRUE(is_in(ann)) << sessions_are;
        EXPECT_TRUE(is_in(bob)) << sessions_are;
        // The second round meets sessions read from the disk, which have to be just as strict.
        server.end_by(SIGTERM);
        ASSERT_TRUE(server.start());
    }
}

TEST(Login, GuessersTheBannedAndOneTooManyAreRefused) {
    test_server server("max_online_users 2");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob"), cy(server, "cy", desktop_client);
    ASSERT_TRUE(ann.create() && bob.create() && cy.create());

    // Two tries a round, one by the form and one with a password sent along, and in different
    // case: together they make ten failures against one account.
    for (int i = 0; i < 5; i++) {
        EXPECT_FALSE(bob.login({{"user", "Bob"}, {"pass", "guess"}}));
        bob.post({{"cmd", "cmd_setup"}, {"auth_user", "BOB"}, {"auth_pass", "guess"}});
    }
    EXPECT_FALSE(bob.login());
    EXPECT_TRUE(contains(bob.last.body, "Too many recent failed logins"));
    bob.address = "127.0.0.2";  // a proxy's
    bob.extra_headers = "X-Forwarded-For: 10.0.0.1\r\n";
    for (int i = 0; i < 10; i++) EXPECT_FALSE(bob.login({{"user", "Bob"}, {"pass", "guess"}}));
    EXPECT_FALSE(bob.login());
    bob.extra_headers = "X-Forwarded-For: 10.0.0.1, 10.0.0.2\r\n";
    ASSERT_TRUE(bob.login()) << "one visitor of a proxy does not shut out the others";
    // The refusal must leave the session that is running alone.
    EXPECT_FALSE(bob.login({{"reject_if_online", "true"}}));
    EXPECT_TRUE(is_in(bob));

    // Bob and Ann now hold the two places, so Cy is the one too many.
    ASSERT_TRUE(ann.login());
    EXPECT_FALSE(cy.login());
    EXPECT_EQ(
        cy.last.body,
        "result failure\r\nmessage Only 2 users are allowed online at a time and that many are already online\r\n");

    server.write("ban.txt", "user=\"bob\" f_banned=\"1\"\n");
    ASSERT_TRUE(contains(server.command("cmd_set_users_file_" + server.path("ban.txt")), "Modified 1"));
    // The ban ends the session that is open, not just the next login.
    EXPECT_FALSE(is_in(bob));
    EXPECT_FALSE(bob.login());
    EXPECT_TRUE(contains(bob.last.body, "You have been banned from Parlevo"));

    server.set("use_web_browser_interface false\nmax_online_users 9");
    ASSERT_TRUE(server.reload());
    // With the browser interface off Ann still gets in, as hers is the first account and so the
    // administrator's. Cy gets in as a desktop client, and no longer once he comes as a browser.
    EXPECT_TRUE(ann.login() && cy.login());
    cy.version = "";
    EXPECT_FALSE(cy.login());
}

TEST(Login, OfAProxysIPv6VisitorsOneNetworkDoesNotShutOutTheOthers) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), guesser(server, "ann");
    ASSERT_TRUE(ann.create());
    ann.address = guesser.address = "127.0.0.2";
    const auto logs_in_from = [&](const std::string& address) {
        ann.extra_headers = "X-Forwarded-For: " + address + "\r\n";
        return ann.login();
    };
    // Ten addresses with one guess each, all with the first 64 bits 2001:db8:1:2, so they count as
    // one visitor. The next network, 2001:db8:1:3, is another. The last address tried below is an
    // IPv4 one in IPv6 form.
    for (int n = 0; n < 10; n++) {
        guesser.extra_headers = "X-Forwarded-For: 2001:db8:1:2::" + std::to_string(n) + "\r\n";
        EXPECT_FALSE(guesser.login({{"pass", "guess"}}));
    }
    EXPECT_FALSE(logs_in_from("2001:db8:1:2:a00:27ff:fe4e:66a1"));
    EXPECT_TRUE(logs_in_from("2001:db8:1:3::1"));
    EXPECT_TRUE(logs_in_from("::ffff:10.0.0.1"));
}

TEST(Login, WhoLogsInByTurnsAtTwoDevicesIsNoGuesser) {
    test_server server;
    test_user computer(server, "ann"), phone(server, "ann");
    ASSERT_TRUE(server.start() && computer.create());
    // Each login ends the session of the other device and leaves it an outdated cookie. Twelve
    // rounds are more than the ten failures that shut out a guesser, so such cookies must not
    // count as guesses.
    for (int n = 0; n < 12; n++) {
        ASSERT_TRUE(computer.login() && phone.login()) << n;
        EXPECT_FALSE(computer.take_token(computer.visit("/")));
        EXPECT_FALSE(computer.cookies.contains(computer.site_cookie("TOKEN_1"))) << "it is out of date";
    }
}

TEST(Login, ASharedComputersCookiesDoNotGrowWithoutEnd) {
    test_server server("require_cookies true\n");
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(server.start() && ann.join() && bob.create());
    bob.cookies = ann.cookies;
    // Fifty made-up cookies for users 100 to 149 join Ann's real one; with Bob's new one that
    // would be 52. The login leaves 21, and Ann's has to be among them.
    for (int uid = 100; uid < 150; uid++) bob.cookies[bob.site_cookie("TOKEN_" + std::to_string(uid))] = "1";
    ASSERT_TRUE(bob.login());
    EXPECT_EQ(std::ranges::count_if(bob.cookies, [](const auto& each) { return each.first.starts_with("TOKEN_"); }),
              21);
    ann.cookies = bob.cookies;
    EXPECT_TRUE(is_in(ann) && is_in(bob)) << "two accounts in one browser";
}

TEST(Login, NoAddressTakesAllPlacesAndAnAdministratorNeedsNone) {
    test_server server("max_online_users 3");
    ASSERT_TRUE(server.start());
    test_user root(server, "root"), bob(server, "bob"), cy(server, "cy", desktop_client);
    ASSERT_TRUE(root.create() && bob.create() && cy.create());
    std::vector<test_user> crowd;
    for (const char* name : {"mal0", "mal1", "mal2", "mal3"}) {
        // emplace_back returns the new element, so the address is set before its first request.
        // Three logins fill the places, and the fourth, of mal3, is refused.
        crowd.emplace_back(server, name).address = "127.0.0.66";
        ASSERT_TRUE(crowd.back().create());
        EXPECT_EQ(crowd.back().login(), crowd.size() <= 3) << name;
    }
    // Asks with the token of each one, so it counts the sessions that are still good, not those
    // once opened.
    const auto crowd_online = [&] { return std::ranges::count_if(crowd, is_in); };

    bob.address = "127.0.0.2";
    EXPECT_FALSE(bob.login({{"pass", "guess"}}));
    EXPECT_EQ(crowd_online(), 3) << "a wrong password ends nobody's session";
    ASSERT_TRUE(bob.login());
    EXPECT_EQ(crowd_online(), 2);
    EXPECT_FALSE(crowd[3].login());
    EXPECT_TRUE(bob.login()) << "he has a place";
    EXPECT_EQ(crowd_online(), 2);
    ASSERT_TRUE(cy.login());
    EXPECT_EQ(crowd_online(), 1);

    // The administrator comes from the crowded address, and nobody has to go for him: four are now
    // online where three are allowed.
    root.address = "127.0.0.66";
    EXPECT_TRUE(root.login() && is_in(bob) && is_in(cy));
    EXPECT_EQ(crowd_online(), 1);
}

TEST(Login, ABrowserIsKeptLoggedInWithoutKeepingThePassword) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    EXPECT_TRUE(is_login_page(ann.visit("/")));

    ASSERT_TRUE(ann.login({{"remember", "on"}}));
    // What the browser keeps is a key of forty small letters, not the password.
    EXPECT_TRUE(match_of(ann.last.head, "qz_pass_[0-9_]+=[a-z]{40}; path=/; expires=.*; HttpOnly"));
    const std::string first = ann.token;
    ASSERT_TRUE(ann.take_token(ann.visit("/")));
    EXPECT_EQ(ann.token, first) << "a second window shares the session";
    // From here on the remembered key is all that can log her in.
    ann.cookies.erase(ann.site_cookie("TOKEN_1"));
    EXPECT_FALSE(ann.take_token(ann.visit("/?cmd=cmd_setup"))) << "no link runs a command by the cookie alone";
    // A page that only shows something may be named for after the login; one that deletes may not,
    // and then there is no login either.
    EXPECT_FALSE(ann.take_token(ann.visit("/?after_login_page=cmd%3Dr_delete_user")));
    ASSERT_TRUE(ann.take_token(ann.visit("/?after_login_page=cmd%3Dtodo")));
    EXPECT_TRUE(ann.token != first && is_in(ann));

    test_user elsewhere(server, "ann");
    // The password is changed last, since elsewhere still has the old one and needs it for its
    // login in the second.
    const std::function<void()> ends[] = {
        [&] { ann.logout(); },
        [&] { elsewhere.login(), ann.logout(); },  // with a token that is no longer good
        [&] { ann.password += "x", ann.create(); },
    };
    for (const auto& end : ends) {
        ASSERT_TRUE(ann.login({{"remember", "on"}}));
        // Copied before the end, so it still holds the key that has to be worthless afterwards.
        // The name may stay in the form; the cookie with the key is cleared.
        test_user thief = ann;
        end();
        EXPECT_TRUE(is_login_page(thief.visit("/")));
        EXPECT_TRUE(contains(thief.last.body, "value=\"ann\""));
        EXPECT_FALSE(thief.cookies.contains(thief.site_cookie("qz_pass")));
    }
}

TEST(Login, AtTheAddressFromBeforeTheProxyTheLoginPageLeadsToTheNewOne) {
    test_server server("using_https true\nport_tell 443\nrequire_cookies true\n");
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.create());
    const std::string port = ":" + std::to_string(server.port) + "\r\n", old = "Host: Test.example" + port;
    // An empty location means that nobody is sent on. The host has to be the old name with the old
    // port, and its capital comes back small. A link keeps its fields on the way, but one with a
    // password is not passed on at all.
    const struct {
        std::string target, headers;
        const char* location;
    } cases[] = {
        {"/", old, "https://test.example/"},
        {"/?after_login_page=cmd%3Dtodo", old, "https://test.example/?after_login_page=cmd%3Dtodo"},
        {"/?r_login=1&user=guest", old, "https://test.example/?r_login=1&user=guest"},
        {"/parlevo?cmd_guest_talk=g1", old, "https://test.example/?cmd_guest_talk=g1"},
        {"/?r_login=1&user=ann&pass=abcdefgh", old, ""},
        {"/", "Host: localhost" + port, ""},
        {"/", "Host: test.example\r\n", ""},
        {"/", old + "X-Forwarded-For: 10.0.0.1\r\n", ""},
        {"/", old + "Sec-Fetch-Site: none\r\n", ""},  // over HTTPS, by a proxy that does not show itself
        {"/?v1=2.9e", old, ""},
    };
    for (const auto& [target, headers, location] : cases)
        EXPECT_EQ(server.get(target, headers).header("Location"), location) << target << headers;

    ann.extra_headers = old;
    EXPECT_TRUE(ann.login() && is_in(ann)) << "a script";
    EXPECT_FALSE(ann.login({{"pass", "guess"}}));
    EXPECT_TRUE(contains(ann.last.body, wrong_password));
}

// Over HTTP a browser neither keeps a secure cookie nor replaces one, so that it has to have another name there.
TEST(Login, BehindAProxyWithAndWithoutEncryptionTheCookieIsOneThatTheBrowserKeeps) {
    test_server server("using_https true\nport_tell 443\nrequire_cookies true\n");
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.create());
    // Exactly one of two cookies has to come: the secure one, whose name ends in _s, or the plain
    // one, whose line ends right after Lax. EXPECT_NE fails for both as for neither.
    const auto is_secure = [&ann] {
        const bool secure = match_of(ann.last.head, "Set-Cookie: TOKEN_1_[0-9_]+_s=.*=Lax; Secure").has_value();
        const bool plain =
            match_of(ann.last.head, "Set-Cookie: TOKEN_1_[0-9_]+=[^;]*;[^;]*;[^;]*;[^;]*=Lax[^;]").has_value();
        EXPECT_NE(secure, plain) << ann.last.head;
        return secure;
    };
    // Behind the proxy only the browser's own headers tell how it came: https in Origin or
    // Referer, or Sec-Fetch-Site, which it sends over HTTPS. Without a sign of encryption a login
    // gets the plain cookie.
    const std::pair<std::string, bool> browsers[] = {
        {"Origin: http://test.example\r\n", false},
        {"Referer: http://test.example/\r\n", false},
        {"", false},  // a script
        {"Origin: https://test.example\r\n", true},
        {"Referer: https://test.example/\r\n", true},
        {"Sec-Fetch-Site: same-origin\r\n", true},
    };
    for (const auto& [headers, is_encrypted] : browsers) {
        SCOPED_TRACE(headers);
        ann.cookies.clear();
        ann.extra_headers = "X-Forwarded-For: 10.0.0.1\r\n" + headers;
        ASSERT_TRUE(ann.login({{"remember", "on"}}));
        EXPECT_EQ(is_secure(), is_encrypted);
        EXPECT_TRUE(is_in(ann));
    }
    std::erase_if(ann.cookies, [](const auto& each) { return each.first.starts_with("TOKEN_"); });
    ann.extra_headers = "X-Forwarded-For: 10.0.0.1\r\n";
    EXPECT_TRUE(ann.take_token(ann.visit("/")) && is_secure()) << "no plain connection brings the remembered login";

    test_user at_school(server, "ann");
    at_school.extra_headers = "X-Forwarded-For: 10.0.0.2\r\nOrigin: http://test.example\r\n";
    for (int day = 0; day < 10; day++) {
        at_school.cookies.clear();
        ASSERT_TRUE(at_school.login({{"remember", "on"}}));
    }
    std::erase_if(ann.cookies, [](const auto& each) { return each.first.starts_with("TOKEN_"); });
    EXPECT_TRUE(ann.take_token(ann.visit("/"))) << "logins that cannot be kept have pushed hers out";
}

TEST(Login, TheFormPassesOnOnlyAPageThatShows) {
    test_server server;
    ASSERT_TRUE(server.start());
    // A page passes if its one command just shows something and no other field is a command or
    // sets a preference. In the last row the ampersand is encoded, so "x&cmd=r_delete_user" is
    // merely the value of display.
    const std::pair<const char*, bool> pages[] = {
        {"cmd=user_list&hid=1&uid=2", true},
        {"cmd=r_delete_user&uid=2", false},
        {"cmd=user_list&r_delete_user=1&uid=2", false},
        {"cmd=user_list&cmd=r_delete_user", false},
        {"cmd=user_list&set_user_pref_forward_to_email=1", false},
        {"cmd=user_list&display=x%26cmd%3Dr_delete_user", true},
    };
    for (const auto& [page, passed] : pages) {
        const std::string body = server.get("/?" + form_text({{"cmd", "cmd_login"}, {"after_login_page", page}})).body;
        EXPECT_EQ(contains(body, "name=\"after_login_page\""), passed) << page;
    }
    // The form can be had without its handler, too.
    for (const std::string way : {"/tpl/login.htm?", "/?cmd_show=login.htm&", "/?cmd=ping&tpl_page=login.htm&"}) {
        // The word exit is offered in two fields, plainly and with tpl_set_ in front; neither may
        // reach the form.
        const http_reply form = server.get(way + "after_login_page=cmd%3Dexit&tpl_set_after_login_page=cmd%3Dexit");
        EXPECT_TRUE(is_login_page(form) && !contains(form.body, "exit")) << way;
    }
}

TEST(Login, AnAddressWithAnOldTokenLeadsByWayOfTheLoginToWhatItShows) {
    test_server server;
    ASSERT_TRUE(server.start());
    // The second string is what the form still holds: cmd comes first, and unknown fields and
    // those that are commands are left out. In the fourth row display stays one value, with its =
    // as %3D and its _ as %5F.
    const std::pair<const char*, const char*> addresses[] = {
        {"cmd=group_item&gid=1&item=7&unknown=1", "cmd=group_item&amp;gid=1&amp;item=7"},
        {"gid=1&cmd=group_items", "cmd=group_items&amp;gid=1"},
        {"cmd=user_list&uid=2&r_delete_user=1", "cmd=user_list&amp;uid=2"},
        {"cmd=user_list&display=%22%26cmd=r_delete_user", "cmd=user_list&amp;display=%22%26cmd%3Dr%5Fdelete%5Fuser"},
        {"cmd=r_delete_user&uid=2", ""},
    };
    for (const auto& [address, next_page] : addresses) {
        const std::string ended = server.get(std::string("/parlevo?tok=1_1_1&") + address).body;
        // The page for an ended session has a link. Following it as a visitor would gives the
        // form, whose hidden field carries the page on.
        const std::string door = match_of(ended, "<a class=\"button\" href=\"(/[^\"]*)\"").value_or("none");
        const http_reply form = server.get(door);
        EXPECT_TRUE(is_login_page(form)) << door;
        EXPECT_EQ(match_of(form.body, "name=\"after_login_page\" value=\"([^\"]*)\"").value_or(""), next_page)
            << address;
    }
}

TEST(Login, APasswordInPlaceOfATokenServesOneRequestOfAnyKind) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.create() && bob.create());
    // Name and password go with the request in place of a token, and no session may come of it.
    const auto ask = [&](form_fields fields, const std::string& password = "abcdefgh") {
        fields.insert(fields.end(), {{"auth_user", "bob"}, {"auth_pass", password}});
        return bob.post(fields);
    };
    EXPECT_TRUE(contains(ask({{"cmd", "cmd_prefs"}}, "guess").body, wrong_password));
    ask({{"cmd", "cmd_prefs"}, {"set_user_pref_online_msg", "Hello"}, {"set_user_pref_num_ugroups", "-50"}});
    const std::string prefs = server.read("users/u0/2/info.dat");
    // The greeting is saved and the negative number is not, though both came in one request.
    EXPECT_TRUE(contains(prefs, "Hello") && !contains(prefs, "-50")) << prefs;

    // Nobody is logged in, so no handler finds a session to lean on.
    for (const chain each : {chain::any_user, chain::local_user, chain::admin_user}) {
        // Goes through the command tables themselves, so that a command added there is tried as
        // well. An empty head means that no answer came, as after a crash, and then the rest would
        // tell nothing; hence the ASSERT.
        for (const command_row& row : chain_rows(each)) {
            for (const char* version : {"", desktop_client}) {
                const http_reply reply = ask({{"cmd", std::string(row.name)}, {"v1", version}});
                ASSERT_FALSE(reply.head.empty()) << row.name;
                EXPECT_FALSE(bob.take_token(reply)) << row.name;
            }
        }
    }
}

// Anybody can send a visitor a link with a password of his own, and so have that browser shown what he has stored.
TEST(Login, NoAnswerShowsAUsersOwnMarkupAsAPage) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    const char* markup = "<script>run()";
    ann.send("r_setuser", {{"name", markup}, {"hello", markup}});
    ann.send("set_my_certificate", {{"certificate", markup}, {"set_user_pref_message_signature", markup}});
    ann.send("save_todo", {{"text", markup}, {"set_user_pref_online_msg", markup}});
    // The text may stand raw in a plain-text answer, which a browser does not run, but in no
    // other. The commands name the user by different fields, so all three are sent.
    const auto runs = [&](form_fields fields) {
        fields.insert(fields.end(), {{"uid", "1"}, {"user", "ann"}, {"uname", "ann"}});
        const http_reply reply = ann.post(fields);
        return contains(reply.body, markup) && !reply.header("Content-Type").starts_with("text/plain");
    };
    for (const char* command : {"reload_prefs", "cmd_prefs", "cmd_setup", "user_list", "get_certificate", "todo"})
        EXPECT_FALSE(runs({{"cmd", command}, {"auth_user", "ann"}, {"auth_pass", ann.password}})) << command;
    for (const char* command : {"user_list", "get_certificate"})  // behind a proxy everybody may ask these
        EXPECT_FALSE(runs({{"cmd", "host_cmd"}, {"host_id", "2"}, {"host_cmd", command}})) << command;
}

TEST(Login, ThePagesForOtherSitesAreTheSameForEveryProgram) {
    test_server server;
    ASSERT_TRUE(server.start());
    for (const char* command : {"cmd_login_sample", "cmd_online_support_setup", "top_frame_error"})
        for (const char* version : {"", desktop_client})
            EXPECT_TRUE(contains(test_user(server, "", version).send(command).body, "<h1>")) << command << version;
}

TEST(Login, GuestsGetAFreshAccountAndNeverSomebodyElses) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), owner(server, "guest2"), guest(server, "guest");
    guest.password = "";
    const auto allow_guests = [&](int count) {
        server.set("guest_logins " + std::to_string(count));
        ASSERT_TRUE(server.reload());
    };
    // Tries on a copy, so that guest keeps its own token and cookies. A login that succeeds does
    // open a session on the server, though.
    const auto refusal = [&](const char* name, const char* password = "") {
        test_user other = guest;
        return other.login({{"user", name}, {"pass", password}}) ? "admitted" : other.last.body;
    };
    allow_guests(3);
    EXPECT_FALSE(contains(server.get("/").body, "as a guest"));
    EXPECT_TRUE(contains(refusal("guest"), "Must create administrator"));
    allow_guests(0);
    ASSERT_TRUE(ann.create() && owner.create());
    allow_guests(3);
    EXPECT_TRUE(contains(server.get("/").body, "as a guest"));
    EXPECT_TRUE(contains(refusal("guest2"), wrong_password));
    // With three guests allowed, guest4 is past the end. So is 99999999999, which does not fit
    // into 32 bits and must not wrap round to a small number.
    EXPECT_TRUE(contains(refusal("guest4"), "Too many guests"));
    EXPECT_TRUE(contains(refusal("guest99999999999"), "Too many guests"));

    ASSERT_TRUE(guest.login({{"user", "Guest1"}, {"remember", "on"}}));
    EXPECT_FALSE(guest.cookies.contains(guest.site_cookie("qz_pass")));
    EXPECT_TRUE(contains(refusal("guest1"), "already logged in"));
    test_user second = guest;
    // The name guest takes the first free one: 1 is in use and guest2 is the owner's account, so
    // it becomes 3. After that none is left.
    ASSERT_TRUE(second.login());
    EXPECT_TRUE(contains(second.last.body, "Guest 3"));
    EXPECT_TRUE(contains(refusal("guest"), "Too many guests"));
    EXPECT_FALSE(contains(server.get("/").body, "as a guest"));
    EXPECT_TRUE(owner.login());
    EXPECT_TRUE(contains(owner.send("r_setuser", {{"pass", "mine"}, {"pass2", "mine"}}).body, "User details saved"));

    guest.send("set_my_certificate", {{"certificate", "left behind"}, {"set_user_pref_message_signature", "Bye"}});
    const std::string prefs = "users/u0/" + std::to_string(guest.uid) + "/info.dat";
    ASSERT_TRUE(contains(server.read(prefs), "Bye"));
    // Holds the token of the guest who leaves. The next one gets the same account with the
    // settings and the certificate gone.
    test_user former = guest;
    guest.logout();
    ASSERT_TRUE(guest.login());
    EXPECT_FALSE(contains(former.send("relogin").body, "somewhere else")) << "it is the next visitor who has logged in";
    EXPECT_FALSE(contains(server.read(prefs), "Bye"));
    EXPECT_FALSE(contains(ann.login() ? ann.send("get_certificate", {{"user", "guest1"}}).body : "", "left behind"));

    EXPECT_TRUE(contains(refusal("guest", "extauthed"), "Guest administrator password wrong"));
    EXPECT_EQ(refusal("guest", "zovav"), "admitted");
    EXPECT_EQ(refusal("guest7", "zovav"), "admitted");
    guest.address = "127.0.0.2";
    EXPECT_TRUE(contains(refusal("guest", "zovav"), "can't be performed from your ip address [127.0.0.2]"));
    // With guests off such a name is treated like an unknown one, whatever password comes.
    allow_guests(0);
    for (const char* password : {"", "extauthed", "zovav"})
        EXPECT_TRUE(contains(refusal("guest7", password), wrong_password));
}

TEST(Login, TheWordOfAnExternalProgramCountsOnlyForItsOwnUsers) {
    test_server server("auth_check_cookie site\nauth_append @x.example");
    // Answers one line for each that it reads: yes to the password right for any name, yes to a
    // cookie that begins with good, which it says is cy's, and no to the rest.
    server.write("auth.sh", R"(while read -r what name word rest; do case "$what $word" in
        "check right") echo "+OK $name x y display=\"From Outside\"" ;;
        "cookie_check good"*) echo "+OK $name x cy@x.example right" ;;
        exit*) exit ;;
        *) echo "-ERR no" ;; esac; done)");
    server.set("authent_process /bin/sh " + server.path("auth.sh"));
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "Bob"), cy(server, "cy");
    bob.password = "right";
    // No account has been created for him: the program's yes is enough, and the display name that
    // it sent is used.
    ASSERT_TRUE(bob.login({{"remember", "on"}}));
    EXPECT_TRUE(contains(bob.last.body, "From Outside"));
    const int uid = bob.uid;
    ASSERT_TRUE(bob.login({{"user", "bob@x.example"}, {"remember", "on"}}));
    // With @x.example as auth_append both forms of the name lead to one account.
    EXPECT_EQ(bob.uid, uid);
    EXPECT_TRUE(contains(
        bob.post({{"cmd", "get_certificate"}, {"user", "bob"}, {"auth_user", "bob"}, {"auth_pass", "right"}}).body,
        "has no certificate"));

    server.stop();
    ASSERT_TRUE(server.start());
    bob.cookies.erase(bob.site_cookie("TOKEN_1"));
    EXPECT_TRUE(bob.take_token(bob.visit("/")) && is_in(bob)) << "the remembered password went to the program";

    EXPECT_TRUE(is_login_page(cy.visit("/?cmd=cmd_cookie_login")));
    cy.cookies["site"] = "bad";
    // The cookie has three outcomes: if it is missing the login page comes, if refused the
    // program's own words, if accepted a session.
    EXPECT_TRUE(contains(cy.visit("/?cmd=cmd_cookie_login").body, "-ERR no"));
    cy.cookies["site"] = "good";
    const http_reply lured =
        cy.visit("/?cmd=cmd_cookie_login&after_login_page=cmd%3Dr_delete_user&set_user_pref_online_msg=Lured");
    EXPECT_TRUE(cy.take_token(lured) && is_in(cy));
    // The link logs him in, but neither the deleting page nor the preference that it brought has
    // any effect.
    EXPECT_FALSE(contains(lured.body, "r_delete_user") || contains(cy.send("cmd_prefs").body, "Lured"));

    server.set("guest_logins 1");
    ASSERT_TRUE(server.reload());
    ASSERT_TRUE(ann.login({{"user", "guest"}, {"pass", ""}}));
    // The program would say yes to each of these with this password, so it is the server that
    // refuses them for the name alone.
    for (const std::string& name : {std::string("guest1@x.example"), std::string("a<b"), std::string(60, 'a')})
        EXPECT_FALSE(ann.login({{"user", name}, {"pass", "right"}})) << name;

    for (int i = 0; i < 10; i++) ann.login({{"user", i % 2 ? "DAN" : "dan@x.example"}, {"pass", "guess"}});
    EXPECT_FALSE(ann.login({{"user", "dan"}, {"pass", "right"}}));
    EXPECT_TRUE(contains(ann.last.body, "Too many recent failed logins"));
}

TEST(Login, ALoginIsPassedOnByAFileAndAKeyAndOnlyOnce) {
    test_server server("auto_login 3 http://$(server)/parlevo $(workarea) show=inbox\nauto_login_links true");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), visitor(server, "ann");
    ASSERT_TRUE(ann.join());
    EXPECT_TRUE(match_of(ann.last.body, "cmd=send_auto_login[^>]*n=3[^>]*>parlevo<"));
    // Takes the path out of the link, without the host and the show=inbox at its end, so that the
    // test server can be asked for it directly. The dot before cmd matches the question mark.
    const auto pass_on = [&] {
        const std::string link = ann.send("send_auto_login", {{"n", "3"}}).header("Location");
        return match_of(link, "^http://test.example(/parlevo.cmd=auto_login&.*)&show=inbox$").value_or("none");
    };
    const auto file_of = [&](const std::string& link) {
        return server.path("work/" + match_of(link, "pf_[0-9]+").value() + ".tmp");
    };
    const auto admits = [&](const std::string& link) { return visitor.take_token(visitor.visit(link)); };

    std::string link = pass_on();
    const std::string key = match_of(link, "pass_key=(.*)").value(), bytes = read_file(file_of(link));
    EXPECT_FALSE(contains(bytes, ann.password));
    EXPECT_TRUE(contains(server.tool({"-autologintest", file_of(link), key}).output, "user=ann\npassword=********\n"));
    // Without its key the link fails and the file is used up, so that the whole link fails next.
    EXPECT_FALSE(admits(link.substr(0, link.find("&pass_key"))));
    EXPECT_FALSE(admits(link)) << "a wrong try has spent the file";

    link = pass_on();
    // Makes the file 901 seconds old, one second more than a quarter of an hour.
    std::filesystem::last_write_time(file_of(link), std::filesystem::file_time_type::clock::now() - 901s);
    EXPECT_FALSE(admits(link));

    // The bytes and the key are good, so for the first two files nothing but the name can be the
    // reason for a refusal: a wrong beginning, or a path out of the work directory. p_ann.tmp is
    // for the login with user=ann further on.
    for (const char* name : {"work/attach7.tmp", "pf_1.tmp", "work/p_ann.tmp"}) server.write(name, bytes);
    for (const char* name : {"attach7", "../pf_1", "pf_/../../pf_1"})
        EXPECT_FALSE(admits("/?cmd=auto_login&pass_key=" + key + "&pass_file=" + name)) << name;
    EXPECT_TRUE(server.exists("work/attach7.tmp") && server.exists("pf_1.tmp"));

    link = pass_on();
    for (const char* command : {"send_auto_login", "to_webmail", "to_brindle"})
        EXPECT_TRUE(contains(ann.send(command, {{"n", "4"}}).body, "not set up here")) << command;
    EXPECT_TRUE(admits("/?cmd=auto_login&user=ann&pass_key=" + key));
    EXPECT_TRUE(admits(link) && is_in(visitor));
    EXPECT_FALSE(admits(link));
}

TEST(Login, TheMailServersUsersComeByTheirAddressAndArePassedBack) {
    const scratch_dir mail;
    // Mounted over /etc, so that the machine's own files there stay untouched. Where that is not
    // possible the test has to stop before it writes.
    const small_disk etc("/etc", 64);
    if (!etc.mounted()) GTEST_SKIP() << "no mounts here";
    write_file(mail / "auth.sh", "while read -r what name rest; do echo \"+OK $name x\"; done");
    write_file("/etc/tollmere.ini", "g_authent_process \"/bin/sh " + mail / "auth.sh" + "\"\ng_work " + mail.path() +
                                        "\nvdomain name=\"b.example\"\nvdomain name=\"a-b.example\"\n");
    test_server server("authent_process tollmere");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann@a-b.example");
    ASSERT_TRUE(ann.login()) << ann.last.body;
    for (const char* name : {"ann-a@b.example", "ann@other.example"}) EXPECT_FALSE(ann.login({{"user", name}})) << name;

    const std::string link = ann.send("to_webmail").header("Location");
    ASSERT_TRUE(link.starts_with("http://test.example:7080/webmail?cmd=auto_login&")) << ann.last.body;
    // The file lies in the directory that g_work names. The key from the link opens it to the full
    // address and the password, one line each.
    EXPECT_EQ(decrypt_pass(read_file(mail / (match_of(link, "pf_[0-9]+").value() + ".tmp")),
                           match_of(link, "pass_key=(.*)").value()),
              "ann@a-b.example\nabcdefgh\n");
}

TEST(Login, ADesktopClientListensAndHearsOfItsFriends) {
    test_server server("client_open_group_window 12\nonline_expire 1 second");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob", desktop_client);
    ASSERT_TRUE(ann.create() && bob.join());
    for (const char* line : {"^result success", "^my_uid 2", "^my_details .*0.cbob", "^open_group 12", "^prefs "})
        EXPECT_TRUE(match_of(bob.last.body, line)) << line << " in\n" << bob.last.body;
    EXPECT_FALSE(contains(bob.last.head, "Set-Cookie"));

    connection pushes = bob.listen();
    EXPECT_TRUE(contains(bob.last.body, "listen connection"));
    ASSERT_TRUE(ann.login());
    // She is reported with 2 when she logs in and with 1 after the one second of online_expire
    // without a request.
    EXPECT_TRUE(contains(read_reply(pushes).body, "TYPE friend 1:1:2:"));
    EXPECT_TRUE(contains(read_reply(pushes).body, "TYPE friend 1:1:1:")) << "she was silent, and he is connected";
    server.set("online_expire 2 minutes");
    ASSERT_TRUE(server.reload());
    // A browser may not ask for updates, yet the refused request shows that she is there, and Bob
    // hears of it.
    EXPECT_TRUE(contains(ann.send("cmd_updates").body, "Invalid Request"));
    EXPECT_TRUE(contains(read_reply(pushes).body, "TYPE friend 1:1:2:"));

    listener port;
    const auto offer = [&](const char* addresses) {
        return bob.send("cmd_updates", {{"lport", std::to_string(port.port())}, {"ctok", "42"}, {"ips", addresses}})
            .body;
    };
    EXPECT_TRUE(contains(offer("10.0.0.9 127.0.0.1"), "listen port"));
    pushes.read_all();
    EXPECT_TRUE(pushes.ended());
    ann.logout();
    // Ann's logout is the news for which the server calls the port. It repeats the ctok that came
    // with the offer, by which a client can match the two.
    EXPECT_TRUE(contains(port.accept().read_until("TYPE friend"), "ctok 42\r\n"));
    EXPECT_TRUE(contains(offer("10.0.0.9"), "listen connection"));
    EXPECT_TRUE(contains(bob.send("cmd_noupdates").body, "listen none"));

    connection again = bob.listen();
    ASSERT_TRUE(bob.login());
    again.read_all();
    EXPECT_TRUE(again.ended()) << "the connection of the old token hears no more";
}

TEST(Login, OtherServersAreAnsweredAndAsked) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client);
    ASSERT_TRUE(ann.join());
    EXPECT_TRUE(contains(ann.send("set_my_certificate", {{"certificate", std::string(10'000, 'c')}}).body, "too long"));
    ann.send("set_my_certificate", {{"certificate", "line 1\nline 2"}});
    // The line break comes as a backslash and an n, so that the message stays on one line.
    EXPECT_EQ(ann.send("get_certificate", {{"user", "ANN"}}).body, "result success\r\nmessage line 1\\nline 2\r\n");

    const std::string number = ann.token.substr(4);
    // An answer begins with 1 for success or 0 for failure. user_lookup wants the number from the
    // user's token, so with 0 in its place it fails.
    const struct {
        const char* command;
        form_fields fields;
        const char* answer;
    } cases[] = {
        {"user_lookup", {{"uid", "1"}, {"tok", number}}, "^1 v:4\\|h:1\\|u:1\\|0:ann\\|[^1]"},
        {"user_lookup", {{"uid", "1"}, {"tok", "0"}}, "^0 User lookup failed"},
        {"user_list", {{"uid", "1"}, {"ask_uid", "5"}}, "^1 2 v:4\\|h:1\\|u:1\\|0:ann\\|[^1]"},
        {"user_list", {{"uid", "9"}}, "^0 No such user \\(1:9\\)"},
        {"get_uname", {{"uname_or_uid", "1"}}, "^1 1 ann"},
        {"get_uname", {{"uname_or_uid", "bob"}}, "^0 No such user"},
        {"get_certificate", {{"uname", "ann"}}, "^1 1 line 1.nline 2"},
    };
    // Taken by value, as the fields common to all are added to each row.
    for (auto [command, fields, answer] : cases) {
        fields.insert(fields.end(), {{"cmd", "host_cmd"}, {"host_id", "2"}, {"host_cmd", command}});
        const std::string body = server.post(fields).body;
        EXPECT_TRUE(match_of(body, answer) && count_of(body, "\n") == 1) << command << ": " << body;
    }

    ann.send("r_setuser", {{"name", "Ann Hidden"}, {"details_visible", "4"}});
    EXPECT_FALSE(contains(server.get("/?cmd=host_cmd&host_cmd=user_list&uid=1&host_id=1&ask_uid=1").body, "Hidden"))
        << "no other server speaks for our users";

    EXPECT_TRUE(contains(ann.send("get_certificate", {{"user", "far"}, {"hid", "2"}}).body, "No such host 2"));
    // The token now says that she belongs to server 2, which is not known here, so the request
    // fails at asking her home server.
    ann.token = "2_1_" + number;
    EXPECT_TRUE(
        contains(ann.send("cmd_setup").body, "Could not authenticate you with your home Parlevo server - No such"));
}

}  // namespace
