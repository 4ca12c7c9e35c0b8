// turns.h: work that grows with a mailbox or with the number of users, done in turns of a few milliseconds between
// the other requests. Its first turn is at once, so that small work is over before anybody has had to wait.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "core/lib_active.h"

struct chan;

struct turn {
    int64_t end_ms = INT64_MAX;  // by lib_milli_time; turn() has no end

    bool is_over() const;
};

// Does some of the work, even in a turn that is over. False when none is left. Only in its first turn is there a
// current request.
using turn_work = std::function<bool(const turn&)>;

// The same for each of some items.
template <typename Item, typename Do>
turn_work turns_for_each(std::vector<Item> items, Do do_one) {
    return [items = std::move(items), do_one = std::move(do_one), done = size_t(0)](const turn& now) mutable {
        while (done < items.size()) {
            do_one(items[done++]);
            if (now.is_over()) break;
        }
        return done < items.size();
    };
}

void turns_begin(turn_work work);
bool turns_continue();  // the background job: one turn; false when no work is waiting

// ---- For a handler. `done` writes the reply. When more than one turn is needed the request is parked, and its
// variables are gone by then.

// Given up when the connection closes, and after a minute; the answer is then that it took too long.
void cmd_search_in_turns(chan& c, turn_work work, std::function<void()> done);
// Goes on to its end, whether or not anybody is left to be told.
void cmd_change_in_turns(chan& c, turn_work work, std::function<void()> done);
