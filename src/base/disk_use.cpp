#include "base/disk_use.h"

#include <sys/stat.h>
#include <sys/statvfs.h>

#include "base/lib_path.h"

int64_t disk_use(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? disk_use_of(status.st_size) : 0;
}

int64_t disk_free_inodes() {
    struct statvfs disk;
    if (statvfs(file_root("").c_str(), &disk) != 0 || disk.f_files == 0) return INT64_MAX;
    return static_cast<int64_t>(std::min<uint64_t>(disk.f_ffree, INT64_MAX));
}
