// sfx.h: makes a Windows program of a ZIP archive: a stub, a block of settings, and the archive.
// Run, the stub (stub/stub.c) unpacks the archive, runs a command there and clears up.
#pragma once

#include <optional>
#include <string>

constexpr size_t sfx_icon_bytes = 2238;  // an icon file with one picture of 32 by 32 pixels in 256 colours

struct sfx_options {
    std::string folder;               // below the user's temporary one
    std::string name;                 // the title of the stub's messages
    std::string exec;                 // none of the three may hold a line end
    std::optional<std::string> stub;  // in place of ours
    std::optional<std::string> icon;  // takes the place of ours in the stub, if that is there
    bool window = false;              // for the stub to show its progress in; ours has none
};

// False, with an error in the log; a file that was at `output` is then as it was.
[[nodiscard]] bool zip_make_sfx2(const std::string& output, const std::string& archive, const sfx_options& options);
