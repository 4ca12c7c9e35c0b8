// set_clock.h: the system clock and the time zone as a test wants them, for the rest of its process.
#pragma once

#include <ctime>

constexpr const char* central_europe = "CET-1CEST,M3.5.0,M10.5.0/3";
constexpr time_t jan_5_2004 = 1073293503;   // Monday, 09:05:03 GMT
constexpr time_t jun_10_2003 = 1055203200;  // Tuesday, 00:00:00 GMT

void set_clock(time_t now);  // time() answers this from now on
void set_zone(const char* rule);
