#include "base/stored_file.h"

#include <unistd.h>

#include <tuple>
#include <utility>

namespace {

// An inode is soon used again, but not with the same time.
auto identity(const struct stat& file) {
    return std::tuple(file.st_dev, file.st_ino, file.st_size, file.st_mtim.tv_sec, file.st_mtim.tv_nsec);
}

}  // namespace

stored_file::stored_file(std::string path) : path_(std::move(path)) {
    if (stat(path_.c_str(), &seen_) != 0) path_.clear();
}

bool stored_file::link_to(const std::string& path) const {
    struct stat now;
    return !path_.empty() && stat(path_.c_str(), &now) == 0 && identity(now) == identity(seen_) &&
           link(path_.c_str(), path.c_str()) == 0;
}
