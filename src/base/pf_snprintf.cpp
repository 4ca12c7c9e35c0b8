/*
 * Formats text by printf-like directives into a buffer of limited size. pf_format copies plain
 * text and hands each "%" to convert, which reads the directive, takes the argument and picks a
 * writer for its kind. They all append to one output, which goes on counting when the buffer is
 * full, so that the full length is known at the end. Arguments must be taken in the order and size
 * in which the caller passed them, or all later directives would read the wrong ones. Only
 * floating-point numbers go through the platform's snprintf.
 */
#include "base/pf_snprintf.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace {

constexpr long widest = 999'999'999;  // of a width or precision; also the precision of a text that names none
constexpr long longest_float_directive = 20;

// Counts every character and stores those that fit.
struct output {
    char* dst;
    // Without the closing zero, for which the buffer behind dst needs one more byte.
    size_t room;
    size_t length = 0;

    // Length may grow past room, and the plain difference would then wrap round to a huge number.
    size_t left() const { return length < room ? room - length : 0; }

    void put(char c) {
        if (length < room) dst[length] = c;
        length++;
    }
    void put(std::string_view text) {
        // With no room left even the address dst + length may lie beyond the buffer, so it is not
        // formed.
        if (size_t n = std::min(text.size(), left())) std::memcpy(dst + length, text.data(), n);
        length += text.size();
    }
    void fill(char c, long count) {
        // Callers pass width minus length as it is, which is negative when the text is wider than
        // its field.
        if (count <= 0) return;
        if (size_t n = std::min<size_t>(count, left())) std::memset(dst + length, c, n);
        length += count;
    }
};

// What stands between the "%" and the conversion character.
struct directive {
    bool left = false;
    bool plus = false;  // only floating-point numbers heed it
    bool zeros = false;
    bool dot = false;
    // One "l" or "h" goes one step from int, a second one goes on to long long or char.
    int bytes = sizeof(int);  // of an integer
    long width = 0;
    long precision = 0;
};

// A va_list may be an array; inside a record it can be handed on by reference.
struct arguments {
    va_list list;
};

// Leaves fmt at the first character that is no flag, width or precision.
directive read_directive(const char*& fmt, arguments& args) {
    directive d;
    for (;; fmt++) {
        // Digits and "*" belong to the width until a dot has been seen, then to the precision:
        // "%-08.3f" gives width 8 and precision 3.
        long& number = d.dot ? d.precision : d.width;
        switch (*fmt) {
        case '-': d.left = true; break;
        case '+': d.plus = true; break;
        case '.': d.dot = true; break;
        case 'l': d.bytes = d.bytes == sizeof(int) ? sizeof(long) : sizeof(long long); break;
        case 'h': d.bytes = d.bytes == sizeof(int) ? sizeof(short) : sizeof(char); break;
        case 'z':
        case 't': d.bytes = sizeof(size_t); break;
        case 'j': d.bytes = sizeof(intmax_t); break;
        // A negative argument becomes 0; it does not turn the field to the left.
        case '*': number = std::clamp<long>(va_arg(args.list, int), 0, widest); break;
        default:
            // The closing zero of the format ends the loop here too, so nothing is read beyond it.
            if (*fmt < '0' || *fmt > '9') return d;
            // Only a 0 before the width is a flag: in "%010d" the first sets zeros and the second
            // belongs to the 10.
            if (*fmt == '0' && d.width == 0 && !d.dot) d.zeros = true;
            number = std::min(number * 10 + (*fmt - '0'), widest);
        }
    }
}

// One that is smaller than an int was passed as an int.
long long next_signed(arguments& args, const directive& d) {
    if (d.bytes > int{sizeof(int)}) return va_arg(args.list, long long);
    const int value = va_arg(args.list, int);
    // Cutting the value down keeps its low bytes: 300 under "%hhd" gives 44.
    return d.bytes == sizeof(short) ? short(value) : d.bytes == sizeof(char) ? static_cast<signed char>(value) : value;
}

unsigned long long next_unsigned(arguments& args, const directive& d) {
    if (d.bytes > int{sizeof(int)}) return va_arg(args.list, unsigned long long);
    const unsigned value = va_arg(args.list, unsigned);
    return d.bytes == sizeof(short)  ? static_cast<unsigned short>(value)
           : d.bytes == sizeof(char) ? static_cast<unsigned char>(value)
                                     : value;
}

struct number {
    unsigned long long magnitude;
    int base = 10;
    bool negative = false;
    bool capitals = false;
};

void fmtnum(output& out, const directive& d, number value) {
    char buffer[24];  // 64 bits in octal are 22 digits
    char* end = std::to_chars(buffer, std::end(buffer), value.magnitude, value.base).ptr;
    if (value.capitals) std::transform(buffer, end, buffer, [](char c) { return c >= 'a' ? c - 'a' + 'A' : c; });

    // Negative when there are more digits than the width asks for; fill then writes nothing.
    long fill = d.width - (end - buffer);
    if (!d.left && !d.zeros) out.fill(' ', fill);
    if (value.negative) out.put('-');
    // The sign stands before the zeros and takes one place of the width: -42 under "%05d" has a
    // fill of 3, writes two zeros and gives "-0042".
    if (!d.left && d.zeros) out.fill('0', fill - value.negative);
    out.put({buffer, end});
    if (d.left) out.fill(' ', fill);
}

