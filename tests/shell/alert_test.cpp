// The disk guard, the report of the last run's end, the timed hooks and the rebuild of generated files, called
// directly.
#include <sys/mount.h>
#include <sys/statvfs.h>
#include <utime.h>

#include <filesystem>

#include <gtest/gtest.h>

#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/vars.h"
#include "shell/kalto_notice.h"
#include "shell/shell.h"
#include "support/data_dir.h"
#include "support/set_clock.h"
#include "web/lang.h"

namespace {

constexpr long mb = 1024 * 1024;

class Shell : public testing::Test {
protected:
    int alerts(const char* text) const { return count_of(dir.log("warning"), text); }
    void date(const std::string& name, time_t time) const {
        const utimbuf times = {time, time};
        ASSERT_EQ(utime((dir / name).c_str(), &times), 0) << name;
    }

    data_dir dir;
};

}  // namespace

TEST_F(Shell, TheDiskGuardWarnsOnceRefusesAndRecovers) {
    imsg_close();  // the logs move to the new disk
    const small_disk disk(dir.path(), 100 * 1024);
    if (!disk.mounted()) GTEST_SKIP() << "this machine allows no mounts";
    dir.load("min_free_disk_space 25 MB\n");
    // The extra half MB keeps small writes, such as those to the logs on this disk, from moving
    // the free space into another whole MB.
    const auto leave = [&](long free_mb) { disk.fill(free_mb * mb + mb / 2); };

    leave(60);
    kalto_check_disk_space(true);
    // With 60 MB free, 31 MB less a byte is accepted and 31 MB is not, so about 29 MB must remain,
    // 4 more than the minimum. Once only 29 are left, files of up to 10,000 bytes still pass, as
    // checked below.
    EXPECT_TRUE(kalto_disk_space_ok_to_add(31 * mb - 1));
    EXPECT_FALSE(kalto_disk_space_ok_to_add(31 * mb));
    EXPECT_EQ(alerts("Free disk space"), 0);

    for (long free_mb : {40, 29}) {
        leave(free_mb);
        kalto_check_disk_space(true);
    }
    EXPECT_EQ(alerts("Free disk space is currently"), 1);
    EXPECT_TRUE(kalto_disk_space_ok_to_add(10'000));
    EXPECT_FALSE(kalto_disk_space_ok_to_add(10'001));

    leave(24);
    kalto_check_disk_space(false);  // somebody has asked, so it measures
    EXPECT_FALSE(kalto_disk_space_ok());
    EXPECT_FALSE(kalto_disk_space_ok());
    EXPECT_FALSE(kalto_disk_space_ok_to_add(1));
    EXPECT_EQ(alerts("dropped below minimum of 25 MB to 24 MB"), 1);

    leave(25);
    EXPECT_TRUE(kalto_disk_space_ok()) << "a refusal measures again";
    leave(3);
    kalto_check_disk_space(true);
    EXPECT_FALSE(kalto_disk_space_ok());
    EXPECT_EQ(alerts("dropped below"), 1) << "at most one alert a minute";

    // A minimum of 0 switches the guard off: 500 MB are accepted on a disk of 100.
    dir.load("min_free_disk_space 0\n");
    kalto_check_disk_space(true);
    EXPECT_TRUE(kalto_disk_space_ok_to_add(500 * mb));
    leave(60);
    // 4 GB are 2^32 bytes, which would be 0 in 32 bits and so pass for no minimum at all.
    dir.load("min_free_disk_space 4 GB\n");
    kalto_check_disk_space(true);
    EXPECT_FALSE(kalto_disk_space_ok());
}

TEST_F(Shell, SmallFilesOfUsersTakeHalfOfTheMinimum) {
    imsg_close();
    const small_disk disk(dir.path(), 100 * 1024);
    if (!disk.mounted()) GTEST_SKIP() << "this machine allows no mounts";
    dir.load("min_free_disk_space 25 MB\n");
    const std::string kept = dir.path() + "/kept", next = dir.path() + "/next";
    write_file(kept, "1");
    // Half of the minimum is 12.5 MB. The 14.5 MB free here lie above it and the 11.5 further down
    // below it, and both are under the full 25.
    disk.fill(14 * mb + mb / 2);
    kalto_check_disk_space(true);
    EXPECT_TRUE(kalto_disk_takes_file(next, 100));
    EXPECT_FALSE(kalto_disk_takes_file(next, 10'001));
    disk.fill(11 * mb + mb / 2);
    kalto_check_disk_space(true);
    EXPECT_FALSE(kalto_disk_takes_file(next, 100));
    EXPECT_TRUE(kalto_disk_takes_file(kept, 100)) << "it takes no more room than before";
}

TEST_F(Shell, TheDiskGuardTakesFewFreeInodesForLittleSpace) {
    imsg_close();
    const small_disk disk(dir.path(), 100 * 1024);
    if (!disk.mounted()) GTEST_SKIP() << "this machine allows no mounts";
    dir.load("min_free_disk_space 1 MB\n");
    const auto leave = [&](long inodes) {
        struct statvfs now;
        ASSERT_EQ(statvfs(dir.path().c_str(), &now), 0);
        // The limit is what is in use now plus what shall be free, so the number of files already
        // on the disk does not matter.
        const std::string option = "nr_inodes=" + std::to_string(now.f_files - now.f_ffree + inodes);
        ASSERT_EQ(mount(nullptr, dir.path().c_str(), nullptr, MS_REMOUNT, option.c_str()), 0);
        kalto_check_disk_space(true);
    };
    leave(600);
    EXPECT_TRUE(kalto_disk_space_ok());
    EXPECT_EQ(alerts("Free disk space"), 0);
    leave(250);
    EXPECT_FALSE(kalto_disk_space_ok());
    // Just the first digit of the number left is compared, as files made meanwhile, such as logs,
    // may take a few of the 250 inodes.
    EXPECT_EQ(alerts("below minimum of 1 MB to 0 MB.\n\nThe disk has room for only 2"), 1);
    leave(600);
    EXPECT_TRUE(kalto_disk_space_ok());
}

TEST_F(Shell, TheCrashAlertNamesTheFirstCauseAndItsEvidence) {
    dir.load("support_email help@test.example\n");
    // Several markers may be left by one end, and just one cause is named: a failed allocation
    // before the others, a hang before a crash. The crash log is attached where its .valid file
    // exists, otherwise info.log.
    const struct {
        std::vector<const char*> files;
        std::string cause, attachment;
    } cases[] = {
        {{"work/did.crash", "log/crash.log.valid"},
         "stopped due to an error and has now been restarted.\n\nTo prevent",
         "log/crash.log"},
        {{"work/did.crash", "work/did.hang"},
         "stopped responding and has now been restarted. This could be",
         "log/crash/info.log"},
        {{"work/did.hang", "work/did.terminate"}, "stopped responding so it was stopped", "log/crash/info.log"},
        {{"work/did.crash", "work/did.terminate", "work/did.mallocfail"},
         "failed to allocate memory",
         "log/crash/info.log"},
    };
    for (const auto& each : cases) {
        // The log keeps growing over the cases, so only what this case has added is searched.
        const size_t before = dir.log("error").size();
        for (const char* file : each.files) write_file(dir / file, "x");
        kalto_check_crash_message();
        kalto_check_crash_message();  // no markers now, so no alert
        const std::string alert = dir.log("error").substr(before);
        EXPECT_EQ(count_of(alert, "Your Parlevo server "), 1) << alert;
        EXPECT_TRUE(contains(alert, each.cause)) << alert;
        EXPECT_TRUE(contains(alert, "(" + dir / each.attachment + " on the server) to help@test.example")) << alert;
        for (const char* file : each.files) EXPECT_FALSE(file_exists(dir / file)) << file;
    }
}

TEST_F(Shell, TheDailyJobsComeOnceAtTheirHourAndTheWeeklyOnesOnWednesday) {
    set_zone("UTC");
    dir.load("daily_ops_at 25\n");  // so the last hour
    // An hour of 25 acts as 23. The start is at 22:30, so the first run waits until 23:30; the
    // next comes on Wednesday at 23:00, with the weekly jobs. Friday's hour is missed between
    // 22:55 and 1:00, and the run is made up at once. After the leap to hour 9999 nothing runs
    // until 24 hours later, at hour 10,023, whatever the time of day.
    const struct {
        int minutes;  // since Tuesday began
        int days, weeks;
    } steps[] = {
        {22 * 60 + 30, 0, 0},  // the start
        {23 * 60 + 29, 0, 0},  // not within its first hour
        {23 * 60 + 30, 1, 0}, {23 * 60 + 59, 1, 0}, {46 * 60 + 59, 1, 0}, {47 * 60, 2, 1},
        {71 * 60, 3, 1},      {95 * 60 - 5, 3, 1},  {97 * 60, 4, 1},                            // its hour was missed
        {119 * 60, 5, 1},     {9999 * 60, 5, 1},    {10'022 * 60, 5, 1},  {10'023 * 60, 6, 1},  // the clock has leapt
    };
    // Whole weeks are added, so the day is still a Tuesday.
    const time_t a_tuesday = jun_10_2003 + 2000L * 7 * 24 * 3600;  // ahead, as our clock never goes back
    for (const auto& step : steps) {
        set_clock(a_tuesday + step.minutes * 60);
        kalto_check_daily(false);
        const std::string log = dir.log("info");
        EXPECT_EQ(std::pair(count_of(log, "END EVERY DAY"), count_of(log, "END EVERY WEEK")),
                  std::pair(step.days, step.weeks))
            << step.minutes;
    }
}

namespace {

constexpr time_t hour = 3600, day = 24 * hour;

struct clock_step {
    time_t now;
    bool may_delete;
    int daily_runs;
};

// Sets the state of a server last seen 6 hours before the day began, then walks through the clock
// settings. At each one the question about deleting comes before the daily check, and daily_runs
// counts all runs since the start of the test.
void expect_course(const data_dir& dir, std::initializer_list<clock_step> course) {
    set_zone("UTC");
    vars.last_time = jun_10_2003 - 6 * hour;
    vars.last_daily = jun_10_2003 - 23 * hour;
    for (const clock_step& step : course) {
        set_clock(step.now);
        EXPECT_EQ(kalto_may_delete_old(), step.may_delete) << step.now - jun_10_2003;
        kalto_check_daily(false);
        EXPECT_EQ(count_of(dir.log("info"), "END EVERY DAY"), step.daily_runs) << step.now - jun_10_2003;
    }
}

}  // namespace

TEST_F(Shell, AfterALeapOfTheClockNothingIsDeletedForADayOrUntilItIsSetRight) {
    write_file(dir / "parlevosvr", "x");
    date("parlevosvr", jun_10_2003 - 30 * day);
    constexpr time_t leap = 30 * day;
    // Setting the clock right allows deleting at once, as at 12 hours. A clock that stays ahead is
    // believed after a day, counted from its latest setting: it is set to 25 hours plus the leap,
    // so 48 is still too early and 49 is a full 24 hours on.
    expect_course(dir, {{1000, true, 0},  // the machine has lost its clock, and gets it back
                        {jun_10_2003 + 8 * hour, true, 0},
                        {jun_10_2003 + 9 * hour, true, 1},
                        {jun_10_2003 + 10 * hour + leap, false, 1},
                        {jun_10_2003 + 11 * hour + leap, false, 1},
                        {jun_10_2003 + 12 * hour, true, 1},
                        {jun_10_2003 + 25 * hour, true, 2},
                        {jun_10_2003 + 26 * hour + leap, false, 2},
                        {jun_10_2003 + 25 * hour + leap, false, 2},  // set, but not right
                        {jun_10_2003 + 48 * hour + leap, false, 2},
                        {jun_10_2003 + 49 * hour + leap, true, 3}});
}

TEST_F(Shell, AStartWithAClockThatIsAheadDeletesNothingBeforeItIsSetRight) {
    constexpr time_t ahead = 400 * day;
    // The last known time is 400 days behind this first one, so the server can tell at its start
    // that something is wrong with the clock.
    expect_course(dir, {{jun_10_2003 + 8 * hour + ahead, false, 0},
                        {jun_10_2003 + 8 * hour, true, 0},
                        {jun_10_2003 + 9 * hour, true, 1},
                        {jun_10_2003 + 25 * hour, true, 2}});
}

TEST_F(Shell, TheHooksGoOnWhenTheClockIsSetBack) {
    kalto_idle();
    set_clock(time(nullptr) - 3600);
    write_file(dir / control_file::command, "\n");
    // The first kalto_idle ran an hour later by this clock. If the hooks waited for a time worked
    // out then, the command file would lie there for about an hour.
    EXPECT_TRUE(eventually([&] {
        kalto_idle();
        return !file_exists(dir / control_file::command);
    }));
}

TEST_F(Shell, GeneratedFilesAreBuiltWhenASourceIsNewer) {
    dir.load("languages English");
    lang_init();
    const char* files[] = {"client/a.zip", "client/built.exe", "help/deep/er/a.txt", "help/cache/a.htm",
                           "help/.hidden/a"};
    for (const char* file : files) write_file(dir / file, "x");
    for (const auto& entry : std::filesystem::recursive_directory_iterator(dir.path()))
        date(entry.path().lexically_relative(dir.path()), 1000);
    EXPECT_TRUE(kalto_build_files(false));
    // The time kept is that of the newest source, not that of the building, so a source counts as
    // newer by its own date.
    EXPECT_EQ(vars.files_built, 1000);
    EXPECT_FALSE(kalto_build_files(false));
    EXPECT_TRUE(kalto_build_files(true));

    time_t time = 1000;
    // Each file in turn becomes 10 seconds newer than anything before it. Built programs, the
    // cache and hidden folders must not count as sources, or the files that a build writes could
    // bring on the next one.
    for (const auto& [file, is_source] : std::initializer_list<std::pair<const char*, bool>>{
             {"client/built.exe", false},
             {"help/cache/a.htm", false},
             {"help/cache", false},
             {"help/.hidden/a", false},
             {"client/a.zip", true},
             {"help/deep/er/a.txt", true},
             {"parlevosvr.ini", true},
         }) {
        date(file, time += 10);
        EXPECT_EQ(kalto_build_files(false), is_source) << file;
    }
    // Losing the cache brings on a build although no source file has been given a newer date.
    std::filesystem::remove_all(dir / "help/cache");
    EXPECT_TRUE(kalto_build_files(false));
}
