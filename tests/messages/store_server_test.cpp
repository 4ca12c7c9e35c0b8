// The store under the real server: old files, a kill in the middle of the work, a disk that fills.
#include <signal.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <thread>

#include <gtest/gtest.h>

#include "base/lib_text.h"
#include "messages/umsg.h"
#include "support/test_user.h"

namespace fs = std::filesystem;

namespace {

constexpr long mb = 1024 * 1024;

// The u0 is fixed, which fits the low user ids of these tests.
std::string file_of(int uid, const std::string& name) {
    return "users/u0/" + std::to_string(uid) + "/" + name;
}

// The messages that the index lines of his buckets point to.
std::vector<umsg> messages_of(const test_server& server, int uid) {
    std::vector<umsg> messages;
    // Each bucket file covers 500 message ids and is named after the first: m0 has 0 to 499, m500
    // has 500 to 999. It begins with 9 bytes of header and 500 index lines of 34 bytes, 17,009
    // bytes in all, so a shorter file has no full index and ends the walk.
    for (int first = 0;; first += 500) {
        const std::string file = server.read(file_of(uid, "m0/m" + std::to_string(first) + ".dat"));
        if (file.size() < 17'009) return messages;
        for (int slot = 0; slot < 500; slot++) {
            // An index line is three fields of ten digits with bars between them and a line break.
            // A leading 1 marks a slot in use, and the third field, from column 22 on, is the
            // offset of the message in the same file.
            const std::string_view line = std::string_view(file).substr(9 + 34 * slot, 34);
            if (line[0] != '1') continue;
            const size_t offset = str_to_int(line.substr(22));
            // The id is given by the place of the slot. Where nothing can be decoded, value()
            // throws, so a wrong offset fails the test instead of passing as a missing message.
            messages.push_back(umsg_decode_want(std::string_view(file).substr(offset), first + slot).value());
        }
    }
}

int count_holding(const std::vector<umsg>& messages, std::string_view text) {
    return static_cast<int>(std::ranges::count_if(messages, [&](const umsg& m) { return contains(m.text, text); }));
}

std::string send(test_user& from, const std::string& to, const std::string& text) {
    return from.send("u_send_message", {{"to", to}, {"message", text}}).body;
}

// The users are made by a running server, then bob's store is swapped for an old file while it is
// down. The repair runs against the restarted server and must turn that file into a bucket and a
// summary, after which new messages have to fit in.
TEST(StoreServer, AnOldMessageFileIsConvertedAndRepaired) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.create() && bob.create());
    ASSERT_EQ(server.stop(), 0);
    fs::remove(server.path(file_of(2, "msg.sum")));
    const std::string old = "100\n12|7|0|1100000000|2|1|1|Ann|1|2|0|Bob|0|1|0|1100000000|0|0|0|old\\ntext\n";
    server.write(file_of(2, "msg.dat"), old);

