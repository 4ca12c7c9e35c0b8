// A newsreader at the real server.
#include "core/kalto.h"
#include "mail_news/nntp_session.h"
#include "mail_site.h"
#include "outbox/mail_text.h"
#include "support/set_clock.h"

namespace {

// Compared as a whole line, so a post that succeeds with some other wording fails the test too.
const std::string posted = "240 Article posted ok";
const std::string no_article = "423 No such article. It has probably been deleted or has expired.";

// The id comes with its angle brackets, and the closing newline belongs to the header text that
// article() is given.
std::string cancel_of(const std::string& id) {
    return article("gone", "Control: cancel " + id + "\n");
}

// Takes the resident size from the VmRSS line that Linux keeps for the process, in kB. If the line
// is not found, value() throws and the test ends there.
long resident_kb(const test_server& server) {
    return std::stol(
        match_of(read_file("/proc/" + std::to_string(server.pid()) + "/status"), "VmRSS:[^0-9]*([0-9]+)").value());
}

}  // namespace

// All logs are switched on here so that the search for the password at the end has something to
// search. The replies are checked in one long session, so each step depends on the group, the
// article and the login that the steps before it left behind.
TEST(News, AReaderLogsInPostsAndReads) {
    mail_site site("nntp_must_auth true\n" + every_log_on);
    site.bob.password = "pondfox7";
    ASSERT_TRUE(site.start() && site.bob.create());
    line_talk talk{connection::to(site.nntp_port)};
    EXPECT_EQ(talk.hear(), std::string("200 test.example Parlevo ") + kalto_program_version());
    EXPECT_HAS(talk.fetch("help"), "xover [range]");
    // The order is part of the test: PASS comes before USER to get 482, and after the wrong
    // password PASS is sent again without a new USER, so the name has to outlive a failed try. The
    // last login is in small letters because commands are not case-sensitive.
    expect_answers(talk,
                   {{"GROUP local.test", "480 You must be authenticated. Setup your news-server name and password"},
                    {"AUTHINFO PASS x", "482 Username not specified"},
                    {"AUTHINFO SASL x", "502 authinfo command syntax error"},
                    {"AUTHINFO USER bob", "381 Password Required"},
                    {"AUTHINFO PASS wrong", "502 Authentication Failed (Invalid user or password)"},
                    {"authinfo pass pondfox7", "281 OK"},
                    {"MODE READER", "500 Command not recognized"},
                    {"STAT 1", "412 no newsgroup has been selected"}});
    // Text goes over the line with its dots doubled, and neither post() nor hear_text() changes
    // that. "..a" therefore stands for a line ".a", and the same "..a" is expected back below.
    ASSERT_EQ(talk.post(article("First", "", "..a\nb")), posted);
    // The three numbers are the count, the lowest and the highest article. The name is sent in
    // capitals and comes back as the group spells it.
    EXPECT_EQ(talk.say("GROUP LOCAL.TEST"), "211 1 1 1 local.test group selected");
    const std::string id = site.item(1).message_id;
    EXPECT_TRUE(match_of(id, "^<A921\\.[0-9]+\\.[0-9]+@test.example>$")) << id;
    EXPECT_EQ(talk.say("BODY 1"), "222 1 " + id + " article retrieved - body follows");
    EXPECT_EQ(talk.hear_text(), "..a\nb\n");
    EXPECT_EQ(talk.say("STAT 2"), "423 no such article number in this group");

    // Each header tests something: the tab in the subject has to become a blank, the id stands on
    // a folded line, and the parent has to be found from the last id in References, although
    // In-Reply-To names an unknown article and "Reply: 7" a number that does not exist.
    ASSERT_EQ(
        talk.post(article("Re:\tSecond",
                          "Message-ID:\n <2@x>\nReply: 7\nIn-Reply-To: <none@x>\nReferences: <old@x>\n " + id + "\n")),
        posted);
    const lines overview = line_split(talk.fetch("XOVER 1-"));
    ASSERT_EQ(overview.size(), 2u);
    // Fields 3 and 6, the date and the size, are left out of the comparison because they are not
    // fixed. Field 5 holds just the parent's id, while XHDR below gives the whole References line
    // with <old@x> in it.
    const lines fields = str_fields(overview[1], '\t');
    ASSERT_EQ(fields.size(), 9u);
    EXPECT_EQ(lines({fields[0], fields[1], fields[2], fields[4], fields[5], fields[7], fields[8]}),
              lines({"2", "Re: Second", "Bob", "<2@x>", id, "1", "Xref: test.example local.test:2"}));
    // The range may reach past the last article: 1-5 gives the two that exist and no error.
    EXPECT_EQ(talk.fetch("XHDR Subject 1-5"), "1 First\n2 Re: Second\n");
    EXPECT_EQ(talk.fetch("XHDR references 1-"), "1 (none)\n2 <old@x> " + id + "\n");
    EXPECT_EQ(talk.fetch("XOVER"), "");
    // ARTICLE has to be exactly HEAD, an empty line and BODY. BODY without a number reads the
    // article that is selected.
    EXPECT_EQ(talk.fetch("ARTICLE <2@x>"), talk.fetch("HEAD 2") + "\n" + talk.fetch("BODY"));
    const std::string selected = " article retrieved - request text separately";
    // Starts with article 2 selected and walks 2, 1, 2. The number given to STAT is too large for
    // 64 bits and finds nothing, yet it moves the position beyond the end: LAST after it answers
    // 2, where from article 2 it would have answered 1.
    expect_answers(talk, {{"NEXT", "422 no next article in this group"},
                          {"LAST", "223 1 " + id + selected},
                          {"LAST", "422 no previous article in this group"},
                          {"NEXT", "223 2 <2@x>" + selected},
                          {"STAT 99999999999999999999", "423 no such article number in this group"},
                          {"LAST", "223 2 <2@x>" + selected},
                          {"HEAD <3@x>", "430 That article has been deleted"},
                          {"QUIT", "205 Goodbye"}});
    // Reads until the server closes the connection, so this shows both that QUIT ends it and that
    // nothing follows the goodbye.
    EXPECT_EQ(talk.peer.read_all(), "");

    // Read from the index on disk, to see that both articles were linked in one thread: 1 points
    // forward to 2, and 2 points back to 1 as its parent, its original and its predecessor. Bob
    // has the uid 1 as the first account created.
    const idx_item first = site.item(1), reply = site.item(2);
    EXPECT_EQ(std::vector({first.next, reply.reply_to, reply.original, reply.thread_id, reply.prev, reply.from_uid}),
              std::vector({2, 1, 1, 1, 1, 1}));
    EXPECT_EQ(std::vector({site.group().min, site.group().max, site.group().tot}), std::vector({1, 2, 2}));
    // The length 12 has to be given, because the text begins with a zero byte and would otherwise
    // be taken as empty.
    EXPECT_EQ(site.server.read("items/1/i_100.idx").substr(0, 12), std::string("\0\0\0\x67\0\0\1\xC0\0\0\0\2", 12));
    EXPECT_TRUE(site.server.read("items/1/i_100.itm").starts_with("#item        1 len "));
    // The logs are read after the server has ended, so what it writes on its way out is searched
    // as well.
    ASSERT_EQ(site.server.stop(), 0);
    EXPECT_FALSE(contains(site.server.all_logs(), "pondfox7"));
}

