// What goes into the mail queue, and what its reader makes of it.
#include "outbox/email.h"

#include <filesystem>
#include <regex>

#include <gtest/gtest.h>

#include "base/lib_time.h"
#include "base/mfile.h"
#include "core/chan_share.h"
#include "outbox/email_queue.h"
#include "outbox/mail_room.h"
#include "support/data_dir.h"
#include "support/set_clock.h"
#include "web/extract.h"
#include "web/lang.h"

namespace {

// Most tests queue a mail, then either compare the whole record through take_queue or ask the
// reader for it with email_getone. The queue file, the reader's position and the ledger of who
// pays for what are shared by all these calls, so the order of steps within a test matters.
class Email : public testing::Test {
protected:
    void TearDown() override { lang_free(); }

    // Empties the queue. The date, the id and the version, which vary, are left out of their lines.
    std::string take_queue() const {
        const std::string text = read_file(queue);
        std::filesystem::remove(queue);
        // A value must begin with a capital or 1 to 9 and hold a digit, so "Date: d" or
        // "X-Parlevo-Queued: 0" stays whole and shows up in a comparison. The closing newline is
        // only looked at, not taken, because the line after it needs it for its own match.
        return std::regex_replace(
            text,
            std::regex(
                "\n(Date|X-Parlevo|X-Parlevo-Queued): [A-Z1-9][^\n]*[0-9][^\n]*(?=\n)|\n(Message-ID): <[0-9]+[.][a-z]+@test.example>(?=\n)"),
            "\n$1$2");
    }

    data_dir dir{"email_from robot@test.example\nlog_email_out on 10MB 2 flush\n"};
    const std::string queue = dir / "work/email.que";
};

const std::string no_bounces = "X-Parlevo-Give-Bounces: false\n",
                  own_lines = "X-Parlevo\nX-Parlevo-Count: 0\nX-Parlevo-Queued\n";

}  // namespace

// Our lines come once, after both From and To have been read with their continuation lines, so
// mails lacking either get none. Date and Message-ID are added before the empty line that ends the
// head, unless the mail has them in whatever case; without that empty line neither is added. The
// record closes with "\n.\n" even after a final newline, so "x\n" becomes "x\n\n.\n".
TEST_F(Email, ARecordIsTheMailWithOurLinesDoubledDotsAndAnEnd) {
    const std::string long_line = "." + std::string(4997, 'x') + ".";
    // The sixth mail brings X-Parlevo lines of its own. In the head they are dropped, with their
    // continuation line and in whatever case; the same words in the body stay.
    const struct {
        std::string mail, record;
    } cases[] = {
        {"From: a\nTo: b\nSubject: s\n\n.\n..\nend",
         "From: a\nTo: b\n" + own_lines + "Subject: s\nDate\nMessage-ID\n\n..\n...\nend\n.\n"},
        {"to: b\r\ndate: then\r\nmessage-id: 5\r\nFROM: a\r\n\r\r\nx\r\n",
         "to: b\r\ndate: then\r\nmessage-id: 5\r\nFROM: a\r\n" + own_lines + "\r\r\nx\r\n\n.\n"},
        {"From: a\nTo: b,\n c\n\nx\n", "From: a\nTo: b,\n c\n" + own_lines + "Date\nMessage-ID\n\nx\n\n.\n"},
        {"From: a\nTo: b", "From: a\nTo: b\n" + own_lines + "\n.\n"},
        {"From: a\n\nx\n", "From: a\nDate\nMessage-ID\n\nx\n\n.\n"},
        {"From: a\nX-Parlevo-RCPT-TO: thief\n more\nTo: b\nx-parlevo-count: -9\n\nX-Parlevo-Count: 7\n",
         "From: a\nTo: b\n" + own_lines + "Date\nMessage-ID\n\nX-Parlevo-Count: 7\n\n.\n"},
        {"Date: d\n\n" + long_line + "\nx", "Date: d\nMessage-ID\n\n." + long_line + "\nx\n.\n"},
    };
    for (const auto& [mail, record] : cases) {
        EXPECT_TRUE(email_queue(mail, {.give_bounces = true}));
        EXPECT_EQ(take_queue(), record);
    }
}

