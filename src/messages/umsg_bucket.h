// umsg_bucket.h: the files of a message store, each for 500 ids: a fixed index, then the records (docs/formats.md).
// For the store's own files only; it knows nothing of summaries.
//
// Owns a few open buckets with their indexes in memory, so that storing a message costs two writes and reading one
// a single read. Every write goes to the file at once, the record before the index line that points to it.
#pragma once

#include <array>
#include <functional>
#include <memory>

#include "base/safe_file.h"
#include "messages/umsg.h"
#include "web/turns.h"

constexpr int bucket_slots = 500;

constexpr int bucket_first_mid(int mid) {
    return mid / bucket_slots * bucket_slots;
}

constexpr int umsg_highest_mid = bucket_first_mid(INT32_MAX) - 1;  // so that no step to the next bucket overflows

// What lists select by and summaries count.
struct umsg_state {
    umsg_type type = umsg_type::received;
    int folder_num = 0;
    bool read = false, marked = false, trash = false, replied = false;

    bool operator==(const umsg_state&) const = default;
};

// One line of the index. That of a deleted message keeps all but `live`.
struct umsg_slot : umsg_state {
    bool live = false;
    int num_attachments = 0;
    time_t time = 0;
    int64_t offset = 0;  // of the record; 0 when the id was never used

    bool operator==(const umsg_slot&) const = default;
};

// Every mid that is passed to a bucket is one of its own.
class umsg_bucket {
public:
    umsg_bucket(int uid, int first_mid, disk_file file);
    [[nodiscard]] bool load();   // false for a file that is no bucket
    [[nodiscard]] bool start();  // writes the index of a new one

    int first_mid() const { return first_mid_; }
    int last_mid() const { return first_mid_ + bucket_slots - 1; }
    int live_count() const { return live_count_; }
    int64_t size() const { return size_; }

    bool is_live(int mid) const;
    umsg_state state(int mid) const;
    umsg_slot slot(int mid) const;
    std::optional<umsg> read(int mid) const;  // with the state and the time of its index line

    [[nodiscard]] bool append(const umsg& message);  // all or nothing
    [[nodiscard]] bool set_slot(int mid, const umsg_slot& slot);
    // After a crash: drops a record that was not written to its end, and corrects the count in the head.
    void mend();
    // Replaces the file by one that holds only the live messages, as `edit` leaves them. Its size; nothing on failure.
    std::optional<int64_t> rewrite(const std::function<void(umsg&)>& edit);

    static constexpr int head_bytes = 9, line_bytes = 34, records_at = head_bytes + bucket_slots * line_bytes;

private:
    const char* line(int mid) const;
    std::optional<std::string> record_at(int64_t offset) const;
    [[nodiscard]] bool write_front(int from, int to);

    int uid_, first_mid_;
    disk_file file_;
    int64_t size_ = 0;
    int live_count_ = 0;
    std::array<char, records_at> front_;  // the file up to its first record
};

// Not to be kept beyond the call that opened it: each writes its own copy of the index, so two of one file would undo
// each other's changes, and we open a second one as soon as the first is no longer among the few that stay open.
using bucket_ptr = std::shared_ptr<umsg_bucket>;

std::string file_msg_dat(int uid, int mid);
std::vector<int> umsg_buckets_on_disk(int uid);  // their first ids, ascending
bool umsg_bucket_exists(int uid, int mid);       // tells one that cannot be opened from one that is not there

// The bucket of that id. Null when there is none, or it cannot be read.
bucket_ptr umsg_bucket_open(int uid, int mid);
bucket_ptr umsg_bucket_create(int uid, int mid);  // null too when there is one
bool umsg_bucket_remove(int uid, int mid);

// Visit the messages from lowest_mid to highest_mid that are in a wanted state, until the visitor says false. He may
// change them. A bucket without any is read only the first time; after that it is passed in no time.
// When the turn is over before the walk, they give the id with which to go on; else 0.
using state_test = std::function<bool(const umsg_state&)>;
using slot_visitor = std::function<bool(umsg_bucket&, int mid)>;
int umsg_walk_up(int uid, int lowest_mid, int highest_mid, const state_test& wanted, const slot_visitor& visit,
                 const turn& time = {});
int umsg_walk_down(int uid, int lowest_mid, int highest_mid, const state_test& wanted, const slot_visitor& visit,
                   const turn& time);

constexpr bool umsg_any_state(const umsg_state&) {
    return true;
}

void umsg_buckets_close();
void umsg_buckets_forget(int uid);  // all that is in memory of his files
