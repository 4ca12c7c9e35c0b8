// lib_sink.h: two places for the output of code that prints through a function it is given (templates, MIME parts):
// a file, and a text in memory. Each has one target at a time.
#pragma once

#include <string>
#include <string_view>

class mfile;

// The file stays the caller's, who sets null before it goes and learns from mem_fclose whether all was written.
// Without a file nothing is written.
void lib_set_ffprint_file(mfile* file);
void lib_ffprint(std::string_view text);
[[gnu::format(printf, 1, 2)]] void lib_ffprintf(const char* fmt, ...);

// Creating drops what was collected before; the size is only the room to begin with.
void lib_print_fn_bf_create();
void lib_print_fn_bf_create_size(size_t size);
void lib_print_fn(std::string_view text);
[[gnu::format(printf, 1, 2)]] void lib_printf_fn(const char* fmt, ...);
const std::string& lib_print_fn_bf();  // all that was printed
void lib_print_fn_bf_free();
