/*
 * Converts between instants, calendar fields and text by the C library's local zone, and writes
 * the stamps of log lines. Each stamp comes from one read_clock result, so its date, time and
 * milliseconds belong to the same moment. The last conversion and the last "Jan 05" stamp are kept
 * in statics without a lock, so these functions count on one caller at a time.
 */
#include <cstdlib>
#include <utility>

#include "base/lib_time.h"
#include "base/safe.h"

namespace {

constexpr int tm_base_year = 1900;

struct clock_reading {
    tm local;
    int milliseconds;
    time_t second;
};

clock_reading read_clock() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    // Log lines come in bursts, and the conversion is the dear part of a stamp.
    static time_t converted_second = -1;
    static tm converted;
    if (now.tv_sec != converted_second) {
        converted = lib_localtime(now.tv_sec);
        converted_second = now.tv_sec;
    }
    return {converted, static_cast<int>(now.tv_nsec / 1'000'000), now.tv_sec};
}

std::string with_time_of_day(std::string date, const clock_reading& now) {
    str_appendf(date, "%02d:%02d:%02d.%03d", now.local.tm_hour, now.local.tm_min, now.local.tm_sec, now.milliseconds);
    return date;
}

time_t local_instant(int years_since_1900, int month0, int day, int hour, int minute, int second) {
    return lib_mktime({.tm_sec = second,
                       .tm_min = minute,
                       .tm_hour = hour,
                       .tm_mday = day,
                       .tm_mon = month0,
                       .tm_year = years_since_1900});
}

}  // namespace

tm lib_localtime(time_t time) {
    tm fields;
    // After a failure the contents of fields are not defined, hence the fresh tm; its tm_mon and
    // tm_wday of 0 still index the name tables.
    return localtime_r(&time, &fields) ? fields : tm{};
}

tm lib_gmtime(time_t time) {
    tm fields;
    return gmtime_r(&time, &fields) ? fields : tm{};
}

// Of the hour that autumn has twice this takes the second; a tm_isdst of -1 would leave that to chance.
time_t lib_mktime(const tm& local) {
    tm standard = local;
    standard.tm_isdst = 0;
    const time_t instant = mktime(&standard);
    // mktime has set tm_isdst to what holds at that instant. Above 0, summer fields were read as
    // standard time: noon in July came out as 13:00. The second try starts from local, because
    // standard now holds the shifted fields.
    if (standard.tm_isdst <= 0) return instant;
    tm summer = local;
    summer.tm_isdst = 1;
    return mktime(&summer);
}

time_t lib_make_time(int year, int month, int day) {
    return lib_make_time2(year, month, day, 0, 0, 0);
}

time_t lib_make_time2(int year, int month, int day, int hour, int minute, int second) {
    if (year == 0) return 0;
    // Forms can send any number; it may give a silly time, but must not overflow.
    const auto less = [](int value, int amount) { return static_cast<int>(int64_t{value} - amount); };
    // 2004-01-05 becomes tm_year 104 and tm_mon 0. The 64-bit difference is then cut to int, so
    // the lowest int less 1 wraps to the highest.
    return local_instant(less(year, tm_base_year), less(month, 1), day, hour, minute, second);
}

time_t lib_seconds_until_time(int year, int month0, int day, int hour, int minute, int second) {
    const time_t instant =
        local_instant(year > tm_base_year ? year - tm_base_year : year, month0, day, hour, minute, second);
    // mktime reports a failure as -1; without this test it would turn into a huge negative span.
    return instant == -1 ? 0 : instant - time(nullptr);
}

int lib_seconds_ahead_of_GMT(int hour, int minute, int second) {
    // The day is not looked at: 00:30:00 against 23:30:00 GMT gives -82800, not 3600.
    const tm now = lib_gmtime(time(nullptr));
    return (hour - now.tm_hour) * 3600 + (minute - now.tm_min) * 60 + second - now.tm_sec;
}

int lib_cur_timezone_offset_mins_at(time_t time, bool standard) {
    if (!standard) return static_cast<int>(lib_localtime(time).tm_gmtoff / 60);
    // The GMT fields, read as local standard time, name an instant that is early by just that offset.
    tm gmt = lib_gmtime(time);
    // gmtime_r leaves tm_isdst at 0, so plain mktime reads standard time, where lib_mktime would
    // correct for summer. One hour east, 12:00 GMT read as local is 11:00 GMT; the 3600 seconds
    // between them give 60.
    return static_cast<int>((time - mktime(&gmt)) / 60);
}

int lib_cur_timezone_offset_mins() {
    return lib_cur_timezone_offset_mins_at(time_now(), false);
}

std::string lib_cur_timezone_offset() {
    return lib_offset_to_timezone(lib_cur_timezone_offset_mins());
}

std::string lib_offset_to_timezone(int minutes) {
    // The sign is written apart, since -30 / 60 is 0 and would lose it; zero_pad ignores the signs
    // of both parts.
    return (minutes < 0 ? "-" : "+") + zero_pad(minutes / 60, 2) + zero_pad(minutes % 60, 2);
}

std::string lib_time_with_millis() {
    return with_time_of_day("", read_clock());
}

std::string lib_datetime_with_millis() {
    // One line often goes to several logs.
    static int64_t stamped_ms = -1;
    static std::string stamp;
    const clock_reading now = read_clock();
    if (const int64_t ms = now.second * 1000 + now.milliseconds; std::exchange(stamped_ms, ms) != ms)
        stamp = with_time_of_day(str_format("%s %02d ", short_month_names[now.local.tm_mon], now.local.tm_mday), now);
    return stamp;
}

std::string lib_dateyeartime_with_millis() {
    const clock_reading now = read_clock();
    const tm& day = now.local;
    return with_time_of_day(
        str_format("%s %02d %d ", short_month_names[day.tm_mon], day.tm_mday, day.tm_year + tm_base_year), now);
}

std::string my_ctime2() {
    const tm now = read_clock().local;
    return str_format("%s %s %02d %02d:%02d:%02d %04d\n", short_day_names[now.tm_wday], short_month_names[now.tm_mon],
                      now.tm_mday, now.tm_hour, now.tm_min, now.tm_sec, now.tm_year + tm_base_year);
}

std::string zero_pad(int value, int width) {
    std::string digits(width > 0 ? width : 0, '0');
    // Fills from the right: 42 in width 3 is "042", 1234 in width 2 is "34". abs gets single
    // digits because the lowest int has no positive counterpart.
    for (auto digit = digits.rbegin(); digit != digits.rend(); ++digit, value /= 10) *digit += std::abs(value % 10);
    return digits;
}
