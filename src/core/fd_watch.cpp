/*
 * Keeps every watched descriptor either in the sets for select or in an epoll set, and turns what
 * both report into one list of events. fd_watch_set always starts a descriptor in the select sets;
 * fd_watch_wait then moves it to epoll after enough quiet passes and back on its first news. The
 * tables below are shared by all functions and have no lock, so the calls must not overlap.
 */
#include "core/fd_watch.h"

#include <fcntl.h>
#include <sys/epoll.h>
#include <sys/select.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <vector>

#include "base/emsg.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/lib_active.h"

namespace {

// FD_SET with a number of FD_SETSIZE or more would write outside the set.
static_assert(fd_watch_limit <= FD_SETSIZE);

// Parking a descriptor and fetching it back cost about as much as this many looks by select.
constexpr int quiet_passes_before_parking = 32;

// Must agree with the sets, `selected` and the epoll set, so it changes only together with them,
// in select_add, take_out and park.
enum class place { nowhere, selected, parked };

struct watch {
    place where = place::nowhere;
    int owner = 0;
    fd_interest interest;
    int quiet_passes = 0;
    size_t position = 0;  // in `selected`
};

struct fd_sets {
    fd_set read, write, except;
};

std::array<watch, fd_watch_limit> watches;
// The lasting copy. select overwrites what it is given, so fd_watch_wait hands it a copy.
fd_sets sets;
std::vector<int> selected;  // the descriptors in the sets, in no order
int parking_fd = -1;        // the epoll set; it is in the read set itself
std::vector<fd_event> events;

// The descriptor must be nowhere when this is called, or `selected` would list it twice; the
// callers run take_out first.
void select_add(int fd) {
    watch& w = watches[fd];
    w.where = place::selected;
    w.quiet_passes = 0;
    w.position = selected.size();
    selected.push_back(fd);
    FD_SET(fd, &sets.except);
    if (w.interest.reading) FD_SET(fd, &sets.read);
    if (w.interest.writing) FD_SET(fd, &sets.write);
}

void take_out(int fd) {
    watch& w = watches[fd];
    if (w.where == place::parked) epoll_ctl(parking_fd, EPOLL_CTL_DEL, fd, nullptr);
    if (w.where == place::selected) {
        // The last entry fills the gap, so removal needs no search or shifting. Taking 7 out of
        // {4, 7, 9} leaves {4, 9}, and the position of 9 becomes 1.
        selected[w.position] = selected.back();
        watches[selected.back()].position = w.position;
        selected.pop_back();
        FD_CLR(fd, &sets.read);
        FD_CLR(fd, &sets.write);
        FD_CLR(fd, &sets.except);
    }
    w.where = place::nowhere;
}

bool open_parking() {
    if (parking_fd >= 0) return true;
    parking_fd = epoll_create1(EPOLL_CLOEXEC);
    // The epoll descriptor has to fit into the read set like any other. It is not put into
    // `selected`, so it is never parked or reported itself.
    if (parking_fd >= fd_watch_limit) {
        close(parking_fd);
        parking_fd = -1;
    }
    if (parking_fd >= 0) FD_SET(parking_fd, &sets.read);
    return parking_fd >= 0;
}

// A descriptor that cannot be parked stays with select, which is slower but as good.
void park(int fd) {
    watch& w = watches[fd];
    // Reset even if parking fails, so that the next attempt comes after another 32 quiet passes
    // and not on every one.
    w.quiet_passes = 0;
    // Without EPOLLET, epoll reports a state and not a change, so data that arrives between select
    // and this move still shows up.
    epoll_event wanted{.events = EPOLLPRI, .data = {.fd = fd}};
    if (w.interest.reading) wanted.events |= EPOLLIN;
    if (w.interest.writing) wanted.events |= EPOLLOUT;
    // Joins epoll before it leaves select; on failure it is still watched where it was.
    if (!open_parking() || epoll_ctl(parking_fd, EPOLL_CTL_ADD, fd, &wanted) != 0) return;
    take_out(fd);
    w.where = place::parked;
}

void collect_selected(const fd_sets& ready) {
    // From the back, since parking moves the last descriptor into the gap.
    for (size_t i = selected.size(); i-- > 0;) {
        int fd = selected[i];
        watch& w = watches[fd];
        fd_event event{fd, w.owner, bool(FD_ISSET(fd, &ready.read)), bool(FD_ISSET(fd, &ready.write)),
                       bool(FD_ISSET(fd, &ready.except))};
        if (event.readable || event.writable || event.broken) {
            events.push_back(event);
            w.quiet_passes = 0;
        } else if (++w.quiet_passes >= quiet_passes_before_parking) {
            park(fd);
        }
    }
}

void collect_parked() {
    static std::array<epoll_event, fd_watch_limit> woken;
    // Does not wait, since select has already told that there is news. A failure gives -1, and the
    // loop does not run.
    int count = epoll_wait(parking_fd, woken.data(), woken.size(), 0);
    for (int i = 0; i < count; i++) {
        int fd = woken[i].data.fd;
        uint32_t news = woken[i].events;
        const watch& w = watches[fd];
        if (w.where != place::parked) continue;
        take_out(fd);
        select_add(fd);
        // epoll reports hang-ups and errors unasked. They count as readable, and errors also as
        // writable if writing was asked for, much as select shows them.
        events.push_back({fd, w.owner, (news & (EPOLLIN | EPOLLHUP | EPOLLERR)) != 0,
                          w.interest.writing && (news & (EPOLLOUT | EPOLLERR)) != 0, (news & EPOLLPRI) != 0});
    }
}

// One descriptor that was closed behind our back would make every select fail.
void collect_bad() {
    for (size_t i = selected.size(); i-- > 0;) {
        int fd = selected[i];
        // Fails for a number that is not open, without touching the descriptor otherwise.
        if (fcntl(fd, F_GETFD) >= 0) continue;
        emsg("Bad socket found %d\n", fd);
        events.push_back({.fd = fd, .owner = watches[fd].owner, .broken = true});
        take_out(fd);
    }
}

}  // namespace

