// Users' mailboxes elsewhere: their records and rules, and the real server at a POP3 server that follows a script.
#include "base/xlate.h"
#include "mail_news/mailbox_account.h"
#include "mail_site.h"
#include "outbox/mail_text.h"
#include "support/data_dir.h"
#include "users/popauth.h"

TEST(MailboxAccount, ItsStoredFormKeepsEveryFieldAndAddsNoCommand) {
    const data_dir dir;
    check_email_account account{true,  false, true,       30,          false,        true,
                                "h:1", "u|v", "pondfox7", "(To: a|b)", {"1", "a\\b"}};
    EXPECT_LACKS(check_email_to_pref(account), "pondfox7");

    const std::string password = xlate_encrypt_password("u", "pw", true);
    const std::pair<std::string, check_email_account> cases[] = {
        {"2|1|0|3|1|0|1|h|u|" + password + "|3|r|a||b|",
         {.enabled = true,
          .imap = true,
          .interval_s = 10,
          .send_full_message = true,
          .host = "h",
          .user = "u",
          .password = "pw",
          .rules = "r",
          .seen = {"a", "b"}}},
        {"1|0|1|60|0|1|0|h|u|" + password + "|a|r|",
         {.from_defaults = true,
          .interval_s = 60,
          .notify_offline = true,
          .host = "h",
          .user = "u",
          .password = "pw",
          .rules = "r",
          .seen = {"a"}}},
        {"2|1|0|60|0|0|0|h|cut", {.enabled = true, .interval_s = 60, .host = "h"}},
        {"3|1|0|60|0|0|0|h|u|p|0||", {}},
        {"x", {}},
        {check_email_to_pref(account), account},
    };
    for (const auto& [stored, expected] : cases) EXPECT_TRUE(check_email_from_pref(stored) == expected) << stored;

    account.user = "u\r\nDELE 1";
    account.password = "p\nDELE 2";
    const check_email_account read = check_email_from_pref(check_email_to_pref(account));
    EXPECT_EQ(read.user + read.password, "up");
}

TEST(MailboxAccount, TheSettingsSuggestTheFirst) {
    const data_dir dir;
    const struct {
        std::string settings, password, expected;
    } cases[] = {
        {"check_email_default_server 1 1 1 pop.example", "pw", "on bob pw pop.example 60 "},
        {"check_email_default_server 1 1 1 pop.example", "", "none"},
        {"check_email_default_server 0 0 0 pop.example\ncheck_email_defaults 300 1 0 0 To: me", "",
         "off   pop.example 300 To: me"},
        {"check_email_default_server 1 1 pop.example\nemail_add far.example", "pw", "on robert  home.example 60 "},
        {"email_add far.example", "pw", "off bob pw far.example 60 "},
        {"email_add 1\nauth_pop_host auth.example", "pw", "off bob pw auth.example 60 "},
    };
    for (const auto& each : cases) {
        dir.load(each.settings);
        auth_ini_loaded();
        const auto made = check_email_first_account("bob", each.password, "robert@home.example");
        EXPECT_EQ(made ? str_join(lines{made->enabled ? "on" : "off", made->user, made->password, made->host,
                                        std::to_string(made->interval_s), made->rules},
                                  " ")
                       : "none",
                  each.expected);
    }
}

TEST(MailboxAccount, RulesChooseAmongTheMails) {
    const mail_text mail = mail_parse("From: The Boss <b@x>\nSubject:very\n urgent\nCc: \n");
    for (const char* rules : {"", "*", "from: BOSS", "From:*", "Subject: very urgent", "not From: list", " NOT not *",
                              "(From: list) or (Subject: urgent)", "(From: boss) or (To: a) and (To: b)",
                              "(From: boss) xor (To: a)", "((((*))))", "(From: boss) and not (Cc: *)"})
        EXPECT_TRUE(check_email_match_msg(rules, mail)) << rules;
    for (const char* rules : {"Subject", "To: *", "Cc:", "From: boss or Subject: urgent", "(From: boss", "(((((*)))))",
                              "(To: a) and (To: b) or (From: boss)", "not (To: a) or (From: boss)", "Fro: boss", ":"})
        EXPECT_FALSE(check_email_match_msg(rules, mail)) << rules;
}

