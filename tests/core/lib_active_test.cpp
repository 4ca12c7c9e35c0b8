#include "core/lib_active.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "base/dlib.h"
#include "base/safe.h"
#include "support/data_dir.h"

namespace {

std::string printed;

[[gnu::format(printf, 1, 2)]] void collect(const char* format, ...) {
    va_list args;
    va_start(args, format);
    str_vappendf(printed, format, args);
    va_end(args);
}

}  // namespace

TEST(Heartbeat, IsWrittenWhenDueAndAtOnceAfterAPause) {
    data_dir dir;
    const std::string heartbeat = dir / "work/parlevo.active";
    lib_crash_on_hang_enabled(3600);
    EXPECT_EQ(read_file(heartbeat), "x");
    write_file(heartbeat, "untouched");
    lib_crash_on_hang_enabled(3600);
    EXPECT_EQ(read_file(heartbeat), "untouched");

    lib_crash_on_hang_enabled(0);
    EXPECT_FALSE(file_exists(heartbeat));
    lib_crash_on_hang_enabled(3600);
    EXPECT_TRUE(file_exists(heartbeat));
}

TEST(Usage, TotalsAreWeightedByTheLengthOfTheIntervals) {
    recent_usage_add(100, 50, 30);
    recent_usage_log(collect, 15, 10, 60, 99999, true);
    EXPECT_EQ(count_of(printed, "\n"), 1);

    printed.clear();
    recent_usage_add(0, 10, 90);
    recent_usage_log(collect, 15, 10, 60, 99999, true);
    EXPECT_TRUE(match_of(
        printed, "^At [0-9:.]{12}: Been active for 100.00% of the time for previous 30.00 seconds. CPU Usage=50.00%\n"
                 "At .* 0.00% .*\n"
                 "Total.1: Active for 25.00% of the time for previous 2.00 minutes. CPU Usage=20.00%$"))
        << printed;
    EXPECT_FALSE(contains(printed, "Total.2"));
}

TEST(Usage, TheStatusLogGetsEachTotalOncePerWindow) {
    for (int minute = 1; minute <= 1500; minute++) {
        recent_usage_add(minute <= 60 ? 100 : 0, 0, 60);
        recent_usage_log(collect, 1, 10, 60, 99999, false);
    }
    EXPECT_EQ(count_of(printed, "Been active"), 1500);
    EXPECT_EQ(count_of(printed, "Total.1"), 150);
    EXPECT_EQ(count_of(printed, "Total.2"), 25);
    EXPECT_EQ(count_of(printed, "Total.3"), 1);
    EXPECT_TRUE(contains(printed, "Total.3: Active for 4.17% of the time for previous 24.00 hours."));

    printed.clear();
    recent_usage_log(collect, 99999, 10, 60, 99999, true);
    EXPECT_EQ(count_of(printed, "Been active for 0.00%"), 1440);  // the busy hour has left the history
}

TEST(Usage, AnIntervalTellsWaitingFromWork) {
    data_dir dir;
    lib_active_start();
    lib_sleep_start();
    lib_msleep(100);
    lib_sleep_end();
    lib_active_log(collect);
    EXPECT_GE(std::stod(match_of(dir.log("info"), "have slept ([0-9]+\\.[0-9]{9}) seconds").value()), 0.1);
    EXPECT_TRUE(match_of(printed, "^Been active for [0-9]{1,2}\\..*\nMemory: .*\nThere are 0 currently open"))
        << printed;
}

TEST(Usage, SpansCarryAndBorrowWholeSeconds) {
    timespec sum = {1, 999'999'999};
    lib_active_add(sum, {0, 1});
    EXPECT_TRUE(sum.tv_sec == 2 && sum.tv_nsec == 0);
    lib_active_add(sum, {0, -1});
    EXPECT_TRUE(sum.tv_sec == 1 && sum.tv_nsec == 999'999'999);
}
