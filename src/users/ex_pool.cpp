#include "users/ex_pool.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <thread>
#include <utility>

#include "base/emsg.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/fd_watch.h"
#include "core/ini.h"
#include "core/lib_active.h"
#include "core/lib_crash.h"

namespace {

constexpr size_t max_command_chars = 200, max_request_chars = 4999, max_reply_chars = 4700;
constexpr size_t max_unfinished_chars = 9999;  // a longer line is no reply: its request runs out of time
constexpr size_t pipe_bytes = 65536;
constexpr int exit_wait_ms = 100;

struct auth_process {
    spawned child;
    bool busy = false;           // until a line that begins with +OK or -ERR
    std::optional<int> request;  // until any line
    time_t deadline = 0;
    std::string shown;  // the last request
    std::string unfinished;
};

std::string spawn_cmd;
std::vector<auth_process> processes;
std::vector<ex_reply> replies;

int slot_of(const auth_process& process) {
    return static_cast<int>(&process - processes.data());
}

bool is_verdict(std::string_view line) {
    return line.starts_with("+OK") || line.starts_with("-ERR");
}

// No channel owns the pipe: it only ends the loop's wait, after which we are polled.
void set_busy(auth_process& process, bool busy) {
    process.busy = busy;
    const int fd = process.child.from_child;
    if (busy && fd >= 0 && fd < fd_watch_limit)
        fd_watch_set(fd, 0);
    else
        fd_watch_remove(fd);
}

void answer(auth_process& process, std::string_view line) {
    if (const auto number = std::exchange(process.request, std::nullopt))
        replies.push_back({*number, std::string(utf8_cut(str_until(line, "\r"), max_reply_chars))});
}

// What is waiting in a pipe, perhaps ""; nothing when no more can come.
std::optional<std::string> read_waiting(int fd) {
    const int waiting = spawn_nready(fd);
    if (waiting < 0) return std::nullopt;
    std::string bytes(std::min<size_t>(waiting, pipe_bytes), '\0');
    const ssize_t count = waiting > 0 ? spawn_read(fd, bytes.data(), bytes.size()) : 0;
    if (count < 0) return std::nullopt;
    bytes.resize(count);
    return bytes;
}

void ex_spawn(auth_process& process) {
    process = {.child = lib_spawn_noenv(spawn_cmd)};
    imsg("Spawning h=%d (%.500s)\n", process.child.pid, spawn_cmd.c_str());
    if (!process.child) emsg("Could not spawn %.500s\n", process.child.error.c_str());
}

void stop(auth_process& process) {
    set_busy(process, false);
    if (process.child) spawn_kill(process.child.pid);
}

// The slot counts as idle even when no new process can be started: the next request fails, and tries again.
void ex_reset(auth_process& process) {
    emsg("Restarting authentication process instance %d. [%s]\n", slot_of(process), spawn_cmd.c_str());
    answer(process, ex_failure_reply);
    stop(process);
    ex_spawn(process);
}

// They say why it went: a program that cannot be executed at all has only this output.
void log_last_words(const auth_process& process, const std::string& words) {
    if (words.empty()) return;
    emsg("Authenciation read %d=%d [%s]\n", slot_of(process), static_cast<int>(words.size()),
         words.starts_with("lib_spawn: ") ? words.c_str() : ex_auth_mask_reply(words).c_str());
}

void ex_do_cmd(auth_process& process, int number, std::string_view line, std::string_view shown) {
    // A surplus "+OK ann" must not answer the next one who claims to be ann.
    const std::string stale = read_waiting(process.child.from_child).value_or("");
    process.unfinished.clear();

    const std::string text = std::string(utf8_cut(str_until(line, "\r\n"), max_request_chars)) + "\n";
    const std::string previous = std::exchange(process.shown, shown);
    imsg("Sending command [%d] %.500s\n", slot_of(process), process.shown.c_str());
    process.request = number;
    process.deadline = time_now() + ini_get_time(setting::authent_process_timeout);
    if (spawn_write(process.child.to_child, text) == std::ssize(text)) return set_busy(process, true);

    emsg("Failed to write data to authentication process %d. It probably died. (%s) (previous [%s])\n",
         slot_of(process), process.shown.c_str(), previous.empty() ? "XNULL" : previous.c_str());
    log_last_words(process, stale);
    ex_reset(process);
}

void ex_read(auth_process& process) {
    read_waiting(process.child.from_child_err);  // unread, it would fill its pipe and stop the program
    const std::optional<std::string> bytes = read_waiting(process.child.from_child);
    if (!bytes) {
        emsg("Authentication process %d ended without a result (sent [%s])\n", slot_of(process), process.shown.c_str());
        log_last_words(process, process.unfinished);
        return ex_reset(process);
    }
    if (process.unfinished.size() > max_unfinished_chars) return;

    process.unfinished += *bytes;
    std::string_view rest = process.unfinished;
    while (const text_piece line = get_line_lf(rest)) {
        answer(process, *line);
        if (is_verdict(*line)) set_busy(process, false);
    }
    process.unfinished.erase(0, process.unfinished.size() - rest.size());
}

// The word of that number, counted from 0, begins here; at the end when there are not so many.
size_t word_start(std::string_view line, int number) {
    size_t at = 0;
    for (; number > 0 && at < line.size(); number--) at += lib_first_pos_in(line.substr(at), " ") + 1;
    return std::min(at, line.size());
}

const dies_with_us programs{ex_kill_all};

}  // namespace

