#include "hosts/must_tell.h"

#include <unistd.h>

#include <algorithm>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/dir.h"
#include "base/disk_use.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/chan_share.h"
#include "core/kalto_alert.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"

namespace {

constexpr int file_version = 100;
constexpr mode_t file_mode = 0600;  // private messages wait here
constexpr time_t longest_wait_s = 30 * 24 * 60 * 60;
constexpr int64_t small_file_bytes = 16 << 10;
constexpr time_t longest_breaking_off_s = 60 * 60;
constexpr time_t rest_s = 60;
constexpr int last_request_id = 99'999'999;
constexpr int first_reused_request_id = 1'000'000;

// One of a command's files, by the number under which its bytes are stored.
struct file_ref {
    int number = 0;
    std::string name, content_type;
};

// Who has caused a command: an address, for accounts cost nothing. Null for timed work, and for what was there at the
// start.
using tell_sender = std::shared_ptr<chan_caller>;

struct tell_entry {
    time_t queued = 0;
    std::string command;
    std::string data;
    std::vector<file_ref> files = {};
    tell_sender sender = {};
};

// What one or more of a queue's commands bring.
struct queued_file {
    int uses = 0;
    size_t bytes = 0;
    tell_sender sender;  // of the first of them
};

struct tell_queue {
    std::deque<tell_entry> entries;          // oldest first; only the first is ever sent
    size_t bytes = 0;                        // of them, by counted_bytes
    std::map<tell_sender, size_t> bytes_of;  // the same for each sender
    std::map<int, queued_file> files;        // by number
    int request_id = 0;                      // of the request in flight, or 0
    time_t failed = 0;                       // when it was last tried in vain; 0 once there is an answer
    time_t rests_until = 0;                  // after a command that was not answered
    bool leaves_files = false;               // the first one's, which the other server cannot take
    time_t broken_off = 0;                   // when it first hung up on them

