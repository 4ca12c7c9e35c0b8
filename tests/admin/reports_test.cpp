/*
 * Checks the reports that the server's commands give. The first test asks for each report as ann,
 * directly and as bob, and expects the same expressions to match the first two replies and none to
 * match bob's. The second writes old log files before the server starts, sends one live message
 * and reads the daily counts.
 */
#include <gtest/gtest.h>

#include "support/test_user.h"

TEST(Reports, TellAnAdministratorWhoIsThereAndNobodyElse) {
    test_server server;
    test_user ann(server, "ann"), bob(server, "bob", desktop_client), cid(server, "cid");
    // A second address lets the expressions tell bob's session and channel from ann's.
    bob.address = "127.0.0.9";
    // The numbers 1, 2 and 3 in the expressions follow this order. cid is created without logging
    // in, hence Never and only two users online.
    ASSERT_TRUE(server.start() && ann.join() && bob.join() && cid.create());
    // Held until the reports are read, since this is the open channel that the channel expression
    // looks for.
    const connection listening = bob.listen();

    const char* sessions = "^2 users online.*\nLocal Logged in users:\r\nUser-ID .*\n1 +ann +Ann .* 127.0.0.1 *\r\n"
                           "2 +bob +Bob +Windows Client 2.9e.* 127.0.0.9 *\r\n\r$";
    const char* channel = "^Chan:[0-9]+ Type:wc 2.9e From:127.0.0.9 User: 1:2:Bob Created on:";
    const char* usage = "^At [0-9:.]+: Been active for";
    const char* groups = "^Hosting 0 global groups";
    const struct {
        const char* command;
        std::vector<const char*> expressions;
    } reports[] = {
        {"cmd_status",
         {"^Server up for .* Server time now is", "Version [0-9.]+[a-z]", sessions, usage, groups, channel}},
        {"cmd_user_status", {sessions}},
        {"cmd_group_status", {groups}},
        {"cmd_connection_status", {"^Currently using [0-9]+ channels of 800 maximum.$", channel}},
        {"cmd_performance", {"^Server up for", usage}},
        {"cmd_list_users", {"^There are 3 users", "^3 +cid +Cid .* Never"}},
    };
    for (const auto& [command, expressions] : reports) {
        const http_reply page = ann.send(command);
        EXPECT_TRUE(page.header("Content-Type").starts_with("text/plain")) << command;
        const std::string direct = server.command(command), refused = bob.send(command).body;
        for (const char* expression : expressions) {
            EXPECT_TRUE(match_of(page.body, expression)) << expression << " is not in\n" << page.body;
            EXPECT_TRUE(match_of(direct, expression)) << expression << " is not in\n" << direct;
            EXPECT_FALSE(match_of(refused, expression)) << command;
        }
        EXPECT_FALSE(contains(direct, "+OK")) << command;
    }
    test_user ann_at_client(server, "ann", desktop_client);
    ASSERT_TRUE(ann_at_client.login());
    EXPECT_EQ(ann_at_client.send("cmd_status").header("XFileName"), "status.txt");
    EXPECT_EQ(count_of(ann_at_client.send("cmd_manager_commands").body, "\ncommand "), 23);
}

TEST(Reports, CountEachDaysMessagesAcrossTheCopiesOfTheLog) {
    test_server server("log_actions on 10MB 3 no-flush");
    const auto line = [](const std::string& date, const char* event) { return date + " 09:05:03.123 " + event + "\n"; };
    const char *sent = "Instant Message. Record sent: ann", *delivered = "INSTANT message. Deliver to: bob";
    // actions.log2 is absent, so reading stops before this copy and Feb 27 gets no row.
    server.write("log/actions.log3", line("Feb 27", sent));  // behind a gap
    server.write("log/actions.log1", line("Feb 28", "User Ann logged in") + line("Feb 29", sent) + "Feb 30\nshort\n");
    // Two deliveries count for Feb 29. The Reminder and User lines hold the same words but do not
    // begin with them, so neither adds to a count.
    server.write("log/actions.log0", line("Feb 29", delivered) + line("Feb 29", delivered) +
                                         line("Feb 29", "Reminder Instant Message. Deliver to: bob") +
                                         line("Feb 31", "User Instant Message. Record sent"));
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(server.start() && ann.join() && bob.create());
    ann.send("u_send_message", {{"to", "bob"}, {"message", "Hello"}});

    const std::string report = ann.send("cmd_im_stats").body;
    // Feb 29 must follow the heading and today's row must follow Feb 29, which rules out rows for
    // the other dates. Today's figures come from the message to bob.
    EXPECT_TRUE(match_of(report, "Delivered\r\nFeb 29    1          2         \r\n... ..    1          [1-9] +\r\n\r$"))
        << report;
}
