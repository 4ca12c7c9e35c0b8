// install_changes.h: a report of what differs between two directories of text files, line by line: for "-changes",
// and for an upgrade, so that a site can carry its own edits over to the new pages.
#pragma once

#include <string>

struct change_tuning {
    int look_ahead = 0;   // how many lines ahead two files are searched for where they agree again; 0: 200
    int match_lines = 0;  // how many equal lines in a row that takes; 0: 2
};

// Each side is a directory, or a pattern. False when the report cannot be written.
bool check_dir_changes(const std::string& old_side, const std::string& new_side, const std::string& report_path,
                       change_tuning tuning = {}, bool verbose = false);
