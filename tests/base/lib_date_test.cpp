/*
 * Checks the texts made from dates and durations, the packed form of calendar dates, and the
 * parser that turns date lines back into seconds. Tests whose results depend on local time choose
 * a zone first, and the one that prints the current date also sets the clock. The duration and
 * calendar tests need neither. Expected instants are built from two fixed moments, one in winter
 * and one in summer, so that both offsets of the Central European zone are exercised.
 */
#include "base/lib_date.h"

#include <gtest/gtest.h>

#include "base/parsedate.h"
#include "support/set_clock.h"

TEST(DateTexts, ProtocolsGetTheirFixedEnglishForms) {
    set_zone(central_europe);
    set_clock(jan_5_2004);
    EXPECT_EQ(lib_web_date(), "Mon, 05 Jan 2004 09:05:03 GMT");
    // The GMT form must ignore the zone set above; local time would show 01:00:00 here.
    EXPECT_EQ(lib_web_date_at(0), "Thu, 01 Jan 1970 00:00:00 GMT");
    EXPECT_EQ(lib_email_date(), "Mon, 5 Jan 2004 10:05:03 +0100");
    EXPECT_EQ(lib_nntp_time(jun_10_2003), "10 Jun 2003 02:00:00 +0200");
    EXPECT_EQ(my_ctime(jan_5_2004), "Mon Jan  5 10:05:03 2004\n");
    EXPECT_EQ(short_time(jun_10_2003), "Jun 10 02:00:00");
    EXPECT_EQ(very_short_time(jan_5_2004), "10:05:03");
    // No calendar year can hold this value, so the text is that of a tm structure filled with
    // zeros.
    EXPECT_EQ(get_time(INT64_MAX), "Sun Jan  0 00:00:00 1900");
}

