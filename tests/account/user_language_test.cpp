// Everybody reads his own language, whoever caused the text.
#include "messages/message_site.h"
#include "support/test_relay.h"

namespace {

// Each further language has its own name first and the English one in brackets. The whole string
// is the value that forms and settings use.
const std::string languages = "languages English,Español(Spanish),Deutsch(German)\nemail_from robot@test.example\n";

// Saves one field of the user's own account, leaving the others out of the form.
void set_detail(test_user& user, const std::string& field, const std::string& value) {
    user.send("r_setuser", {{"uid", std::to_string(user.uid)}, {field, value}});
}

}  // namespace

TEST(UserLanguage, TheChoiceAtTheLoginOrInTheAccountOutlastsTheSessionAndTheServer) {
    message_site site(languages);
    ASSERT_TRUE(site.start());
    ASSERT_TRUE(site.ann.login({{"lang", "Deutsch(German)"}}));
    set_detail(site.bob, "language", "Español(Spanish)");
    EXPECT_HAS(page_after(site.bob, "u_friends_add", {{"user", "ann"}}), "En línea &middot; Administrador<");

    // The first pass looks at the running sessions, the second at new logins after a restart. The
    // page without a login stays English in both, so ann's choice is not taken for the whole site.
    for (const bool restarted : {false, true}) {
        SCOPED_TRACE(restarted);
        EXPECT_HAS(site.ann.send("cmd_friends").body, "<title>Freunde</title>");
        EXPECT_HAS(site.server.get("/").body, "<h1>Log in</h1>");
        EXPECT_HAS(site.bob.send("cmd_friends").body, "<title>Amigos</title>");
        if (restarted) break;

        ASSERT_EQ(site.server.stop(), 0);
        ASSERT_TRUE(site.server.start());
        // Replacing the cookies means that German and Spanish can come back from the accounts
        // alone, against a cookie that asks for English.
        site.ann.cookies = site.bob.cookies = {{"LANG", "English"}};  // left by somebody else at that browser
        ASSERT_TRUE(site.ann.login() && site.bob.login());
    }
}

TEST(UserLanguage, PasswordsAreMailedInTheAccountsLanguageNotInThatOfThePage) {
    test_relay relay;
    test_server server(relay.settings() + languages + "email_password true");
    ASSERT_TRUE(server.start());

    server.post({{"cmd", "r_newuser"},
                 {"user", "ann"},
                 {"display", "Ann"},
                 {"email", "ann@x.example"},
                 {"language", "Deutsch(German)"}});
    EXPECT_HAS(relay.wait_for("ann@x.example").body(), "Willkommen bei Parlevo.");

    // The request is made in Spanish by somebody not logged in, and ann's account is in German.
    // The page has to follow the first and the mail the second.
    EXPECT_HAS(server.post({{"cmd", "cmd_fetch_password"}, {"user", "ann"}, {"lang", "Español(Spanish)"}}).body,
               "Si la cuenta ann tiene");
    const relayed_mail mail = relay.wait_for("Sie haben das Passwort");
    // The subject must be sent as an encoded word, since a mail header cannot carry other than
    // ASCII letters without that.
    EXPECT_HAS(mail.header("Subject"), "=?UTF-8?");
    EXPECT_HAS(mail.header("Content-Type"), "utf-8");
}

TEST(UserLanguage, TheServersNoticesAreInTheRecipientsLanguage) {
    test_relay relay;
    // The relay turns down the recipient, so that ann's mail further down fails and the server has
    // to write her a notice.
    relay.answer("RCPT", "550 no such user");
    message_site site(relay.settings() + languages + "user_quota 200 KB");
    ASSERT_TRUE(site.start());
    set_detail(site.ann, "language", "Deutsch(German)");
    set_detail(site.ann, "email", "ann@test.example");

    // 300,000 bytes exceed the quota of 200 KB. One event gives two texts: bob, who caused it,
    // reads English, and ann is told in German.
    site.bob.upload("u_send_message", {{"to", "ann"}, {"message", "Look"}},
                    {{"attach", "a.txt", "text/plain", std::string(300'000, 'x')}});
    EXPECT_HAS(site.bob.last.body, "quota would have been exceeded");
    EXPECT_HAS(opened(site.ann, 1), "wollte Ihnen eine Nachricht");

    write_to(site.ann, "gone@y.example", "Hello");
    // The mail is delivered after the request has been answered, so the notice turns up later and
    // has to be waited for.
    EXPECT_TRUE(eventually([&] { return contains(site.ann.send("read_old_messages").body, "Ihre E-Mail an"); }));
}
