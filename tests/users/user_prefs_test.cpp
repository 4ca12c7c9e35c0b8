// The stored preferences, inside the test's own process.
#include "users/user_prefs.h"

#include <sys/stat.h>

#include "table_site.h"
#include "users/cmd_prefs.h"
#include "users/pref_table.h"
#include "web/chains.h"
#include "web/form.h"

namespace {

// Checks the stored preferences of a user, from single values up to whole sets. Tests write and
// read through user_value_set and user_value_get, or work on a pref_set in memory. They compare
// the answers with the user's info.dat, which some of them write directly. A cache lies between
// the two, so a test that means the disk has to clear it first.
class UserPrefs : public table_site {
protected:
    static std::string file_of(int uid) { return file_user_file(uid, "info.dat"); }
};

TEST_F(UserPrefs, ValuesComeBackFromTheDiskAsTheyWereSet) {
    // Blanks at both ends, line ends, a separator and a backslash followed by n must come back
    // unaltered, and so must an empty value, a password with a colon and a very long text.
    const std::pair<const char*, std::string> values[] = {
        {"message_signature", "  Ann\r\nTel: 1|2 \\n \n"},
        {"min_rating", ""},
        {"icq_password", "sesame öffne:dich"},
        {"check_email_5", std::string(42'600, 'x')},
    };
    for (const auto& [name, value] : values) ASSERT_TRUE(user_value_set(7, name, value));
    // Without this the values could come from memory and the file would prove nothing.
    user_pref_cache_clear();
    for (const auto& [name, value] : values) EXPECT_EQ(user_value_get(7, name), value) << name;

    EXPECT_FALSE(contains(read_file(file_of(7)), "sesame"));
    struct stat status {};
    ASSERT_EQ(stat(file_of(7).c_str(), &status), 0);
    // Neither group nor others may have any right to the file: 0600 passes, while 0640 would leave
    // 040.
    EXPECT_EQ(status.st_mode & 077, 0u);
}

TEST_F(UserPrefs, TheFileHoldsOnlyWhatDiffersAndForeignLinesAreSkipped) {
    // Mixes a foreign line end, an unknown name, an empty line and a last line without an end.
    write_file(file_of(7), "page_size 50\r\nno_such_thing 1\n\nplay_sound false\nquote_forward true");
    // Setting a value writes the whole file anew. play_sound is back at its default and
    // quote_forward was at its default already, so both lines go, together with the unknown one.
    ASSERT_TRUE(user_value_set(7, "play_sound", "true"));
    EXPECT_EQ(read_file(file_of(7)), "page_size 50\n");
}

TEST_F(UserPrefs, SettersCutToTheLimitAndTellOfRealChangesOnly) {
    pref_set prefs = user_prefs_get(7);
    for (const auto& [name, limit] :
         {std::pair{"online_msg", 80u}, {"message_signature", 500u}, {"jabber_gateways", 1000u}}) {
        EXPECT_TRUE(user_pref_set(prefs, name, std::string(2000, 'x')));
        EXPECT_EQ(user_pref_get(prefs, name).size(), limit);
        // 3000 letters are cut to the same text as the 2000 before, so this is no change.
        EXPECT_FALSE(user_pref_set(prefs, name, std::string(3000, 'x')));
    }
    EXPECT_FALSE(user_pref_set(prefs, "no_such_thing", "1"));
    // 209 is refused although the next number, 210, is show_menu.
    for (const int position : {-1, 209, 319, 320}) EXPECT_FALSE(user_pref_set_num(prefs, position, "1"));
    EXPECT_TRUE(user_pref_set_num(prefs, 210, "false"));
    EXPECT_EQ(user_pref_get(prefs, "show_menu"), "false");
}

TEST_F(UserPrefs, TruthAndBounds) {
    // A number other than zero is true, and so is the whole word in either case, but its first
    // letter alone is not.
    for (const auto& [value, on] :
         {std::pair{"1", true}, {"12", true}, {"TRUE", true}, {"t", false}, {"0", false}, {"", false}}) {
        ASSERT_TRUE(user_value_set(7, "online_focus", value));
        EXPECT_EQ(user_value_true(7, "online_focus"), on) << value;
    }
    // Relies on the loop having ended with the empty value.
    EXPECT_TRUE(user_get_friend_prefs(7).online) << "an empty value is on here";
    // What is empty or too small becomes 2, and what is too large becomes 999.
    for (const auto& [value, size] : {std::pair{"", 2}, {"-5", 2}, {"30", 30}, {"5000", 999}}) {
        ASSERT_TRUE(user_value_set(7, "page_size", value));
        EXPECT_EQ(user_message_page_size(7), size);
    }
}

TEST_F(UserPrefs, NewSiteDefaultsAreOnlyForFutureUsers) {
    constexpr int chose = 1, signed_up = 2, without_file = 3;
    // The order matters: this user saves his file before the site's defaults change, and the next
    // one gets his copy while page_size is 30.
    ASSERT_TRUE(user_value_set(chose, "play_sound", "false"));
    ASSERT_TRUE(user_value_set(site_defaults_uid, "page_size", "30"));
    ASSERT_TRUE(user_prefs_copy_defaults(signed_up));
    EXPECT_EQ(user_value_int(without_file, "page_size"), 20);
    ASSERT_TRUE(user_value_set(site_defaults_uid, "page_size", "40"));

    // The first pass may be answered from the cache. The second comes after it was cleared and has
    // to find the same values on disk.
    for (int pass = 0; pass < 2; pass++, user_pref_cache_clear()) {
        EXPECT_EQ(user_value_int(chose, "page_size"), 20);
        EXPECT_EQ(user_value_int(signed_up, "page_size"), 30);
        EXPECT_EQ(user_value_int(without_file, "page_size"), 20);
    }

    pref_set prefs = user_prefs_get(chose);
    user_pref_set(prefs, "num_ugroups", "99");
    user_prefs_restore_defaults(prefs);
    EXPECT_EQ(user_pref_get(prefs, "page_size"), "40");
    EXPECT_TRUE(user_pref_true(prefs, "play_sound"));
    EXPECT_EQ(user_pref_get(prefs, "num_ugroups"), "99") << "or restoring would lift his limit";
}

TEST_F(UserPrefs, SomeDefaultsFollowSettings) {
    EXPECT_TRUE(user_value_true(7, "friends_frame"));
    set("friends_frame false\nweb_message_refresh 2 minutes");
    // The defaults that follow settings are worked out here, so loading the settings is not
    // enough. Two minutes become 120 seconds.
    user_ini_loaded();
    EXPECT_FALSE(user_value_true(7, "friends_frame"));
    EXPECT_EQ(user_value_get_default("web_refresh_interval"), "120");
}

TEST_F(UserPrefs, TheCacheSparesTheDiskButIsBounded) {
    write_file(file_of(1), "page_size 50\n");
    const auto ask = [] { return std::pair(user_value_int(1, "page_size"), user_value_int(2, "page_size")); };
    EXPECT_EQ(ask(), std::pair(50, 20));
    // Written past the setters, so the cache does not learn of it. User 2 had no file until now.
    for (const int uid : {1, 2}) write_file(file_of(uid), "page_size 60\n");
    EXPECT_EQ(ask(), std::pair(50, 20)) << "neither the file nor its absence is looked at again";

    // 500 users with 42,600 bytes each come to about 21 MB, more than the cache keeps. User 1 is
    // asked for in every round and so stays, while user 2 is dropped and then read anew from his
    // changed file.
    for (int uid = 100; uid < 600; uid++) {
        write_file(file_of(uid), "check_email_1 " + std::string(42'600, 'x'));
        user_value_true(uid, "play_sound");
        user_value_true(1, "play_sound");
    }
    EXPECT_EQ(ask(), std::pair(50, 60)) << "only he who was not asked for has had to go";
}

TEST_F(UserPrefs, WhatCannotBeReadOrWrittenIsNotLost) {
    ASSERT_TRUE(user_value_set(7, "page_size", "50"));
    // Puts a directory where the temporary file would go, so the save fails. The value in memory
    // must then stay at 50 as well.
    write_file(file_of(7) + ".tmp/in_the_way", "");
    EXPECT_FALSE(user_value_set(7, "page_size", "60"));
    EXPECT_EQ(user_value_int(7, "page_size"), 50);

    // Makes sure that the user's directory exists before the link is put into it.
    write_file(file_user_file(8, "elsewhere"), "");
    ASSERT_EQ(symlink("info.dat", file_of(8).c_str()), 0);  // a loop: it is there, and cannot be opened
    EXPECT_EQ(user_value_int(8, "page_size"), 20);
    EXPECT_FALSE(user_value_set(8, "play_sound", "false")) << "it would replace all that he has chosen";
}

TEST_F(UserPrefs, AFeatureChoiceFromAnotherServerLeavesOurUserOfThatIdAlone) {
    add(1, "ann");
    form_add("show_features", "3");
    // The id is 1 but the host is 2. The call succeeds and must not touch our own user 1, whom the
    // second call does change.
    ASSERT_TRUE(user_set_show_features(2, 1));
    EXPECT_TRUE(user_value_true(1, "use_instant_messages"));
    ASSERT_TRUE(user_set_show_features(1, 1));
    EXPECT_FALSE(user_value_true(1, "use_instant_messages"));
}

TEST_F(UserPrefs, AFeatureWishHasItsNumber) {
    add(1, "root");
    add(2, "ann");
    // All three and none both give 0. With discussions switched off, messages and chat rooms are
    // already everything on offer and give 0 too, and a wish for discussions is ignored, so that
    // chat rooms alone remain as 3.
    const struct {
        const char* settings;
        bool messages, discussions, chat_rooms;
        int number;
    } cases[] = {
        {"", true, true, true, 0},
        {"", false, false, false, 0},
        {"", true, false, false, 1},
        {"", false, true, false, 2},
        {"", false, false, true, 3},
        {"", false, true, true, 4},
        {"", true, false, true, 5},
        {"", true, true, false, 6},
        {"use_discussions false", true, false, true, 0},
        {"use_discussions false", false, true, true, 3},
    };
    for (const auto& each : cases) {
        set(each.settings);
        for (const int uid : {2, site_defaults_uid})
            EXPECT_EQ(user_tpl_set_show_features_get(uid, each.messages, each.discussions, each.chat_rooms),
                      each.number);
    }
}

// A field that is named like a command runs it.
TEST(PrefTable, NamesAreUniqueAndNoneIsACommand) {
    // Compares addresses, not names: if two rows had the same name, the search would return one of
    // them for both and the other would fail.
    for (const pref_row& row : pref_table()) EXPECT_EQ(pref_find(row.name), &row) << row.name;
    for (const chain which : {chain::no_user, chain::update, chain::any_user, chain::local_user, chain::admin_user})
        for (const command_row& command : chain_rows(which)) EXPECT_FALSE(pref_find(command.name)) << command.name;
}

}  // namespace
