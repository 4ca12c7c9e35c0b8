/*
 * Checks the built-in help: marking and counting search words, choosing pages by path, caching
 * rendered pages and the links between them. The word functions are called directly, while the
 * other tests ask a real server over HTTP. Each test gets its own server directory, prepares files
 * and settings in it first, and then starts the server. Answers are judged by pieces of their
 * HTML, which a helper cuts out with regular expressions.
 */
#include <filesystem>

#include <gtest/gtest.h>

#include "admin/help_search.h"
#include "support/test_user.h"

namespace fs = std::filesystem;

namespace {

// What fits the expression directly behind each `before`.
std::vector<std::string> all_matches(const std::string& text, const std::string& before,
                                     const std::string& expression) {
    std::vector<std::string> found;
    // The search goes on one character after the last hit, so overlapping places count too. The
    // expression is anchored and sees at most 100 characters, so a longer match would come back
    // cut off.
    for (size_t at = text.find(before); at != text.npos; at = text.find(before, at + 1))
        if (const auto match = match_of(text.substr(at + before.size(), 100), "\\`(" + expression + ")"))
            found.push_back(*match);
    return found;
}

class Help : public testing::Test {
protected:
    std::string page(const std::string& name) const { return server.get("/help/" + name).body; }

    // Not started here, because tests put their pages and settings in place before they call
    // start().
    test_server server{"languages English,Deutsch(German)\ntpl_sets Standard,Blue\nsupport_email a@b.example\n"};
};

}  // namespace

TEST(HelpSearch, WordsHitOutsideTagsInAnyCaseAndAlsoWithinLongerOnes) {
    const struct {
        const char *html, *search, *marked;
    } cases[] = {
        {"<p class=\"room\">Room, bedrooms</p>", "room", "<p class=\"room\">[Room], bed[room]s</p>"},
        {"a chat room, a chat", "'chat room' chat", "a [chat room], a [chat]"},
        {"1 2 3 4 5 6 7 8 9 x y", "9 8 7 6 5 4 3 2 0 x y", "1 [2] [3] [4] [5] [6] [7] [8] [9] [x] y"},
        {"<title>Mail</title>mail", "mail", "<title>Mail</title>[mail]"},
        {"R&amp;D & amp <b>a</b>", "amp > a</b", "R&amp;D & [amp] <b>a</b>"},
        {"text <cut", "cut \"\"", "text <cut"},
    };
    // In the row of digits, ten search words are used: 9 down to 2, then 0, which the text lacks,
    // then x. The eleventh, y, stays unmarked. A quoted phrase is one word, an entity such as
    // &amp; is never marked inside, and an unclosed tag counts as a tag to the end of the text.
    for (const auto& each : cases)
        EXPECT_EQ(cmd_highlight(each.html, help_search_words(each.search), "[", "]"), each.marked);
    // A hit in the title counts for the ranking, although the highlighter leaves the title alone.
    EXPECT_EQ(cmd_html_file_search("<title>Mail</title>mail", help_search_words("mail")), 2);
}

TEST_F(Help, ASearchListsPagesByHitsAndLeadsToThemHighlighted) {
    server.write("help/few.htm", "<title>Few</title>A zebra");
    server.write("help/many.htm", "<title>Many</title><i>Zebras</i> and a zebra");
    server.write("help/top.htm", "<input value=\"||search||\">");
    server.write("help/x.htm", "||ifndef||results||zebra in a part||endif||");
    // Removes the shipped pages from the server's copy, or their own hits could join the list. The
    // search page and its head are still needed, and the other two names were written above.
    for (const auto& file : fs::directory_iterator(source_path("data/help")))
        if (const std::string name = file.path().filename();
            name != "search.htm" && name != "head.htm" && name != "top.htm" && name != "x.htm")
            fs::remove(server.path("help/" + name));
    ASSERT_TRUE(server.start());

    // Decoded, the search is zebra and a quoted phrase that would close the attribute in top.htm
    // and open a tag, so it has to come back encoded.
    const std::string found = page("search.htm?search=zebra+%22%3E%3Cscript%3E%22&x=\"><script>");
    EXPECT_EQ(all_matches(found, "<a href=\"", "[a-z]+"), (std::vector<std::string>{"many", "few"}));
    EXPECT_TRUE(contains(found, ">Many<small>Found 2 times"));
    EXPECT_FALSE(contains(found, "\"><script>"));
    // Follows the link just as the result page gives it, since the link has to carry the search
    // words for the marking.
    EXPECT_EQ(page(match_of(found, "href=\"(many[^\"]*)\"").value()),
              "<title>Many</title><i><mark>Zebra</mark>s</i> and a <mark>zebra</mark>");
}

