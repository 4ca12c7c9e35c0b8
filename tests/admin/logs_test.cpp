/*
 * Checks the console's log viewer and its status page. The tests write a log of known lines into
 * the server's directory, ask for it with different names, sizes and search texts, and look at
 * which lines come back and how they are encoded.
 */
#include "console_site.h"

namespace {

class Logs : public console_site {};

}  // namespace

TEST_F(Logs, TheTailBeginsWithAWholeLineAndIsSearchedInAnyCase) {
    std::string text;
    // Every fiftieth line has a tag and a different line end, which makes four such lines.
    for (int line = 1000; line < 1200; line++)
        text += "Line " + std::to_string(line) + (line % 50 ? "\n" : " <b>Odd\r\n");
    server.write("log/own.log", text);

    const std::string all = show("cmd=cmd_admin_logs&log_name=own.log");
    EXPECT_TRUE(contains(all, "Showing last 10,240 bytes") && contains(all, ":\r\nLine 1000 &lt;b&gt;Odd\r\n"));
    const std::string last = show("cmd=cmd_admin_logs&log_name=info.log&log_name2=own.log&log_size=1");
    EXPECT_TRUE(contains(last, ":\r\nLine 1100 ") && contains(last, "Line 1199\r\n[End of file")) << last;

    const std::string found = show("cmd=cmd_admin_logs&log_name=own.log&log_search=%3CB%3Eodd");
    EXPECT_EQ(count_of(found, "Line 1"), 4);
    EXPECT_FALSE(contains(found, "<b>") || contains(found, "<B>"));
    // The desktop client gets plain text, so there the tag stays as it is.
    const std::string client = show("cmd=cmd_admin_logs&log_name=own.log&log_search=1150&v1=2.9e");
    EXPECT_TRUE(client.starts_with("result success\r\nShowing last") && contains(client, "Line 1150 <b>Odd\r\n"));
}

TEST_F(Logs, NoNameLeadsOutOfTheLogDirectory) {
    // Names with a path, and the empty one, fall back to the error log.
    for (const std::string name : {"../parlevosvr.ini", "..", "/etc/passwd", "a%5Cb", ""})
        EXPECT_TRUE(contains(show("cmd=cmd_admin_logs&log_name2=" + name), "/log/error.log")) << name;
    EXPECT_TRUE(contains(show("cmd=cmd_admin_logs&log_name=%3Cx"), "/log/&lt;x) does not exist"));
}

TEST_F(Logs, OfALargeLogTheNewestLinesAreShown) {
    std::string text;
    for (int line = 0; line < 100'000; line++) text += "Line " + std::to_string(line) + std::string(100, '.') + "\n";
    server.write("log/large.log", text);
    // This size times 1,024 does not fit into 32 bits, and the page still has to end with the
    // newest line.
    const std::string page = show("cmd=cmd_admin_logs&log_name=large.log&log_size=2000000000");
    EXPECT_TRUE(contains(page, "earlier lines are left out]") && contains(page, "Line 99999.") &&
                page.ends_with("</html>\n"));
    EXPECT_EQ(count_of(show("cmd=cmd_admin_logs&log_name=large.log&log_size=20000&log_search=line+7."), "Line 7."), 1);
}

TEST_F(Logs, TheStatusPageIsHtmlWithTheReportEncoded) {
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    const http_reply page = ann.get("cmd=cmd_admin_status");
    // Joined so that one comparison also proves the second header empty: the page is no download.
    EXPECT_EQ(page.header("Content-Type") + page.header("XFileName"), "text/html");
    EXPECT_TRUE(contains(page.body, "Client &amp; Platform") &&
                contains(page.body, "Current Locally Hosted Group Status"));
    EXPECT_TRUE(ann.get("cmd=cmd_show_log").body.starts_with("Contents of ["));
}
