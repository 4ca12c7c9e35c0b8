#include "base/dir.h"

#include <dirent.h>
#include <sys/stat.h>

#include <cstdio>

#include "base/disk_use.h"
#include "base/emsg.h"
#include "base/wild.h"

namespace {

wild_list scan(std::string_view pattern, size_t max_names, bool only_directories) {
    std::string prefix(pattern.substr(0, pattern.find_last_of("/\\") + 1)), wildcard(pattern.substr(prefix.size()));
    std::string directory = prefix.empty() ? "." : prefix == "/" ? prefix : prefix.substr(0, prefix.size() - 1);
    imsg("Scan wild dname=(%s) wild=(%s) add=(%s) dironly=%d\n", directory.c_str(), wildcard.c_str(), prefix.c_str(),
         only_directories);

    wild_list found;
    DIR* entries = opendir(directory.c_str());
    if (!entries) {
        perror("Could not read directory file");
        return found;
    }
    while (const dirent* entry = found.names.size() < max_names ? readdir(entries) : nullptr) {
        std::string_view name = entry->d_name;
        if (name == "." || name == ".." || !match_wild(wildcard, name)) continue;
        struct stat status = {};
        fstatat(dirfd(entries), entry->d_name, &status, 0);  // a dangling link is then neither file nor directory
        if (only_directories && !S_ISDIR(status.st_mode)) continue;
        if (S_ISREG(status.st_mode)) {
            found.total_bytes += status.st_size;
            found.total_use += disk_use_of(status.st_size);
        }
        found.names.push_back(prefix + entry->d_name);
    }
    closedir(entries);
    return found;
}

}  // namespace

wild_list wild_find(std::string_view pattern, size_t max_names) {
    return scan(pattern, max_names, false);
}

wild_list wild_find_dir(std::string_view pattern, size_t max_names) {
    return scan(pattern, max_names, true);
}
