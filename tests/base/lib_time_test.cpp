/*
 * Sets the system clock and the time zone to known values and checks the time helpers against
 * them. The fixed moments used throughout are jan_5_2004, 10:05:03 in central Europe, and
 * jun_10_2003, midnight UTC. Zone and clock belong to the whole process, so each test sets what it
 * depends on before it asks for a time.
 */
#include "base/lib_time.h"

#include <unistd.h>

#include <gtest/gtest.h>

#include "support/data_dir.h"
#include "support/set_clock.h"

TEST(Clock, GoesOnALittleSlowerWhileTheSystemClockIsBehindAndSaysSoOnce) {
    using std::chrono::steady_clock;
    set_zone("UTC0");
    set_clock(jan_5_2004);
    const data_dir site;
    ASSERT_EQ(time_now(), jan_5_2004);

    const auto start = steady_clock::now();
    // Neither a step of two seconds back nor the call with false below may write a warning; the
    // first time_now() after the jump of an hour does.
    set_clock(jan_5_2004 - 2);
    EXPECT_GE(time_now(), jan_5_2004);
    set_clock(jan_5_2004 - 3600);
    EXPECT_GE(time_now2(false), jan_5_2004);
    EXPECT_EQ(site.log("warning"), "");
    EXPECT_TRUE(eventually([] { return time_now() >= jan_5_2004 + 2; }));
    // Two seconds of reported time must take at least 2.2 real ones, which lets a system clock
    // that is behind catch up without time ever running backwards.
    EXPECT_GE(steady_clock::now() - start, 2200ms);
    // time_for_expiry() follows the system clock even while the others hold on to the later time.
    EXPECT_EQ(time_for_expiry(), jan_5_2004 - 3600);

    set_clock(jan_5_2004 + 1000);
    // time_now_last() still gives the earlier time here; the next time_now() takes up the new
    // clock and ends the pretence.
    EXPECT_LT(time_now_last(), jan_5_2004 + 1000);
    EXPECT_EQ(time_now(), jan_5_2004 + 1000);
    EXPECT_EQ(time_now(), jan_5_2004 + 1000);
    const std::string log = site.log("warning");
    EXPECT_EQ(count_of(log, "gone backwards by about 36"), 1) << log;
    EXPECT_EQ(count_of(log, "Finished pretending it's Mon Jan  5 09:05:"), 1) << log;
}

