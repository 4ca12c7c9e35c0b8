/*
 * Keeps messages in files of 500 ids each, where an index of fixed size in front tells which are
 * live, their state and where their records begin. An open bucket has its index in memory, so the
 * disk is read for records alone. Appending writes the record and then its index line; reading
 * takes the text from the record and lays the state of the index over it. The walks first ask the
 * remembered states whether a bucket holds anything wanted, so every change of an index line must
 * make those states be forgotten.
 */
#include "messages/umsg_bucket.h"

#include <algorithm>
#include <cerrno>
#include <unordered_map>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"

namespace {

constexpr size_t max_open_buckets = 32;  // each takes a descriptor that a connection could have
constexpr int ids_per_directory = 50'000, directories = 100;
constexpr size_t first_read_bytes = 1024;  // holds most records whole

// ---- The index

constexpr std::string_view empty_head = "01\r\n000\r\n";
// Its 32 characters and the line end make the 34 of line_bytes. An offset of 0 marks the id as
// never used, since no record can lie within the index.
constexpr std::string_view free_line = "0000000000|0000000000|0000000000\r\n";
constexpr int live_at = 0, attachments_at = 1, read_at = 2, marked_at = 3, trash_at = 4, replied_at = 5;

struct digits {
    int at, width;
};
// Positions count from the start of the head or of the line. The count, for example, stands at 4
// because the version's two digits and a line end come before it.
constexpr digits version_digits{0, 2}, count_digits{4, 3};                                            // in the head
constexpr digits folder_digits{7, 2}, type_digits{9, 1}, time_digits{11, 10}, offset_digits{22, 10};  // in a line

// Stops at the first character that is no digit, so a damaged field gives the number before it, or
// 0.
int64_t get(const char* text, digits field) {
    int64_t value = 0;
    for (int i = field.at; i < field.at + field.width && ascii_isdigit(text[i]); i++)
        value = value * 10 + text[i] - '0';
    return value;
}

// Fills the field from its right end with leading zeros. A negative value is stored as 0, and one
// that is too long loses its first digits: 1234 in three places becomes 234.
void put(char* text, digits field, int64_t value) {
    uint64_t rest = std::max<int64_t>(value, 0);
    for (int i = field.at + field.width - 1; i >= field.at; i--, rest /= 10)
        text[i] = static_cast<char>('0' + rest % 10);
}

// Begins with a free line, which brings the separators and the line end; the fields then overwrite
// the digits between them.
void put_line(char* line, const umsg_slot& slot) {
    free_line.copy(line, free_line.size());
    put(line, {live_at, 1}, slot.live);
    // Ten attachments still take one character: '0' + 10 is ':', which slot() turns back into 10.
    // With put() it would become 0.
    line[attachments_at] = static_cast<char>('0' + slot.num_attachments);
    put(line, {read_at, 1}, slot.read);
    put(line, {marked_at, 1}, slot.marked);
    put(line, {trash_at, 1}, slot.trash);
    put(line, {replied_at, 1}, slot.replied);
    put(line, folder_digits, slot.folder_num);
    put(line, type_digits, static_cast<int>(slot.type));
    put(line, time_digits, slot.time);
    put(line, offset_digits, slot.offset);
}

// Id 1234 is number 234 in its bucket, so its line begins at 9 + 234 * 34 = 7965.
int line_offset(int mid) {
    return umsg_bucket::head_bytes + mid % bucket_slots * umsg_bucket::line_bytes;
}

std::string empty_front() {
    std::string front(empty_head);
    for (int i = 0; i < bucket_slots; i++) front += free_line;
    return front;
}

// ---- What is kept in memory

struct open_bucket {
    int uid, first_mid;
    bucket_ptr bucket;
};
std::vector<open_bucket> open_buckets;  // the last used last

// The different states that occur in a bucket, by user and first id: few, so that a list passes a bucket in no time.
std::unordered_map<int, std::unordered_map<int, std::vector<umsg_state>>> known_states;

auto find_open(int uid, int mid) {
    return std::ranges::find_if(open_buckets, [uid, first_mid = bucket_first_mid(mid)](const open_bucket& open) {
        return open.uid == uid && open.first_mid == first_mid;
    });
}

// The front of the list is the one used longest ago. Dropping it here does not destroy a bucket
// that a caller still holds, as the pointer is shared.
bucket_ptr keep_open(int uid, bucket_ptr bucket) {
    if (open_buckets.size() >= max_open_buckets) open_buckets.erase(open_buckets.begin());
    open_buckets.push_back({uid, bucket->first_mid(), bucket});
    return bucket;
}

void close_bucket(int uid, int mid) {
    if (const auto open = find_open(uid, mid); open != open_buckets.end()) open_buckets.erase(open);
}

// The list does not say how many messages are in each state, so after a change nobody can tell
// whether the old state still occurs. It is therefore dropped and made anew by the next walk.
void forget_states(int uid, int mid) {
    if (auto user = known_states.find(uid); user != known_states.end()) user->second.erase(bucket_first_mid(mid));
}

std::vector<umsg_state> states_in(const umsg_bucket& bucket) {
    std::vector<umsg_state> states;
    for (int mid = bucket.first_mid(); mid <= bucket.last_mid(); mid++) {
        if (!bucket.is_live(mid)) continue;
        const umsg_state state = bucket.state(mid);
        if (std::ranges::find(states, state) == states.end()) states.push_back(state);
    }
    return states;
}

// The directories are used in a circle: id 1234567 lies in m24, and id 5000000 is in m0 again. The
// files there do not collide, as their names have the full first id.
std::string umsg_dir(int uid, int mid) {
    return file_user_dir(uid) + "/m" + std::to_string(mid / ids_per_directory % directories);
}

std::string bucket_path(int uid, int mid, const char* extension) {
    return umsg_dir(uid, mid) + "/m" + std::to_string(bucket_first_mid(mid)) + extension;
}

bool has_bucket(int mid) {
    return mid >= 0 && mid <= umsg_highest_mid;
}

// A bucket that does not exist is remembered as one without states, so that later walks do not
// look for it on the disk. One that exists but cannot be opened is not remembered, and is tried
// again the next time.
bucket_ptr open_if_it_holds(int uid, int mid, const state_test& wanted) {
    auto& of_user = known_states[uid];
    auto states = of_user.find(bucket_first_mid(mid));
    if (states == of_user.end()) {
        const bucket_ptr bucket = umsg_bucket_open(uid, mid);
        if (!bucket && umsg_bucket_exists(uid, mid)) return nullptr;
        states = of_user.emplace(bucket_first_mid(mid), bucket ? states_in(*bucket) : std::vector<umsg_state>()).first;
    }
    return std::ranges::any_of(states->second, std::cref(wanted)) ? umsg_bucket_open(uid, mid) : nullptr;
}

int walk(int uid, int lowest, int highest, int step, const state_test& wanted, const slot_visitor& visit,
         const turn& time) {
    lowest = std::max(lowest, 1);
    highest = std::min(highest, umsg_highest_mid);
    const auto within = [&](int mid) { return mid >= lowest && mid <= highest; };
    // 0 can mean that nothing is left, because the lowest id of a walk is at least 1.
    const auto go_on_with = [&](int mid) { return within(mid) ? mid : 0; };
    for (int mid = step > 0 ? lowest : highest; within(mid);) {
        // Going down from 1234, the bucket begins at 1000 and the next id to look at is 999; going
        // up it is 1500.
        const int next_bucket = bucket_first_mid(mid) + (step > 0 ? bucket_slots : -1);
        const bucket_ptr bucket = open_if_it_holds(uid, mid, wanted);
        for (; bucket && mid != next_bucket && within(mid); mid += step) {
            // The remembered states only say that some message in the bucket fits, so each one is
            // tested again.
            if (!bucket->is_live(mid) || !wanted(bucket->state(mid))) continue;
            if (!visit(*bucket, mid)) return 0;
            if (time.is_over()) return go_on_with(mid + step);
        }
        mid = next_bucket;
        // The time is looked at after a visit or a whole bucket, so even a turn that is over at
        // once gets further, and repeated calls come to an end.
        if (time.is_over()) return go_on_with(mid);
    }
    return 0;
}

}  // namespace