TEST(News, AnIdLongerThanItsPlaceInTheIndexIsStillOneId) {
    mail_site site;
    ASSERT_TRUE(site.start());
    line_talk talk = site.reader();
    // Both ids are 125 characters long and share the first 121; they differ in the digit after
    // that. An id that was cut off within those 121 would make the second post look like a
    // repetition of the first.
    const std::string start = "<" + std::string(120, 'i'), first = start + "1@x>", second = start + "2@x>";
    for (const std::string& id : {first, second}) ASSERT_EQ(talk.post(article(id, "Message-ID: " + id + "\n")), posted);
    EXPECT_HAS(talk.post(article("Again", "Message-ID: " + first + "\n")), "441 Article rejected - already have");
    // The parent is found by its long id, and XHDR has to give that id back whole, not the part
    // that fits in the index.
    ASSERT_EQ(talk.post(article("Answer", "In-Reply-To: " + first + "\n")), posted);
    EXPECT_EQ(site.fetch("XHDR references 3"), "3 " + first + "\n");
}

TEST(News, AReaderSeesOnlyTheGroupsThatAreOpenToHim) {
    mail_site site;
    gdat young = news_group(5, "young Young");
    // NEWGROUPS compares this time with the date it is given, so with the present time this is the
    // one group that counts as new since January 2005.
    young.created = time(nullptr);
    // One group for each way of being closed: private, without the news flag, and "far", which
    // differs from an open one by the 2 at its end and has to look as if it did not exist.
    write_groups(site.server.dir(),
                 {news_group(1, "local.test Tests"), news_group(2, "secret Secret", {group_flag::isprivate}),
                  test_group(3, "web.only Web"), test_group(4, "far Far", {group_flag::isgroup, group_flag::isnntp}, 2),
                  young});
    ASSERT_TRUE(site.start() && site.ann.create() && site.bob.create());
    line_talk admin = site.reader(&site.ann), user = site.reader(&site.bob), stranger = site.reader();
    ASSERT_EQ(admin.post(article("Hush", "", "text", "secret")), posted);

    EXPECT_EQ(admin.fetch("LIST"), "local.test 0 0 y\nsecret 1 1 y\nyoung 0 0 y\n");
    // The star matches the private group too, but a pattern can only narrow what the user may see,
    // so "secret" stays out of his list.
    EXPECT_EQ(user.fetch("LIST ACTIVE *,!young"), "local.test 0 0 y\n");
    EXPECT_EQ(stranger.fetch("list newsgroups"), "local.test\tTests\nyoung\tYoung\n");
    EXPECT_EQ(stranger.fetch("NEWGROUPS 050101 000000 GMT"), "young 0 0 y\n");
    // A stranger gets 480 for the private group because a login might open it. Once logged in, as
    // below, the same request gets 411, since asking for a password again would not help.
    expect_answers(stranger, {{"GROUP secret", "480 must be authenticated to access that group"},
                              {"LISTGROUP secret", "480 must be authenticated to access that group"},
                              {"GROUP web.only", "411 not accessible via nntp"},
                              {"GROUP far", "411 no such news group"},
                              {"LISTGROUP web.only", "412 no such news group (web.only)"},
                              {"LIST other", "501 Command syntax not supported"}});
    // The article exists, but its id gets the same 430 as an unknown one, so the answer does not
    // tell him that it is there.
    expect_answers(user, {{"GROUP secret", "411 you are not allowed to read that group"},
                          {"LISTGROUP secret", "412 not accessible by you"},
                          {"BODY <1_2_1@test.example>", "430 That article has been deleted"}});
    EXPECT_EQ(user.post(article("In", "", "text", "secret")),
              "441 Posting failed, you aren't allowed to post to that group (secret)");

    // An id of ours selects its group; it is closed again to whoever takes the session over.
    EXPECT_EQ(admin.fetch("BODY <1_2_1@test.example>"), "text\n");
    // Without a name LISTGROUP takes the selected group, which is how the test sees that the BODY
    // before it selected "secret".
    EXPECT_EQ(admin.fetch("LISTGROUP"), "1\n");
    // The session keeps its group when Bob logs in on Ann's connection, so the right to read has
    // to be checked at each command and not just when the group is selected. The four commands
    // after the login each have to find nothing.
    expect_answers(admin, {{"AUTHINFO USER bob", "381 Password Required"},
                           {"AUTHINFO PASS " + site.bob.password, "281 OK"},
                           {"BODY 1", no_article}});
    EXPECT_EQ(admin.fetch("XOVER 1") + admin.fetch("XHDR subject 1") + admin.fetch("LISTGROUP"), "");
}

