// Reminders and delayed messages, on a clock that the test sets.
#include "messages/reminder.h"

#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "message_site.h"
#include "store_site.h"
#include "users/friends.h"

namespace {

// Drives the reminder code directly, without a server: delayed() stores a message in bob's
// mailbox, after() moves the clock and lets what is due go out, and start() called again in the
// middle of a test stands for a restart.
class Reminders : public store_site {
protected:
    Reminders() { start(); }
    // This runs before the destructor of store_site, so the reminders are closed while the store
    // beneath them still exists.
    ~Reminders() override { reminder_exit(); }

    static void start() {
        reminder_init();
        reminder_process();
        finish_turns();
    }

    // From bob to carl.
    int delayed(const char* text, int seconds, int repeat = 0) const {
        // The message is addressed to bob himself, because it waits in his own mailbox. The
        // real_to fields name carl, who gets it when its time has come.
        umessage_parameters request = letter(text, bob, bob);
        request.attachments = {{"a", "", "ABC"}};
        request.real_to_hid = "1";
        request.real_to_uid = "3";
        request.type = umsg_type::reminder;
        request.reminder_time = now + seconds;
        request.repeat = repeat;
        return stored(request);
    }

    // What carl has been sent by then.
    std::string after(int seconds) {
        // The result is all that carl has so far and not only what is new, so expected texts grow
        // from call to call: "r", then "rr".
        pass(seconds);
        reminder_process();
        finish_turns();
        std::string texts;
        for (const umsg& each : umsg_get_list(carl, {}).messages) texts += each.text;
        return texts;
    }

    static id_list waiting() { return ids({.type = umsg_types::reminder}); }
};

// Due after 20, 10 and 15 seconds in the order of storing. At second 20 "a" must come before "b",
// and "c" must be missing because it is in the trash.
TEST_F(Reminders, GoOutEarliestFirstOnceAndNotFromTheTrash) {
    delayed("b", 20);
    delayed("a", 10);
    const int trashed = delayed("c", 15);
    umsg_trash2(bob, trashed, false);
    EXPECT_EQ(after(9), "");
    EXPECT_EQ(after(11), "ab");
    EXPECT_EQ(waiting(), id_list{});
    EXPECT_EQ(ids({.type = umsg_types::sent}).size(), 2u);
    // A restart must not send again what has gone out already.
    start();
    EXPECT_EQ(after(100), "ab");
    // The time of "c" passed while it lay in the trash, so it goes out at the first chance after
    // it is restored, without any further wait.
    umsg_restore(bob, trashed);
    EXPECT_EQ(after(0), "abc");
}

// Counted from the storing, it is due at 100, 200, 300 and so on. It goes out late, at 130, yet
// the next one comes at 200 and not at 230: nothing at 199, the second at 200.
TEST_F(Reminders, RepeatOnTheirGridAndOnceForAllThatWereMissed) {
    const int mid = delayed("r", 100, 100);
    EXPECT_EQ(after(130), "r");
    start();
    EXPECT_EQ(after(69), "r");
    EXPECT_EQ(after(1), "rr");
    // This leads to second 1250. The ten times from 300 to 1200 were missed and give one message
    // together, and the next is due at 1300, which is 50 seconds from now.
    EXPECT_EQ(after(1050), "rrr");
    EXPECT_EQ(umsg_read(bob, mid)->arrival_time, now + 50);
    umsg_delete2(bob, mid, false);
    EXPECT_EQ(after(1000), "rrr");
}

// The list can be made again from the messages that wait in the mailboxes, whether the file is
// empty or breaks off in the middle of its contents.
TEST_F(Reminders, OutlastTheLossOfTheirList) {
    const std::string file = file_work("reminders.dat");
    std::string expected;
    for (const size_t length : {0, 3, 10, 15}) {
        delayed("x", 10);
        // The list is closed first, so that nothing writes to the file while the test cuts it.
        reminder_exit();
        ASSERT_EQ(read_file(file).size(), 16u);  // the one slot is used again
        write_file(file, read_file(file).substr(0, length));
        start();
        EXPECT_EQ(after(10), expected += "x") << length;
    }
}

// Two rounds pass after the refusal. The reminder is still there at the end, and bob has one
// notice, not one for each round.
TEST_F(Reminders, OneThatIsRefusedStaysAndItsOwnerIsToldOnce) {
    const int mid = delayed("no", 10);
    ASSERT_TRUE(user_ignore_change(carl, [](friend_list& list) { list.push_back({.hid = 1, .uid = bob}); }));
    EXPECT_EQ(after(10) + after(10), "");
    EXPECT_EQ(waiting(), id_list{mid});
    const umsg_list notices = umsg_get_list(bob, {.unread_only = true});
    ASSERT_EQ(notices.messages.size(), 1u);
    EXPECT_HAS(notices.messages[0].text, "is ignoring you");
}

TEST_F(Reminders, NothingIsSentForABannedUserWhoIsToldOfWhatHasNotGone) {
    // A failed ASSERT inside the lambda leaves only the lambda, and the test itself goes on.
    const auto set_banned = [&](int uid, const char* on) { ASSERT_TRUE(change(*uinfo_find(1, uid), "f_banned", on)); };
    delayed("r", 10, 100);
    const int single = delayed("s", 10);
    set_banned(bob, "1");
    EXPECT_EQ(after(10) + after(100), "");
    // Two reminders are held back, but they make one notice together.
    EXPECT_EQ(umsg_get_list(bob, {.unread_only = true}).messages.size(), 1u);
    set_banned(bob, "0");
    // The repeating one keeps to its times 10, 110 and 210 and goes out at 210. The single one is
    // not sent any more after the ban, but its text stays in bob's mailbox.
    EXPECT_EQ(after(100), "r");
    EXPECT_TRUE(umsg_read(bob, single));
}

// Carl wrote the message, but the reminder is bob's own, so a ban of carl must not take it from
// him.
TEST_F(Reminders, OfAMessageOutlastTheBanOfItsSender) {
    umessage_parameters request = letter("Pay", carl, bob);
    request.type = umsg_type::reminder;
    request.reminder_time = now + 10;
    request.reminder_of_message = true;
    stored(request);
    ASSERT_TRUE(change(*uinfo_find(1, carl), "f_banned", "1"));
    after(10);
    EXPECT_EQ(umsg_read_next(bob, 0, true).value().text, "Pay");
}

TEST_F(Reminders, ARepetitionThatMeetsAFailingDiskIsNotTheLast) {
    delayed("again", 10, 100);
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // With a limit of 0 bytes no file can grow. The hard limit stays as it was, since without
    // privileges a process could not raise it again.
    const rlimit no_writes{0, usual.rlim_max};
    // Without this the first write over the limit would end the whole test program by a signal,
    // instead of failing with an error that the code can handle.
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &no_writes);
    // The result is only compared below, when files can be written again.
    const std::string meanwhile = after(10);
    setrlimit(RLIMIT_FSIZE, &usual);

