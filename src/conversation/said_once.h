// said_once.h: a browser that gets no answer to a line cannot know whether it has been said. So it gives each line a
// mark (a number, the field "mark"), and the same one when it tries again: then the line is not said twice.
#pragma once

struct chan;

bool said_already(const chan& c);   // it was among the last lines of this session
void said_remember(const chan& c);  // only once it is stored: a refused line may be tried again
