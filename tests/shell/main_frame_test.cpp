// The frame, its poll and the start page, as the server sends them. What a browser makes of them is in browser/.
#include "shell/main_frame.h"

#include <gtest/gtest.h>

#include "support/test_user.h"
#include "web/page_vars.h"

namespace {

// Gives the tests a server and two users who belong to it. The server is declared first because
// the users are built with it.
class MainFrame : public testing::Test {
protected:
    // Called by the tests and not by the constructor, so that they can write templates and
    // language files first. ann joins before bob, which makes them users 1 and 2. A failed
    // assertion here leaves only this function, not the test.
    void start() {
        ASSERT_TRUE(server.start());
        ASSERT_TRUE(ann.join() && bob.join());
    }
    // The fields are appended to the query as they are, so they must begin with an ampersand.
    static std::string poll(test_user& user, const std::string& fields = "") {
        return user.get("cmd=r_popup_sub" + fields).body;
    }
    void write_to(const test_user& user) { server.command("send_message(" + std::to_string(user.uid) + ",Hello)"); }

    test_server server{"languages English,Test"};
    test_user ann{server, "ann"}, bob{server, "bob"};
};

TEST_F(MainFrame, ThePollThatIsKeptForAllHoldsNothingOfItsFirstCaller) {
    server.write("lang/Test.txt", "W:Quiet\n:Ruhig\n");
    // Shows values that belong to one caller, which must come out empty in the shared page, and a
    // unique_count that tells one making of the page from the next.
    server.write("tpl/popup_sub.htm",
                 "$$Quiet$$ ||tok||||js_ref||||user_display||||is_message||||u_dot_top|| ||unique_count||");
    start();
    // The first caller also tries to put a value of her own into the page that is then kept for
    // the others.
    const std::string kept = poll(ann, "&tpl_set_is_message=true");
    EXPECT_TRUE(kept.starts_with("Quiet .top ")) << kept;
    // Equal to the last character, unique_count included, so bob got the kept page and not a new
    // one that looks alike.
    EXPECT_EQ(poll(bob), kept);

    test_user cid(server, "cid");
    ASSERT_TRUE(cid.create() && cid.login());
    cid.send("r_setuser", {{"uid", std::to_string(cid.uid)}, {"language", "Test"}});
    EXPECT_TRUE(poll(cid).starts_with("Ruhig ")) << cid.last.body;

    // A frame with an override of its own needs its own poll, and ann's kept page must not change
    // through it.
    bob.get("cmd=cmd_main_frame&override_dot_top=.parent");
    EXPECT_TRUE(contains(poll(bob), ".parent "));
    EXPECT_EQ(poll(ann), kept);
    ASSERT_TRUE(server.reload());
    // The template is the same as before, so a different text means that the reload dropped the
    // kept page.
    EXPECT_NE(poll(ann), kept);
}

TEST_F(MainFrame, NewsOfFriendsAreToldOnceAndMessagesUntilTheyAreRead) {
    start();
    // The poll without news is the measure for the rest of the test: equal to it means nothing to
    // tell.
    const std::string quiet = poll(ann);
    ann.send("u_friends_add", {{"user", "bob"}});
    EXPECT_TRUE(contains(poll(ann), "data-friends"));
    EXPECT_EQ(poll(ann), quiet);

    write_to(ann);
    // Two rounds, because asking must not use up the news of a message; opening it does.
    for (int round = 0; round < 2; round++)
        EXPECT_TRUE(contains(poll(ann), "data-unread=\"1\" data-last-message=\"1\""));
    EXPECT_EQ(poll(bob), quiet);
    ann.get("cmd=show_msg&mid=1");
    EXPECT_EQ(poll(ann), quiet);
}

TEST_F(MainFrame, ItsChoicesOutlastAReloadAndARestartUnlessTheyCouldRunAsAScript) {
    server.write("tpl/choices.htm", "||hide_menu_and_friends|| ||u_window_top|| ||u_top|| ||u_is_main_window||");
    start();
    ann.send("cmd_main_frame", {{"hide_menu_and_friends", "1"},
                                {"override_dot_top", ".parent"},
                                {"override_main_name", "help_desk"},
                                {"override_check_main_window", "window.name==top.name"},
                                {"window_title", "</title>"}});
    EXPECT_TRUE(contains(ann.last.body, "<title>&lt;/title&gt;</title>"));
    EXPECT_FALSE(contains(ann.last.body, "class=\"menu\""));
    // Follows the address that the frame gives for itself, as a browser's reload would. If the
    // page lacks it, an empty address is visited.
    ann.visit(match_of(ann.last.body, "data-self=\"([^\"]+)\"").value_or(""));
    server.stop();
    ASSERT_TRUE(server.start());
    // The page comes without a new login or frame, so both the session and its choices were
    // carried over the restart.
    EXPECT_EQ(ann.get("cmd_show=choices.htm").body, "true window.parent \"help_desk\" window.name==top.name");

    ann.send("cmd_main_frame", {{"override_dot_top", ";alert(1)"},
                                {"override_main_name", "x\"onclick=\"y"},
                                {"override_check_main_window", "alert`1`"},
                                {"after_logout_page", "javascript:alert(1)"}});
    // Each refused value gives way to its default. The first place is empty because this frame was
    // not asked to hide the menu.
    EXPECT_EQ(ann.get("cmd_show=choices.htm").body, " window.top \"_top\" window==window.top");
    EXPECT_FALSE(contains(ann.get("cmd_logout=Logout").body + ann.last.head, "alert"));
}

TEST_F(MainFrame, TheStartPageShowsNewMessagesOnceAndThenThePageThatHeHadLast) {
    server.write("tpl/main.htm", "overview ||waiting||");
    server.write("tpl/messages.htm", "messages");
    start();
    const auto start_page = [&] { return ann.get("cmd=cmd_main_window").body; };
    EXPECT_EQ(ann.get("cmd=cmd_list_groups").body, "overview ");
    EXPECT_EQ(start_page(), "overview ");
    write_to(ann);
    EXPECT_EQ(start_page(), "messages");
    // No message is new any more; the messages page comes again because it was the last page
    // shown. Visiting the overview below makes that the last one.
    EXPECT_EQ(start_page(), "messages");
    EXPECT_EQ(ann.get("cmd=cmd_list_groups").body, "overview true");
    EXPECT_EQ(start_page(), "overview true");
}

TEST_F(MainFrame, WhoMustSetUpHisAccountFindsItFirstUntilHeHasSavedIt) {
    server.set("must_setup true\nauthent_process " + auth_program(server.dir()));
    ASSERT_TRUE(server.start());
    ann.password = "pondfox";
    // Logs in anew and follows the address of the frame's inner page, so each call sees what a
    // user sees first.
    const auto first_page = [&] {
        EXPECT_TRUE(ann.login());
        return ann.visit(match_of(ann.last.body, "<iframe .* src=\"([^\"]+)\"").value_or("")).body;
    };
    // Twice, because having seen the form must not count as having saved it.
    for (int round = 0; round < 2; round++) EXPECT_TRUE(contains(first_page(), "Please check your details"));
    ann.send("r_setuser", {{"uid", std::to_string(ann.uid)}, {"email", "ann@a.example"}});
    EXPECT_TRUE(contains(first_page(), "<title>Overview"));
}

TEST_F(MainFrame, TheDesktopClientGetsItsStartDataAsLines) {
    start();
    test_user client(server, "cid", desktop_client);
    ASSERT_TRUE(client.join());
    client.send("u_friends_add", {{"user", "bob"}});
    const std::string lines = client.send("cmd_list_groups").body;
    // The client joins after ann and bob, hence user id 3.
    EXPECT_TRUE(lines.starts_with("result success\r\nmy_hid 1\r\nmy_uid 3\r\n")) << lines;
    EXPECT_TRUE(contains(lines, "\r\nfriend 1:2:2:")) << lines;
    EXPECT_TRUE(contains(ann.get("cmd=r_popup_sub").body, "data-seconds=\"5\""));
}

TEST(WindowNames, HoldOnlyLettersAndDigitsAndAreNoneOfTheFrames) {
    // The blank and the hyphen each become an x.
    EXPECT_EQ(cmd_winname("a b-c"), "axbxc");
    // A clash with a frame's name is solved by an underscore. Replaced characters cannot bring one
    // in, so main_frame turns into mainxframe below.
    EXPECT_EQ(cmd_winname("menu"), "menu_");
    EXPECT_EQ(cmd_winname("main_frame"), "mainxframe");
}

}  // namespace