TEST_F(Email, AFileIsQueuedWithItsEnvelopeAndLogged) {
    const std::string path = dir / "work/email.tmp";
    EXPECT_FALSE(email_file(path));
    mfile file = mem_fopen(path, "wm");
    mem_fputs("From: a\nTo: b\nDate: d\n\nhello", file);
    ASSERT_TRUE(mem_fclose(file));

    // A recipient with a line break is refused, since the rest would stand in the record as a line
    // of its own.
    EXPECT_FALSE(email_file2(path, 2, false, "c@x>\r\nRCPT TO:<d@x"));
    EXPECT_TRUE(email_file2(path, 2, false, "Cy <c@x>"));
    // email_getone only looks, so the record is still there for take_queue below. The address
    // given here wins over the b of the To line.
    EXPECT_EQ(email_getone()->recipient, "<c@x>");
    EXPECT_EQ(std::filesystem::status(queue).permissions(), std::filesystem::perms(0600));
    EXPECT_EQ(
        take_queue(),
        "From: a\nTo: b\n" + no_bounces +
            "X-Parlevo-RCPT-TO: Cy <c@x>\nX-Parlevo\nX-Parlevo-Count: 2\nX-Parlevo-Queued\nDate: d\nMessage-ID\n\nhello\n.\n");
    EXPECT_TRUE(contains(dir.log("email_out"), "\nhello\n..\n"));
    EXPECT_TRUE(contains(dir.log("email_out"), "Queued email for sending to [\"b\" (Cy <c@x>)] from [a]"));

    dir.load("give_email_bounces true\n");
    EXPECT_TRUE(email_file(path));
    EXPECT_TRUE(email_getone()->give_bounces);
}

