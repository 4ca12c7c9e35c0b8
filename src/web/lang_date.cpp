// Dates and times in the form of the current language.
#include <algorithm>
#include <tuple>

#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_time.h"
#include "base/parsedate.h"
#include "core/ini.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/lang_table.h"

namespace {

// Turns instants and calendar fields into text in the current language's form, and reads dates
// that users type. Functions that take a time_t first convert it to calendar fields, for the
// user's zone, the server's or GMT, and then pass these to the same two formatters for date and
// time. The formatters draw names, separators and order from the current language's table, so the
// result depends on which language is selected at the moment of the call. In the other direction a
// typed date is cut into words, its day and month are sorted out, and month names are looked up in
// English and in the current language.
constexpr int tm_first_year = 1900;
constexpr int far_apart_days = 10;
constexpr int earliest_typed_year = 1800;

// For a `from` that is not the later of the two.
int lib_day_dif2(const tm& from, const tm& to) {
    // A different year ends here too, so 31 December to 1 January gives 10. This value only marks
    // dates as far apart and is no upper limit: 1 January to 28 February gives 28 + 31 - 1 = 58.
    if (from.tm_year != to.tm_year || to.tm_mon > from.tm_mon + 1) return far_apart_days;
    if (from.tm_mon == to.tm_mon) return to.tm_mday - from.tm_mday;
    // The days left in the first month plus the days into the second: 30 March to 2 April is 2 +
    // 31 - 30 = 3. lib_days_in_month takes months from 1 and the full year, hence the two shifts.
    return to.tm_mday + lib_days_in_month(from.tm_mon + 1, from.tm_year + tm_first_year) - from.tm_mday;
}

struct user_time {
    tm fields;
    std::string zone;  // with its blank; empty when none is to be shown
};

user_time as_the_user_sees(time_t time) {
    user_time shown{lib_localtime(time)};
    const bool in_other_zone = lib_adjust_time(shown.fields);
    // The zone text names the server's zone, so it would be wrong beside fields that were shifted
    // to another one.
    if (!in_other_zone && ini_true(setting::timezone_add)) shown.zone = " " + lib_timezone(time);
    return shown;
}

// Gives a full year for a typed one. 250 is raised to 1800; 103 becomes 1900 + 103 = 2003, the way
// a tm counts years. Below 100 the latest year with these two digits that is not in the future is
// taken: in 2024, 5 gives 2024 - 2019 % 100 = 2005, and 30 gives 2024 - 1994 % 100 = 1930.
// Negative numbers count as 0.
int typed_year(int typed) {
    if (typed >= 200) return std::max(typed, earliest_typed_year);
    if (typed >= 100) return tm_first_year + typed;
    const int this_year = lib_get_year();
    return this_year - (this_year - std::max(typed, 0)) % 100;
}

// The first month that passes the test; 0 when none does.
template <typename Test>
int first_month(Test test) {
    for (int month = 1; month <= 12; month++)
        if (test(month)) return month;
    return 0;
}

}  // namespace

std::string lang_date_string(const tm& date, bool with_weekday) {
    const language& lang = lang_table_current();
    std::string text;
    // The format is read letter by letter: w, m, d and y are replaced and the rest is copied, so
    // "d m y" can give "5 March 2024". A weekday or month outside the table falls through to the
    // last branch and leaves its letter in the text.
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
    // Counts from the user's today to the date, so a negative number lies in the past. Both must
    // be in the user's own time, or the words change at the wrong midnight.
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
    // Hours 0 and 12 both show as 12, and 13 shows as 1. Unlike the 24-hour form, the hour is not
    // padded.
    const int hour = time.tm_hour % 12 == 0 ? 12 : time.tm_hour % 12;
    return std::to_string(hour) + after_hour + " " + (time.tm_hour < 12 ? lang.time_am : lang.time_pm);
}

std::string lang_datetime_string(const tm& time, std::string_view zone) {
    std::string text = lang_date_string(time, true) + " " + lang_time_string(time);
    if (ini_true(setting::timezone_add)) text += zone;
    return text;
}

const std::string& lang_month_name(int month) {
    // The result refers into the language table, so it should be copied if it is to outlive a
    // reload of the languages.
    return lang_table_current().months[std::clamp(month, 1, 12) - 1];
}

std::string lang_covert_datetime(const std::string& mail_date) {
    return lib_datetime_string(parsedate(mail_date));
}

