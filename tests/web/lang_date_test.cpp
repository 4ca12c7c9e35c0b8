/*
 * Checks how a moment is written for users in different time zones and how typed dates and month
 * names are read back. The expected values depend on process-wide state that is set first: the
 * server's zone, the user's offset, the clock, the settings and the loaded language.
 */
#include "web/lang_date.h"

#include <gtest/gtest.h>

#include "base/lib_time.h"
#include "support/data_dir.h"
#include "support/set_clock.h"
#include "web/lang.h"

TEST(DateTexts, OurZoneIsAddedOnlyForAUserWhoLivesInIt) {
    set_zone(central_europe);
    const data_dir site;
    EXPECT_EQ(lib_date_string_short(jan_5_2004), "Jan 5 2004");

    site.load("timezone_add true\n");
    // Sixty seconds move 10:05 to 10:06 but still count as living in the server's zone, so +0100
    // stays.
    lib_set_time_offset(60);
    EXPECT_EQ(lib_date_string_short(jan_5_2004), "Jan 5 2004 +0100");
    EXPECT_EQ(lib_datetime_string(jan_5_2004), "Mon, Jan 5 2004 10:06 am +0100");

    // Eleven hours back is 11:05 pm of the day before, so weekday and date change as well.
    lib_set_time_offset(-11 * 3600);
    EXPECT_EQ(lib_date_string(jan_5_2004), "Sun, Jan 4 2004");
    EXPECT_EQ(lib_datetime_string(jan_5_2004), "Sun, Jan 4 2004 11:05 pm");
    EXPECT_EQ(lib_time_string(jan_5_2004), "11:05 pm");
    EXPECT_EQ(lib_datetime_string_no_adjust(jan_5_2004), "Mon, Jan 5 2004 10:05 am");
    EXPECT_EQ(lib_datetime_string_GMT(jan_5_2004), "Mon, Jan 5 2004 9:05 am GMT");
}

TEST(Calendar, TypedDatesAreUnderstoodGenerously) {
    // The clock supplies a missing year and the century: in 2004, "04" is 2004 but "05" is 1905.
    set_clock(jan_5_2004);
    const data_dir site;
    const struct {
        const char* text;
        bool day_first;
        // Year * 1000 + month * 50 + day, so March 4 1905 is 1905'154. Too large a day or month is
        // pulled back: 31.2.2004 gives 2004'129, February 29.
        int packed;  // 0: no date
    } cases[] = {
        {"3/4/05", false, 1905'154},
        {"3/4/04", true, 2004'203},
        {"15/3", false, 2004'165},
        {"March 5 2003", true, 2003'155},
        {"5 mar, 99", false, 1999'155},
        {"31.2.2004", true, 2004'129},
        {"2-30-1900", false, 1900'128},
        {"1/1/103", false, 2003'051},
        {"1/1/500", false, 1800'051},
        {"20/40/2000", false, 2000'631},
        {"x/y", false, 0},
        {"2004", false, 0},
    };
    for (const auto& c : cases) {
        ini_set_by_name("date_day_first", c.day_first ? "true" : "false");
        const std::optional<mydate> date = lib_date_parse(c.text);
        EXPECT_EQ(date.value_or(mydate{}), lib_int_to_mydate(c.packed)) << c.text;
    }
}

TEST(Calendar, MonthsAreKnownInEnglishAndInTheUsersLanguage) {
    const data_dir site;
    write_file(site / "lang/Test.txt", "");
    write_file(site / "lang/Test.dat", "months enero febrero marzo abril mayo juin juillet agosto s o n diciembre\n");
    lang_init_do("Test");
    // "jui" fits both juin and juillet, and the earlier month wins.
    const std::pair<const char*, int> cases[] = {
        {"February", 2}, {"Febuary", 2}, {"JUILLET", 7}, {"jui", 6}, {"ago", 8}, {"aug", 8}, {"xyz", 12}, {"ju", 1},
    };
    for (const auto& [name, month] : cases) EXPECT_EQ(lib_month_to_int(name), month) << name;
    EXPECT_EQ(lib_int_to_date(2004'165), "marzo 15 2004");
}
