/*
 * Checks how adverts are chosen, shown and counted. The first test loads lists without a server
 * and draws many times, so that the weights show up as frequencies. The others run a server with a
 * list and a picture, follow adverts as a browser or client would, and then read the counts from
 * the usage file or from a page of the site. A picture on this server counts when it is fetched,
 * while a page or a picture from elsewhere counts when the advert is put on the page.
 */
#include "admin/advert.h"

#include <gtest/gtest.h>

#include "base/lib_text.h"
#include "support/data_dir.h"
#include "support/test_user.h"

namespace {

// How often each id is chosen; 0 stands for none.
std::map<int, int> choices(const std::string& list, bool client) {
    // The list is written to the data directory that the calling test has set up and then read
    // anew, so choices can be called several times with different lists.
    write_file(file_ad("ads.txt"), list);
    ad_reload();
    std::map<int, int> counts;
    for (int draw = 0; draw < 4000; draw++) {
        const advert* ad = ad_choose_random(client);
        counts[ad ? ad->id : 0]++;
    }
    return counts;
}

class Adverts : public testing::Test {
protected:
    // Writes the list before the server starts. A failed ASSERT here leaves just this function,
    // and the test that called it goes on.
    void start(const std::string& list) {
        server.write("ads/ads.txt", list);
        server.write("ads/a.gif", "GIF89a");
        ASSERT_TRUE(server.start() && ann.join());
    }
    // Skips the id and the name in the usage file and returns the rest of the line: shows, clicks
    // and percentage. An advert without a line gives an empty string.
    std::string counts(int id) const {
        return match_of(server.read("ads/usage.txt"), "^" + std::to_string(id) + " +[^ ]+ +(.*)$").value_or("");
    }

    // Has to stand before ann, who is built with a reference to it; members are constructed in the
    // order of their declaration.
    test_server server;
    test_user ann{server, "ann"};
};

}  // namespace

TEST(AdvertChoice, FollowsTheWeightsAndGivesTheClientOnlyOurPictures) {
    const data_dir site;
    const std::string list =
        "#9 a.gif 1 1 9 l Comment\n1 a.gif 1 1 0 l Never\n2\tb.gif 1 1 3 l Often\n"
        "3 HTTP://x/c.gif 1 1 1 l Elsewhere\n4 d.gif 1 1 9 no-message\n5 e.gif 1 1 -9 l Negative\n";
    // The comment line, weight 0, the line without a message and the negative weight all drop out.
    // That leaves weights 3 and 1, so 4000 draws should give about 3000 and 1000.
    std::map<int, int> counts = choices(list, false);
    EXPECT_EQ(counts.size(), 2u);
    // The spread of such a count is about 27, so a margin of 200 does not fail by chance.
    EXPECT_NEAR(counts[2], 3000, 200);
    EXPECT_NEAR(counts[3], 1000, 200);
    EXPECT_EQ(choices(list, true)[2], 4000);
    // Neither a page nor a picture from elsewhere is for the client, so nothing is left to choose.
    // The two weights together would also exceed the largest int, 2147483647.
    EXPECT_EQ(choices("1 p.htm 1 1 2000000000 l Page\n2 https://x/a.gif 1 1 2000000000 l Far\n", true)[0], 4000);

    std::string many;
    // The one advert with a weight stands at place 1001. That it is not chosen shows that the list
    // is read up to a limit.
    for (int id = 1; id <= 1001; id++) many += std::to_string(id) + (id > 1000 ? " a 1 1 1 l M\n" : " a 1 1 0 l M\n");
    EXPECT_EQ(choices(many, false)[0], 4000);
}

TEST_F(Adverts, ShowsAndClicksAreCountedAndOutliveARestart) {
    start("0 z.gif 1 1 0 http://z/ Zero\n1 a.gif 10 10 1 http://x/?a&b Hello \"you\"\n");
    EXPECT_EQ(server.get("/ads/a.gif").body, "GIF89a");
    EXPECT_EQ(server.get("/ads/ads.txt").body, "Invalid advert file (ads.txt)\n");
    EXPECT_TRUE(contains(server.get("/parlevo?ad_show=1").body, "Showed ad 1"));
    EXPECT_TRUE(contains(server.get("/parlevo?cmd=cmd_show_ad_href&id=1").body, "url=http://x/?a&amp;b\""));
    EXPECT_TRUE(contains(server.get("/parlevo?cmd=cmd_show_ad_href&id=7").body, "Invalid advertisement link (7)"));
    // Two shows, from fetching the picture and from ad_show, and one click make 50 percent. The
    // unknown id 7 adds nothing.
    EXPECT_EQ(counts(1), "2          1          50.0000%");

    server.stop();
    ASSERT_TRUE(server.start() && server.reload());
    server.get("/ads/a.gif");
    // One more fetch after the restart gives three shows with the old click, or 33.3333 percent,
    // so the counts were read back. An advert without shows is listed with 100 percent.
    EXPECT_EQ(server.read("ads/usage.txt"), "#ID   Advert Name               ShowCount  ClickCount Percent\n"
                                            "0     z.gif                     0          0          100.0000%\n"
                                            "1     a.gif                     3          1          33.3333%\n"
                                            "      Total                     3          1          33.3333%\n");
}

TEST_F(Adverts, AUserIsCreditedWithWhatHeSeesAndClicksUnlessTheSiteSaysNo) {
    start("1 a.gif 10 20 1 http://x/ Hello\n");
    server.write("pages/ads.htm", "||user_ads_seen|| ||user_ads_clicked||");
    // Takes the link out of a new advert, follows it, and then reads the user's own two counters
    // from a page that has them as placeholders.
    const auto sees_and_clicks = [&] {
        const std::string link = match_of(ann.get("cmd=cmd_new_ad").body, "href=\"([^\"]+)\"").value();
        EXPECT_TRUE(contains(ann.visit(link).body, "url=http://x/\""));
        return std::string(str_trim(ann.visit("/pages/ads.htm?tok=" + ann.token).body));
    };
    EXPECT_EQ(sees_and_clicks(), "2 1");  // the frame had one too
    server.set("show_ad_details 0\n");
    ASSERT_TRUE(server.reload());
    // The advert was seen and clicked once more, but with show_ad_details off the user's counters
    // stay where they were.
    EXPECT_EQ(sees_and_clicks(), "2 1");

    test_user client(server, "bob", desktop_client);
    ASSERT_TRUE(client.join());
    EXPECT_TRUE(contains(client.send("cmd_new_ad").body, "image_name /ads/a.gif\r\n"));
    EXPECT_TRUE(client.send("ad_ref", {{"ad_ref", "1"}}).body.starts_with("result success"));

    server.set("show_ads false\n");
    ASSERT_TRUE(server.reload());
    EXPECT_FALSE(contains(ann.get("cmd=cmd_new_ad").body, "a.gif"));
}

TEST_F(Adverts, APageOrAPictureFromElsewhereIsCountedWhenItIsShown) {
    start("2 special_ad.htm 1 1 1 http://x/ Fish & chips\n");
    EXPECT_TRUE(contains(ann.last.body, "<strong>Fish &amp; chips</strong>"));
    EXPECT_TRUE(counts(2).starts_with("1 "));

    // The picture lies on another server and is not fetched from this one, so showing it is the
    // only moment at which it can be counted.
    server.write("ads/ads.txt", "3 https://y/b.gif 1 1 1 http://x/ Far\n");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(contains(ann.get("cmd=cmd_new_ad").body, "src=\"https://y/b.gif\""));
    EXPECT_TRUE(counts(3).starts_with("1 "));
}
