// Mail to the real server: the conversation, and what users and groups get.
#include <set>

#include "core/kalto.h"
#include "mail_site.h"
#include "outbox/mail_text.h"

namespace {

// The answer to the final dot when all recipients have the mail. Most tests compare with it whole,
// so a partial delivery does not pass for a full one.
const std::string delivered = "250 Message delivered ok";

// Extra headers must bring their own line ends, because the next "\n" is the empty line that
// closes the header. The From line stays Sue's whatever sender is given in MAIL FROM, and some
// tests depend on that difference.
std::string letter(const std::string& headers = "", const std::string& body = "Hello") {
    return "From: Sue <sue@far.example>\nSubject: News\n" + headers + "\n" + body;
}

// Group 1, whose moderator hears of its articles by mail.
void write_moderated_group(const mail_site& site) {
    // The files are written before the server starts. The member needs both moderator and sendmail
    // here, for the tests wait for the mail that asks him to decide.
    write_groups(site.server.dir(), {news_group(1, "local.test Tests", {group_flag::ismoderated})});
    write_members(
        site.server.dir(), 1,
        {{.hid = 1, .uid = 5, .email = "mod@x.example", .moderator = true, .subscribed = true, .sendmail = true}});
}

}  // namespace

TEST(MailIn, TheConversationGoesAsSendersExpect) {
    mail_site site("users_with_hyphen_symbols true\n");
    // With hyphens allowed in names, an address may carry a foreign host:
    // cid@a$.example.org.parlevo$b below leads to this account, the name and the host between the
    // dollar parts being joined by a hyphen.
    test_user by_address(site.server, "cid-example.org");
    ASSERT_TRUE(site.start() && site.bob.create());
    ASSERT_TRUE(by_address
                    .post({{"cmd", "r_newuser"},
                           {"user", by_address.name},
                           {"display", "Cid"},
                           {"email", "c@x.example"},
                           {"pass", "abcdefgh"},
                           {"pass2", "abcdefgh"}})
                    .status);
    line_talk talk{connection::to(site.smtp_port)};
    EXPECT_EQ(talk.hear(), std::string("220 test.example Parlevo ") + kalto_program_version());
    // The rows are one conversation, so their order counts. "nonsense" gets no answer, or all
    // later answers would be off by one. RSET and a new MAIL both drop the recipients named so
    // far, and the lack of any is reported only after the final dot, not at DATA.
    expect_answers(talk, {{"NOOP", "500 expecting helo hostname"},
                          {"HELO a", "250 test.example. Hello a"},
                          {"nonsense\nnoop", "250 Command NOOP ok"},
                          {"MAIL", "501 Invalid syntax"},
                          {"MAIL FROM:<s@x>", "250 Command mail OK"},
                          {"RCPT TO: <bob@x>", "501 Invalid syntax"},
                          {"RCPT TO:<bob>", "501 Invalid email address - should contain an @"},
                          {"RCPT TO:<nobody@x>", "501 Invalid user name (nobody)"},
                          {"RCPT TO:<2_1@x>", "501 Wrong host id"},
                          {"RCPT TO:<user_1@x>", "501 Invalid email address - send to username@test.example"},
                          {"RCPT TO:<cid@a$.example.org.parlevo$b>", "250 Command rcpt OK"},
                          {"RSET", "250 Command RSET ok"},
                          {"RCPT TO:<bob@x>", "250 Command rcpt OK"},
                          {"MAIL FROM:<t@x>", "250 Command mail OK"},  // which begins anew
                          {"DATA", "354 Command DATA Start mail input; end with <CRLF>.<CRLF>"},
                          {".", "582 Posting failed - no recipient"}});
    EXPECT_HAS(talk.say("RCPT TO:<usergroup_1@x>"), "501 Incoming email to user groups is disabled");
    // The same name eleven times is still eleven recipients; the limit of 10 counts the RCPT
    // commands and not the different users.
    EXPECT_EQ(talk.mail("s@x", lines(11, "bob"), ""), "452 Message can only have up to 10 recipients");

    const std::string long_line(6000, 'x');
    // SMTP doubles a dot at the start of a line, so ".." has to arrive as ".", without ending the
    // mail. The line of 6000 characters must come through unbroken.
    EXPECT_EQ(talk.mail("s@x", {"bob"}, letter("", "..\n" + long_line + "\nend")), delivered);
    EXPECT_EQ(talk.mail("s@x", {"bob"}, letter("X-Parlevo-Count: 3\n")),
              "582 Email ignored - forwarded too many times through Parlevo");
    EXPECT_EQ(talk.say("QUIT\nNOOP"), "221 Command QUIT closing channel");
    // NOOP was sent together with QUIT, and nothing more is heard: the server closes without
    // working on commands behind a QUIT.
    EXPECT_EQ(talk.peer.read_all(), "");

    // One message in all. The mail refused for its count of 3 has left nothing behind.
    ASSERT_EQ(site.messages_of(1).size(), 1u);
    EXPECT_EQ(site.last_message_of(1).text, ".\r\n" + long_line + "\r\nend\r\n");
    ASSERT_TRUE(site.bob.login());
    EXPECT_HAS(site.bob.get("cmd=read_old_messages").body, "News");
}

TEST(MailIn, OnlyElevenAllowedSendersTalkAtOnce) {
    // The second setting makes "im-" a required beginning of recipients, which the last of the
    // eleven connections checks to show that it is fully served.
    mail_site site("smtp_users_from 127.0.0.1,127.0.0.8\nsmtp_user_base im-\n");
    ASSERT_TRUE(site.start());
    EXPECT_EQ(connection::to(site.smtp_port, "127.0.0.9").read_all(),
              "520 Can't connect from your IP address (127.0.0.9)\r\n");
    std::vector<line_talk> open;
    for (int i = 0; i < 11; i++) open.push_back(site.smtp());
    expect_answers(open[10], {{"RCPT TO:<1_1@x>", "501 Invalid email address - should begin with im-"},
                              {"RCPT TO:<im-1_1@x>", "250 Command rcpt OK"}});
    EXPECT_EQ(connection::to(site.smtp_port).read_all(),
              "421 Rejecting connection - too many existing connections\r\n");
    EXPECT_TRUE(connection::to(site.smtp_port, "127.0.0.8").read_line().starts_with("220")) << "one address has all";
    open.pop_back();
    // The server learns of the closed connection a little later, so the first new attempts may
    // still be refused.
    EXPECT_TRUE(eventually([&] { return connection::to(site.smtp_port).read_line().starts_with("220"); }));

    // A changed port takes effect on reload, without a restart. The old port is tried only when
    // the new one answers, since before that the server may not have switched yet.
    const int moved = free_port();
    site.server.set("smtp_port " + std::to_string(moved));
    ASSERT_TRUE(site.server.reload());
    EXPECT_TRUE(eventually([&] { return bool(connection::to(moved)); }));
    EXPECT_FALSE(connection::to(site.smtp_port));
}

