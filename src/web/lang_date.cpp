// Dates and times in the form of the current language.
#include <algorithm>
#include <tuple>

#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_time.h"
#include "base/parsedate.h"
#include "core/ini.h"
#include "web/lang.h"
#include "web/lang_table.h"

namespace {

constexpr int tm_first_year = 1900;
constexpr int far_apart_days = 10;

// For a `from` that is not the later of the two.
int lib_day_dif2(const tm& from, const tm& to) {
    if (from.tm_year != to.tm_year || to.tm_mon > from.tm_mon + 1) return far_apart_days;
    if (from.tm_mon == to.tm_mon) return to.tm_mday - from.tm_mday;
    return to.tm_mday + lib_days_in_month(from.tm_mon + 1, from.tm_year + tm_first_year) - from.tm_mday;
}

}  // namespace

std::string lang_date_string(const tm& date, bool with_weekday) {
    const language& lang = lang_table_current();
    std::string text;
    for (const char letter : with_weekday ? lang.date_format : lang.date_format_no_wday) {
        if (letter == 'w' && date.tm_wday >= 0 && date.tm_wday < std::ssize(lang.weekdays))
            text += lang.weekdays[date.tm_wday];
        else if (letter == 'm' && date.tm_mon >= 0 && date.tm_mon < std::ssize(lang.months))
            text += lang.months[date.tm_mon];
        else if (letter == 'd')
            text += std::to_string(date.tm_mday);
        else if (letter == 'y')
            text += std::to_string(int64_t{date.tm_year} + tm_first_year);
        else
            text += letter;
    }
    return text;
}

std::string lang_date_string_short(const tm& date) {
    switch (lib_day_dif(lib_localtime_user(time_now()), date)) {
    case 0: return lang_get("Today");
    case -1: return lang_get("Yesterday");
    case 1: return lang_get("Tomorrow");
    default: return lang_date_string(date, false);
    }
}

std::string lang_time_string(const tm& time) {
    const language& lang = lang_table_current();
    std::string after_hour = lang.time_sep + zero_pad(time.tm_min, 2);
    if (ini_true(setting::time_show_seconds)) after_hour += lang.time_sep + zero_pad(time.tm_sec, 2);
    if (lang.time_24) return zero_pad(time.tm_hour, 2) + after_hour;
    const int hour = time.tm_hour % 12 == 0 ? 12 : time.tm_hour % 12;
    return std::to_string(hour) + after_hour + " " + (time.tm_hour < 12 ? lang.time_am : lang.time_pm);
}

std::string lang_datetime_string(const tm& time, std::string_view zone) {
    std::string text = lang_date_string(time, true) + " " + lang_time_string(time);
    if (ini_true(setting::timezone_add)) text += zone;
    return text;
}

const std::string& lang_month_name(int month) {
    return lang_table_current().months[std::clamp(month, 1, 12) - 1];
}

std::string lang_covert_datetime(const std::string& mail_date) {
    return lib_datetime_string(parsedate(mail_date));
}

std::string lang_covert_datetime_test(const std::string& mail_date) {
    const std::string now = lib_datetime_string(time_now());
    tmsg("now [%s], read back [%s]\n", now.c_str(), lang_covert_datetime(now).c_str());
    return lang_covert_datetime(mail_date);
}

int lib_day_dif(const tm& from, const tm& to) {
    const auto day_of = [](const tm& date) { return std::tuple(date.tm_year, date.tm_mon, date.tm_mday); };
    return day_of(to) < day_of(from) ? -lib_day_dif2(to, from) : lib_day_dif2(from, to);
}
