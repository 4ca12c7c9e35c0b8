#include "outbox/mail_text.h"

#include <gtest/gtest.h>

#include "base/lib_encode.h"
#include "discussions/nntp_article.h"

TEST(MailText, WhatComesInBecomesUtf8) {
    const struct {
        std::string raw, subject, body;
    } cases[] = {
        {"Subject: =?iso-8859-1?Q?Gr=FC=DFe?=\n =?utf-8?B?IMOk?=\nContent-Type: text/plain;\n charset=iso-8859-1\n"
         "Content-Transfer-Encoding: Quoted-Printable\n\nK=F6=\nln\n",
         "Grüße ä", "Köln\r\n"},
        {"subject:plain\nContent-Type: text/plain; charset=koi8-r\nContent-Transfer-Encoding:  base64\n\n7cnS\n",
         "plain", "Мир\r\n"},
        {"Subject: Gr\xFC\xDF\x65\n\n\x80 5\n", "Grüße", "€ 5\r\n"},  // nothing is declared
        {"Subject: \xC4\xE0\nContent-Type: text/plain; charset=cp1251\n\n\xC4\xE0\n", "Да",
         "Да\r\n"},  // the subject has the text's set
        {"Subject: Grüße\nContent-Type: text/plain; charset=x-unknown\n\nKöln\n", "Grüße", "Köln\r\n"},
        {"Subject: =?utf-8?Q?a=0D=0AControl:_x?=\n\n", "a  Control: x", ""},
        {"Subject: no body", "no body", ""},
    };
    for (const auto& each : cases) {
        const received_mail mail = mail_decode(each.raw);
        EXPECT_EQ(mail_header(mail.text, "Subject"), each.subject) << each.raw;
        EXPECT_EQ(mail.text.body, each.body) << each.raw;
        EXPECT_FALSE(mail_has_header(mail.text, "Content-Transfer-Encoding") || mail_has_header(mail.text, "Control"));
    }
}

// Kinds of mails that are on their way in the world, though no standard allows most of them.
TEST(MailText, WhatMailersReallyWriteIsReadAsItWasMeant) {
    const struct {
        std::string raw, subject, body, files;
    } cases[] = {
        // A letter is split between two encoded words.
        {"Subject: =?utf-8?B?0JTQ?=\n =?UTF-8?B?sA==?= =?utf-8*ru?Q?!?=\n\nx\n", "Да!", "x\r\n", ""},
        // The boundary comes in pieces, and on a line of its own.
        {"Content-Type: multipart/mixed;\n boundary*0*=us-ascii''%3D_a;\n boundary*1*=b\n\n--=_ab\n"
         "Content-Type: multipart/mixed; boundary=\n\t\"c d\"\n\n--c d\n\nx\n--c d\n"
         "Content-Disposition: attachment; filename*0*=utf-8''%C3%9C;\n filename*1*=.csv\n\n1\n--c d--\n--=_ab--\n",
         "", "x\r\n", "Ü.csv=1\r\n"},
        // The text goes on behind a picture.
        {"Content-Type: multipart/mixed; boundary=b\n\n--b\n\nx\n\n--b\nContent-Type: image/png; name=a\n\n1\n--b\n"
         "Content-Type: text/plain\nContent-Transfer-Encoding: quoted-printable\n\n=79\n--b\n"
         "Content-Type: text/plain; name=c\n\n2\n--b--\n",
         "", "x\r\n\r\ny\r\n", "a=1\r\nc=2\r\n"},
        // A mailing list adds its words to a text that does not end its line.
        {"Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Transfer-Encoding: base64\n\neA==\n--b\n"
         "Content-Type: text/plain\n\ny\n--b--\n",
         "", "x\r\ny\r\n", ""},
        // An invitation.
        {"Content-Type: multipart/alternative; boundary=b\n\n--b\nContent-Type: text/plain\n\nCome!\n--b\n"
         "Content-Type: text/html\n\n<i>\n--b\nContent-Type: text/calendar; method=REQUEST\n\nBEGIN\n--b--\n",
         "", "Come!\r\n", "html1.htm=<i>\r\npart2.ics=BEGIN\r\n"},
        // All the words are in the page.
        {"Content-Type: multipart/alternative; boundary=b\n\n--b\nContent-Type: text/plain; charset=latin1\n\n\xA0\n\n--b\n"
         "Content-Type: text/html\n\n<i>Hi\n--b\nContent-Type: image/png; name=a\n\n1\n--b--\n",
         "", "Hi\r\n", "a=1\r\nmessage.htm=\uFEFF<i>Hi\r\n"},
        // A mail that is only a file, though its type is that of a text.
        {"Content-Type: text/csv\nContent-Disposition: attachment;\n filename*0*=utf-8''%C3%9C;\n filename*1*=.csv\n"
         "Content-Transfer-Encoding: base64\n\nMQoy\n",
         "", "", "Ü.csv=1\n2"},
        // The coding that is declared was never applied, or not to all of the text.
        {"Content-Transfer-Encoding: base64\n\nHello there!\n", "", "Hello there!\r\n", ""},
        {"Content-Transfer-Encoding: quoted-printable\n\n<p id=\"x\">= \n=41\n", "", "<p id=\"x\">A\r\n", ""},
        // A blank stands in the empty line after the headers.
        {"Content-Type: multipart/mixed; boundary=b\n \n--b\n\nx\n--b--\n", "", "x\r\n", ""},
    };
    for (const auto& each : cases) {
        const received_mail mail = mail_decode(each.raw);
        std::string files;
        for (const mail_attachment& file : mail.attachments) files += file.name + "=" + file.data;
        EXPECT_EQ(mail_header(mail.text, "Subject"), each.subject) << each.raw;
        EXPECT_EQ(mail.text.body, each.body) << each.raw;
        EXPECT_EQ(files, each.files) << each.raw;
    }
}

