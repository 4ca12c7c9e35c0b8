/*
 * Keeps bucket files open in a list ordered by last use, and reports to the disk-use count what
 * they grow by and what their deletion frees. Ask find before open: open does not look for an
 * existing entry, and a second one for the same bucket would keep a size of its own.
 */
#include "discussions/item_files.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/dlib.h"
#include "base/safe.h"
#include "discussions/expire.h"

namespace {

constexpr size_t max_open_files = 60;  // sockets have the descriptors from 256 on

}  // namespace

bool bucket_file::write_at(int64_t offset, std::string_view bytes) {
    if (!file.write_at(offset, bytes, size)) return false;
    // Only growth counts: at size 100, writing 30 bytes at offset 90 adds 20, and at offset 10
    // nothing.
    if (const int64_t grown = offset + std::ssize(bytes) - size; grown > 0) {
        size += grown;
        expire_addbytes(gid, grown);
    }
    return true;
}

bucket_file* bucket_files::find(int gid, int bucket) {
    const auto found =
        std::ranges::find_if(files_, [&](const bucket_file& each) { return each.gid == gid && each.bucket == bucket; });
    if (found == files_.end()) return nullptr;
    // Splicing moves the list node itself, so pointers to the entry stay good.
    files_.splice(files_.begin(), files_, found);
    return &files_.front();
}

bucket_file* bucket_files::open(int gid, int bucket, const std::string& path, bool create) {
    disk_file file(path, open_for::updating);
    if (!file && errno == ENOENT && create) {
        lib_mkdir(path);
        file = disk_file(path, open_for::creating);
    }
    const int64_t size = file.size();
    if (size < 0) {
        // Kept because the calls below may change errno, which the caller reads.
        const int reason = errno;
        item_set_err(str_format("Can't open (%s) (%s) ", path.c_str(), strerror(reason)));
        errno = reason;
        return nullptr;
    }
    if (files_.size() == max_open_files) files_.pop_back();
    files_.push_front({gid, bucket, std::move(file), size, {}});
    return &files_.front();
}

void bucket_files::close(int gid, int bucket) {
    if (find(gid, bucket)) files_.pop_front();
}

void bucket_files::remove(int gid, int bucket, const std::string& path) {
    close(gid, bucket);
    // Measured before unlink, while there is still a file to measure.
    const int64_t size = lib_disk_file_size(path);
    if (unlink(path.c_str()) == 0)
        expire_addbytes(gid, -size);
    else if (errno != ENOENT)
        emsg("Could not delete (%s) %s\n", path.c_str(), strerror(errno));
}
