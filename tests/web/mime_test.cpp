/*
 * Tests the mail code from the bottom up: decoding single lines, header words and character sets,
 * then splitting a whole mail into text and attachments, and finally storing those attachments as
 * files. mail_split relies on the decoders, and lib_extract rewrites a mail with the text that
 * mail_split gives. Damaged input is as important here as good input, because mail that breaks the
 * rules must still yield readable text.
 */
#include "web/mime64.h"

#include <sys/stat.h>

#include <gtest/gtest.h>

#include "base/lib_file.h"
#include "base/lib_text.h"
#include "core/ini.h"
#include "support/scratch.h"
#include "web/charset.h"
#include "web/extract.h"

using namespace std::string_literals;

namespace {

using decoding = std::pair<std::string, std::optional<std::string>>;

TEST(MimeCodings, DecodeALine) {
    // An empty optional means the line was refused. Missing padding and one trailing \n are
    // accepted, but a \r or an inner blank is not.
    const decoding base64[] = {
        {"QUJD", "ABC"},         {"QUI=", "AB"}, {"QQ==", "A"},    {"QUJD\n", "ABC"}, {"QUJDQUI", "ABCAB"},
        {"/wD+", "\xFF\0\xFE"s}, {"", ""},       {"QUJD\r\n", {}}, {"QU D", {}},      {"====", {}}};
    for (const auto& [text, bytes] : base64) EXPECT_EQ(decode_base64(text), bytes) << text;
    // The first character gives the number of bytes as its code less 32: '#' is 35, so 3. '$'
    // promises 4 where only 3 follow, and the line is refused; surplus characters are ignored.
    const decoding uu[] = {{"#04)#", "ABC"},     {"\"04)#xx", "AB"}, {"!00", "A"},
                           {"#````", "\0\0\0"s}, {"`", ""},          {"$04)#", {}}};
    for (const auto& [line, bytes] : uu) EXPECT_EQ(decode_uu(line), bytes) << line;
    // Each line gets its CR LF back unless it ends in "=", which joins it to the next.
    const decoding quoted[] = {{"a=3Db", "a=b\r\n"}, {"=c3=A4", "ä\r\n"}, {"abc=", "abc"}, {"a=b", "ab"}, {"", "\r\n"}};
    for (const auto& [line, bytes] : quoted) EXPECT_EQ(decode_quoted_printable(line), bytes) << line;
}

TEST(MimeCodings, EncodedWordsBecomeOneLineOfUtf8) {
    // Blanks between two encoded words vanish, so a text split over several words joins up.
    // Encoded line breaks and zero bytes become blanks; otherwise "=0D=0ABcc:" would start a
    // header line of its own. Bytes that are not UTF-8 turn into U+FFFD.
    const decoding cases[] = {
        {"=?ISO-8859-1?Q?Caf=E9_au_lait?=", "Café au lait"},
        {"=?iso-8859-15?b?pA==?=", "€"},
        {"=?windows-1252?q?=93x=94?=", "“x”"},
        {"Re: =?UTF-8?Q?Gr=C3=BC?=  =?utf-8?B?w59l?= an =?utf-8?q?dich?=!", "Re: Grüße an dich!"},
        {"=?utf-8?q?a=0D=0ABcc:_x=00?=", "a  Bcc: x "},
        {"=?utf-8?q?a=FFb=C3?=", "a\uFFFDb\uFFFD"},
        {"=?utf-8?b?!!!!?=", ""},
    };
    for (const auto& [value, text] : cases) EXPECT_EQ(decode_iso(value), text);
    // Anything that is not a complete encoded word with a known character set and coding stays as
    // written.
    for (const char* other : {"=?utf-7?q?x?=", "=?utf-8//IGNORE?q?x?=", "=?utf-8?x?x?=", "=?utf-8?q?x?", "a =? b"})
        EXPECT_EQ(decode_iso(other), other);
    // Each byte grows to two in UTF-8, so the result must be able to outgrow its input.
    EXPECT_EQ(mime_to_utf8(std::string(5000, '\xE4'), "ISO-8859-1")->size(), 10000u);
}

TEST(MimeCodings, TheCharacterSetsOfTheWorldsMailersAreKnownByAllTheirNames) {
    // A declared name is not taken literally. "us-ascii" appears in two rows: valid UTF-8 is read
    // as such, other bytes as Windows-1252, where 0x80 is the euro sign. UTF-16 follows its byte
    // order mark and is little-endian without one.
    const struct {
        const char *names, *bytes, *text;
    } cases[] = {
        {"utf8 UTF-8 us-ascii", "\xC3\xA4", "ä"},
        {"latin1 iso8859-1 us-ascii", "\xE4 \x80", "ä €"},
        {"iso8859-2 l2", "\xB1", "ą"},
        {"cp1251 x-cp1251", "\xC4\xE0", "Да"},
        {"iso-8859-8-i logical windows-1255", "\xF9", "ש"},
        {"windows-874 tis-620", "\xA1", "ก"},
        {"gb18030 gb2312 gbk", "\xC4\xE3", "你"},
        {"gb18030", "\x81\x39\xEF\x30", "㐁"},
        {"ks_c_5601-1987 euc-kr", "\xC7\xD1", "한"},
        {"ks_c_5601-1987", "\x8C\x63", "똠"},
        {"iso-2022-kr", "\x1B$)C\x0EGQ\x0F", "한"},
        {"cp932 x-sjis shift_jis", "\x87\x40", "①"},
        {"big5 big5-hkscs", "\xA7\x41", "你"},
        {"iso-2022-jp", "\x1B$B$\"\x1B(B", "あ"},
        {"iso-2022-jp csiso2022jp", "\x1B$B$\"", "あ"},  // what one text leaves behind does not change the next
        {"utf-16 unicode", "\xFE\xFF\x30\x42", "あ"},
        {"utf-16le utf-16", "\x42\x30", "あ"},
    };
    for (const auto& each : cases)
        for (const std::string& name : token_split(each.names, " "))
            EXPECT_EQ(mime_to_utf8(each.bytes, name), each.text) << name;
    for (const char* unknown : {"", " ", "utf-7", "x-unknown", "utf-8 latin1", "utf-8//IGNORE"})
        EXPECT_FALSE(mime_to_utf8("x", unknown)) << unknown;
}

TEST(MimeCodings, Base64IsWrittenInLines) {
    std::string full_line;
    while (full_line.size() < 60) full_line += "QUFB";
    // 45 bytes fill a line of 60 characters; a 46th starts a second line, padded to "QQ==". The
    // bars show that text and line break arrive in separate calls, and that empty input makes
    // none.
    const std::pair<size_t, std::string> cases[] = {
        {0, ""}, {45, full_line + "|\r\n|"}, {46, full_line + "|\r\n|QQ==|\r\n|"}};
    for (const auto& [size, calls] : cases) {
        std::string seen;
        base64_encode3(std::string(size, 'A'), [&](std::string_view text) { seen.append(text) += '|'; });
        EXPECT_EQ(seen, calls);
    }
    const scratch_dir dir;
    write_file(dir / "in", std::string(46, 'A'));
    ASSERT_TRUE(base64_encode(fopen((dir / "in").c_str(), "r"), fopen((dir / "out").c_str(), "w")));
    EXPECT_EQ(read_file(dir / "out"), full_line + "\nQQ==\n");
    // Writes to /dev/full fail for lack of space. So little output may sit in the stdio buffer
    // until it is flushed, so the final flush or close has to be checked too.
    EXPECT_FALSE(base64_encode(fopen((dir / "in").c_str(), "r"), fopen("/dev/full", "w")));
}

// The text with "~" for CR LF, then "{type,name,data}" for each attachment.
std::string split(std::string_view mail, size_t max_attachments = 20) {
    const split_mail result = mail_split(mail, max_attachments);
    std::string text = result.text;
    for (const mail_attachment& each : result.attachments)
        text += "{" + each.type + "," + each.name + "," + each.data + "}";
    // A line feed without its CR is not replaced and would show up as a difference.
    for (size_t at; (at = text.find("\r\n")) != text.npos;) text.replace(at, 2, "~");
    return text;
}

// The folded subject holds a false boundary, and the real one contains a blank. The file name has
// a semicolon inside its quotes and takes precedence over name=old.pdf. In the base64 part the
// middle line is skipped, and the groups run on across it: "QUJDRE" and "VGRw==" together give
// ABCDEFG.
constexpr const char* mail_with_pdf =
    "Subject: a long\n\tsubject, boundary=none\n"
    "Mime-Version: 1.0\n"
    "Content-type: multipart/mixed;\n BOUNDARY=\"b 1\"\n"
    "To: you\n\n"
    "preamble\n"
    "--b 1\n"
    "Content-Type: text/plain; charset=iso-8859-1\n"
    "Content-Transfer-Encoding: Quoted-Printable\n\n"
    "Gr=FC=\n=DFe\n"
    "--b 1\n"
    "Content-Type: application/pdf;\n name=old.pdf\n"
    "Content-Transfer-Encoding: base64\n"
    "Content-Disposition: attachment; filename=\"a;=?utf-8?q?=C3=A4?=.pdf\"; size=7\n\n"
    "QUJDRE \nnot base64!\nVGRw==\n\n"
    "--b 1--\n"
    "epilogue\n";

TEST(MailSplit, FirstMimePartIsTheTextAndTheOthersAreAttachments) {
    // Header lines about MIME are removed, since they no longer describe the text; the others keep
    // their folding. Preamble and epilogue are dropped.
    EXPECT_EQ(split(mail_with_pdf),
              "Subject: a long~\tsubject, boundary=none~To: you~~Grüße~{application/pdf,a;ä.pdf,ABCDEFG}");
    // Attachments without a name are numbered in order, here html1.htm and then part2. In the last
    // case no boundary is found, so the mail is treated as plain and keeps its header line.
    const std::pair<const char*, const char*> bodies[] = {
        // nested, the inner boundary beginning like the outer one
        {"--b\nContent-Type: multipart/alternative; boundary=b--2\n\n--b--2\n\ntext\n"
         "--b--2\nContent-Type: text/html\n\n<p>\n--b--2--\nlost\n--b\n\nraw\n--b--\n",
         "~text~{text/html,html1.htm,<p>~}{unknown,part2,raw~}"},
        // parts that nothing closes
        {"--b\n\ntext", "~text~"},
        {"--b\n\ntext\n--b\nContent-Type: image/gif; name=a.gif\n\nGIF", "~text~{image/gif,a.gif,GIF~}"},
        {"--b\nContent-Type: multipart/related; boundary=c\n\n--c\n\ntext\n--b\n\nraw\n--b\n",
         "~text~{unknown,part1,raw~}"},
        // boundaries that never come
        {"--b\nContent-Type: multipart/related; boundary=c\n\ntext\n--b--\n", "~text~"},
        {"text\n", "Content-Type: multipart/mixed; boundary=b~~text~"},
    };
    for (const auto& [body, expected] : bodies)
        EXPECT_EQ(split("Content-Type: multipart/mixed; boundary=b\n\n"s + body), expected);
}

TEST(MailSplit, ALineOfBlanksEndsAHeadThatDoesNotGoOn) {
    // A line of blanks is ambiguous, so what follows decides. In the fourth mail a folded line and
    // another header come next, and the head goes on to the empty line; "Error:" and "http:" only
    // resemble headers and belong to the body.
    const std::pair<const char*, const char*> mails[] = {
        {"Subject: a\r\n \r\nHello\r\n\r\nBye", "Hello\r\n\r\nBye"},
        {"Subject: a\n\t \nError: the disk is full\n", "Error: the disk is full\n"},
        {"Subject: a\n \nhttp://x.example/\n\nBye", "http://x.example/\n\nBye"},
        {"Subject: a\n \n b\nTo: c\n\nHello\n \nBye", "Hello\n \nBye"},
        {"Subject: a\n \n\nHello", "Hello"},
    };
    for (const auto& [mail, body] : mails) EXPECT_EQ(mime_cut_head(mail).after, body) << mail;
    // The heads of single parts follow the same rule.
    EXPECT_EQ(split("Content-Type: multipart/mixed; boundary=b\n \n--b\nContent-Type: text/plain\n \nHello\n--b--\n"),
              "~Hello~");
}

TEST(MailSplit, StaysWithinItsLimits) {
    // The dot closes each boundary, so that b1. is not also the beginning of b10. and its like.
    std::string many = "Content-Type: multipart/mixed; boundary=b0.\n\n", deep = many;
    for (int i = 0; i < 150; i++) {
        many += "--b0.\nContent-Type: x; name=" + std::string(99, 'n') + "ä\n\n";
        deep += "--b" + std::to_string(i) + ".\nContent-Type: multipart/mixed; boundary=b" + std::to_string(i + 1) +
                ".\n\n";
    }
    const split_mail result = mail_split(many, 20);
    ASSERT_EQ(result.attachments.size(), 20u);
    // Names are cut after 99 bytes here, and the ä is dropped whole.
    EXPECT_EQ(result.attachments[0].name, std::string(99, 'n'));
    // Nesting is followed for 100 levels. What lies deeper is kept as plain text, so nothing is
    // lost.
    EXPECT_TRUE(split(deep + "the text").starts_with("~--b100.~"));
    EXPECT_TRUE(split(deep + "the text").ends_with("the text~"));
}

TEST(MailSplit, APlainMailGivesUpOnlyCompleteUuencodedBlocks) {
    // In the second mail "$short" is skipped as undecodable and the "`" line ends the data, so the
    // line after it adds nothing: ABC and A remain. A block without an end line, or with a mode of
    // two digits, stays in the text, and "begin 100 days" does not hide the real block below it.
    const std::pair<const char*, const char*> bodies[] = {
        {"one\r\n\ntwo", "one~~two~"},
        {"one\n\n\n\nbegin 644 my pic.gif\n#04)#\n$short\n!00\n`\n#04)#\nEND\n\n\ntwo\n",
         "one~~two~~{image/GIF,my pic.gif,ABCA}"},
        {"begin 0644 a.zzz\n#04)#\nend\n", "~{application/octet-stream,a.zzz,ABC}"},
        {"begin 644 a.gif\n#04)#\n", "begin 644 a.gif~#04)#~"},
        {"begin 64 a.gif\n#04)#\nend\n", "begin 64 a.gif~#04)#~end~"},
        {"begin 100 days\nof work\n\nbegin 644 a.gif\n#04)#\nend\n", "begin 100 days~of work~~{image/GIF,a.gif,ABC}"},
    };
    for (const auto& [body, expected] : bodies) EXPECT_EQ(split("To: you\n\n"s + body), "To: you~~"s + expected);
    // With the limit reached, the second block stays in the text.
    EXPECT_EQ(split("\nbegin 644 a.gif\nend\nbegin 644 b.gif\nend\n", 1), "~begin 644 b.gif~end~~{image/GIF,a.gif,}");
}

TEST(MailSplit, APlainMailSaysSoWhenItsTextWasConverted) {
    // The header must name the new character set, or a reader would decode the text twice. In the
    // second mail the bytes were already UTF-8, so the header is left alone.
    EXPECT_EQ(split("Content-Type: text/plain; charset=\"ISO-8859-1\"\n\n\xE4"),
              "Content-Type: text/plain; charset=\"UTF-8\"~~ä~");
    EXPECT_EQ(split("Content-Type: text/plain; charset=us-ascii\n\nä"),
              "Content-Type: text/plain; charset=us-ascii~~ä~");
}

TEST(MailFiles, AreRewrittenOnlyWhenEveryAttachmentIsStored) {
    const scratch_dir dir;
    write_file(dir / "ini", "path " + dir.path() + "\n");
    ini_free();
    ini_setini(dir / "ini");
    ini_load();
    const std::string mail = dir / "mail", text = mail_split(mail_with_pdf, 20).text;
    // Removes the stored part and the mail again, so that the same check can run for a mail in
    // memory and for one on disk.
    const auto extracts_pdf = [&] {
        const std::vector<extracted_file> files = lib_extract(mail, 20);
        ASSERT_EQ(files.size(), 1u);
        EXPECT_EQ(files[0].path, dir / "work/part_0.tmp");
        EXPECT_EQ(lib_file_read(files[0].path), "ABCDEFG");
        EXPECT_EQ(lib_file_read(mail), text);
        mem_remove(files[0].path);
        mem_remove(mail);
    };
    // A mail that does not exist yields no files.
    EXPECT_TRUE(lib_extract(mail, 20).empty());

    mfile in_memory = mem_fopen(mail, "wbm");
    mem_fputs(mail_with_pdf, in_memory);
    ASSERT_TRUE(mem_fclose(in_memory));
    extracts_pdf();

    // From here on files go to disk. Until now the parts were held in memory and needed no work
    // directory.
    mem_set_max_files(0);
    write_file(mail, mail_with_pdf);
    EXPECT_TRUE(lib_extract(mail, 20).empty());  // there is no work directory
    EXPECT_EQ(read_file(mail), mail_with_pdf);
    ASSERT_EQ(mkdir((dir / "work").c_str(), 0700), 0);
    extracts_pdf();

    write_file(mail, mail_with_pdf);
    ASSERT_TRUE(lib_remove_mime(mail));
    // lib_remove_mime keeps the first part as it was sent, still quoted-printable, whereas
    // lib_extract stores decoded text.
    EXPECT_EQ(read_file(mail), "Subject: a long\n\tsubject, boundary=none\nTo: you\n\nGr=FC=\n=DFe\n");
}

}  // namespace
