// watch_log.h: the watchdog's own log. The file is open only while a line is written, so it may be moved at any time.
#pragma once

#include <string>

void watch_log_to(const std::string& path);                             // lines are dropped while there is none
[[gnu::format(printf, 1, 2)]] void watch_log(const char* format, ...);  // the text brings its own line end
