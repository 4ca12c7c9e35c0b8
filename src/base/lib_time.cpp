#include "base/lib_time.h"

#include <algorithm>
#include <cstdlib>

#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_misc.h"

namespace {

constexpr int unremarked_step_back_s = 2;
constexpr int64_t slowed_second_ns = 1'100'000'000;
constexpr int same_zone_offset_s = 1200;  // a user's clock that differs by less is just badly set
constexpr int last_days_begin = 28;       // from this day on, tomorrow can be the 1st

time_t last_time = 0;
bool warned_of_step_back = false;

// Since the system clock was set back: time_now at that moment, and the moment by the steady clock.
struct {
    time_t from = 0;
    int64_t since_ns = 0;
} slowed;

int user_offset_s = 0;
int previous_offset_s = 0;

std::string zone_name;

int64_t steady_nanoseconds() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * int64_t{1'000'000'000} + now.tv_nsec;
}

// -1 when the day is yesterday, 1 when it is tomorrow, else 0.
int days_from_today(int day, int today) {
    if (day == today + 1 || (day == 1 && today >= last_days_begin)) return 1;
    if (day == today - 1 || (today == 1 && day >= last_days_begin)) return -1;
    return 0;
}

}  // namespace

time_t time_now() {
    return time_now2(true);
}

// The flag changes before each warning, because writing a log line asks for the time.
time_t time_now2(bool warn) {
    const time_t now = time(nullptr);
    if (now < last_time) {
        if (slowed.from == 0) slowed = {last_time, steady_nanoseconds()};
        last_time = slowed.from + (steady_nanoseconds() - slowed.since_ns) / slowed_second_ns;
        if (warn && !warned_of_step_back && last_time - now > unremarked_step_back_s) {
            warned_of_step_back = true;
            wmsg("Arghh - Time has gone backwards by about %ld seconds - things might not work properly, so we will "
                 "go on from %s, a little slower, until time catches up again. A restart sets it right at once\n",
                 long{last_time - now}, get_time(last_time).c_str());
        }
        return last_time;
    }
    const time_t pretended = last_time;
    last_time = now;
    slowed = {};
    if (warned_of_step_back) {
        warned_of_step_back = false;
        wmsg("Finished pretending it's %s - using normal time again\n", get_time(pretended).c_str());
    }
    return now;
}

time_t time_for_expiry() {
    return std::min(time_now(), time(nullptr));
}

time_t time_now_last() {
    if (last_time == 0) last_time = time(nullptr);
    return last_time;
}

void lib_timer_start(lib_timer& timer) {
    timer.nanoseconds = steady_nanoseconds();
}

int64_t lib_timer_end(lib_timer& timer) {
    timer.nanoseconds = steady_nanoseconds() - timer.nanoseconds;
    return timer.nanoseconds / 1000;
}

int64_t lib_timer_tmsg(const lib_timer& timer, const char* label) {
    lib_timer so_far = timer;
    const int64_t microseconds = lib_timer_end(so_far);
    tmsg("%s took %s milli-seconds\n", label, lib_comma(microseconds / 1000).c_str());
    return microseconds;
}

int64_t lib_timer_add(lib_timer& total, const lib_timer& span) {
    total.nanoseconds += span.nanoseconds;
    return total.nanoseconds / 1000;
}

void lib_timer_clear(lib_timer& timer) {
    timer = {};
}

void lib_set_time_offset(int seconds) {
    if (log_debug()) dmsg("Set now offset=%d\n", seconds);
    previous_offset_s = user_offset_s;
    user_offset_s = seconds;
}

void lib_revert_time_offset() {
    user_offset_s = previous_offset_s;
}

int lib_cur_time_offset() {
    return user_offset_s;
}

time_t lib_adjust_time_t(time_t time) {
    return time + user_offset_s;
}

bool lib_adjust_time(tm& local) {
    dmsg("time-string - offset=%d\n", user_offset_s);
    if (user_offset_s != 0) local = lib_localtime(lib_adjust_time_t(mktime(&local)));
    return std::abs(int64_t{user_offset_s}) > same_zone_offset_s;
}

tm lib_localtime_user(time_t time) {
    return lib_localtime(lib_adjust_time_t(time));
}

void lib_set_timezone(std::string_view name) {
    zone_name = name;
}

std::string lib_timezone(time_t time) {
    if (!zone_name.empty() && zone_name != "x") return zone_name;
    return lib_offset_to_timezone(lib_cur_timezone_offset_mins_at(time, false));
}

int lib_time_diff(int day, int hour, int minute, int second) {
    const tm now = lib_localtime(time_now());
    // The numbers come from a browser or a peer: they may be nonsense, but must not overflow.
    const int64_t hours = int64_t{hour} - now.tm_hour + 24 * days_from_today(day, now.tm_mday);
    return static_cast<int>(hours * 3600 + (int64_t{minute} - now.tm_min) * 60 + second - now.tm_sec);
}
