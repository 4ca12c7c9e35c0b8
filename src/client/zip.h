// zip.h: adds files to a ZIP archive, in place. The members that it has are neither read nor changed: the new ones go
// where its directory began, and a new directory behind them. No encryption, and nothing beyond 4 GB or 65,535 members.
#pragma once

#include <optional>
#include <span>
#include <string>

struct zip_source {
    std::string name;                  // in the archive; a "/" at its end for a directory
    std::string path;                  // the file, of at most 100 MB
    std::optional<std::string> bytes;  // or else the content itself
};

enum class zip_result {
    wrong_kind = -1,  // a directory under the name of a file, or the reverse
    ok = 0,
    cut_short = 2,
    invalid = 3,
    too_big = 6,
    read_failed = 11,
    cannot_open = 13,
    write_failed = 14,
    source_missing = 18,
};

// A missing archive is made. A name that it has already and a file that cannot be opened are left out, with an error
// in the log, and are no failure. After a failure, which is logged too, the archive is as it was. But a kill leaves one
// without a directory, so it should be a copy that nobody uses yet.
[[nodiscard]] zip_result zip_add(const std::string& archive, std::span<const zip_source> sources);
