// fts_queue.h: the files through which the server hands work to the indexer (docs/formats.md).
//
//     items     add.tmp    -> add.fts                  every second
//     removals  expire.new -> expire.del -> expire.do  once a day
//
// The server writes only the first of each row, and hands it over only when the indexer has taken the one before. So
// neither ever waits for the other, and no lock is needed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/safe_file.h"
#include "fts/fts_options.h"

constexpr size_t fts_queue_text_max = 100'000;  // a longer text is cut

struct fts_queue_record {
    int gid, number;
    std::string_view text;  // never empty: that would end the file
};
constexpr fts_queue_record fts_write_index_command{-1, -2, "x"}, fts_expire_command{-1, -3, "x"};

// ---- The server's end

struct fts_queue {
    disk_file file;  // add.tmp, between its first record and the hand-over
    int64_t size = 0;
    bool checked = false;  // for a record that a killed server left unfinished
};

// All of the record, or nothing. An item of a group that the index cannot hold is refused.
bool fts_add_queue(const fts_options& options, fts_queue& queue, const fts_queue_record& record);
bool fts_add_queue_do(const fts_options& options, fts_queue& queue);  // true when there was something and it went

bool fts_log_removal(const fts_options& options, int gid, int number);
bool fts_hand_over_removals(const fts_options& options);  // true when there were some and they went

void fts_del_all_files(const fts_options& options);  // index and queues; no indexer may be running

// ---- The indexer's end

class fts_queue_reader {
public:
    fts_queue_reader(const std::string& path, int64_t offset);

    explicit operator bool() const { return bool(file_) && !failed_; }
    // Good until the next call. Nothing at the end, which a malformed record is too, and after a failure.
    std::optional<fts_queue_record> next();
    int64_t offset() const { return buffer_offset_ + int64_t(taken_); }  // behind the last one given

private:
    bool have(size_t bytes);

    disk_file file_;
    std::string buffer_;
    int64_t buffer_offset_;
    size_t taken_ = 0;
    bool failed_ = false;
};

// How much of add.fts is in the index; 0 is kept as no file.
int64_t fts_get_queue_upto(const fts_options& options);
bool fts_set_queue_upto(const fts_options& options, int64_t offset);
