// The phrases that the desktop client fetches.
#include <gtest/gtest.h>

#include "support/test_server.h"

namespace {

TEST(ClientPhrases, AreSentWhileTheClientsVersionIsOlder) {
    test_server server("languages English,Test\nbrand_text Ours");
    server.write("lang/Test.txt", "C:Hello\n:Hallo\n");
    ASSERT_TRUE(server.start());
    const auto ask = [&](const std::string& language, int version) {
        return server
            .get("/parlevo?v1=2.0a&cmd=get_language&lang_name=" + language + "&lang_version=" + std::to_string(version))
            .body;
    };
    const auto phrases = [](int version, const std::string& hello) {
        return "result success\r\nxlt_name Test\r\nxlt_version " + std::to_string(version) +
               "\r\nxlt time_sep:\\c\r\nxlt time_am:am\r\nxlt time_pm:pm\r\nxlt Hello:" + hello + "\r\n";
    };
    const std::string brand = server.get("/parlevo?v1=2.0a&cmd_show=brand.htm").body;
    EXPECT_TRUE(brand.starts_with("brand_text Ours\r\n")) << brand;

    EXPECT_EQ(ask("Test", 0), phrases(1, "Hallo") + brand);
    ASSERT_TRUE(server.reload());
    EXPECT_EQ(ask("Test", 0), phrases(1, "Hallo") + brand);

    server.write("lang/Test.txt", "C:Hello\n:Servus\n");
    ASSERT_TRUE(server.reload());
    EXPECT_EQ(ask("Test", 1), phrases(2, "Servus") + brand);
    EXPECT_EQ(ask("Test", 2), "result success\r\nmessage No new language data\r\n" + brand);

    EXPECT_TRUE(ask("Klingon", 0).starts_with("result failure\r\nmessage No such language (Klingon)"));
    EXPECT_TRUE(contains(server.get("/parlevo?cmd=get_language&lang_name=%3Cimg%3E").body, "(&lt;img&gt;)"));
}

}  // namespace