    ASSERT_TRUE(server.start());
    const std::string reply = server.tool({"-repair_msg", "bob"}).output;
    EXPECT_TRUE(contains(reply, "Repaired message summary file for user \"bob\" (2)")) << reply;
    // The report shows the summary before and after the repair, so the old last_mid of 7 has to
    // stand ahead of the new heading.
    EXPECT_LT(reply.find("# last_mid 7"), reply.find("*** New Summary:"));
    EXPECT_TRUE(contains(reply, "# last_mid 500"));
    EXPECT_FALSE(server.exists(file_of(2, "msg.dat")));
    EXPECT_EQ(server.read(file_of(2, "msg.old")), old);
    const std::string bucket = server.read(file_of(2, "m0/m0.dat"));
    ASSERT_TRUE(bucket.starts_with("01\r\n001\r\n"));
    // Message 7 has its index line at 9 + 34 * 7 = 247. Its record is the first one, so it starts
    // right behind the index at 17,009.
    EXPECT_EQ(bucket.substr(247, 34), "1010000000|1100000000|0000017009\r\n");
    EXPECT_EQ(bucket.substr(17'009),
              "23|7|0|0|1100000000|2|1|1|Ann||1|2|0||Bob|0|0|1|0|1100000000|0|0|0|0|0|0|0|0|0|0|0|old\\ntext||0|\r\n");
    // The record is 98 bytes long, and 17,009 + 98 = 17,107 is the size of the bucket given here.
    EXPECT_TRUE(server.read(file_of(2, "msg.sum")).starts_with("1|1|0|0|7|0|500|17107|0|1100000000|0|0|"));
    EXPECT_TRUE(contains(server.command("cmd_repair_msg_nobody"), "No such user \"nobody\""));

    EXPECT_TRUE(contains(server.command("send_message(2,Hello)"), "+OK"));
    EXPECT_TRUE(contains(server.command("send_message(9,Hello)"), "-ERROR No such user (1:9)"));
    ASSERT_TRUE(bob.login());
    // As last_mid is now 500, the next message is number 501 and goes to the second bucket.
    EXPECT_TRUE(match_of(bob.get("cmd=show_msg_content&mid=501").body, "Hello at [0-9]{10}"));

    ASSERT_EQ(server.stop(), 0);
    // Thirteen bytes end inside the first line of the summary. The messages themselves are in the
    // buckets, so all three must still be listed after the next delivery.
    fs::resize_file(server.path(file_of(2, "msg.sum")), 13);
    ASSERT_TRUE(server.start() && bob.login());
    EXPECT_TRUE(contains(send(bob, "bob", "After the cut"), "Sent to"));
    const std::string list = bob.get("cmd=read_old_messages").body;
    EXPECT_TRUE(contains(list, "old") && contains(list, "Hello at") && contains(list, "After the cut"));
}

// Each of 1000 texts goes to ten users, and the server is killed four times on the way. What
// counts is the answer: a text that was answered must be in each store exactly once, neither lost
// nor doubled by the restart.
TEST(StoreServer, KilledDuringTenThousandDeliveriesItHasEachThatWasAnsweredOnce) {
    constexpr int recipients = 10, sends = 1000, kills = 4;
    test_server server("log_actions off\n");
    test_user sender(server, "user1", desktop_client);
    std::string everybody, accounts;
    for (int uid = 1; uid <= recipients; uid++) {
        everybody += "user" + std::to_string(uid) + ",";
        accounts += "user=\"user" + std::to_string(uid) + "\" pass=\"" + sender.password + "\"\n";
    }
    ASSERT_TRUE(server.start());
    server.write("add_users.txt", accounts);
    server.command("cmd_add_users_txt");

    std::vector<std::string> answered;
    int tried = 0;
    for (int round = 1; round <= kills; round++) {
        ASSERT_TRUE(sender.login());
        std::thread killer;
        // Each text has a number of its own, so copies can be counted later. The loop ends with
        // the first send that fails, and that text is not noted as answered: it may or may not
        // have been stored.
        for (std::string text; contains(send(sender, everybody, text = "#" + std::to_string(++tried)), "Sent to");) {
            answered.push_back(text);
            // The kills are set off at 250, 500, 750 and 1000 answers. The delay grows from 0.7 to
            // 2.8 ms while sending goes on, so that they strike at different points of the work.
            if (std::ssize(answered) == sends * round / kills)
                killer = std::thread([&] { std::this_thread::sleep_for(round * 700us), server.end_by(SIGKILL); });
        }
        // If sending broke off before the kill was due there is no thread, and join() would throw.
        ASSERT_TRUE(killer.joinable()) << sender.last.body;
        // The thread uses round by reference and ends the server, so it must be done before the
        // restart and the next round.
        killer.join();
        ASSERT_TRUE(server.start());
    }
    ASSERT_EQ(server.stop(), 0);

    for (int uid = 1; uid <= recipients; uid++) {
        const std::vector<umsg> messages = messages_of(server, uid);
        std::map<std::string, int> times;
        // The sender is one of the recipients and has sent copies as well. They add 0 here, but
        // they do count in num_tot below.
        for (const umsg& message : messages) times[message.text] += message.type == umsg_type::received;
        for (const std::string& text : answered) ASSERT_EQ(times[text], 1) << text << " for user " << uid;
        EXPECT_TRUE(
            contains(server.read(file_of(uid, "msg.sum")), "# num_tot " + std::to_string(messages.size()) + "\n"));
    }
}

// First the guard refuses messages while there is still room, then with the guard off a write
// fails for real. In both cases the sender must hear of it, and what was stored before must
// outlast a kill.
TEST(StoreServer, ALowDiskRefusesMessagesAndAFullOneLosesNone) {
    test_server server("min_free_disk_space 25 MB\n", 100 * 1024);
    if (!server.disk().mounted()) GTEST_SKIP() << "no mounts here";
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client), bob(server, "bob", desktop_client);
    ASSERT_TRUE(ann.join() && bob.join());

    server.disk().fill(24 * mb + mb / 2);
    std::this_thread::sleep_for(3s);  // the guard trusts its last figure for a moment
    for (const char* text : {"one", "two"})
        EXPECT_TRUE(contains(send(ann, "bob", text), "Server free disk space is too low. Try again later.")) << text;
    const std::vector<umsg> alerts = messages_of(server, ann.uid);
    // Two refusals lead to one alert, and the 24.5 MB left are given as 24.
    EXPECT_EQ(count_holding(alerts, "Free disk space has dropped below minimum of 25 MB to 24 MB"), 1);
    ASSERT_FALSE(alerts.empty());
    EXPECT_EQ(std::tie(alerts.back().from_uid, alerts.back().from_display, alerts.back().priority),
              std::tuple(0, "Parlevo System", 1));
    // There is no wait this time: once there is room again, the next message must go through at
    // once.
    server.disk().fill(34 * mb);
    EXPECT_TRUE(contains(send(ann, "bob", "three"), "Sent to online user"));

