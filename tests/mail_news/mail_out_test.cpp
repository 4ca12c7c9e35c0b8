// The real server sends its queue to a scripted relay.
#include <csignal>

#include <gtest/gtest.h>

#include "base/lib_encode.h"
#include "support/test_relay.h"
#include "support/test_user.h"

namespace {

using lines = std::vector<std::string>;

constexpr size_t first_record_at = 17009;  // in a file of messages
// The tests look for put-off mail in later_file, and take the absence of queue_file as one sign
// that the queue has been worked through.
constexpr const char *queue_file = "work/email.que", *later_file = "work/email.later";

// Builds one entry of the queue file, ended by a line with a single dot. Text in headers goes
// between To and Subject, so each header in it must end with a newline. The default body starts
// with two dots to exercise dot-stuffing, and since it ends in a newline itself, an empty line
// follows it before the closing dot.
std::string record(const std::string& from, const std::string& to, const std::string& headers = "",
                   const std::string& body = "..x\n") {
    return "From: " + from + "\nTo: " + to + "\n" + headers + "Subject: For " + to + "\n\n" + body + "\n.\n";
}

// The header holds an absolute time in seconds, so a larger age makes an older mail: 121h becomes
// the present time minus 435600.
std::string since(const std::string& what, std::chrono::seconds age) {
    return "X-Parlevo-" + what + ": " + std::to_string(time(nullptr) - age.count()) + "\n";
}

std::string refused_for(std::chrono::seconds age) {
    return since("Refused-Since", age);
}

// So that he has them there only.
void have_all_forwarded(test_user& user, const std::string& address) {
    // Sets one preference per request. The suffix is appended to forward_to_email, and the empty
    // suffix sets that preference itself.
    for (const auto& [name, value] :
         form_fields{{"", "true"}, {"_online", "true"}, {"_delete", "true"}, {"_address", address}})
        user.send("cmd_set_prefs", {{"c_i_1", "1"}, {"c_name_1", "forward_to_email" + name}, {"c_value_1", value}});
}

// Each test starts the server itself, so it can change settings and put files in place first. The
// relay answers from a script and records the commands and mails it gets, which the tests compare
// with the server's files and logs.
class MailOut : public testing::Test {
protected:
    // Says nothing about later_file: a mail that waits there for another attempt does not keep
    // this from being true, so tests that care check that file too.
    bool drained() const {
        return eventually([&] { return !server.exists(queue_file) && !server.exists("work/email.upto"); });
    }

    // The server is running; it finds the mail as it does after a restart.
    void queue(const std::string& records) const {
        // Written under another name and then renamed, so that the running server cannot pick up a
        // half-written queue. The rename replaces a queue file that is already there. A failed
        // ASSERT leaves only this helper, and the test goes on.
        server.write("work/fixture", records);
        ASSERT_EQ(rename(server.path("work/fixture").c_str(), server.path(queue_file).c_str()), 0);
        ASSERT_TRUE(server.reload());
    }

    // Gives the decoded text of a user's first message file. The start is capped at the file's
    // size because substr throws for a start beyond the end; a shorter file therefore yields no
    // text.
    std::string messages_of(const test_user& user) const {
        const std::string bucket = server.read("users/u0/" + std::to_string(user.uid) + "/m0/m0.dat");
        return lib_string_decode(bucket.substr(std::min(bucket.size(), first_record_at)));
    }

    // Must stay above server, whose initializer calls relay.settings(). Members are destroyed in
    // reverse order, so the relay also outlives the server.
    test_relay relay;
    test_server server{relay.settings()};
};

}  // namespace

