/*
 * Checks how a mail is turned into MIME, partly against exact text and partly by decoding the
 * result again. write_mime joins the pieces that nntp_to_mime hands to its callback and keeps the
 * returned flag beside them, so a test can judge both the text and its completeness. The round
 * trips go through mail_split and decode_iso, so they show that writer and reader agree.
 */
#include "outbox/mime_writer.h"

#include <gtest/gtest.h>

#include "base/lib_text.h"
#include "support/scratch.h"
#include "web/extract.h"
#include "web/mime64.h"

namespace {

struct written {
    bool complete;
    std::string text;
};

written write_mime(std::string_view text, const std::vector<email_attachment>& files,
                   const mime_options& options = {}) {
    written result;
    result.complete = nntp_to_mime([&](std::string_view piece) { result.text += piece; }, text, files, options);
    return result;
}

}  // namespace

TEST(MimeWriter, WritesHeadAndBodyAsAsked) {
    // Xref goes with its continuation line, and the old Content-Type moves from the head to the
    // text's own part, as the whole becomes multipart. Line ends become \r\n, the dot that begins
    // a line is doubled, and the unfinished last line is closed.
    const std::string text = "Subject: s\nXref: a\n b\nMIME-Version: 1.0\nContent-Type: text/html;\n charset=x\n"
                             "To: c,\n d\n\n.dot\r\nlast";
    const std::string head = "Subject: s\r\nTo: c,\r\n d\r\n"
                             "MIME-Version: 1.0\r\nContent-Type: multipart/mixed;\r\n boundary=\"B\"\r\n";
    const std::string body = "This is a multi-part message in MIME format.\r\n"
                             "--B\r\nContent-Type: text/html;\r\n charset=x\r\n\r\n..dot\r\nlast\r\n"
                             "--B\r\nContent-Type: a/b;\r\n name=\"f x: y\"\r\nContent-Transfer-Encoding: base64\r\n"
                             "Content-Disposition: inline;\r\n filename=\"f x: y\"\r\n\r\nQUJD\r\n--B--\r\n\r\n";
    constexpr std::string_view drop[] = {"xref:"};
    const struct {
        bool with_head, with_body;
        std::string expected;
    } cases[] = {{true, true, head + "\r\n" + body}, {true, false, head}, {false, true, body}};

    for (const auto& [with_head, with_body, expected] : cases) {
        written mail = write_mime(text, {{"f\"\nx: y", "a/b", "ABC"}}, {true, with_head, with_body, drop});
        // The boundary is not known beforehand. It is read from the head or, where only the body
        // was asked for, from the closing "--...--" line, and then replaced by the B of the
        // expected text.
        const std::string boundary =
            match_of(mail.text, "boundary=\"([^\"]+)").value_or(match_of(mail.text, "^--(.+)--\r$").value_or("none"));
        EXPECT_EQ(str_replace(mail.text, boundary, "B"), expected);
        EXPECT_EQ(mail.complete, with_body);
    }
    EXPECT_FALSE(write_mime("Subject: no body\n", {}).complete);
}

TEST(MimeWriter, TheTextAndTenFilesComeOutAgain) {
    std::string bytes;
    for (int n = 0; n < 50'000; n++) bytes += char(n);
    const std::vector<email_attachment> files(11, {"Übung.bin", "application/octet-stream", bytes});
    const written mail = write_mime("Subject: s\n\nGrüße\n", files);
    EXPECT_TRUE(contains(mail.text, "charset=utf-8"));

    const split_mail split = mail_split(mail.text, 20);
    EXPECT_TRUE(contains(split.text, "\r\n\r\nGrüße"));
    ASSERT_EQ(split.attachments.size(), 10u);
    EXPECT_EQ(split.attachments.back().data, bytes);
    EXPECT_EQ(decode_iso(split.attachments.back().name), "Übung.bin");
}

TEST(MimeWriter, HeadersAreAsciiAndKeepTheirAddresses) {
    // The comma and <B> inside the quotes belong to the name, so they are encoded with it and do
    // not split the list.
    const std::pair<const char*, const char*> addresses[] = {
        {"\"A, B\" <a@x>,c@x", "To: \"A, B\" <a@x>,c@x"},
        {"\"Ö, <B>\" <a@x>, c@x,Ö", "To: =?UTF-8?B?w5YsIDxCPg==?= <a@x>, c@x, =?UTF-8?B?w5Y=?="},
        {"ö@x", "To: ö@x"},
    };
    for (const auto& [value, header] : addresses) EXPECT_EQ(mime_address_header("To", value), header);

    std::string subject = "x";
    for (int n = 0; n < 40; n++) subject += "€";
    std::string decoded;
    for (const std::string& line : line_split(mime_text_header("Subject", subject))) {
        EXPECT_LE(line.size(), 76u);
        // Each line is decoded by itself, so a three-byte € divided between two lines would show
        // here, though the joined bytes might still be right.
        const std::string piece = decode_iso(line.substr(line.find("=?")));
        EXPECT_TRUE(piece.ends_with("€")) << "a character is split";
        decoded += piece;
    }
    EXPECT_EQ(decoded, subject);
}