    // With a minimum of 0 the send gets as far as the write, where 19,000 bytes cannot fit into
    // the 8,192 left.
    server.set("min_free_disk_space 0\n");
    ASSERT_TRUE(server.reload());
    server.disk().fill(8192);
    EXPECT_TRUE(contains(send(ann, "bob", std::string(19'000, 'x')), "Failed to append to user message file"));
    server.end_by(SIGKILL);
    server.disk().free_ballast();
    ASSERT_TRUE(server.start() && ann.login());
    EXPECT_TRUE(contains(send(ann, "bob", "four"), "Sent to"));
    std::string texts;
    for (const umsg& message : messages_of(server, bob.uid)) texts += message.text + " ";
    // Neither the refused texts nor any part of the long one may turn up, and the store must take
    // new messages after the failed write.
    EXPECT_EQ(texts, "three four ");
}

TEST(StoreServer, ALowDiskCountsTheFilesWithWhichAStoreBegins) {
    test_server server("min_free_disk_space 25 MB\n", 100 * 1024);
    if (!server.disk().mounted()) GTEST_SKIP() << "no mounts here";
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client), bob(server, "bob"), cid(server, "cid");
    ASSERT_TRUE(ann.join() && bob.join() && cid.join());
    EXPECT_TRUE(contains(send(ann, "bob", "one"), "Sent to"));

    // This leaves 3.5 MB above the minimum. Bob has had a store since the first message, while
    // cid's would have to be started, so the same small message passes for one and not for the
    // other.
    server.disk().fill(28 * mb + mb / 2);
    std::this_thread::sleep_for(3s);  // the guard trusts its last figure for a moment
    EXPECT_TRUE(contains(send(ann, "cid", "two"), "free disk space is too low for this message"));
    EXPECT_TRUE(contains(send(ann, "bob", "three"), "Sent to"));
}

TEST(StoreServer, ALongTextForManyTakesAQuarterOfTheRoomOrReachesNobody) {
    test_server server("min_free_disk_space 25 MB\n", 100 * 1024);
    if (!server.disk().mounted()) GTEST_SKIP() << "no mounts here";
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client);
    ASSERT_TRUE(ann.join());
    std::string all;
    for (int n = 0; n < 10; n++) {
        const std::string name = "user" + std::to_string(n);
        ASSERT_TRUE(contains(server
                                 .post({{"cmd", "r_newuser"},
                                        {"user", name},
                                        {"display", name},
                                        {"pass", "pass-word-1"},
                                        {"pass2", "pass-word-1"},
                                        {"v1", "2.9e"}})
                                 .body,
                             "success"));
        all += name + ",";
    }
    // The short message gives everyone a store, so the refusal below is due to the long text and
    // not to the files of new stores.
    EXPECT_TRUE(contains(send(ann, all, "Hello"), "Sent to"));
    server.disk().fill(30 * mb + mb / 2);
    std::this_thread::sleep_for(3s);  // the guard trusts its last figure for a moment
    // Made of line breaks because each is stored as two characters, which makes the record longer
    // than the text.
    std::string text;
    while (text.size() < 19'900) text += "x\n";
    EXPECT_TRUE(contains(send(ann, all, text), "free disk space is too low for this message"));
    // A refusal holds for the whole list: Hello is still the only message of users 2 to 11, ann
    // being user 1. The same text for one recipient fits into the 5.5 MB above the minimum.
    for (int uid = 2; uid < 12; uid++) EXPECT_EQ(messages_of(server, uid).size(), 1u) << uid;
    EXPECT_TRUE(contains(send(ann, "user1", text), "Sent to"));
}

TEST(StoreServer, EveryStoredAttachmentIsScannedOrTheLogSaysWhyNot) {
    test_server server;
    const std::string scanner = server.path("the scanner");
    // The script goes on only if its second argument is still the literal $FILE$, so just the
    // first one in the setting may be replaced. It takes the path from behind --file= and deletes
    // a file with the word infected in it.
    write_file(scanner, "#!/bin/sh\necho scanning && [ \"$2\" = '$FILE$' ] || exit\n"
                        "if /bin/grep -q infected \"${1#--file=}\"; then /bin/rm \"${1#--file=}\"; fi\n");
    fs::permissions(scanner, fs::perms::owner_all);
    // The quotes are needed because the path of the scanner has a space in it.
    server.set("external_viruschecker \"" + scanner + "\" --file=$FILE$ $FILE$\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.join() && bob.join());
    const auto send_files = [&] {
        ann.upload("u_send_message", {{"to", "bob"}},
                   {{"attach", "a", "a/b", "clean"}, {"attach2", "b", "a/b", "infected"}});
    };
    send_files();
    for (const int uid : {ann.uid, bob.uid}) {
        // The 4096 is what the clean file counts for, though it has only five bytes. The scan may
        // end after the send was answered, hence the wait.
        const size_t used = server.read(file_of(uid, "m0/m0.dat")).size() + 4096;  // what is gone takes up no quota
        EXPECT_TRUE(server.wait_for(file_of(uid, "msg.sum"), "# quota_used " + std::to_string(used) + "\n"));
    }
    EXPECT_EQ(bob.get("cmd=msg_attachment&mid=1&aid=0").body, "clean");
    EXPECT_TRUE(contains(bob.get("cmd=msg_attachment&mid=1&aid=1").body, "That attachment has been deleted"));

    // One setting has no place for the file name and the other names a program that is not there.
    // Files are sent anew after each reload, so that each setting has something to scan.
    for (const auto& [command, error] : {std::pair{"/bin/true", "No $FILE$ found in virus scan process (/bin/true)"},
                                         {"/no/scanner $FILE$", "Could not spawn [/no/scanner /"}}) {
        server.set(std::string("external_viruschecker ") + command + "\n");
        ASSERT_TRUE(server.reload());
        send_files();
        EXPECT_TRUE(server.wait_for("log/error.log", error));
    }
}

TEST(StoreServer, AFewScannersRunAtOnceAndAKillLosesNoFileThatWaits) {
    test_server server;
    const std::string scanner = server.path("scanner"), begun = server.path("begun"), go = server.path("go");
    // Each scanner notes its file and then hangs until the file go exists, which keeps the number
    // running at once in view.
    write_file(scanner, "#!/bin/sh\necho \"$1\" >>" + begun + "\nwhile [ ! -e " + go + " ]; do /bin/sleep 0.1; done\n");
    fs::permissions(scanner, fs::perms::owner_all);
    server.set("external_viruschecker " + scanner + " $FILE$\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    for (int n = 0; n < 4; n++)
        ann.upload("u_send_message", {{"to", "ann"}}, {{"attach", "a", "a/b", "A"}, {"attach2", "b", "a/b", "B"}});
    const auto scans = [&] { return std::ranges::count(read_file(begun), '\n'); };
    EXPECT_TRUE(eventually([&] { return scans() == 4; })) << scans();

    server.end_by(SIGKILL);
    // Written before the restart, so that the scanners started from then on end without hanging.
    write_file(go, "");
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(eventually([&] { return !server.exists("work/unscanned.dat"); }));
    for (int mid = 1; mid <= 4; mid++)
        for (const char* end : {".dat", "-2.dat"})
            EXPECT_TRUE(contains(read_file(begun), "/att" + std::to_string(mid) + end)) << mid;
    // The four begun before the kill may run again. Four messages with two files each, in a sent
    // and a received copy, make 16, so the restart adds no more than that.
    EXPECT_LE(scans(), 4 + 16);
}

TEST(StoreServer, TheManagerFindsTheReportOfACrashAmongHisMessages) {
    test_server server("manager_instant_message_to bob\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann"), bob(server, "bob");
    ASSERT_TRUE(ann.create() && bob.create());
    ASSERT_TRUE(server.wait_for("log/info.log", "END EVERY60"));  // from then on it is known to have been running
    server.end_by(SIGKILL);
    // The traces of a crash are laid by hand while the server is down, for the next start to find.
    for (const char* marker : {"work/did.crash", "log/crash.log.valid"}) server.write(marker, "x");
    server.write("log/crash.log", "The last words");

    ASSERT_TRUE(server.start());
    ASSERT_TRUE(eventually([&] { return !messages_of(server, 2).empty(); }));
    const umsg alert = messages_of(server, 2).back();
    EXPECT_TRUE(alert.text.starts_with("Error on your Parlevo server at ")) << alert.text;
    ASSERT_EQ(alert.attachments.size(), 1u);
    EXPECT_EQ(alert.attachments[0].name, "crash.log");
    ASSERT_TRUE(bob.login());
    EXPECT_EQ(bob.get("cmd=msg_attachment&aid=0&mid=" + std::to_string(alert.mid)).body, "The last words");
    // The setting names bob, so ann gets nothing, although she is the first user.
    EXPECT_TRUE(messages_of(server, 1).empty());
}

}  // namespace