TEST(News, WhoMayNotUseGroupsHasThemNeitherByNewsreaderNorByMail) {
    mail_site site;
    site.server.write("permission_groups.dat", "100\nv:4|h:0|u:1|4:No groups|f:524288|g:64|s:1|\n");
    // Bob is member 2 because he is the second account created below. Sue has uid 0, so she is a
    // subscriber without an account, and the permission group does not apply to her.
    const auto member = [](int uid, const std::string& email) {
        return member_struct{
            .hid = 1, .uid = uid, .email = email, .can_post = true, .subscribed = true, .sendmail = true};
    };
    write_members(site.server.dir(), 1, {member(2, "bob@home.example"), member(0, "sue@far.example")});
    ASSERT_TRUE(site.start() && site.ann.create() && site.bob.create());
    line_talk admin = site.reader(&site.ann), user = site.reader(&site.bob);
    ASSERT_EQ(admin.post(article("First")), posted);
    // Waiting for Sue's mail comes first, so that the count of 1 means that Bob, subscribed in the
    // same way, was passed over.
    EXPECT_TRUE(site.relay.wait_for("<sue@far.example>"));
    EXPECT_EQ(site.relay.mails().size(), 1u);

    EXPECT_EQ(user.fetch("LIST"), "");
    expect_answers(user, {{"GROUP local.test", "411 you are not allowed to read that group"},
                          {"ARTICLE <1_1_1@test.example>", "430 That article has been deleted"}});
    EXPECT_EQ(user.post(article("Second")),
              "441 Posting failed, you aren't allowed to post to that group (local.test)");
    line_talk postman = site.smtp();
    // The ban holds for the address as well: Bob's post by mail is refused because his address
    // belongs to an account that may not use groups, while Sue's is accepted.
    EXPECT_HAS(postman.mail("bob@home.example", {"local.test"}, article("Third")), "prohibited from your email");
    EXPECT_HAS(postman.mail("sue@far.example", {"local.test"}, article("Fourth")), "250");
}