void fmtsigned(output& out, const directive& d, long long value) {
    // Negating as unsigned also works for the lowest long long, whose magnitude no long long can
    // hold.
    unsigned long long bits = value;
    fmtnum(out, d, {.magnitude = value < 0 ? 0 - bits : bits, .negative = value < 0});
}

void fmtstr(output& out, const directive& d, const char* text) {
    if (!text) text = "<NULL>";
    long precision = d.dot ? d.precision : widest;
    // Reads no further than the larger of width and precision, so a text without a closing zero
    // must have at least that many bytes. "%.3s" of "abcdef" stops after "abc".
    long length = strnlen(text, std::max(d.width, precision));
    long fill = std::clamp(d.width - length, 0L, precision);
    if (!d.left) out.fill(' ', fill);
    out.put({text, text + std::min(length, d.left ? precision : precision - fill)});
    if (d.left) out.fill(' ', fill);
}

// The directive is put together anew, so that no "ll" or "*" in it makes the platform read another argument.
void fmtflt(output& out, const directive& d, char conversion, double value) {
    // The longest is "%-+0*.*f", eight characters and the closing zero.
    char format[12];
    output directive_text{format, sizeof format - 1};
    directive_text.put('%');
    if (d.left) directive_text.put('-');
    if (d.plus) directive_text.put('+');
    if (d.zeros) directive_text.put('0');
    directive_text.put("*.*");
    directive_text.put(conversion);
    format[directive_text.length] = 0;

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    // Once the output is full this points at the byte kept for the closing zero and allows a size
    // of 1, so only that zero is written. A precision of -1 counts as none given.
    int length = std::snprintf(out.dst + out.room - out.left(), out.left() + 1, format, int(d.width),
                               d.dot ? int(d.precision) : -1, value);
#pragma GCC diagnostic pop
    // snprintf returns the length it wanted, so what did not fit is counted as well; its negative
    // error value adds nothing.
    out.length += std::max(length, 0);
}

// Writes the directive that begins at `percent` and returns where plain text goes on.
const char* convert(output& out, const char* percent, arguments& args) {
    const char* fmt = percent + 1;
    const directive d = read_directive(fmt, args);
    switch (*fmt) {
    // Returns the closing zero itself, not the place after it, so that the loop in pf_format ends
    // there.
    case '\0': out.put("**end of format**"); return fmt;
    case '%': out.put('%'); break;
    case 'c': out.put(char(va_arg(args.list, int))); break;
    case 's': fmtstr(out, d, va_arg(args.list, const char*)); break;
    case 'd':
    case 'D':
    case 'i': fmtsigned(out, d, next_signed(args, d)); break;
    case 'u':
    case 'U': fmtnum(out, d, {next_unsigned(args, d)}); break;
    case 'o':
    case 'O': fmtnum(out, d, {next_unsigned(args, d), 8}); break;
    case 'x':
    case 'X': fmtnum(out, d, {.magnitude = next_unsigned(args, d), .base = 16, .capitals = *fmt == 'X'}); break;
    case 'p':
    case 'P': fmtnum(out, d, {reinterpret_cast<uintptr_t>(va_arg(args.list, void*)), 16}); break;
    case 'e':
    case 'E':
    case 'f':
    case 'F':
    case 'g':
    case 'G':
        // The argument is taken before the length is tested, so that a directive too long to be
        // printed does not shift the later ones.
        if (double value = va_arg(args.list, double); fmt - percent < longest_float_directive)
            fmtflt(out, d, *fmt, value);
        break;
    // An unknown character takes no argument of its own. "%n" ends here too, so no directive
    // stores anything through an argument.
    default: out.put("???????");
    }
    return fmt + 1;
}

}  // namespace

// Needs room + 1 bytes at dst. The result may exceed room, which tells the caller that the text
// was cut.
size_t pf_format(char* dst, size_t room, const char* fmt, va_list args) {
    output out{dst, room};
    arguments rest;
    // convert moves through this copy, so the caller's list stays where it was.
    va_copy(rest.list, args);
    while (*fmt) {
        const char* percent = *fmt == '%' ? fmt : strchrnul(fmt, '%');
        out.put({fmt, percent});
        fmt = *percent ? convert(out, percent, rest) : percent;
    }
    va_end(rest.list);
    dst[std::min(out.length, room)] = 0;
    return out.length;
}

int pf_vsnprintf(char* dst, size_t size, const char* fmt, va_list args) {
    size_t room = size > 0 ? size - 1 : 0;
    size_t wanted = pf_format(dst, room, fmt, args);
    dst[room] = 0;
    // Unlike snprintf it returns what was stored, not what was wanted: 12 characters into a size
    // of 8 give 7.
    return int(std::min(wanted, room));
}

int pf_snprintf(char* dst, size_t size, const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, pf_vsnprintf(dst, size, fmt, args));
}
