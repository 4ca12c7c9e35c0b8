// unpile.h: piles, our own simple archives (layout in docs/formats.md). The distribution brings its data sets in
// them, and the desktop client gets its sounds so.
#pragma once

#include <span>
#include <string>

struct pile_entry {
    std::string path;  // of the file to store
    std::string name;  // under which it is stored: a relative path without blanks
};

// Replaces the pile; false when it cannot be written. Files that are empty or cannot be read are left out.
[[nodiscard]] bool pile_files(const std::string& pile_path, std::span<const pile_entry> entries);
[[nodiscard]] bool pile(const std::string& pile_path, const std::string& pattern);  // the matches, by their base names

// False, with the reason on the console, when the pile is damaged or one of its files could not be written.
// Nothing is ever written outside the destination.
bool unpile3(const std::string& pile_path, const std::string& destination, bool overwrite);
bool unpile2(const std::string& pile_path, const std::string& destination, bool also_original);  // in Original/ too
bool unpile(const std::string& pile_path, const std::string& destination);                       // with Original/
inline constexpr auto& unpile_binary = unpile;
