// chan_share.h: what each address that calls us takes from all others: the loop's time, memory for replies that it does
// not read, and places. The loop serves whoever has taken least (chan_loop.h). Who takes too much waits, and loses
// connections that are of no use to him.
//
// Only accepted connections are counted, and links between servers are not.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

struct chan;

struct chan_caller {
    double used_ms = 0;       // of the loop's time; halved every second
    int waiting = 0;          // of his connections, for their turn
    size_t unread_bytes = 0;  // in the output of all his connections
};

std::shared_ptr<chan_caller> chan_caller_at(uint32_t address);
void chan_set_caller(chan& c, std::shared_ptr<chan_caller> caller);  // null: nobody's

// While it lives, the time goes to the account of the channel's caller. What a charge within it takes is not counted
// twice.
class chan_charge {
public:
    explicit chan_charge(const chan* c);  // null: nobody pays
    chan_charge(const chan_charge&) = delete;
    ~chan_charge();

private:
    std::shared_ptr<chan_caller> caller_;
    double start_ms_, charged_before_ms_;
};

void chan_count_output(chan& c);  // after every change of c.output
void chan_drop_output(chan& c);   // which will not go any more
// True while all together have left too much unread, and this one's address a good part of it: until it reads, it is
// sent nothing new.
bool chan_must_read_first(const chan_caller& caller);
bool chan_must_read_first(const chan& c);

// When all places are taken: the address with most connections gives up its longest silent one.
void chan_make_room(const chan_caller& newcomer);

void chan_share_idle();  // once a second: forgets old use, and ends deaf connections when too much is unread