umsg_bucket::umsg_bucket(int uid, int first_mid, disk_file file)
    : uid_(uid), first_mid_(first_mid), file_(std::move(file)) {}

// Counts the live messages from the index lines and does not rely on the count in the head, which
// mend() can then correct. The sum starts from the 0 of a new object, so this is to be called
// once.
bool umsg_bucket::load() {
    size_ = file_.size();
    if (size_ < records_at || !file_.read_at(0, front_.data(), records_at)) return false;
    if (get(front_.data(), version_digits) <= 0) {
        emsg("The message file {%s} is damaged\n", file_.path().c_str());
        return false;
    }
    for (int mid = first_mid(); mid <= last_mid(); mid++) live_count_ += is_live(mid);
    return true;
}

// The front is 9 + 500 * 34 = 17009 bytes long, and that is also where the first record will
// begin.
bool umsg_bucket::start() {
    static const std::string empty = empty_front();
    size_ = static_cast<int64_t>(empty.copy(front_.data(), records_at));
    return file_.write_at(0, empty, 0);
}

const char* umsg_bucket::line(int mid) const {
    return &front_[line_offset(mid)];
}

bool umsg_bucket::is_live(int mid) const {
    return line(mid)[live_at] == '1';
}

umsg_state umsg_bucket::state(int mid) const {
    const char* text = line(mid);
    return {.type = static_cast<umsg_type>(get(text, type_digits)),
            .folder_num = static_cast<int>(get(text, folder_digits)),
            .read = text[read_at] == '1',
            .marked = text[marked_at] == '1',
            .trash = text[trash_at] == '1',
            .replied = text[replied_at] == '1'};
}

