#include <sys/stat.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "base/lib_path.h"
#include "core/ini_docs.h"
#include "support/data_dir.h"
#include "web/changes.h"
#include "web/lang.h"
#include "web/tpl.h"
#include "web/tpl_path.h"

namespace {

constexpr const char* history = "# d 9.9a a comment\n"
                                "d 2.9e 5 Jan 2004\r\n"
                                "2.9e s x Faster start\r\n"
                                "2.9e w F Parlevo no longer flickers\n"
                                "2.9e b n \n"
                                "2.9e too short\n"
                                "x 2.5a 4 Jan 2004\n"
                                "2.5a b n Sounds\n"
                                "d 2.4c 10 Jun 2003\n"
                                "2.4c s f Old fix\n"
                                "2.0b b n Before the history\n";

class Manual : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(chdir(site.path().c_str()), 0); }

    const data_dir site{"program_name Chatter\n"};
};

}  // namespace

TEST_F(Manual, TheSettingsReferenceHasARowForEachSetting) {
    ASSERT_TRUE(ini_make_docs());
    const std::string page = read_file("inidocs.htm");
    EXPECT_TRUE(contains(page, ":<br>\n<a href=\"#section_Com\">Common Settings</a> (8 settings)<br>\n"));
    EXPECT_TRUE(contains(page, "may not work)</a> (4 settings)<br>\n<table "));
    EXPECT_TRUE(contains(page, "  <tr>\n    <td>pull_pass</td>\n    <td>Text</td>\n    <td>&nbsp;</td>\n"
                               "    <td>&nbsp;</td>\n    <td><a name=\"i_pull_pass\">The password"));
    EXPECT_TRUE(contains(page, ".cgi<br> /usr"));
    EXPECT_EQ(count_of(page, "<td>"), 6 * std::ssize(ini_table()));
}

TEST_F(Manual, NewSettingsAreThoseAfterTheGivenVersion) {
    ASSERT_TRUE(ini_make_changes("2.9d"));
    EXPECT_TRUE(read_file("inichanges.htm").starts_with("<a href=\"configs.htm#i_path\">path</a>\n, <a href="));
    EXPECT_EQ(ini_make_changes2("2.9e", "2.9e"), "None\n");
    EXPECT_EQ(ini_make_changes2("2.0b", "2.9d"), "None\n");

    unlink("inichanges.htm");
    mkdir("inichanges.htm", 0700);
    EXPECT_FALSE(ini_make_changes("2.9d"));
}

TEST_F(Manual, EachReleaseGetsTheChangesSinceTheOneBefore) {
    write_file("changes.txt", history);
    ASSERT_TRUE(changes_do());
    const std::string page = read_file("changes.htm"),
                      cell = "</small></td><td ALIGN=\"LEFT\" VALIGN=\"TOP\"><small>\n";
    EXPECT_TRUE(page.starts_with("<!-- Version 2.9e -->\n"));
    EXPECT_EQ(page.substr(page.find(cell)),
              cell +
                  "Server / Web Browser:<br><ul>\n<li>Faster start</li>\n</ul>\n"
                  "Windows Client & Web Browser:<br><ul>\n<li>Sounds</li>\n</ul>\n&nbsp;" +
                  cell +
                  "Windows Client Only:<br><ul>\n<li>Parlevo no longer flickers</li>\n</ul>\n"
                  "&nbsp;</small></td></tr>\n<!-- End of Version 2.9e -->\n\n\n"
                  "<!-- Version 2.4c -->\n<tr><td ALIGN=\"LEFT\" VALIGN=\"TOP\"><small><b>2.4c<br>10 Jun 2003</b><br>\n"
                  "New Settings:<br>\n\nNone\n" +
                  cell + "&nbsp;" + cell +
                  "Server / Web Browser:<br><ul>\n<li>Old fix</li>\n</ul>\n"
                  "&nbsp;</small></td></tr>\n<!-- End of Version 2.4c -->\n\n\n");
}

TEST_F(Manual, TheHelpPageShowsTheClientsChangesTranslatedAndUnderTheSitesName) {
    write_file("changes.txt", history);
    write_file("help/changes.htm", read_file(source_path("data/help/changes.htm")));
    write_file("lang/Test.txt",
               "H:||program_name|| no longer flickers\n:||program_name|| flackert nicht\nS:None\n:Nichts\n");
    lang_init_do("Test");
    std::string phrases;
    changes_lang_do([&](const std::string& text) { phrases += text + ";"; });
    EXPECT_EQ(phrases, "||program_name|| no longer flickers;Sounds;Before the history;");

    tpl_init();
    file_set_is_help(true);
    changes_cb_begin();
    tpl_set_callback1(changes_cb1);
    tpl_set_callback2(changes_cb2);
    tpl_set_callback3(changes_cb3);
    const std::string page = tpl_show_text("changes.htm");
    EXPECT_TRUE(contains(page, "Version 2.9e</strong> <span class=\"quiet\">Mon, Jan 5 2004</span></p>\n"
                               "<h2>New</h2>\n<ul>\n<li>Nichts</li>\n</ul>\n"
                               "<h2>Fixed</h2>\n<ul>\n<li>Chatter flackert nicht</li>\n</ul>\n"))
        << page;
    EXPECT_EQ(count_of(page, "<section"), 3);
    EXPECT_FALSE(contains(page, "2.4c"));
}

TEST_F(Manual, QuestionsAreListedAndThenAnswered) {
    write_file("misc.txt", "Hello\r\nQ: dropped\nWhy?\nQ: still the question\na:\nSo.\n\nq:\nHow?\nA:\nThus.");
    EXPECT_FALSE(docs_create_misc());
    mkdir("docs", 0700);
    ASSERT_TRUE(docs_create_misc());
    const std::string page = read_file("docs/misc.htm");
    EXPECT_EQ(
        page.substr(page.find("<ol>")),
        "<ol>\n\nHello\n<li>\n<a href=\"#q1\">\nWhy?\nQ: still the question\n</a>\n</li>\n"
        "<li>\n<a href=\"#q2\">\nHow?\n</a>\n</li>\n"
        "</ol><ol>\nHello\n<li>\n<a name=\"q1\">\n<font color='purple'>\nWhy?\nQ: still the question\n</a>\n</font>\n"
        "So.\n\n<br><br>\n</li>\n"
        "<li>\n<a name=\"q2\">\n<font color='purple'>\nHow?\n</a>\n</font>\nThus.\n</ol>\n");
}
