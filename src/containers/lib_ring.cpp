#include "containers/lib_ring.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "containers/dmalloc.h"

namespace {

template <int Slots, int Size>
struct ring {
    char slots[Slots][Size];
    int last;

    char* take() {
        last = (last + 1) % Slots;
        return slots[last];
    }
};

ring<100, text_buffer_size> small_ring;
ring<10, big_text_buffer_size> big_ring;

[[gnu::format(printf, 3, 0)]] char* format_into(char* buf, int size, const char* fmt, va_list args) {
    nvsprintf(buf, size - 1, fmt, args);
    return buf;
}

}  // namespace

char* get_tmp_bf() {
    return small_ring.take();
}

char* get_big_tmp_bf() {
    return big_ring.take();
}

const char* stringf(const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, format_into(get_tmp_bf(), text_buffer_size, fmt, args));
}

const char* big_stringf(const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, format_into(get_big_tmp_bf(), big_text_buffer_size, fmt, args));
}

const char* strtmp(std::string_view text) {
    return ncpy(get_tmp_bf(), text, text_buffer_size - 1);
}

const char* lib_tmp_copy(std::string_view text) {
    return strtmp(text);
}

const char* int_to_str(int value) {
    return int_to_str_bf(value, get_tmp_bf());
}

char* bf_stringf(char* buf, const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, format_into(buf, text_buffer_size, fmt, args));
}

char* bf_int_to_str(char* buf, int value) {
    return bf_stringf(buf, "%d", value);
}

char* itoa(int value, char* buf, int base) {
    char digits[34];  // a sign and 32 binary digits
    char* end = std::to_chars(digits, std::end(digits), value, base).ptr;
    *std::copy(digits, end, buf) = 0;
    return buf;
}

char* int_to_str_bf(int value, char* buf) {
    return itoa(value, buf, 10);
}

char* strcatf(char* dst, const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, unsafe_strcat(dst, format_into(get_tmp_bf(), text_buffer_size, fmt, args)));
}

char* strncatf(char* dst, int n, const char* fmt, ...) {
    int length = int(std::strlen(dst));
    if (length >= n) return dst;
    va_list args;
    va_start(args, fmt);
    nvsprintf(dst + length, n - length, fmt, args);
    va_end(args);
    return dst;
}

char* strncatf2(char* start, int size, char*& pos, const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    pos += nvsprintf(pos, int(start + size - pos) - 1, fmt, args);
    va_end(args);
    return start;
}

char* strncat2(char* start, int size, char*& pos, std::string_view src) {
    strncat3(start + size - 1, pos, src);
    return start;
}

char* strncat3(char* end, char*& pos, std::string_view src) {
    if (pos < end) pos += src.copy(pos, end - pos);
    *pos = 0;
    return end;
}

char* nstrdup(const char* text, int n, std::source_location where) {
    n = std::max(n, 0);
    if (strnlen(text, n + 1UL) <= size_t(n)) return d_strdup(text, where);
    return ncpy(static_cast<char*>(d_malloc(n + 1L, true, where)), text, n);
}

char* lib_strndup(const char* text, int n, std::source_location where) {
    int length = int(strnlen(text, std::max(n, 0)));
    return ncpy(static_cast<char*>(d_malloc(length + 2L, true, where)), text, length);
}

char* strdupf(const char* fmt, ...) {
    char scratch[text_buffer_size];
    PF_RETURN_WITH_ARGS(fmt, d_strdup(format_into(scratch, sizeof scratch, fmt, args)));
}