namespace {

class Mailbox : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(site.start() && site.bob.join()); }

    form_fields account(int position, const std::string& user, const std::string& password,
                        form_fields more = {}) const {
        more.insert(more.begin(),
                    {{"host", host}, {"user", user}, {"pass", password}, {"enabled", "1"}, {"interval", "1"}});
        for (auto& field : more) field.first = "ce_" + field.first + "_" + std::to_string(position);
        return more;
    }

    void save(form_fields fields, const form_fields& more = {}) {
        fields.insert(fields.end(), more.begin(), more.end());
        fields.emplace_back("is_check_email", "1");
        site.bob.send("cmd_save_prefs", fields);
    }

    // The next check, up to the reply to its listing. Two lines are too many: the greeting's second, and
    // a late answer before the listing.
    line_talk check(const std::string& ids, const std::string& next) {
        line_talk talk{pop.accept()};
        std::string listing = "+OK\n+OK logged in\n";
        for (size_t i = 0; i < ids.size(); i++) listing += std::to_string(i + 1) + " " + ids[i] + "\n";
        expect_answers(
            talk, {{"+OK\n+OK welcome", "USER bob"}, {"+OK", "PASS pondfox7"}, {"+OK", "UIDL"}, {listing + ".", next}});
        return talk;
    }

    mail_site site{"check_email_min_interval 1\ncheck_email_max_chans 1\n" + every_log_on};
    listener pop;
    const std::string host = "127.0.0.1:" + std::to_string(pop.port());
};

}  // namespace

TEST_F(Mailbox, OnlyWhatArrivesAfterTheFirstLookIsAnnouncedAndOnlyOnce) {
    save(account(1, "bob", "pondfox7"));
    EXPECT_EQ(line_talk{pop.accept()}.say("-ERR busy"), "");
    check("ab", "QUIT");
    line_talk refusing = check("abc", "UIDL 3");
    expect_answers(refusing, {{"+OK 3 c", "TOP 3 0"}, {"-ERR not now", "QUIT"}});
    refusing.peer.close();
    EXPECT_TRUE(site.messages_of(1).empty());

    line_talk talk = check("bc", "UIDL 2");
    expect_answers(
        talk, {{"+OK 2 c", "TOP 2 0"},
               {"+OK\n..odd: line\nFrom: s@x\nSubject: =?utf-8?Q?K=C3=B6ln?=\nContent-Transfer-Encoding: base64\n\n.",
                "QUIT"},
               {"+OK", ""}});
    talk.peer.close();
    check("bc", "QUIT");
    ASSERT_EQ(site.messages_of(1).size(), 1u);
    EXPECT_EQ(site.last_message_of(1).subject, "Köln");
    EXPECT_EQ(site.last_message_of(1).text, "You have new email at bob@" + host + "\r\n");

    line_talk running{pop.accept()};
    site.bob.logout();
    EXPECT_EQ(running.hear(), "");
    EXPECT_FALSE(pop.accept(2500ms));
    ASSERT_EQ(site.server.stop(), 0);
    EXPECT_FALSE(contains(site.server.all_logs(), "pondfox7"));
}

TEST_F(Mailbox, WholeMailsThatFitTheRulesAreFetchedAlsoFromWhileHeWasAway) {
    save(account(1, "bob", "pondfox7",
                 {{"notify_offline", "1"}, {"send_full_message", "1"}, {"match", "Subject: grüße"}}));
    const std::string header = "+OK\nSubject: =?iso-8859-1?Q?Gr=FC=DFe?=\n" + std::string(with_files_header) + "\n";
    line_talk talk = check("ab", "UIDL 1");
    expect_answers(talk, {{"+OK 1 a", "TOP 1 0"},
                          {"+OK\nSubject: spam\n\n.", "UIDL 2"},
                          {"+OK 2 b", "TOP 2 0"},
                          {header + ".", "RETR 2"},
                          {header + with_files("..text", {"ABC"}) + "\n.", "QUIT"}});
    talk.peer.close();
    ASSERT_EQ(site.messages_of(1).size(), 1u);
    EXPECT_EQ(site.last_message_of(1).text, ".text\r\n");
    EXPECT_EQ(site.last_message_of(1).attachments.size(), 1u);

    // What he has been told of outlasts the server.
    ASSERT_EQ(site.server.stop(), 0);
    while (pop.accept(0ms)) continue;
    site.server.set("max_file_size 1000");
    ASSERT_TRUE(site.start() && site.bob.login());
    line_talk next = check("abc", "UIDL 3");

    // Of a mail that the site cannot take he is told.
    expect_answers(next, {{"+OK 3 c", "TOP 3 0"},
                          {header + ".", "RETR 3"},
                          {header + with_files("text", {std::string(1001, 'x')}) + "\n.", "QUIT"}});
    EXPECT_HAS(site.last_message_of(1).text, "You have new email at");
}

TEST_F(Mailbox, AMailWithoutAnEmptyLineShowsItsText) {
    save(account(1, "bob", "pondfox7", {{"send_full_message", "1"}}));
    check("", "QUIT").peer.close();
    const std::string mail = "+OK\nFrom: s@x\nSubject: alarm\n \nDisk: full\n.";
    line_talk talk = check("a", "UIDL 1");
    expect_answers(talk, {{"+OK 1 a", "TOP 1 0"}, {mail, "RETR 1"}, {mail, "QUIT"}});
    talk.peer.close();
    ASSERT_EQ(site.messages_of(1).size(), 1u);
    EXPECT_EQ(site.last_message_of(1).subject + ": " + site.last_message_of(1).text, "alarm: Disk: full\r\n");
}

