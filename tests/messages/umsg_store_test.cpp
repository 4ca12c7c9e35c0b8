// Bucket files and summaries: their bytes, and that no crash, damage or full disk loses a message.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <random>

#include "base/bytes.h"
#include "messages/umsg_count.h"
#include "store_site.h"

namespace fs = std::filesystem;

namespace {

// Where the records begin: 9 bytes of version and count, then 500 index lines of 34 bytes, so 9 +
// 500 * 34 = 17,009.
constexpr size_t records_at = 17'009;

class Store : public store_site {
protected:
    static void expect_counted_right() { EXPECT_EQ(shown(summary()), shown(umsg_recount(bob, summary()))); }

    // Runs `work` in a process of its own that ends without saving anything, by itself or killed after that time.
    static void crash_during(const std::function<void()>& work, int kill_after_us = 0) {
        // Nothing loaded earlier may stay in this process, for the child is about to change the
        // files behind its back.
        restart();
        const pid_t child = fork();
        if (child == 0) {
            work();
            // SIGKILL cannot be caught, so no destructor or exit handler of the child gets to save
            // anything.
            raise(SIGKILL);
        }
        // A child that has already ended keeps its pid until waitpid, so a late kill hits nobody
        // else.
        if (kill_after_us > 0) usleep(kill_after_us), kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        ASSERT_EQ(WTERMSIG(status), SIGKILL);
    }
};

TEST_F(Store, AMessageLiesWhereItsIdSays) {
    // A bucket holds 500 ids and is named after its first; the directory is the id divided by
    // 50,000, modulo 100. 123,456 gives m2, m123000 and slot 456, whose line is at 9 + 456 * 34 =
    // 15,513. For 5,000,123 the quotient is 100, which leads back to m0.
    const struct {
        int mid;
        const char *file, *second_attachment;
        size_t line_at;
    } cases[] = {
        {1, "m0/m0.dat", "m0/att0/att1-2.dat", 43},
        {500, "m0/m500.dat", "m0/att500/att500-2.dat", 9},
        {123'456, "m2/m123000.dat", "m2/att123000/att123456-2.dat", 15'513},
        {5'000'123, "m0/m5000000.dat", "m0/att5000000/att5000123-2.dat", 4191},
    };
    for (const auto& each : cases) {
        // These large values must not widen the index line, which stays at 34 bytes; the record
        // has them in full.
        umsg message = {{}, {.type = umsg_type(12), .folder_num = 150, .replied = true}};
        message.mid = each.mid;
        message.read = 1;
        message.attachments.resize(10);
        ASSERT_TRUE(umsg_write_to_file(message, bob));
        const std::string file = read_file(path(each.file));
        EXPECT_EQ(file.substr(0, 9), "01\r\n001\r\n");
        EXPECT_EQ(file.substr(each.line_at, 34), "1:10010999|" + std::to_string(now) + "|0000017009\r\n");
        EXPECT_EQ(count_of(file, "0000000000|0000000000|0000000000\r\n"), 499);
        EXPECT_EQ(file.substr(records_at), umsg_encode(message) + "\r\n");
        EXPECT_EQ(file_user_attachment_name(bob, each.mid, 1), path(each.second_attachment));
        EXPECT_FALSE(umsg_write_to_file(message, bob)) << "its slot is taken";
        EXPECT_EQ(read_file(path(each.file)), file);
    }
    // Free slots, an absent bucket and numbers that are no id, up to the ends of int where
    // arithmetic could overflow.
    for (const int absent : {0, 2, 1000, -1, -501, INT32_MAX, INT32_MIN})
        EXPECT_FALSE(umsg_read(bob, absent)) << absent;
}

TEST_F(Store, ARecordMayBeOfAnyLength) {
    // Escaping doubles the bars and line feeds, so this record takes more than 640,000 bytes. The
    // search below must still step over it to message 3.
    umessage_parameters request = letter(std::string(20'000, '|'));
    request.subject = std::string(300'000, '\n');
    request.signature = std::string("a\0b", 3);
    fill(1);
    const int mid = stored(request);
    fill(1);
    restart();
    const umsg message = umsg_read(bob, mid).value();
    EXPECT_TRUE(message.text == request.text && message.subject == request.subject);
    EXPECT_EQ(message.signature, request.signature);
    EXPECT_EQ(ids({.words = {"hello"}}), (id_list{1, 3}));
}

TEST_F(Store, IdsBeginAgainAtTheirEndAndPassOverWhatIsThere) {
    fill(2);
    // The next message gets the highest id. After it the count starts again at 1, and as 1 and 2
    // are taken, the following one gets 3.
    skip_to(umsg_highest_mid);
    EXPECT_EQ(stored(letter("last")), umsg_highest_mid);
    EXPECT_EQ(umsg_read_last(bob).value().text, "last");
    EXPECT_EQ(stored(letter()), 3);
}

TEST_F(Store, TheSummaryFileHasItsFormAndIsWrittenOnlyAfterAChange) {
    // After the leading version the nth number is n, except for the sixth, so a value read into
    // the wrong field shows. The loop adds times for 100 buckets; the 101st has none and is taken
    // as changed now.
    std::string times, file = "1|1|2|3|4|5|50400|7|8|9|10|11|12|13|14|15|16|17|18|19|20|21|22|\r\n";
    for (int bucket = 0; bucket < 100; bucket++) times += " " + std::to_string(1000 + bucket);
    write_file(path("msg.sum"), file + "b" + times + "\n# anything\n");
    const umsg_summary& s = summary();
    EXPECT_EQ(std::tie(s.first_sent_time, s.first_read_time, s.last_bid, s.num_unread_seen_yet),
              std::tuple(8, 9, 12, 13));
    EXPECT_EQ(s.last_change, now) << "a bucket without a time has just changed";
    // Nothing has been changed yet, so the file must stay as it is, down to the line that a save
    // would drop.
    umsg_idle();
    EXPECT_TRUE(read_file(path("msg.sum")).ends_with("# anything\n"));

    umsg_change_summary(bob);
    umsg_idle();
    const std::string saved = read_file(path("msg.sum"));
    EXPECT_TRUE(saved.starts_with(file + "b" + times + "\nb " + std::to_string(now) + "\n# num_tot 1\n")) << saved;
    EXPECT_TRUE(saved.ends_with("\n# last_login_id 21\n# account_creation_time 22\n"));
    EXPECT_EQ(read_file(dir / "work/msg_unsaved.dat"), "");

    restart();
    fs::remove(path("msg.sum"));
    // With msg.sum gone this file is read instead. It ends after 12 fields, and the later ones get
    // defaults: no trash, and the present time for the account's creation.
    write_file(path("msg.sum.tmp"), "1|1|2|3|4|5|6|7|8|9|10|11|12|\r\n");
    EXPECT_EQ(std::tie(summary().last_bid, summary().num_trash, summary().account_creation_time),
              std::tuple(12, 0, now));
}

TEST_F(Store, ASummaryCutToAnyLengthOrGoneOrOldLosesNothing) {
    umsg broadcast = {.owner_uid = broadcast_store_uid, .mid = 1, .read = 1};
    ASSERT_TRUE(umsg_write_to_file(broadcast, broadcast_store_uid));
    umsg_change_summary(bob).last_bid = 1;
    fill(1);
    ASSERT_TRUE(umsg_save_summary(bob));
    const std::string older = read_file(path("msg.sum"));

    umessage_parameters with_file = letter();
    with_file.attachments = {{"a", "text/plain", "12345"}};
    stored(with_file);
    // 1499 is the last id of its bucket, so the next three messages are spread over buckets 1000
    // and 1500.
    skip_to(1499);
    for (const umsg_type type : {umsg_type::sent, umsg_type::draft, umsg_type::received}) stored(type, true);
    umsg_trash2(bob, 1, false);
    umsg_delete2(bob, stored(letter()), false);
    const std::string right = shown(summary());
    restart();

    const std::string whole = read_file(path("msg.sum"));
    // The last round, one past the full length, removes the file altogether.
    for (size_t length = 0; length <= whole.size() + 1; length++) {
        write_file(path("msg.sum"), whole.substr(0, length));
        if (length > whole.size()) fs::remove(path("msg.sum"));
        ASSERT_EQ(shown(summary()), right) << length;
        ASSERT_EQ(summary().bucket_times, std::vector<time_t>(4, now)) << length;
        restart();
    }

    // This summary knows of message 1 alone. The next id has to come from the buckets, where the
    // deleted 1502 still holds its place, hence 1503.
    write_file(path("msg.sum"), older);
    EXPECT_EQ(stored(letter()), 1503) << "not even the id of a deleted message is used again";
    EXPECT_EQ(ids(), (id_list{2, 1499, 1500, 1501, 1503}));
}

TEST_F(Store, ASummaryThatCannotBeReadIsNotTakenForAnEmptyOne) {
    fill(1);
    restart();
    fs::rename(path("msg.sum"), path("aside"));
    // A directory of that name makes reading fail in another way than a missing file does.
    // Counting from nothing here would forget what the real summary holds, so changes are refused.
    fs::create_directory(path("msg.sum"));
    EXPECT_EQ(umessage_addf5(letter()).text, "Message creation failed (id=-1)");
    EXPECT_FALSE(umsg_delete2(bob, 1, false));

    fs::remove(path("msg.sum"));
    fs::rename(path("aside"), path("msg.sum"));
    // The failures must not have left an empty summary waiting to be saved, or it would now
    // replace the file just put back.
    umsg_idle();
    EXPECT_EQ(stored(letter()), 2);
}

TEST_F(Store, KilledAtAnyMomentItKeepsWhatWasAnsweredAndCountsItRight) {
    std::mt19937 random(1);
    // The kill can cut our own notes too, though only between two pages: ids of four bytes never lie across two.
    const std::string answered = dir / "answered";
    // The text follows from the id, with 0 to 9,000 dots after it, so the final pass can tell a
    // whole record from one that was cut or mixed up.
    const auto text_of = [](int mid) { return std::to_string(mid) + std::string(mid % 7 * 1500, '.'); };
    for (int round = 0; round < 40; round++) {
        crash_during(
            [&] {
                for (int i = 0; i < 2000; i++) {
                    const int mid = stored(letter(text_of(umsg_nextid(bob))));
                    std::string note;
                    append_be32(note, mid);
                    // Written after the delivery has answered, so each id in the notes must have
                    // outlived the kill.
                    append_file(answered, note);
                    umsg_modify_one(bob, 1 + random() % mid, {.trash = random() % 2, .read = random() % 2});
                    if (i % 50 == 49) umsg_idle();
                }
            },
            1 + random() % 30'000);
        expect_counted_right();
    }

    const id_list all = ids({.trash = umsg_place::anywhere, .page_size = 0});
    const std::string notes = read_file(answered);
    for (size_t at = 0; at < notes.size(); at += 4) {
        const int mid = int(get_be32(&notes[at]));
        ASSERT_TRUE(std::ranges::binary_search(all, mid)) << mid;
    }
    EXPECT_EQ(umsg_for_each(bob, [&](const umsg& m) { ASSERT_EQ(m.text, text_of(m.mid)); }), std::ssize(all));
    EXPECT_EQ(summary().num_tot, std::ssize(all));
}

TEST_F(Store, AChangeThatCouldNotBeNotedIsCountedAfterACrashAllTheSame) {
    fill(2);
    umsg_change_summary(bob).last_login_id = 7;
    restart();
    fs::remove(dir / "work/msg_unsaved.dat");
    // With a directory in its place bob cannot be noted as unsaved, yet the next count must see
    // the trashing.
    fs::create_directory(dir / "work/msg_unsaved.dat");
    crash_during([] { umsg_trash2(bob, 1, false); });

    EXPECT_EQ(ids({.trash = umsg_place::in_trash}), id_list{1});
    EXPECT_EQ(summary().last_login_id, 7) << "what the buckets cannot tell is kept";
    expect_counted_right();
}

TEST_F(Store, ANoteThatACrashCutShortDoesNotSwallowTheNext) {
    fill(2);
    restart();
    // The last note has no line end. Bob's uid 2 put straight after it would read as 122, so the
    // next note must begin a line of its own.
    write_file(dir / "work/msg_unsaved.dat", "77\n12");
    crash_during([] { umsg_trash2(bob, 1, false); });
    expect_counted_right();
}

TEST_F(Store, WhatAKillLeavesHalfWrittenIsMended) {
    crash_during([] { fill(2); });
    std::string file = read_file(path("m0/m0.dat"));
    const size_t whole_size = file.size();
    file.replace(9 + 2 * 34 + 22, 10, "0000000000");  // the index line of the second ends before its offset
    // Counts a third message, of which just the start of a record follows. Mending sets the count
    // back to 2 and cuts the file to its former size.
    file.replace(4, 3, "003");
    write_file(path("m0/m0.dat"), file + "23|3|0|0|17");
    write_file(path("m0/m500.dat"), "01\r\n000\r\n00000");

    EXPECT_EQ(ids({.words = {"Hello"}}), (id_list{1, 2}));
    EXPECT_EQ(read_file(path("m0/m0.dat")).substr(0, 9), "01\r\n002\r\n");
    EXPECT_EQ(fs::file_size(path("m0/m0.dat")), whole_size);
    skip_to(500);
    EXPECT_EQ(umsg_read(bob, stored(letter("next"))).value().text, "next");
    expect_counted_right();
}

TEST_F(Store, TheFirstChangeAfterACrashIsNotUndoneByTheNext) {
    crash_during([] { fill(3); });
    // The crash left the saved summary behind the buckets, so this change has to build on a fresh
    // count and still be there after the restart.
    EXPECT_EQ(umsg_modify_list(bob, id_list{1, 2}, {.remove = true}).count, 2);
    restart();
    EXPECT_EQ(ids(), id_list{3});
    expect_counted_right();
}

TEST_F(Store, ABroadcastThatWasGivenBeforeACrashIsNotGivenAgain) {
    umsg broadcast = {.owner_uid = broadcast_store_uid, .mid = 1, .read = 2};
    fill(1);
    ASSERT_TRUE(umsg_write_to_file(broadcast, broadcast_store_uid));
    // The copy is in the box, but the summary that would remember it was not saved. The second
    // login has to learn from the copy itself that it was given.
    crash_during([] { log_in(bob); });
    log_in(bob);
    EXPECT_EQ(ids(), (id_list{1, 2}));
}

TEST_F(Store, ADamagedBucketHidesNoOtherAndARepairGetsPastIt) {
    fill(1);
    skip_to(500);
    fill(1);
    skip_to(1010);
    fill(1);
    restart();
    // Bucket 500 stays whole. The next id would fall into the damaged bucket 1000, so even a new
    // letter is refused until the repair.
    for (const char* name : {"m0/m0.dat", "m0/m1000.dat"}) write_file(path(name), std::string(records_at + 50, '\0'));
    EXPECT_FALSE(umessage_addf5(letter()));
    EXPECT_FALSE(umsg_set_read(bob, 1, true));

    ASSERT_TRUE(umsg_repair(bob));
    EXPECT_EQ(std::tie(summary().num_tot, summary().first_unread_id), std::tuple(1, 500));
    // The repair moves on past ids 1000 to 1499 and leaves the damaged file untouched.
    EXPECT_EQ(stored(letter()), 1501);
    EXPECT_EQ(read_file(path("m0/m1000.dat")), std::string(records_at + 50, '\0'));
}

TEST_F(Store, AFullDiskRefusesAndLeavesTheStoreAsItWas) {
    fs::create_directories(path(""));
    const small_disk disk(file_user_dir(bob), 200);
    if (!disk.mounted()) GTEST_SKIP() << "no mounts here";
    fill(1);
    ASSERT_TRUE(umsg_save_summary(bob));
    const std::string before = read_file(path("m0/m0.dat")), counted = shown(summary());
    const std::string not_appended = "Failed to append to user message file \n";

    umessage_parameters request = letter(std::string(20'000, 'x'));
    // Leaves room for the small attachment but not for the text of 20,000 bytes.
    disk.fill(8192);
    EXPECT_EQ(umessage_addf5(request).text, not_appended);
    request.attachments = {{"a", "", "fits"}};
    EXPECT_EQ(umessage_addf5(request).text, not_appended);
    request.attachments.push_back({"b", "", std::string(50'000, 'x')});
    EXPECT_EQ(umessage_addf5(request).text, "Failed to save attachment file\n");
    // Attachments that were already written are removed again when a later step fails.
    EXPECT_TRUE(fs::is_empty(path("m0/att0")));
    EXPECT_EQ(read_file(path("m0/m0.dat")), before);
    EXPECT_EQ(shown(summary()), counted);

    skip_to(500);
    // A new bucket needs 17,009 bytes before its first record, more than is left, and the
    // unfinished file must not stay behind.
    EXPECT_EQ(umessage_addf5(letter()).text, not_appended);
    EXPECT_FALSE(file_exists(path("m0/m500.dat")));
    disk.fill();
    EXPECT_FALSE(umsg_clear_deleted(bob));
    // Marking as read changes bytes in place and needs no further space, so it works on a full
    // disk where the clearing above does not.
    EXPECT_TRUE(umsg_set_read(bob, 1, true));
    umsg_idle();
    finish_turns();
    disk.free_ballast();
    umsg_idle();
    finish_turns();
    EXPECT_TRUE(contains(read_file(path("msg.sum")), "# first_read_id 1\n")) << "a failed save is tried again";
    EXPECT_EQ(stored(request), 500);
    expect_counted_right();
}

TEST_F(Store, AnOldFileIsConvertedOnceEvenWhenThatIsInterrupted) {
    const auto line = [](int mid, const std::string& tail) {
        return "12|" + std::to_string(mid) + "|0|1000|2|1|1|Ann|1|2|0|Bob|0|0|0|1000|0|0|0|" + tail + "\n";
    };
    // Message 600 stands before 3, one line is no record, and id 3 is there twice. The second 3 is
    // kept under the next free id, 601.
    const std::string old =
        "100\n" + line(600, "late|a.txt|text/plain") + "rubbish\n" + line(3, "early") + line(3, "twin");
    write_file(path("msg.dat"), old);
    write_file(path("msg600.dat"), "12345");
    ASSERT_TRUE(user_value_set(bob, "last_bid", "4"));

    EXPECT_EQ(ids(), (id_list{3, 600, 601}));
    EXPECT_EQ(umsg_read(bob, 601).value().text, "twin");
    EXPECT_EQ(umsg_read(bob, 600).value().attachments.at(0).size, 5);
    EXPECT_EQ(read_file(path("m0/att500/att600.dat")), "12345");
    EXPECT_EQ(read_file(path("msg.old")), old);
    EXPECT_EQ(summary().last_bid, 4);
    expect_counted_right();

    restart();
    fs::remove(path("msg.sum"));
    // As after a conversion broken off halfway: 3 is already in a bucket and must not be added
    // twice, while 4 still has to come over.
    write_file(path("msg.dat"), "100\n" + line(3, "early") + line(4, "not reached before"));
    EXPECT_EQ(ids(), (id_list{3, 4, 600, 601}));
    expect_counted_right();
}

TEST_F(Store, ADeletedUsersDirectoryStaysAway) {
    fill(1);
    ASSERT_TRUE(user_del(1, bob));
    // Saving a summary that still waits for it would make the directory again.
    umsg_idle();
    EXPECT_FALSE(file_exists(file_user_dir(bob)));
    EXPECT_FALSE(umsg_read(bob, 1));
}

}  // namespace
