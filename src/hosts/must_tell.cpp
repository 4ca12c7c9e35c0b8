#include "hosts/must_tell.h"

#include <unistd.h>

#include <deque>
#include <map>
#include <string>
#include <vector>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"

namespace {

constexpr int file_version = 100;
constexpr mode_t file_mode = 0600;  // private messages wait here
constexpr time_t longest_wait_s = 30 * 24 * 60 * 60;
constexpr int64_t small_file_bytes = 16 << 10;
constexpr int last_request_id = 99'999'999;
constexpr int first_reused_request_id = 1'000'000;

struct tell_entry {
    time_t queued = 0;
    std::string command;
    std::string data;
};

struct tell_queue {
    std::deque<tell_entry> entries;  // oldest first; only the first is ever sent
    size_t bytes = 0;                // of their data
    int request_id = 0;              // of the request in flight, or 0

    bool changed = true;      // the file does not hold these entries; else:
    int64_t first_line = 0;   // where the first of them begins
    int64_t file_length = 0;  // where the last one ends
};

std::map<int, tell_queue> queues;
int current_request_id = 1;

void add_entry(tell_queue& queue, tell_entry entry) {
    queue.bytes += entry.data.size();
    queue.entries.push_back(std::move(entry));
}

// ---- The file

std::string queue_file(int hid, const char* ending = "dat") {
    return file_work(str_format("host_tell_%d.%s", hid, ending));
}

std::string entry_to_line(const tell_entry& entry) {
    return std::to_string(entry.queued) + ":" + lib_string_encode(entry.command) + ":" + lib_string_encode(entry.data) +
           "\n";
}

tell_entry entry_from_line(std::string_view line) {
    const text_halves time = str_cut(line, ':');
    const text_halves command = str_cut(time.after, ':');
    return {str_to_int64(time.before), lib_string_decode(command.before), lib_string_decode(command.after)};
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
    queue.bytes -= queue.entries.front().data.size();
    queue.entries.pop_front();
    queue.request_id = 0;
    if (!struck_out) write_whole_file(hid, queue);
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
            add_entry(queue, std::move(entry));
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

void hosts_must_tell_process(int hid, tell_queue& queue) {
    while (!queue.entries.empty() && queue.entries.front().queued < hosts_must_tell_expire_time()) {
        wmsg("Expiring host_tell entry (%d,%s)", hid, queue.entries.front().command.c_str());
        remove_first_entry(hid, queue);
    }
    if (queue.entries.empty() || queue.request_id != 0) return;

    if (++current_request_id > last_request_id) current_request_id = first_reused_request_id;
    queue.request_id = current_request_id;  // first, for a failure is told before the call returns
    const tell_entry& entry = queue.entries.front();
    hosts_request(queue.request_id, hid, hid, entry.command, entry.data, host_must_tell_callback);
}

void host_must_tell_callback(const web_result& result) {
    dmsg("host_must_tell_callback(%d,%d,%d,%s)\n", result.request_id, result.ok, result.final,
         std::string(result.text).c_str());
    const int hid = result.arg;
    const auto found = queues.find(hid);
    if (found == queues.end() || found->second.request_id != result.request_id) return;
    tell_queue& queue = found->second;
    queue.request_id = 0;
    if (!result.ok) return;
    remove_first_entry(hid, queue);
    hosts_must_tell_process(hid, queue);
}

}  // namespace

bool hosts_must_tell(int hid, std::string_view command, std::string_view data) {
    tmsg("hosts_must_tell(%d,%s)\n", hid, std::string(command).c_str());
    if (hid == host_id() || !hosts_exists(hid)) {
        imsg("No other server has the host id %d; %s is not queued\n", hid, std::string(command).c_str());
        return false;
    }
    tell_queue& queue = queue_of(hid);
    if (queue.entries.size() >= hosts_must_tell_max_entries || queue.bytes + data.size() > hosts_must_tell_max_bytes) {
        wmsg("Too many pending remote host commands for host %d; %s is dropped", hid, std::string(command).c_str());
        return false;
    }
    add_entry(queue, {time_now(), std::string(command), std::string(data)});
    if (!write_last_entry(hid, queue)) {
        queue.bytes -= data.size();
        queue.entries.pop_back();
        return false;
    }
    hosts_must_tell_process(hid, queue);
    return true;
}

void hosts_must_tell_init() {
    queues.clear();
    current_request_id = 1;
    for (const hosts& host : hosts_list()) queue_of(host.hid);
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