TEST(Clock, TimersMeasureAndAddUpMicroseconds) {
    // The total is kept in nanoseconds and reported in microseconds, so 3,000,000,000,000 comes
    // back as 3,000,000,000 plus the span.
    lib_timer timer, total = {3'000'000'000'000};  // more microseconds than 32 bits hold
    lib_timer_start(timer);
    usleep(20'000);
    const int64_t so_far = lib_timer_tmsg(timer, "nap"), span = lib_timer_end(timer);
    EXPECT_GE(so_far, 20'000);
    EXPECT_GE(span, so_far);
    EXPECT_LT(span, 200'000'000);
    EXPECT_EQ(lib_timer_add(total, timer), 3'000'000'000 + span);
}

TEST(Clock, TheUserOffsetShiftsTimesAndRevertsOneLevel) {
    set_zone(central_europe);
    // Up to 1,200 seconds the offset is taken for a clock that is wrong, and one second more makes
    // it another zone. The time is shifted in both cases; -39600 is eleven hours back, into the
    // evening before.
    const struct {
        int offset, hour, minute;
        bool other_zone;
    } cases[] = {
        {0, 10, 5, false}, {1200, 10, 25, false}, {1201, 10, 25, true}, {-1201, 9, 45, true}, {-39600, 23, 5, true}};
    for (const auto& c : cases) {
        lib_set_time_offset(c.offset);
        tm local = lib_localtime(jan_5_2004);
        EXPECT_EQ(lib_adjust_time(local), c.other_zone) << c.offset;
        for (const tm& shown : {local, lib_localtime_user(jan_5_2004)})
            EXPECT_EQ(shown.tm_hour * 100 + shown.tm_min, c.hour * 100 + c.minute) << c.offset;
    }
    // The last offset set was -39600, so one step back gives the -1201 before it.
    lib_revert_time_offset();
    EXPECT_EQ(lib_cur_time_offset(), -1201);
}

TEST(Clock, AnotherClockIsComparedAcrossTheEndOfAMonth) {
    set_zone("UTC0");
    // Only the day of the month is known of the other clock. Neighbouring days count as one day
    // apart, also from the 31st to the 1st, and anything further is taken as the same day.
    // 10:30:05 is 5,395 seconds before the 12:00:00 set here.
    const struct {
        int month, today, their_day, days_apart;
    } cases[] = {{1, 5, 5, 0},  {1, 5, 6, 1},   {1, 5, 4, -1}, {1, 5, 20, 0}, {1, 27, 1, 0},
                 {1, 31, 1, 1}, {2, 1, 31, -1}, {2, 1, 2, 1},  {2, 1, 27, 0}, {2, 2, 1, -1}};
    for (const auto& c : cases) {
        set_clock(lib_make_time2(2004, c.month, c.today, 12, 0, 0));
        EXPECT_EQ(lib_time_diff(c.their_day, 10, 30, 5), c.days_apart * 86400 - 5395) << c.today << " " << c.their_day;
    }
}

TEST(LocalTime, WallClockTimesAreRightInSummerAndWinter) {
    set_zone(central_europe);
    EXPECT_EQ(lib_make_time2(2004, 1, 5, 10, 5, 3), jan_5_2004);
    // Midnight in June is two hours ahead of UTC, hence the 7,200 seconds.
    EXPECT_EQ(lib_make_time(2003, 6, 10), jun_10_2003 - 7200);
    EXPECT_EQ(lib_make_time2(2003, 10, 26, 2, 30, 0), 1067131800);  // the hour that came twice: the second time
    EXPECT_EQ(lib_make_time(0, 6, 10), 0);

    set_clock(jun_10_2003);
    // Here months count from 0, unlike in lib_make_time, and the year may also be given from 1900.
    // The clock stands at 02:00 local time, and the next line's 24:59:60 on the 9th carries over
    // to 01:00 on the 10th.
    EXPECT_EQ(lib_seconds_until_time(2003, 5, 10, 3, 0, 0), 3600);
    EXPECT_EQ(lib_seconds_until_time(103, 5, 9, 24, 59, 60), -3600);
    EXPECT_EQ(lib_seconds_ahead_of_GMT(1, 2, 3), 3723);
}

TEST(LocalTime, ZonesAreWrittenAsHoursAndMinutesEast) {
    // Zone strings count westwards, so IST-5:30 lies east and is written +0530. For XXX0:30 the
    // minus must survive although the hour is 0. The minutes leave out summer time: -0400 in June
    // still has a standard offset of -300.
    const struct {
        const char* zone;
        time_t at;
        const char* text;
        int standard_minutes;
    } cases[] = {
        {"UTC0", jan_5_2004, "+0000", 0},           {central_europe, jan_5_2004, "+0100", 60},
        {central_europe, jun_10_2003, "+0200", 60}, {"IST-5:30", jan_5_2004, "+0530", 330},
        {"XXX0:30", jan_5_2004, "-0030", -30},      {"EST5EDT,M4.1.0,M10.5.0", jun_10_2003, "-0400", -300},
    };
    // A setting that is no zone is ignored; the valid one loaded below overrides the system zone.
    const data_dir site("timezone_post x\n");
    for (const auto& c : cases) {
        set_zone(c.zone);
        EXPECT_EQ(lib_timezone(c.at), c.text) << c.zone;
        EXPECT_EQ(lib_cur_timezone_offset_mins_at(c.at, true), c.standard_minutes) << c.zone;
    }
    site.load("timezone_post +0700\n");
    EXPECT_EQ(lib_timezone(jan_5_2004), "+0700");
}

TEST(LocalTime, StampsHaveAFixedWidth) {
    const std::string time = "[0-2][0-9]:[0-5][0-9]:[0-6][0-9]", day = "[A-Z][a-z]{2} [0-3][0-9]";
    EXPECT_TRUE(match_of(lib_time_with_millis(), "^" + time + "\\.[0-9]{3}$"));
    EXPECT_TRUE(match_of(lib_datetime_with_millis(), "^" + day + " " + time + "\\.[0-9]{3}$"));
    EXPECT_TRUE(match_of(lib_dateyeartime_with_millis(), "^" + day + " 2[0-9]{3} " + time + "\\.[0-9]{3}$"));
    EXPECT_TRUE(match_of(my_ctime2(), "^[A-Z][a-z]{2} " + day + " " + time + " 2[0-9]{3}\n"));
    // The width is exact, so 1234 in two places keeps only its last two digits.
    EXPECT_EQ(zero_pad(7, 3) + " " + zero_pad(1234, 2), "007 34");
}
