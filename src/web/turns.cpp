#include "web/turns.h"

#include <deque>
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

std::deque<job> jobs;  // the next one first

bool take_turn(const turn_work& work) {
    return work(turn{lib_milli_time() + turn_ms});
}

void put_off(job rest) {
    jobs.push_back(std::move(rest));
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
    if (jobs.empty()) return false;
    job next = std::move(jobs.front());
    jobs.pop_front();
    const chan* asker = wait_ticket_holder(next.asker);
    if (next.needs_asker && !asker) return true;
    const chan_charge charge(asker);
    if (take_turn(next.work))
        jobs.push_back(std::move(next));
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
