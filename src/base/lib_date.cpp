/*
 * Writes times as the English dates of protocols and logs, durations as words of the current
 * language, and days of the calendar as packed numbers, and reads some of these back. The web date
 * is in GMT and kept from one call to the next; the others are in local time, and the short log
 * forms are cut out of get_time by position. Durations choose a unit and translate its word
 * through lang_get at each call. Look-ups by month number go through valid_month, which keeps the
 * index inside the table.
 */
#include "base/lib_date.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/emsg.h"
#include "base/lang_get.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"

namespace {

constexpr int tm_base_year = 1900;
constexpr int longest_duration_s = INT32_MAX - 1;

// "Febuary" is how it has always been written; the right spelling is recognised by its first three letters.
constexpr const char* month_names[] = {"January", "Febuary", "March",     "April",   "May",      "June",
                                       "July",    "August",  "September", "October", "November", "December"};
constexpr int month_days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};

struct unit_words {
    const char* one;
    const char* many;
};

constexpr unit_words second_words = {lang_mark("second"), lang_mark("seconds")};
constexpr unit_words minute_words = {lang_mark("minute"), lang_mark("minutes")};
constexpr unit_words hour_words = {lang_mark("hour"), lang_mark("hours")};
constexpr unit_words day_words = {lang_mark("day"), lang_mark("days")};
constexpr unit_words year_words = {lang_mark("year"), lang_mark("years")};

struct duration_unit {
    std::string_view begins;
    int seconds;
};

constexpr int day_s = 24 * 3600;
// The first row that the unit begins with wins, so "mo" must stand before "m", or "2 months" would
// be read as 2 minutes. With 30 days to a month it gives 5,184,000 seconds.
constexpr duration_unit duration_units[] = {
    {"mo", 30 * day_s}, {"m", 60}, {"h", 3600}, {"d", day_s}, {"w", 7 * day_s}, {"y", 365 * day_s},
};

int valid_month(int month) {
    return std::clamp(month, 1, 12);
}

std::string count_text(int64_t count, const unit_words& unit) {
    return str_format("%ld %s", long{count}, lang_get(count == 1 ? unit.one : unit.many));
}

std::string seconds_text(int64_t seconds) {
    return seconds == 1 ? lang_get("1 second") : count_text(seconds, second_words);
}

// "2 hours and 5 minutes", of 125 small units with 60 to a large one.
std::string two_units_text(int64_t count, int per_large, const unit_words& large, const unit_words& small) {
    return count_text(count / per_large, large) + " " + lang_get("and") + " " + count_text(count % per_large, small);
}

}  // namespace

std::string lib_web_date_at(time_t time) {
    // Every reply has one, and those of one second have the same.
    static time_t made_for;
    static std::string text;
    // Time 0 is a valid time, so the empty text, not made_for, tells that nothing has been made
    // yet.
    if (text.empty() || time != made_for) {
        const tm at = lib_gmtime(time);
        text = str_format("%s, %02d %s %d %02d:%02d:%02d GMT", short_day_names[at.tm_wday], at.tm_mday,
                          short_month_names[at.tm_mon], at.tm_year + tm_base_year, at.tm_hour, at.tm_min, at.tm_sec);
        made_for = time;
    }
    return text;
}

std::string lib_web_date() {
    return lib_web_date_at(time_now());
}

std::string lib_email_date() {
    // The clock is read once, so that the weekday and the date cannot fall on different sides of
    // midnight.
    const time_t now = time(nullptr);
    return short_day_names[lib_localtime(now).tm_wday] + (", " + lib_nntp_time(now));
}

std::string lib_nntp_time(time_t time) {
    const tm at = lib_localtime(time);
    return str_format("%d %s %d %02d:%02d:%02d %s", at.tm_mday, short_month_names[at.tm_mon], at.tm_year + tm_base_year,
                      at.tm_hour, at.tm_min, at.tm_sec, lib_timezone(time).c_str());
}

std::string lib_nntp_date() {
    return lib_nntp_time(time(nullptr));
}

std::string my_ctime(time_t time) {
    return get_time(time) + "\n";
}

// The day is padded to two places, so the month stands at offset 4 and the time at 11. short_time
// and very_short_time cut there, and any change of this layout changes them too.
std::string get_time(time_t time) {
    const tm at = lib_localtime(time);
    return str_format("%s %s %s%d %02d:%02d:%02d %d", short_day_names[at.tm_wday], short_month_names[at.tm_mon],
                      at.tm_mday < 10 ? " " : "", at.tm_mday, at.tm_hour, at.tm_min, at.tm_sec,
                      at.tm_year + tm_base_year);
}

std::string short_time(time_t time) {
    return get_time(time).substr(4, 15);
}

std::string very_short_time(time_t time) {
    return get_time(time).substr(11, 8);
}

