// fd_watch.h: the main loop's one select call and the descriptor sets behind it.
//
// select costs the kernel something for every descriptor in its sets, ready or not. So a descriptor that has been
// quiet for a while is parked: it moves into an epoll set, whose single descriptor stands in for all parked ones, and
// it moves back when it has news. Short connections never get that far, and idle ones cost a pass nothing.
#pragma once

#include <span>

constexpr int fd_watch_limit = 1024;  // descriptors must be below this

struct fd_event {
    int fd;
    int owner;
    bool readable, writable;
    bool broken;  // an exceptional condition, or the descriptor is not open
};

struct fd_interest {
    bool reading = true;
    bool writing = false;

    bool operator==(const fd_interest&) const = default;
};

// Watches for exceptions and what else is asked for. Call it again to change that.
void fd_watch_set(int fd, int owner, fd_interest interest = {});
void fd_watch_remove(int fd);  // before the descriptor is closed; any number may be passed

// Waits until something is ready, the time is over or a signal comes. The events last until the next call.
std::span<const fd_event> fd_watch_wait(int wait_ms);