    // The time at 10 is lost, and it is not made up for in between: nothing comes up to second
    // 109, and the next regular time at 110 is kept.
    EXPECT_EQ(meanwhile + after(99), "");
    EXPECT_EQ(after(1), "again");
}

TEST_F(Reminders, OfOneUserLeaveRoomForOthersAndGoOnWhenHisShareIsFull) {
    const int mid = delayed("r", 10, 100);
    // Together with the real reminder these make exactly reminder_max_of_user. They lie a million
    // seconds ahead, so none of them comes due during the test.
    for (int n = 1; n < reminder_max_of_user; n++) reminder_add(bob, mid + n, now + 1'000'000);
    EXPECT_HAS(reminder_list_full(bob).value_or(""), "more than 10000 reminders");
    EXPECT_FALSE(reminder_list_full(carl));
    EXPECT_EQ(after(10), "r");
    // Bob may add nothing more, but a reminder that repeats must still get its next time entered,
    // or the limit would end it after one round.
    EXPECT_EQ(after(100), "rr");
    // All have the file in one place: bob with the reminder and two sent copies, carl with two messages.
    EXPECT_EQ(std::filesystem::hard_link_count(file_user_attachment_name(bob, mid, 0)), 5u);
}

TEST_F(Reminders, OneThatHasLostItsFileGoesWithoutAndItsOwnerIsTold) {
    umsg_del_attachment(bob, delayed("bare", 10), 0);
    EXPECT_EQ(after(10), "bare");
    EXPECT_HAS(umsg_read_next(bob, 0, true).value().text, "attachment has been deleted");
}

