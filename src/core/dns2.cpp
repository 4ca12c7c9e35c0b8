// A program is asked "<number> <name>\n" and answers each line, in order, with "<number> <address>\n". So a name whose
// name server says nothing holds up all that are asked after it, and callers get programs of their own.
#include "core/dns2.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <cstring>
#include <deque>
#include <memory>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/lib_path.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/byte_queue.h"
#include "core/chan_share.h"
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
    std::shared_ptr<chan_caller> caller;
};

struct lookup_program {
    spawned process;
    byte_queue answers;
    std::deque<lookup> open_requests;  // one that timed out stays until its answer comes
};

struct cached_answer {
    std::string name, address;
    time_t expiry;
};

std::string program_path;   // empty before the start and after the end
bool start_failed = false;  // and was reported
// The first always runs, for what nobody has caused, such as mail to the relay. The others start when callers need
// them.
std::array<lookup_program, 5> programs;
int last_number = 1;

std::vector<cached_answer> cache;
size_t last_replaced = 0;

void start(lookup_program& program) {
    std::string error;
    if (access(program_path.c_str(), X_OK) != 0) {
        error = strerror(errno);
    } else {
        program.process = lib_spawn_words({program_path});
        imsg("gethostbyname_start(%s)=%d\n", program_path.c_str(), program.process.pid);
        error = program.process.error;
    }
    if (!program.process && !start_failed) emsg("Could not spawn [%s] %.500s\n", program_path.c_str(), error.c_str());
    start_failed = !program.process;
}

void forget(lookup_program& program) {
    fd_watch_remove(program.process.from_child);
    spawn_close(program.process.from_child);
    program.process = {};
    program.answers.clear();
}

// The callback may ask for further names.
void tell(lookup& request, const std::string& address) {
    if (auto callback = std::exchange(request.callback, nullptr)) callback(request.caller_id, request.name, address);
}

void take_answer(std::deque<lookup>& open_requests, std::string_view line) {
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
bool read_answers(lookup_program& program) {
    int waiting = spawn_nready(program.process.from_child);
    if (waiting <= 0) return waiting == 0;

    std::string bytes(waiting, '\0');
    bytes.resize(std::max<ssize_t>(spawn_read(program.process.from_child, bytes.data(), bytes.size()), 0));
    program.answers.append(bytes);
    while (size_t length = program.answers.length_through("\n")) {
        std::string line(program.answers.view().substr(0, length));
        program.answers.drop(length);
        take_answer(program.open_requests, line);
    }
    return true;
}

void fail_overdue(std::deque<lookup>& open_requests) {
    time_t now = time_now();
    for (size_t i = 0; i < open_requests.size() && open_requests[i].deadline <= now; i++) {
        if (open_requests[i].callback) dmsg("timeout [%s]", open_requests[i].name.c_str());
        tell(open_requests[i], "");
    }
}

void poll(lookup_program& program) {
    if (program.process && !read_answers(program)) {
        wmsg("The lookup program %s has ended", program_path.c_str());
        forget(program);
        for (lookup& request : std::exchange(program.open_requests, {})) tell(request, "");
    }
    fail_overdue(program.open_requests);
    if (program.open_requests.empty()) fd_watch_remove(program.process.from_child);
}

size_t count_open() {
    return std::accumulate(programs.begin(), programs.end(), size_t{0},
                           [](size_t sum, const lookup_program& each) { return sum + each.open_requests.size(); });
}

size_t count_open(const lookup_program& program, const std::shared_ptr<chan_caller>& caller) {
    return std::ranges::count(program.open_requests, caller, &lookup::caller);
}

// The one that has his other requests, or else fewest of others.
lookup_program& program_for(const std::shared_ptr<chan_caller>& caller) {
    if (!caller) return programs.front();
    const std::span theirs = std::span(programs).subspan(1);
    const auto his = std::ranges::find_if(theirs, [&](const auto& each) { return count_open(each, caller) > 0; });
    if (his != theirs.end()) return *his;
    return *std::ranges::min_element(theirs, {}, [](const auto& each) { return each.open_requests.size(); });
}

// A caller has half of what the others leave, so that the next one finds room.
bool has_room(const lookup_program& program, const std::shared_ptr<chan_caller>& caller) {
    const size_t open = count_open();
    if (!caller || open >= most_open_requests) return open < most_open_requests;
    const size_t his = count_open(program, caller);
    return his < (most_open_requests - (open - his)) / 2;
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
    start(programs.front());
}

void gethostbyname_free() {
    for (lookup_program& each : programs) each.open_requests.clear();
    program_path.clear();
    gethostbyname_kill_process();
}

void gethostbyname_kill_process() {
    for (lookup_program& each : programs) {
        if (each.process) spawn_kill(each.process.pid);
        forget(each);
    }
}

bool gethostbyname_non_blocking(int id, std::string_view name, lookup_callback callback) {
    std::string asked(name.substr(0, longest_name));
    if (!is_host_name(asked)) return false;
    std::shared_ptr<chan_caller> caller = chan_payer();
    lookup_program& program = program_for(caller);
    dmsg("gethostbyname_non_blocking(%d,%s). Num=%d", id, asked.c_str(), static_cast<int>(count_open()));
    if (!has_room(program, caller)) return false;
    if (!program.process && caller && !program_path.empty()) start(program);

    last_number = last_number % INT_MAX + 1;
    std::string line = str_format("%d %s\n", last_number, asked.c_str());
    spawned& process = program.process;
    if (!process || spawn_write(process.to_child, line) != std::ssize(line)) return false;

    program.open_requests.push_back(
        {id, last_number, time_now() + answer_wait_s, std::move(asked), std::move(callback), std::move(caller)});
    // No channel owns the pipe: it only ends the loop's wait, after which we are polled.
    if (process.from_child < fd_watch_limit) fd_watch_set(process.from_child, 0);
    return true;
}

void gethostbyname_poll(bool each_second) {
    for (lookup_program& each : programs)
        if (each_second || !each.open_requests.empty()) poll(each);
    if (!programs.front().process && each_second && !program_path.empty()) start(programs.front());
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
