// said_once.h: a browser that gets no answer to a line cannot know whether it has been said. So it gives each line a
// mark (a number, the field "mark"), and the same one when it tries again: then the line is not said twice.
//
// Owns the marks of the site's latest 10,000 lines. Each counts for the person who said it, whatever else he has said
// since, in whichever tab, and also for a visitor from another server, who has no session here.
#pragma once

// ---- Of the current request's line

bool said_already();
void said_remember();  // only once it is stored: a refused line may be tried again
