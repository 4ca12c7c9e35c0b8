// parsedate.h: reads the Date header of mail and news. It needs only lib_time_local.cpp, so the indexer links it too.
#pragma once

#include <ctime>
#include <string_view>

// The instant of a text such as "Tue, 10 Jun 2003 10:00:00 -0400"; 0 when it is no date. The weekday, the time and
// the zone may be missing; without a zone the time is local.
time_t parsedate(std::string_view text);
