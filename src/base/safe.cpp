#include "base/safe.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

std::string str_format(const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, str_vformat(fmt, args));
}

std::string str_vformat(const char* fmt, va_list args) {
    std::string text;
    str_vappendf(text, fmt, args);
    return text;
}

void str_appendf(std::string& text, const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    str_vappendf(text, fmt, args);
    va_end(args);
}

// Never formats into `text` itself: growing it would move an argument that points there.
void str_vappendf(std::string& text, const char* fmt, va_list args) {
    char usual[1024];
    size_t length = pf_format(usual, sizeof usual - 1, fmt, args);
    if (length < sizeof usual) {
        text.append(usual, length);
        return;
    }
    std::string whole(length, '\0');
    pf_format(whole.data(), length, fmt, args);
    if (text.empty())
        text = std::move(whole);
    else
        text += whole;
}

char* ncpy(char* dst, const char* src, int n) {
    if (src) return ncpy(dst, std::string_view(src, strnlen(src, std::max(n, 0))), n);
    if (dst) dst[0] = 0;
    return dst;
}

char* ncpy(char* dst, std::string_view src, int n) {
    if (!dst) return nullptr;
    size_t room = std::max(n, 0);
    size_t length = std::min(src.size(), room);
    if (length > 0) std::memmove(dst, src.data(), length);
    dst[length] = dst[room] = 0;
    return dst;
}

char* mcpy(char* dst, const char* src) {
    return ncpy(dst, src, text_buffer_size - 1);
}

char* ncpy_wide(char* dst, const char* src, int n) {
    bool cut = src && n > 0 && strnlen(src, n + 1UL) > size_t(n);
    if (!ncpy(dst, src, n) || !cut) return dst;
    int high_bytes = 0;
    while (high_bytes < n && static_cast<unsigned char>(dst[n - 1 - high_bytes]) >= 0x7F) high_bytes++;
    if (high_bytes % 2 == 1) dst[n - 1] = 0;
    return dst;
}

char* nstrcat(char* dst, const char* src, int n) {
    int length = int(std::strlen(dst));
    return length < n ? ncpy(dst + length, src, n - length) : dst + length;
}

bool lib_strncat(char* dst, const char* src, int size) {
    if (long(std::strlen(dst) + std::strlen(src)) >= size - 1L) return false;
    nstrcat(dst, src, size - 1);
    return true;
}

int nsprintf(char* dst, int n, const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, nvsprintf(dst, n, fmt, args));
}

int nvsprintf(char* dst, int n, const char* fmt, va_list args) {
    if (!dst) return 0;
    n = std::max(n, 0);
    dst[n] = 0;
    return pf_vsnprintf(dst, n, fmt, args);
}

int safe_snprintf(char* dst, size_t size, const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, pf_vsnprintf(dst, size, fmt, args));
}

int safe_vsnprintf(char* dst, size_t size, const char* fmt, va_list args) {
    return pf_vsnprintf(dst, size, fmt, args);
}

int unsafe_snprintf(char* dst, size_t size, const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, unsafe_vsnprintf(dst, size, fmt, args));
}

int unsafe_vsnprintf(char* dst, size_t size, const char* fmt, va_list args) {
    return dst ? pf_vsnprintf(dst, size, fmt, args) : 0;
}

int lprintf(char* dst, int size, const char* fmt, ...) {
    if (!dst || !fmt || size < 1) return -1;
    PF_RETURN_WITH_ARGS(fmt, pf_vsnprintf(dst, size, fmt, args));
}

int lpcat(char* dst, int size, const char* fmt, ...) {
    if (!dst || !fmt || size < 1) return -1;
    size_t length = strnlen(dst, size - 1);
    size_t room = size - 1 - length;
    if (room == 0) return 0;
    PF_RETURN_WITH_ARGS(fmt, pf_vsnprintf(dst + length, room, fmt, args));
}

char* unsafe_strcpy(char* dst, const char* src) {
    return std::strcpy(dst, src);
}

char* unsafe_strncpy(char* dst, const char* src, size_t n) {
    return std::strncpy(dst, src, n);
}

char* unsafe_strcat(char* dst, const char* src) {
    return std::strcat(dst, src);
}

int unsafe_sprintf(char* dst, const char* fmt, ...) {
    PF_RETURN_WITH_ARGS(fmt, unsafe_vsprintf(dst, fmt, args));
}

int unsafe_vsprintf(char* dst, const char* fmt, va_list args) {
    return dst ? std::vsprintf(dst, fmt, args) : 0;
}
