// The table and its file: saving, loading, deleting, walking and compacting.
#include <sys/stat.h>

#include <filesystem>

#include "base/lib_time.h"
#include "federation/user_registration.h"
#include "shell/shell.h"
#include "users/table_site.h"
#include "users/user_dir.h"
#include "users/user_jobs.h"
#include "users/user_line.h"
#include "users/user_rights.h"
#include "web/turns.h"

namespace {

class Table : public table_site {
protected:
    static std::string all_lines() {
        std::string lines;
        for (user_walk walk; const Uinf* user = user_walk_next(walk);) lines += uinfo_to_file(*user, false) + "\n";
        return lines;
    }

    static void expect_the_file_to_hold_the_table() {
        const std::string in_memory = all_lines();
        ASSERT_TRUE(uinfo_hash_load());
        EXPECT_TRUE(all_lines() == in_memory);
    }

    static void add_many(int count) {
        for (int uid = 1; uid <= count; uid++) add(uid, "u" + std::to_string(uid));
    }

    static std::string found(std::string_view part) {
        std::string names;
        for (user_walk walk; user_search_step(walk, part, [&](Uinf& user) { names += uinfo_user(user) + " "; });) {
        }
        return names;
    }

    const std::string long_text = std::string(200, 'x');
};

}  // namespace

TEST_F(Table, ASaveChangesTheRecordWhereItLiesAndItsNameIsFoundAnew) {
    Uinf& ann = add(1, "ann");
    const Uinf& other_ann = add(1, "ann", 2);
    const std::string& display = uinfo_display(ann);
    ann.state = 2;
    EXPECT_EQ(uinfo_find_name(2, "ANN"), &other_ann);

    Uinf renamed = record(1, "anna");
    ASSERT_TRUE(uinfo_save(renamed, true));
    EXPECT_EQ(uinfo_find_name(1, "ann"), nullptr);
    EXPECT_EQ(uinfo_find_name(1, "Anna"), &ann);
    EXPECT_EQ(display, "anna");
    EXPECT_EQ(ann.state, 2);
    EXPECT_EQ(std::pair(users_num_total(), users_num_total_local()), std::pair(2, 1));

    ASSERT_TRUE(uinfo_hash_load());
    EXPECT_EQ(uinfo_gets(uinfo_find(1, 1), user_text::pass), "abcdefgh") << "scrambled with the new name";
    Uinf no_id = record(0, "nobody");
    EXPECT_FALSE(uinfo_save(no_id, true));
}

TEST_F(Table, NamesThatAreAlikeAreTakenAndYetFoundApart) {
    const Uinf &capital = add(1, "Özil"), &small = add(2, "özil");
    add(3, "ärger", 2);
    EXPECT_EQ(uinfo_find_name(1, "ÖZIL"), &capital);
    EXPECT_EQ(uinfo_find_name(1, "öZIL"), &small);
    int alike = 0;
    user_for_each_named_like("ÖzIl", [&](const Uinf&) { return ++alike > 0; });
    EXPECT_EQ(alike, 2);
    EXPECT_FALSE(user_name_is_taken("Ozil") || user_name_is_taken("Ärger")) << "another server's names are free";
    ASSERT_TRUE(uinfo_del(1, 2));
    EXPECT_TRUE(user_name_is_taken("özil"));
}

TEST_F(Table, ACopyFromAnotherServerIsWrittenOnceAndASlaveWaitsForItsMaster) {
    Uinf far = record(7, "far", 2);
    ASSERT_TRUE(uinfo_save(far, false));
    uinfo_sets(far, user_text::city, "Oslo");
    ASSERT_TRUE(uinfo_save(far, false));
    EXPECT_FALSE(contains(users_dat(), "Oslo"));
    uinfo_inc_int(far, user_int::update_num);
    ASSERT_TRUE(uinfo_save(far, false));
    EXPECT_TRUE(contains(users_dat(), "Oslo"));

    set("master other.example");
    kalto_reload();
    const Uinf& ann = add(1, "ann");
    EXPECT_FALSE(uinfo_getf(ann, user_flag::master_ok));
    Uinf confirmed = ann;
    uinfo_setf(confirmed, user_flag::master_ok, true);
    ASSERT_TRUE(uinfo_save(confirmed, false));
    EXPECT_TRUE(uinfo_getf(ann, user_flag::master_ok));
    EXPECT_EQ(uinfo_geti(ann, user_int::update_num), 1);
    ASSERT_TRUE(users_register(false));
    EXPECT_FALSE(uinfo_getf(ann, user_flag::master_ok));

    // Until the master knows of a deletion, the record stays; a new user may have the name all the same.
    ASSERT_TRUE(uinfo_del(1, 1) && uinfo_del(1, 1));
    EXPECT_EQ(uinfo_geti(ann, user_int::update_num), 4);
    EXPECT_EQ(users_num_total(), 1);
    EXPECT_EQ(uinfo_find_name(1, "ann"), nullptr);
    EXPECT_EQ(uinfo_find_name(1, "ann", true), &ann);
    const Uinf& second = add(2, "ann");
    EXPECT_EQ(uinfo_find_name(1, "ann", true), &second);
}

