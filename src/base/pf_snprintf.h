// pf_snprintf.h: the printf engine behind every formatted text of the three programs. It keeps no state and
// allocates nothing. Most callers want str_format or nsprintf (safe.h).
//
//   %d %i %u %o %x %X  with "-", "0", a width or "*", and the sizes of C (hh h l ll z j t). The sign is not counted in
//   a
//                    width filled with blanks, and a precision is ignored.
//   %p               a pointer as a bare hexadecimal number
//   %c               one character; no width
//   %s               a null pointer is "<NULL>". The fill counts against the precision: "%-25.25s" is what one
//                    expects, "%10.3s" is not. "%.*s" reads no more than it prints, so it serves a string_view.
//   %e %f %g         as the platform formats them
//
// Anything else (%#x, %n) prints "???????" and consumes no argument.
#pragma once

#include <cstdarg>
#include <cstddef>

// Stores at most `room` characters and a terminator (dst holds room + 1 bytes); returns the length of the uncut text.
[[gnu::format(printf, 3, 0)]] size_t pf_format(char* dst, size_t room, const char* fmt, va_list args);

// At most size - 1 characters, with dst[size - 1] zero as well; dst[0] is written even for size 0.
// Returns the number of characters stored, not the number wanted.
[[gnu::format(printf, 3, 0)]] int pf_vsnprintf(char* dst, size_t size, const char* fmt, va_list args);
[[gnu::format(printf, 3, 4)]] int pf_snprintf(char* dst, size_t size, const char* fmt, ...);

// The whole body of a function that only hands its "..." on: `call` finds them in the va_list `args`.
#define PF_RETURN_WITH_ARGS(last_parameter, call)                                                                      \
    va_list args;                                                                                                      \
    va_start(args, last_parameter);                                                                                    \
    auto result = call;                                                                                                \
    va_end(args);                                                                                                      \
    return result
