// lang_date.h: dates and times as users read and write them, in the current language's form. What protocols and files
// have in English, and the record of a day, are in base/lib_date.h.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "base/lib_date.h"

// An instant, shifted by the user's time offset. With the setting timezone_add a date is followed by our zone, unless
// the user lives in another.
std::string lib_time_string(time_t time);
std::string lib_date_string3(time_t time, bool with_weekday);
std::string lib_date_string(time_t time);        // with the weekday
std::string lib_date_string_long(time_t time);   // the same
std::string lib_date_string_short(time_t time);  // without it
std::string lib_datetime_string(time_t time);
std::string lib_datetime_string_no_adjust(time_t time);  // the server's own time, no zone
std::string lib_datetime_string_GMT(time_t time);
std::string lang_covert_datetime(const std::string& mail_date);  // a mail or news date as the reader's date and time
std::string lang_covert_datetime_test(const std::string& mail_date);

// Calendar fields, as they are.
std::string lang_date_string(const tm& date, bool with_weekday);
std::string lang_date_string_short(const tm& date);  // "Today", "Yesterday", "Tomorrow" for the user, else the date
std::string lang_time_string(const tm& time);
// Date with weekday and time; the zone text, which brings its own blank, only with the setting timezone_add.
std::string lang_datetime_string(const tm& time, std::string_view zone);
std::string lib_mydate_tostring(const mydate& date);  // without the weekday
std::string lib_int_to_date(int packed);              // the same
const std::string& lang_month_name(int month);        // 1 to 12, clamped
// Days from one date to another. Exact only within a month and into the next month of the same year; dates further
// apart give 10 or -10.
int lib_day_dif(const tm& from, const tm& to);

// A date as a user types it: "3/4/05", "5 March", "March 5 2003". The setting date_day_first decides what could be
// either; a two-digit year is never in the future.
std::optional<mydate> lib_date_parse(std::string_view text);
int lib_month_to_int(std::string_view name);  // English or the current language; 1 when too short, 12 when unknown