TEST_F(Help, ThePathChoosesLanguageAndSetAndNamesOnlyPagesOfTheHelp) {
    server.write("help/Deutsch(German)/start.htm", "Hallo ||current_template||");
    server.write("help/Deutsch(German)/only.htm", "Nur hier");
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(contains(page("?tpl_set_search=mine&v1=2.9e"), "<a href=\"mailto:a@b.example\">"));
    // A parameter of the request before must not have stayed behind in the cached page.
    EXPECT_FALSE(contains(page(""), "mine"));
    EXPECT_EQ(page("Deutsch(German)/start.htm"), "Hallo Standard");
    EXPECT_EQ(page("Deutsch(German)/Blue/start.htm"), "Hallo Blue");
    EXPECT_TRUE(contains(page("English/Blue/"), "blue.css"));
    EXPECT_TRUE(contains(server.get("/?template=Blue").body, "blue.css"));
    // The German only.htm exists on disk but has no counterpart in the main help, so it is refused
    // like a path into the cache. The last name decodes to a tag, which the answer may not repeat
    // as one.
    for (const char* name : {"x", "Deutsch(German)/only.htm", "a/b/cache/English/Standard/start.htm", "%3Cb%3E.htm"})
        EXPECT_TRUE(contains(page(name), "The help has no page") && !contains(page(name), "<b>")) << name;
}

TEST_F(Help, TheCacheFollowsTheSettingsAlsoOverARestartUnlessItIsToBeKept) {
    const auto restart_with = [&](const char* settings) {
        server.stop();
        server.set(settings);
        fs::remove(server.path("work/vars.dat"));  // or a change within the second of the last one is not noticed
        return server.start();
    };
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(contains(page(""), "a@b.example"));
    ASSERT_TRUE(restart_with("support_email c@d.example\n"));
    // This run ends without a page being asked for, so the next start finds unchanged settings but
    // still has to drop the pages from before.
    server.stop();  // before anybody has asked
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(contains(page(""), "c@d.example"));
    ASSERT_TRUE(restart_with("support_email e@f.example\ndont_build_help true\n"));
    EXPECT_TRUE(contains(page(""), "c@d.example"));
}

TEST_F(Help, EveryShippedPageIsCompleteAndEveryLinkToOneLeadsSomewhere) {
    server.set("smtp_host 127.0.0.1:1\npull_host 127.0.0.1\n");
    ASSERT_TRUE(server.start());
    std::vector<std::string> linked = {"winabout.htm"};
    for (const auto& file : fs::directory_iterator(source_path("data/help"))) {
        const std::string html = page(file.path().filename());
        EXPECT_FALSE(html.empty() || contains(html, "||") || contains(html, "Unable to read")) << file;
        // Reads the source and not the rendered page, so links inside template conditions are
        // found as well.
        for (const std::string& name : all_matches(read_file(file.path()), "href=\"", "[a-z_]+\\.htm"))
            linked.push_back(name);
    }
    for (const char* tree : {"src", "data/tpl"})
        for (const auto& file : fs::recursive_directory_iterator(source_path(tree)))
            for (const char* before : {"\"help_location\", \"", "||cur_help_dir||/"})
                if (file.is_regular_file())
                    for (const std::string& name : all_matches(read_file(file.path()), before, "[a-z_]+\\.htm"))
                        linked.push_back(name);
    // Without a lower limit, a changed spelling in the sources would leave the list almost empty
    // and the loop below would pass unnoticed.
    EXPECT_GT(linked.size(), 25u);
    for (const std::string& name : linked) EXPECT_TRUE(server.exists("help/" + name)) << name;
    EXPECT_FALSE(contains(server.read("log/error.log"), ".htm"));

    EXPECT_TRUE(contains(page("smileys.htm"), "<code>:-)</code>"));
    EXPECT_GT(count_of(page("preferences.htm"), "<dt>"), 20);
    EXPECT_TRUE(contains(page("changes.htm"), "<li>"));
}

TEST_F(Help, TheCommandThatItGivesForScriptsSendsAMessage) {
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(server.start() && ann.create() && bob.join());
    EXPECT_TRUE(contains(page("im.htm"), "-d auth_user=NAME -d auth_pass=PASSWORD -d cmd=u_send_message -d to=bob"));
    // Sends the same fields as the command on the page, with real values for the placeholders.
    server.post({{"auth_user", "ann"},
                 {"auth_pass", ann.password},
                 {"cmd", "u_send_message"},
                 {"to", "bob"},
                 {"message", "Done!"}});
    EXPECT_TRUE(contains(bob.get("cmd=read_old_messages").body, "Done!"));
}
