// The variables that every page has, and what a user's record notes of his last contact.
#include "web/page_vars.h"

#include "request_site.h"
#include "shell/site_vars.h"
#include "support/test_user.h"
#include "web/client_language.h"

namespace {

// A template of its own for each text, since the server keeps those it has read.
std::string page_of(const test_server& server, const std::string& text) {
    // The name is derived from the text, so the same text gives the same file again and a
    // different text does not meet a cached template. The file goes into both trees, so that a
    // page is found whether the server answers a browser or a client. The result is a query field,
    // ready to stand after "?" or "&".
    const std::string name = std::to_string(std::hash<std::string>()(text)) + ".htm";
    for (const std::string tree : {"tpl/", "tplzk/"}) server.write(tree + name, text);
    return "cmd_show=" + name;
}

// English and Deutsch have their tags without any file, Svenska gets "sv" from the tag line in its
// .dat file, and Elvish has neither, so its page must show a plain html element rather than an
// empty or invented lang.
TEST(PageVariables, EveryPageNamesItsLanguageForTheBrowser) {
    test_server server("languages English,Deutsch(German),Svenska,Elvish");
    server.write("lang/Svenska.dat", "tag sv\n");
    ASSERT_TRUE(server.start());
    for (const auto& [language, start] : {std::pair("English", "<html lang=\"en\">"),
                                          {"Deutsch", "<html lang=\"de\">"},
                                          {"Svenska", "<html lang=\"sv\">"},
                                          {"Elvish", "<html>"}})
        EXPECT_TRUE(contains(server.get(std::string("/parlevo?cmd=ping&lang=") + language).body, start)) << language;
}

// The file limit on the page follows the smaller of the two settings: 20 MB is configured for
// files, but max_tcp_data_size is 5100 KB, and the page says 5,002 KB.
TEST(PageVariables, TellOfTheSiteTheLanguageAndTheBrowser) {
    test_server server("languages English,Deutsch(German)\nmax_file_size 20 MB\nmax_tcp_data_size 5100 KB\n"
                       "brand_image /img/none.png");
    ASSERT_TRUE(server.start());
    const auto shown = [&](const std::string& text, const std::string& fields = "", const std::string& headers = "") {
        return server.get("/parlevo?" + page_of(server, text) + fields, headers).body;
    };

    // A variable that is false shows as nothing, not as "false": between "true" and the comma only
    // the blank remains for isslave.
    EXPECT_EQ(shown("||action|| ||host|| ||local_only|| ||isslave||, ||brand_image_checksum|| ||max_file_size||"),
              "/parlevo test.example true , 0 5,002 KB");
    // The define in the page sets n for the rest of the same page, and the comma_ prefix groups
    // its digits. Deutsch groups with dots, which also reaches max_file_size: 5,002 becomes 5.002.
    EXPECT_EQ(shown("||define||n||1234567||||max_file_size||, ||comma_n||", "&lang=Deutsch"), "5.002 KB, 1.234.567");
    EXPECT_EQ(shown("||self_ref|| ||self_https_ref||"), "http://test.example:" + std::to_string(server.port) +
                                                            " https://test.example:" + std::to_string(server.ssl_port));
    EXPECT_TRUE(shown("||cur_img_dir||", "&lang=Deutsch").starts_with("/img/Deutsch(German)/"));
    EXPECT_EQ(shown("||from_ip|| ||isns4+|| ||islinux|| ||ismsie||.", "", "User-Agent: Mozilla/5.0 (X11; Linux)\r\n"),
              "127.0.0.1 true true .");
    // No user is logged in here, so the token, the base link and the admin flag have to come out
    // empty.
    EXPECT_EQ(shown("||tok||||base_ref||||admin||"), "");

    EXPECT_FALSE(contains(server.get("/parlevo?cmd=ping").body, "<style")) << "default settings leave the look alone";
    // The text color would close the style element early, so it must be left out, while the valid
    // color and the image beside it still count. The image's bare name gets /img/ in front.
    server.set("web_list_background_color teal\nweb_text_color red}</style>\nweb_background_image paper.png");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(contains(server.get("/parlevo?cmd=ping").body,
                         "<style>:root {--accent:teal;--page-image:url(/img/paper.png);}</style>"));
}

TEST(PageVariables, GiveASessionItsLinksAndRights) {
    test_server server("admin_from 127.0.0.1");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.join() && bob.join());