void fd_watch_set(int fd, int owner, fd_interest interest) {
    // Throws for a number outside the table, negative ones included.
    watch& w = watches.at(fd);
    w.owner = owner;
    // Repeating the same interest changes only the owner: a parked descriptor stays parked and its
    // quiet count goes on.
    if (w.where != place::nowhere && w.interest == interest) return;
    take_out(fd);
    w.interest = interest;
    select_add(fd);
}

void fd_watch_remove(int fd) {
    if (fd >= 0 && fd < fd_watch_limit) take_out(fd);
}

std::span<const fd_event> fd_watch_wait(int wait_ms) {
    events.clear();
    fd_sets ready = sets;
    // 2500 ms becomes 2 seconds and 500,000 microseconds.
    timeval limit{wait_ms / 1000, wait_ms % 1000 * 1000};

    dmsg("Selecting\n");
    lib_sleep_start();
    int result = select(fd_watch_limit, &ready.read, &ready.write, &ready.except, &limit);
    // Saved at once, since the calls that follow may change errno.
    int error = errno;
    lib_sleep_end();
    dmsg("Done Selecting\n");

    // A timeout comes here too, with empty sets, and so counts as a quiet pass for every selected
    // descriptor. Only descriptors without an event are parked, so none gets two events in one
    // pass.
    if (result >= 0) {
        bool parked_news = parking_fd >= 0 && FD_ISSET(parking_fd, &ready.read);
        collect_selected(ready);
        if (parked_news) collect_parked();
    } else if (error != EINTR && !main_is_exiting() && !kalto_is_hanging()) {
        emsg("Select call failed (%d) (%d) (%s), should check for bad socket\n", result, error, strerror(error));
        collect_bad();
    }
    return events;
}
