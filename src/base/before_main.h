// before_main.h: how a file hands its callbacks to a folder below it: a line in its unnamed namespace, which runs
// before main begins. What it sets must be constant-initialised, for no order between files is promised.
//
//     const before_main callbacks{[] { chan_upper.on_wait_over = fail_waiting_request; }};
#pragma once

struct before_main {
    explicit before_main(void (*set)()) { set(); }
};