TEST_F(Table, ADeletedUserLosesHisDirectoryAndTheNextBecomesTheFirst) {
    const Uinf& ann = add(1, "ann");
    Uinf guest = record(2, "guest1");
    uinfo_setf(guest, user_flag::is_guest, true);
    ASSERT_TRUE(uinfo_save(guest, true));
    add(3, "bob");
    add(3, "far", 2);
    for (int uid : {1, -2, 9}) write_file(file_user_file(uid, "todo.txt"), "x");

    EXPECT_FALSE(user_del(1, -2) || user_del(1, 9) || user_del(2, 3));
    EXPECT_TRUE(file_exists(file_user_dir(-2)) && file_exists(file_user_dir(9)));
    ASSERT_TRUE(user_del(1, 1));
    EXPECT_FALSE(file_exists(file_user_dir(1)));
    EXPECT_EQ(uinfo_find(1, 1, true), nullptr);
    EXPECT_TRUE(uinfo_deleted(ann)) << "whoever still points at her can see it";
    EXPECT_TRUE(user_isroot(1, 3));
    EXPECT_FALSE(user_isroot(1, 2) || user_isroot(2, 3));
    EXPECT_EQ(vars.first_uid, 3);

    Uinf stale = ann;
    EXPECT_FALSE(uinfo_save2(stale));
    ASSERT_TRUE(user_delete_with_hid(2));
    EXPECT_EQ(users_num_total(), 2);
    expect_the_file_to_hold_the_table();
}

TEST_F(Table, AKilledServerLeavesNoFilesOfTheDeletedForGood) {
    add(1, "ann");
    for (int uid : {1, 2, 3})
        for (int n = 0; n < 30; n++)
            write_file(file_user_file(uid, "m" + std::to_string(n % 3) + "/" + std::to_string(n)), "x");
    user_dir_doom(1);  // killed before her account was marked as deleted
    user_dir_doom(2);  // and after his
    ASSERT_TRUE(user_dir_delete(3, user_dir_doom(3)));
    EXPECT_FALSE(file_exists(file_user_dir(3)));
    user_dirs_init();
    while (turns_continue()) {
    }
    EXPECT_TRUE(file_exists(file_user_file(1, "m2/29")));
    EXPECT_FALSE(file_exists(file_user_dir(2)));
    EXPECT_TRUE(std::filesystem::is_empty(file_root("users/deleted")));
}

TEST_F(Table, TheLoaderTakesTheLastLineOfAUserAndMendsWhatACrashLeft) {
    const std::string certificate(9000, 'c'), torn = "v:4|h:1|u:8|0:torn|4:To";
    write_file(dir / "users.dat", "100\nv:4|h:1|u:3|0:old|s:2|\n#:4|h:1|u:4|0:void|s:1|\n~v:4|h:1|u:5|0:off|s:1|\n"
                                  "rubbish\nv:4|h:1|u:3|0:ann|30:" +
                                      certificate +
                                      "|s:2|\n"
                                      "v:4|h:1|u:6|0:gone|s:1|\nv:4|h:1|u:6|0:gone|f:3072|s:1|\n" +
                                      torn);
    ASSERT_TRUE(uinfo_hash_load());
    EXPECT_EQ(all_lines(), "v:4|h:1|u:3|0:ann|30:" + certificate + "|s:1|\n");
    EXPECT_EQ(uinfo_find_name(1, "old"), nullptr);
    EXPECT_EQ(vars.last_uid, 6) << "not even a deleted user's id is handed out again";
    add(9, "bob");
    expect_the_file_to_hold_the_table();
    EXPECT_EQ(read_file(dir / "users.discard"), "rubbish\n" + torn + "\n");

    append_file(dir / "users.dat", "v:4|h:1|u:10|0:edited|s:1|");
    ASSERT_TRUE(uinfo_hash_load());
    add(11, "carl");
    ASSERT_TRUE(uinfo_find(1, 10) && change(*uinfo_find(1, 10), "user", "e"));
    expect_the_file_to_hold_the_table();
}

