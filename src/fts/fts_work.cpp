#include "fts/fts_work.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "fts/fts_expire.h"
#include "fts/fts_queue.h"

namespace {

constexpr time_t step_interval_s = 5;
constexpr time_t check_interval_s = 120;    // of the need to write the hash files, also when flush.do asks for it
constexpr time_t index_write_wait_s = 600;  // unless the index has doubled
constexpr time_t expiry_retry_s = 600;

constexpr std::string_view rewritten_note = "Time to switch to new versions of fts files due to expire\n";

void write_index_and_tell(fts_work& work, std::string_view note) {
    if (!fts_index_write(work.index)) return;
    work.need_index_write = false;
    work.last_index_write = time_now();
    work.lasti = work.index.total_items;
    if (file_replace(fts_dir(work.index.options, "switch.fts"), note)) pmsg("FTS: Switch scheduled\n");
}

void fts_add_check_flush(fts_work& work, bool force) {
    const time_t now = time_now();
    if (!work.need_index_write || (!force && now - work.last_check <= check_interval_s)) return;
    work.last_check = now;
    const int total = work.index.total_items, added = total - work.lasti;
    if (force || added > work.lasti || now - work.last_index_write > index_write_wait_s)
        write_index_and_tell(work, str_format("Time to switch to pickup new items %d new of %d \n", added, total));
}

void expire(fts_work& work) {
    pmsg("Starting FTS expire job\n");
    if (!fts_expire(work.index, work.is_exit)) {
        work.last_failed_expiry = time_now();
        return;
    }
    write_index_and_tell(work, rewritten_note);
    pmsg("Expire completed\n");
}

bool is_command(const fts_queue_record& record, const fts_queue_record& command) {
    return record.gid == command.gid && record.number == command.number;
}

// The file, or the place reached in it, is given up only when its postings are written: items that come again after a
// kill do no harm, but nobody would miss those that never come.
void fts_add_queue_process(fts_work& work) {
    fts_index& index = work.index;
    const std::string path = fts_dir(index.options, "add.fts");
    if (!lib_exists(path)) return;
    fts_queue_reader records(path, fts_get_queue_upto(index.options));
    if (records.offset() > 0) tmsg("continuing from %lld\n", static_cast<long long>(records.offset()));

    bool write_at_end = false;
    while (!index.failed) {
        if (work.is_exit()) {
            pmsg("aborting now\n");
            if (fts_cache_write(index)) fts_set_queue_upto(index.options, records.offset());
            return;
        }
        const std::optional<fts_queue_record> record = records.next();
        if (!record) break;
        if (is_command(*record, fts_expire_command)) {
            expire(work);
        } else if (is_command(*record, fts_write_index_command)) {
            write_at_end = true;
        } else {
            fts_add3(index, record->gid, record->number, record->text);
            work.need_index_write = true;
        }
    }
    // The place goes before the file, or the next file's items up to there would be passed over.
    if (!fts_cache_write(index) || !fts_set_queue_upto(index.options, records ? 0 : records.offset()) || !records)
        return;
    if (unlink(path.c_str()) != 0) {
        emsg("Could not remove (%s) %s\n", path.c_str(), strerror(errno));
        index.failed = true;  // or it would be added again and again
    }
    fts_add_check_flush(work, write_at_end);
}

void answer_flush_request(fts_work& work) {
    const std::string path = fts_dir(work.index.options, "flush.do");
    if (!lib_exists(path)) return;
    if (unlink(path.c_str()) != 0) emsg("Could not remove (%s) %s\n", path.c_str(), strerror(errno));
    if (const time_t since_s = time_now() - work.last_flush_do; since_s <= check_interval_s) {
        imsg("Not flusing as did it %d seconds ago\n", int(since_s));
        return;
    }
    imsg("Found %s so flushing index\n", path.c_str());
    work.last_flush_do = time_now();
    write_index_and_tell(work, rewritten_note);
}

}  // namespace

fts_work fts_main_init(const std::string& data_dir, const fts_lookup& lookup, std::function<bool()> is_exit) {
    const std::string dir = data_dir + "/fts";
    imsg("Initializing FTS system {%s}\n", dir.c_str());
    lib_mkdir_real(dir);
    const fts_options options = fts_read_ini(dir, lookup);
    const bool files_agree = fts_finish_switch(options);
    fts_work work{fts_index_open(options), std::move(is_exit)};
    work.index.failed |= !files_agree;
    work.need_index_write = !fts_hash_files_current(work.index);
    return work;
}

void fts_background(fts_work& work) {
    const time_t now = time_now();
    if (now >= work.last_step && now - work.last_step < step_interval_s) return;
    work.last_step = now;
    fts_step(work);
}

void fts_step(fts_work& work) {
    // Where the clock was set back, what was done since counts as done now, or it would not be done again for long.
    for (time_t* done : {&work.last_check, &work.last_index_write, &work.last_flush_do, &work.last_failed_expiry})
        *done = std::min(*done, time_now());
    fts_add_queue_process(work);
    if (work.index.failed || work.is_exit()) return;
    fts_add_check_flush(work, false);
    answer_flush_request(work);
    if (time_now() - work.last_failed_expiry > expiry_retry_s && fts_expire_waiting(work.index.options)) expire(work);
}

void fts_main_free(fts_work& work) {
    fts_add_check_flush(work, true);
}
