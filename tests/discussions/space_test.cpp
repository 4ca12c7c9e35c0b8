// Attached files, the disk use of the groups, and the expiry that limits it.
#include <filesystem>

#include "base/dir.h"
#include "base/lib_file.h"
#include "core/chan_share.h"
#include "discussions/ifile.h"
#include "group_site.h"

namespace {

// Drives the store of attached files and its expiry on a real directory, comparing the totals kept
// by the program with what the disk holds. Uploads and deletions change running totals in memory,
// which are written to diskuse.dat on request, and the limits in the settings are judged by those
// totals. The fixture starts two groups and can read both sides, so a test can change the store by
// any route and then ask whether they agree. Scans and expiry work in turns, so a test has to
// finish the turns before it looks at their result.
class Space : public group_site {
protected:
    Space() { start_with({test_group(1, " One"), test_group(2, " Two")}); }

    // The limits are worked out when the settings are loaded, so changing a setting without the
    // second call would leave the old ones in force.
    void set_space(const std::string& settings) {
        set(settings);
        expire_ini_reloaded();
    }
    // Of the items and of the files, as diskuse.dat has them.
    std::pair<int64_t, int64_t> totals() const {
        // The totals live in memory, so they have to be written out before the file is read.
        expire_flush_bytes();
        const std::vector<std::string> lines = line_split(read_file(dir / "diskuse.dat"));
        const auto total = [&](size_t at) {
            // A total is stored as two lines, whole megabytes of 1,000,000 and the bytes left
            // over: 99 and 500000 make 99,500,000.
            return str_to_int64(lines.at(at)) * 1'000'000 + str_to_int(lines.at(at + 1));
        };
        return {total(0), total(2)};
    }
    static std::pair<int64_t, int64_t> on_disk() {
        std::pair<int64_t, int64_t> sizes;
        for (const int gid : group_local_gids()) {
            // Items are counted by length, but attached files by the space they occupy, which is
            // why the two lines use different sums.
            sizes.first += wild_find(file_group(gid, "i_*")).total_bytes;
            sizes.second += wild_find(file_group(gid, "f_*")).total_use;
        }
        return sizes;
    }
    static std::vector<int> fids(int gid = 1) {
        std::vector<int> list;
        for (const ifile_rec& file : ifile_list(gid)) list.push_back(file.fid);
        return list;
    }
};

TEST_F(Space, AnUploadIsMovedInAndRecorded) {
    set("external_viruschecker /usr/bin/touch $FILE$.seen");
    write_file(dir / "upload", "ABC");
    ASSERT_EQ(ifile_add(1, dir / "upload",
                        {0, 7, 1, bob, 2, 9, 0, "Bob", "Look", "C:\\docs\\my report-v2.txt", "text/plain"}),
              1);
    const auto padded = [](std::string_view text, size_t size) { return record_of_size(text, size); };
    // The index begins with 102 and the record size: 72 + 36 + 100 + 100 + 80 + 80 = 468. The
    // record has received number 1 and the current time, and of the name just the last part
    // remains, with blank and hyphen made into underscores.
    EXPECT_EQ(read_file(file_ifile_idx(1)),
              record_head({102, 468}) + padded(record_head({100, 1, 7, 0, 1, bob, 2, 9}), 72) +
                  padded(record_head({int32_t(now)}), 36) + padded("Bob", 100) + padded("Look", 100) +
                  padded("my_report_v2.txt", 80) + padded("text/plain", 80));
    EXPECT_EQ(read_file(file_ifile_n(1, 1)), "ABC");
    EXPECT_FALSE(file_exists(dir / "upload"));
    // The checker runs as a separate process, so its trace has to be waited for.
    EXPECT_TRUE(eventually([] { return file_exists(file_ifile_n(1, 1) + ".seen"); }));
    set("");
    EXPECT_EQ(ifile_ref(1, 1), "/files/1/1/my_report_v2.txt");
    EXPECT_EQ(ifile_ref(1, 2) + ifile_name(1, 0) + ifile_name(9, 1), "");

    ASSERT_EQ(ifile_add_bytes(1, "x", {.name = "a?b#\"<%.txt"}), 2);
    // The question mark was replaced when the name was stored; the other special characters are
    // kept and must be encoded in the link, or "#" would cut it off.
    EXPECT_EQ(ifile_ref2(1, 2, "T"), "/parlevo/a_b%23%22%3C%25.txt?tok=T&cmd=cmd_read_file&gid=1&fid=2");

    EXPECT_EQ(ifile_add(1, dir / "missing", {}), -1);
    EXPECT_EQ(ifile_add_bytes(9, "x", {}), -1);
    // The two failed uploads have left no record behind and used up no place in the list.
    EXPECT_EQ(fids(), (std::vector{1, 2}));
    EXPECT_EQ(totals().second, 2 * 4096) << "each takes a block";
    ASSERT_TRUE(ifile_delete(1, 2));
    EXPECT_EQ(totals().second, 4096);
}

TEST_F(Space, FilesAreFoundAmongGapsAndAfterACutRecord) {
    for (int i = 0; i < 9; i++) ifile_add_bytes(1, "12345", {.item = i + 1});
    std::filesystem::remove(file_ifile_n(1, 5));
    // File 5 is already missing from the disk and 44 never existed, yet the call succeeds: the aim
    // is that they are gone. The same holds for the group without files.
    EXPECT_TRUE(ifile_delete_all(1, std::vector{1, 5, 6, 44}) && ifile_delete(2, 1));
    // Three stray bytes after the last whole record. If the next record were simply appended
    // behind them, it would be shifted and unreadable.
    append_file(file_ifile_idx(1), "cut");
    ASSERT_EQ(ifile_add_bytes(1, "12345", {.item = 10}), 10);
    for (int fid = 1; fid <= 11; fid++) {
        const bool kept = fid != 1 && fid != 5 && fid != 6 && fid != 11;
        EXPECT_EQ(ifile_get(1, fid).value_or(ifile_rec{}).item, kept ? fid : 0);
        EXPECT_EQ(ifile_size(1, fid), kept ? 5 : 0);
    }

    const std::string other_version = record_head({101}) + read_file(file_ifile_idx(1)).substr(4);
    write_file(file_ifile_idx(1), other_version);
    // The index is replaced by a new one, but the numbering goes on at 11, since the files up to
    // 10 are still on disk and would be overwritten.
    EXPECT_EQ(ifile_add_bytes(1, "x", {}), 11);
    EXPECT_EQ(fids(), std::vector{11});
    EXPECT_EQ(read_file(file_ifile_idx(1) + "_old"), other_version);
}

TEST_F(Space, OnAFullDiskAnUploadFailsWholeAndDeletingStillWorks) {
    std::filesystem::create_directories(dir / "items");
    const small_disk disk(dir / "items", 256);
    if (!disk.mounted()) GTEST_SKIP() << "no mounts here";
    // The index has 8 bytes of head and 468 per record: eight make 3,752 and fit in a page of
    // 4,096, a ninth would end at 4,220.
    for (int i = 0; i < 8; i++) ifile_add_bytes(1, std::string(5000, 'x'), {});  // the next record needs a new page
    write_file(file_group(1, "moved"), "ABC");
    disk.fill();
    EXPECT_EQ(ifile_add_bytes(1, "x", {}), -1);
    // The file already lies on the full disk, so moving it needs no room; it is the record that
    // fails. The move has to be undone, or the upload would be lost with nothing pointing to it.
    EXPECT_EQ(ifile_add(1, file_group(1, "moved"), {}), -1);
    EXPECT_EQ(read_file(file_group(1, "moved")), "ABC");
    EXPECT_EQ(fids().size(), 8u);
    EXPECT_TRUE(ifile_delete(1, 8));
    EXPECT_EQ(fids().size(), 7u);
    EXPECT_EQ(totals().second, on_disk().second);
}

TEST_F(Space, SizesAndCutOffsAreReadAsMeant) {
    const std::pair<const char*, int> sizes[] = {{"2G", 2048},     {"2 gb", 2048}, {"500 MB", 500},
                                                 {"1.5 GB", 1536}, {"0", 100},     {"", 100},
                                                 {"none", 100},    {"2.5 MB", 2},  {"99999999999 GB", INT32_MAX}};
    // A gigabyte is 1,024 megabytes, fractions are cut off, and a size that is zero or cannot be
    // read gives 100.
    for (const auto& [text, megabytes] : sizes) EXPECT_EQ(expire_parse_space(text), megabytes) << text;

    // The percentage shortens the days: 10 days are 864,000 seconds, and 33 percent off leaves
    // 578,880. The result is kept between one day and 9,999.
    const std::array<int, 3> ages[] = {
        {10, 0, 10 * day_s}, {10, 33, 578'880}, {10, 100, day_s}, {0, 0, day_s}, {20'000, 0, 9'999 * day_s}};
    for (const auto& [days, percent, age] : ages) EXPECT_EQ(now - expire_get_expire_time(days, percent), age);

    write_file(dir / "diskuse.dat", "99\n500000\n");
    expire_read_bytes();
    // With the limit at 100 MB, a total is refused from 101,000,000 on: 99,500,000 + 1,499,999
    // stays one byte below. The file has no lines for attached files, so they count as 0.
    EXPECT_TRUE(expire_can_add(1'499'999) && !expire_can_add(1'500'000) && expire_fcan_add(100'999'999));
    expire_faddbytes(1, -2);
    expire_flush_bytes();
    EXPECT_EQ(read_file(dir / "diskuse.dat"), "99\n500000\n0\n0\n") << "a total that was too low does not wrap";
}

TEST_F(Space, OneGroupCannotTakeTheRoomOfAll) {
    set_space("itemspace 10 MB\nfilespace 10 MB");
    const auto fill = [](int gid) {
        int kilobytes = 0;
        for (; expire_can_add(1'000, gid); kilobytes++) expire_addbytes(gid, 1'000);
        return kilobytes;
    };
    // The numbers fit one rule: near the limit, a group stops when it has taken there as much as
    // it leaves free. Group 1 leaves 1,500 of 11,000, group 2 takes 750 of these, and group 3 half
    // of the rest.
    EXPECT_NEAR(fill(1), 9'500, 1);
    EXPECT_NEAR(fill(2), 750, 1);
    EXPECT_NEAR(fill(3), 375, 1);
    expire_addbytes(1, -1'000'000);
    // Group 1 still holds 500 of its share near the limit, and 1,375 are free. After 437 more it
    // has 937 and leaves 938.
    EXPECT_NEAR(fill(1), 437, 1) << "what expires makes room for more";

    expire_addbytes(1, -20'000'000);
    const auto fill_all = [&](uint32_t address) {
        // The charge is a named object so that it lasts through the loop and what is added counts
        // for this address.
        const chan_charge his(chan_caller_at(address));
        int kilobytes = 0;
        for (int gid = 1; gid < 20; gid++) kilobytes += fill(gid);
        return kilobytes;
    };
    // An address may take three times what it leaves: 10,250 leaves 750, and the second address
    // takes 562 of those.
    EXPECT_NEAR(fill_all(1), 10'250, 30) << "nor can one address with many groups";
    EXPECT_NEAR(fill_all(2), 562, 30);

    set_space("filespace 100 MB");
    expire_faddbytes(1, 9'000'000);
    set_space("filespace 10 MB");
    // What group 1 had before the limit was lowered is not held against it. Of the 2,000,000 still
    // free it may take less than half.
    EXPECT_TRUE(expire_fcan_add(900'000, 1) && !expire_fcan_add(1'000'000, 1)) << "a group that was large before";
}

TEST_F(Space, AGroupCanGrowWhileAnotherShrinks) {
    expire_faddbytes(1, 8'500'000);
    set_space("filespace 10 MB");
    // Group 1 shrinks to nothing in 17 steps of 500,000 while group 2 grows to 8,500,000 and the
    // sum stays the same. Group 2 must not be stopped for being large, since it uses room that has
    // become free.
    for (int day = 0; day < 17; day++) {
        expire_faddbytes(1, -500'000);
        ASSERT_TRUE(expire_fcan_add(500'000, 2)) << day;
        expire_faddbytes(2, 500'000);
    }
    expire_faddbytes(3, 1'200'000);
    EXPECT_TRUE(expire_fcan_add(300'000, 2)) << "what a third has taken since is not its own";
}

TEST_F(Space, TheRecountIsExactWhateverIsPostedMeanwhile) {
    std::vector<gdat> groups;
    // With so many groups the scan needs more than one turn. Additions to the first and the last
    // then fall on both sides of the point it has reached, and must be counted once, not twice or
    // not at all.
    for (int gid = 1; gid <= 3000; gid++) groups.push_back(test_group(gid, " " + std::to_string(gid)));
    groups[0].users = 4;
    start_with(groups);
    for (const int gid : {1, 3000}) post(gid), ifile_add_bytes(gid, "123", {});
    write_file(dir / "diskuse.dat", "50\n0\n60\n0\n");
    expire_read_bytes();

    group_scandisk(false);
    for (const int gid : {1, 3000}) post(gid), ifile_add_bytes(gid, "12345", {});
    finish_turns();
    EXPECT_EQ(totals(), on_disk());
    EXPECT_EQ(group_local(1)->users, 0) << "nobody is present after a crash";
}

TEST_F(Space, AStoredTotalIsAnErrorUnlessItHasBlocksOrAsBeforeBytes) {
    for (const int gid : {1, 2}) ifile_add_bytes(gid, "123", {});
    const int block = 4096;
    int errors = 0;
    // Two files of 3 bytes take 8,192 in blocks, or 6 when counted by length, and either is
    // accepted as a stored total. One byte more or less is reported.
    for (const auto& [stored, is_error] : {std::pair{2 * block, 0}, {5, 1}, {6, 0}, {2 * block + 1, 1}}) {
        write_file(dir / "diskuse.dat", "0\n0\n0\n" + std::to_string(stored) + "\n");
        expire_read_bytes();
        group_scandisk(true);
        const int fid = ifile_add_bytes(1, "12345", {});
        finish_turns();
        // The log is not emptied between cases, so the expected number is a running sum.
        EXPECT_EQ(count_of(dir.log("error"), "Total group file usage was"), errors += is_error) << stored;
        EXPECT_EQ(totals().second, 3 * block);
        // Brings the store back to two files, on which the stored totals of the next case are
        // based.
        ifile_delete(1, fid);
    }
}

TEST_F(Space, TheDailyExpiryGoesByEachGroupsDays) {
    gdat longer = *group_local(2);
    longer.days = 30;
    ASSERT_TRUE(group_setrec(longer));
    for (const int gid : {1, 2}) post(gid);
    // Many old files in one group, so that the expiry has to work through a long list and not stop
    // at its first part.
    for (int i = 0; i < 510; i++) ifile_add_bytes(1, "old", {});
    ifile_add_bytes(2, "old", {});
    pass(11 * day_s);
    const int young = ifile_add_bytes(1, "young", {});

    expire_daily();
    finish_turns();
    EXPECT_TRUE(!item_is_valid(1, 1) && item_is_valid(2, 1));
    EXPECT_EQ(fids(1), std::vector{young});
    EXPECT_EQ(fids(2), std::vector{1});
    EXPECT_EQ(totals(), on_disk());
}

TEST_F(Space, AFullStoreExpiresHarderOnlyWhenAllowedAndOnlyAsFarAsNeeded) {
    const auto check = [] {
        expire_check();
        finish_turns();
        return fids();
    };
    const std::string megabyte(1'000'000, 'x');
    for (const int days_until_next : {3, 3, 2, 0}) {  // they end up 8, 5, 2 and 0 days old
        ifile_add_bytes(1, megabyte, {});
        pass(days_until_next * day_s);
    }
    set_space("filespace 3 MB");
    // Over the limit, but the files are younger than the days of their group, and the setting that
    // allows more is off, so nothing goes.
    EXPECT_EQ(check(), (std::vector{1, 2, 3, 4}));
    set_space("filespace 3 MB\nexpire_more_than_group_settings true");
    // With permission the oldest go first, those of 8 and 5 days, and the expiry stops before it
    // reaches the one of 2 days.
    EXPECT_EQ(check(), (std::vector{3, 4}));

    set_space("filespace 1 MB\nexpire_more_than_group_settings true\nmin_expire 10 minutes");
    // File 4 has just been added and is protected by the minimum of 10 minutes, although the store
    // is still too full.
    EXPECT_EQ(check(), std::vector{4});
    // After 1,799 seconds the file is well past its 10 minutes, so it is the pause of 1,800
    // seconds between full checks that saves it; one second later it goes.
    pass(1'799);
    EXPECT_EQ(check(), std::vector{4}) << "a check that went all the way is followed by a pause";
    pass(1);
    EXPECT_EQ(check(), std::vector<int>{});
}

}  // namespace