TEST(MailIn, ConnectionsThatHaveEndedLeaveRoomAtOnce) {
    mail_site site("max_chans 30\n");
    ASSERT_TRUE(site.start());
    // Each connection ends before the next begins. If ended ones kept their places even for a
    // while, the 30 channels would run out long before the 200th.
    for (int i = 0; i < 200; i++) ASSERT_EQ(site.smtp().say("QUIT"), "221 Command QUIT closing channel") << i;
}

TEST(MailIn, APortThatIsTakenIsTriedAgainAndALineWithoutAnEndIsRefused) {
    mail_site site("max_tcp_data_size 100000\n");
    {
        // This listener holds the mail port while the server starts, and gives it up at the end of
        // the block. The start must succeed all the same, and the port must be opened later
        // without help.
        const listener other(site.smtp_port);
        ASSERT_TRUE(site.start());
        ASSERT_TRUE(site.server.wait_for("log/error.log", "Could not listen on port"));
    }
    ASSERT_TRUE(eventually([&] { return bool(connection::to(site.smtp_port)); }));
    // One entry only: the repeated attempts do not fill the error log.
    EXPECT_EQ(count_of(site.server.read("log/error.log"), "Could not listen on port"), 1);
    for (const bool is_mail : {true, false}) {
        line_talk talk = is_mail ? site.smtp() : site.reader();
        // This is twice the allowed data size and has no line end, so waiting for the end of the
        // line would mean storing without limit. Mail and news must both answer instead.
        talk.peer.send(std::string(200'000, 'x'));
        EXPECT_EQ(talk.hear(), "500 Line too long");
    }
}

TEST(MailIn, HeadersBecomeTheFieldsOfTheMessage) {
    mail_site site;
    ASSERT_TRUE(site.start() && site.bob.create());
    line_talk talk = site.smtp();
    // A Reply-To replaces the address of From, but a bare one keeps the display name: "Sue <s@a>"
    // with "list@b" gives "Sue <list@b>". A subject of nothing but "re: " becomes empty, while
    // "Re: Tea" stays. X-Priority 2, 3 and 4 become 1, 0 and -1. A folded subject is joined with
    // one space.
    const struct {
        std::string headers, from, subject;
        int priority;
    } cases[] = {
        {"From: Sue <s@a>\nSubject: Re: Tea\n", "Sue <s@a>", "Re: Tea", 0},
        {"From: Sue <s@a>\nReply-To: list@b\nSubject: re: \nX-Priority: 2 (High)\n", "Sue <list@b>", "", 1},
        {"From: Sue <s@a>\nReply-To: List <l@b>\nX-Priority: 4\n", "List <l@b>", "", -1},
        {"From: =?iso-8859-1?Q?J=F6rg?= <j@a>\nSubject: two\n lines\nX-Priority: 3\n", "Jörg <j@a>", "two lines", 0},
    };
    for (const auto& each : cases) {
        // The time must come from the Date header: 5 January 2004, 09:05:03 GMT, is 1073293503
        // seconds after 1970. The time of arrival would be far off.
        ASSERT_EQ(talk.mail("s@x", {"bob"}, each.headers + "Date: 5 Jan 2004 09:05:03 GMT\n\ntext"), delivered);
        const umsg message = site.last_message_of(1);
        EXPECT_EQ(std::tuple(message.from_display, message.subject, message.priority, message.send_time),
                  std::tuple(each.from, each.subject, each.priority, 1073293503));
    }
    // Next to the display form, the message keeps the bare address, here that of the last row.
    EXPECT_EQ(site.last_message_of(1).from_username, "j@a");
}

TEST(MailIn, NothingOfALongMailIsLostInSilence) {
    mail_site site("max_file_size 200000\n");
    ASSERT_TRUE(site.start() && site.bob.create());
    line_talk talk = site.smtp();
    // 19,997 letters and the line end CR LF make 19,999 characters, which still fit into a message
    // whole.
    ASSERT_EQ(talk.mail("s@x", {"bob"}, letter("", std::string(19997, 'a'))), delivered);
    EXPECT_EQ(site.last_message_of(1).text.size(), 19999u);

    const std::string essay(150'000, 'b');
    ASSERT_EQ(talk.mail("s@x", {"bob", "1_1"}, letter("", essay)), delivered);
    const umsg shortened = site.last_message_of(1);
    // The tail from position 9999 must contain a "b" right before the notice, so at least 10,000
    // characters of the essay stay readable in the message itself.
    EXPECT_HAS(shortened.text.substr(9999), "b\r\n[This email message was too long");
    ASSERT_EQ(shortened.attachments.size(), 1u);
    // The whole text goes along as a file: 150,000 letters and CR LF, hence 150,002 bytes. The
    // group stores its copy with a plain "\n" instead.
    EXPECT_EQ(std::pair(shortened.attachments[0].name, shortened.attachments[0].size),
              std::pair(std::string("message.txt"), 150'002l));
    EXPECT_TRUE(site.server.read("items/1/f_1.dat") == essay + "\n");

    // Eleven files are one too many. The mail is accepted without the last one, but the text has
    // to say so.
    ASSERT_EQ(talk.mail("s@x", {"bob"}, letter(with_files_header, with_files("many", lines(11, "x")))), delivered);
    EXPECT_EQ(site.last_message_of(1).attachments.size(), 10u);
    EXPECT_HAS(site.last_message_of(1).text, "[Only the first 10 attachments were kept]");

    // 90,000 header lines of three bytes are 270,000 bytes, more than 256 * 1024 = 262,144. This
    // limit is separate from the one for the body, which the two floods below exceed, one without
    // line ends and one made of nothing else.
    EXPECT_EQ(talk.mail("s@x", {"bob"}, letter(str_join(lines(90'000, "a:\n"), ""))),
              "582 The header is too large. Maximum allowed is 256 KB");
    for (const std::string& flood : {std::string(500'000, 'c'), std::string(1'100'000, '\n')})
        EXPECT_EQ(talk.mail("s@x", {"bob"}, letter("", flood)), "582 Article too large. Maximum allowed is 488 KB");
    const std::string name = "f1.bin", long_name = str_join(lines(50, "ß"), "") + name;
    // The body is built first, and then the file name in it is replaced by the long one, so the
    // size of the file does not change.
    const auto with_file_of = [&](size_t bytes) {
        const std::string body = with_files("text", {std::string(bytes, 'f')});
        return letter(with_files_header, str_replace(body, name, long_name));
    };
    // 200,000 / 1024 is 195 when rounded down, which is the number in the answer. The limit itself
    // is exact: one byte more is refused, for a user and for a group alike, and 200,000 bytes pass
    // further down.
    for (const char* to : {"bob", "1_1"})
        EXPECT_EQ(talk.mail("s@x", {to}, with_file_of(200'001)),
                  "582 Attachment is too large - maximum size is 195 KB");
    // Three mails were accepted for bob so far: the one just short enough, the essay and the one
    // with many files. None of the refused ones has left a message.
    EXPECT_EQ(site.messages_of(1).size(), 3u);
    ASSERT_EQ(talk.mail("s@x", {"bob", "1_1"}, with_file_of(200'000)), delivered);
    // "ß" takes two bytes in UTF-8, so 48 of them and ".bin" are 100 bytes. A long name is cut
    // between characters and keeps its extension. The index of the group needs to hold at least 28
    // of them, with the extension 60 bytes.
    EXPECT_EQ(site.last_message_of(1).attachments.at(0).name, str_join(lines(48, "ß"), "") + ".bin");
    EXPECT_HAS(site.server.read("items/1/ifile.idx"), str_join(lines(28, "ß"), "") + ".bin");
}

TEST(MailIn, WhoseNameNoAddressCanHoldIsAnsweredByHisNumber) {
    mail_site site;
    write_groups(site.server.dir(), {news_group(1, "local.grüße Grüße")});
    write_members(site.server.dir(), 1, {{.hid = 1, .uid = 0, .email = "m@x", .subscribed = true, .sendmail = true}});
    ASSERT_TRUE(site.start() && site.ann.join());
    line_talk talk = site.smtp();
    // One name has a letter outside ASCII, the other has parentheses. Both users write to the
    // outside first, and the sender address of that mail must then work for the answer.
    for (const char* name : {"jörg", "ann(2)"}) {
        test_user user(site.server, name);
        ASSERT_TRUE(user.join()) << name;
        user.send("u_send_message", {{"to", "far@y.test"}, {"message", name}});
        const std::string address = "user_" + std::to_string(user.uid);
        EXPECT_EQ(site.relay.wait_for(address).from, "<" + address + "@test.example>");
        EXPECT_EQ(talk.mail("far@y.test", {address}, letter()), delivered);
        EXPECT_EQ(site.last_message_of(user.uid).text, "Hello\r\n");
    }
    // User 1 is ann, who joined first. Her name fits into an address, so her number is refused;
    // the numbered form is no second way to reach everybody.
    EXPECT_HAS(talk.mail("far@y.test", {"user_1"}, letter()), "Invalid email address - send to username@test.example");

    // The same holds for a group: its name has letters that an address can't carry, so members are
    // told to answer to 1_1.
    EXPECT_EQ(talk.mail("far@y.test", {"1_1"}, letter()), delivered);
    EXPECT_HAS(site.relay.wait_for("<m@x>").header("Reply-To"), "<1_1@test.example>");
}

TEST(MailIn, WhatProgramsSendReachesUsersOnlyAndGoesNoFurther) {
    mail_site site("users_can_send_email true\n");
    ASSERT_TRUE(site.start() && site.bob.join());
    // All mail for bob is to be forwarded, whether he is online or not. So whatever is missing at
    // the relay later was held back because of the mail itself, not because of his settings.
    site.bob.send("cmd_save_prefs", {{"is_forward_to_email", "1"},
                                     {"forward_to_email", "on"},
                                     {"is_forward_to_email_online", "1"},
                                     {"forward_to_email_online", "on"},
                                     {"is_forward_to_email_address", "1"},
                                     {"forward_to_email_address", "bob@home.example"}});
    line_talk talk = site.smtp();
    const struct {
        std::string sender, header, refusal;
    } cases[] = {
        {"s@x", "X-Autoresponder: yes\n", "probably from auto responder"},
        {"", "", "empty reply-to address"},
        {"s@x", "Return-Path: <>\n", "empty reply-to address"},
        {"s@x", "X-Parlevo-Count: 0\n", "can't post to discussions via email from within Parlevo"},
    };
    // Both recipients are tried each time. The group refuses and is named in the answer, while
    // bob, who isn't named, has his message. That makes four messages for him and no article.
    for (const auto& each : cases)
        EXPECT_EQ(talk.mail(each.sender, {"1_1", "bob"}, letter(each.header, "for " + each.header)),
                  "582 Failed to deliver message to all recipients (1_1: Email ignored - " + each.refusal + ")");
    EXPECT_EQ(site.messages_of(1).size(), 4u);
    EXPECT_EQ(site.group().max, 0);
    // Of the four mails only the last is forwarded, with its count raised from 0 to 1. The first
    // three come from programs or have nobody to answer to, and passing them on could start a
    // loop.
    EXPECT_EQ(site.relay.wait_for("for X-Parlevo-Count").header("X-Parlevo-Count"), "1");
    EXPECT_EQ(site.relay.mails().size(), 1u);

    // The field that begins with "is_" says that the setting is part of the form. With the setting
    // itself absent, it is switched off.
    site.bob.send("cmd_save_prefs", {{"is_accept_from_email", "1"}});
    EXPECT_EQ(talk.mail("s@x", {"bob"}, letter()), "582 Recipient does not accept email messages (1)");
}

TEST(MailIn, AUserGroupIsToldWhenNotAllItsMembersHaveTheMail) {
    mail_site site("user_group_incoming_email true\n");
    ASSERT_TRUE(site.start() && site.bob.create());
    // The same account as site.bob, seen from another client. The account must exist before this
    // login.
    test_user owner(site.server, "bob", desktop_client);
    ASSERT_TRUE(owner.login());
    // Bob himself, the first user of this server, is the member in both groups. Mixed also has an
    // address outside, which is the one that does not get the mail below.
    const form_fields::value_type himself = {"mv_1", "1:1:011111111:Bob"};
    owner.send("cmd_ugroup_save", {{"ugid", "0"}, {"ugroup_name", "Team"}, himself});
    owner.send("cmd_ugroup_save",
               {{"ugid", "0"}, {"ugroup_name", "Mixed"}, himself, {"mv_2", "1:-3:010000000:far@x.example"}});
    line_talk talk = site.smtp();
    EXPECT_EQ(talk.mail("s@x", {"UserGroup_1"}, letter()), delivered);
    const umsg message = site.last_message_of(1);
    // The message names the group as its recipient but also records the user and the group number
    // it really went to.
    EXPECT_EQ(lines({message.to_display, message.real_to_uid, message.real_to_group}), lines({"Team", "1", "1"}));
    EXPECT_HAS(talk.mail("s@x", {"usergroup_2"}, letter()), "582 Message was only delivered to 1 out of 2 possible");
    EXPECT_EQ(talk.mail("s@x", {"usergroup_3"}, letter()), "501 Can't find user group number 3");
    EXPECT_EQ(talk.mail("s@x", {"usergroup_1"}, letter("X-Autoresponder: 1\n")),
              "582 Email ignored - probably from auto responder");
    // One message came through Team and one through Mixed. The mail of the auto responder was
    // refused as a whole, so it added none.
    EXPECT_EQ(site.messages_of(1).size(), 2u);

    // That takes more than one turn; the next command waits for it. Who is named twice has it once.
    expect_answers(talk, {{"MAIL FROM:<s@x>", "250 Command mail OK"},
                          {"RCPT TO:<usergroup_1@x>", "250 Command rcpt OK"},
                          {"RCPT TO:<UserGroup_1@y>", "250 Command rcpt OK"},
                          {"DATA", "354 Command DATA Start mail input; end with <CRLF>.<CRLF>"},
                          {letter(with_files_header, with_files("Hello", {std::string(4'000'000, 'x')})) + "\n.\nNOOP",
                           delivered}});
    EXPECT_EQ(talk.hear(), "250 Command NOOP ok");
    // The group was named by two addresses that differ in case and host, and bob still has one
    // message more, not two.
    EXPECT_EQ(site.messages_of(1).size(), 3u);
    EXPECT_EQ(site.last_message_of(1).attachments.size(), 1u);
}

// Its sender would bring it again.
TEST(MailIn, AConversationWhoseMailIsBeingDeliveredIsNotGivenUp) {
    // The flush makes each action readable in the log at once, which the wait for "Received Email"
    // further down relies on.
    mail_site site("user_group_incoming_email true\nlog_actions on 10MB 2 flush\n");
    ASSERT_TRUE(site.start() && site.bob.create());
    test_user owner(site.server, "bob", desktop_client);
    ASSERT_TRUE(owner.login());
    owner.send("cmd_ugroup_save", {{"ugid", "0"}, {"ugroup_name", "Team"}, {"mv_1", "1:1:011111111:Bob"}});
    std::vector<line_talk> open;
    // Eleven is as many as one address may have open. The mail is sent over the first of them, the
    // oldest connection.
    for (int i = 0; i < 11; i++) open.push_back(site.smtp());
    open[0].say("MAIL FROM:<s@x>");
    open[0].say("RCPT TO:<usergroup_1@x>");
    open[0].say("DATA");
    // tell() does not wait for an answer, unlike say(), so the test goes on while the server is
    // busy with the 5,000,000 bytes. The log line then shows that delivery has begun.
    open[0].tell(letter(with_files_header, with_files("Hello", {std::string(5'000'000, 'x')})) + "\n.");
    ASSERT_TRUE(site.server.wait_for("log/actions.log", "Received Email"));
    EXPECT_TRUE(connection::to(site.smtp_port, "127.0.0.8").read_line().starts_with("220"));
    EXPECT_EQ(open[0].hear(), delivered);
}

TEST(MailIn, AMailToAGroupGoesOutToItsMembersWhoCanAnswerAndLeave) {
    mail_site site("smtp_from_append (by mail)\n");
    write_members(
        site.server.dir(), 1,
        {{.hid = 1, .uid = 1, .email = "bob@home.example", .can_post = true, .subscribed = true, .sendmail = true}});
    ASSERT_TRUE(site.start() && site.bob.create());
    // The address from which the client connects matters here: it has to appear as
    // NNTP-Posting-Host in place of the forged one.
    line_talk talk = site.smtp("127.0.0.7");
    ASSERT_EQ(talk.mail("sue@far.example", {"LOCAL.test"},
                        "From: Sue <sue@far.example>\nSubject: =?iso-8859-1?Q?Gr=FC=DFe?=\nReceived: by a\n and b\n"
                        "NNTP-Posting-Host: forged\nDate: 1 Jan 1990 00:00 GMT\n" +
                            std::string(with_files_header) + "\n" + with_files("Köln", {"ABC"})),
              delivered);
    EXPECT_EQ(site.item(1).subject, "Grüße");
    EXPECT_EQ(site.item(1).from, "Sue  (by mail) <sue@far.example>");
    // The article is built anew from what the mail contained. "ABC" appears as QUJD, which is its
    // base64 form, and the subject as encoded UTF-8. Headers that the sender made up or that trace
    // the route, and his date, are not passed on.
    const std::string news = site.fetch("ARTICLE 1");
    for (const char* part : {"Subject: =?UTF-8?B?R3LDvMOfZQ==?=\n", "NNTP-Posting-Host: 127.0.0.7\n", "multipart/mixed",
                             "charset=utf-8", "\nKöln\n", "name=\"f1.bin\"", "\nQUJD\n"})
        EXPECT_HAS(news, part);
    for (const char* part : {"Received", "and b", "forged", "1990"}) EXPECT_LACKS(news, part);

    const relayed_mail copy = site.relay.wait_for("bob@home.example");
    // The header is encoded in the raw mail, so it has to be decoded before the comparison. The
    // group name in brackets is added for members and is not part of the stored subject.
    EXPECT_EQ(mail_header(mail_decode(copy.text).text, "Subject"), "[Tests] Grüße");
    for (const char* part : {"charset=utf-8", "Köln", "QUJD", "To unsubscribe"}) EXPECT_HAS(copy.text, part);

    // The word for leaving is taken from the copy itself, so this quote matches what a member
    // really receives. If the copy has no such sentence, value() throws and the test ends here.
    const std::string footer =
        "> -----------------\n> To unsubscribe from this discussion, reply to this email with the "
        "subject " +
        match_of(copy.text, "with the subject ([a-z]+)").value();
    // The answer quotes the footer, which contains the word for leaving, and must still become an
    // article. The footer is cut off, but the first dashed line stays, because bob's own text
    // follows it. The brackets and the doubled "Re:" go, and the article is tied to number 1.
    ASSERT_EQ(
        talk.mail("bob@home.example", {"1_1"},
                  "From: bob@home.example\nSubject: Re: [Tests] Re: Grüße\n\n> -----------------\nYes\n" + footer),
        delivered);
    EXPECT_EQ(site.fetch("BODY 2"), "> -----------------\nYes\n");
    EXPECT_EQ(std::pair(site.item(2).subject, site.item(2).reply_to), std::pair(std::string("Re: Grüße"), 1));

    // Eve is no member, so her word alone does nothing and she is sent a request. Bob is one and
    // is unsubscribed at once by the same word in the body.
    EXPECT_EQ(talk.mail("eve@x", {"1_1"}, "From: eve@x\nSubject: Re: remove\n\nplease"), delivered);
    EXPECT_EQ(site.relay.wait_for("<eve@x>").header("Subject"), "Request to unsubscribe from Tests");
    EXPECT_EQ(talk.mail("bob@home.example", {"1_1"}, letter("", "remove\n")), delivered);
    EXPECT_EQ(site.relay.wait_for("You have been unsubscribed from Tests").to, "<bob@home.example>");
    EXPECT_FALSE(member_decode(site.server.read("items/1/members.dat").substr(4)).sendmail);
    EXPECT_EQ(talk.mail("bob@home.example", {"1_1"}, letter("", "remove\nthe stain")), delivered);
    // Three articles: the first mail, bob's answer and "the stain". Neither of the two mails that
    // asked to leave was posted.
    EXPECT_EQ(site.group().max, 3);
}

TEST(MailIn, AMemberWhoLeavesIsUnderstoodWhateverHisMailProgramAdds) {
    struct mail {
        std::string subject, body, headers = "";
    };
    // The word may stand in the subject or on the first line, in any case and behind a reply
    // prefix such as "AW:". What may follow it are a signature, a name, or the quoted mail with
    // the heading that a mail program puts above it.
    const mail leaving[] = {
        {"AW: remove", "text"},
        {"Re: [Tests] Remove", "text"},
        {"Old", "Remove\n\nVon meinem iPhone gesendet\n\n> Am 3.5.2026 um 10:15 schrieb Ann:"},
        {"Old", "remove\n\nOn Sun, May 3, 2026 at 10:15 AM Ann Arbor via Tests <ann@x.example>\nwrote:\n\nHello"},
        {"Old", "remove\n\nMit freundlichen Grüßen\n\nM. Meier\n\nVon: Ann"},
        {"Old", "remove\n\nMia"},
        {"Old", "remove\n\n-- \nM. Meier"},
        {"Old", "remove\n\nVon meinem Samsung Galaxy Smartphone gesendet."},
        {"Old", "<p>Remove</p><p><b>Von:</b> Ann &lt;ann@x&gt;<br><b>Gesendet:</b> Sonntag 10:15</p><p>Hello</p>",
         "Content-Type: text/html\n"},
    };
    // These contain the word too, but are meant for the group. The first two answer articles that
    // themselves contain it; in the others real text follows, even text with a time or a colon in
    // it that looks a little like a heading.
    const mail staying[] = {
        {"Re: [Tests] remove", "Write that to the group's address", "In-Reply-To: <asked@x>\n"},
        {"Re: [Tests] Page", "Remove\n\nMia", "References: <asked@x> <page@x>\n"},
        {"Old", "remove the old chairs, please"},
        {"Old", "Remove\n\nthe old chairs, at 10:15"},
        {"Old", "Remove\n\nthree things:\n- chairs"},
    };
    mail_site site;
    // She shares m0@x with the first member of the loop below. One request must therefore remove
    // both entries.
    std::vector<member_struct> members = {{.hid = 0, .uid = -100, .email = "m0@x", .sendmail = true}};  // a couple
    for (int n = 0; n < std::ssize(leaving); n++)
        members.push_back({.hid = 0, .uid = -1 - n, .email = "m" + std::to_string(n) + "@x", .sendmail = true});
    // Marked as deleted, this entry no longer counts as a member, so its address is answered like
    // a stranger's.
    members.push_back({.hid = 0, .uid = -200, .email = "gone@x", .sendmail = true, .delete_it = true});
    write_members(site.server.dir(), 1, members);
    ASSERT_TRUE(site.start());
    line_talk talk = site.smtp();
    const auto send = [&](const std::string& from, const mail& each) {
        EXPECT_EQ(
            talk.mail(from, {"1_1"},
                      "From: Mia <" + from + ">\nSubject: " + each.subject + "\n" + each.headers + "\n" + each.body),
            delivered);
    };
    for (int n = 0; const mail& each : leaving) {
        // Every row needs a member of its own, since a row that works ends the membership. The
        // counter follows the order in which the addresses were made above.
        const std::string address = "m" + std::to_string(n++) + "@x";
        send(address, each);
        EXPECT_EQ(site.relay.wait_for(address).header("Subject"), "You have been unsubscribed from Tests") << each.body;
    }
    send("gone@x", {"remove", "text"});
    EXPECT_EQ(site.relay.wait_for("gone@x").header("Subject"), "Request to unsubscribe from Tests");
    EXPECT_EQ(site.group().max, 0);

    // Somebody has posted the word from his browser, and others answer him.
    const std::string quoted_end = "\n> > To unsubscribe from this discussion, reply to this email with the\n"
                                   "> > subject remove\n";
    // The first article has the word as its subject and the second in its text. The third has only
    // "removed" and the quoted footer, and neither counts as the word, so an answer to it that
    // says "Remove" still asks to leave.
    const std::string articles[] = {
        article("remove", "Message-ID: <asked@x>\n"),
        article("Page", "Message-ID: <page@x>\n", "Keep it, or REMOVE?" + quoted_end),
        article("News", "Message-ID: <news@x>\n", "The chairs are removed" + quoted_end),
    };
    for (const std::string& each : articles) ASSERT_EQ(site.reader().post(each), "240 Article posted ok");
    for (const mail& each : staying) send("s@x", each);
    // Three posted articles and five mails that stay make 8. The request to leave sent after this
    // adds none.
    EXPECT_EQ(site.group().max, int(std::size(articles) + std::size(staying)));
    EXPECT_EQ(site.relay.mails().size(), std::size(leaving) + 1) << "the couple has left with one mail";
    send("eve@x", {"Re: [Tests] News", "Remove\n\nMia", "In-Reply-To: <news@x>\n"});
    EXPECT_EQ(site.relay.wait_for("<eve@x>").header("Subject"), "Request to unsubscribe from Tests");
}

// Anybody may cause them, as often as he likes, and the relay may be away.
TEST(MailIn, AnAnswerToAStrangerNeedsRoomOnTheDisk) {
    // Nobody listens on this port, so outgoing mail stays in the queue file, where it can be
    // counted.
    mail_site site("smtp_host 127.0.0.1:" + std::to_string(free_port()) + "\n");
    ASSERT_TRUE(site.start());
    line_talk talk = site.smtp();
    const auto waiting_after_another = [&] {
        EXPECT_EQ(talk.mail("eve@x", {"1_1"}, "From: eve@x\nSubject: remove\n\n"), delivered);
        return count_of(site.server.read("work/email.que"), "Subject: Request to unsubscribe");
    };
    EXPECT_EQ(waiting_after_another(), 1);
    // No disk has that much room, so from here on the answer is left out. The mail itself is still
    // accepted as before, and the queue keeps its single entry.
    site.server.set("min_free_disk_space 1000000 GB");
    ASSERT_TRUE(site.server.reload());
    EXPECT_EQ(waiting_after_another(), 1);
}

TEST(MailIn, TheSiteAndTheGroupDecideWhoMayMailIntoIt) {
    mail_site site;
    // Group 3 has no name in front of the space, so it can only be addressed by number.
    write_groups(site.server.dir(), {news_group(1, "open Open"), test_group(2, "closed Closed"),
                                     test_group(3, " Lounge", {group_flag::defaultpost, group_flag::ispersistent})});
    write_members(site.server.dir(), 2, {{.hid = 1, .uid = 5, .email = "m@x", .can_post = true, .subscribed = true}});
    ASSERT_TRUE(site.start());
    // With 0 nobody may mail into a group. With 1 the private group takes mail from its members
    // only, with 2 from nobody, and with 3 from strangers too. Membership goes by the sender in
    // MAIL FROM, for the From line is Sue's in each of these mails.
    const struct {
        int setting;
        std::string stranger_to_open, member_to_closed, stranger_to_closed;
    } cases[] = {
        {0, "is disabled", "is disabled", "is disabled"},
        {1, delivered, delivered, "prohibited from your email address (<s@x>)"},
        {2, delivered, "private discussion is prohibited", "private discussion is prohibited"},
        {3, delivered, delivered, delivered},
    };
    line_talk talk = site.smtp();
    for (const auto& each : cases) {
        site.server.set("allow_discussion_email_posts " + std::to_string(each.setting));
        ASSERT_TRUE(site.server.reload());
        EXPECT_HAS(talk.mail("s@x", {"open"}, letter()), each.stranger_to_open);
        EXPECT_HAS(talk.mail("m@x", {"closed"}, letter()), each.member_to_closed);
        EXPECT_HAS(talk.mail("s@x", {"closed"}, letter()), each.stranger_to_closed);
    }
    // The last setting, 3, is still in force, and even so this group is answered as if it did not
    // exist.
    EXPECT_EQ(talk.mail("s@x", {"1_3"}, letter()), "582 No such group (1,3)");
}

TEST(MailIn, AModeratorAcceptsByAnsweringWithTheCode) {
    std::set<std::string> codes;
    // Two servers set up in the same way must give different codes for the same article. Otherwise
    // anybody could learn the code from a server of his own.
    for (int installation = 0; installation < 2; installation++) {
        mail_site site;
        write_moderated_group(site);
        ASSERT_TRUE(site.start());
        ASSERT_EQ(site.reader().post(article("Held", "Message-ID: <held@x>\n")), "240 Article posted ok");
        const std::string asked = site.relay.wait_for("mod@x.example").text;
        // Without a match the code becomes "0", so the conversion to a number below does not throw
        // and the checks report the failure instead.
        const std::string code = match_of(asked, "^accept 1-1-([0-9]+)").value_or("0");
        codes.insert(code);
        EXPECT_HAS(asked, "delete 1-1-" + code);

        line_talk talk = site.smtp();
        // A wrong code is answered like a right one, so the sender learns nothing from it. The
        // article stays held: lists leave it out, and asking for it by number or by its id gives
        // an error.
        EXPECT_EQ(talk.mail("mod@x.example", {"1_1"}, letter("", "accept 1-1-" + std::to_string(std::stol(code) + 1))),
                  delivered);
        EXPECT_EQ(site.group().first_not_accepted, 1);
        for (const char* command : {"XOVER 1-", "XOVER 1", "XHDR subject 1", "LISTGROUP"})
            EXPECT_EQ(site.fetch(command), "");
        for (const char* command : {"ARTICLE 1", "BODY <held@x>", "STAT 1", "NEXT"})
            EXPECT_EQ(site.fetch(command)[0], '4');

        // The body is encoded and has a quoted line after the command, as an answer from a mail
        // program may. Once accepted the article is visible, and max is still 1, so neither answer
        // was posted itself.
        EXPECT_EQ(talk.mail("mod@x.example", {"1_1"},
                            letter("Content-Transfer-Encoding: base64\n",
                                   encode_base64("accept 1-1-" + code + "\n> quoted"))),
                  delivered);
        EXPECT_EQ(std::pair(site.group().first_not_accepted, site.group().max), std::pair(0, 1));
        EXPECT_EQ(site.fetch("LISTGROUP"), "1\n");
    }
    EXPECT_EQ(codes.size(), 2u);
}

TEST(MailIn, AModeratorMayAnswerInEveryFormThatMailersGiveHisWords) {
    mail_site site;
    write_moderated_group(site);
    ASSERT_TRUE(site.start());
    // CODE stands for the real code, which is known only when the moderator has been asked. The
    // command may be capitalised, may follow blank lines, and in HTML may have a style sheet
    // before it and &nbsp; for its space.
    const std::pair<std::string, std::string> answers[] = {
        {"", "Accept CODE\n\nSent from my telephone"},
        {"", "\n \naccept CODE"},
        {"Content-Type: text/html\n",
         "<html><head><style>p {margin: 0}</style></head><body dir=auto>\n<div>Accept&nbsp;CODE</div>"},
    };
    for (int n = 1; const auto& [headers, body] : answers) {
        const std::string id = "1-" + std::to_string(n) + "-";
        ASSERT_EQ(site.reader().post(article("Held " + id)), "240 Article posted ok");
        const std::string asked = site.relay.wait_for("accept " + id).text;
        const std::string code = id + match_of(asked, "^accept " + id + "([0-9]+)").value_or("");
        EXPECT_EQ(site.smtp().mail("mod@x.example", {"1_1"}, letter(headers, str_replace(body, "CODE", code))),
                  delivered);
        // The counter rises only here, after the id was built from it. The highest article number
        // must equal the round: an answer posted as an article would put it one too high.
        EXPECT_EQ(std::pair(site.group().first_not_accepted, site.group().max), std::pair(0, n++)) << body;
    }
}

TEST(MailIn, AParagraphOnOneLineReachesTheMembersInLinesThatMailCarries) {
    mail_site site;
    write_members(site.server.dir(), 1, {{.hid = 0, .uid = -1, .email = "m@x", .sendmail = true}});
    ASSERT_TRUE(site.start());
    std::string paragraph;
    for (int n = 0; n < 200; n++) paragraph += "word" + std::to_string(n) + " ";
    // Encoded in base64 the paragraph of 1490 bytes travels in a form that hides its length from
    // the transport, and becomes one long line again when decoded.
    ASSERT_EQ(site.smtp().mail("s@x", {"1_1"}, letter("Content-Transfer-Encoding: base64\n", encode_base64(paragraph))),
              delivered);
    const std::string text = site.relay.wait_for("m@x").text;
    // Taking out the line ends must give back the paragraph with each space in place, so breaks
    // may be added but nothing swallowed. 100 is the most a line may have.
    EXPECT_HAS(str_replace(text, "\r\n", ""), paragraph);
    for (const std::string& line : line_split(text)) EXPECT_LE(line.size(), 100u);
}

TEST(MailIn, FilesForMoreMembersThanTheDiskHasRoomForBecomeLinks) {
    mail_site site("min_free_disk_space 1 MB\nmax_file_size 2 MB\nsmtp_include_attachments 5 MB\n", 60'000);
    // The test needs a small disk of its own. Where none can be mounted it is skipped, since the
    // real disk would have room for everything.
    if (!site.server.disk().mounted()) GTEST_SKIP() << "This machine allows no mounts";
    write_groups(site.server.dir(), {news_group(1, "few Few"), news_group(2, "many Many")});
    std::vector<member_struct> members;
    for (int n = 1; n <= 20; n++)
        members.push_back({.hid = 0, .uid = -n, .email = "m" + std::to_string(n) + "@x", .sendmail = true});
    write_members(site.server.dir(), 1, {members[0]});
    // Sue is the author, by the From line of letter(). She has no sendmail and so gets no copy,
    // which means that the mail to her at the end can only be the notice about the missing files.
    members.push_back({.hid = 0, .uid = -21, .email = "sue@far.example"});
    write_members(site.server.dir(), 2, members);
    ASSERT_TRUE(site.start());
    const std::string mail = letter(with_files_header, with_files("text", {std::string(1'000'000, 'f')}));
    // One mail goes to both groups. A file of 1,000,000 bytes is about 1,333,000 in base64: a
    // single copy for Few fits, but the twenty for Many would not, so those members get a link.
    ASSERT_EQ(site.smtp().mail("s@x", {"few", "many"}, mail), delivered);
    EXPECT_GT(site.relay.wait_for("[Few]").text.size(), 1'300'000u);
    ASSERT_TRUE(site.relay.wait_for("<m20@x>"));
    EXPECT_HAS(site.relay.wait_for("[Many]").text, "Attachment: http://");
    EXPECT_EQ(site.relay.wait_for("mailed to the members of Many without its files").to, "<sue@far.example>");
}

TEST(MailIn, AnArticleWhoseMailsFindNoRoomStaysInTheGroupAndItsAuthorIsTold) {
    mail_site site("min_free_disk_space 1 MB\n", 60'000);
    if (!site.server.disk().mounted()) GTEST_SKIP() << "This machine allows no mounts";
    std::vector<member_struct> members;
    for (int n = 1; n <= 100; n++)
        members.push_back({.hid = 0, .uid = -n, .email = "m" + std::to_string(n) + "@x", .sendmail = true});
    write_members(site.server.dir(), 1, members);
    ASSERT_TRUE(site.start() && site.ann.create());
    line_talk talk = site.reader(&site.ann);
    // 1300 lines of 71 bytes are about 92,000 bytes, and a hundred copies more than 9 million.
    // Posting succeeds nevertheless, because the article itself has room, and ann finds the notice
    // among her own messages.
    EXPECT_HAS(talk.post(article("Long", "", str_join(lines(1300, std::string(70, 'x')), "\n"))), "240 ");
    EXPECT_TRUE(site.server.wait_for("users/u0/1/m0/m0.dat", "not mailed to the members of Tests"));
    EXPECT_HAS(talk.post(article("Short")), "240 ");
    EXPECT_TRUE(site.relay.wait_for("<m100@x>"));
    // Exactly one mail for each member, all from the short article. The long one went to nobody,
    // not just to those for whom there was no room left.
    EXPECT_EQ(site.relay.mails().size(), members.size());
}

TEST(MailIn, NobodyTakesTheAddressOfTheSiteOrOfAGroup) {
    mail_site site("users_with_hyphen_symbols true\nsupport_email Help <help@test.example>\n");
    ASSERT_TRUE(site.start() && site.ann.create() && site.bob.join());
    const auto sign_up = [&](const char* name) {
        return site.server
            .post({{"cmd", "r_newuser"},
                   {"user", name},
                   {"display", name},
                   {"email", "e@x.example"},
                   {"pass", "abcdefgh"},
                   {"pass2", "abcdefgh"}})
            .body;
    };
    // A reserved name at the beginning is no obstacle as long as the whole name differs. Both
    // accounts matter below, where mail for "help" and "local.test" must not end up with them.
    for (const char* name : {"local.test-x", "help-x"}) EXPECT_HAS(sign_up(name), "has been created");
    EXPECT_HAS(sign_up("Help"), "The user name help is taken");
    EXPECT_HAS(site.bob.send("r_newgroup", {{"title", "Site"}, {"usenet", "help"}}).body, "Only an administrator");

    line_talk talk = site.smtp();
    EXPECT_EQ(talk.say("MAIL FROM:<s@x>"), "250 Command mail OK");
    // The account help-x exists and hyphens may stand for hosts, yet help@x does not reach it. The
    // site's own address is no user's.
    EXPECT_EQ(talk.say("RCPT TO:<help@x>"), "501 Invalid user name (help)");
    EXPECT_EQ(talk.mail("s@x", {"local.test"}, letter()), delivered);
    EXPECT_EQ(site.group().max, 1);
}

TEST(MailIn, OnlyAdministratorsHaveTheMailThatProvesWhoOwnsTheSite) {
    mail_site site;
    write_groups(site.server.dir(), {news_group(1, "local.test Tests"), news_group(2, "hostmaster Hosts")});
    ASSERT_TRUE(site.start() && site.ann.join());
    // They have names that are now reserved. Chief is made an administrator by the command below
    // and eve is not, which is the whole difference between them.
    test_user eve(site.server, "postmaster"), chief(site.server, "webmaster");  // accounts from before
    ASSERT_TRUE(eve.join() && chief.join());
    site.server.command("cmd_admin_webmaster");
    const auto make_group = [](test_user& owner) {
        return owner.send("r_newgroup", {{"title", "Site"}, {"usenet", "administrator"}, {"defaultpost", "on"}}).body;
    };
    EXPECT_HAS(make_group(eve), "Only an administrator");
    EXPECT_HAS(make_group(site.ann), "has been created");
    const form_fields account = {{"cmd", "r_newuser"}, {"user", "Admin"}, {"pass", "abcdefgh"}, {"pass2", "abcdefgh"}};
    EXPECT_HAS(site.server.post(account).body, "The user name admin is taken");

    line_talk talk = site.smtp();
    for (const char* name : {"postmaster", "HostMaster", "admin", "webmaster", "administrator"})
        EXPECT_EQ(talk.mail("ca@x", {name}, letter("", name)), delivered) << name;
    // Five mails are sent: three reach ann, one chief, and one becomes an article. Eve has none,
    // although one was addressed to her very name.
    EXPECT_EQ(site.messages_of(site.ann.uid).size(), 3u);
    EXPECT_EQ(site.messages_of(eve.uid).size(), 0u);
    EXPECT_EQ(site.last_message_of(chief.uid).text, "webmaster\r\n");
    EXPECT_EQ(site.group(1).max, 0);
    EXPECT_EQ(site.group(2).max, 1);

    // Answers reach him all the same.
    eve.send("u_send_message", {{"to", "far@y.test"}, {"message", "Hello"}});
    // Her name leads to others, so mail from her carries her number, and here the number is
    // accepted although the name is plain ASCII.
    const std::string number = "user_" + std::to_string(eve.uid);
    EXPECT_EQ(site.relay.wait_for("far@y.test").from, "<" + number + "@test.example>");
    EXPECT_EQ(talk.mail("far@y.test", {number}, letter()), delivered);
    EXPECT_EQ(site.messages_of(eve.uid).size(), 1u);
}

TEST(MailIn, AFullDiskMeansTryLater) {
    mail_site site("min_free_disk_space 0\n", 16'000);
    if (!site.server.disk().mounted()) GTEST_SKIP() << "This machine allows no mounts";
    ASSERT_TRUE(site.start() && site.bob.create());
    line_talk talk = site.smtp();
    const std::string mail = letter(with_files_header, with_files("text", {std::string(9000, 'f')}));
    // The disk is filled only now, because the start and the new account need room themselves.
    site.server.disk().fill();
    // A user, a group and both together are stored in different places, and each must notice the
    // failure. An answer that begins with 4 tells the sending server to keep the mail and try
    // again.
    for (const lines& recipients : {lines{"bob"}, lines{"1_1"}, lines{"bob", "1_1"}})
        EXPECT_HAS(talk.mail("s@x", recipients, mail), "481 Failure Saving Message (");
    EXPECT_HAS(site.reader().post(article("Lost?")), "441 ");

    site.server.disk().free_ballast();
    // The same mail goes through once there is room. One message and article number 1 show that
    // the failed attempts left neither halves nor gaps in the numbering.
    EXPECT_EQ(talk.mail("s@x", {"bob", "1_1"}, mail), delivered);
    EXPECT_EQ(site.messages_of(1).size(), 1u);
    EXPECT_EQ(site.fetch("LISTGROUP"), "1\n");
}
