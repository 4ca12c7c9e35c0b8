// What happens to stored messages, and the lists that show them.
#include <map>
#include <random>

#include "base/lib_encode.h"
#include "messages/sendmsg.h"
#include "messages/umsg_count.h"
#include "store_site.h"

namespace {

using enum umsg_type;
using Change = store_site;
using List = store_site;

// The limits for old messages are in whole days, so the tests that need age move the clock in this
// step.
constexpr int day_s = 86'400;

TEST_F(Change, TheIndexTimeFollowsTheKindOfMessageAndOfChange) {
    // The values are indices into the array of expected times below, so their order must match it:
    // before, now, 0 and 77.
    enum { kept, stamped, zero, given };
    const struct {
        umsg_type type;
        bool is_read;
        umsg_change change;
        int time;
    } cases[] = {
        {received, false, {.read = true}, stamped}, {received, true, {.read = true}, kept},
        {received, true, {.read = false}, zero},    {received, true, {.trash = true, .read = false}, stamped},
        {received, true, {.folder = 3}, stamped},   {sent, true, {.read = false}, kept},
        {sent, true, {.marked = true}, kept},       {sent, true, {.trash = true}, stamped},
        {reminder, true, {.trash = true}, kept},    {reminder, true, {.read = false}, kept},
        {reminder, true, {.time = 77}, given},
    };
    for (const auto& each : cases) {
        const int mid = stored(each.type, each.is_read);
        // Opens the bucket anew at each call, so nothing is held across the restart below.
        const auto time = [&] { return umsg_bucket_open(bob, mid)->slot(mid).time; };
        const time_t before = time();
        // Sets the old time and the present apart; without it kept and stamped could not be told
        // from each other.
        pass(10);
        const umsg_outcome outcome = umsg_modify_one(bob, mid, each.change);
        restart();
        // A received message that is read already and marked read again keeps its time, index 0;
        // marked unread it gets 0, index 2. An unread one marked read gets the present, index 1.
        EXPECT_EQ(time(), (std::array<time_t, 4>{before, now, 0, 77}[each.time])) << "case " << mid;
        EXPECT_EQ(outcome.time, time());
    }
}

// Trashing and restoring stamp the index time of a sent copy, so the date of sending has to
// survive elsewhere in the record.
TEST_F(Change, ASentCopyComesBackFromTheTrashWithItsDate) {
    const int mid = stored(sent, true);
    const time_t sent_at = now;
    pass(day_s);
    umsg_trash2(bob, mid, false);
    pass(day_s);
    umsg_restore(bob, mid);
    ASSERT_TRUE(umsg_clear_deleted(bob));  // writes the record anew
    restart();
    const umsg copy = umsg_read(bob, mid).value();
    EXPECT_EQ(copy.send_time, sent_at);
    const std::string for_client = umsg_client_lines(copy);
    // The client's line carries the time of the restoring, two days after sent_at, while send_time
    // above is still the first day's.
    EXPECT_TRUE(for_client.starts_with(str_format("msg_info %d:1:0:1:0:0:0:0:%ld:", mid, now))) << for_client;
}

// Random changes go to the store and to a plain map of states, and after each step the lists must
// give what the map gives. The summary is compared with a fresh count at every tenth step.
TEST_F(Change, AfterAnyChangesTheSummaryAndTheListsAgreeWithTheMessages) {
    // The seed is fixed, so a failure at some step comes again in the next run.
    std::mt19937 random(2);
    // Empty in two cases of three, which leaves that property of the messages as it is.
    const auto perhaps = [&] { return random() % 3 ? std::nullopt : std::optional<bool>(random() % 2); };
    std::map<int, umsg_state> model;
    for (int step = 0; step < 600; step++) {
        // Spreads the messages over several buckets. The 15 jumps and 200 messages take the ids to
        // 3185 at the most, so 9999 below never exists.
        if (step % 40 == 0) skip_to(summary().last_mid + 200);
        if (step == 200) umsg_summary_logged_in(bob);
        if (step % 3 == 0) {
            const umsg_type type = std::array{received, received, sent, draft, reminder}[random() % 5];
            const bool is_read = type == reminder || random() % 2;
            model[stored(type, is_read)] = {.type = type, .read = is_read};
        }
        // Three ids that match nothing, which the call must pass over and still succeed. The two
        // picks that follow may be the same message.
        id_list some = {0, -700, 9999};
        for (int i = 0; i < 2 && !model.empty(); i++)
            some.push_back(std::next(model.begin(), random() % model.size())->first);
        // One step in twelve removes. The folder is filled from perhaps() as well, so folder
        // numbers are 0 or 1, and the query for folder 1 has something to find.
        const umsg_change change = {random() % 12 == 0, perhaps(), perhaps(), perhaps(), perhaps(), perhaps()};
        pass(1);
        ASSERT_TRUE(umsg_modify_list(bob, some, change));
        for (const int mid : some) {
            if (change.remove) model.erase(mid);
            // Without this, model[mid] would create an entry for an id that is unknown or has just
            // been removed.
            if (!model.contains(mid)) continue;
            umsg_state& m = model[mid];
            m = {m.type,
                 change.folder.value_or(m.folder_num),
                 change.read.value_or(m.read),
                 change.marked.value_or(m.marked),
                 change.trash.value_or(m.trash),
                 change.replied.value_or(m.replied)};
        }

        const auto expect_listed = [&](umsg_query query, auto wanted) {
            id_list expected;
            for (const auto& [mid, m] : model)
                if (wanted(m)) expected.push_back(mid);
            query.page_size = 0;
            // Searches from the oldest and from the newest in turn; both must give ascending ids,
            // the order of the map.
            query.start_mid = step % 2 ? 0 : umsg_from_newest;
            EXPECT_EQ(ids(query), expected);
        };
        expect_listed({.trash = umsg_place::in_trash}, [](auto m) { return m.trash; });
        expect_listed({.unread_only = true}, [](auto m) { return !m.trash && !m.read; });
        expect_listed({.type = umsg_types::draft}, [](auto m) { return !m.trash && m.type == draft; });
        expect_listed({.folder = 1, .trash = umsg_place::anywhere, .marked_only = true},
                      [](auto m) { return m.folder_num == 1 && m.marked; });
        if (step % 10 == 0) {
            EXPECT_EQ(shown(summary()), shown(umsg_recount(bob, summary())));
        }
        // Stops at the first wrong step, since later ones would mostly repeat the same difference.
        ASSERT_FALSE(HasFailure()) << "step " << step;
    }
    // at() throws for an id that the model lacks, so a message that should be gone is noticed too.
    umsg_for_each(bob, [&](const umsg& m) {
        EXPECT_EQ((umsg_state{m.type, m.folder_num, m.read != 0, m.marked, m.trash, m.replied}), model.at(m.mid));
    });
}

TEST_F(Change, DeletingGivesBackAttachmentsAndThenTheBucket) {
    umessage_parameters request = letter();
    request.attachments = {{"a", "", "12"}, {"b", "", "345"}};
    constexpr int block = 4096;  // which a file takes, however small it is
    for (int i = 0; i < 3; i++) stored(request);
    const int64_t used = summary().quota_used;
    // Three messages with two attachments each make six blocks, 24576 bytes, while the bucket file
    // counts with its real length.
    EXPECT_EQ(used, 6 * block + std::ssize(read_file(path("m0/m0.dat"))));

    EXPECT_EQ(umsg_delete2(bob, 1, false).count, 1);
    EXPECT_EQ(umsg_delete2(bob, 1, false).count, 0);
    EXPECT_EQ(read_file(path("m0/m0.dat")).substr(4, 3), "002");
    // Gives the bytes freed, 3 for "345". An index of -1, or an attachment that is already gone,
    // frees 0.
    EXPECT_EQ(umsg_del_attachment(bob, 2, 1), 3);
    EXPECT_EQ(umsg_del_attachment(bob, 2, -1) + umsg_del_attachment(bob, 2, 1), 0);
    // What is left is "12" of message 2 and both files of message 3: 2 + 2 + 3 = 7 bytes.
    EXPECT_EQ(swept(umsg_del_all_attachments).freed, 7);
    // All six blocks are given back: two with message 1, one singly and three by the sweep. The
    // bucket file still counts in full, as deleting a message has not shortened it.
    EXPECT_EQ(summary().quota_used, used - 6 * block);
    EXPECT_EQ(umsg_read(bob, 2).value().attachments.size(), 2u);

    // The last message takes the bucket file with it, and the list need not be sorted. Ids are not
    // used again: the next message is 4.
    umsg_modify_list(bob, id_list{3, 2}, {.remove = true});
    EXPECT_FALSE(file_exists(path("m0/m0.dat")));
    EXPECT_EQ(summary().quota_used, 0);
    EXPECT_EQ(stored(letter()), 4);
    EXPECT_TRUE(contains(dir.log("actions"), " - delete message #3\n"));
}

TEST_F(Change, AQuotaOfAnOlderReleaseIsNeverNegativeAndARepairSetsItRight) {
    umessage_parameters request = letter();
    request.attachments = {{"a", "", ""}};
    for (int i = 0; i < 2; i++) stored(request);
    const int64_t used = summary().quota_used;
    // Deleting message 1 gives back a block of 4096, far more than the 2 counted here, so the sum
    // has to stop at 0.
    umsg_change_summary(bob).quota_used = 2;  // it counted an empty file as nothing
    umsg_delete2(bob, 1, false);
    EXPECT_EQ(summary().quota_used, 0);
    ASSERT_TRUE(umsg_repair(bob));
    // The repair counts anew and finds one block less than at first, for the attachment of message
    // 1.
    EXPECT_EQ(summary().quota_used, used - 4096);
}

TEST_F(Change, ARangeOfAnySizeIsMarkedRead) {
    fill(3);
    // A range that ends before it begins holds nothing. The counts are of messages changed, so the
    // widest range at the end gives 1, for the only one still unread.
    EXPECT_EQ(umsg_set_read_between(bob, 3, 2).count, 0);
    EXPECT_EQ(umsg_set_read_between(bob, 2, INT32_MAX).count, 2);
    EXPECT_EQ(ids({.unread_only = true}), id_list{1});
    EXPECT_EQ(umsg_set_read_between(bob, INT32_MIN, INT32_MAX).count, 1);
}

TEST_F(Change, OldMessagesGoByTheOwnersLimitsUpToTheFirstThatMustStay) {
    // Odd ids up to 5 are received and even ones up to 6 sent; then come 7 unread, 8 for the trash
    // and, 29 days later, 9.
    for (const umsg_type type : {received, sent, received, sent, received, sent}) stored(type, true);
    const int unread = stored(received), trashed = stored(received);
    umsg_update_marked(bob, 3, true);
    umsg_modify_one(bob, trashed, {.trash = true, .marked = true});
    pass(29 * day_s);
    const int recent = stored(sent, true);

    log_in(bob);
    EXPECT_FALSE(umsg_read(bob, trashed)) << "the trash is emptied by default, marked or not";
    EXPECT_EQ(summary().num_trash, 0);

    for (const char* name : {"auto_del_read", "auto_del_sent"}) user_value_set(bob, name, "true");
    loggedin_entry& session = *loggedin_user_find(1, bob);
    session.client_version = 2905;
    user_loggedin_del_old_messages_begin();
    while (user_loggedin_del_old_messages_continue()) finish_turns();
    // Among the received, 1 goes and the marked 3 stops the pass, so 5 stays although it is read
    // and as old. The sent ones are judged apart from these, and 2, 4 and 6 all go.
    EXPECT_EQ(ids(), (id_list{3, 5, unread, recent}));
    EXPECT_EQ(ids({.trash = umsg_place::in_trash}), (id_list{1, 2, 4, 6}));
    ASSERT_EQ(session.updates.size(), 3u);
    EXPECT_EQ(session.updates[0].key + " " + session.updates[0].data, "del_read " + std::to_string(now - 28 * day_s));
    EXPECT_TRUE(contains(dir.log("actions"), " - auto-trash message #6\n"));

    pass(6 * day_s);
    umsg_trash2(bob, 3, false);
    pass(2 * day_s);
    umsg_del_old_now(bob, false);
    finish_turns();
    // 1 and 2 have lain in the trash for 8 days and are deleted. 3 has been there for only 2 and
    // stops the pass, so 4 and 6 stay. 5 joins them, as 3 no longer holds it back.
    EXPECT_EQ(ids({.trash = umsg_place::in_trash}), (id_list{3, 4, 5, 6}));
    EXPECT_EQ(swept(umsg_empty_trash).outcome.count, 4);
    EXPECT_EQ(ids({.trash = umsg_place::anywhere}), (id_list{unread, recent}));
}

TEST_F(Change, ASweepEndsWithItsTurnAndSparesWhatArrivesMeanwhile) {
    umessage_parameters request = letter();
    request.attachments = {{"a", "", "AB"}};
    // The ids 498 to 501 lie on both sides of the bucket border at 500, so the sweep has to carry
    // on from one file to the next.
    skip_to(498);
    for (int i = 0; i < 4; i++) stored(request);
    umsg_sweep sweep(bob);
    // A turn that is over still deals with one message, or a sweep would never end: 2 bytes are
    // freed. The full turn below brings this to 8, the four messages from before, without the late
    // one.
    ASSERT_TRUE(umsg_del_all_attachments(sweep, turn{0}));
    EXPECT_EQ(sweep.freed, 2);
    const int late = stored(request);
    EXPECT_FALSE(umsg_del_all_attachments(sweep, turn()));
    EXPECT_EQ(sweep.freed, 8);
    EXPECT_TRUE(file_exists(file_user_attachment_name(bob, late, 0)));

    umsg_modify_list(bob, id_list{498, 499, 500, 501}, {.trash = true});
    sweep = umsg_sweep(bob);
    ASSERT_TRUE(umsg_empty_trash(sweep, turn{0}));
    // 500 leaves the trash while the sweep is under way, and must not be deleted on the strength
    // of what was there at the start.
    umsg_restore(bob, 500);
    // After each turn first_trash_id has to name a message that can be read, unless the trash is
    // empty.
    while (umsg_empty_trash(sweep, turn{0}))
        EXPECT_TRUE(umsg_read(bob, summary().first_trash_id) || !summary().num_trash);
    EXPECT_EQ(ids({.trash = umsg_place::anywhere}), (id_list{500, late}));
}

TEST_F(Change, ANewHostIdRenumbersSendersAndRecipientsAndKeepsAllElse) {
    umessage_parameters foreign = letter();
    foreign.from_hid = 5;
    // Holds 11 and 5 beside the 1, so that replacing by text instead of by whole number would
    // show: only the middle one may change, to "11,12,5".
    foreign.real_to_hid = "11,1,5";
    fill(2);
    stored(foreign);
    umsg_delete2(bob, 1, false);
    umsg_modify_one(bob, 2, {.read = true, .marked = true, .folder = 4});
    umsg_set_read(bob, 2, false);
    umsg_trash2(bob, 3, false);
    umsg expected = umsg_read(bob, 2).value();
    umsg_counters counters = summary();
    umsg broadcast = {.owner_uid = broadcast_store_uid, .mid = 1, .read = 3};
    broadcast.from_hid = 1;
    ASSERT_TRUE(umsg_write_to_file(broadcast, broadcast_store_uid));

    pass(100);
    ASSERT_TRUE(umsg_change_hid(bob, 1, 12) && umsg_change_hid(broadcast_store_uid, 1, 12));
    expected.from_hid = 12;
    expected.real_to_hid = "12";
    EXPECT_EQ(umsg_encode(umsg_read(bob, 2).value()), umsg_encode(expected));
    EXPECT_EQ(ids({.marked_only = true}), id_list{2});
    EXPECT_EQ(umsg_read(bob, 3).value().from_hid, 5);
    EXPECT_EQ(umsg_read(bob, 3).value().real_to_hid, "11,12,5");
    EXPECT_EQ(umsg_read(broadcast_store_uid, 1).value().read, 3) << "its kind";

    // The file is written anew without the deleted message 1, so the text is there only for 2 and
    // 3. The quota becomes the new length, and every other counter stays.
    const std::string file = read_file(path("m0/m0.dat"));
    EXPECT_EQ(count_of(file, "Hello"), 2);
    counters.quota_used = std::ssize(file);
    EXPECT_EQ(shown(summary()), shown(counters));
    EXPECT_FALSE(file_exists(path("m0/m0.tmp")));

    // This is no bucket at all, and the change must report failure for the whole store.
    write_file(path("m0/m500.dat"), std::string(20'000, 'x'));
    EXPECT_FALSE(umsg_change_hid(bob, 12, 13)) << "a damaged bucket would keep the old id for good";
}

TEST_F(List, SelectorsAndSearchesFindTheirMessages) {
    const auto add_message = [](umsg_type type, bool is_read, const char* from, const char* to, const char* text) {
        umessage_parameters request = letter(text);
        request.type = type;
        request.is_read = is_read;
        request.from_display = from;
        request.to_display = to;
        request.is_sent_reminder = text == std::string("later");
        if (text == std::string("see file")) request.attachments = {{"Budget.xls", "", "1"}};
        stored(request);
    };
    add_message(received, false, "CARL", "Dora", "red apples");
    add_message(received, true, "Dora", "Bob", "see file");
    add_message(sent, true, "Bob", "Carl", "green APPLES");
    add_message(draft, true, "Bob", "Dora", "unfinished");
    add_message(reminder, true, "Bob", "Bob", "remember");
    add_message(reminder, true, "Bob", "Eve", "later");
    add_message(received, false, "Carl", "Bob", "rotten apples");
    umsg_trash2(bob, 7, false);

    // Reminders count with the received and sent ones, but not with both together. Asking for
    // unread and marked at once does not narrow: it gives the unread 1, the draft 4 and the
    // reminders 5 and 6. A person is the other party, so "dora" finds 2 and 4, but not 1, which
    // carl sent. Words are also looked for in attachment names, and 7 appears only where the trash
    // is included.
    const std::pair<umsg_query, id_list> cases[] = {
        {{.type = umsg_types::received}, {1, 2, 5}},
        {{.type = umsg_types::sent, .page_size = 0}, {3, 6}},
        {{.type = umsg_types::received_or_sent}, {1, 2, 3}},
        {{.type = umsg_types::received, .unread_only = true, .marked_only = true}, {1, 4, 5, 6}},
        {{.person = "carl"}, {1, 3}},
        {{.person = "dora"}, {2, 4}},
        {{.trash = umsg_place::anywhere, .words = {"apples"}}, {1, 3, 7}},
        {{.words = {"green", "budget"}}, {2, 3}},
        {{.words = {"file", "budget", "dora"}, .all_words = true}, {2}},
        {{.words = {"green", "budget"}, .all_words = true}, {}},
        {{.start_mid = 3, .max = 2}, {3, 4}},
        {{.start_mid = umsg_from_newest, .max = 2}, {5, 6}},
    };
    for (const auto& each : cases) EXPECT_EQ(ids(each.first), each.second) << "case " << &each - cases;

    const umsg_list all = umsg_get_list(bob, {});
    EXPECT_EQ(std::tie(all.received, all.unread_received, all.sent, all.with_attachments), std::tuple(2, 1, 1, 1));
    // The search begins with the given id itself, not with the one after it.
    EXPECT_EQ(umsg_read_next(bob, 2, false).value().mid, 2);
    EXPECT_FALSE(umsg_read_next(bob, 2, true));
    EXPECT_EQ(umsg_read_last(bob).value().mid, 7);
}

TEST_F(List, APageReachesAcrossBucketsAndGaps) {
    for (const int first : {497, 2499}) {
        skip_to(first);
        fill(5);
    }
    umsg_delete2(bob, 2499, false);
    // Nine messages are left, and max drops the oldest, 497. page_start counts from the newest:
    // 2503, 2502 and 2501 are passed over, and the four messages read are 2500, 501, 500 and 499,
    // given in ascending order.
    const umsg_list page =
        umsg_get_list(bob, {.start_mid = umsg_from_newest, .max = 8, .page_start = 3, .page_size = 4});
    EXPECT_EQ(page.mids, (id_list{498, 499, 500, 501, 2500, 2501, 2502, 2503}));
    id_list read;
    for (const umsg& message : page.messages) read.push_back(message.mid);
    EXPECT_EQ(read, (id_list{499, 500, 501, 2500}));
}

TEST_F(List, ASearchInTurnsFindsEachOnceWhileTheStoreChanges) {
    for (const int start : {umsg_from_newest, 0}) {
        // The five messages of each round lie across a bucket border, 498 to 502 and then 2498 to
        // 2502.
        skip_to(start == 0 ? 2498 : 498);
        id_list expected;
        for (const char* text : {"hit", "miss", "hit", "hit", "hit"}) expected.push_back(stored(letter(text)));
        umsg_listing listing{bob, {.words = {"hit"}, .start_mid = start}};
        while (listing.list.mids.empty()) ASSERT_TRUE(umsg_list_turn(listing, turn{0}));
        EXPECT_EQ(listing.list.mids.size(), 1u);

        // A hit that the search has not reached yet disappears, and the restart takes away any
        // bucket in memory, so the search must find its place again from the files.
        umsg_delete2(bob, expected[2], false);
        restart();
        while (umsg_list_turn(listing, turn{0})) {
        }
        EXPECT_EQ(listing.list.mids, (id_list{expected[0], expected[3], expected[4]})) << start;
        // Clears the store, or the second round would find the hits of the first.
        umsg_modify_list(bob, expected, {.remove = true});
    }
}

TEST_F(List, ADesktopClientHearsOfTheBucketsThatHaveChanged) {
    skip_to(498);
    fill(3);
    skip_to(1000);
    fill(1);
    const time_t valid_at = now;
    // Nothing has changed since valid_at, so the client hears nothing at all.
    EXPECT_EQ(umsg_give_message_status(bob, 1, INT32_MAX, valid_at), "");

    pass(1);
    umsg_modify_one(bob, 498, {.read = true, .marked = true, .time = 0x5A0B1C2D});
    umsg_modify_one(bob, 499, {.trash = true, .replied = true, .time = 1});
    umsg_delete2(bob, 499, false);
    umsg_delete2(bob, 500, false);
    EXPECT_EQ(umsg_last_valid_at_time(bob), now);
    // Each message has five bytes, the last four being its time with the lowest byte first:
    // 0x5A0B1C2D is 2D 1C 0B 5A. 497 never existed and is all zeros. The length 15 is given
    // because the text would otherwise end at its first zero byte. The bucket from 500 is gone as
    // a whole and takes one line, and the unchanged one at 1000 takes none.
    EXPECT_EQ(umsg_give_message_status(bob, 497, INT32_MAX, valid_at),
              "message_status 497 499 " + encode_base64({"\0\0\0\0\0\x07\x2D\x1C\x0B\x5A\x18\x01\0\0\0", 15}) +
                  "\r\nmessages_deleted 500 999\r\n");
    EXPECT_EQ(umsg_give_message_status(bob, INT32_MIN, -1, 0), "");
}

}  // namespace