    const std::string rights =
        page_of(server, "||admin||,||root2||,||is_administrator||,||is_local_user||,||is_online||");
    EXPECT_EQ(ann.get(rights).body, "true,,true,true,true");
    EXPECT_EQ(bob.get(rights + "&tpl_set_admin=true").body, ",,,true,true");
    ann.address = "127.0.0.9";
    EXPECT_EQ(ann.get(rights).body, ",true,true,true,true");

    // The page prints its token, a blank and then the link. The text is cut at the first blank,
    // and the token is replaced by T inside the link, so the expected links do not depend on the
    // token of the moment.
    const auto link = [&](const std::string& name, const std::string& fields = "") {
        const std::string text = bob.get(page_of(server, "||tok|| ||" + name + "||") + fields).body;
        const size_t blank = text.find(' ');
        return tpl_do_replace(text.substr(blank + 1), text.substr(0, blank), "T");
    };
    EXPECT_EQ(link("logout_ref"), "/parlevo?tok=T&cmd_logout=Logout");
    EXPECT_EQ(link("popup_ref"), "/parlevo?cmd=r_popup_sub&tok=T");
    // This link carries the token held in bob.token, not the one the page shows as ||tok||, so the
    // replacement by T does not touch it.
    EXPECT_EQ(link("js_ref"), "/parlevo?tok=" + bob.token + "&cmd_get_js=");
    // The field is decoded once, which turns %2541 into %41, and that must stay as it is and not
    // become "A". The quote, the angle brackets, the blank and the apostrophe are encoded again,
    // so they cannot end the attribute that holds the link.
    EXPECT_EQ(link("after_login_ref", "&after_login_page=cmd%3Dx%26q%3D%2541%22%3E%3Cb+'"),
              "/parlevo?tok=T&cmd=x&q=%41%22%3E%3Cb%20%27");
}

TEST(PageVariables, AreThoseOfTheUserWhoAsksAndOfNobodyAfterHim) {
    test_server server("languages English,Test\ntpl_sets Standard,Blue\nadmin_from 127.0.0.1\nsmtp_pass sesame");
    server.write("lang/Test.txt", "W:Hello\n:Hallo\n");
    server.write("tpl/Blue/define.txt", "color=blue\n");
    // Six values, separated by commas, so an empty one still keeps its place. The user's password
    // must be empty even for the user himself.
    const std::string page = page_of(server, "$$Hello$$,||u_color||,||user_email||,||user_pass||,"
                                             "||pref_value_page_size||,||ini_smtp_pass||");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.create() && ann.login({{"lang", "Test"}, {"template", "Blue"}}) && bob.join());
    ann.send("r_setuser", {{"uid", "1"}, {"email", "a@a.example"}, {"set_user_pref_page_size", "7"}});
    bob.send("r_setuser", {{"uid", "2"}, {"email", "b@b.example"}});

    // All three requests below share one connection and send the cookies of both users, so only
    // the tok field tells them apart. Anything left over from Ann's request would show in the next
    // two.
    connection proxy = connection::to(server.port);
    const std::string hers = ann.site_cookie("TOKEN_1"), his = bob.site_cookie("TOKEN_2");
    const std::string cookies =
        "Cookie: " + hers + "=" + ann.cookies[hers] + "; " + his + "=" + bob.cookies[his] + "\r\n";
    const auto shown = [&](const std::string& fields) {
        proxy.send(get_request("/?" + page + fields, "Connection: keep-alive\r\n" + cookies));
        return read_reply(proxy).body;
    };
    EXPECT_EQ(shown("&tok=" + ann.token), "Hallo,blue,a@a.example,,7,sesame");
    // Without a token nobody is logged in, whatever the cookies hold, and no trace of Ann's
    // language, template set or values may remain.
    EXPECT_EQ(shown(""), "Hello,,,,,");
    // Bob's own record holds against the language and template fields in the address, and 20 is
    // the page size of a user who has set none.
    EXPECT_EQ(shown("&lang=Test&template=Blue&tok=" + bob.token), "Hello,,b@b.example,,20,");

    // Her record wins over her cookies, and corrects them.
    ann.address = "127.0.0.9";
    ann.cookies["LANG"] = "English";
    ann.cookies["TEMPLATE"] = "Standard";
    EXPECT_EQ(ann.get(page).body, "Hallo,blue,a@a.example,,7,");
    EXPECT_EQ(ann.cookies["LANG"] + " " + ann.cookies["TEMPLATE"], "Test Blue");
}

