// The files of user groups, and the rights that are read from them.
#include <gtest/gtest.h>

#include "base/bytes.h"
#include "core/vars.h"
#include "support/data_dir.h"
#include "user_groups/ugroup_rights.h"
#include "web/lang.h"

namespace {

std::string numbers(std::initializer_list<uint32_t> values) {
    std::string bytes;
    for (const uint32_t value : values) append_be32(bytes, value);
    return bytes;
}

// The name is padded with NULs to name_size, and six numbers of 4 bytes follow: 200 + 24 gives the
// 224 in the header, 32 + 24 the 56 of the short form. A name longer than name_size would be cut
// by resize().
std::string record(std::string name, size_t name_size, uint32_t hid, uint32_t ugid, uint32_t flags) {
    name.resize(name_size);
    return name + numbers({hid, ugid, flags, 77, 4, 0});
}

class UserGroupStore : public testing::Test {
protected:
    UserGroupStore() { lang_init(); }
    // The group store outlives a test, so it is freed here. dir is a member and still exists while
    // this body runs.
    ~UserGroupStore() override { ugroup_free(); }

    void start_with(const std::string& bytes, const char* name = "ugroups.dat") {
        write_file(dir / name, bytes);
        ugroup_init();
    }
    std::string stored() const { return read_file(dir / "ugroups.dat"); }
    std::string members_path(const char* name = "members.txt") const { return dir / "ugroups/u0xxxx/u0xx/7/" + name; }

