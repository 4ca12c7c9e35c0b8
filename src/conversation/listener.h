// listener.h: pushing to a desktop client that listens to a room or a talk.
//
// A push never waits, and never calls back into rooms or talks. A client that has stopped reading loses its
// connection; he leaves what he was listening to a moment later, when the loop frees it.
#pragma once

#include <string>

struct chan;

void listener_push(chan& c, const std::string& lines);