umsg_slot umsg_bucket::slot(int mid) const {
    const char* text = line(mid);
    return {state(mid), is_live(mid), std::clamp<int>(text[attachments_at] - '0', 0, umsg_max_attachments),
            get(text, time_digits), get(text, offset_digits)};
}

// With its line end, if the file has one.
std::optional<std::string> umsg_bucket::record_at(int64_t offset) const {
    // An offset behind the end, as a damaged index line may have, gives nothing; it also keeps the
    // subtraction below from going under 0.
    if (offset >= size_) return std::nullopt;
    const size_t left = size_ - offset;
    // Each round reads again from the same offset, with eight times the length: a record of 3000
    // bytes is found with the second read, of up to 8192. Without a line end the rest of the file
    // is the record.
    for (size_t count = first_read_bytes;; count *= 8) {
        std::optional<std::string> text = file_.read_at(offset, std::min(count, left));
        if (!text) return text;
        const size_t end = text->find('\n');
        if (end != std::string::npos) text->resize(end + 1);
        if (end != std::string::npos || count >= left) return text;
    }
}

std::optional<umsg> umsg_bucket::read(int mid) const {
    const umsg_slot index = slot(mid);
    std::optional<umsg> message;
    // The first line is the one, unless a crash left only the beginning of the index line.
    for (int64_t offset = std::max<int64_t>(index.offset, records_at); index.live && !message;) {
        const std::optional<std::string> record = record_at(offset);
        if (!record) break;
        // A line of another message gives nothing, and the loop goes on behind it until the file
        // ends.
        message = umsg_decode_want(*record, mid);
        offset += std::ssize(*record);
    }
    if (!message) return message;

    message->type = index.type;
    message->folder_num = index.folder_num;
    // In the broadcast store this field of the record is the kind of broadcast, which the one
    // digit for read or unread must not replace.
    if (uid_ != broadcast_store_uid) message->read = index.read;
    message->marked = index.marked;
    message->trash = index.trash;
    message->replied = index.replied;
    // The index has one time for several uses. For a sent message it equals the send time at
    // first; when it differs later, it is the time of the trash.
    if (index.type != umsg_type::sent)
        message->arrival_time = index.time;
    else if (message->send_time == 0)
        message->send_time = index.time;
    else if (index.time != message->send_time)
        message->trash_time = index.time;
    return message;
}

// A kill between the two writes leaves a record that no index line names, which does no harm: what is live is only what
// the index says, and the next record goes behind it.
bool umsg_bucket::append(const umsg& m) {
    // The record goes to the end of the file, so the present size is its offset. The caller must
    // have seen that the id is not live, as its index line is overwritten.
    const umsg_slot index = {{m.type, m.folder_num, m.read != 0, m.marked, m.trash, m.replied},
                             true,
                             static_cast<int>(m.attachments.size()),
                             m.type == umsg_type::sent ? m.send_time : m.arrival_time,
                             size_};
    const std::string record = umsg_encode(m) + "\r\n";
    if (!file_.write_at(size_, record, size_)) return false;
    size_ += std::ssize(record);
    if (set_slot(m.mid, index)) return true;
    // The index line was refused, so the record is cut off again. If that fails too, size_ still
    // counts it, and the next record goes behind it.
    if (file_.truncate(index.offset)) size_ = index.offset;
    return false;
}