TEST_F(MailOut, AllRecordsGoInOneConversationAndARefusedOneIsDropped) {
    server.set("smtp_user alone\n");  // no password, so no login
    // The server is not running yet, so the file can be written in place without the rename that
    // queue() needs.
    server.write(queue_file,
                 record("a@x.test", "gone@y.test") + record("Ann <a@x.test>", "b@y.test") +
                     record("a@x.test", "c@y.test",
                            "X-Parlevo-Give-Bounces: false\nX-Parlevo-RCPT-TO: d@y.test\nX-Parlevo-Count: 1\n",
                            "X-Parlevo-RCPT-TO: text\r\r\nnot\r.\rthe end"));
    // A reply of two lines. If only the first were read, the second would pass for the answer to
    // the RSET that follows.
    relay.answer("RCPT", "550-no such\r\n550 user");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(relay.wait_for_command("QUIT"));

    // One connect and one QUIT enclose all three mails, with a RSET after each, refused or not.
    // The empty sender in the third comes from its Give-Bounces header, and its recipient from its
    // RCPT-TO header instead of To.
    EXPECT_EQ(relay.commands(),
              lines({"(connect)", "HELO test.example", "MAIL FROM:<a@x.test>", "RCPT TO:<gone@y.test>", "RSET",
                     "MAIL FROM:<a@x.test>", "RCPT TO:<b@y.test>", "DATA", ".", "RSET", "MAIL FROM:<>",
                     "RCPT TO:<d@y.test>", "DATA", ".", "RSET", "QUIT"}));
    // The relay keeps the text as it came over the wire, so the doubled dot is still there.
    EXPECT_EQ(relay.wait_for("<b@y.test>").text,
              "From: Ann <a@x.test>\r\nTo: b@y.test\r\nSubject: For b@y.test\r\n\r\n..x\r\n\r\n");
    // The two headers that steer delivery are taken out, but the Count header stays, and so does a
    // body line that merely looks like one of them. Stray carriage returns are tidied:
    // "text\r\r\n" arrives as "text\r\n", and "not\r.\rthe end" as "not . the end", so no bare dot
    // can end the mail early.
    EXPECT_EQ(relay.wait_for("<d@y.test>").text, "From: a@x.test\r\nTo: c@y.test\r\nX-Parlevo-Count: 1\r\n"
                                                 "Subject: For c@y.test\r\n\r\n"
                                                 "X-Parlevo-RCPT-TO: text\r\nnot . the end\r\n");
    EXPECT_TRUE(drained());
    EXPECT_EQ(count_of(server.read("log/email_out.log"), "Sent email to"), 2);
}

TEST_F(MailOut, ATemporaryRefusalHoldsUpNobodyElseAndIsTriedAgainAfterTenSeconds) {
    const std::string first = record("a@x.test", "b@y.test");
    server.write(queue_file, first + record("a@x.test", "c@y.test"));
    relay.answer("RCPT", "450 later");
    // Taken before the start, so the time measured covers the whole wait. The check further down
    // is only a lower bound, a second under the ten.
    const auto before = std::chrono::steady_clock::now();
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(relay.wait_for("<c@y.test>"));
    // The record must be found byte for byte, so nothing the server adds may stand between its
    // lines.
    EXPECT_EQ(count_of(server.read(later_file), first), 1);

    const relayed_mail mail = relay.wait_for("<b@y.test>");
    EXPECT_GT(std::chrono::steady_clock::now() - before, 9s);
    // This header is the server's own note for later attempts and must not reach the recipient.
    EXPECT_EQ(mail.header("X-Parlevo-Refused-Since"), "");
    EXPECT_TRUE(drained() && !server.exists(later_file));
    EXPECT_EQ(relay.mails().size(), 2u);
}

// Thirty mails wait and the relay turns away the first twenty. It would take the 21st, so if the
// server stayed on the line, the first conversation would hold more than twenty recipients.
// Exactly twenty means that it hung up and called again later.
TEST_F(MailOut, ARelayThatHasHadEnoughForNowIsGivenARestAlsoByTheMailsOfOneSender) {
    constexpr const char* refused = "RCPT TO:<m";
    relay.answer(refused, "450 no more in this hour", 20);
    ASSERT_TRUE(server.start());
    std::string list;
    for (int n = 0; n < 30; n++) list += record("list@x.test", "m" + std::to_string(n) + "@y.test");
    queue(list);
    ASSERT_TRUE(relay.wait_for("@y.test"));
    const lines said = relay.commands();
    // The search starts one past the beginning to skip the first connect. Without a second call it
    // gives the end, and all the commands are counted.
    const auto second_call = std::find(said.begin() + 1, said.end(), "(connect)");
    EXPECT_EQ(std::count_if(said.begin(), second_call, [&](auto& each) { return each.starts_with(refused); }), 20);
}