// While the message waits, a new user 4 takes the address as his name. It has to go to the mail
// queue as planned, and his mailbox must stay empty.
TEST_F(Reminders, ToAnAddressNeverReachAUserWhoHasTakenItSince) {
    set("smtp_host 127.0.0.1:9\nusers_with_at_symbols true\n");
    umessage_parameters request = letter("Our offer", bob, bob);
    request.real_to_hid = "1";
    request.real_to_uid = std::to_string(outside_uid);
    request.to_display = "partner@corp.example";
    request.type = umsg_type::reminder;
    request.reminder_time = now + 10;
    stored(request);
    add(4, "partner@corp.example");
    after(10);
    EXPECT_EQ(ids({}, 4), id_list());
    EXPECT_HAS(read_file(dir / "work/email.que"), "Our offer");
}

TEST(ReminderCommands, WhatWaitsSurvivesACrashWithItsFiles) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    bob.upload("u_send_message", {{"to", "cid"}, {"message", "Pay"}}, {{"attach", "bill", "a/b", "42"}});
    EXPECT_HAS(cid.send("cmd_remind_msg", {{"mid", "1"}}).body, "Choose a valid date and time.");
    EXPECT_HAS(cid.send("cmd_remind_msg", {{"mid", "1"}, {"delay", "2"}}).body, "\r\nmid 2\r\n");
    EXPECT_HAS(write_to(bob, "ann", "Much later", {{"time_local", "2037-03-04T05:06"}}),
               "will be sent: Mar 4 2037 at 5:06");
    EXPECT_HAS(opened(bob, 2), "value=\"2037-03-04T05:06\"");
    // The draft_mid replaces the waiting message for 2037 by this one, so only one goes to ann and
    // nothing is left waiting at the end.
    write_to(bob, "ann", "Soon", {{"draft_mid", "2"}, {"delay", "2"}});
    // SIGKILL cannot be caught, so the server has no chance to save anything on its way out:
    // whatever comes after the restart was on the disk already.
    server.end_by(SIGKILL);

    ASSERT_TRUE(server.start());
    EXPECT_TRUE(eventually([&] { return listed(site.ann) == "1" && listed(site.cid) == "3 1"; }));
    EXPECT_HAS(opened(ann, 1), "Soon");
    // The reminder that cid set for himself still names bob, who wrote the message, and the next
    // line shows that it brings bob's file too.
    EXPECT_HAS(opened(cid, 3), "msg_more 0:0:0:0:0:0:0:0:0:1:0\r\nmsg_from 1:2:bob:Bob");
    EXPECT_EQ(cid.get("cmd=msg_attachment&mid=3").body, "42");
    EXPECT_EQ(listed(bob, "page_type=5") + listed(cid, "page_type=5"), "");
}

TEST(ReminderCommands, ASilentServerHoldsUpNobodyElsesAgainAndAgainAndGetsAllInTheirOrder) {
    listener far;
    message_site site;
    auto& [server, ann, bob, cid] = site;
    server.write("hosts.dat", "7 127.0.0.1 127.0.0.1 " + std::to_string(far.port()) + " /parlevo \n");
    ASSERT_TRUE(site.start());
    for (const char* text : {"One", "Two", "Three"})
        cid.send("u_send_message", {{"to_hid", "7"}, {"to_uid", "3"}, {"message", text}, {"delay", "1"}});
    // The first try is cut off without an answer, so the same message has to be tried again.
    far.accept().close();
    std::vector<connection> asked;
    asked.push_back(far.accept());  // the first again, to which nobody answers
    write_to(ann, "bob", "Near", {{"delay", "1"}});
    EXPECT_TRUE(eventually([&] { return listed(bob) == "1"; }));
    // While the first gets no answer, the other two for this server wait behind it. Were they sent
    // side by side, they could arrive in another order.
    EXPECT_FALSE(far.accept(0s));

    for (const char* text : {"One", "Two", "Three"}) {
        const std::string head = asked.back().read_until("\r\n\r\n");
        const int length = std::stoi(match_of(head, "Content-Length: ([0-9]+)").value_or("0"));
        EXPECT_HAS(asked.back().read(length), std::string("message=") + text);
        // The leading 1 in the body reports success. Only then may the next message follow, on a
        // connection of its own.
        asked.back().send("HTTP/1.0 200 OK\r\nContent-Length: 4\r\n\r\n1 OK");
        asked.back().close();
        // After the last one a short wait is enough, as no further connection is expected. The
        // std::string makes this a comparison of characters and not of pointers.
        asked.push_back(far.accept(text == std::string("Three") ? 1s : 30s));
    }
    EXPECT_FALSE(asked.back());
}

}  // namespace