// When the count changes too, one write takes both and what lies between them: that is cheaper than two.
bool umsg_bucket::set_slot(int mid, const umsg_slot& slot) {
    const umsg_slot before = this->slot(mid);
    const auto put_in_front = [&](const umsg_slot& value) {
        // This must come before the line is overwritten, because is_live() reads the old state
        // from it. A deletion adds 0 - 1; putting the old slot back after a failed write adds the
        // 1 again.
        live_count_ += value.live - is_live(mid);
        put(front_.data(), count_digits, live_count_);
        put_line(&front_[line_offset(mid)], value);
    };
    put_in_front(slot);
    forget_states(uid_, mid);
    // A new flag writes the 34 bytes of its line. Deleting id 1234 writes from the count at 4 to
    // the end of its line at 7999.
    if (write_front(slot.live == before.live ? line_offset(mid) : count_digits.at, line_offset(mid) + line_bytes))
        return true;
    put_in_front(before);
    return false;
}

bool umsg_bucket::write_front(int from, int to) {
    return file_.write_at(from, {&front_[from], static_cast<size_t>(to - from)}, size_);
}

void umsg_bucket::mend() {
    if (get(front_.data(), count_digits) != live_count_) {
        put(front_.data(), count_digits, live_count_);
        (void)write_front(0, head_bytes);  // we go by the index lines anyway
    }
    // Deleted messages count here too, as their lines keep the offset. Nothing before the last
    // record that the index names needs to be looked at.
    int64_t last_offset = records_at;
    for (int mid = first_mid(); mid <= last_mid(); mid++) last_offset = std::max(last_offset, slot(mid).offset);
    const std::optional<std::string> tail = file_.read_up_to(last_offset);
    const size_t last_end = tail ? tail->rfind('\n') : std::string::npos;
    // A tail that ends with a line end is whole. One without any line end is left alone, as there
    // is no place known to be good at which to cut.
    if (last_end == std::string::npos || last_end + 1 == tail->size()) return;
    // With the last record at 17009 and the last line end 299 bytes into the tail, the file is cut
    // to 17309.
    const int64_t whole = last_offset + static_cast<int64_t>(last_end) + 1;
    if (file_.truncate(whole)) size_ = whole;
}

// Builds the new file in memory and puts it in place of the old one in one step. The lines of
// deleted messages become free lines, so their ids look as if they were never used.
std::optional<int64_t> umsg_bucket::rewrite(const std::function<void(umsg&)>& edit) {
    std::string content = empty_front();
    put(content.data(), count_digits, live_count_);
    for (int mid = first_mid(); mid <= last_mid(); mid++) {
        umsg_slot index = slot(mid);
        if (!index.live) continue;
        std::optional<umsg> message = read(mid);
        // Going on would lose this message for good. The size that is returned is the old one, so
        // for the caller nothing has changed.
        if (!message) {
            emsg("Message %d cannot be read, so {%s} is left as it is\n", mid, file_.path().c_str());
            return size_;
        }
        edit(*message);
        index.offset = std::ssize(content);
        // The line is made from the old index, so what `edit` changes of the state, such as the
        // folder, reaches the record but not the index, and read() goes by the index.
        put_line(&content[line_offset(mid)], index);
        content += umsg_encode(*message) + "\r\n";
    }
    if (!file_replace(file_.path(), content, {.temp_path = bucket_path(uid_, first_mid_, ".tmp")})) return std::nullopt;
    // The open bucket has the old file and the old offsets, so the next user must open it anew.
    // The remembered states still hold, because no state in the index was changed.
    close_bucket(uid_, first_mid_);
    return std::ssize(content);
}

std::string file_msg_dat(int uid, int mid) {
    return bucket_path(uid, mid, ".dat");
}