TEST_F(MailOut, OneOverWhoseMailsTheRelayHangsUpHoldsUpNobodyElse) {
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), eve(server, "eve");
    ASSERT_TRUE(ann.join() && eve.join());
    // Replies for the same command are used up in the order given: ten times the relay hangs up
    // without a word, then it answers 421.
    relay.answer("RCPT TO:<bad", "", 10);
    relay.answer("RCPT TO:<bad", "421 too many errors", 100);
    std::string list;
    for (int n = 0; n < 40; n++) list += "bad" + std::to_string(n) + "@y.test,";
    eve.send("u_send_message", {{"to", list}, {"message", "Hello"}});
    ann.send("u_send_message", {{"to", "good@y.test"}, {"message", "Hello"}});
    EXPECT_TRUE(relay.wait_for("<good@y.test>"));
    // Eve's forty mails were queued before Ann's. Fewer than forty attempts by now means that
    // Ann's mail did not have to wait until each of them had had its turn.
    EXPECT_LT(std::ranges::count_if(relay.commands(), [](auto& each) { return each.starts_with("RCPT TO:<bad"); }), 40);
}

// A reload ends the wait after each failure.
TEST_F(MailOut, NoOtherFailureLosesAMailAndNoSecretIsLogged) {
    // With all logs on, the search for secrets at the end covers as much output as the server can
    // write.
    server.set("smtp_user me\nsmtp_pass sesame\n" + every_log_on);
    server.write(queue_file, record("a@x.test", "b@y.test", "X-Parlevo-Secret: true\n", "pondfox") +
                                 record("a@x.test", "c@y.test", "", "no secret"));
    // Each row spoils one step of the conversation once and names the text that must then be
    // logged. The EHLO row expects the 501 given to HELO, since the server falls back to HELO when
    // EHLO is refused. The 530 and the 550 about relaying are blamed on the settings and not on
    // the mail, so the mail is kept.
    const struct {
        const char *command, *reply, *logged;
    } failures[] = {
        {"(connect)", "554 go away", "email welcome bad (554 go away)"},
        {"EHLO", "502 what", "email helo bad (501 who)"},
        {"auth", "535 wrong", "Fix the smtp_user and smtp_pass settings. (535 wrong)"},
        {"MAIL", "530 5.7.0 Authentication required", "Check the smtp_host, smtp_user and smtp_pass settings. (530 "},
        {"RCPT", "550 relay not permitted", "Check the smtp_host, smtp_user and smtp_pass settings. (550 "},
        {"MAIL", "451 busy", "Email, cannot send from this user (<a@x.test>) (451 busy)"},
        {"DATA", "554 no", "email data bad (554 no)"},
        {".", "452 full", "Email send failed (452 full)"},
        {".", "", "The connection to the mail server was lost"},
        {"RSET", "500 what", "email sent data as rset response (500 what)"},
    };
    relay.answer("HELO", "501 who");
    for (const auto& failure : failures) relay.answer(failure.command, failure.reply);
    ASSERT_TRUE(server.start());
    // The reload has to come after the log line. Sent earlier, it could arrive before the wait
    // that it is meant to end.
    for (const auto& failure : failures) {
        ASSERT_TRUE(server.wait_for("log/info.log", failure.logged)) << failure.logged;
        ASSERT_TRUE(server.reload());
    }
    const relayed_mail with_password = relay.wait_for("<b@y.test>");
    // Marking a mail as secret keeps its text out of the logs, but the recipient still gets it
    // whole.
    EXPECT_EQ(with_password.body(), "pondfox\r\n");
    EXPECT_FALSE(contains(with_password.text, "X-Parlevo-Secret"));
    EXPECT_TRUE(relay.wait_for("<c@y.test>") && drained());
    // Two exactly: after all these failures neither mail is missing and neither was delivered
    // twice.
    EXPECT_EQ(relay.mails().size(), 2u);
    EXPECT_TRUE(relay.wait_for_command("auth PLAIN AG1lAHNlc2FtZQ=="));

    EXPECT_EQ(server.stop(), 0);
    const std::string logs = server.all_logs();
    // The unmarked body does show up in the logs. This proves that bodies are logged at all,
    // without which the search for "pondfox" would prove nothing.
    EXPECT_TRUE(contains(logs, "no secret") && contains(logs, "{auth PLAIN *"));
    for (const char* secret : {"sesame", "AG1lAHNlc2FtZQ", "pondfox"}) EXPECT_FALSE(contains(logs, secret)) << secret;
}

