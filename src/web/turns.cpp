#include "web/turns.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <utility>

#include "core/chan.h"
#include "core/chan_share.h"
#include "core/kalto.h"
#include "core/lib_active.h"
#include "web/cmd.h"
#include "web/reply.h"

namespace {

constexpr int turn_ms = 2;
constexpr int search_timeout_s = 60;

struct job {
    turn_work work;
    wait_ticket asker = {};
    bool needs_asker = false;
};

// The jobs of one address, which has one turn among all addresses, however many they are. The next one is first.
struct job_line {
    std::shared_ptr<chan_caller> caller;  // null: nobody's
    std::deque<job> jobs;
};
std::deque<job_line> lines;  // the next one first, and none is empty

bool take_turn(const turn_work& work) {
    return work(turn{lib_milli_time() + turn_ms});
}

void put_off(job rest) {
    const std::shared_ptr<chan_caller> caller = chan_payer();
    auto line = std::ranges::find(lines, caller, &job_line::caller);
    if (line == lines.end()) line = lines.insert(line, {caller, {}});
    line->jobs.push_back(std::move(rest));
    kalto_continue_begin();
}

}  // namespace

bool turn::is_over() const {
    return end_ms != INT64_MAX && lib_milli_time() >= end_ms;
}

void turns_begin(turn_work work) {
    if (take_turn(work)) put_off({std::move(work)});
}

bool turns_continue() {
    if (lines.empty()) return false;
    job_line line = std::move(lines.front());
    lines.pop_front();
    job next = std::move(line.jobs.front());
    line.jobs.pop_front();
    const chan_charge charge(line.caller);
    if (!line.jobs.empty()) lines.push_back(std::move(line));
    if (next.needs_asker && !wait_ticket_holder(next.asker)) return true;
    if (take_turn(next.work))
        put_off(std::move(next));
    else if (wait_ticket_holder(next.asker))
        wait_command_results(next.asker.chan_id, 0, true, true, "");
    return true;
}

void cmd_search_in_turns(chan& c, turn_work work, std::function<void()> done) {
    if (!take_turn(work)) return done();
    put_off({std::move(work), wait_ticket_for(c.id), true});
    wait_park(c, search_timeout_s, 0, "", [done](const wait_answer& answer) {
        answer.ok ? done() : cmd_ok_lang(false, "The search took too long. Try again later");
    });
}

void cmd_change_in_turns(chan& c, turn_work work, std::function<void()> done) {
    if (!take_turn(work)) return done();
    put_off({std::move(work), wait_ticket_for(c.id)});
    if (c.type == chan_type::http) {
        wait_park(c, 0, 0, "", [done](const wait_answer&) { done(); });
    } else {  // it has no request to be made current again
        wait_park(c, 0, 0, "", nullptr);
        c.wait_raw_handler = [done](chan&, bool, std::string_view) { done(); };
    }
    c.wait_deadline = 0;  // none
}