// While an outside program checks eve's password, the same session already names ann, who may read
// the private group. The result has to count for eve: if the server took the name that was current
// when the answer came, GROUP would open "secret".
TEST(News, APasswordOpensOnlyTheAccountThatItWasCheckedFor) {
    mail_site site("nntp_must_auth true\n");
    write_groups(site.server.dir(), {news_group(1, "secret Secret", {group_flag::isprivate})});
    ASSERT_TRUE(site.start() && site.ann.create());
    site.server.set("authent_process " + auth_program(site.server.dir()));
    ASSERT_TRUE(site.server.reload());
    line_talk talk = site.reader();
    // The four commands go out at once and just the first reply is read here. The other three are
    // heard after the check has been let go.
    EXPECT_EQ(talk.say("AUTHINFO USER eve\nAUTHINFO PASS held\nAUTHINFO USER ann\nGROUP secret"),
              "381 Password Required");
    // Makes sure that the check is under way, for eve and with her password, before the file "go"
    // ends it.
    ASSERT_TRUE(site.server.wait_for("asked", "check eve held"));
    site.server.write("go", "");
    // The last reply is 411 and not 480, so somebody is logged in, and it is not ann.
    EXPECT_EQ(lines({talk.hear(), talk.hear(), talk.hear()}),
              lines({"281 OK", "381 Password Required", "411 you are not allowed to read that group"}));
}

TEST(News, ANewPasswordEndsWhatTheOldOneOpened) {
    mail_site site("nntp_must_auth true\n");
    write_groups(site.server.dir(), {news_group(1, "local.test Tests", {group_flag::isprivate})});
    ASSERT_TRUE(site.start() && site.ann.join() && site.bob.create());
    // Two sessions of the same account are open, one with a group selected and one that stops
    // between POST and its article, because each keeps its rights in a different state. Bob's
    // session shows that other accounts are left alone.
    line_talk reading = site.reader(&site.ann), posting = site.reader(&site.ann), other = site.reader(&site.bob);
    EXPECT_EQ(reading.say("GROUP local.test"), "211 1 0 0 local.test group selected");
    EXPECT_EQ(posting.say("POST"), "340 Command DATA Start mail input; end with <CRLF>.<CRLF>");
    // Ann was the first to join, so she is uid 1.
    site.ann.send("r_setuser", {{"uid", "1"}, {"pass", "new-secret"}, {"pass2", "new-secret"}});
    EXPECT_HAS(reading.say("GROUP local.test"), "480 ");
    EXPECT_HAS(posting.say(article("Stolen") + "\n."), "441 ");
    // 411 instead of 480 shows that Bob is still logged in.
    EXPECT_EQ(other.say("GROUP local.test"), "411 you are not allowed to read that group");
    // reader() logs in with the password kept here, so it has to follow the change. The numbers of
    // the group are the same as at the start, which shows that the refused article was not stored.
    site.ann.password = "new-secret";
    EXPECT_EQ(site.reader(&site.ann).say("GROUP local.test"), "211 1 0 0 local.test group selected");
}