TEST_F(MailOut, ALocalSenderHearsOfEveryFinalRefusal) {
    server.set("smtp_user_base im_\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob"), joerg(server, "jörg");
    ASSERT_TRUE(ann.join() && bob.join() && joerg.join());
    bob.send("r_setuser", {{"uid", std::to_string(bob.uid)}, {"email", "bob@home.test"}});

    std::string long_body;
    for (int n = 0; n < 1000; n++) long_body += "line " + std::to_string(n) + "\n";
    relay.answer("MAIL", "553 not you");
    relay.answer("RCPT TO:<gone", "550 no such user", 100);
    relay.answer("RCPT TO:<slow", "450 not now");
    relay.answer(".", "554 spam");
    queue(record("ann@test.example", "one@y.test") +
          record("Ann <im_ann@test.example>", "gone@y.test", "Keywords: other\n", long_body) +
          record("ann@test.example", "three@y.test", "X-Parlevo-Secret: true\n", "pondfox") +
          record("ann@test.example", "slow@y.test", refused_for(121h)) +
          record("ann@test.example", "gone.quiet@y.test", "X-Parlevo-Give-Bounces: false\n") +
          record("bob@elsewhere.test", "gone.namesake@y.test") + record("ann@elsewhere.test", "gone.namesake@y.test") +
          record("bob@home.test", "gone.his@y.test") +
          record("im_user_" + std::to_string(joerg.uid) + "@test.example", "gone.far@y.test"));
    ASSERT_TRUE(drained());

    const std::string told = messages_of(ann);
    // The report quotes the Subject but not the other headers, and the doubled dot of the queue
    // file is a single one again.
    EXPECT_TRUE(contains(told, "Your email message to <one@y.test> could not be delivered. The outgoing email server "
                               "reported the following error:\n553 not you\n\nOriginal message:\n\n"
                               "Subject: For one@y.test\n\n.x\n"))
        << told;
    for (const char* part : {"550 no such user", "line 400\n", "\n...\n", "554 spam", "450 not now"})
        EXPECT_TRUE(contains(told, part)) << part;
    // Kept from Ann are other headers, the cut part of the long body, the text of a secret mail,
    // the refusal for which bounces were turned off, and mails whose sender shares only her name
    // at a foreign domain.
    for (const char* part : {"Keywords", "line 999", "pondfox", "quiet", "namesake"})
        EXPECT_FALSE(contains(told, part)) << part;
    EXPECT_TRUE(contains(messages_of(bob), "gone.his@y.test"));
    EXPECT_FALSE(contains(messages_of(bob), "namesake"));
    // The sender address held only Jörg's user number behind the im_ prefix, and that is enough to
    // find him.
    EXPECT_TRUE(contains(messages_of(joerg), "gone.far@y.test"));
}

