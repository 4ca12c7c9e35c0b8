#include "core/tollmere.h"

#include <utime.h>

#include <gtest/gtest.h>

#include "support/data_dir.h"

namespace {

constexpr const char* two_domains = "  g_home \"/opt/mail/\" trailing\r\n"
                                    "g_parlevo_smtp_port 25\n"
                                    "no_value\n"
                                    "vdomain address=\"\" name=\"one.example\"\n"
                                    "    url_host www.one.example\n"
                                    "    db_secret hush\n"
                                    "vdomain name=\"two.example\"\n"
                                    "    url_host www.two.example\n"
                                    "g_parlevo_smtp_port   2525  \n"
                                    "g_parlevo_smtp_prefix chat-\n";

// The mail server's file has a fixed place, so these tests get an /etc of their own.
class MailServer : public testing::Test {
protected:
    void SetUp() override {
        if (!etc.mounted()) GTEST_SKIP() << "no mounts here";
    }

    const data_dir site{"debug true\nsmtp_port 26\nsmtp_user_base own-\ndomain own.example\n"};
    const small_disk etc{"/etc", 64};
};

}  // namespace

TEST_F(MailServer, ItsFileOverrulesOurSettingsOnceItIsThere) {
    EXPECT_FALSE(ini_smtp_listen());
    EXPECT_EQ(ini_smtp_port(), 26);
    EXPECT_EQ(ini_smtp_user_base() + tollmere_path(), "own-");

    write_file(tollmere_ini_name(), two_domains);
    EXPECT_TRUE(ini_smtp_listen());
    EXPECT_EQ(ini_smtp_port(), 2525);
    EXPECT_EQ(ini_smtp_user_base(), "chat-");
    EXPECT_EQ(tollmere_path(), "/opt/mail");
    EXPECT_EQ(tollmere_get_setting("x_g_primary_domain_name"), "one.example");
    EXPECT_EQ(tollmere_get_setting("x_g_primary_domain_url"), "www.one.example");
    EXPECT_EQ(tollmere_get_setting("url_host"), "www.one.example");
    EXPECT_TRUE(contains(site.log("debug"), "tollmere found [db_secret]"));
    EXPECT_FALSE(contains(site.log("debug"), "hush"));
}

TEST_F(MailServer, AChangeIsNoticedByTheNextCheck) {
    write_file(tollmere_ini_name(), two_domains);
    kalto_every_10();
    ASSERT_EQ(ini_smtp_port(), 2525);
    write_file(tollmere_ini_name(), "g_parlevo_smtp_port 0\n");
    const utimbuf long_ago = {1000, 1000};
    utime(tollmere_ini_name(), &long_ago);
    EXPECT_EQ(ini_smtp_port(), 2525);
    kalto_every_10();
    EXPECT_EQ(ini_smtp_port(), 26);
    EXPECT_FALSE(tollmere_is_valid_domain("one.example"));
}

TEST_F(MailServer, ItsDefaultsApplyWhenItChecksTheLogins) {
    write_file(tollmere_ini_name(), two_domains);
    const struct {
        const char* lines;
        bool defaults;
        std::string valid_domains;
    } cases[] = {
        {"", false, "own.example Own.example "},
        {"authent_process TollMere\n", true, "one.example two.example Two.example "},
        {"authent_process tollmere\nauthent_tollmere_defaults false\n", false, "own.example Own.example "},
        {"authent_process tollmere\nauthent_valid_domains x.example, Two.example\n", true, "two.example Two.example "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.lines);
        site.load(std::string("domain own.example\n") + c.lines);
        EXPECT_EQ(ini_smtp_host(), c.defaults ? "127.0.0.1" : "");
        EXPECT_EQ(ini_def_smtp_host(), c.defaults);
        EXPECT_EQ(ini_authent_uses_full_email_address(), c.defaults);
        EXPECT_EQ(ini_first_user_admin(), !c.defaults);
        std::string valid;
        for (const std::string domain :
             {"own.example", "one.example", "two.example", "Own.example", "Two.example", "example"})
            if (kalto_is_valid_domain(domain)) valid += domain + " ";
        EXPECT_EQ(valid, c.valid_domains);
    }
}