TEST(News, ARefusedPostLeavesNothingAndSaysWhyInOneLine) {
    mail_site site("max_file_size 1000\nmax_daily_anonymous_nntp_posts_per_ip 4\ndiscussion_reject_words drat\n");
    write_groups(site.server.dir(),
                 {news_group(1, "local.test Tests"), news_group(2, "b B"), test_group(3, "web Web")});
    ASSERT_TRUE(site.start());
    line_talk talk = site.reader();
    // Exactly as large as max_file_size allows. With one more character, in the case "File", it is
    // too large.
    const std::string fits(1000, 'f');
    // The cases share a session and an address, so their order counts. "One" names its group twice
    // in different case and is stored once. "Again" goes into b but not into local.test, and is
    // answered with an error that says so. "Many" names two groups, but the repeated b makes it
    // three. "Fifth" comes last because it needs the daily limit of 4 used up; just two copies are
    // stored by then, so the limit does not count stored articles.
    const exchange cases[] = {
        {article("One", "Message-ID: <1@x>\n", "text", "local.test,LOCAL.test"), ""},
        {article("Again", "Message-ID: <1@x>\n", "text", "b, local.test"),
         "Article posted to 1 groups (Article rejected - already have that message-id (<1@x>))"},
        {article("Many", "", "text", "b,local.test,b"), "Posting failed, can not post to more than 2 groups"},
        {article("None", "", "text", ""), "Posting failed, no news groups specified"},
        {article("Typo", "", "text", "local.test,c"), "Posting failed, no such group (c)"},
        {article("Web", "", "text", "web"), "Posting failed, group is not accessible via nntp (web)"},
        {article(""), "Must specify a subject"},
        {"Newsgroups: b\nSubject: Who\n\ntext", "Must specify a from field"},
        {article("Big", "", std::string(102'000, 'x')), "Article too large. Maximum allowed is 99 KB"},
        {article("File", with_files_header, with_files("text", {fits, fits + "f"})),
         "Attachment is too large - maximum size is 1,000 bytes"},
        {article("Rude", with_files_header, with_files("drat", {fits})),
         "Unable to write item - Article rejected - it contains offensive words"},
        {article("Fifth"), "Only 4 articles can be posted from your ip address (127.0.0.1) per day"},
    };
    // An empty answer in the table stands for success; the others are written without their 441.
    for (const exchange& each : cases)
        EXPECT_EQ(talk.post(each.said), each.answer.empty() ? posted : "441 " + each.answer);
    // One article in each group, from the first two cases. The refused ones have left neither a
    // number nor, as the next line checks, a file, although "File" and "Rude" each brought an
    // attachment that fits.
    EXPECT_EQ(talk.fetch("LIST"), "local.test 1 1 y\nb 1 1 y\n");
    EXPECT_FALSE(site.server.exists("items/1/f_1.dat"));

    site.server.set("nntp_anonymous_posting false");
    ASSERT_TRUE(site.server.reload());
    // The session was opened while posting was still allowed, so the setting is looked up at each
    // POST.
    EXPECT_EQ(talk.say("POST"), "440 Anonymous NNTP posting is not allowed");
}

TEST(News, OnlyItsAuthorCancelsAnArticleAndNobodyIsMailedTheCancel) {
    mail_site site("nntp_cancel_from_matching_ip true\n");
    write_members(site.server.dir(), 1,
                  {{.hid = 1, .uid = 9, .email = "m@x.example", .subscribed = true, .sendmail = true}});
    ASSERT_TRUE(site.start() && site.ann.create() && site.bob.create());
    line_talk bob = site.reader(&site.bob), near = site.reader(nullptr, "127.0.0.5"), local = site.reader();
    ASSERT_EQ(bob.post(article("Bob's", "Message-ID: <bob@x>\n")), posted);
    ASSERT_EQ(near.post(article("Near", "Message-ID: <near@x>\n")), posted);

    EXPECT_EQ(bob.post(cancel_of("<unknown@x>")), "441 That article has been deleted");
    EXPECT_HAS(bob.post(cancel_of("<near@x>")), "441 You may not cancel that article.");
    for (const char* id : {"<near@x>", "<bob@x>"})
        EXPECT_HAS(local.post(cancel_of(id)), "441 You must provide your user");
    EXPECT_EQ(site.fetch("LISTGROUP"), "1\n2\n");
    // The other form of a cancel, in the subject instead of a Control header. It is accepted
    // without a login because the address is the one that posted the article.
    EXPECT_EQ(near.post(article("cmsg cancel <near@x>")), posted);
    EXPECT_EQ(bob.post(cancel_of("<bob@x>")), posted);
    EXPECT_EQ(site.fetch("LISTGROUP"), "");

    // This article is posted after the cancels, so its mail marks the point at which to count. The
    // 3 mails are Bob's, Near and Last; a mail for a cancel would make them more.
    ASSERT_EQ(bob.post(article("Last")), posted);
    ASSERT_TRUE(site.relay.wait_for("[Tests] Last"));
    EXPECT_EQ(site.relay.mails().size(), 3u);
}

TEST(News, EachReaderGetsHisOwnViewOfAnArticle) {
    const int extra_port = free_port();
    mail_site site("show_posting_ip 1\nnntp_add_footers 2\nnntp_extra_ports 0," + std::to_string(extra_port) + "\n");
    gdat shifted = news_group(1, "local.test Tests");
    // Article 1 is shown as 1001 on the usual port. The extra port below shows the same article
    // under its own number, 1.
    shifted.nntp_offset = 1000;
    write_groups(site.server.dir(), {shifted});
    const std::string advert(6000, 'z');
    // Two properties matter: the leading dot has to be doubled on its way out, and the umlaut does
    // not fit the us-ascii that the article declares, so the charset has to become utf-8 along
    // with the added text.
    site.server.write("items/nntp.add", ".Für Mitglieder");
    site.server.write("items/nntp_anonymous.add", advert + "\n\n");
    ASSERT_TRUE(site.start() && site.ann.create());
    ASSERT_EQ(site.reader(nullptr, "127.0.0.5").post(article("One", "Content-Type: text/plain; charset=us-ascii\n")),
              posted);

    line_talk admin = site.reader(&site.ann);
    EXPECT_EQ(admin.say("GROUP local.test"), "211 1 1001 1001 local.test group selected");
    const std::string his = admin.fetch("ARTICLE 1001");
    for (const char* part : {"NNTP-Posting-Host: 127.0.0.5\n", "Content-Type: text/plain; charset=utf-8\n",
                             "Xref: test.example local.test:1001\n", "\n\n..Für Mitglieder\ntext\n"})
        EXPECT_HAS(his, part);
    EXPECT_EQ(admin.fetch("XHDR nntp-posting-host 1001"), "1001 127.0.0.5\n");
    // With the offset in force the unshifted number finds nothing.
    EXPECT_EQ(admin.say("BODY 1"), no_article);

    line_talk stranger{connection::to(extra_port)};
    stranger.hear();
    EXPECT_EQ(stranger.fetch("LISTGROUP local.test"), "1\n");
    // With nntp_add_footers 2 the added text stands before the article, and a stranger gets the
    // file for anonymous readers instead of the one for members.
    EXPECT_EQ(stranger.fetch("BODY 1"), advert + "\n\ntext\n");
    EXPECT_LACKS(stranger.fetch("HEAD 1"), "127.0.0.5");
    // The address is withheld from him in HEAD and in XHDR alike. The colon after the header's
    // name is accepted and does not explain the "(none)": the name is the one that gave Ann the
    // address.
    EXPECT_EQ(stranger.fetch("XHDR NNTP-Posting-Host: 1") + stranger.fetch("XHDR xref 1"),
              "1 (none)\n1 test.example local.test:1\n");
    // The 3 counts the lines as he gets them: the advert, the empty line and the text.
    EXPECT_HAS(stranger.fetch("XOVER 1"), "\t3\tXref: test.example local.test:1\n");
}

TEST(News, TheAddedTextAndTheLoginFollowTheReadersStanding) {
    mail_site site("nntp_add_footers 1\nnntp_anonymous_posting false\n");
    site.server.write("items/nntp.add", "Please click\n");
    site.server.write("items/nntp_ad_clicked.add", "Thank you\n");
    site.server.write("ads/ads.txt", "1 a.gif 10 10 1 http://x/ Hello\n");
    site.server.write("permission_groups.dat", read_file(source_path("data/permission_groups.eg")));
    ASSERT_TRUE(site.start() && site.ann.create() && site.bob.join());
    // Changes Bob's account through the server's own command while his news session stays open, so
    // the checks that follow show what a running session notices.
    const auto set_for_bob = [&](const std::string& field) {
        site.server.write("change.txt", "user=bob " + field + "\n");
        EXPECT_HAS(site.server.command("cmd_set_users_file_change.txt"), "Modified 1");
    };
    line_talk talk = site.reader(&site.bob);
    ASSERT_EQ(talk.post(article("One")), posted);
    talk.say("GROUP local.test");
    EXPECT_EQ(talk.fetch("BODY 1"), "text\nPlease click\n");
    site.bob.get("cmd=cmd_show_ad_href&id=1");
    // Same session and same article: the text to add is chosen at each fetch, first by whether he
    // has clicked on an ad and then by his permission group. With nntp_add_footers 1 it follows
    // the article.
    EXPECT_EQ(talk.fetch("BODY 1"), "text\nThank you\n");
    set_for_bob("permissions=\"Power Users\"");
    EXPECT_EQ(talk.fetch("BODY 1"), "text\n");

    set_for_bob("f_banned=true");
    // The ban ends the login of the open session, which goes on as an anonymous one. As anonymous
    // posting is off, that gives 440.
    EXPECT_EQ(talk.post(article("Still here")), "440 Anonymous NNTP posting is not allowed");
    talk.say("AUTHINFO USER bob");
    EXPECT_HAS(talk.say("AUTHINFO PASS " + site.bob.password), "502 Authentication Failed (You have been banned");
    site.server.set("nntp_ban false");
    ASSERT_TRUE(site.server.reload());
    // He is still banned, but with nntp_ban false that no longer keeps him from the news server.
    // The user name given before the refused password is still known, so PASS is enough.
    EXPECT_EQ(talk.say("AUTHINFO PASS " + site.bob.password), "281 OK");
    EXPECT_EQ(talk.post(article("Let in again")), posted);
}

TEST(News, OldArticlesAreHiddenEverywhereAndPoorOnesLeftOutOfTheOverview) {
    mail_site site("hide_old_articles 1 day\nmin_ratings_before_average 2\n");
    write_groups(site.server.dir(), {news_group(1, "local.test Tests", {group_flag::isratings})});
    ASSERT_TRUE(site.start());
    for (const char* subject : {"Old", "Poor", "Hardly rated"}) ASSERT_EQ(site.reader().post(article(subject)), posted);
    // The server has to be down while the index is rewritten, so that it neither works from the
    // old entries nor writes over the new ones.
    ASSERT_EQ(site.server.stop(), 0);
    idx_item old = site.item(1), poor = site.item(2), hardly_rated = site.item(3);
    old.date -= 2 * 86400;
    // The low ratings of "Poor" count, while the single one of the third article stays below the
    // minimum of 2 and has no effect yet.
    poor.ratings = {4, 1};
    hardly_rated.ratings = {1};
    // Keeps the 36 bytes at the start and one entry after them, so that article 1 begins at 36 +
    // idx_item_bytes. The three changed entries follow in the order of their numbers.
    site.server.write("items/1/i_100.idx", site.server.read("items/1/i_100.idx").substr(0, 36 + idx_item_bytes) +
                                               idx_item_encode(old) + idx_item_encode(poor) +
                                               idx_item_encode(hardly_rated));
    ASSERT_TRUE(site.start());
    EXPECT_EQ(site.fetch("ARTICLE 1"), no_article);
    // The poor article is missing from XOVER alone and can still be asked for here. The old one is
    // missing from both.
    EXPECT_EQ(site.fetch("XHDR subject 1-"), "2 Poor\n3 Hardly rated\n");
    EXPECT_TRUE(site.fetch("XOVER 1-").starts_with("3\tHardly rated\t"));
}

TEST(News, LargeFilesBecomeLinksUnlessNobodyCouldFollowThem) {
    mail_site site("nntp_include_attachments 100\n");
    write_groups(site.server.dir(),
                 {news_group(1, "local.test Tests"), news_group(2, "secret Secret", {group_flag::isprivate})});
    ASSERT_TRUE(site.start() && site.ann.create());
    line_talk talk = site.reader(&site.ann);
    const lines files = {std::string(90'000, '\1'), std::string(50'001, '\2')};  // one ends where a piece does
    ASSERT_EQ(talk.post(article("Files", with_files_header, with_files("text", files), "local.test,secret")), posted);

    // Reads the group as a stranger and keeps the path after the port. If there is no link, "/" is
    // fetched instead and the comparison fails, with the path shown.
    const std::string link =
        match_of(site.fetch("BODY 1"), "^Attachment: http://test.example:[0-9]+(/.*f2.bin)$").value_or("/");
    EXPECT_TRUE(site.server.get(link).body == files[1]) << link;

    talk.say("GROUP secret");
    // In the private group the same article carries its files whole, since a link could not be
    // followed without a login. HEAD and BODY are joined by the empty line that mail_decode needs
    // to find where the headers end.
    const received_mail whole = mail_decode(talk.fetch("HEAD 1") + "\n" + talk.fetch("BODY 1"));
    ASSERT_EQ(whole.attachments.size(), 2u);
    EXPECT_TRUE(whole.attachments[0].data == files[0] && whole.attachments[1].data == files[1]);
    EXPECT_EQ(whole.text.body, "text\r\n");
}

TEST(News, RepliesLargerThanTheOutputLimitArriveWhole) {
    mail_site site("max_tcp_data_size 20000\n");
    ASSERT_TRUE(site.start());
    line_talk talk = site.reader();
    std::string essay;
    while (essay.size() < 90'000) essay += "A line of the essay\n";
    ASSERT_EQ(talk.post(article("Essay", "", essay + "End")), posted);
    constexpr int count = 1200;
    for (int n = 2; n <= count; n++) ASSERT_EQ(talk.post(article("Number " + std::to_string(n))), posted);

    // All commands are sent before anything is read, so the replies pile up behind each other.
    // QUIT at the end lets read_all() finish when the server closes.
    talk.tell("GROUP local.test\nBODY 1\nXOVER 1-\nXHDR subject 1-\nLISTGROUP\nQUIT");
    const std::string all = talk.peer.read_all();
    EXPECT_EQ(count_of(all, "A line of the essay\r\n"), 4500);
    EXPECT_EQ(count_of(all, "\tXref: "), count);
    // Only XHDR puts a blank before the subject; in XOVER it is a tab, so those lines are not
    // counted here. One less than all, because article 1 is the essay.
    EXPECT_EQ(count_of(all, " Number "), count - 1);
    EXPECT_TRUE(all.ends_with("\r\n1199\r\n1200\r\n.\r\n205 Goodbye\r\n"));
}

TEST(News, ReadersWhoStopReadingHoldUpNobodyAndFillNoMemory) {
    mail_site site("nntp_include_attachments 10MB\n");
    ASSERT_TRUE(site.start());
    ASSERT_EQ(site.reader().post(article("Big", with_files_header, with_files("text", {std::string(4'000'000, 'b')}))),
              posted);
    // Asks for the article 200 times but reads no more than the reply to GROUP. The connection is
    // returned, not closed, because the reader has to stay connected and silent while the rest is
    // checked.
    const auto greedy_reader = [&] {
        line_talk talk = site.reader();
        std::string commands = "GROUP local.test";
        for (int i = 0; i < 200; i++) commands += "\nARTICLE 1";
        talk.say(commands);
        return talk;
    };
    const long before_kb = resident_kb(site.server);
    line_talk stalled = greedy_reader();
    // 4,000,000 bytes make a little over 5,333,333 characters in base64, so this reader got the
    // whole file although the other one is stuck.
    EXPECT_GT(site.fetch("ARTICLE 1").size(), 5'333'333u);
    EXPECT_LT(resident_kb(site.server) - before_kb, 300'000);  // all of it is a gigabyte; the sanitizers keep some
}

TEST(News, NewgroupsTakesItsTimeAsLocalUnlessItSaysGmt) {
    set_zone(central_europe);
    set_clock(jan_5_2004);
    EXPECT_EQ(nntp_parse_time("040105", "090503", "gmt"), jan_5_2004);
    // In January the local time is an hour ahead, so 10:05:03 here is the same moment as 09:05:03
    // GMT above. In June it is two hours, which makes 02:00 local midnight GMT.
    EXPECT_EQ(nntp_parse_time("040105", "100503", ""), jan_5_2004);
    EXPECT_EQ(nntp_parse_time("030610", "020000", ""), jun_10_2003);
    // A month and a day of 00 are taken as 1 January, an empty time as midnight and 99 as 1999. A
    // year of four digits, below, is not read and gives 0.
    EXPECT_EQ(nntp_parse_time("990000", "", "GMT"), 915148800);
    EXPECT_EQ(nntp_parse_time("20040105", "090503", "GMT"), 0);
}