// Until the relay has accepted a mail, "Relay access denied" may be due to wrong settings, so the
// mail waits and the sender hears nothing. After one success the same reply is held against the
// recipient. A new login starts this over.
TEST_F(MailOut, WhomTheRelayTakesNoMailForIsNamedToTheSenderOnceItHasTakenAnother) {
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    // Enough for the four attempts below: far, far again after the reload, far.too and
    // far.with.login.
    relay.answer("RCPT TO:<far", "554 Relay access denied", 4);
    const auto write = [&](const char* to) { ann.send("u_send_message", {{"to", to}, {"message", "Hello"}}); };
    const auto waits = [&](const char* to) {
        return eventually([&] { return contains(server.read(later_file), to); });
    };
    const auto is_told = [&](const std::string& to) {
        return eventually([&] { return contains(messages_of(ann), "<" + to + "> could not be delivered"); });
    };
    write("far@y.test");
    ASSERT_TRUE(waits("far@y.test"));
    EXPECT_FALSE(contains(messages_of(ann), "could not be delivered"));
    write("near@y.test");
    ASSERT_TRUE(relay.wait_for("near@y.test") && server.reload());
    EXPECT_TRUE(is_told("far@y.test"));
    write("far.too@y.test");
    EXPECT_TRUE(is_told("far.too@y.test"));

    server.set("smtp_user me\nsmtp_pass sesame\n");
    ASSERT_TRUE(server.reload());
    write("far.with.login@y.test");
    EXPECT_TRUE(waits("far.with.login@y.test")) << "it has taken nothing yet from whom we are now";
}

TEST_F(MailOut, WhileTheRelayTakesNothingMailsEndInTimeAndOneLineSaysSo) {
    server.set("smtp_host 127.0.0.1:1\n");  // nobody listens there
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    // The limit lies between 119 and 121 hours. Either date can pass it: old was queued too long
    // ago, and put.off was queued an hour ago but has been refused for 121 hours. A mail without
    // any date, like ageless, is kept.
    queue(record("ann@test.example", "old@y.test", since("Queued", 121h)) +
          record("ann@test.example", "put.off@y.test", since("Queued", 1h) + refused_for(121h)) +
          record("ann@test.example", "ageless@y.test") +
          record("ann@test.example", "young@y.test", since("Queued", 119h)));
    EXPECT_TRUE(eventually([&] { return contains(messages_of(ann), "<put.off@y.test> could not be delivered"); }));
    EXPECT_TRUE(contains(messages_of(ann), "<old@y.test> could not be delivered"));
    EXPECT_TRUE(eventually([&] { return contains(server.read(later_file), "X-Parlevo-Refused-Since: "); }));

    // Four mails failed to go out, but the error log has a single line about it.
    EXPECT_EQ(count_of(server.read("log/error.log"), "Could not connect to mail server (127.0.0.1:1)"), 1);

    // The relay is now reachable but turns away three calls. This is a new kind of failure, so it
    // gets one line of its own, again not one per call.
    relay.answer("(connect)", "554 go away", 3);
    server.set(relay.settings());
    ASSERT_TRUE(server.reload());
    for (const char* kept : {"young@y.test", "ageless@y.test"}) EXPECT_TRUE(relay.wait_for(kept, 60s));
    EXPECT_EQ(count_of(server.read("log/error.log"), "email welcome bad"), 1);
    EXPECT_FALSE(contains(messages_of(ann), "young"));
}

