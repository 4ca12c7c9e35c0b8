// Templates as the real program serves and documents them.
#include <unistd.h>

#include <filesystem>

#include <gtest/gtest.h>

#include "core/kalto.h"
#include "support/test_server.h"

namespace {

// The first round fills the cache and the second is answered from it, and both must give the same
// bytes. The fixed Content-Length is the sum of the eight lines: 7 + 3 + 4 + 4 + 6 + 12 + 7 + 10 =
// 53.
TEST(TemplateServer, PagesAndRowsAreTheSameWithTheCacheAndWithout) {
    for (const std::string cache : {"true", "false"}) {
        SCOPED_TRACE("tpl_cache " + cache);
        test_server server("tpl_cache " + cache);
        server.write("tpl/t1.htm", "#hidden\n##shown\nA\\\nB\n||define||x||1||x=||x||\n"
                                   "||ifdef||x||yes||else||no||endif||\n||ifeq||x||2||two||else||other||endif||\n"
                                   "if (a || b)\n||td_none||\n||comma_n||\n");
        server.write("tpl/request_error.htm", "||begin_line||||cb_id||:||name||=||html_encode_value||\n||end_line||");
        ASSERT_TRUE(server.start());

        for (int round = 0; round < 2; round++) {
            // tpl_set_n in the address fills the variable n, which comma_n shows in groups of
            // three digits.
            const http_reply page = server.get("/parlevo?cmd_show=t1.htm&tpl_set_n=1234567");
            EXPECT_EQ(page.body, "#shown\nAB\nx=1\nyes\nother\nif (a || b)\n&nbsp;\n1,234,567\n");
            EXPECT_EQ(page.head,
                      std::string("HTTP/1.1 200 OK\r\nServer: Parlevo ") + kalto_program_version() +
                          "\r\nContent-Length: 53\r\n"
                          "Connection: close\r\nMIME-version: 1.0\r\nDate: " +
                          page.header("Date") +
                          "\r\nPragma: no-cache\r\nCache-control: no-cache\r\nContent-Type: text/html\r\n\r\n");
        }
        EXPECT_TRUE(server.get("/parlevo?cmd_show=t1.htm").body.ends_with("\n0\n")) << "n is of the last request";
        // The rows come sorted by name, bar before foo, although the address has them the other
        // way round.
        EXPECT_EQ(server.get("/parlevo?foo=1&bar=2").body, "1:Request File=parlevo\n2:bar=2\n3:foo=1\n");
        EXPECT_EQ(server.get("/parlevo?foo=%3Cimg%3E").body, "1:Request File=parlevo\n2:foo=&lt;img&gt;\n");

        server.write("tpl/t1.htm", "edited");
        // Without the cache the edit shows at once. With it the old page stays until the reload
        // below.
        EXPECT_EQ(server.get("/parlevo?cmd_show=t1.htm").body == "edited", cache == "false");
        ASSERT_TRUE(server.reload());
        EXPECT_EQ(server.get("/parlevo?cmd_show=t1.htm").body, "edited");
    }
}

// The line ends are part of the comparison. A description from vars.txt comes with its own line
// end, so callers pass "A flag.\n", while one from user_fields.eg has none.
std::string variable_row(const std::string& name, const std::string& example, const std::string& description) {
    const std::string cell = "<td align=\"left\" valign=\"top\"><small>", end = "</small></td>";
    return "<tr>" + cell + "<font color=\"purple\">" + name + "</font>" + end + "\n" + cell + "\n" + example + "\n" +
           end + "\n" + cell + "\n" + description + "\n" + end + "</tr>\n";
}

TEST(TemplateDocs, TheShippedFilesMakeAWholePage) {
    test_server server;
    ASSERT_EQ(chdir(server.dir().c_str()), 0);
    EXPECT_EQ(server.tool({"-tpldocs"}).status, 0);
    const std::string page = server.read("docs/tplvars.htm");
    EXPECT_TRUE(page.starts_with("<!DOCTYPE html>") && page.ends_with("</html>\n"));

    for (const char* name : {"<font color=\"purple\">config.htm<", "<font color=\"black\">foot.htm<", "<b>login.htm<"})
        EXPECT_TRUE(contains(server.read("tpldocs.htm"), name)) << name;

    // The line end put in front lets the first line be counted like the others. For "# a\n\nfoo *
    // x\n" that makes four line ends, less one, less one comment and one empty line, which leaves
    // one variable.
    const std::string list = "\n" + server.read("vars.txt");
    const int variables =
        count_of(list, "\n") - 1 - count_of(list, "\n#") - count_of(list, "\n*") - count_of(list, "\n\n");
    // The rows of the user's fields begin at "User Detail" and do not come from vars.txt, so the
    // count stops there.
    EXPECT_EQ(count_of(page.substr(0, page.find("User Detail")), "<tr><td"), variables) << "a line lacks its stars";
}

TEST(TemplateDocs, TemplatesAndVariablesAreListed) {
    test_server server;
    // The two removals below use relative paths, so the test must stop here if the directory could
    // not be changed.
    ASSERT_EQ(chdir(server.dir().c_str()), 0);
    std::filesystem::remove_all("tpl");
    std::filesystem::remove("docs/tplvars1.htm");
    server.write("tpl/a.htm", "# -- One.\n# -- Two.\n<html>\n# -- Too late, and included.\n");
    server.write("tpl/b.js", "# It is included.\n# Contains no visible text.\n");
    server.write("tpl/c.gif", "");
    server.write("tpl/set.htm/d.htm", "");
    // A line is split at its first two stars, so "Two * stars." stays whole, and a line without
    // stars makes no row.
    server.write("vars.txt", "# a * b * c\n\nfoo * x * A flag.\n*Links\nno stars\nout_ref * &cmd=out * Two * stars.\n");
    // A row needs a name and its help. The comment between those of f_hide does no harm, but the
    // "x" after lost_name parts it from its help, and no row is made.
    server.write("user_fields.eg",
                 "full_name_name Full name\nfull_name_help As in your_name.\n"
                 "f_hide_name Hide\n# note\nf_hide_help From lists.\nlost_name Lost\nx\nlost_help y\n");

    EXPECT_TRUE(contains(server.tool({"-tpldocs"}).output, "Created template docs in [tpldocs.htm]"));
    const std::string pages = server.read("tpldocs.htm");
    // Of the four entries only a.htm and b.js are counted: the picture and the directory named
    // set.htm are not. The remark in a.htm that follows <html> comes too late to describe the
    // page.
    for (const char* part :
         {"<font color=\"black\"><b>a.htm</b></font>", "<small>\nOne.\nTwo.\n\n</small>", "\"green\">b.js</font>",
          "<small>\n&nbsp;\n</small>", "There are 1 non visible pages<br>\nThere are 0 included pages<br>\n",
          "There are 1 normal pages<br>\n</body></html>\n"})
        EXPECT_TRUE(contains(pages, part)) << part << "\n" << pages;

    const std::string variables = server.read("docs/tplvars.htm");
    EXPECT_TRUE(variables.starts_with(variable_row("foo", "||ifdef||foo||...||endif||", "A flag.\n"))) << variables;
    for (const std::string& row : {variable_row("out_ref", "parlevo?tok=1_23_456789&cmd=out", "Two * stars.\n"),
                                   variable_row("user_full_name", "value", "Full name - As in your_name."),
                                   variable_row("user_f_hide", "||ifdef||user_f_hide||...", "Hide - From lists.")})
        EXPECT_TRUE(contains(variables, row)) << row;
    EXPECT_FALSE(contains(variables, "stars</font>") || contains(variables, "user_lost"));

    // With "rows" the frame of the page is left out, so that the output begins with a row and ends
    // with the counts.
    server.tool({"-tpldocs", "rows"});
    EXPECT_TRUE(server.read("tpldocs.htm").starts_with("<tr><td"));
    EXPECT_TRUE(server.read("tpldocs.htm").ends_with("normal pages<br>\n"));
}

}  // namespace
