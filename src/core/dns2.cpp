// The program is asked "<number> <name>\n" and answers each line, in order, with "<number> <address>\n".
#include "core/dns2.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <deque>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/lib_path.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/byte_queue.h"
#include "core/fd_watch.h"
#include "core/lib_crash.h"

namespace {

constexpr size_t most_open_requests = 40;
constexpr size_t longest_name = 200;
constexpr int answer_wait_s = 10;
constexpr size_t cache_size = 100;
constexpr int address_lifetime_s = 1800;
constexpr int failure_lifetime_s = 60;

struct lookup {
    int caller_id;
    int number;
    time_t deadline;
    std::string name;
    lookup_callback callback;  // empty once it has been called
};

struct cached_answer {
    std::string name, address;
    time_t expiry;
};

std::string program_path;  // empty before the start and after the end
spawned program;
bool start_failed = false;  // and was reported
byte_queue answers;
std::deque<lookup> open_requests;  // one that timed out stays until its answer comes
int last_number = 1;

std::vector<cached_answer> cache;
size_t last_replaced = 0;

void gethostbyname_start() {
    std::string error;
    if (access(program_path.c_str(), X_OK) != 0) {
        error = strerror(errno);
    } else {
        program = lib_spawn_words({program_path});
        imsg("gethostbyname_start(%s)=%d\n", program_path.c_str(), program.pid);
        error = program.error;
    }
    if (!program && !start_failed) emsg("Could not spawn [%s] %.500s\n", program_path.c_str(), error.c_str());
    start_failed = !program;
}

void forget_program() {
    fd_watch_remove(program.from_child);
    spawn_close(program.from_child);
    program = {};
    answers.clear();
}

// The callback may ask for further names.
void tell(lookup& request, const std::string& address) {
    if (auto callback = std::exchange(request.callback, nullptr)) callback(request.caller_id, request.name, address);
}

void take_answer(std::string_view line) {
    text_halves answer = str_cut(str_trim_right(line, "\r\n"), ' ');
    if (!answer.found) return dmsg("no space\n");
    if (open_requests.empty()) return dmsg("no gh_queue\n");
    if (str_to_int(answer.before) != open_requests.front().number) return;

    lookup request = std::move(open_requests.front());
    open_requests.pop_front();
    std::string address(answer.after);
    gethostbyname_cache_result(request.name, address);
    tell(request, address);
}

// False when the program has gone.
bool read_answers() {
    int waiting = spawn_nready(program.from_child);
    if (waiting <= 0) return waiting == 0;

    std::string bytes(waiting, '\0');
    bytes.resize(std::max<ssize_t>(spawn_read(program.from_child, bytes.data(), bytes.size()), 0));
    answers.append(bytes);
    while (size_t length = answers.length_through("\n")) {
        std::string line(answers.view().substr(0, length));
        answers.drop(length);
        take_answer(line);
    }
    return true;
}

void fail_overdue_requests() {
    time_t now = time_now();
    for (size_t i = 0; i < open_requests.size() && open_requests[i].deadline <= now; i++) {
        if (open_requests[i].callback) dmsg("timeout [%s]", open_requests[i].name.c_str());
        tell(open_requests[i], "");
    }
}

// A blank or a line end would let a name pose as a second request, or as the order to stop.
bool is_host_name(std::string_view name) {
    bool plain = std::ranges::all_of(name, [](unsigned char byte) { return byte > ' ' && byte != 127; });
    return plain && !name.empty() && name != "exit" && name != "quit";
}

const dies_with_us lookups{gethostbyname_kill_process};

}  // namespace

void gethostbyname_init() {
    program_path = file_root("parlevodns");
    start_failed = false;
    gethostbyname_start();
}

void gethostbyname_free() {
    open_requests.clear();
    program_path.clear();
    gethostbyname_kill_process();
}

void gethostbyname_kill_process() {
    if (program) spawn_kill(program.pid);
    forget_program();
}

bool gethostbyname_non_blocking(int id, std::string_view name, lookup_callback callback) {
    std::string asked(name.substr(0, longest_name));
    if (!is_host_name(asked)) return false;
    dmsg("gethostbyname_non_blocking(%d,%s). Num=%d", id, asked.c_str(), static_cast<int>(open_requests.size()));
    if (open_requests.size() >= most_open_requests) return false;

    last_number = last_number % INT_MAX + 1;
    std::string line = str_format("%d %s\n", last_number, asked.c_str());
    if (!program || spawn_write(program.to_child, line) != std::ssize(line)) return false;

    open_requests.push_back({id, last_number, time_now() + answer_wait_s, std::move(asked), std::move(callback)});
    // No channel owns the pipe: it only ends the loop's wait, after which we are polled.
    if (program.from_child < fd_watch_limit) fd_watch_set(program.from_child, 0);
    return true;
}

void gethostbyname_poll(bool each_second) {
    if (open_requests.empty() && !each_second) return;
    if (program && !read_answers()) {
        wmsg("The lookup program %s has ended", program_path.c_str());
        forget_program();
        for (lookup& request : std::exchange(open_requests, {})) tell(request, "");
    }
    fail_overdue_requests();
    if (open_requests.empty()) fd_watch_remove(program.from_child);
    if (!program && each_second && !program_path.empty()) gethostbyname_start();
}

std::optional<std::string> gethostbyname_non_blocking_cache_lookup(std::string_view name) {
    auto found = std::ranges::find(cache, name, &cached_answer::name);
    if (found == cache.end()) return std::nullopt;
    dmsg("cache result found [%s] [%s]\n", found->name.c_str(), found->address.c_str());
    return found->address;
}

void gethostbyname_cache_result(const std::string& name, const std::string& address) {
    imsg("caching result [%s] [%s]\n", name.c_str(), address.c_str());
    cached_answer answer{name, address, time_now() + (address.empty() ? failure_lifetime_s : address_lifetime_s)};
    if (cache.size() < cache_size) return cache.push_back(std::move(answer));
    last_replaced = (last_replaced + 1) % cache_size;
    cache[last_replaced] = std::move(answer);
}

void gethostbyname_cache_free_expired() {
    std::erase_if(cache, [now = time_now()](const cached_answer& answer) { return answer.expiry <= now; });
}

void gethostbyname_cache_free_all() {
    cache.clear();
}