// The first attachment has no number and the second has 2: for id 1234 they are att1234.dat and
// att1234-2.dat, both in att1000.
std::string file_user_attachment_name(int uid, int mid, int n) {
    std::string path = str_format("%s/att%d/att%d", umsg_dir(uid, mid).c_str(), bucket_first_mid(mid), mid);
    if (n > 0) str_appendf(path, "-%d", n + 1);
    return path + ".dat";
}

std::vector<int> umsg_buckets_on_disk(int uid) {
    std::vector<int> firsts;
    if (!lib_is_dir(file_user_dir(uid))) return firsts;
    for (const std::string& directory : wild_find_dir(file_user_file(uid, "m*")).names)
        for (const std::string& path : wild_find(directory + "/m*.dat").names) {
            const int mid = str_to_int(lib_file_name(path).substr(1));
            // Making the path again from the id leaves out files whose number is not the first of
            // a bucket, such as m1234.dat, and those that lie in the wrong directory.
            if (has_bucket(mid) && path == file_msg_dat(uid, mid)) firsts.push_back(mid);
        }
    // The directories do not follow the ids, as m0 has both the lowest ones and those from 5000000
    // on.
    std::ranges::sort(firsts);
    return firsts;
}

// A file that ends within its index holds no message: it is what a crash leaves of a bucket that was being started.
bool umsg_bucket_exists(int uid, int mid) {
    return lib_disk_file_size(file_msg_dat(uid, mid)) >= umsg_bucket::records_at;
}

bucket_ptr umsg_bucket_open(int uid, int mid) {
    if (!has_bucket(mid)) return nullptr;
    if (const auto open = find_open(uid, mid); open != open_buckets.end()) {
        // Moves the bucket to the end of the list, so that the ones in use are the last to be
        // dropped.
        std::rotate(open, open + 1, open_buckets.end());
        return open_buckets.back().bucket;
    }
    disk_file file(file_msg_dat(uid, mid), open_for::updating);
    if (!file && errno != ENOENT) file = disk_file(file_msg_dat(uid, mid), open_for::reading);  // a read-only disk
    if (!file) return nullptr;
    auto bucket = std::make_shared<umsg_bucket>(uid, bucket_first_mid(mid), std::move(file));
    // A file that does not load is not kept open, so each later call tries it again.
    return bucket->load() ? keep_open(uid, bucket) : nullptr;
}

bucket_ptr umsg_bucket_create(int uid, int mid) {
    if (!has_bucket(mid)) return nullptr;
    const std::string path = file_msg_dat(uid, mid);
    if (!lib_is_dir(umsg_dir(uid, mid))) lib_mkdir(path);
    disk_file file(path, open_for::creating);
    // A file with a whole index is a bucket already and must not be written over. A shorter one is
    // what a crash left, and is started again.
    if (const int64_t size = file.size(); size < 0 || size >= umsg_bucket::records_at) return nullptr;
    auto bucket = std::make_shared<umsg_bucket>(uid, bucket_first_mid(mid), std::move(file));
    if (bucket->start()) return keep_open(uid, bucket);
    mem_remove(path);
    return nullptr;
}

// The bucket must leave the memory too, or the next open would find it there and go on with a file
// that is gone.
bool umsg_bucket_remove(int uid, int mid) {
    close_bucket(uid, mid);
    forget_states(uid, mid);
    return mem_remove(file_msg_dat(uid, mid));
}

int umsg_walk_up(int uid, int lowest_mid, int highest_mid, const state_test& wanted, const slot_visitor& visit,
                 const turn& time) {
    return walk(uid, lowest_mid, highest_mid, 1, wanted, visit, time);
}

int umsg_walk_down(int uid, int lowest_mid, int highest_mid, const state_test& wanted, const slot_visitor& visit,
                   const turn& time) {
    return walk(uid, lowest_mid, highest_mid, -1, wanted, visit, time);
}

// The remembered states stay, as they describe the files and not the open buckets. A bucket that a
// caller still holds is closed when he lets go of it.
void umsg_buckets_close() {
    open_buckets.clear();
}

// Here the states go as well, so the next walk reads this user's indexes from the disk again.
void umsg_buckets_forget(int uid) {
    std::erase_if(open_buckets, [&](const open_bucket& open) { return open.uid == uid; });
    known_states.erase(uid);
}