TEST(Durations, AreRoundedToWords) {
    constexpr int hour = 3600, day = 24 * hour;
    // One duration in three styles: 90 seconds are "1.5 minutes", rounded up to "2 minutes", or
    // split into "1 minute and 30 seconds". The split form moves to the larger unit just above its
    // size, so 60 stays "60 seconds" and 61 becomes "1 minute and 1 second".
    const struct {
        int seconds;
        const char *decimal, *one_unit, *two_units;
    } cases[] = {
        {-5, "-5 seconds", "-5 seconds", "0 seconds"},
        {1, "1 second", "1 second", "1 second"},
        {60, "1.0 minutes", "1 minute", "60 seconds"},
        {61, "1.0 minutes", "1 minute", "1 minute and 1 second"},
        {90, "1.5 minutes", "2 minutes", "1 minute and 30 seconds"},
        {300, "5.0 minutes", "5 minutes", "5 minutes"},
        {hour, "1.0 hours", "1 hour", "60 minutes"},
        {hour + 60, "1.0 hours", "1 hour", "1 hour and 1 minute"},
        {5 * hour, "5.0 hours", "5 hours", "5 hours"},
        {day, "1.0 days", "1 day", "1 day and 0 hours"},
        {4 * day, "4.0 days", "4 days", "4 days"},
        {366 * day, "1.0 years", "1 year", "1 year and 1 day"},
        {1500 * day, "4.1 years", "4 years", "4 years"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(lib_time_approx(c.seconds), c.decimal);
        EXPECT_EQ(lib_time_approx2(c.seconds), c.one_unit);
        EXPECT_EQ(lib_time_approx3(c.seconds), c.two_units);
    }
}

// "5mins" and "2 Months" differ in the second letter, and a month counts as 30 days. Fractions of
// a second are dropped, so 0.01 minutes, or 0.6 seconds, gives 0. Huge values stop one below
// INT_MAX.
TEST(Durations, AreReadByTheFirstLettersOfTheirUnit) {
    const std::pair<const char*, int> cases[] = {
        {"30", 30},
        {"10 seconds", 10},
        {"5mins", 300},
        {"2 Months", 5'184'000},
        {"1.5h", 5400},
        {"3 days", 259'200},
        {"1 w", 604'800},
        {"", 0},
        {"1 Year", 31'536'000},
        {"true", 0},
        {"nanoseconds", 0},
        {"-1", -1},
        {"0.01 minutes", 0},
        {"100000y", 2'147'483'646},
    };
    for (const auto& [text, seconds] : cases) EXPECT_EQ(lib_time_parse(text), seconds) << text;
}

TEST(Calendar, PackedDatesAndAges) {
    // The packed number is year * 1000 + month * 50 + day. Month 13 and day 40 are first pulled
    // back to 12 and 31, which gives 600 + 31.
    EXPECT_EQ(lib_mydate_to_int({2004, 13, 40}), 2004'631);
    EXPECT_EQ(lib_mydate_to_int({2000, 2, 30}), 2000'129);
    EXPECT_EQ(lib_int_to_mydate(2004'165), (mydate{2004, 3, 15}));
    EXPECT_EQ(lib_myage({1970, 3, 15}, {2004, 3, 14}), 33);
    EXPECT_EQ(lib_myage({1970, 3, 15}, {2004, 3, 15}), 34);
    // The day is past the 15th but the month is not reached, so months must be compared before
    // days.
    EXPECT_EQ(lib_myage({1970, 3, 15}, {2004, 2, 20}), 33);
}

TEST(Parsedate, FindsTheSameInstantInEveryZone) {
    const std::pair<const char*, int> cases[] = {
        // and the minutes after midnight GMT
        {"Tue, 10 Jun 2003 10:00:00 -0400", 840},
        {"Tue,10 JUN 2003 10:00 EDT", 840},
        {"Tue, 10 Jun 2003 10:00:00 -0400 (EDT)", 840},
        {"10 Jun 2003 10:00:00 -0400 EDT", 840},
        {"10 Jun 2003 10:00:00 EDT -0400", 840},
        {"10 Jun 2003 10:00:00 -0400\r\n", 840},
        {"10 Jun 2003 10:00:00 GMT +0100", 540},
        {"10 Jun 03 1000 +0100", 540},
        {"10 Jun 103 10 bst", 540},
        {"10 Jun 2003 10:00:00 +0530", 270},
        {"10 Jun 2003 930 nowhere", 540},
        {"10 Jun 2003 10:00 b", 480},
        {"10 Jun 2003 10:00 Y", 1320},
        {"9 Jun 2003 23:30 -01:00", 30},
    };
    // A stray use of local time would go unnoticed under UTC0, hence the two other zones, one from
    // each hemisphere.
    for (const char* zone : {"UTC0", central_europe, "NZST-12NZDT,M10.1.0,M3.3.0"}) {
        set_zone(zone);
        for (const auto& [text, minutes] : cases)
            EXPECT_EQ(parsedate(text), jun_10_2003 + minutes * 60) << text << " in " << zone;
    }
}

TEST(Parsedate, TakesATimeWithoutABelievableZoneAsLocalAndRefusesTheRest) {
    set_zone(central_europe);
    EXPECT_EQ(parsedate("5 Jan 2004 10:05:03"), jan_5_2004);
    // A date without a time means local midnight, two hours before midnight GMT in summer.
    EXPECT_EQ(parsedate("10 Jun 2003"), jun_10_2003 - 7200);
    EXPECT_EQ(parsedate("5 Jan 2004 10:05:03 +9900"), jan_5_2004);
    for (const char* text : {"", "Tue,", "10 June 2003 10:00", "0 Jun 2003", "10 Jun", "10 Jun 1900", "Jun 10 2003"})
        EXPECT_EQ(parsedate(text), 0) << text;
    // For the sanitizers: whatever a stranger writes must not overflow.
    parsedate("2147483647 Dec 2147483647 2147483647:2147483647:2147483647 -2147483647:2147483647");
    // The lowest int has no positive counterpart, so merely flipping its sign would overflow.
    parsedate("1 Jan -2147483648 -2147483648:-2147483648 +2147483647:1");
}