    bool changed = true;      // the file does not hold these entries; else:
    int64_t first_line = 0;   // where the first of them begins
    int64_t file_length = 0;  // where the last one ends
};

std::map<int, tell_queue> queues;
int current_request_id = 1;

// ---- The room in a queue. Each sender gets a part of what the others leave, so there is always some for the next.

constexpr size_t command_parts = 2, file_parts = 4;

// A short command counts for more than its data, so the queue is full with max_entries of them.
size_t counted_bytes(const tell_entry& entry) {
    return std::max(entry.data.size(), hosts_must_tell_max_bytes / hosts_must_tell_max_entries);
}

size_t brought_by(const tell_queue& queue, const tell_sender& sender) {
    const auto his = queue.bytes_of.find(sender);
    return his == queue.bytes_of.end() ? 0 : his->second;
}

void add_entry(tell_queue& queue, tell_entry entry) {
    queue.bytes += counted_bytes(entry);
    queue.bytes_of[entry.sender] += counted_bytes(entry);
    queue.entries.push_back(std::move(entry));
}

void take_off(tell_queue& queue, const tell_entry& entry) {
    queue.bytes -= counted_bytes(entry);
    const auto his = queue.bytes_of.find(entry.sender);
    if ((his->second -= counted_bytes(entry)) == 0) queue.bytes_of.erase(his);
}

// What no address has caused may take all that is left.
bool has_room(const tell_queue& queue, const tell_entry& entry) {
    const size_t his = brought_by(queue, entry.sender), others = queue.bytes - his;
    return others + (entry.sender ? command_parts : 1) * (his + counted_bytes(entry)) <= hosts_must_tell_max_bytes;
}

bool has_room_for_file(const tell_queue& queue, const tell_sender& sender, size_t bytes) {
    size_t his = brought_by(queue, sender), others = queue.bytes - his;
    for (const auto& [number, file] : queue.files) (file.sender == sender ? his : others) += file.bytes;
    // Where larger messages are allowed, there is room for one of them too.
    const size_t room = std::max(hosts_must_tell_max_bytes, file_parts * chan_max_in_bytes());
    return others + file_parts * (his + bytes) <= room;
}

// ---- The files of commands

constexpr int compared_files = 2 * 10;  // the latest: a message for many members brings the same ones again and again

constexpr size_t piece_bytes = 64 << 10;

std::map<int, int> file_uses;  // by number: how many commands bring it
int last_file = 0;

std::string stored_file(int number) {
    return file_work(str_format("host_file_%d.dat", number));
}

// In pieces, for a file may be large, and new memory for all of it takes longer than reading it.
bool is_stored(int number, std::string_view data) {
    const disk_file file(stored_file(number), open_for::reading);
    if (!file || file.size() != std::ssize(data)) return false;
    std::string piece(piece_bytes, '\0');
    for (size_t done = 0; done < data.size(); done += piece.size()) {
        piece.resize(std::min(piece.size(), data.size() - done));
        if (!file.read_at(done, piece.data(), piece.size()) || !data.substr(done).starts_with(piece)) return false;
    }
    return true;
}

// The number under which the bytes are stored, or 0.
int find_stored(std::string_view data) {
    int compared = 0;
    for (auto each = file_uses.rbegin(); each != file_uses.rend() && compared < compared_files; ++each, ++compared)
        if (is_stored(each->first, data)) return each->first;
    return 0;
}

// The number under which the bytes are now stored; 0 when the disk refuses.
int store_file(std::string_view data) {
    if (!kalto_disk_space_ok_to_add(std::ssize(data)) ||
        !file_replace(stored_file(last_file + 1), data, {.mode = file_mode}))
        return 0;
    return ++last_file;
}

void count_file(tell_queue& queue, const tell_sender& sender, int number, size_t bytes) {
    file_uses[number]++;
    queued_file& file = queue.files[number];
    if (file.uses++ > 0) return;
    file.bytes = static_cast<size_t>(disk_use_of(static_cast<int64_t>(bytes)));
    file.sender = sender;
}

void drop_files(tell_queue& queue, tell_entry& entry) {
    for (const file_ref& each : std::exchange(entry.files, {})) {
        if (const auto his = queue.files.find(each.number); --his->second.uses == 0) queue.files.erase(his);
        const auto used = file_uses.find(each.number);
        if (used == file_uses.end() || --used->second > 0) continue;
        file_uses.erase(used);
        unlink(stored_file(each.number).c_str());
    }
}

// False when the disk refuses one. One that finds no room in the queue is named to the receiver instead.
bool store_files(tell_queue& queue, tell_entry& entry, const std::vector<told_file>& files) {
    std::vector<std::string> left_out;
    for (const told_file& each : files) {
        int number = find_stored(each.data);
        if (!queue.files.contains(number) && !has_room_for_file(queue, entry.sender, each.data.size())) {
            left_out.emplace_back(each.name);
            continue;
        }
        if (number == 0) number = store_file(each.data);
        if (number == 0) {
            drop_files(queue, entry);
            return false;
        }
        count_file(queue, entry.sender, number, each.data.size());
        entry.files.push_back({number, std::string(each.name), std::string(each.content_type)});
    }
    if (!left_out.empty()) entry.data = must_tell_upper.without_files(entry.data, left_out);
    return true;
}

// Nothing when one of them is gone.
std::optional<std::vector<std::string>> read_files(const tell_entry& entry) {
    std::vector<std::string> files;
    for (const file_ref& each : entry.files) {
        std::optional<std::string> data = lib_file_read2(stored_file(each.number), false);
        if (!data) return std::nullopt;
        files.push_back(std::move(*data));
    }
    return files;
}

std::string data_without_files(const tell_entry& entry) {
    std::vector<std::string> names;
    for (const file_ref& each : entry.files) names.push_back(each.name);
    return must_tell_upper.without_files(entry.data, names);
}

// A kill may leave one that no command brings. A server that is not in the hosts table now may still have a queue.
void find_stored_files() {
    for (const std::string& path : wild_find(file_work("host_file_*.dat")).names) {
        const int number = str_to_int(str_trim_left(lib_file_name(path), "host_file_"));
        last_file = std::max(last_file, number);
        if (!file_uses.contains(number) && lib_file_time(path) < hosts_must_tell_expire_time()) unlink(path.c_str());
    }
}

// ---- The file

std::string queue_file(int hid, const char* ending = "dat") {
    return file_work(str_format("host_tell_%d.%s", hid, ending));
}

std::string entry_to_line(const tell_entry& entry) {
    std::string line =
        std::to_string(entry.queued) + ":" + lib_string_encode(entry.command) + ":" + lib_string_encode(entry.data);
    for (const file_ref& each : entry.files)
        line += ":" + std::to_string(each.number) + "|" + lib_string_encode(each.name) + "|" +
                lib_string_encode(each.content_type);
    return line + "\n";
}

tell_entry entry_from_line(std::string_view line) {
    const text_halves time = str_cut(line, ':');
    const text_halves command = str_cut(time.after, ':');
    text_halves data = str_cut(command.after, ':');
    tell_entry entry{str_to_int64(time.before), lib_string_decode(command.before), lib_string_decode(data.before)};
    while (data.found) {
        data = str_cut(data.after, ':');
        std::vector<std::string> fields = lib_fields_decode(data.before, '|');
        fields.resize(3);
        entry.files.push_back({str_to_int(fields[0]), fields[1], fields[2]});
    }
    return entry;
}

bool write_whole_file(int hid, tell_queue& queue) {
    queue.changed = true;
    if (queue.entries.empty()) {
        unlink(queue_file(hid, "old").c_str());
        unlink(queue_file(hid).c_str());
        return true;
    }
    file_replacement file(queue_file(hid), {.mode = file_mode, .temp_path = queue_file(hid, "new")});
    file.write(str_format("%d\n", file_version));
    queue.first_line = file.size();
    for (const tell_entry& entry : queue.entries) file.write(entry_to_line(entry));
    queue.file_length = file.size();
    queue.changed = !file.commit();
    return !queue.changed;
}

bool write_last_entry(int hid, tell_queue& queue) {
    if (queue.changed) return write_whole_file(hid, queue);
    const std::string line = entry_to_line(queue.entries.back());
    disk_file file(queue_file(hid), open_for::updating);
    if (!file) return write_whole_file(hid, queue);
    if (!file.write_at(queue.file_length, line) || !file.close()) return false;
    queue.file_length += std::ssize(line);
    return true;
}

// Writing a long queue anew after each answer would take time by the square of its length. So the time in the first
// line is overwritten with zeros, which makes it an expired entry, until half of the file is such lines.
bool strike_out_first_entry(int hid, tell_queue& queue) {
    const std::string line = entry_to_line(queue.entries.front());
    const int64_t next_line = queue.first_line + std::ssize(line);
    if (queue.changed || queue.file_length <= small_file_bytes || next_line > queue.file_length / 2) return false;
    disk_file file(queue_file(hid), open_for::updating);
    if (!file || !file.write_at(queue.first_line, std::string(line.find(':'), '0')) || !file.close()) return false;
    queue.first_line = next_line;
    return true;
}

void remove_first_entry(int hid, tell_queue& queue) {
    const bool struck_out = strike_out_first_entry(hid, queue);
    tell_entry gone = std::move(queue.entries.front());
    take_off(queue, gone);
    queue.entries.pop_front();
    queue.request_id = 0;
    queue.leaves_files = false;
    queue.broken_off = 0;
    if (!struck_out) write_whole_file(hid, queue);
    drop_files(queue, gone);  // last, since a kill before that brings the command back
}

void add_loaded_entry(tell_queue& queue, tell_entry entry) {
    for (const file_ref& each : entry.files) {
        count_file(queue, entry.sender, each.number, lib_file_size(stored_file(each.number)));
        last_file = std::max(last_file, each.number);  // even if it is gone: it must not become somebody else's
    }
    add_entry(queue, std::move(entry));
}

tell_queue hosts_must_tell_init_host(int hid) {
    tell_queue queue;
    line_reader lines(queue_file(hid));
    if (!lines.is_open()) lines = line_reader(queue_file(hid, "old"));
    const auto head = lines.next();
    if (!head) return queue;
    if (const int version = str_to_int(*head); version != file_version) {
        imsg("Wrong fie version (%d!=%d)\n", version, file_version);
        return queue;
    }
    while (const auto line = lines.next()) {
        tell_entry entry = entry_from_line(*line);
        // Nobody was told that half a line was queued.
        if (entry.command.empty() || !lines.line_complete()) continue;
        if (entry.queued >= hosts_must_tell_expire_time())
            add_loaded_entry(queue, std::move(entry));
        else
            dmsg("Expiring on load host_tell (%d,%s)\n", hid, entry.command.c_str());
    }
    if (!lines.failed()) write_whole_file(hid, queue);
    return queue;
}

// A server may enter the hosts table after the start, with a file from before it.
tell_queue& queue_of(int hid) {
    const auto found = queues.find(hid);
    return found != queues.end() ? found->second : queues[hid] = hosts_must_tell_init_host(hid);
}

// ---- Sending

void host_must_tell_callback(const web_result& result);
void ask_whether_busy(int hid, tell_queue& queue);

int next_request_id() {
    if (++current_request_id > last_request_id) current_request_id = first_reused_request_id;
    return current_request_id;
}

tell_queue* queue_waiting_for(const web_result& result) {
    const auto found = queues.find(result.arg);
    return found != queues.end() && found->second.request_id == result.request_id ? &found->second : nullptr;
}

void hosts_must_tell_process(int hid, tell_queue& queue) {
    while (!queue.entries.empty() && queue.entries.front().queued < hosts_must_tell_expire_time()) {
        wmsg("Expiring host_tell entry (%d,%s)", hid, queue.entries.front().command.c_str());
        remove_first_entry(hid, queue);
    }
    if (queue.entries.empty() || queue.request_id != 0 || time_now() < queue.rests_until) return;
    // Each of a message's many copies sets off a try, and files take time to read.
    if (!queue.entries.front().files.empty() && queue.failed == time_now()) return;

    // First, for a failure may be told before the call returns. It must leave the entry there, whose data are in use.
    queue.request_id = next_request_id();
    const tell_entry& entry = queue.entries.front();
    const std::optional<std::vector<std::string>> bytes = queue.leaves_files ? std::nullopt : read_files(entry);
    std::vector<told_file> files;
    for (size_t n = 0; bytes && n < bytes->size(); n++)
        files.push_back({entry.files[n].name, entry.files[n].content_type, (*bytes)[n]});
    if (!files.empty())
        must_tell_upper.send(queue.request_id, hid, entry.data, files, host_must_tell_callback);
    else
        hosts_request(queue.request_id, hid, hid, entry.command, bytes ? entry.data : data_without_files(entry),
                      host_must_tell_callback);
}

void host_must_tell_callback(const web_result& result) {
    dmsg("host_must_tell_callback(%d,%d,%d,%s)\n", result.request_id, result.ok, result.final,
         std::string(result.text).c_str());
    const int hid = result.arg;
    tell_queue* waiting = queue_waiting_for(result);
    if (!waiting) return;
    tell_queue& queue = *waiting;
    queue.request_id = 0;
    if (!result.ok) queue.failed = time_now();
    if (result.timed_out && result.reached) queue.rests_until = time_now() + rest_s;
    const bool has_files = !queue.entries.front().files.empty() && !queue.leaves_files;
    const bool is_page = result.ok && !hosts_is_answer(result.text);
    if (result.ok && !is_page) queue.failed = 0;
    if (is_page && has_files) return ask_whether_busy(hid, queue);
    // Some servers hang up on what is too large for them.
    const bool is_broken_off = !result.ok && result.reached && has_files;
    if (is_broken_off && queue.broken_off == 0) queue.broken_off = time_now();
    const bool is_hopeless = is_broken_off && time_now() - queue.broken_off > longest_breaking_off_s;
    if ((!result.ok && !is_hopeless) || is_page) return;
    if (has_files && (is_hopeless || str_to_int(result.text) <= 0))
        queue.leaves_files = true;
    else
        remove_first_entry(hid, queue);
    hosts_must_tell_process(hid, queue);
}

// A server that answers a short question is not too busy: then the files were too large for it.
void ask_whether_busy(int hid, tell_queue& queue) {
    queue.request_id = next_request_id();
    hosts_request(queue.request_id, hid, hid, "get_uname", "", [](const web_result& result) {
        tell_queue* asked = queue_waiting_for(result);
        if (!asked) return;
        asked->request_id = 0;
        if (!result.ok || !hosts_is_answer(result.text)) return;
        asked->leaves_files = true;
        hosts_must_tell_process(result.arg, *asked);
    });
}

}  // namespace

