#include "base/lib_sink.h"

#include "base/mfile.h"
#include "base/safe.h"

namespace {

constexpr size_t usual_start_size = 1000;

mfile* sink_file = nullptr;
std::string collected;

}  // namespace

void lib_set_ffprint_file(mfile* file) {
    sink_file = file;
}

void lib_ffprint(std::string_view text) {
    if (sink_file) mem_fputs(text, *sink_file);
}

void lib_ffprintf(const char* fmt, ...) {
    if (!sink_file) return;
    va_list args;
    va_start(args, fmt);
    mem_vfprintf(*sink_file, fmt, args);
    va_end(args);
}

void lib_print_fn_bf_create() {
    lib_print_fn_bf_create_size(usual_start_size);
}

void lib_print_fn_bf_create_size(size_t size) {
    lib_print_fn_bf_free();
    collected.reserve(size);
}

void lib_print_fn(std::string_view text) {
    collected += text;
}

void lib_printf_fn(const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    str_vappendf(collected, fmt, args);
    va_end(args);
}

const std::string& lib_print_fn_bf() {
    return collected;
}

void lib_print_fn_bf_free() {
    collected.clear();
    collected.shrink_to_fit();
}