TEST_F(Table, WalksGoInOrderAcrossGapsAndCanBeResumed) {
    for (int uid : {2'000'000'000, 1, 1024, 1023, INT32_MAX}) add(uid, "u" + std::to_string(uid));
    add(5, "far", 2);
    std::vector<int> seen;
    const auto note = [&](Uinf& user) { return seen.push_back(user.uid), user.uid != 1; };
    EXPECT_EQ(user_for_each_local(note, false, 1, 2), 2'000'000'000);
    EXPECT_EQ(user_for_each_local(note, false, 2'000'000'000, 2), 0);
    EXPECT_EQ(seen, (std::vector{1, 1023, 1024, 2'000'000'000, INT32_MAX}));
    EXPECT_EQ(user_for_each_local(note), 4);

    EXPECT_EQ(found("102"), "u1023 u1024 ");
    ASSERT_TRUE(change(*uinfo_find(1, 1), "name", "Ann Farmer") && change(*uinfo_find(1, 1024), "city", "Faro"));
    EXPECT_EQ(found("FAR"), "u1 far ");
    EXPECT_EQ(found("m"), "u1 ");
    ASSERT_TRUE(uinfo_del(1, 1));
    EXPECT_EQ(found("FAR"), "far ");
}

TEST_F(Table, ACompactionKeepsEveryChangeThatIsMadeWhileItRuns) {
    add_many(1200);
    add(1, "far", 2);
    for (int uid = 1; uid <= 100; uid++) ASSERT_TRUE(change(*uinfo_find(1, uid), "hello", long_text));
    users_clean_begin();
    ASSERT_TRUE(users_clean_continue());
    for (int uid : {2, 1100}) {  // one whom it has passed, one whom it has not
        ASSERT_TRUE(change(*uinfo_find(1, uid), "city", "Oslo"));
        ASSERT_TRUE(change(*uinfo_find(1, uid + 1), "certificate", long_text));
        ASSERT_TRUE(uinfo_del(1, uid + 2) && uinfo_inc_int_and_save(uid + 3, user_int::ads_seen));
    }
    add(7, "behind", 0);
    add(1201, "ahead");

    const std::string if_killed_now = users_dat();
    while (users_clean_continue()) {
    }
    const std::string table = all_lines();
    EXPECT_EQ(count_of(users_dat(), "\n#"), 1);
    EXPECT_FALSE(file_exists(dir / "users.tmp"));
    struct stat info;
    EXPECT_TRUE(stat((dir / "users.dat").c_str(), &info) == 0 && (info.st_mode & 0777) == 0600);
    for (int uid = 5; uid < 1100; uid += 7) ASSERT_TRUE(change(*uinfo_find(1, uid), "gender", "1"));
    expect_the_file_to_hold_the_table();

    write_file(dir / "users.dat", if_killed_now);
    ASSERT_TRUE(uinfo_hash_load());
    EXPECT_TRUE(all_lines() == table);
}

TEST_F(Table, ACompactionThatIsHeldUpIsGivenUpBeforeTheFileFillsTheDisk) {
    add_many(1200);
    const size_t before = users_dat().size();
    users_clean_begin();
    ASSERT_TRUE(users_clean_continue());
    const auto change_often = [](int uid) {
        for (int n = 0; n < 5000; n++) ASSERT_TRUE(change(*uinfo_find(1, uid), "city", n % 2 ? "Oslo" : "Rome"));
    };
    change_often(1100);  // whom it has not passed
    EXPECT_LT(users_dat().size(), before + 1000);
    EXPECT_TRUE(file_exists(dir / "users.tmp"));
    change_often(2);
    EXPECT_LT(users_dat().size(), 3 * before);
    EXPECT_FALSE(file_exists(dir / "users.tmp"));
    expect_the_file_to_hold_the_table();
}

TEST_F(Table, ALongLineThatGrowsByAFewBytesAtATimeSeldomMoves) {
    const Uinf& ann = add(1, "ann");
    ASSERT_TRUE(change(ann, "certificate", std::string(9000, 'c')));
    const size_t before = users_dat().size();
    for (size_t bytes = 10; bytes < 900; bytes += 10) ASSERT_TRUE(change(ann, "hello", std::string(bytes, 'x')));
    EXPECT_EQ(users_dat().size(), before);
    expect_the_file_to_hold_the_table();
}

TEST_F(Table, WhatLinesLeaveBehindAsTheyGrowDoesNotWaitForTheNight) {
    for (int uid = 1; uid <= 1500; uid++) {
        const Uinf& user = add(uid, "u" + std::to_string(uid));
        for (size_t bytes = 1000; bytes < 9900; bytes += bytes / 8 + 50)
            ASSERT_TRUE(change(user, "certificate", std::string(bytes, 'c')));
        while (users_clean_continue()) {
        }
    }
    EXPECT_LT(users_dat().size(), 70'000'000u);
    expect_the_file_to_hold_the_table();
}

TEST_F(Table, AFullDiskRefusesWhatGrowsGivesUpACompactionAndLosesNobody) {
    users_file_close();
    const small_disk disk(dir.path(), 1024);
    if (!disk.mounted()) GTEST_SKIP() << "no mounts here";
    lib_init();
    ASSERT_TRUE(uinfo_hash_load());
    add_many(1200);
    users_clean_begin();
    ASSERT_TRUE(users_clean_continue());
    for (int uid : {2, 1100}) ASSERT_TRUE(change(*uinfo_find(1, uid), "city", "Oslo"));
    disk.fill();
    while (users_clean_continue()) {
    }
    EXPECT_FALSE(file_exists(dir / "users.tmp"));
    for (int uid : {2, 3, 1100}) ASSERT_TRUE(change(*uinfo_find(1, uid), "city", "Rome"));
    expect_the_file_to_hold_the_table();

    disk.free_ballast();
    disk.fill();
    EXPECT_FALSE(change(*uinfo_find(1, 5), "certificate", std::string(9000, 'c')));
    EXPECT_EQ(uinfo_gets(uinfo_find(1, 5), user_text::certificate), "");
    for (int uid = 1; uid <= 1200; uid++) ASSERT_TRUE(change(*uinfo_find(1, uid), "gender", "1")) << "fits in place";
    expect_the_file_to_hold_the_table();
    users_file_close();
    imsg_close();
}

TEST_F(Table, UnusedAccountsGoUnlessTheyOnlyLookUnused) {
    constexpr int day_s = 24 * 60 * 60;
    const struct {
        const char* name;
        int days_ago;
        bool never_logged_in, is_guest;
    } accounts[] = {{"admin", 400},      {"old", 31},      {"recent", 29},
                    {"unused", 3, true}, {"new", 1, true}, {"guest", 400, false, true}};
    int uid = 0;
    for (const auto& account : accounts) {
        Uinf user = record(++uid, account.name);
        uinfo_seti(user, user_int::last_online, 1);
        uinfo_seti(user, user_int::last_online_real, time_now() - account.days_ago * day_s);
        uinfo_setf2(user, user_flag2::is_never_logged_in, account.never_logged_in);
        uinfo_setf(user, user_flag::is_guest, account.is_guest);
        ASSERT_TRUE(uinfo_save(user, true));
    }
    const auto left_with = [&](const std::string& settings, int days_down) {
        set(settings);
        vars.last_time = time_now() - days_down * day_s;
        users_delete_aged_init();
        users_delete_aged_begin();
        while (users_delete_aged_continue()) {
        }
        return found("");
    };
    const std::string both = "delete_accounts_not_used 1 hour\ndelete_accounts_never_used 2 days";
    EXPECT_EQ(left_with("", 0), "admin old recent unused new guest ");
    EXPECT_EQ(left_with(both, 8), "admin old recent unused new guest ");
    EXPECT_EQ(left_with("delete_accounts_never_used 2 days", 6), "admin old recent new guest ");
    EXPECT_EQ(left_with(both + "\ndelete_accounts_force true", 8), "admin recent new guest ");
}

TEST_F(Table, CountersAreSavedFromTheTablesOwnRecord) {
    Uinf& ann = add(1, "ann");
    EXPECT_FALSE(user_ad_clicked_recently(1) || uinfo_ad_clicked(2));
    ASSERT_TRUE(uinfo_ad_clicked(1) && user_set_done_setup(1, 1, true));
    EXPECT_TRUE(user_ad_clicked_recently(1));
    uinfo_inc_int_by(ann, user_int::last_ad_clicked_at, -25 * 3600);
    EXPECT_FALSE(user_ad_clicked_recently(1));
    uinfo_seti(ann, user_int::total_rating_value, 7);
    EXPECT_EQ(user_get_rating(ann), 0);
    uinfo_seti(ann, user_int::total_rating_count, 2);
    EXPECT_EQ(user_get_rating(ann), 3.5);
    ASSERT_TRUE(uinfo_save2(ann));
    expect_the_file_to_hold_the_table();
}
