// safe.h: formatting into a std::string of any length, and copies and formats into fixed buffers that cannot overrun.
// Calls nothing but the printf engine (see pf_snprintf.h for its directives), so all three programs link it.
//
// A length named n is the most characters that may be stored: the buffer holds n + 1 bytes and dst[n] is always
// zeroed. A length named size is the size of the buffer itself. Results count what was stored, not what was wanted.
#pragma once

#include <cstdarg>
#include <string>
#include <string_view>

#include "base/pf_snprintf.h"

constexpr int text_buffer_size = 5000;  // the ordinary fixed text buffer, terminator included

// The two arguments of a "%s:%d" that names a std::source_location.
#define FILE_AND_LINE(where) (where).file_name(), int((where).line())

// Any length; nothing is cut. An argument may point into `text`.
[[gnu::format(printf, 1, 2)]] std::string str_format(const char* fmt, ...);
[[gnu::format(printf, 1, 0)]] std::string str_vformat(const char* fmt, va_list args);
[[gnu::format(printf, 2, 3)]] void str_appendf(std::string& text, const char* fmt, ...);
[[gnu::format(printf, 2, 0)]] void str_vappendf(std::string& text, const char* fmt, va_list args);

// Copies. A null src is the empty text, a negative n is 0, a null dst gives null.
char* ncpy(char* dst, const char* src, int n);
char* ncpy(char* dst, std::string_view src, int n);
char* mcpy(char* dst, const char* src);                  // into a buffer of text_buffer_size bytes
char* ncpy_wide(char* dst, const char* src, int n);      // for double-byte character sets: leaves no half character
char* nstrcat(char* dst, const char* src, int n);        // n characters in all; returns where the new part begins
bool lib_strncat(char* dst, const char* src, int size);  // all of src or nothing; at most size - 2 characters in all

// At most n - 1 characters, one fewer than ncpy; 0 for a null dst.
[[gnu::format(printf, 3, 4)]] int nsprintf(char* dst, int n, const char* fmt, ...);
[[gnu::format(printf, 3, 0)]] int nvsprintf(char* dst, int n, const char* fmt, va_list args);

// At most size - 1 characters. safe_: dst and a size of at least 1 are required; unsafe_: 0 for a null dst.
[[gnu::format(printf, 3, 4)]] int safe_snprintf(char* dst, size_t size, const char* fmt, ...);
[[gnu::format(printf, 3, 0)]] int safe_vsnprintf(char* dst, size_t size, const char* fmt, va_list args);
[[gnu::format(printf, 3, 4)]] int unsafe_snprintf(char* dst, size_t size, const char* fmt, ...);
[[gnu::format(printf, 3, 0)]] int unsafe_vsnprintf(char* dst, size_t size, const char* fmt, va_list args);

// -1 for a null dst or fmt or a size below 1. lprintf stores at most size - 1 characters; lpcat appends, up to
// size - 2 characters in all, and returns the number appended.
[[gnu::format(printf, 3, 4)]] int lprintf(char* dst, int size, const char* fmt, ...);
[[gnu::format(printf, 3, 4)]] int lpcat(char* dst, int size, const char* fmt, ...);

// The platform's own, for a caller that has sized dst for the whole result.
char* unsafe_strcpy(char* dst, const char* src);
char* unsafe_strncpy(char* dst, const char* src, size_t n);
char* unsafe_strcat(char* dst, const char* src);
[[gnu::format(printf, 2, 3)]] int unsafe_sprintf(char* dst, const char* fmt, ...);  // 0 for a null dst
[[gnu::format(printf, 2, 0)]] int unsafe_vsprintf(char* dst, const char* fmt, va_list args);
