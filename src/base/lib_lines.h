// lib_lines.h: lines and values out of small text files, on the disk or in memory (mfile.h). Lines have any length.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/emsg.h"
#include "base/mfile.h"

// The next line; nothing at the end of the file.
std::optional<std::string> lib_next_line(mfile& file);  // without the CRs and LF at its end
std::optional<std::string> fgets_line(mfile& file);     // up to its first CR or LF
bool lib_next_line_bf(mfile& file, std::string& line);  // lib_next_line into a text that the caller reuses

// The value in the first line "name value" with that name in any case: from one blank after the name to the next tab
// or the line end. Lines that begin with "#" are comments. Empty without such a line or without the file.
std::string lib_value_find(const std::string& path, std::string_view name);

bool file_show(const std::string& path, print_fn print);  // between a head and a foot line; false when it is missing
