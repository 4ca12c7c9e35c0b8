// lib_date.h: days of the calendar, durations, and the English dates of protocols and logs. Dates for users are in
// web/lang_date.h; the dates of mail and news headers are read by parsedate.h.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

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

mydate lib_mydate_nearest(const mydate& date);  // a month or day out of range becomes the nearest that exists
int lib_mydate_to_int(mydate date);             // the nearest, packed
mydate lib_int_to_mydate(int packed);
mydate lib_to_mydate(time_t time);  // the local date
mydate lib_mydate_now();
int lib_myage(const mydate& born, const mydate& now);  // whole years

int lib_get_year();
bool lib_is_leap_year(int year);
int lib_days_in_month(int month, int year);
const char* lib_month_name(int month);            // in English
int lib_month_to_int_old(std::string_view name);  // by the first three English letters; 12 when unknown
