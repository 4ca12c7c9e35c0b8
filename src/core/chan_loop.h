// chan_loop.h: one pass over the channels: waits for their sockets and calls their callbacks.
//
// A pass looks only at channels that are ready or due. A channel is due when it has work that needs no waiting: fresh
// output, which the socket nearly always takes, or input that select cannot see. So a request is accepted, read,
// answered and shut down in one pass.
//
// Nobody may hold up the others, whatever he asks for. So a complete HTTP request waits for its turn when connections
// of other addresses are ready too. It goes to the address that has taken least of late (chan_share.h). It nearly
// always comes in the same pass, but after a long request only in the next, when those who came meanwhile are in line
// too. Answers to our own requests, links between servers and pushes never wait there.
//
// Input takes turns in the same way, whatever the protocol, once the few milliseconds of a pass are over: what has not
// been read yet, and the backlog of a callback that has stopped at the end of its share. Those who greet us over SSL
// always do, since an answer to them costs a millisecond. Nothing is read for a connection that waits for its turn.
#pragma once

#include "core/chan.h"

bool tcp_waitchans(int wait_ms);  // true when a socket was ready

// For the rest of the channel layer, which says here when a channel's needs have changed.
void chan_watch(const chan& c);  // its socket, or whether it waits for room to write
void chan_make_due(chan& c);     // it has fresh output
void chan_read_again(chan& c);   // its read callback is to run without waiting for the socket

bool chan_share_is_over();         // of the callback that runs
bool chan_request_waits(chan& c);  // its complete request: then web_request_begin (web.h) is called in its turn
void chan_go_on_in_turn(chan& c);  // c.input is a backlog until the read callback, called again, takes that mark off
