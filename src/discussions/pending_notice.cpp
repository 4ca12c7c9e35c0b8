#include "discussions/pending_notice.h"

#include <unistd.h>

#include "base/lib_path.h"
#include "base/safe_file.h"
#include "discussions/record_file.h"

namespace {

constexpr size_t record_size = 256;
constexpr size_t item_at = 4, served_at = 8, flags_at = 12, note_at = 16, note_max = record_size - note_at - 1;
constexpr int32_t skips_moderator_im = 1, item_waits = 2;

disk_file file;  // opened at the first notice
int64_t file_size = 0;

std::string path() {
    return file_work("notices.dat");
}

// Of a number that stands there already.
void overwrite_number(const pending_notice& notice, size_t at, int32_t number) {
    if (notice.place >= 0) (void)file.overwrite(notice.place + int64_t(at), record_head({number}));  // in the log
}

}  // namespace

void pending_notice_add(pending_notice& notice) {
    if (!file) {
        file = disk_file(path(), open_for::starting);
        file_size = 0;
    }
    std::string record(record_size, '\0');
    record_put_int(record, 0, notice.gid);
    record_put_int(record, item_at, notice.item);
    record_put_int(record, served_at, notice.served);
    record_put_int(record, flags_at,
                   (notice.skip_moderator_im ? skips_moderator_im : 0) | (notice.waits ? item_waits : 0));
    record_put_text(record, note_at, note_max, notice.note);
    notice.place = file && file.write_at(file_size, record, file_size) ? file_size : -1;
    if (notice.place >= 0) file_size += int64_t{record_size};
}

void pending_notice_served(const pending_notice& notice) {
    overwrite_number(notice, served_at, notice.served);
}

void pending_notice_done(const pending_notice& notice, bool was_last) {
    if (!was_last) return overwrite_number(notice, 0, 0);
    if (file_size > 0 && file.truncate(0)) file_size = 0;
}

std::vector<pending_notice> pending_notices_take() {
    std::vector<pending_notice> left;
    {
        const disk_file earlier(path(), open_for::reading);
        const auto take = [&](std::string_view record, int64_t) {
            const int32_t flags = record_get_int(record, flags_at);
            if (record_get_int(record, 0) > 0)
                left.push_back({record_get_int(record, 0), record_get_int(record, item_at),
                                record_get_int(record, served_at), (flags & skips_moderator_im) != 0,
                                (flags & item_waits) != 0, record_get_text(record, note_at, note_max)});
        };
        if (earlier) (void)records_read(earlier, 0, record_size, take);
    }
    unlink(path().c_str());
    return left;
}