// The limits are tested before the rounding to one decimal, so 3,599 seconds give "60.0 minutes".
// From a minute up the plural stands even with 1.0.
std::string lib_time_approx(int64_t seconds) {
    const auto text = [](double count, const unit_words& unit) {
        return str_format("%1.1f %s", count, lang_get(unit.many));
    };
    if (seconds < 60) return seconds_text(seconds);
    const double minutes = static_cast<double>(seconds) / 60, hours = minutes / 60, days = hours / 24;
    if (minutes < 60) return text(minutes, minute_words);
    if (hours < 24) return text(hours, hour_words);
    if (days < 365) return text(days, day_words);
    return text(days / 365.25, year_words);
}

std::string lib_time_approx2(int64_t seconds) {
    if (seconds < 60) return seconds_text(seconds);
    // Each unit is rounded from the one below it and not from the seconds, so roundings add up:
    // 5,370 seconds become 90 minutes, and those become 2 hours.
    const int64_t minutes = (seconds + 30) / 60, hours = (minutes + 30) / 60, days = (hours + 12) / 24;
    if (minutes < 60) return count_text(minutes, minute_words);
    if (hours < 24) return count_text(hours, hour_words);
    if (days < 365) return count_text(days, day_words);
    return count_text((days + 183) / 365, year_words);
}

// A second unit is added while the count of the large one is small: below 5 minutes, 5 hours, 4
// days and 1,500 days. So 5,400 seconds give "1 hour and 30 minutes", but 18,000 give "5 hours". A
// negative duration counts as 0.
std::string lib_time_approx3(int64_t seconds) {
    if (seconds <= 60) return seconds_text(std::max<int64_t>(seconds, 0));
    if (seconds < 300) return two_units_text(seconds, 60, minute_words, second_words);
    const int64_t minutes = (seconds + 30) / 60, hours = (minutes + 30) / 60, days = (hours + 12) / 24;
    if (minutes <= 60) return count_text(minutes, minute_words);
    if (minutes < 300) return two_units_text(minutes, 60, hour_words, minute_words);
    if (hours < 24) return count_text(hours, hour_words);
    if (hours < 96) return two_units_text(hours, 24, day_words, hour_words);
    if (days < 365) return count_text(days, day_words);
    if (days < 1500) return two_units_text(days, 365, year_words, day_words);
    return count_text((days + 183) / 365, year_words);
}

int lib_time_parse(std::string_view text) {
    double seconds = atof(std::string(text).c_str());
    const std::string_view unit_text = str_trim_left(text, "0123456789. \t\r\n");
    const auto unit = std::ranges::find_if(
        duration_units, [&](const duration_unit& each) { return lib_stri_begins_with(unit_text, each.begins); });
    if (unit != std::end(duration_units)) seconds *= unit->seconds;
    if (seconds != seconds) return 0;  // atof reads "nan" as a number
    // A double outside the range of int must not be cast, so it is clamped first. The clamp would
    // let a NaN through, which is why that is tested before.
    return static_cast<int>(std::clamp<double>(seconds, -longest_duration_s, longest_duration_s));
}

mydate lib_mydate_nearest(const mydate& date) {
    return {date.year, valid_month(date.month), std::clamp(date.day, 1, lib_days_in_month(date.month, date.year))};
}

int lib_mydate_to_int(mydate date) {
    date = lib_mydate_nearest(date);
    // Month and day together reach at most 631, so they never run into the year: 5 January 2004 is
    // 2,004,055. An empty mydate is first moved to month 1 and day 1 and so packs to 51, not to 0.
    return static_cast<int>(date.year * int64_t{1000} + date.month * 50 + date.day);
}

mydate lib_int_to_mydate(int packed) {
    // 1000 is a multiple of 50, so the year drops out of packed % 50. Nothing is clamped here: 0
    // gives the empty mydate.
    return {packed / 1000, packed % 1000 / 50, packed % 50};
}

mydate lib_to_mydate(time_t time) {
    const tm local = lib_localtime(time);
    return {local.tm_year + tm_base_year, local.tm_mon + 1, local.tm_mday};
}

mydate lib_mydate_now() {
    return lib_to_mydate(time_now());
}

int lib_myage(const mydate& born, const mydate& now) {
    // Pairs compare the month first, then the day: who was born on 10 March 2000 is 3 on 9 March
    // 2004 and 4 a day later.
    const bool birthday_ahead = std::pair(now.month, now.day) < std::pair(born.month, born.day);
    return now.year - born.year - (birthday_ahead ? 1 : 0);
}

int lib_get_year() {
    return lib_mydate_now().year;
}

bool lib_is_leap_year(int year) {
    return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

int lib_days_in_month(int month, int year) {
    return month == 2 && lib_is_leap_year(year) ? 29 : month_days[valid_month(month) - 1];
}

const char* lib_month_name(int month) {
    return month_names[valid_month(month) - 1];
}

int lib_month_to_int_old(std::string_view name) {
    const auto found =
        std::ranges::find_if(short_month_names, [&](const char* month) { return lib_stri_begins_with(name, month); });
    // Without a match, found is the end of the table, which would count as 13; the minimum makes
    // it 12.
    return std::min(static_cast<int>(found - short_month_names) + 1, 12);
}
