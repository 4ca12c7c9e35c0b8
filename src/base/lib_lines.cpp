/*
 * Reads small text files line by line through mem_getline and strips the line ends. lib_next_line
 * and fgets_line both build on lib_next_line_bf; lib_value_find stops at the first line whose name
 * fits.
 */
#include "base/lib_lines.h"

#include "base/lib_text.h"
#include "base/safe_file.h"

std::optional<std::string> lib_next_line(mfile& file) {
    std::string line;
    if (!lib_next_line_bf(file, line)) return std::nullopt;
    return line;
}

std::optional<std::string> fgets_line(mfile& file) {
    std::optional<std::string> line = lib_next_line(file);
    // A CR inside the line ends it here, and what follows is dropped: "a", CR, "b" gives "a".
    if (line) line->resize(lib_first_pos_in(*line, "\r"));
    return line;
}

bool lib_next_line_bf(mfile& file, std::string& line) {
    if (!mem_getline(file, line)) return false;
    line.resize(str_trim_right(line, "\r\n").size());
    return true;
}

std::string lib_value_find(const std::string& path, std::string_view name) {
    for (line_reader lines(path); const auto line = lines.next();) {
        std::string_view rest = *line;
        text_piece word = token_next(rest, white_space);
        // The value is cut by other separators than the name, so blanks inside it survive.
        if (word && !word->starts_with('#') && equal_nocase(*word, name))
            return std::string(token_next(rest, "\t\r\n").value_or(""));
    }
    return "";
}

bool file_show(const std::string& path, print_fn print) {
    mfile file = mem_fopen(path, "r");
    if (!file) {
        print("Could not show {%s}\n", path.c_str());
        return false;
    }
    print("Contents of file {%s}:\n", path.c_str());
    for (std::string line; mem_getline(file, line);) print("%s", line.c_str());
    print("[End of file {%s}]\n", path.c_str());
    return true;
}
