// lib_date.h: dates, times and durations as texts, and back: for users in their language, for protocols in English.
// The dates of mail and news headers are read by parsedate.h.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

// In the current language, shifted by the user's time offset. With the setting timezone_add a date is followed by
// our zone, unless the user lives in another.
std::string lib_time_string(time_t time);
std::string lib_date_string3(time_t time, bool with_weekday);
std::string lib_date_string(time_t time);        // with the weekday
std::string lib_date_string_long(time_t time);   // the same
std::string lib_date_string_short(time_t time);  // without it
std::string lib_datetime_string(time_t time);
std::string lib_datetime_string_no_adjust(time_t time);  // the server's own time, no zone
std::string lib_datetime_string_GMT(time_t time);

// Always in English.
std::string lib_web_date_at(time_t time);  // "Mon, 05 Jan 2004 09:05:03 GMT"
std::string lib_web_date();
std::string lib_email_date();            // "Mon, 5 Jan 2004 09:05:03 +0100"
std::string lib_nntp_time(time_t time);  // "5 Jan 2004 09:05:03 +0100"
std::string lib_nntp_date();
std::string my_ctime(time_t time);         // "Mon Jan  5 09:05:03 2004\n"
std::string get_time(time_t time);         // "Mon Jan  5 09:05:03 2004"
std::string short_time(time_t time);       // "Jan  5 09:05:03"
std::string very_short_time(time_t time);  // "09:05:03"

// A duration in the current language.
std::string lib_time_approx(int64_t seconds);   // "1.5 hours"
std::string lib_time_approx2(int64_t seconds);  // "2 hours"
std::string lib_time_approx3(int64_t seconds);  // "1 hour and 30 minutes"

// Seconds of a text such as "30", "5 minutes", "1.5h" or "2 months"; 0 without a number, at most 2,147,483,646.
int lib_time_parse(std::string_view text);

// A day of the calendar. Records store it packed as year * 1000 + month * 50 + day; 0 is "no date".
struct mydate {
    int year = 0;
    int month = 0;  // 1 to 12
    int day = 0;    // 1 to 31

    bool operator==(const mydate&) const = default;
};

int lib_mydate_to_int(mydate date);  // a month or day out of range becomes the nearest that exists
mydate lib_int_to_mydate(int packed);
mydate lib_to_mydate(time_t time);  // the local date
mydate lib_mydate_now();
std::string lib_mydate_tostring(const mydate& date);   // in the current language, without the weekday
std::string lib_int_to_date(int packed);               // the same
int lib_myage(const mydate& born, const mydate& now);  // whole years

// A date as a user types it: "3/4/05", "5 March", "March 5 2003". The setting date_day_first decides what could be
// either; a two-digit year is never in the future.
std::optional<mydate> lib_date_parse(std::string_view text);

int lib_get_year();
bool lib_is_leap_year(int year);
int lib_days_in_month(int month, int year);
const char* lib_month_name(int month);            // in English
int lib_month_to_int(std::string_view name);      // English or the current language; 1 when too short, 12 when unknown
int lib_month_to_int_old(std::string_view name);  // by the first three English letters; 12 when unknown
