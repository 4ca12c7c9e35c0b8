/*
 * Reads a date by cutting words off its front in a fixed order: a weekday if there is one, then
 * day, month, year, time and up to two zones. Small helpers turn the words into numbers, and
 * parsedate joins these in a tm. With a zone the fields are first taken as GMT and then moved by
 * the zone's offset; without one they go to lib_mktime. No helper reports an error: what cannot be
 * read becomes 0 or an empty word, and parsedate checks day, month and year at the end.
 */
#include "base/parsedate.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdlib>

#include "base/lib_time.h"

namespace {

constexpr size_t longest_date = 199;
constexpr int largest_shift_s = 27 * 3600;  // no two zones are further apart

struct zone_name {
    std::string_view name;
    // The sign is the opposite of what tzone_find returns: "est" has 300 here and gives -18000
    // seconds east.
    int minutes_west;
};

// clang-format off
constexpr zone_name zone_names[] = {
    {"gmt", 0}, {"ut", 0}, {"utc", 0}, {"cut", 0}, {"wet", 0},
    // A standard zone, then the same in summer.
                    {"bst", -60},
    {"nst", 210},   {"ndt", 150},
    {"ast", 240},   {"adt", 180},
    {"est", 300},   {"edt", 240},
    {"cst", 360},   {"cdt", 300},
    {"mst", 420},   {"mdt", 360},
    {"pst", 480},   {"pdt", 420},
    {"yst", 540},   {"ydt", 480},
    {"akst", 540},  {"akdt", 480},
    {"hst", 600},
    {"hast", 600},  {"hadt", 540},
    {"mez", -60},   {"mezt", -120},
    {"cet", -60},   {"cest", -120}, {"ces", -120},
    {"met", -60},
    {"eet", -120},
    {"msk", -180},  {"msd", -240},
    {"wast", -480}, {"wadt", -540},
    {"hkt", -480},
    {"cct", -480},
    {"jst", -540},
    {"kst", -540},  {"kdt", -600},
    {"cast", -570}, {"cadt", -630},
    {"east", -600}, {"eadt", -660},
    {"nzst", -720}, {"nzdt", -780},
};
// clang-format on

// Takes the next word off the front, with the one character that ends it; empty at the end.
std::string_view next_word(std::string_view& rest, std::string_view separators = " \n\t") {
    // A search that finds nothing gives npos, so both cuts are limited to what is left;
    // remove_prefix must not go past the end.
    rest.remove_prefix(std::min(rest.find_first_not_of(separators), rest.size()));
    const std::string_view word = rest.substr(0, rest.find_first_of(separators));
    rest.remove_prefix(std::min(word.size() + 1, rest.size()));
    return word;
}

// The sizes are compared first, so that neither view is read past its end and a mere beginning is
// no match.
bool same_word(std::string_view a, std::string_view b) {
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

bool begins_with_digit(std::string_view word) {
    return !word.empty() && isdigit(static_cast<unsigned char>(word[0]));
}

// Reads up to the first character that does not belong to the number. Without digits, or with more
// than an int holds, from_chars leaves the 0.
int leading_number(std::string_view word) {
    int number = 0;
    std::from_chars(word.data(), word.data() + word.size(), number);
    return number;
}

// Seconds of "hh:mm", "hh:mm:ss", "hh", "hhmm", or three digits of which only the first counts, as the hour.
int64_t get_hour(std::string_view word) {
    const auto seconds = [](std::string_view hour, std::string_view minute = "", std::string_view second = "") {
        return leading_number(hour) * int64_t{3600} + leading_number(minute) * int64_t{60} + leading_number(second);
    };
    // The parts need not be cut at their ends, as leading_number stops at the next colon:
    // "10:30:15" gives 36000 + 1800 + 15 = 37815.
    if (const size_t first = word.find(':'); first != word.npos) {
        const size_t second = word.find(':', first + 1);
        return seconds(word, word.substr(first + 1), second == word.npos ? "" : word.substr(second + 1));
    }
    // Without a colon the length decides, for numeric zones too: "0400" is 4 hours and 0 minutes,
    // 14400 seconds.
    switch (word.size()) {
    case 2: return seconds(word);
    case 3: return seconds(word.substr(0, 1));
    case 4: return seconds(word.substr(0, 2), word.substr(2));
    default: return 0;
    }
}

// Seconds east of GMT; 0 for a name that we do not know.
int tzone_find(std::string_view name) {
    // "a" gives 3600 and "n" gives -3600; "z" is in neither range nor in the table and so ends as
    // 0.
    if (name.size() == 1) {
        const int letter = tolower(static_cast<unsigned char>(name[0]));
        if (letter >= 'a' && letter <= 'm') return (letter - 'a' + 1) * 3600;
        if (letter >= 'n' && letter <= 'y') return (letter - 'n' + 1) * -3600;
    }
    for (const zone_name& zone : zone_names)
        if (same_word(name, zone.name)) return zone.minutes_west * -60;
    return 0;
}

struct zone_offset {
    int64_t seconds_east;
    // Also set for an empty or unknown word, whose offset is then 0.
    bool named;
};

zone_offset get_zone(std::string_view word) {
    const bool west = word.starts_with('-');
    if (west || word.starts_with('+')) word.remove_prefix(1);
    if (!begins_with_digit(word)) return {tzone_find(word), true};
    return {west ? -get_hour(word) : get_hour(word), false};
}

// "GMT +0100" is an hour east; in "-0400 EDT" the second word only repeats the first.
int64_t zone_seconds_east(std::string_view first, std::string_view second) {
    const zone_offset zone = get_zone(first);
    // A numeric zone is final even when it is 0; only a name worth 0 lets the second word decide.
    return zone.named && zone.seconds_east == 0 ? get_zone(second).seconds_east : zone.seconds_east;
}

int years_since_1900(int written) {
    // Both 3 and 2003 become 103, while 99 stays 99, for 1999.
    if (written < 50) return written + 100;
    return written > 200 ? written - 1900 : written;
}

}  // namespace

time_t parsedate(std::string_view text) {
    std::string_view rest = text.substr(0, longest_date);
    rest = rest.substr(0, rest.find_last_not_of("\r\n") + 1);  // or the CR would become part of the zone

    // The comma separates only here, so "Tue,10" works like "Tue, 10". A first word that begins
    // with a digit is already the day.
    std::string_view day = next_word(rest, ", \n\t");
    if (!begins_with_digit(day)) day = next_word(rest);
    const std::string_view month = next_word(rest), year = next_word(rest), time_of_day = next_word(rest);
    const std::string_view zone = next_word(rest), second_zone = next_word(rest);

    const auto month_at =
        std::ranges::find_if(short_month_names, [&](const char* name) { return same_word(month, name); });
    const int64_t seconds = get_hour(time_of_day);
    tm fields = {.tm_sec = static_cast<int>(seconds % 60),
                 .tm_min = static_cast<int>(seconds / 60 % 60),
                 .tm_hour = static_cast<int>(seconds / 3600),
                 .tm_mday = leading_number(day),
                 .tm_mon = static_cast<int>(month_at - short_month_names),
                 .tm_year = years_since_1900(leading_number(year))};
    // A month that was not found has the index 12. The empty year needs its own test, since it is
    // read as 0, which years_since_1900 turns into 100.
    if (fields.tm_mday == 0 || fields.tm_mon == 12 || year.empty() || fields.tm_year == 0) return 0;
    if (zone.empty()) return std::max<time_t>(lib_mktime(fields), 0);

    const time_t as_gmt = timegm(&fields);
    // 10:00 with "-0400" is 10:00 GMT minus -14400 seconds, which is 14:00 GMT.
    const time_t instant = as_gmt - zone_seconds_east(zone, second_zone);
    const time_t as_local = as_gmt - lib_cur_timezone_offset_mins_at(as_gmt, true) * 60;
    // A zone such as "+9900", 99 hours, is too far from local time to be real, so the time is then
    // taken as local. Instants before 1970 become 0.
    return std::max<time_t>(std::abs(instant - as_local) > largest_shift_s ? as_local : instant, 0);
}
