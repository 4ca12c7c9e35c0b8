// chan_share.h: what each address that calls us takes from all others: the loop's time, memory for what it sends or
// does not read, and places. The loop serves whoever has taken least (chan_loop.h). Who takes too much waits, and loses
// connections that are of no use to him.
//
// What somebody makes us do is his too. While his request runs, so does a charge to his account, and every connection
// that we open meanwhile takes one of his places. Who puts such work off keeps the account (chan_payer) and charges it
// when the time comes. What nobody has caused, such as links between servers, queues and timed jobs, is nobody's.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

struct chan;

struct chan_caller {
    double used_ms = 0;       // of the loop's time; halved every second
    int waiting = 0;          // of his connections, for their turn
    size_t unread_bytes = 0;  // in the output of all his connections
};

std::shared_ptr<chan_caller> chan_caller_at(const std::string& address);
std::shared_ptr<chan_caller> chan_caller_at(uint32_t address);       // in network order
void chan_set_caller(chan& c, std::shared_ptr<chan_caller> caller);  // null: nobody's

// A proxy on this machine sends the requests of many over the connections that it keeps. From a request's head until
// its answer has gone, its connection is the visitor's whom that names (visitor.h). Then it is the proxy's again.
void chan_lend_to_visitor(chan& c);  // when a head has come
void chan_give_back_to_proxy(chan& c);
bool chan_is_shared(const chan& c);  // the request comes from another proxy, whose visitors have one account

// While it lives, the time goes to that account, and so does what is opened. What a charge within it takes is not
// counted twice.
class chan_charge {
public:
    explicit chan_charge(std::shared_ptr<chan_caller> caller);  // null: nobody pays
    explicit chan_charge(const chan* c);                        // the channel's caller, if there is one
    chan_charge(const chan_charge&) = delete;
    ~chan_charge();

private:
    std::shared_ptr<chan_caller> caller_;
    const chan_charge* around_;
    double start_ms_, charged_before_ms_;

    friend std::shared_ptr<chan_caller> chan_payer();
};
std::shared_ptr<chan_caller> chan_payer();  // of the innermost charge that runs

void chan_count_output(chan& c);  // after every change of c.output
void chan_drop_output(chan& c);   // which will not go any more
// After bytes have come. When the requests and texts that have not come to their end take more than this room, some of
// the address that has most are ended: those that have stopped, then those of which the least has come.
void chan_count_input(size_t count);
size_t chan_unfinished_room();  // a quarter of the machine's memory, or 256 MB if that is more
// True while all together have left too much unread, and this one's address a good part of it: until it reads, it is
// sent nothing new.
bool chan_must_read_first(const chan_caller& caller);
bool chan_must_read_first(const chan& c);
bool chan_is_deaf(const chan& c);  // and this connection has taken nothing for some seconds

// Of connections that take all places of some kind, the one that goes for a newcomer, who may be null: of the address
// that has most, the longest silent one that a browser only keeps, or else of all. Null when nobody has two.
chan* chan_to_give_up(std::span<chan* const> among, const chan_caller* newcomer);
// Frees such ones while more places are taken than that.
void chan_make_room(int places, const chan_caller* newcomer);

void chan_share_idle();  // once a second: forgets old use, and ends connections when too much is unread