bool hosts_must_tell(int hid, std::string_view command, std::string_view data, const std::vector<told_file>& files) {
    tmsg("hosts_must_tell(%d,%s)\n", hid, std::string(command).c_str());
    if (hid == host_id() || !hosts_exists(hid)) {
        imsg("No other server has the host id %d; %s is not queued\n", hid, std::string(command).c_str());
        return false;
    }
    tell_queue& queue = queue_of(hid);
    tell_entry entry{
        .queued = time_now(), .command = std::string(command), .data = std::string(data), .sender = chan_payer()};
    if (!has_room(queue, entry)) {
        wmsg("Too many pending remote host commands for host %d; %s is dropped", hid, std::string(command).c_str());
        return false;
    }
    if (!store_files(queue, entry, files)) return false;
    add_entry(queue, std::move(entry));
    if (!write_last_entry(hid, queue)) {
        take_off(queue, queue.entries.back());
        drop_files(queue, queue.entries.back());
        queue.entries.pop_back();
        return false;
    }
    hosts_must_tell_process(hid, queue);
    return true;
}

void hosts_must_tell_unanswered(int hid) {
    if (hosts_exists(hid)) queue_of(hid).failed = time_now();
}

bool hosts_must_tell_is_stuck(int hid) {
    const auto found = queues.find(hid);
    return found != queues.end() && !found->second.entries.empty() && found->second.failed != 0;
}

