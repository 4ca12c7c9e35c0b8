/*
 * Opens a file for sending, hands it out in pieces and works out its checksum. sent_file_open
 * looks the file up in a table by its identity, so that downloads of the same content share one
 * open file and, as a rule, one checksum. Each sent_file keeps its own position, which
 * sent_file_next moves on.
 */
#include "web/sent_file.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <map>
#include <tuple>

#include "base/lib_file.h"
#include "core/encrypt_lib.h"

namespace {

constexpr int64_t piece_bytes = 65536;
constexpr size_t most_known = 1000;
constexpr int settled_s = 2;  // what was written later may change again without a new time

struct known_file {
    std::weak_ptr<const disk_file> open;
    int64_t summed_from = -1;
    int32_t checksum = 0;
};

// By device, inode, time of the last change, and size: a file that has changed is another one.
using content = std::tuple<dev_t, ino_t, time_t, long, off_t>;
std::map<content, known_file> known_files;

std::optional<int32_t> sum_up(sent_file rest) {
    uint32_t sum = 0;
    while (rest.from < rest.to) {
        const std::optional<std::string> piece = sent_file_next(rest);
        if (!piece) return std::nullopt;
        // Unsigned, because the sum may wrap around, which is undefined for a signed number.
        sum += static_cast<uint32_t>(lib_checksum2(*piece));
    }
    return static_cast<int32_t>(sum);
}

}  // namespace

std::optional<sent_file> sent_file_open(const std::string& path, bool strip_signature) {
    auto file = std::make_shared<const disk_file>(path, open_for::reading);
    struct stat status;
    if (!*file || fstat(file->fd(), &status) != 0) return std::nullopt;
    if (!S_ISREG(status.st_mode)) {
        errno = EISDIR;
        return std::nullopt;
    }

    // Files being sent stay open, since their sent_file holds them; only sharing and checksums are
    // lost. This must precede the next lines, which keep a reference into the table.
    if (known_files.size() >= most_known) known_files.clear();
    const timespec& changed = status.st_mtim;
    known_file& known = known_files[{status.st_dev, status.st_ino, changed.tv_sec, changed.tv_nsec, status.st_size}];
    if (auto open = known.open.lock()) file = std::move(open);
    known.open = file;

    sent_file result{.file = file, .to = status.st_size};
    if (strip_signature) {
        // A copy reads the first piece, because reading moves `from`.
        sent_file start = result;
        result.from = static_cast<int64_t>(encrypt_lib_extract_signature(sent_file_next(start).value_or("")));
    }
    if (known.summed_from != result.from) {
        const std::optional<int32_t> checksum = sum_up(result);
        if (!checksum) return std::nullopt;
        known.checksum = *checksum;
        // For a file changed at second 100, a sum made at 102 is not kept, so the next opening
        // sums again; one made at 103 is.
        known.summed_from = time(nullptr) > changed.tv_sec + settled_s ? result.from : -1;
    }
    result.checksum = known.checksum;
    return result;
}

std::optional<std::string> sent_file_next(sent_file& file) {
    std::optional<std::string> piece =
        file.file->read_at(file.from, static_cast<size_t>(std::min(piece_bytes, file.to - file.from)));
    if (piece) file.from += static_cast<int64_t>(piece->size());
    return piece;
}