std::string lang_covert_datetime_test(const std::string& mail_date) {
    const std::string now = lib_datetime_string(time_now());
    // Logs the current time after a trip through text and back; the result concerns only the date
    // that was passed in.
    tmsg("now [%s], read back [%s]\n", now.c_str(), lang_covert_datetime(now).c_str());
    return lang_covert_datetime(mail_date);
}

int lib_day_dif(const tm& from, const tm& to) {
    const auto day_of = [](const tm& date) { return std::tuple(date.tm_year, date.tm_mon, date.tm_mday); };
    // lib_day_dif2 needs the earlier date first, so a backward span is measured with the dates
    // exchanged and then negated. The time of day plays no part in the comparison.
    return day_of(to) < day_of(from) ? -lib_day_dif2(to, from) : lib_day_dif2(from, to);
}

std::string lib_time_string(time_t time) {
    return lang_time_string(lib_localtime_user(time));
}

std::string lib_date_string3(time_t time, bool with_weekday) {
    const user_time shown = as_the_user_sees(time);
    return lang_date_string(shown.fields, with_weekday) + shown.zone;
}

std::string lib_date_string(time_t time) {
    return lib_date_string3(time, true);
}

std::string lib_date_string_long(time_t time) {
    return lib_date_string3(time, true);
}

std::string lib_date_string_short(time_t time) {
    return lib_date_string3(time, false);
}

std::string lib_datetime_string(time_t time) {
    const user_time shown = as_the_user_sees(time);
    return lang_datetime_string(shown.fields, shown.zone);
}

std::string lib_datetime_string_no_adjust(time_t time) {
    return lang_datetime_string(lib_localtime(time), "");
}

std::string lib_datetime_string_GMT(time_t time) {
    const tm gmt = lib_gmtime(time);
    // Put together here because lang_datetime_string shows a zone only with timezone_add, while
    // this text must name GMT under any setting.
    return lang_date_string(gmt, true) + " " + lang_time_string(gmt) + " GMT";
}

std::string lib_mydate_tostring(const mydate& date) {
    const tm fields = {
        .tm_mday = date.day, .tm_mon = std::clamp(date.month, 1, 12) - 1, .tm_year = date.year - tm_first_year};
    // The weekday is left at 0 in these fields, so the form with a weekday would name the wrong
    // day.
    return lang_date_string(fields, false);
}

std::string lib_int_to_date(int packed) {
    return lib_mydate_tostring(lib_int_to_mydate(packed));
}

std::optional<mydate> lib_date_parse(std::string_view text) {
    dmsg("lib_parse_date(%s)\n", std::string(text).c_str());
    const std::vector<std::string> tokens = token_split(text, " \t\r\n\\/,:;.-");
    if (tokens.size() < 2) return std::nullopt;

    std::string_view month = tokens[0], day = tokens[1];
    if (ini_true(setting::date_day_first)) std::swap(month, day);
    // A word in the day's place means the two came the other way round: "5 March" is first read as
    // month "5", day "March" and exchanged here. If the day still does not start with a digit,
    // neither part is a number and there is no date.
    if (!ascii_isdigit(day[0])) std::swap(month, day);
    if (!ascii_isdigit(day[0])) return std::nullopt;

    mydate date = {
        .year = tokens.size() > 2 ? typed_year(str_to_int(tokens[2])) : lib_get_year(),
        .month = ascii_isdigit(month[0]) ? str_to_int(month) : lib_month_to_int(month),
        .day = str_to_int(day),
    };
    // A month above 12 can only be the day, so "25/12/2003" is 25 December even when the month is
    // expected first.
    if (date.month > 12 && date.day <= 12) std::swap(date.month, date.day);
    return lib_mydate_nearest(date);
}

int lib_month_to_int(std::string_view name) {
    if (name.size() < 3) return 1;
    // Whole names are tried before the first three letters, because months may share those. In a
    // table with "Juin" and "Juillet", "juillet" is found whole as 7, while "jui" fits both and
    // gives the earlier, 6.
    if (int month = first_month([&](int m) { return equal_nocase(name, lib_month_name(m)); })) return month;
    if (int month = first_month([&](int m) { return equal_nocase(name, lang_month_name(m)); })) return month;
    if (int month = first_month([&](int m) { return strncmpnc(name, lang_month_name(m), 3) == 0; })) return month;
    return lib_month_to_int_old(name);
}
