/*
 * Where the files of a user or group lie depends on the id: below a threshold in a shallow layout,
 * from it upwards in a deeper one split by digits. The threshold is settled on first need,
 * recorded in hash_change.txt and not moved by later ids.
 */
#include "base/lib_path.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "core/vars.h"
#include "support/data_dir.h"

TEST(Paths, UsersAndGroupsLieWhereTheyWereAlwaysStored) {
    data_dir dir;
    // 123456789 splits into 1, 23, 45 and 67, two digits a level; the final 89 shows only in the
    // full id.
    const std::pair<std::string, const char*> cases[] = {
        {file_user_dir(-4), "users/u0/-4"},
        {file_loggedin(9999), "users/u99/9999/u_login.dat"},
        {file_sub(10'000), "users/uhigh/u0/u0/u1/u0/10000/sub.dat"},
        {file_user_file(123'456'789, "info.dat"), "users/uhigh/u1/u23/u45/u67/123456789/info.dat"},
        {file_item_idx(99, 3), "items/99/i_3.idx"},
        {file_members(100), "items/high/g0/g1/100/members.dat"},
        {file_ifile_n(123'456, 7), "items/high/g12/g1234/123456/f_7.dat"},
        {file_smtp(2), "work/m_2.tmp"},
    };
    for (const auto& [path, below_data] : cases) EXPECT_EQ(path, dir / below_data);
    EXPECT_EQ(read_file(dir / "users/hash_change.txt"), "10000\n");
    EXPECT_EQ(read_file(dir / "items/hash_change.txt"), "100\n");
}

TEST(Paths, TheDeepLayoutBeginsAboveEveryIdInUseAndNeverMoves) {
    data_dir dir;
    vars.last_uid = 10'000;
    vars.last_gid = 900;
    write_file(dir / "users/hash_change.txt", "5000\n");  // impossible, so it counts as missing
    write_file(dir / "items/hash_change.txt", "250\n");
    EXPECT_EQ(file_user_dir(10'000), dir / "users/u100/10000");
    EXPECT_EQ(read_file(dir / "users/hash_change.txt"), "10001\n");
    EXPECT_EQ(group_change_hash_at(), 250);
    vars.last_uid = 20'000;
    EXPECT_EQ(user_change_hash_at(), 10'001);
}

TEST(Paths, NothingGoesIntoADeepLayoutThatCouldNotBeRecorded) {
    data_dir dir;
    write_file(dir / "items", "in the directory's way");
    EXPECT_EQ(file_items_dir(150), dir / "items/150");

    // Group 150 now counts as in use, so the first record that can be written says 151 and the
    // group keeps its flat path.
    vars.last_gid = 150;
    std::filesystem::remove(dir / "items");
    EXPECT_EQ(file_items_dir(150), dir / "items/150");
    EXPECT_EQ(read_file(dir / "items/hash_change.txt"), "151\n");
}