TEST(MailText, OfAMailInHtmlOnlyTheWordsAreRead) {
    const std::pair<std::string, std::string> cases[] = {
        {"<html><head><title>T</title><style>p {}</style></head><body><!-- > --><div dir=\"ltr\">Hello\n all,<br>"
         "on <b>Friday</b> &amp; K&auml;se &#8211;&#150;&nbsp;&foo; 1 < 2</div></body></html>",
         "Hello all,\r\non Friday & Käse –– &foo; 1 < 2\r\n"},
        {"<div>one</div><div><br></div><div>two</div><p>three</p><p>&nbsp;</p>\n<ul><li>a<li>b</ul>",
         "one\r\n\r\ntwo\r\n\r\nthree\r\n\r\n- a\r\n- b\r\n"},
        {"Yes.<blockquote type=cite><p>Will you?</p><p>Ann</p><blockquote>When?</blockquote></blockquote>Bob",
         "Yes.\r\n\r\n> Will you?\r\n>\r\n> Ann\r\n>\r\n>> When?\r\nBob\r\n"},
        {"<A HREF='https://x.test/?a=1&amp;b=2'>Here</A>, <a href=http://www.x.test/>www.x.test</a>, "
         "<a href=\"#top\">up</a> <a href=\"http://y\"><img src=p></a>",
         "Here <https://x.test/?a=1&b=2>, www.x.test, up\r\n"},
        {"<pre>one\ntwo</pre><table><tr><td>a</td><td>b</td></tr></table><style>never <b>closed",
         "one\r\ntwo\r\na b\r\nnever closed\r\n"},
        {"<img alt=\"a > b\" src='>'>x<b title=\">y", "xy\r\n"},
        {"<img src=p><", "<\r\n"},
        {"<p>&#55357;&#0;<p", "\uFFFD\r\n"},
    };
    for (const auto& [page, words] : cases) {
        const std::string part = "Content-Type: text/html; charset=utf-8\n\n" + page + "\n";
        for (const std::string& raw :
             {part, "Content-Type: multipart/related; boundary=cut\n\n--cut\n" + part + "--cut--\n"}) {
            const received_mail mail = mail_decode(raw);
            EXPECT_EQ(mail.text.body, words) << page;
            EXPECT_FALSE(mail_has_header(mail.text, "Content-Type"));
            ASSERT_EQ(mail.attachments.size(), 1u);
            EXPECT_EQ(mail.attachments[0].name, "message.htm");
            EXPECT_TRUE(mail.attachments[0].data.starts_with("\uFEFF" + page.substr(0, 5)));
        }
    }
}