TEST(LastContact, IsLoggedAtEveryLoginAndSavedOnlyWhenItChanges) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob", "2.0c");
    ASSERT_TRUE(ann.join() && bob.create() && bob.login({{"system_info", "Windows NT;5.0"}}));
    // The file is read while the server still runs, so the record must have been saved by the
    // logins and not at shutdown.
    EXPECT_TRUE(contains(server.read("users.dat"), "|8=20030105|")) << server.read("users.dat");
    EXPECT_TRUE(match_of(
        server.read("log/users.log"),
        "User .* \\(bob.*\\) logged in \\(not using SSL\\) using .*2\\.0c.* \\(Windows NT;5.0\\) from 127.0.0.1$"));

    // The update number is part of the page, so comparing whole pages also shows that a second
    // request from the same address has not counted as another update.
    const std::string record = page_of(server, "||user_last_ip|| ||user_last_used|| ||user_update_num||");
    const std::string before = ann.get(record).body;
    EXPECT_TRUE(before.starts_with("127.0.0.1 ")) << before;
    EXPECT_EQ(ann.get(record).body, before);

    ann.address = "127.0.0.9";
    const std::string after = ann.get(record).body;
    EXPECT_TRUE(after.starts_with("127.0.0.9 ")) << after;
    EXPECT_EQ(ann.get(record).body, after);
    // Two requests came from the new address, but only the first one changed anything, so there is
    // one entry.
    EXPECT_EQ(count_of(server.read("log/actions.log"), "changed ip from 127.0.0.1 to 127.0.0.9"), 1);
}

using PagePieces = request_site;

TEST_F(PagePieces, DateListsMarkTheChosenDayAndReachTomorrow) {
    // Tomorrow's year and not today's: on the last day of December the list already has to include
    // the next year. Starting at year - 1, it then holds exactly two entries.
    const int year = lib_get_tomorrow().year;
    // Day 31 and month 2 do not form a date together, yet each list marks its own value. The day
    // list runs to 31 whatever the month is.
    cmd_set_date_options("from", 31, 2, year - 1, year - 1);
    EXPECT_TRUE(tpl_get("from_day_options")
                    .ends_with("<option  value=\"30\">30</option><option selected value=\"31\">31</option>"));
    EXPECT_TRUE(contains(tpl_get("from_mon_options"), "<option selected value=\"2\">Feb</option>"));
    EXPECT_EQ(count_of(tpl_get("from_year_options"), "<option"), 2);

    // A first year this far back must not yield an entry for each year since, hence the limit on
    // the size of the text.
    cmd_set_date_options("from", 0, 0, 0, -2'000'000'000);
    EXPECT_LT(tpl_get("from_year_options").size(), 5000u);
}

TEST_F(PagePieces, OnlyAClientThatKnowsOfLanguagesIsToldOfThem) {
    load_test_language("C:Hello\n:Hallo\n");
    // A request without a version, or with 1.2a, gets nothing. With 2.0a the client gets the texts
    // and then the name of the language, but only the name if it sends lang_Test=1.
    const auto told = [](const std::string& fields) { return body_of(answer_of(cmd_maybe_language_data, fields)); };
    EXPECT_EQ(told("&lang=Test"), "");
    EXPECT_EQ(told("&lang=Test&v1=1.2a"), "");
    EXPECT_EQ(told("&lang=Test&v1=2.0a&lang_Test=1"), "cur_language Test\r\n");
    EXPECT_TRUE(told("&lang=Test&v1=2.0a").ends_with("xlt Hello:Hallo\r\ncur_language Test\r\n"));
}

}  // namespace