    data_dir dir;
    const std::string head = numbers({3, 224}), sales = record("Sales", 200, 1, 7, 1);
};

TEST_F(UserGroupStore, ConvertsShortRecordsAndRaisesALostCounter) {
    // The header announces records of 56 bytes. Gone carries flag 8 and is dropped in the
    // conversion. No counter file is written here, so the next id has to come from the highest
    // group kept: 7 + 1.
    start_with(numbers({3, 56}) + record("Gone", 32, 1, 3, 8) + record("Sales", 32, 1, 7, 1), "ugroups.old");
    EXPECT_EQ(stored(), head + sales);
    EXPECT_EQ(ugroup_display(7), "Sales");
    EXPECT_EQ(ugroup_next_id(), 8);
}

TEST_F(UserGroupStore, AppendsOverARecordThatWasCutAndCompactsTheDeleted) {
    // The ten bytes at the end are no whole record. Club has to be written over them, or its
    // record would not begin at a multiple of 224 after the header.
    start_with(head + sales + "half a rec");
    ASSERT_TRUE(ugroup_add({"Club", 1, 9, 0, 77, 4}));
    ugroup gone = *ugroup_get(7);
    gone.flags |= ugroup_flag::deleted;
    ASSERT_TRUE(ugroup_set(gone));
    EXPECT_FALSE(ugroup_get(7));
    ugroup_remove_deleted();
    // Compaction has moved Club from the second place to the first. This write shows that the
    // store knows the new place, since the file must end after 8 + 224 bytes.
    ASSERT_TRUE(ugroup_set({"Clubs", 1, 9, 0, 77, 4}));
    EXPECT_EQ(stored(), head + record("Clubs", 200, 1, 9, 0));
}

TEST_F(UserGroupStore, LeavesAFileOfAnotherVersionAlone) {
    start_with(numbers({4, 224}) + sales);
    EXPECT_FALSE(ugroup_get(7));
    EXPECT_FALSE(ugroup_add({"Club", 1, 9}));
    EXPECT_EQ(stored(), numbers({4, 224}) + sales);
}

TEST_F(UserGroupStore, ReadsMembersInEveryForm) {
    const auto read = [&](const char* name, const std::string& bytes) {
        write_file(members_path(name), bytes);
        umembers_cache_free();
        const umember_list* list = ugroup_members_get(7);
        std::string text = list ? "" : "none";
        for (const umember& each : list ? *list : umember_list())
            text += std::to_string(each.uid) + "=" + std::to_string(each.flags) + " " + each.display + ";";
        return text;
    };
    // After the 4, a member takes 48 bytes: 32 for the name and 16 for hid, uid, flags and one
    // number more. The three bytes of "cut" are too few for another member and are passed over.
    const std::string binary = numbers({4}) + std::string("Ann").append(29, '\0') + numbers({1, 2, 3, 0});
    EXPECT_EQ(read("members.dat", binary + "cut"), "2=3 Ann;");
    EXPECT_EQ(read("members.old", "6\n1:5:1:Old\n"), "5=1 Old;");
    // Only the first three colons divide a line, so "a:b" stays whole. The CR is taken off, and
    // the line with just three fields is skipped.
    EXPECT_EQ(read("members.txt", "5\n1:2:3:a:b\r\n1:9:1\n"), "2=3 a:b;");
    EXPECT_EQ(read("members.txt", "7\n1:2:3:a\n"), "none");
}

TEST_F(UserGroupStore, FollowsAChangeOfTheHostId) {
    write_file(dir / "ugroups.dat", head + record("Gone", 200, 5, 3, 8) + record("Sales", 200, 5, 7, 1));
    write_file(members_path(), "5\n5:2:3:Ann\n6:2:3:Far\n");
    ASSERT_TRUE(ugroups_change_hid(5, 1));
    EXPECT_EQ(stored(), head + sales);
    EXPECT_EQ(read_file(members_path()), "5\n1:2:3:Ann\n6:2:3:Far\n");
}

TEST_F(UserGroupStore, GivesAStrangerTheDefaultRightsOnlyInAGroupThatHeCanFind) {
    // The line of uid 0 holds the default rights and is no member itself. Flag 8 lets a member
    // send and flag 1 lets him receive: Bob has the first alone, Ann the second.
    write_file(members_path(), "5\n1:0:9:New Members\n1:2:1:Ann\n1:3:8:Bob\n");
    start_with(head + sales);
    EXPECT_FALSE(ugroup_can_send_to(7, 1, 9));
    EXPECT_TRUE(ugroup_can_send_to(7, 1, 3));
    EXPECT_FALSE(ugroup_can_send_to(7, 1, 0));
    EXPECT_FALSE(ugroup_is_member(7, 1, 0, false));
    EXPECT_FALSE(ugroup_is_member(7, 1, 3, true));
    EXPECT_TRUE(ugroup_is_member(7, 1, 2, true));

    // Flags 3 instead of 1 add the bit that lets strangers find the group, so user 9 now gets the
    // sending right out of the default 9 = 8 + 1.
    start_with(head + record("Sales", 200, 1, 7, 3));
    EXPECT_TRUE(ugroup_can_send_to(7, 1, 9));
    EXPECT_FALSE(ugroup_can_send_to(7, 1, 2)) << "a member has his own rights";
}

TEST_F(UserGroupStore, KnowsAtOnceWhoHasComeAndGone) {
    write_file(members_path(), "5\n1:3:1:Bob\n2:2:1:Far\n1:2:1:Ann\n");
    start_with(head + sales);
    const auto are_members = [] {
        std::string uids;
        for (int uid = 1; uid <= 4; uid++)
            if (ugroup_is_member(7, 1, uid, true)) uids += std::to_string(uid);
        return uids;
    };
    EXPECT_EQ(are_members(), "23");
    umember_list list = *ugroup_members_get(7);
    list.find(1, 2)->flags |= umember_flag::deleted;
    list.add(umember_create(1, 4, "Cid", umember_flag::receive));
    ASSERT_TRUE(umembers_save(7, list));
    EXPECT_EQ(are_members(), "34");
    ASSERT_TRUE(umembers_save(7, {}));
    EXPECT_EQ(are_members(), "");
}

TEST(UserGroupFilters, PassTheirStatesOnly) {
    // The index is the filter and the digits are the states it lets through: filter 4 passes 1 and
    // 3, filter 6 none.
    const char* passes[] = {"12345", "2", "23", "3", "13", "1", ""};  // offline, online, idle, online now, unknown
    for (int filter = 0; filter < 7; filter++)
        for (int state = 1; state <= 5; state++)
            EXPECT_EQ(ugroup_state_filter_match(state, filter), contains(passes[filter], std::to_string(state)))
                << filter << " " << state;
}

}  // namespace
