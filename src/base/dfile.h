// dfile.h: the register of open files. It knows who opened what, complains about a file that is opened twice, or
// removed or renamed while open, and lists what is left at shutdown and in a crash report. The file layer (mfile.h)
// and the indexer call it. Only the main process keeps the register.
#pragma once

#include <cstdio>
#include <source_location>
#include <string>
#include <string_view>

#include "base/emsg.h"

// As the platform's, results and errno included. Files are opened close-on-exec; my_fclose nulls the handle, and
// returns 0 when it was null already.
FILE* my_fopen(const std::string& name, const char* mode, std::source_location where = std::source_location::current());
int my_fclose(FILE*& file, std::source_location where = std::source_location::current());
int my_remove(const std::string& name, std::source_location where = std::source_location::current());
int my_rename(const std::string& from, const std::string& to,
              std::source_location where = std::source_location::current());

// Past the register and without a log line: for the logs themselves.
FILE* real_fopen(const std::string& name, const char* mode);
int real_fclose(FILE* file);

constexpr bool has_path(std::string_view name) {
    return (name.starts_with('.') || name.starts_with('/')) && name.find_first_of("/\\") != name.npos;
}
void dfile_allow_dot_dot(bool allow);  // without effect: whoever takes a name from outside checks it (outside.h)

// The reports allocate nothing, so the crash handler may call them.
void show_open_files_do(print_fn info, print_fn error, print_fn progress);
void show_open_files_do_brief(print_fn print);  // only the number
void show_open_files();                         // into the logs

int lib_handle_count();  // how many more sockets this process can open, up to 1,000; also goes to the progress log
