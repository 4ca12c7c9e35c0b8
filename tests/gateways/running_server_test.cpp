// The real program: the preferences page, and what reaches the logs and the disk.
#include <gtest/gtest.h>

#include "gateways/jabber_site.h"
#include "support/test_user.h"

namespace {

// Takes one account through its whole life, from entry over refusal and acceptance to removal,
// with the test speaking for the gateway on both streams. The passwords and the key are plain
// words or kept in variables, so that the logs can be searched for them at the end.
TEST(GatewayServer, AnAccountIsEnteredOnThePageAndItsPasswordShowsNowhere) {
    listener gateway;
    const int port = free_port();
    test_server server(every_log_on +
                       str_format("jabber_gateways_enabled true\njabber_domain im.test\njabber_server_port %d\n"
                                  "jabber_gateway gw.test 127.0.0.1:%d @icq 'ICQ' 'ICQ Number' 'ICQ Password'\n",
                                  port, gateway.port()));
    test_user bob(server, "bob");
    ASSERT_TRUE(server.start() && bob.join());
    // The page can be up before the gateway port is; without this wait the connection to that port
    // could be refused.
    ASSERT_TRUE(server.wait_for("log/debug.log", "for jabber server connections"));
    const auto save = [&](const std::string& account, const std::string& password) {
        return bob
            .send("cmd_save_prefs",
                  {{"is_jabber_gateways_listed", "1"}, {"tr__icq_user", account}, {"tr__icq_pass", password}})
            .body;
    };
    // value() throws if the page has no such link, which ends the test here. The fragment is left
    // out of the capture, so the anchor is looked for in the page itself.
    const std::string help = match_of(bob.send("cmd_prefs").body, "href=\"([^\"]+)#account\".*Get an account").value();
    EXPECT_PRED2(contains, bob.visit(help).body, "id=\"account\"");
    EXPECT_PRED2(contains, save("12345", "swordfish"), ">Connecting...<");

    // Saving the account is what made the server call, so there is already a connection to accept.
    connection ours = gateway.accept(), theirs = connection::to(port);
    ours.send(stream_start + " id='S1'>");
    // Kept for the search of the logs below, since a dialback key is as secret as a password.
    const std::string key = match_of(ours.read_until("</db:result>"), ">([0-9A-F]{50})<").value();
    ours.send("<db:result type='valid'/>");
    EXPECT_EQ(ours.read_until("</iq>"), form_request);
    // The header and the claim go out together, without waiting for the server's header; its id is
    // learnt from the question on the other stream.
    theirs.send(stream_start + "><db:result from='gw.test' to='im.test'>catfish</db:result>");
    const std::string id = match_of(ours.read_until("</db:verify>"), "id='([0-9A-F]{50})'").value();
    ours.send("<db:verify from='gw.test' to='im.test' type='valid' id='" + id + "'/>");
    theirs.read_until("type='valid'/>");

    const std::string iq = "<iq from='gw.test' to='bob@im.test' ";
    // The id answers form_request, and the server replies with the registration. The password in
    // the form is there to tempt the log of incoming data.
    theirs.send(iq + "type='result' id='reg_req'><query><password>swordfish</password></query></iq>");
    EXPECT_PRED2(contains, ours.read_until("</iq>"), "<username>12345</username><password>swordfish</password>");
    // The error text decodes to a b tag, which the page must escape again when it shows it.
    theirs.send(iq +
                "type='error' id='reg'><query><password>swordfish</password></query><error>&lt;b&gt;</error></iq>");
    // The stream and the page are separate connections with no order between them, so the page is
    // asked until it has caught up.
    EXPECT_TRUE(eventually([&] { return contains(bob.send("cmd_prefs").body, "gw.test said: &lt;b&gt;"); }));
    theirs.send(iq + "type='result' id='reg'/>");
    EXPECT_TRUE(eventually([&] { return contains(bob.send("cmd_prefs").body, ">Connected<"); }));

    // The page never shows the password, so an untouched form sends it blank; with the same number
    // that must keep the stored one and the connection.
    EXPECT_PRED2(contains, save("12345", ""), ">Connected<");  // the page as it was shown
    EXPECT_FALSE(contains(bob.last.body, "swordfish"));
    // The account file does hold the password in plain text, which is why the check below is about
    // the logs alone.
    EXPECT_PRED2(contains, server.read("work/tu.dat"), "\r\n1110--|bob|gw.test|@icq|ICQ|12345|swordfish| ");
    server.command("set_state(1,1,1)");
    EXPECT_EQ(ours.read_until("/>"), unavailable);
    // With both fields blank the account is removed, and the gateway is told so.
    save("", "");
    EXPECT_EQ(ours.read_until("</iq>"), unregistration);

    // Stopping first means that whatever was still to be logged is in the files.
    ASSERT_EQ(server.stop(), 0);
    // Shows that the traffic was really logged, so that finding no secret in the logs means
    // something.
    EXPECT_PRED2(contains, server.read("log/tcp_data.log"), "<username>12345</username>");
    for (const std::string& secret : lines{"swordfish", "catfish", key})
        EXPECT_FALSE(contains(server.all_logs(), secret)) << secret;
}

TEST(GatewayServer, TheIcqFieldsAreOfferedOnlyWhileThatGatewayIsOnAndKeepThePassword) {
    test_server server(every_log_on + "icq_enabled true\nbind_address 127.0.0.1\njabber_gateway a b @c d e f\n");
    test_user bob(server, "bob");
    ASSERT_TRUE(server.start() && bob.join());
    // The offer to forget a password stands on the page only if one is stored, so it tells this
    // without showing the password.
    const auto has_password_after = [&](const form_fields& fields) {
        return contains(bob.send("cmd_save_prefs", fields).body, "Forget the stored password");
    };
    EXPECT_TRUE(has_password_after({{"icq_password", "swordfish"}}));
    // A blank field keeps the password, and only the ticked box below removes it.
    EXPECT_TRUE(has_password_after({{"icq_password", ""}}));
    EXPECT_FALSE(contains(bob.last.body + server.all_logs(), "swordfish"));
    EXPECT_FALSE(has_password_after({{"is_icq_password", "on"}, {"icq_password", ""}}));
    EXPECT_PRED2(contains, bob.last.body, "icq_number");
    EXPECT_FALSE(contains(bob.last.body, "is_jabber_gateways_listed"));  // which would clear his accounts

    // The fields must follow the setting on a reload, without a restart.
    server.set("icq_enabled false\n");
    ASSERT_TRUE(server.reload());
    EXPECT_FALSE(contains(bob.send("cmd_prefs").body, "icq_number"));
}

}  // namespace
