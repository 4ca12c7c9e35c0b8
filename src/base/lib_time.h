// lib_time.h: the server's clock, interval timers, the time offset of the user being served, local time and the
// stamps in front of log lines. The texts that people read are in lib_date.h.
//
// The first half (lib_time.cpp) logs. The second half (lib_time_local.cpp) calls nothing of the
// server but time_now, so the helper programs can link it.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

// The time for everything that is stored or compared. It never runs backwards: when the system clock is set back,
// it goes on a tenth slower until the clock has caught up. So time-outs and retries come about when they should.
time_t time_now();
time_t time_now2(bool warn);  // without warn it never logs a step back
time_t time_for_expiry();     // for ages, of what can expire or was dated elsewhere: the system's, maybe behind
time_t time_now_last();       // what time_now last answered, without asking the system again

// A started timer holds its start, an ended one the span. Setting the system clock does not disturb it.
struct lib_timer {
    int64_t nanoseconds = 0;
};

void lib_timer_start(lib_timer& timer);
int64_t lib_timer_end(lib_timer& timer);                            // the span in microseconds
int64_t lib_timer_tmsg(const lib_timer& timer, const char* label);  // logs the span so far; the timer runs on
int64_t lib_timer_add(lib_timer& total, const lib_timer& span);     // the new total in microseconds
void lib_timer_clear(lib_timer& timer);

// How many seconds the user's clock is ahead of ours; added to every time shown to that user.
void lib_set_time_offset(int seconds);
void lib_revert_time_offset();  // to the one before; one level only, so set and revert do not nest
int lib_cur_time_offset();
time_t lib_adjust_time_t(time_t time);
bool lib_adjust_time(tm& local);  // true when the offset is so large that our zone's name would be wrong beside it
tm lib_localtime_user(time_t time);

std::string lib_timezone(time_t time);         // the zone to write after a time: the name that was set, else "+hhmm"
void lib_set_timezone(std::string_view name);  // "" and "x" are none

// Seconds from now to a time of day on another clock, whose day of the month is our yesterday, today or tomorrow.
int lib_time_diff(int day, int hour, int minute, int second);

// Calendar fields; all 0 for an instant that the platform cannot convert.
tm lib_localtime(time_t time);
tm lib_gmtime(time_t time);

// The instant of a local wall-clock time, summer time or not; fields beyond their range carry over.
time_t lib_mktime(const tm& local);
time_t lib_make_time(int year, int month, int day);  // the midnight that begins the day; 0 for year 0
time_t lib_make_time2(int year, int month, int day, int hour, int minute, int second);
// Here months count from 0, and a year up to 1900 means years since 1900. Negative for the past.
time_t lib_seconds_until_time(int year, int month0, int day, int hour, int minute, int second);
int lib_seconds_ahead_of_GMT(int hour, int minute, int second);  // compares the times of day only

// Minutes east of GMT: the offset in force at that instant, or with "standard" the one without summer time.
int lib_cur_timezone_offset_mins_at(time_t time, bool standard);
int lib_cur_timezone_offset_mins();
std::string lib_cur_timezone_offset();            // as "+hhmm"
std::string lib_offset_to_timezone(int minutes);  // -90 is "-0130"

// The system clock in local time.
std::string lib_time_with_millis();          // "09:05:03.042"
std::string lib_datetime_with_millis();      // "Jan 05 09:05:03.042"
std::string lib_dateyeartime_with_millis();  // "Jan 05 2004 09:05:03.042"
std::string my_ctime2();                     // "Mon Jan 05 09:05:03 2004\n"
std::string zero_pad(int value, int width);  // exactly the lowest "width" digits

// In the order of tm_wday and tm_mon, as mail, news, HTTP and the logs write them.
inline constexpr const char* short_day_names[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
inline constexpr const char* short_month_names[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                    "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
