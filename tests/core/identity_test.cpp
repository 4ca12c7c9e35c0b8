/*
 * Checks the names, URLs, ports and address under which the server presents itself, all worked out
 * from the settings. Each load replaces the settings of the one before, so a single data_dir
 * serves a whole table. The looked-up address is the exception and outlives a load.
 */
#include "core/identity.h"

#include <gtest/gtest.h>

#include "support/data_dir.h"
#include "web/lang.h"

TEST(Identity, TheBaseUrlNamesTheAdvertisedPortUnlessItIsTheUsualOne) {
    // Port 80 is left out for http and 443 for https, but 443 with http is written. With "port 0"
    // the URL falls back to https on 8133.
    const struct {
        const char *lines, *url;
        int port_for_servers;
    } cases[] = {
        {"port_tell 0\n", "http://a.example:8132", 8132},
        {"port_tell 80\n", "http://a.example", 80},
        {"port 443\n", "http://a.example:443", 443},
        {"using_https true\nport_tell 443\n", "https://a.example", 8132},
        {"port 0\n", "https://a.example:8133", 0},
        {"using_https true\nssl_port_tell 443\n", "https://a.example:8132", 8132},
    };
    const data_dir site;
    for (const auto& [lines, url, port_for_servers] : cases) {
        site.load(std::string("domain a.example\n") + lines);
        EXPECT_EQ(kalto_ref(), url);
        EXPECT_EQ(kalto_port_for_servers(), port_for_servers) << lines;
    }
    // Still reads the settings of the last case, where ssl_port_tell is 443.
    EXPECT_EQ(kalto_ssl_port(), 443);
}

TEST(Identity, NamesAndTheUrlPathFollowTheProgramName) {
    // The display name loses slashes and angle brackets, the base name also spaces and
    // parentheses. The path is the base name in small letters unless "program" gives one.
    const struct {
        const char *lines, *display, *base, *path;
    } cases[] = {
        {"program_name\n", "Parlevo", "Parlevo", "/parlevo"},
        {"program_name Quick/ <Chat> (2)\n", "Quick Chat (2)", "QuickChat2", "/quickchat2"},
        {"program_name Img Talk\n", "Img Talk", "ImgTalk", "/parlevo"},
        {"program_name Quick\nprogram /Helpdesk\n", "Quick", "Quick", "/Helpdesk"},
    };
    const data_dir site;
    for (const auto& c : cases) {
        site.load(c.lines);
        EXPECT_EQ(kalto_program_name(), c.display);
        EXPECT_EQ(kalto_win_program_base_file_name(), c.base);
        EXPECT_EQ(kalto_iprogram(), c.path);
    }

    site.load("program_name Quick\n");
    write_file(site / "lang/Test.txt", "S:Quick\n:Schnell\nS:Local\n:Hier\n");
    lang_init_do("Test");
    // The translation of the program name, not the name itself, becomes the path.
    EXPECT_EQ(kalto_iprogram() + " " + kalto_local_name(), "/schnell Hier");
}

TEST(Identity, TheOwnAddressIsLookedUpOnceForEachLoad) {
    const data_dir site("domain 192.0.2.7\n");
    EXPECT_EQ(kalto_ip(), "192.0.2.7");
    EXPECT_EQ(ntohl(kalto_addr().sin_addr.s_addr), 0xc0000207);
    site.load("domain ::1\n");  // it has no IPv4 address, and no name server is needed to know that
    // The new domain has no effect until kalto_forget_ip is called.
    EXPECT_EQ(kalto_ip(), "192.0.2.7");
    kalto_forget_ip();
    EXPECT_EQ(kalto_ip(), "");
    EXPECT_EQ(kalto_addr().sin_addr.s_addr, 0u);
    // Two calls after the failed lookup log it once, so the failure is remembered too.
    EXPECT_EQ(count_of(site.log("error"), "host lookup on domain setting [::1] failed"), 1);
}

TEST(Identity, MailFeaturesNeedARelayOrAListener) {
    const data_dir site;
    EXPECT_FALSE(kalto_users_can_send_email() || kalto_allow_outgoing_discussion_email());
    EXPECT_FALSE(kalto_accepts_email_instant_messages());
    site.load("smtp_host relay\nsmtp_listen true\nusers_can_send_email false\n");
    EXPECT_TRUE(kalto_allow_outgoing_discussion_email() && kalto_accepts_email_instant_messages());
    EXPECT_FALSE(kalto_users_can_send_email());
}
