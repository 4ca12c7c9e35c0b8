// web.h: cuts the input of an HTTP channel into requests (a head and a counted body) and hands each to the channel's
// on_request: the web layer's, the reader's of a master/slave link, or that of the outgoing request that it answers.
#pragma once

#include "core/chan.h"

void web_read(chan& c);             // the read callback of HTTP channels
void web_request_process(chan& c);  // serves every complete request in c.input, until one is parked or waits
void web_request_begin(chan& c);    // the turn of one that has waited (chan_loop.h) has come

// Ends a request that was parked, once its reply is queued and c.waiting is clear: the channel closes or goes on
// with its next request. Every way of resuming ends here. It does nothing while the request is parked again or its
// first handler is still running, and never runs the next request from inside this call.
void web_request_finish(chan& c);
