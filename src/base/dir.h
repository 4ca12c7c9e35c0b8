// dir.h: the entries of a directory whose names match a wildcard (wild.h).
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct wild_list {
    std::vector<std::string> names;  // each with the directory of the pattern in front, in the directory's own order
    int64_t total_bytes = 0;         // of the regular files among them
    int64_t total_use = 0;           // of the same, each as disk_use counts it
};

// Only the last component of the pattern is a wildcard: "/data/sounds/*.wav". Never "." or "..".
wild_list wild_find(std::string_view pattern, size_t max_names = SIZE_MAX);
wild_list wild_find_dir(std::string_view pattern, size_t max_names = SIZE_MAX);  // only directories
