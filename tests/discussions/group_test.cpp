// The group records: their bytes, their index, their life, and that no failed write loses one.
#include <filesystem>

#include "discussions/group_find.h"
#include "discussions/group_texts.h"
#include "discussions/ifile.h"
#include "discussions/sub.h"
#include "group_site.h"
#include "users/rooms.h"
#include "web/request.h"

namespace {

using gid_list = std::vector<int>;

class Groups : public group_site {
protected:
    std::string groups_dat() const { return read_file(dir / "groups.dat"); }
    // Makes a discussion group, or changes the one whose id is given. For a chat room call
    // group_add() directly, since this adds isgroup.
    static group_add_result make(std::string title, group_options options = {}, int gid = new_group) {
        options.insert({{"title", title}, {"isgroup", "on"}});
        return group_add(options, gid);
    }
    static gid_list found(const group_query& query) {
        gid_list gids;
        for (const gdat* group : group_search(query)) gids.push_back(group->gid);
        return gids;
    }
};

TEST_F(Groups, EveryFieldLiesAtItsOffset) {
    // The fields are given by position, each with a different number, so two that were exchanged
    // would show. The negative one checks that the sign survives.
    gdat group{1, 2, 3, 4, 5, 6, 7, 8, 9, {}, 10, 11, 12, 13, 14, 15, 16, -17, {}, "comp.misc General"};
    for (const group_flag flag : {isnntp, isgroup, uptodate, defaultpost, isnntpname}) group.flags.set(flag);
    // The last reserved byte lies directly before the title, and marks the border between them.
    group.reserved[127] = 'r';

    // The record has 21 numbers of 4 bytes, of which four hold the flags, then 128 reserved bytes
    // and 100 for the title: 312 in all. Existing files depend on each of these places.
    const std::string bytes = gdat_encode(group);
    EXPECT_EQ(bytes, record_head({1, 2, 3, 4, 5, 6, 7, 8, 9, 0x22A00400, 0, 0, 0, 10, 11, 12, 13, 14, 15, 16, -17}) +
                         std::string(127, 0) + "rcomp.misc General" + std::string(83, 0));
    EXPECT_EQ(gdat_decode(bytes), group);
    EXPECT_EQ(gdat_decode(std::string(400, 'x')).title.size(), 99u) << "a title without its end";
    EXPECT_EQ(gdat_decode(record_head({7})).hid, 7);
    // The last letter takes two bytes, which makes 100, while 99 can be used. It is dropped whole
    // and not cut in half.
    group.title = std::string(98, 'a') + "ü";
    EXPECT_EQ(gdat_decode(gdat_encode(group)).title, std::string(98, 'a'));
}

TEST_F(Groups, ATitleHasTwoPartsOnlyWhereAFlagSaysSo) {
    // With a flag for news names the part before the first space is the news name, so a leading
    // space means an empty one, and a title without a space is all news name. With isgroup alone
    // the whole is the plain title.
    const struct {
        group_flag flag;
        const char *title, *news_name, *plain;
    } cases[] = {
        {isnntpname, "comp.misc General talk", "comp.misc", "General talk"},
        {ispullonly, " General talk", "", "General talk"},
        {isnntp, "General", "General", ""},
        {isgroup, "General talk", "", "General talk"},
    };
    for (const auto& each : cases) {
        gdat group{.title = each.title};
        group.flags.set(each.flag);
        EXPECT_EQ(gdat_nntp_name(group), each.news_name);
        EXPECT_EQ(gdat_just_title(group), each.plain);
    }
}

TEST_F(Groups, AFormMakesAGroupAndChangesItWithoutLosingItsCounters) {
    // The equals sign is stored as a colon, and an option with an empty value counts as not
    // ticked, so the group is not private.
    ASSERT_EQ(make("A=B", {{"usenet", "comp.misc"}, {"isnntp", "on"}, {"isprivate", ""}, {"ugroup", "7"}}).gid, 1);
    gdat expected = test_group(1, "comp.misc A:B", {isgroup, isnntp});
    expected.created = now;
    expected.ugroup = 7;
    EXPECT_EQ(groups_dat(), record_head({100}) + gdat_encode(expected));

    post(1);
    // A flag that no form has a box for. A later save must leave it as it is.
    constexpr group_flag not_in_forms{100};
    gdat marked = group_getrec(1, 1).value();
    marked.flags.set(not_in_forms);
    ASSERT_TRUE(group_setrec(marked));
    // The form leaves out the news name, isnntp and ugroup, and this clears them. The item counter
    // and the unknown flag are not in the form and must stay.
    ASSERT_EQ(make("Renamed", {{"days", "30"}}, 1).gid, 1);
    // Without isgroup this is a chat room, whose days turn out to be 1 although 30 were asked for.
    ASSERT_EQ(group_add({{"title", "Lounge"}, {"days", "30"}}).gid, 2);
    // Everything is checked twice, first from the index in memory, then after a restart from the
    // file.
    for (int run = 0; run < 2; run++, restart()) {
        EXPECT_FALSE(group_find_just_title("A:B", true) || group_find_nntp_title("comp.misc", true));
        const gdat changed = group_find_just_title("Renamed", false).value();
        EXPECT_EQ(std::tuple(changed.max, changed.days, changed.ugroup, group_isnntp(changed)),
                  std::tuple(1, 30, 0, false));
        EXPECT_TRUE(changed.flags.has(not_in_forms));
        EXPECT_EQ(group_getdays(1, 2), 1) << "a chat room";
        EXPECT_EQ(group_num_local_groups(true, false), 1);
        EXPECT_EQ(group_num_local_groups(true, true), 2);
        EXPECT_EQ(group_num_local_items(), 1);
    }
}

TEST_F(Groups, ARefusedFormSpendsNoId) {
    start_with({test_group(1, "comp.misc General", {isgroup, isnntp}), test_group(2, "comp.misc Second"),
                test_group(9, "far.away Remote", {isgroup, isworld}, 2)});
    // The news name and the title share one field: 22 letters, a space and 80 more make 103,
    // though each alone would pass. Rows with the id 2 show that changing a group meets the same
    // checks as making one.
    const struct {
        std::string title;
        group_options options;
        int gid;
        const char* error;
    } cases[] = {
        {"x", {}, new_group, "A name needs at least two letters."},
        {std::string(81, 'x'),
         {},
         new_group,
         "That name is too long. 80 letters fit, or 40 of alphabets such as Greek or Russian."},
        {std::string(80, 'x'),
         {{"usenet", "comp.lang.verbose.talk"}},
         new_group,
         "The name and the news name are too long together. Please shorten one of them."},
        {"a<b", {}, new_group, "A name cannot hold quotation marks, apostrophes, semicolons, backslashes, < or >."},
        {" \t ", {}, new_group, "A name needs at least two letters."},
        {"General", {}, new_group, "Sorry, that group name already exists"},
        {"General", {}, 2, "Sorry, that group name already exists"},
        {"Second", {{"usenet", "Comp.Misc"}, {"isnntp", "on"}}, 2, "Sorry, that NNTP news group name already exists"},
        {"New", {{"usenet", "Comp.Misc"}}, new_group, "Sorry, that NNTP news group name already exists"},
        {"New", {{"usenet", "bob"}}, new_group, "Sorry, that NNTP news group name is the name of an existing user"},
        {"New", {}, 12, "No such group"},
    };
    const std::string before = groups_dat();
    for (const auto& each : cases) {
        const group_add_result result = make(each.title, each.options, each.gid);
        EXPECT_EQ(result.gid, -1);
        EXPECT_EQ(result.error, each.error);
    }
    EXPECT_EQ(groups_dat(), before);
    // The next id is 3, so the refusals above used none, and the 9 of another server does not
    // count either.
    EXPECT_EQ(make("Remote", {{"usenet", "far.away"}, {"isnntp", "on"}}).gid, 3) << "another server's names are free";
}

TEST_F(Groups, ANewsNameLikeAnothersIsTakenButOnesThatAreThereStay) {
    // The two names differ just in the case of a letter outside ASCII. The finder tells them
    // apart, as it ignores case for ASCII letters alone, and so "äRZTE" leads to group 2.
    start_with({test_group(1, "Ärzte One", {isgroup, isnntp}), test_group(2, "ärzte Two", {isgroup, isnntp})});
    EXPECT_EQ(group_find_nntp_title("ÄRZTE", false)->gid, 1);
    EXPECT_EQ(group_find_nntp_title("äRZTE", false)->gid, 2);
    // Group 2 may be saved under the name it already has, although that is too like the name of
    // group 1 for a newcomer.
    EXPECT_EQ(make("Two again", {{"usenet", "ärzte"}, {"isnntp", "on"}}, 2).gid, 2);
    ASSERT_EQ(make("Other", {{"usenet", "other"}}, new_group).gid, 3);
    for (const int gid : {new_group, 3})
        EXPECT_EQ(make("More", {{"usenet", "ärztE"}}, gid).error, "Sorry, that NNTP news group name already exists");
}

TEST_F(Groups, AnAdministratorsNameForTheSitesMailIsKnownAfterAnUpgradeAndWhenHeSavesIt) {
    start_with({test_group(1, "webmaster Pages"), test_group(2, "postmaster Mail"), test_group(3, "admin Help"),
                test_group(4, "comp.misc Talk")});
    const auto keeper = [](int uid) { return member_struct{.hid = 1, .uid = uid, .can_mod = true}; };
    // In group 1 the first member who may moderate is Ann, the administrator; Carl before her may
    // not. In group 2 it is Bob, so Ann's later entry does not help. Group 3 has no members, and
    // the name of group 4 is no mail name.
    write_members(dir.path(), 1, {{.hid = 1, .uid = carl}, keeper(ann), keeper(bob)});
    write_members(dir.path(), 2, {keeper(bob), keeper(ann)});
    // The marked ids run together: "12" means groups 1 and 2.
    const auto marked = [] {
        std::string gids;
        for (int gid = 1; gid <= 4; gid++)
            if (group_local(gid)->flags.has(group_flag::named_by_admin)) gids += std::to_string(gid);
        return gids;
    };
    group_mark_named_by_admin();
    EXPECT_EQ(marked(), "1");
    ASSERT_EQ(make("Mail for all", {{"usenet", "postmaster"}}, 2).gid, 2);
    EXPECT_EQ(marked(), "1");
    // The same form as before, now sent by an administrator, sets the mark.
    cur.is_admin_cmd = true;
    ASSERT_EQ(make("Mail", {{"usenet", "postmaster"}}, 2).gid, 2);
    EXPECT_EQ(marked(), "12");
}

TEST_F(Groups, FindersAndSearchesKnowWhoseAndWhatKindAGroupIs) {
    start_with({test_group(1, "comp.misc Foobar News", {isgroup, issports, ismusic}),
                test_group(2, " Foo room", {issports}), test_group(3, " Secret foo", {isgroup, isprivate}),
                test_group(4, " Foobar News", {isgroup}, 2), test_group(5, " Dead foo", {isgroup, deleted})});
    // Two groups have the same title; the second argument chooses between ours and another
    // server's.
    EXPECT_EQ(group_find_just_title("Foobar News", false)->hid, 1);
    EXPECT_EQ(group_find_just_title("Foobar News", true)->hid, 2);
    // A title must match in case, unlike the news name in the next check. An empty news name finds
    // nothing, although several groups have none.
    EXPECT_FALSE(group_find_just_title("foobar news", true) || group_find_nntp_title("", true));
    EXPECT_EQ(group_find_nntp_title("Comp.Misc", false)->gid, 1);
    EXPECT_EQ(group_get_local_gid("comp.misc Foobar News"), 1);
    set("smtp_user_base chat-");
    EXPECT_EQ(group_email_address(1), "chat-comp.misc@test.example");
    // Without a news name the address is made from the host and group ids.
    EXPECT_EQ(group_email_address(2), "chat-1_2@test.example");

    EXPECT_EQ(found({}), (gid_list{1, 2}));
    // Group 5 is deleted, and stays out even when private and remote groups are asked for.
    EXPECT_EQ(found({.words = "FOO", .include_private = true, .include_remote = true}), (gid_list{1, 2, 3, 4}));
    // The full stop separates two words, either of which is enough. "room" finds group 2, and
    // "arnew" finds "Foobar News" because the space in the title is ignored.
    EXPECT_EQ(found({.words = "room.arnew"}), (gid_list{1, 2}));
    EXPECT_EQ(found({.words = "foo bar", .match_all = true}), gid_list{1});
    // Every flag asked for must be there; group 2 has just one of the two.
    EXPECT_EQ(found({.flags = bmp_fromlist({{"issports", "on"}, {"ismusic", "on"}})}), gid_list{1});
    EXPECT_EQ(found({.no_discussions = true}), gid_list{2});
    EXPECT_EQ(found({.no_chats = true}), gid_list{1});

    const auto nothing = [](const gdat&) {};
    EXPECT_EQ(group_for_each_local_accessable(1, bob, false, nothing), 2);
    EXPECT_EQ(group_for_each_local_accessable(1, ann, true, nothing), 2);

    // Runs the scan to its end and keeps the position, from which it must later find the group
    // made after that.
    int64_t position = group_scan_start;
    while (group_scan_next(position)) {
    }
    EXPECT_EQ(make("Later").gid, 6) << "not the id of the dead one";
    EXPECT_EQ(group_scan_next(position), group_local(6));
}

TEST_F(Groups, ADamagedFileIsReportedAndGivesTheGroupsThatItHas) {
    start_with({test_group(1, " One"), test_group(2, " Two")});
    const std::string whole = groups_dat();
    // As long as one record, so the length of the file gives no hint and the content must be
    // judged.
    const std::string path = dir / "groups.dat", nonsense = std::string(312, '\xA7');
    const std::pair<std::string, gid_list> cases[] = {{whole, {1, 2}},
                                                      {whole + nonsense, {1, 2}},
                                                      {"junk" + whole.substr(4), {1, 2}},
                                                      {std::string(628, '\xA7'), {}}};
    int reports = 0;
    for (const auto& [bytes, expected] : cases) {
        write_file(path, bytes);
        restart();
        // Brings the messages to the disk before they are counted.
        imsg_flush();
        // The comparison adds 1 for each damaged file, so the expected total runs 0, 1, 2, 3. The
        // undamaged file must bring no report.
        EXPECT_EQ(count_of(read_file(dir / "log/error.log"), "is damaged"), reports += bytes != whole);
        EXPECT_EQ(group_local_gids(), expected);
    }
}

TEST_F(Groups, AFileThatWasCutAnywhereGivesItsWholeRecordsAndTakesMore) {
    start_with({test_group(1, " One"), test_group(2, " Two")});
    const std::string whole = groups_dat();
    // The first record ends at 4 + 312 = 316 and the second at 628. So 315 leaves none whole,
    // while 316, 317 and 627 leave one. The new group must replace the torn rest, or every later
    // record would be misplaced.
    for (const size_t size : {0, 3, 4, 5, 315, 316, 317, 627}) {
        write_file(dir / "groups.dat", whole.substr(0, size));
        restart();
        const int gid = make("Three").gid;
        restart();
        const gid_list expected = size < 316 ? gid_list{gid} : gid_list{1, gid};
        EXPECT_EQ(group_local_gids(), expected) << size;
        EXPECT_EQ(groups_dat().size(), 4 + 312 * expected.size());
        EXPECT_EQ(int_at(groups_dat(), 0), 100);
    }
}

TEST_F(Groups, NumbersGoOnAfterEverythingHasExpired) {
    start_with({test_group(1, " New"), with_items(test_group(2, " Old"), 50)});
    EXPECT_EQ(group_get_next_id(1), 1);
    EXPECT_EQ(group_get_next_id(3), -1);
    // The wish for 100 is cut to 51, one past the last item given out. Otherwise numbers would be
    // skipped.
    EXPECT_TRUE(group_setmin(2, 100));
    EXPECT_FALSE(group_setmin(2, 10));
    EXPECT_EQ(group_local(2)->min, 51);
    EXPECT_EQ(group_get_next_id(2), 51);
    // The offset is the news number less the last item: 50 - 50 = 0 is refused, 80 - 50 = 30 is
    // stored.
    EXPECT_FALSE(group_set_nntp_offset(2, 50));
    EXPECT_TRUE(group_set_nntp_offset(2, 80) && group_setupto(1, 2, 7));
    restart();
    EXPECT_EQ(std::pair(group_local(2)->nntp_offset, group_local(2)->upto), std::pair(30, 7));
}

TEST_F(Groups, TheDailyTrimTakesEmptyRoomsAndTheOthersMoveUp) {
    start_with({test_group(1, " Empty", {}), test_group(2, " Persistent", {ispersistent}), test_group(3, " Busy", {}),
                test_group(1, " Given up", {isworld}, 2), test_group(4, " Discussion")});
    // Somebody in the room is what keeps group 3, which has no flag to protect it.
    ASSERT_TRUE(online_enter(3, 1, bob, "Bob", "bob", nullptr, true));
    ASSERT_TRUE(group_setrec(test_group(1, " Given up", {isworld, deleted}, 2)));
    // A record marked as deleted can still be read until the trim takes it away.
    EXPECT_TRUE(group_getrec(2, 1));

    group_trim_empty();
    finish_turns();
    EXPECT_FALSE(group_getrec(2, 1));
    // Two records before it are gone, so group 4 has moved to the third place. The index must have
    // moved with it, or this would write into another record or past the end. The field lies 52
    // bytes into its record.
    ASSERT_TRUE(group_setupto(1, 4, 77));
    ASSERT_EQ(groups_dat().size(), 4 + 3 * 312u);
    EXPECT_EQ(int_at(groups_dat(), 4 + 2 * 312 + 52), 77) << "written at its new place";
    restart();
    EXPECT_EQ(group_local_gids(), (gid_list{2, 3, 4}));
}

TEST_F(Groups, WhatAnotherServerMakesAndDeletesAllDayLeavesLittleBehind) {
    start_with({test_group(1, " Stays")});
    // Without reuse or removal of dead records the file would grow to about 18.7 million bytes; it
    // must stay below half of that.
    constexpr int many = 60'000;
    for (int gid = 1; gid <= many; gid++)
        ASSERT_TRUE(group_addrec(test_group(gid, " Fleeting", {isworld}, 2)) && group_delete(2, gid));
    EXPECT_LT(groups_dat().size(), many * 312u / 2);
    // Our own record must still be found and written correctly after all that moving.
    ASSERT_TRUE(group_setupto(1, 1, 77));
    restart();
    EXPECT_EQ(group_local(1)->upto, 77);
}

TEST_F(Groups, AnIntroductionIsStoredAsFarAsItIsRead) {
    start_with({test_group(1, " One")});
    const std::string kept(9'998, 'x');
    // The limit falls within the two bytes of the letter in the middle, so it is left out whole.
    // What is stored and what is read back agree.
    ASSERT_TRUE(group_set_intro(1, kept + "é" + kept));
    EXPECT_EQ(read_file(file_group(1, "intro.dat")), kept);
    EXPECT_EQ(group_get_intro(1), kept);
}

TEST_F(Groups, ADeletionIsFinishedEvenAfterACrashAndACompaction) {
    start_with({test_group(1, " Now"), test_group(2, " Cut short")});
    for (const int gid : {1, 2}) {
        // More items than a few turns may remove, so the deletion really has to be continued.
        for (int i = 0; i < 120; i++) post(gid);
        ASSERT_TRUE(member_local_default(gid, {1, bob}, {}) && group_set_intro(gid, "stays"));
    }
    EXPECT_TRUE(group_delete(1, 1));
    EXPECT_FALSE(group_local(1) || group_delete(1, 1));
    finish_turns();
    // The state after a crash: the record says deleted, but the removal of the files has not
    // begun.
    gdat dead = *group_local(2);
    dead.flags.set(deleted);
    ASSERT_TRUE(group_setrec(dead));

    restart();
    // Compaction runs while the files of group 2 are still waiting, and must not make the server
    // forget them. After one more restart the disk scan has to finish the work.
    ASSERT_TRUE(group_deleted_remove());
    restart();
    group_scandisk(false);
    finish_turns();
    for (const int gid : {1, 2})
        for (const auto& file : std::filesystem::directory_iterator(file_items_dir(gid)))
            EXPECT_EQ(file.path().filename(), "intro.dat");
    ASSERT_TRUE(group_deleted_remove());
    EXPECT_EQ(groups_dat().size(), 4u);
}

TEST_F(Groups, AFailedWriteIsReportedAndChangesNothing) {
    start_with({test_group(1, " One"), test_group(2, " Dead", {deleted}, 2)});
    const std::string before = groups_dat();
    // A directory with something in it stands where the new file should be written, so every
    // rewriting of the whole file fails.
    std::filesystem::create_directories(dir / "groups.new/in the way");
    EXPECT_FALSE(group_deleted_remove());
    EXPECT_FALSE(group_change_hid(1, 5));
    EXPECT_EQ(groups_dat(), before);

    // Now groups.dat itself is a directory, so writing single records fails too.
    std::filesystem::remove(dir / "groups.dat");
    std::filesystem::create_directory(dir / "groups.dat");
    EXPECT_EQ(make("Two").gid, -1);
    EXPECT_EQ(make("Renamed", {}, 1).gid, -1);
    EXPECT_EQ(group_fadditem(1), -1);
    EXPECT_FALSE(group_delete(1, 1));
    // The index in memory must not run ahead of the file: no new group, no new name, no counted
    // item and no deletion.
    EXPECT_EQ(group_local_gids(), gid_list{1});
    EXPECT_EQ(*group_local(1), test_group(1, " One"));
}

TEST_F(Groups, ANewHostIdReachesEverythingOfOursAndNothingElse) {
    // The first and the last have the same group id and differ in the host alone, so a change that
    // looks at the group id would hit both.
    start_with({test_group(1, " Ours"), test_group(2, " Dead", {deleted}), test_group(1, " Theirs", {isworld}, 2)});
    post(1);
    ASSERT_TRUE(member_local_default(1, {1, bob}, {}) && member_local_default(1, {2, 9}, {}));
    ASSERT_EQ(ifile_add_bytes(1, "x", {.from_hid = 2, .to_hid = 1}), 1);
    ASSERT_TRUE(autosub_set(1, 1, true, false));
    ASSERT_TRUE(sub_do(1, bob, 1, 1, {}) && sub_do(1, bob, 2, 1, {}));

    // The index is dropped before the host id changes, since it was built under the old one.
    gindex_free_all();
    set_host_id(5);
    ASSERT_TRUE(group_change_hid(1, 5) && sub_change_hid(bob, 1, 5));
    restart();
    autosub_load();
    // The dead record of ours changes as well; the one of host 2 keeps its number.
    for (const auto& [index, hid] : {std::pair(0, 5), {1, 5}, {2, 2}})
        EXPECT_EQ(int_at(groups_dat(), 4 + 312 * index), hid);
    EXPECT_EQ(idx_read_item(1, 1)->from_hid, 5);
    EXPECT_TRUE(member_find(1, 5, bob) && member_find(1, 2, 9) && autosub_check(5, 1));
    // A file has two hosts, and just the side that was ours is changed.
    EXPECT_EQ(std::pair(ifile_get(1, 1)->from_hid, ifile_get(1, 1)->to_hid), std::pair(2, 5));
    EXPECT_EQ(sub_read(bob), (std::vector<sub_rec>{{5, 1}, {2, 1}}));
}

TEST_F(Groups, AnotherServersGroupsGoStaleAndGoAwayTogether) {
    start_with({test_group(1, " Ours"), test_group(1, " A", {}, 2), test_group(2, " B", {}, 2),
                test_group(3, " C", {}, 2), test_group(1, " D", {}, 3)});
    // A question mark behind the number means that it is no longer up to date. Joined for hosts 1,
    // 2 and 3, "00?0" reads 0, 0? and 0: host 2 alone is stale.
    const auto users = [](int hid) { return group_get_num_users(*group_getrec(hid, 1)); };
    host_clear_up_to_date(2);
    EXPECT_EQ(users(1) + users(2) + users(3), "00?0");
    group_remote_clear_up_to_date();
    restart();
    EXPECT_EQ(users(1) + users(2) + users(3), "00?0?");

    // Takes two of the three groups of host 2 from the end, so its group 1 is left.
    group_delete_last_groups_of_host(2, 2);
    EXPECT_TRUE(group_getrec(2, 1) && gindex_count_of_host(2) == 1);
    ASSERT_TRUE(member_local_default(1, {1, bob}, {}));
    // The last group of host 2 has the id 1, as ours does. Its removal must not touch items/1,
    // which belongs to us.
    group_delete_all_groups_of_host(2);
    restart();
    EXPECT_EQ(gindex_get(false).size(), 1u);
    EXPECT_TRUE(member_find(1, 1, bob)) << "our group of the same id keeps its files";
}

TEST_F(Groups, CategoriesAndNewsLinksFollowTheSite) {
    // The name is the first word after the number, so 5 becomes "Movies". The comment, the line
    // for 7 and the number without a name change nothing.
    write_file(dir / "group_categories.dat", "# 1 Comment\n5 Movies and more\r\n7 Seventh\n2\n");
    group_categories_read();
    EXPECT_EQ(str_join(group_category_list(), " "), "Sports Music Computers Science Movies Social");
    EXPECT_EQ(group_category_text(5) + group_category_text(10) + group_category_text(12), "Movies");

    const gdat group = test_group(1, "comp.misc General", {isgroup, isnntp});
    EXPECT_EQ(group_nntp_ref(group), "");
    set("nntp_listen true");
    EXPECT_EQ(group_nntp_ref(group), "news://test.example/comp.misc");
    set("nntp_listen true\nnntp_port 1119");
    // The port is named in the link because it was set to another than the usual one.
    EXPECT_EQ(group_nntp_ref(group), "news://test.example:1119/comp.misc");
    EXPECT_EQ(group_nntp_ref(test_group(1, " Nameless", {isgroup, isnntp})), "");
}

TEST_F(Groups, ATranscriptHasOnlyTheLinesThatHeMaySee) {
    set("chat_show_times false");
    start_with({test_group(1, " Lounge", {ismoderated})});
    // Takes its parameters by value, so that the host can be added to this copy.
    const auto say = [](const std::string& line, item_parameters params) {
        params.from_hid = 1;
        EXPECT_TRUE(item_put_tof(1, "From: N\nSubject: " + line + "\n\n", params));
    };
    say("early", {.from_uid = bob});
    // Puts ten seconds between the first line and the others, for the check below that starts at
    // the present time.
    pass(10);
    say("to all", {.from_uid = bob});
    say("to carl", {.from_uid = bob, .to_hid = 1, .to_uid = carl});
    say("waits", {.from_uid = bob, .moderate = true});

    // The range may reach beyond the items on both sides. Carl sees the line that was meant for
    // him, but not the one that waits.
    EXPECT_EQ(chat_history(1, 1, carl, -5, 99, 0, false), "N: early\nN: to all\nN: to carl\n");
    // Starting from now leaves out the early line. The administrator sees what waits, with its
    // mark, but not what was said to Carl alone.
    EXPECT_EQ(chat_history(1, 1, ann, 1, 4, now, false), "N: to all\n(not accepted) N: waits\n");
    // Bob wrote both lines, so he sees them; with the last argument true the waiting one is left
    // out even for him.
    EXPECT_EQ(chat_history(1, 1, bob, 3, 4, 0, false), "N: to carl\n(not accepted) N: waits\n");
    EXPECT_EQ(chat_history(1, 1, bob, 4, 4, 0, true), "");
    set("");
    EXPECT_TRUE(match_of(chat_history(1, 1, bob, 1, 1, 0, false), "^N - [0-9]+:[0-9]+.* - early$"));
}

}  // namespace