TEST_F(Email, NoPartOfAMailStaysBehindToJoinTheNext) {
    imsg_set_enabled(false);
    const small_disk disk(dir / "work", 256);
    if (!disk.mounted()) GTEST_SKIP() << "this machine allows no mounts";
    ASSERT_TRUE(email_message("a@x", "first@x", "s", "one"));
    const std::string first = read_file(queue);

    std::string large;
    while (large.size() < 300'000) large += "private words\n";
    EXPECT_FALSE(email_message("a@x", "second@x", "s", large));
    EXPECT_EQ(read_file(queue), first);

    // A record without its closing dot, as a server killed while writing leaves it. The next
    // writer cuts it off, so the third mail directly follows the first.
    append_file(queue, "From: a@x\nTo: killed@x\n\nhalf a li");
    ASSERT_TRUE(email_message("a@x", "third@x", "s", "three"));
    EXPECT_TRUE(read_file(queue).starts_with(first + "To: third@x\n"));

    disk.fill();  // progress that cannot be saved still counts
    email_write_upto(*email_eat_message(*email_getone()));
    EXPECT_EQ(email_getone()->recipient, "<third@x>");
}

TEST_F(Email, WhatAKilledServerHasNotFinishedIsCutOffAndNothingElse) {
    constexpr size_t piece = 1 << 20;
    const std::string whole = "To: first@x\n\nx\n.\n";
    // The sizes move the record's closing "\n.\n" across a boundary 1 MiB before the end of the
    // file. With piece - 2 the last MiB begins with its ".\n", with piece - 1 with its final
    // newline, and with piece the whole end lies before the boundary. It has to be found in each
    // case.
    for (const size_t bytes : {size_t{1}, piece - 2, piece - 1, piece, piece + 1, 3 * piece}) {
        write_file(queue, whole + std::string(bytes, 'x'));
        ASSERT_TRUE(email_message("a@x", "next@x", "s", "text"));
        EXPECT_TRUE(read_file(queue).starts_with(whole + "To: next@x\n")) << bytes;
    }
}

TEST_F(Email, WhatWaitsLeavesRoomForOtherSendersAndAlwaysForTheSystem) {
    constexpr int ann = 1, bob = 2;
    constexpr int64_t huge = int64_t{1} << 50;
    const auto has_room = [](int payer) { return !mail_room_check(payer, 1); };
    // The second number is where the mail begins in the queue. Two mails, at 0 and at 70, use up
    // ann's part, and bob keeps his.
    mail_room_take(ann, 0, huge);
    mail_room_take(ann, 70, huge);
    EXPECT_TRUE(!has_room(ann) && has_room(bob));
    EXPECT_FALSE(email_message("a@x", "b@x", "s", "text", email_privacy::ordinary, ann));
    EXPECT_EQ(take_queue(), "");

    // The mail at 0 is put off. Freeing all before 71 then releases the one at 70 but not this
    // one, which stays charged until it is taken up again and the queue has passed it.
    mail_room_step_back(0, 0);
    mail_room_free(71);
    EXPECT_FALSE(has_room(ann)) << "one is still to be tried again";
    mail_room_take_up_later();
    EXPECT_FALSE(has_room(ann));
    mail_room_free(1);
    EXPECT_TRUE(has_room(ann));

    dir.load("min_free_disk_space 1000000 GB\n");
    EXPECT_FALSE(email_message("a@x", "b@x", "s", "text", email_privacy::ordinary, bob));
    EXPECT_TRUE(email_message("a@x", "b@x", "s", "text"));
}

TEST_F(Email, ACheckOfAllCopiesHoldsUntilTheLastIsQueued) {
    constexpr int ann = 1, copies = 100;
    write_file(queue, "");
    // Comes down from 1 TiB by one percent and a byte until the whole amount is accepted. The
    // extra byte keeps it moving when a hundredth rounds to 0.
    int64_t most = int64_t{1} << 40;
    while (mail_room_check(ann, most)) most -= most / 100 + 1;
    const int64_t bytes = most * 96 / 100 / copies;  // others may use the disk meanwhile
    for (int n = 0; n < copies; n++) {
        // Each copy is checked alone, after the earlier ones have been charged and have lengthened
        // the queue. Before the last, 99 copies or about 95 percent of the accepted amount are
        // taken, and it must still fit.
        ASSERT_FALSE(mail_room_check(ann, bytes)) << "copy " << n;
        mail_room_take(ann, n * bytes, bytes);
        std::filesystem::resize_file(queue, (n + 1) * bytes);  // it takes no disk
    }
}

TEST_F(Email, MailsThatHaveGoneTakeNoRoomThoughTheQueueNeverEnds) {
    ASSERT_TRUE(email_message("a@x", "b@x", "s", "text"));
    ASSERT_TRUE(email_getone());
    const int64_t huge = 2 * std::filesystem::space(queue).free;
    std::filesystem::resize_file(queue, huge);  // it takes no disk
    EXPECT_TRUE(mail_room_check(1, 1));
    // All but the last byte now counts as read, so there is room again although the file is as
    // long as before.
    email_write_upto(huge - 1);
    EXPECT_FALSE(mail_room_check(1, 1));
}

TEST_F(Email, TheAccountsOfOneAddressShareItsPartOfTheRoom) {
    constexpr int ann = 1, bob = 2;
    constexpr int64_t huge = int64_t{1} << 50;
    const std::shared_ptr<chan_caller> office = chan_caller_at(1), home = chan_caller_at(2);
    const auto has_room = [](int payer, const std::shared_ptr<chan_caller>& address) {
        const chan_charge charge(address);
        return !mail_room_check(payer, 1);
    };
    {
        const chan_charge charge(office);
        mail_room_take(ann, 0, huge);
    }
    EXPECT_FALSE(has_room(bob, office));
    EXPECT_TRUE(has_room(bob, home) && has_room(bob, nullptr));
    // No chan_charge is alive from here on, so the mail's charge to the office has to last by
    // itself until the mail is freed.
    mail_room_step_back(0, 0);
    mail_room_take_up_later();
    EXPECT_FALSE(has_room(bob, office)) << "it is still to be tried again";
    mail_room_free(1);
    EXPECT_TRUE(has_room(bob, office));
}

TEST_F(Email, TheReaderFindsEveryEnvelopeAndRemovesTheDrainedQueue) {
    // In the second record X-Parlevo-RCPT-TO wins over To, the sender is found on a continuation
    // line past a quoted <no>, and the To in the body is mere text. The third names nobody, yet
    // must be returned with an empty envelope so that the reader can get past it. The fourth has
    // no closing dot, so it is not returned and goes with the file.
    write_file(queue, "From:a@x\nTo: b@x\n.\n"
                      "X-Parlevo-RCPT-TO: c@x\r\nfrom: \"A <no>\"\r\n <d@x>\r\nTo: b@x\r\n\r\nTo: body@x\r\n.\r\n"
                      "Subject: nobody's\n\n.\n"
                      "From: a@x\nTo: unfinished@x\n\ntext\n");
    for (const char* envelope : {"<a@x><b@x>", "<d@x><c@x>", "<><>"}) {
        const auto mail = email_getone();
        ASSERT_TRUE(mail) << envelope;
        EXPECT_EQ(mail->sender + mail->recipient, envelope);
        email_write_upto(*email_eat_message(*mail));
    }
    EXPECT_FALSE(email_getone());
    EXPECT_FALSE(file_exists(queue) || file_exists(dir / "work/email.upto"));

    // This position lies beyond the end of the new, short queue, so it must not be taken as
    // progress in it.
    write_file(dir / "work/email.upto", "5000\n");  // a crash between the two removals
    ASSERT_TRUE(email_message("a@x", "next@x", "s", "text"));
    EXPECT_TRUE(email_getone());
}

TEST_F(Email, SendersTakeTurnsAndAKilledServerNeitherLosesNorRepeatsAMail) {
    constexpr int ann = 1, bob = 2;
    const auto next = [] {
        const auto mail = email_getone();
        return mail ? mail->recipient : "none";
    };
    const auto handle = [&] {
        const std::string recipient = next();
        email_write_upto(*email_eat_message(*email_getone()));
        return recipient;
    };
    for (const char* to : {"a1", "a2", "a3", "a4", "a5"})
        ASSERT_TRUE(email_message("a@x", to, "s", "text", email_privacy::ordinary, ann));
    EXPECT_EQ(handle(), "<a1>");
    for (const char* to : {"b1", "b2"})
        ASSERT_TRUE(email_message("b@x", to, "s", "text", email_privacy::ordinary, bob));
    // Both of bob's mails lie behind all of ann's in the file, but ann has just had her turn, so
    // b1 comes before a2.
    for (const char* to : {"<b1>", "<a2>", "<b2>"}) EXPECT_EQ(handle(), to);

    const auto killed = [] { mail_room_free_all(); };  // what a start does not know
    killed();
    // b1 and b2 lie behind a3 in the file and are done. Even with the payers forgotten, the reader
    // must go back to a3 and not repeat those two.
    EXPECT_EQ(next(), "<a3>");
    ASSERT_TRUE(email_step_back(*email_getone(), time(nullptr)));
    // Saved when a3 is put off and a4 still waits. Writing it back after a4 is put off too leaves
    // a4 in both places, and it must be handled just once: before a5, and not again after a3.
    const std::string progress = read_file(dir / "work/email.upto");
    ASSERT_TRUE(email_step_back(*email_getone(), time(nullptr)));
    write_file(dir / "work/email.upto", progress);  // as if it had been killed between the two files
    killed();
    for (const char* to : {"<a4>", "<a5>"}) EXPECT_EQ(handle(), to);
    EXPECT_EQ(next(), "none");
    email_take_up_later_records_now();
    EXPECT_EQ(handle(), "<a3>");
    EXPECT_EQ(next(), "none");
}

TEST_F(Email, AMailThatWasPutOffIsTriedAgainThoughTheQueueNeverEnds) {
    ASSERT_TRUE(email_message("a@x", "put.off@x", "s", "text"));
    ASSERT_TRUE(email_step_back(*email_getone(), time_now()));
    for (int n = 0; n < 30; n++) ASSERT_TRUE(email_message("e@x", "slow@x", "s", "text"));
    EXPECT_EQ(email_getone()->recipient, "<slow@x>");
    set_clock(time_now() + 100);
    std::vector<std::string> sent;
    // One mail joins and at most one leaves in each round, so the 30 never drain. A reader that
    // took up put-off mails only at the end of the queue would not reach this one in 15 rounds.
    for (int n = 0; n < 15; n++) {
        ASSERT_TRUE(email_message("e@x", "more@x", "s", "text"));
        if (const auto mail = email_getone()) {
            sent.push_back(mail->recipient);
            email_write_upto(*email_eat_message(*mail));
        }
    }
    EXPECT_EQ(std::ranges::count(sent, "<put.off@x>"), 1);
}

TEST_F(Email, OutsideTextCannotAddAHeaderAndUmlautsSurvive) {
    const std::string words(70, 'a');
    // Line breaks become blanks, one for \n and two for \r\n, so the added headers stay inside
    // From and Subject. The text of 141 characters is broken after its first word.
    ASSERT_TRUE(email_message("a@x\nBcc: b@x", "c@x", "hi\r\nX-Parlevo-RCPT-TO: d@x", words + " " + words));
    EXPECT_EQ(take_queue(), "To: c@x\nFrom: a@x Bcc: b@x\n" + no_bounces + own_lines +
                                "Subject: hi  X-Parlevo-RCPT-TO: d@x\nDate\nMessage-ID\n\n" + words + " \r\n" + words +
                                "\n.\n");

    ASSERT_TRUE(email_message("Jörg <j@x>", "c@x", "Grüße", "Grüße"));
    EXPECT_EQ(email_getone()->sender, "<j@x>");
    EXPECT_EQ(take_queue(), "To: c@x\nFrom: =?UTF-8?B?SsO2cmc=?= <j@x>\n" + no_bounces + own_lines +
                                "Subject: =?UTF-8?B?R3LDvMOfZQ==?=\nMIME-Version: 1.0\n"
                                "Content-Type: text/plain; charset=utf-8\nContent-Transfer-Encoding: 8bit\n"
                                "Date\nMessage-ID\n\nGrüße\n.\n");
}

TEST_F(Email, TheManagerGetsHisAlertWithTheFileOrWithoutIt) {
    const std::string report = dir / "crash-1.txt";
    write_file(report, "the report");
    EXPECT_FALSE(email_manager("Trouble", "text"));
    EXPECT_FALSE(email_message_with_file("a@x", "b@x", "s", "text", dir / "missing"));
    EXPECT_EQ(take_queue(), "");

    dir.load("manager boss@x.example\n");
    ASSERT_TRUE(email_manager_with_file("Trouble", "Look here", report));
    const split_mail mail = mail_split(take_queue(), 10);
    EXPECT_TRUE(contains(mail.text, "automatically sent by your Parlevo server at\r\nhttp://test.example"));
    EXPECT_TRUE(contains(mail.text, "Look here"));
    ASSERT_EQ(mail.attachments.size(), 1u);
    EXPECT_EQ(mail.attachments[0].name + "=" + mail.attachments[0].data, "crash_1.txt=the report");

    for (const std::string& no_file : {dir / "missing", std::string()}) {
        ASSERT_TRUE(email_manager_with_file("Trouble", "Look here", no_file));
        EXPECT_TRUE(contains(take_queue(), "Look here"));
    }
    EXPECT_FALSE(contains(dir.log("error"), "tried to open file"));
}

TEST_F(Email, ATemplateIsTranslatedThenFilledAndOnlyItsBodyWrapped) {
    write_file(dir / "lang/Test.txt", "S:Hello ||who||\n:Hallo ||who||\nS:again\n:wieder\n");
    write_file(dir / "lang/Test.dat", "");
    lang_init_do("Test");
    const std::string word(50, 'w'), words = word + " " + word;
    // The phrase is looked up with ||who|| still in it, so translation comes before filling. A
    // value is not filled again, which leaves its own ||long|| standing, and it is cut at its line
    // break, which drops the Bcc. An unknown variable leaves nothing; one not closed on its line
    // stays.
    write_file(dir / "email/t.txt", "Subject: ||long||\r\n\r\n$$Hello ||who||$$ $$again$$ [||none||] ||open\n||long||");
    const email_variable variables[] = {{"who", "$$again$$ ||long||\nBcc: x"}, {"long", words}};

    EXPECT_FALSE(email_template("missing.txt", variables));
    ASSERT_TRUE(email_template("t.txt", variables));
    EXPECT_EQ(take_queue(), "Subject: " + words +
                                "\nDate\nMessage-ID\n\nHallo $$again$$ ||long|| $$again$$ [] ||open\n" + word +
                                " \r\n" + word + "\n\n\n.\n");
}

TEST_F(Email, ThePasswordMailsAreCompleteAndStayOutOfTheLog) {
    std::filesystem::copy(source_path("data/email"), dir / "email");
    for (const bool new_account : {true, false}) {
        ASSERT_TRUE(email_passwd("ann@x.example", "ann7", "pond fox", new_account));
        EXPECT_TRUE(email_getone()->secret);
        const std::string mail = take_queue();
        EXPECT_TRUE(mail.starts_with("To: ann@x.example\nFrom: robot@test.example\n")) << mail;
        EXPECT_TRUE(contains(mail, new_account ? "Your new Parlevo account\n" : "Your Parlevo password\n"));
        EXPECT_TRUE(contains(mail, " pond fox\n") && contains(mail, "ann7") != new_account &&
                    contains(mail, "http://test.example"));
        EXPECT_FALSE(contains(mail, "$$") || contains(mail, "||"));
    }
    EXPECT_EQ(count_of(dir.log("email_out"), "Queued email for sending to [ann@x.example]"), 2);
    EXPECT_FALSE(contains(dir.log("email_out"), "pond"));
}
