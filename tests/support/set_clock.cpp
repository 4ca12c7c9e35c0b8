/*
 * Defines time() for the test's own process: the real clock's seconds until set_clock gives
 * another value, and again after set_clock(0).
 */
#include "support/set_clock.h"

#include <cstdlib>

namespace {
time_t set_time = 0;
}

// Takes the place of the C library's.
extern "C" time_t time(time_t* also) noexcept {
    timespec real;
    clock_gettime(CLOCK_REALTIME_COARSE, &real);
    const time_t now = set_time != 0 ? set_time : real.tv_sec;
    if (also) *also = now;
    return now;
}

void set_clock(time_t now) {
    set_time = now;
}

void set_zone(const char* rule) {
    setenv("TZ", rule, 1);
    tzset();
}
