/*
 * Passes items and removals from one program to another through files that are appended to and
 * then renamed. Items are added to add.tmp as records with a length, and the hand-over renames
 * that to add.fts if the name is free. The reader walks through such a file record by record and
 * knows the offset behind the last whole one, which serves both for cutting off a broken tail and
 * for going on from a stored position.
 */
#include "fts/fts_queue.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/bytes.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/safe.h"

namespace {

// Group, number and length of the text, 4 bytes each.
constexpr size_t record_head_bytes = 12;
// Must be more than the longest record, 12 + 100,000 bytes, since one read has to bring in a whole
// one.
constexpr size_t read_piece_bytes = 256 * 1024;

// Never replaces a file: the other program may be reading it. A kill in between leaves one file under both names, whose
// lines are then worked twice, which both queues bear.
bool safe_rename(const std::string& from, const std::string& to) {
    // link fails when the new name exists, where rename would replace it. That case is normal, as
    // the other side has not finished yet, and so is not logged.
    if (link(from.c_str(), to.c_str()) == 0) return unlink(from.c_str()) == 0;
    if (errno != EEXIST) emsg("fts_rename(%s,%s) failed (%s)\n", from.c_str(), to.c_str(), strerror(errno));
    return false;
}

// Whatever followed half a record would be lost with it.
bool open_queue(const fts_options& options, fts_queue& queue) {
    disk_file file(fts_dir(options, "add.tmp"), open_for::creating);
    queue.size = file.size();
    if (queue.size < 0) return false;
    if (!queue.checked && queue.size > 0) {
        fts_queue_reader records(file.path(), 0);
        while (records.next()) {
        }
        // A failed read also ends the loop, so it is ruled out before cutting; otherwise good
        // records would go.
        if (!records || (records.offset() < queue.size && !file.truncate(records.offset()))) return false;
        queue.size = records.offset();
    }
    queue.checked = true;
    queue.file = std::move(file);
    return true;
}

}  // namespace

bool fts_add_queue(const fts_options& options, fts_queue& queue, const fts_queue_record& record) {
    const std::string_view text = record.text.substr(0, fts_queue_text_max);
    // Only the upper bound is checked, because the commands are queued with group -1.
    if (text.empty() || record.gid >= options.max_groups || (!queue.file && !open_queue(options, queue))) return false;
    std::string bytes;
    bytes.reserve(record_head_bytes + text.size());
    for (const int number : {record.gid, record.number, int(text.size())}) append_be32(bytes, number);
    bytes += text;
    if (!queue.file.write_at(queue.size, bytes, queue.size)) return false;
    // Moves on only after a complete write, so the next record goes over whatever a failed one
    // left.
    queue.size += std::ssize(bytes);
    return true;
}

bool fts_add_queue_do(const fts_options& options, fts_queue& queue) {
    // The file is let go even if the rename then fails; the next record opens add.tmp again and is
    // appended.
    queue.file = {};
    const std::string path = fts_dir(options, "add.tmp");
    return lib_exists(path) && safe_rename(path, fts_dir(options, "add.fts"));
}

bool fts_log_removal(const fts_options& options, int gid, int number) {
    return file_append(fts_dir(options, "expire.new"), str_format("%d %d\n", gid, number));
}

bool fts_hand_over_removals(const fts_options& options) {
    const std::string log = fts_dir(options, "expire.new"), handed_over = fts_dir(options, "expire.del");
    if (lib_disk_file_size(log) == 0) return false;
    if (safe_rename(log, handed_over)) return true;
    pmsg("%s has not been processed by fts yet\n", handed_over.c_str());
    return false;
}

void fts_del_all_files(const fts_options& options) {
    for (const char* name : {"add.fts", "upto.fts", "add.tmp", "point_n.fts", "groups_n.fts", "words_n.fts",
                             "words.fts", "groups.fts", "point.fts", "pointx.fts", "expire.del", "expire.do",
                             "flush.do", "switch.fts", "hash1.fts", "hash2.fts", "expire.new"})
        unlink(fts_dir(options, name).c_str());
}

fts_queue_reader::fts_queue_reader(const std::string& path, int64_t offset)
    : file_(path, open_for::reading), buffer_offset_(offset) {}

// Makes `bytes` bytes available from the current position, reading a new piece from there if the
// buffer holds too few. That overwrites the buffer, and with it the text of the record given
// before. False at the end of the file too, which leaves failed_ unset.
bool fts_queue_reader::have(size_t bytes) {
    if (buffer_.size() - taken_ >= bytes) return true;
    // offset() depends on taken_, so this comes before the reset.
    buffer_offset_ = offset();
    taken_ = 0;
    buffer_.resize(read_piece_bytes);
    const std::optional<size_t> got = file_.read_some(buffer_offset_, buffer_.data(), buffer_.size());
    buffer_.resize(got.value_or(0));
    failed_ = !got;
    return buffer_.size() >= bytes;
}

std::optional<fts_queue_record> fts_queue_reader::next() {
    if (!have(record_head_bytes)) return {};
    const size_t length = std::clamp<int32_t>(int32_t(get_be32(&buffer_[taken_ + 8])), 0, fts_queue_text_max);
    // Nothing is taken from a bad or incomplete record, so offset() stays at its beginning. `head`
    // is set only after this, as have() may refill the buffer.
    if (length == 0 || !have(record_head_bytes + length)) return {};
    const char* head = &buffer_[taken_];
    taken_ += record_head_bytes + length;
    return fts_queue_record{int32_t(get_be32(head)), int32_t(get_be32(head + 4)), {head + record_head_bytes, length}};
}

// A missing or negative number means starting from the beginning.
int64_t fts_get_queue_upto(const fts_options& options) {
    line_reader lines(fts_dir(options, "upto.fts"));
    return std::max<int64_t>(str_to_int64(lines.next().value_or("")), 0);
}

bool fts_set_queue_upto(const fts_options& options, int64_t offset) {
    const std::string path = fts_dir(options, "upto.fts");
    if (offset > 0) return file_replace(path, std::to_string(offset));
    // A file that was not there is as good as one removed.
    return unlink(path.c_str()) == 0 || errno == ENOENT;
}