void ex_init(int count, std::string_view command) {
    spawn_cmd = utf8_cut(command, max_command_chars);
    processes.resize(std::clamp(count, 0, ex_max_processes));
    for (auth_process& process : processes) ex_spawn(process);
}

int ex_n() {
    return static_cast<int>(processes.size());
}

void ex_shutdown() {
    for (const auth_process& process : processes)
        if (spawn_write(process.child.to_child, "exit\n") < 0)
            emsg("Failed to write to authentication process %d to shut it down. It probably died\n", slot_of(process));

    const auto is_running = [](const auth_process& process) { return spawn_isalive(process.child.pid); };
    const int64_t limit_ms = lib_milli_time() + exit_wait_ms;
    while (std::ranges::any_of(processes, is_running) && lib_milli_time() < limit_ms)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));

    for (auth_process& process : processes) stop(process);
    processes.clear();
    replies.clear();
}

void ex_kill_all() {
    for (const auth_process& process : processes)
        if (process.child) spawn_kill(process.child.pid);
}

bool ex_cmd2(int number, std::string_view line, std::string_view shown) {
    const auto idle = std::ranges::find(processes, false, &auth_process::busy);
    if (idle == processes.end()) return false;
    ex_do_cmd(*idle, number, line, shown);
    return true;
}

std::vector<ex_reply> ex_poll() {
    for (auth_process& process : processes) {
        if (process.busy) ex_read(process);
        if (!process.busy || time_now() <= process.deadline) continue;
        emsg("External auth poll timeout %d. The external authentication process did not return a result within %d "
             "seconds (sent [%s])\n",
             slot_of(process), ini_get_time(setting::authent_process_timeout), process.shown.c_str());
        ex_reset(process);
    }
    return std::exchange(replies, {});
}

bool ex_busy() {
    return !replies.empty() || std::ranges::any_of(processes, &auth_process::busy);
}

std::string ex_auth_remove_password(std::string_view request) {
    std::string masked(request);
    const size_t begin = word_start(request, 2);
    const std::string_view word = str_until(request.substr(begin), " \r\n");
    if (word != "(NULL)") masked.replace(begin, word.size(), word.size(), '*');
    return masked;
}

// The fourth word of a verdict may be a secret; the third of anything else, which may be the request given back.
std::string ex_auth_mask_reply(std::string_view reply) {
    const std::string_view kept = reply.substr(0, word_start(str_until(reply, "\r\n"), is_verdict(reply) ? 3 : 2));
    return std::string(kept) + (kept.size() < reply.size() ? "***" : "");
}