void hosts_must_tell_init() {
    queues.clear();
    file_uses.clear();
    current_request_id = 1;
    for (const hosts& host : hosts_list()) queue_of(host.hid);
    find_stored_files();
}

void hosts_must_tell_retry() {
    hosts_must_tell_save();
    hosts_must_tell_debug();
    for (auto& [hid, queue] : queues) hosts_must_tell_process(hid, queue);
}

void hosts_must_tell_save() {
    for (auto& [hid, queue] : queues)
        if (queue.changed && !queue.entries.empty()) write_whole_file(hid, queue);
}

void hosts_must_tell_free() {
    hosts_must_tell_save();
    queues.clear();
}

void hosts_must_tell_debug() {
    if (!log_debug()) return;
    dmsg("hosts_must_tell_debug():\n");
    for (const auto& [hid, queue] : queues) {
        if (queue.entries.empty()) continue;
        dmsg("Host Must Tell %d (%d) (%d):\n", hid, queue.changed, queue.request_id);
        for (const tell_entry& entry : queue.entries)
            dmsg("cmd=[%s] data=[%d bytes] time=%lld\n", entry.command.c_str(), int(entry.data.size()),
                 static_cast<long long>(entry.queued));
    }
}

time_t hosts_must_tell_expire_time() {
    return time_now() - longest_wait_s;
}