TEST(MailText, TheWordsOfAPageDoNotOutgrowIt) {
    std::string page = "Content-Type: text/html\n\n";
    for (int i = 0; i < 9; i++) page += "<blockquote>";
    page += "<pre>";
    for (int i = 0; i < 10'000; i++) page += "a\n";
    EXPECT_LT(mail_decode(page).text.body.size(), 4 * page.size());
}

// Whether a link is also the text that it is on is not asked of a link without end: the answer could take minutes.
TEST(MailText, ALinkOfManyBytesIsLeftOut) {
    const std::string many(300'000, 'a');
    const std::string page = "<a href=\"http:" + many + "b\">" + many + many + "</a>";
    EXPECT_EQ(mail_decode("Content-Type: text/html\n\n" + page).text.body.size(), 2 * many.size() + 2);
}

// To convert it would hold up everybody, and nobody reads so much in a message.
TEST(MailText, ATextOfMegabytesStaysAFileAsItCame) {
    std::string text;
    while (text.size() <= mail_max_text_bytes) text += "K\xF6ln\xFF\r\n";
    const std::string parts = "Content-Type: multipart/mixed; boundary=b\n\n--b\n", last = "\n--b--\n";
    const struct {
        std::string raw, name, data, shown;
    } cases[] = {
        {"\n" + text, "message.txt", text, "Kölnÿ\r\nKöln"},
        {"Content-Type: text/html; charset=utf-8\n\n" + text, "message.htm", text, "\r\n[Message was too long"},
        {"Content-Type: text/plain; charset=koi8-r\nContent-Transfer-Encoding: base64\n\n" + encode_base64(text),
         "message.txt", text, "KЖlnЪ\r\n"},
        {parts + "Content-Type: text/html\n\n" + text + last, "message.htm", text + "\r\n",
         "\r\n[Message was too long"},
        {parts + "\nHello\n--b\nContent-Type: text/plain\n\n" + text + last, "part1", text + "\r\n", "Hello\r\n"},
    };
    for (const auto& each : cases) {
        const received_mail mail = mail_decode(each.raw);
        const std::string head = each.raw.substr(0, 150);
        EXPECT_EQ(mail.text.body.substr(0, each.shown.size()), each.shown) << head;
        EXPECT_LT(mail.text.body.size(), 20'000u) << head;
        ASSERT_EQ(mail.attachments.size(), 1u) << head;
        EXPECT_EQ(mail.attachments[0].name, each.name) << head;
        EXPECT_TRUE(mail.attachments[0].data == each.data) << head << mail.attachments[0].data.size();
    }
}

TEST(MailText, AFileInThePlaceOfTheTextStaysAFile) {
    const std::string file = "Content-Type: image/png; name=a.png\nContent-Transfer-Encoding: base64\n\niQAK\n";
    for (const std::string& raw : {file, "Content-Type: multipart/mixed; boundary=b\n\n--b\n" + file + "--b--\n"}) {
        const received_mail mail = mail_decode(raw);
        EXPECT_EQ(mail.text.body, "");
        ASSERT_EQ(mail.attachments.size(), 1u);
        EXPECT_EQ(mail.attachments[0].name, "a.png");
        EXPECT_EQ(mail.attachments[0].data, std::string("\x89\0\n", 3));
    }
}

TEST(MailText, AFileKeepsItsNameInEveryFormThatMailersUse) {
    for (const std::string name : {"name=\"=?iso-8859-1?Q?K=F6ln.png?=\"", "name*=iso-8859-1'de'K%F6ln.png",
                                   "name*0*=utf-8''K%C3;\n name*1*=%B6ln; name*2=\".png\"", "name=K\xF6ln.png"})
        EXPECT_EQ(mail_decode("Content-Type: image/png;\n " + name + "\n\nx").attachments.at(0).name, "Köln.png")
            << name;
}

TEST(MailText, ANameStaysOneNameOnItsWayInAndOut) {
    const std::string from = mail_header(mail_decode("From: =?utf-8?Q?M=C3=BCller=2C_Ann?= <a@b>\n\n").text, "From");
    EXPECT_EQ(from, "\"Müller, Ann\" <a@b>");
    for (const std::string& name : {from, std::string("Müller, Ann <a@b>")})
        EXPECT_EQ(nntp_encode_header("From: " + name), "From: =?UTF-8?B?TcO8bGxlciwgQW5u?= <a@b>");
    EXPECT_EQ(nntp_encode_header("From: a@b (Jörg)"), "From: a@b (=?UTF-8?B?SsO2cmc=?=)");
}
