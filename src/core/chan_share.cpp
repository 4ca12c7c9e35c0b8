#include "core/chan_share.h"

#include <arpa/inet.h>
#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <ranges>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe_file.h"
#include "core/chan.h"
#include "core/tcplib.h"
#include "core/visitor.h"

namespace {

constexpr size_t most_unread_bytes = 64 * 1024 * 1024;           // by everybody
constexpr size_t too_many_unread_bytes = 4 * most_unread_bytes;  // then slow readers lose their replies too
constexpr size_t caller_unread_bytes = 64 * 1024;                // by one address, once there is more than the first
constexpr size_t least_unfinished_room = 256 * 1024 * 1024;      // for what has come, from everybody
constexpr size_t least_unfinished_requests = 16;                 // if the settings allow larger ones
constexpr size_t unfinished_seen_every_bytes = least_unfinished_room / 16;
constexpr size_t least_ended_bytes = 1024 * 1024;  // to end smaller ones would cost many, and bring little
constexpr int deaf_after_s = 10;                   // a phone that changes its network pauses for some seconds
constexpr int deaf_and_in_the_way_after_s = 3;     // others of its address wait until somebody reads or goes
constexpr double forgotten_ms = 0.01;

text_map<std::shared_ptr<chan_caller>> callers;  // by address
size_t unread_bytes = 0;
size_t uncounted_bytes = 0;  // that have come since the unfinished ones were counted
double charged_ms = 0;       // to anybody, since the start
const chan_charge* innermost = nullptr;
bool memory_is_due = false;

double now_ms() {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// The socket takes megabytes by itself, so only what the peer has acknowledged tells that he reads.
void look_whether_he_reads(chan& c, time_t now) {
    const int64_t taken = c.written_bytes - tcp_unsent_bytes(c.fd);
    if (c.sending() && taken <= c.taken_bytes) return;
    c.taken_bytes = taken;
    c.taken_time = now;
}

void end_largest(std::vector<chan*> channels, size_t until_unread_bytes) {
    std::ranges::sort(channels, std::greater(), [](const chan* c) { return chan_out_size(*c); });
    for (chan* c : channels) {
        if (unread_bytes <= until_unread_bytes) return;
        imsg("Ending channel %d, which leaves %d bytes unread\n", c->id, static_cast<int>(chan_out_size(*c)));
        chan_end(*c);
    }
}

size_t input_memory(const chan& c) {
    return c.input.memory() + c.body.size() + c.gathered_bytes;
}

bool has_stopped_sending(const chan& c) {
    const bool waits_for_us = c.in_turn || c.input_backlog;
    return !waits_for_us && time_now() - c.last_read >= deaf_after_s;
}

// What does not tell its length may become as long as any.
double part_that_has_come(const chan& c) {
    const size_t length = c.head && c.head->has_length ? c.head->content_length : chan_max_in_bytes();
    return double(input_memory(c)) / double(std::max<size_t>(length, 1));
}

// In a crowd nobody would come to his end if those went first who are near it.
chan* unfinished_to_end(std::vector<chan*> his) {
    const size_t largest =
        std::ranges::max(his | std::views::transform([](const chan* c) { return input_memory(*c); }));
    std::erase_if(his, [&](const chan* c) { return input_memory(*c) < std::min(largest, least_ended_bytes); });
    return *std::ranges::min_element(
        his, {}, [](const chan* c) { return std::tuple(c->framed, !has_stopped_sending(*c), part_that_has_come(*c)); });
}

// One of the address that has most; null while all together are no more than that.
chan* too_large_unfinished(size_t most_bytes) {
    std::vector<chan*> channels = chan_getlist();
    std::erase_if(channels, [](const chan* c) { return !c->caller || !c->is_open(); });
    std::unordered_map<const chan_caller*, size_t> shares;
    size_t bytes = 0;
    for (const chan* c : channels) {
        bytes += input_memory(*c);
        shares[c->caller.get()] += input_memory(*c);
    }
    if (bytes <= most_bytes) return nullptr;
    const auto most = std::ranges::max_element(shares, {}, [](const auto& each) { return each.second; });
    std::erase_if(channels, [&](const chan* c) { return c->caller.get() != most->first; });
    return unfinished_to_end(std::move(channels));
}

// Browsers keep connections for later, and open new ones without a word. Others are missed when they go.
bool is_spare(const chan& c) {
    const bool is_browsers = c.type == chan_type::http && !c.client && !c.update_listener && c.changes.empty();
    return is_browsers && !c.head && c.input.empty() && !c.sending() && !c.on_drained;
}

// False when there is none that could go.
bool give_up_one(const chan_caller* newcomer) {
    chan* c = chan_to_give_up(chan_getlist(), newcomer);
    if (!c) return false;
    imsg("All places are taken, and channel %d gives up its own\n", c->id);
    chan_end(*c);
    chan_free(*c);
    return true;
}

}  // namespace

std::shared_ptr<chan_caller> chan_caller_at(const std::string& address) {
    std::shared_ptr<chan_caller>& caller = callers[address];
    if (!caller) caller = std::make_shared<chan_caller>();
    return caller;
}

std::shared_ptr<chan_caller> chan_caller_at(uint32_t address) {
    return chan_caller_at(lib_int_to_ip(ntohl(address)));
}

void chan_set_caller(chan& c, std::shared_ptr<chan_caller> caller) {
    if (c.caller) {
        c.caller->unread_bytes -= c.counted_bytes;
        unread_bytes -= std::exchange(c.counted_bytes, 0);
    }
    c.caller = std::move(caller);
    chan_count_output(c);
}

void chan_lend_to_visitor(chan& c) {
    if (!c.accepted || !c.caller) return;
    const std::string& address = chan_remote_ip(c);
    const std::string visitor = visitor_address(address, c.head->forwarded_for);
    if (visitor == address) return chan_give_back_to_proxy(c);
    if (!c.proxy) c.proxy = c.caller;
    chan_set_caller(c, chan_caller_at(visitor));
}

void chan_give_back_to_proxy(chan& c) {
    const std::shared_ptr<chan_caller> proxy = std::exchange(c.proxy, nullptr);
    if (proxy && c.caller) chan_set_caller(c, proxy);  // a link between servers has become nobody's
}

bool chan_is_shared(const chan& c) {
    return c.head && c.head->through_proxy && !c.proxy;
}

chan_charge::chan_charge(std::shared_ptr<chan_caller> caller)
    : caller_(std::move(caller)), around_(std::exchange(innermost, this)), start_ms_(caller_ ? now_ms() : 0),
      charged_before_ms_(charged_ms) {}

chan_charge::chan_charge(const chan* c) : chan_charge(c ? c->caller : nullptr) {}

chan_charge::~chan_charge() {
    innermost = around_;
    if (!caller_) return;
    const double took_ms = now_ms() - start_ms_ - (charged_ms - charged_before_ms_);
    caller_->used_ms += took_ms;
    charged_ms += took_ms;
}

std::shared_ptr<chan_caller> chan_payer() {
    return innermost ? innermost->caller_ : nullptr;
}

void chan_count_output(chan& c) {
    if (!c.caller) return;
    const size_t size = chan_out_size(c);
    const size_t change = size - std::exchange(c.counted_bytes, size);  // it may wrap
    c.caller->unread_bytes += change;
    unread_bytes += change;
}

void chan_drop_output(chan& c) {
    if (!c.caller) return;
    c.output.clear();
    c.output_behind.clear();
    chan_count_output(c);
}

// A container may have less than its machine.
size_t chan_unfinished_room() {
    static const size_t room = [] {
        size_t memory = size_t(sysconf(_SC_PHYS_PAGES)) * size_t(sysconf(_SC_PAGE_SIZE));
        line_reader own_limit("/sys/fs/cgroup/memory.max");
        if (const auto line = own_limit.next(); line && str_to_int64(*line) > 0)
            memory = std::min(memory, size_t(str_to_int64(*line)));
        return std::max(memory / 4, least_unfinished_room);
    }();
    return room;
}

void chan_count_input(size_t count) {
    uncounted_bytes += count;
    if (uncounted_bytes < unfinished_seen_every_bytes) return;
    uncounted_bytes = 0;
    const size_t most_bytes = std::max(chan_unfinished_room(), least_unfinished_requests * chan_max_in_bytes());
    while (chan* c = too_large_unfinished(most_bytes)) {
        imsg("Ending channel %d, which has sent %d bytes without an end\n", c->id, static_cast<int>(input_memory(*c)));
        chan_end(*c);
        memory_is_due = true;
    }
}

bool chan_must_read_first(const chan_caller& caller) {
    return unread_bytes > most_unread_bytes && caller.unread_bytes > caller_unread_bytes;
}

bool chan_must_read_first(const chan& c) {
    return c.caller && chan_must_read_first(*c.caller);
}

bool chan_is_deaf(const chan& c) {
    return chan_must_read_first(c) && time_now() - c.taken_time >= deaf_and_in_the_way_after_s;
}

chan* chan_to_give_up(std::span<chan* const> among, const chan_caller* newcomer) {
    std::unordered_map<const chan_caller*, int> places;
    for (const chan* c : among)
        if (c->caller) places[c->caller.get()]++;
    const auto fullest = std::ranges::max_element(places, {}, [](const auto& each) { return each.second; });
    if (fullest == places.end() || fullest->second < 2) return nullptr;

    // One more of his own is no reason to lose a request that he waits for.
    const bool is_his_own = fullest->first == newcomer;
    auto his = among | std::views::filter([&](const chan* c) {
                   return c->caller.get() == fullest->first && !(is_his_own && c->framed);
               });
    const auto silent = std::ranges::min_element(
        his, {}, [](const chan* c) { return std::tuple(c->framed, !is_spare(*c), c->last_activity, c->id); });
    return silent == his.end() ? nullptr : *silent;
}

void chan_make_room(int places, const chan_caller* newcomer) {
    while (chan_get_num_chans() > places && give_up_one(newcomer)) continue;
}

void chan_share_idle() {
    for (const auto& [address, caller] : callers) caller->used_ms /= 2;
    std::erase_if(callers,
                  [](const auto& each) { return each.second.use_count() == 1 && each.second->used_ms < forgotten_ms; });

    const time_t now = time_now();
    std::vector<chan*> all, deaf;
    for (chan* c : chan_getlist()) {
        if (!c->caller || c->fd < 0) continue;
        all.push_back(c);
        look_whether_he_reads(*c, now);
        const int patience_s = c->caller->waiting > 0 ? deaf_and_in_the_way_after_s : deaf_after_s;
        if (now - c->taken_time >= patience_s) deaf.push_back(c);
    }
    if (unread_bytes > most_unread_bytes) {
        memory_is_due = true;
        end_largest(std::move(deaf), most_unread_bytes / 2);
        end_largest(std::move(all), too_many_unread_bytes);
    }
    if (unread_bytes <= most_unread_bytes / 2 && std::exchange(memory_is_due, false)) malloc_trim(0);
}