TEST_F(Mailbox, AnAccountKeepsItsPasswordWhenTheOneBeforeItGoes) {
    save(account(1, "old", "secret", {{"enabled", ""}}),
         account(2, "bob", "pondfox7", {{"enabled", ""}, {"match", "a:\"b\""}}));
    save(account(1, "old", "######", {{"host", ""}}),
         account(2, "bob", "########", {{"enabled", ""}, {"match", "a:\"b\""}}));
    const std::string page = site.bob.get("cmd=cmd_prefs").body;
    for (const char* part : {"id=\"ce_pass_1\" value=\"########\"", "id=\"ce_match_1\" value=\"a:&quot;b&quot;\"",
                             "\"ce_2\">&lt;Add Email Account&gt;"})
        EXPECT_HAS(page, part);
    test_user at_desk(site.server, "bob", desktop_client);
    ASSERT_TRUE(at_desk.login());
    const std::string told = at_desk.send("reload_prefs").body;
    EXPECT_HAS(
        told, "pref_ce_enabled 5\r\npref_ce_default \\c\\c\\c1\\c0\\c0\\c60\\c0\\c\\c\r\npref_ce_value 127.0.0.1\\\\c");
    EXPECT_HAS(told, "\\cbob\\c########\\c0\\c0\\c0\\c1\\c0\\ca\\\\c\"b\"\\c\r\n");
    for (const std::string& secret : {std::string("pondfox7"), xlate_encrypt_password("bob", "pondfox7", true)})
        EXPECT_FALSE(contains(page, secret));

    form_fields fields = account(1, "bob", "########");
    fields.emplace_back("is_check_email", "1");
    at_desk.send("cmd_set_prefs", fields);
    check("", "QUIT");
}

TEST_F(Mailbox, OneUsersSilentServersHoldUpOnlyHisOwnChecks) {
    site.server.set("check_email_max_chans 2");
    ASSERT_TRUE(site.server.reload() && site.ann.join());
    save(account(1, "bob", "pondfox7"), account(2, "bob2", "pondfox7"));
    const connection silent = pop.accept();
    EXPECT_FALSE(pop.accept(2500ms));
    form_fields of_ann = account(1, "ann", "pondfox7", {{"interval", "3600"}});
    of_ann.emplace_back("is_check_email", "1");
    site.ann.send("cmd_save_prefs", of_ann);
    EXPECT_EQ(line_talk{pop.accept()}.say("+OK"), "USER ann");
    EXPECT_EQ(line_talk{pop.accept(90s)}.say("+OK"), "USER bob2");  // the silent one has had its half minute
}

// Accounts cost nothing, so however many somebody has, they take no turn from users elsewhere.
TEST_F(Mailbox, OneAddressCannotKeepAllConnections) {
    site.server.set("check_email_max_chans 2");
    test_user eve(site.server, "eve");
    site.bob.address = eve.address = "127.0.0.6";
    site.ann.address = "127.0.0.7";
    ASSERT_TRUE(site.server.reload() && site.bob.login() && eve.join() && site.ann.join());
    std::vector<connection> slow;
    for (test_user* user : {&site.bob, &eve, &site.ann}) {
        form_fields fields = account(1, user->name, "pondfox7");
        fields.emplace_back("is_check_email", "1");
        user->send("cmd_save_prefs", fields);
        if (user != &site.ann) slow.push_back(pop.accept());
    }
    std::optional<connection> next;
    const auto is_ann_served = [&] {
        for (connection& each : slow) each.send("+");
        return bool(next.emplace(pop.accept(500ms)));
    };
    ASSERT_TRUE(eventually(is_ann_served, 90s));
    EXPECT_EQ(line_talk{std::move(*next)}.say("+OK"), "USER ann");
}

TEST_F(Mailbox, TheDefaultAccountIsGivenOnceAndAServerThatNeverEndsLosesItsTurn) {
    site.server.set("check_email_default_server 1 1 1 " + host);
    ASSERT_TRUE(site.server.reload() && site.bob.login());
    line_talk endless{pop.accept()};
    expect_answers(endless, {{"+OK", "USER bob"}, {"+OK", "PASS " + site.bob.password}, {"+OK", "UIDL"}});
    ASSERT_TRUE(site.ann.join());
    site.server.set("socket_expire 2 seconds");
    ASSERT_TRUE(site.server.reload());
    std::optional<connection> next;
    ASSERT_TRUE(eventually([&] { return endless.tell("+OK on and on"), bool(next.emplace(pop.accept(100ms))); }));
    EXPECT_EQ(line_talk{std::move(*next)}.say("+OK"), "USER ann");
    site.server.set("socket_expire 5 minutes");
    ASSERT_TRUE(site.server.reload());

    save({});
    ASSERT_TRUE(site.bob.login());
    EXPECT_LACKS(site.bob.get("cmd=cmd_prefs").body, host);
}