// Ann's outside address begins with the name of another account, info. A bounce sent by address
// alone could end up there, with her private text in it, so it must go by the account that wrote
// the mail.
TEST_F(MailOut, AUsersMailComesBackToHimWhateverHisAddressAndWhomeverHeAccepts) {
    server.set("give_email_bounces true\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), info(server, "info");
    ASSERT_TRUE(ann.join() && info.join());
    ann.send("r_setuser", {{"uid", "1"}, {"email", "info@home.test"}, {"messages_from", "1"}});
    relay.answer("RCPT", "550 no such user", 2);
    ann.send("u_send_message", {{"to", "gone@y.test"}, {"message", "Private"}});
    ann.send("r_send_email", {{"to", "lost@y.test"}, {"text", "Private"}});
    // The messages are counted right after the second RSET without waiting, so each bounce must be
    // stored before the server sends the RSET for that mail.
    ASSERT_TRUE(relay.wait_for_command("RSET", 2));
    EXPECT_EQ(count_of(messages_of(ann), "could not be delivered"), 2);
    EXPECT_FALSE(contains(messages_of(info), "Private"));

    ann.send("u_send_message", {{"to", "there@y.test"}, {"message", "Hello"}});
    // The note of which account sent the mail is for the server alone and must not travel with it.
    EXPECT_EQ(relay.wait_for("there@y.test").header("X-Parlevo-Sender"), "");
}

TEST_F(MailOut, WhatCannotBeForwardedComesBackToTheRecipientAndItsSenderLearnsNothing) {
    server.set("smtp_listen true\nsmtp_port " + std::to_string(free_port()) + "\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client), bob(server, "bob");
    ASSERT_TRUE(ann.join() && bob.join());
    have_all_forwarded(bob, "bob@gone.test");
    bob.send("r_setuser", {{"uid", "2"}, {"messages_from", "1"}});
    relay.answer("RCPT", "550 no such user");
    // The attachment has eight bytes, the 8 in the entry that Bob's copy must show below. The
    // returned message has to keep its files.
    ann.upload("u_send_message", {{"to", "bob"}, {"message", "Look"}}, {{"attach", "plan.bin", "x/y", "The plan"}});
    EXPECT_TRUE(eventually([&] { return contains(messages_of(bob), "not be forwarded to <bob@gone.test>"); }));
    EXPECT_TRUE(contains(messages_of(bob), "|plan.bin|x/y|8|"));
    // Ann wrote to a local user and must not find out from a bounce where he has his mail sent.
    EXPECT_FALSE(contains(messages_of(ann), "gone.test"));
    EXPECT_TRUE(relay.wait_for_command("MAIL FROM:<ann@test.example>")) << "a mailbox on holiday answers to it";
    ASSERT_TRUE(drained());
    // The returned message lands in a mailbox that forwards everything. Without an exception it
    // would be refused and returned in a circle.
    EXPECT_TRUE(relay.mails().empty()) << "it must not be forwarded again";
}

TEST_F(MailOut, NobodyWritesFromAnAddressThatAnotherAccountHadFirst) {
    server.set("email_from robot@test.example\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), eve(server, "eve"), bob(server, "bob");
    ASSERT_TRUE(ann.join() && eve.join() && bob.join());
    const auto set_address = [](test_user& user, const std::string& address) {
        user.send("r_setuser", {{"uid", std::to_string(user.uid)}, {"email", address}});
    };
    const auto sends_from = [&](test_user& user) {
        static int count = 0;
        const std::string to = "to" + std::to_string(++count) + "@y.test",
                          to_too = "too" + std::to_string(count) + "@y.test";
        user.send("u_send_message", {{"to", to}, {"message", "Hello"}});
        user.send("r_send_email", {{"to", to_too}, {"text", "Hello"}});
        const relayed_mail mail = relay.wait_for(to), other = relay.wait_for(to_too);
        EXPECT_TRUE(contains(other.header("From"), mail.from));
        EXPECT_EQ(other.header("Reply-To"), mail.header("Reply-To"));
        return mail.from + mail.header("Reply-To");
    };
    set_address(bob, "bob@corp.test");
    // Bob set the address first, and that decides, not the age of the account. The different
    // capitals must not let Eve get round this.
    set_address(eve, "Bob@Corp.test");  // hers is the older account
    EXPECT_EQ(sends_from(eve), "<robot@test.example>Bob@Corp.test");
    set_address(ann, "ann@y.test");
    eve.send("r_newgroup", {{"title", "News"}});
    // Puts Ann into the group with delivery by email, so that Eve's post takes a third way out of
    // the server, where the same rule must hold.
    eve.send("r_members_set", {{"gid", "1"},
                               {"c_i_0", "1"},
                               {"c_hid_0", "1"},
                               {"c_uid_0", "1"},
                               {"c_display_0", "Ann"},
                               {"c_email_0", "on"}});
    eve.send("r_post", {{"gid", "1"}, {"subject", "Offer"}, {"message", "Hello"}});
    const relayed_mail article = relay.wait_for("ann@y.test");
    EXPECT_TRUE(contains(article.header("From"), "<robot@test.example>"));
    EXPECT_EQ(article.header("Reply-To"), "Bob@Corp.test");
    EXPECT_EQ(sends_from(bob), "<bob@corp.test>");
    // Once Bob gives the address up, Eve may send from it, spelled as she entered it.
    set_address(bob, "bob@home.test");
    EXPECT_EQ(sends_from(eve), "<Bob@Corp.test>");
}

// The port is a free one with no relay behind it, so accepted mail stays in the queue and goes on
// taking up room.
TEST(MailOutOnSmallDisk, AFileForAListOfAddressesIsRefusedWhole) {
    test_server server("smtp_host 127.0.0.1:" + std::to_string(free_port()) + "\nmin_free_disk_space 1 MB\n", 60'000);
    if (!server.disk().mounted()) GTEST_SKIP() << "This machine allows no mounts";
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client), bob(server, "bob", desktop_client);
    ASSERT_TRUE(ann.join() && bob.join());
    const auto send = [](test_user& user, const std::string& to) {
        return user
            .upload("u_send_message", {{"to", to}, {"message", "Look"}},
                    {{"attach", "a.bin", "application/octet-stream", std::string(1'000'000, 'x')}})
            .body;
    };
    // Ten recipients with a file of a million bytes each. Bob is local and could have had his
    // copy, but the message is refused for all, and neither the queue nor his mailbox may exist
    // afterwards.
    std::string list = "bob";
    for (int n = 0; n < 9; n++) list += ",a" + std::to_string(n) + "@x.test";
    EXPECT_TRUE(contains(send(ann, list), "That is too much mail at once"));
    EXPECT_FALSE(server.exists(queue_file) || server.exists("users/u0/2/m0/m0.dat"));
    const std::string shorter_list = "a1@x.test,a2@x.test,a3@x.test";
    EXPECT_TRUE(contains(send(ann, shorter_list), "result success"));
    // The same three addresses passed a moment ago; now the first three copies are still waiting
    // and count against her. Bob can still send to one address.
    EXPECT_TRUE(contains(send(ann, shorter_list), "Too much mail is waiting to be sent"));
    EXPECT_TRUE(contains(send(bob, "a1@x.test"), "result success"));

    // Nor do her files reach a mailbox to which somebody has his messages sent. He is told where they are.
    have_all_forwarded(bob, "bob@home.test");
    for (int n = 0; n < 5; n++) EXPECT_TRUE(contains(send(ann, "bob"), "result success"));
    EXPECT_TRUE(contains(server.read(queue_file), "The files of this message could not be mailed."));
    EXPECT_TRUE(server.exists("users/u0/2/m0/m0.dat"));
}

TEST_F(MailOut, AHugeMailGoesWholeAtTheRelaysPaceWhileRequestsAreServed) {
    listener slow_relay;
    // The limit is far below both the 20 MB mail and its first line of 300'000 characters, so the
    // server has to send it in pieces.
    server.set("max_tcp_data_size 100000\nsmtp_host 127.0.0.1:" + std::to_string(slow_relay.port()) + "\n");
    std::string body = std::string(300'000, 'x') + "\r\n";
    // The letter changes from line to line, so a piece that is lost, doubled or out of order shows
    // up in the comparison.
    for (int n = 0; body.size() < 20'000'000; n++) body += std::string(900, 'a' + n % 26) + "\r\n";
    server.write(queue_file, "From: a@x.test\nTo: b@y.test\n\n" + body + ".\n" + record("a@x.test", "c@y.test"));
    ASSERT_TRUE(server.start());

    // Plays the relay by hand up to the mail text. The four replies draw HELO, MAIL, RCPT and DATA
    // in turn. Only the headers are read after the 354; the body is left waiting, which holds the
    // sender up.
    const auto until_data = [&] {
        connection smtp = slow_relay.accept();
        for (const char* reply : {"220 hi\r\n", "250 ok\r\n", "250 ok\r\n", "250 ok\r\n"})
            if (smtp.send(reply)) smtp.read_line();
        smtp.send("354 go\r\n");
        EXPECT_EQ(smtp.read_until("\r\n\r\n"), "From: a@x.test\r\nTo: b@y.test\r\n\r\n");
        return smtp;
    };
    connection first = until_data();
    EXPECT_EQ(server.get("/blank.htm").status, 200);
    // An acceptance that comes before the closing dot must not count. The server breaks off
    // without sending the dot, logs nothing as sent and keeps the mail.
    first.send("250 too early to count\r\n");
    EXPECT_FALSE(first.read_all().ends_with("\r\n.\r\n"));
    EXPECT_FALSE(contains(server.read("log/email_out.log"), "Sent email"));

    ASSERT_TRUE(server.reload());
    connection second = until_data();
    // Three bytes more than the body, for the dot and its line end. EXPECT_TRUE keeps a failure
    // from printing 20 MB.
    EXPECT_TRUE(second.read(body.size() + 3) == body + ".\r\n");

    server.set(relay.settings());  // the conversation with the old relay ends, and it had not said yes
    ASSERT_TRUE(server.reload());
    EXPECT_EQ(second.read_all(), "");
    EXPECT_TRUE(relay.wait_for("<c@y.test>"));
    EXPECT_TRUE(relay.wait_for("<b@y.test>").body() == body);
}

// All the replies come at once with the greeting. Matched in order, the 550 would fall to RCPT and
// refuse the mail. The server must drop what arrived before it asked and go by the 250 sent after
// each command, so that it gets to DATA.
TEST_F(MailOut, WhatARelayHasSaidBeforeTheQuestionRefusesNoMail) {
    listener hasty;
    server.set("smtp_host 127.0.0.1:" + std::to_string(hasty.port()) + "\n");
    server.write(queue_file, record("a@x.test", "b@y.test"));
    ASSERT_TRUE(server.start());
    connection smtp = hasty.accept();
    smtp.send("220 hi\r\n250 ok\r\n250 ok\r\n550 no such user\r\n250 ok\r\n");
    for (const char* command : {"HELO ", "MAIL ", "RCPT "}) {
        EXPECT_TRUE(smtp.read_line().starts_with(command)) << command;
        smtp.send("250 ok\r\n");
    }
    EXPECT_EQ(smtp.read_line(), "DATA\r\n");
}

TEST_F(MailOut, ARelayWhoseLineHasNoEndIsLeftWithoutAWord) {
    listener endless;
    server.set("max_tcp_data_size 100000\nsmtp_host 127.0.0.1:" + std::to_string(endless.port()) + "\n");
    server.write(queue_file, record("a@x.test", "b@y.test"));
    ASSERT_TRUE(server.start());
    connection smtp = endless.accept();
    // Twice the limit without a line end. The server must give up instead of collecting more, and
    // closes without sending even a QUIT.
    smtp.send(std::string(200'000, '2'));
    EXPECT_EQ(smtp.read_all(), "");
}

TEST_F(MailOut, AfterACrashTheManagerGetsTheReportByMail) {
    server.set("manager boss@y.test\nemail_from robot@test.example\nerror_auto_restart true\n");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(server.wait_for("log/info.log", "END EVERY60"));  // by then it has noted that it runs
    EXPECT_EQ(server.crash(), 128 + SIGSEGV);

    // The test does not start the server again, so this mail also shows that it came back by
    // itself; the long wait leaves time for that.
    const relayed_mail mail = relay.wait_for("<boss@y.test>", 60s);
    EXPECT_EQ(mail.header("Subject"), "Error on your Parlevo server");
    EXPECT_TRUE(contains(mail.body(), "stopped due to an error and has now been restarted"));
    EXPECT_TRUE(contains(mail.body(), "filename=\"crash.log\"\r\n\r\nRmF0YWwgZXJyb3IgcnVubmlu")) << mail.text;
}
