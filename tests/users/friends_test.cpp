// The files of a user's lists.
#include "users/friends.h"

#include "base/lib_time.h"
#include "table_site.h"
#include "users/online.h"
#include "users/user_prefs.h"

namespace {

class FriendLists : public table_site {
protected:
    static std::string names(const friend_list& list) {
        std::string text;
        for (const friend_entry& each : list) text += each.display + ' ';
        return text;
    }

    const std::string friends_dat = file_user_file(1, "friends.dat");
};

TEST_F(FriendLists, EveryFieldSurvivesAChangeAndABrokenLineIsSkipped) {
    const std::string kept = "2|5|3|65|4000000000|7|8|1|A\\bb\\nc|far\n1|-3|0|0|0|0|0|0||Dora <d@x.example>\n";
    write_file(friends_dat, "100\n1|2|0\n" + kept + "1|4|0|0|0|0|0|0|Gone|\n");
    EXPECT_TRUE(user_friends_del(1, 1, 4));
    EXPECT_EQ(read_file(friends_dat), "100\n" + kept);
    EXPECT_TRUE(user_is_friend(1, 2, 5, "") && user_is_friend(1, 0, outside_uid, "D@x.example"));
    EXPECT_FALSE(user_is_friend(1, 1, 5, "") || user_is_friend(1, 1, outside_uid, "e@x.example"));

    EXPECT_TRUE(user_friends_change_hid(1, 2, 9));
    EXPECT_TRUE(user_is_friend(1, 9, 5, ""));
    EXPECT_FALSE(file_exists(file_user_file(1, "ignore.dat")));
}

TEST_F(FriendLists, AFileThatCannotBeReadIsNotReplaced) {
    const std::string later_version = "101\nsomething new\n";
    write_file(friends_dat, later_version);
    EXPECT_FALSE(user_friends_add(1, 1, 2, "Bob", "bob"));
    EXPECT_EQ(read_file(friends_dat), later_version);
}

TEST_F(FriendLists, TheLongAbsentAreHiddenUntilTheyComeBackOrAreWrittenTo) {
    constexpr time_t month_s = 31 * 24 * 60 * 60;
    friend_list list;
    for (const auto& [uid, name] : {std::pair(2, "bob"), {3, "carl"}, {4, "dora"}, {5, "emma"}}) {
        uinfo_seti(add(uid, name), user_int::last_online, time_now() - (uid == 2 ? 60 : month_s));
        list.push_back({.hid = 1, .uid = uid, .display = name, .last_contacted = time_now() - month_s});
    }
    ASSERT_TRUE(user_friends_write(1, list) && user_value_set(1, "hide_aged_friends", "true"));
    EXPECT_EQ(names(user_get_sorted_friends(1)), "bob ");
    user_friend_contacted(1, 1, 3, "", time_now());
    user_state_set(1, 4, presence_idle);
    EXPECT_EQ(names(user_get_sorted_friends(1)), "bob carl dora ");
    EXPECT_EQ(names(user_get_sorted_friends(1, true)), "bob carl dora emma ");
}

TEST_F(FriendLists, AnotherServersUserWhoOnlyHidesFromOursStaysOnThem) {
    add(2, "bob");
    for (const bool hides : {true, false}) {
        Uinf user = record(hides ? 5 : 6, hides ? "carl" : "dora", 2);
        uinfo_setf(user, user_flag::deleted, true);  // as his server tells it
        uinfo_setf(user, user_flag::local_visible, hides);
        ASSERT_TRUE(uinfo_save(user, false));
    }
    const friend_list list{{.hid = 1, .uid = 2, .display = "bob"},
                           {.hid = 1, .uid = 9, .display = "gone"},
                           {.hid = 2, .uid = 5, .display = "carl"},
                           {.hid = 2, .uid = 6, .display = "dora"},
                           {.hid = 3, .uid = 6, .display = "emma"}};
    ASSERT_TRUE(user_friends_write(1, list));
    EXPECT_EQ(names(user_friends_begin(1)), "bob carl emma ");
}

TEST_F(FriendLists, NobodyIsIgnoredWhileTheSiteForbidsIt) {
    ASSERT_TRUE(
        user_ignore_change(1, [](friend_list& list) { friends_list_add(list, 1, outside_uid, "", "s@x.example"); }));
    EXPECT_TRUE(user_is_ignoring(1, 1, outside_uid, "\"Spam\" <S@x.example>"));
    EXPECT_FALSE(user_is_ignoring(1, 1, 2, "s@x.example"));
    set("ignore_users_enabled false");
    EXPECT_FALSE(user_is_ignoring(1, 1, outside_uid, "s@x.example"));
}

TEST_F(FriendLists, ANewUserGroupComesFirstAndAKnownOneKeepsItsPlace) {
    EXPECT_TRUE(user_ugroup_set(1, 1, 10, 3, "Old") && user_ugroup_set(1, 2, 10, 1, "Far") &&
                user_ugroup_set(1, 1, 11, 1, "Gone") && user_ugroup_set(1, 1, 10, 4099, "A|B") &&
                user_ugroup_del(1, 1, 11));
    EXPECT_EQ(read_file(file_user_file(1, "ugroups.dat")), "100\n2|10|1|0|0|Far\n1|10|4099|0|0|A\\bB\n");
    EXPECT_EQ(user_ugroup_find(1, 1, 10).value().display, "A|B");
    EXPECT_FALSE(user_ugroup_find(1, 1, 11));
    EXPECT_TRUE(user_ugroups_save(1, friend_list(max_user_ugroups + 1)));
    EXPECT_EQ(user_ugroups_read(1).size(), max_user_ugroups);
}

TEST_F(FriendLists, AFullListOfUserGroupsTakesNoMoreAndKeepsRoomForOurs) {
    friend_list far;
    for (int ugid = 1; ugid <= int(max_foreign_ugroups); ugid++)
        far.push_back(user_list2_create_entry(2, ugid, 1, "x"));
    EXPECT_TRUE(user_ugroups_save(1, far) && user_ugroup_set(1, 2, 1, 3, "Known"));
    EXPECT_FALSE(user_ugroup_set(1, 2, 5000, 3, "One too many"));
    for (int ugid = 1; ugid <= int(max_user_ugroups - max_foreign_ugroups); ugid++)
        EXPECT_TRUE(user_ugroup_set(1, 1, ugid, 3, "Ours"));
    EXPECT_FALSE(user_ugroup_set(1, 1, 5000, 3, "One too many"));
    EXPECT_TRUE(user_ugroup_find(1, 2, int(max_foreign_ugroups)) && user_ugroup_find(1, 1, 1));
}

}  // namespace
