// sent_once.h: a browser that gets no answer to a line, message or article cannot know whether it has arrived. So it
// gives each a mark (a number, the field "mark"), and the same one when it tries again: then it is not sent twice, and
// the answer is that of the first try. What brings no mark is always new.
//
// Owns the marks of what the site's users sent last. Each counts for the person who sent it, in whichever tab and also
// for a visitor from another server, who has no session here.
#pragma once

#include <functional>
#include <memory>

struct chan;

struct sent_mark {
    int hid, uid, number;
    bool operator==(const sent_mark&) const = default;
};

// Writes a reply, to the first try or to a later one.
using sent_answer = std::function<void(chan& c)>;

// Of the current request. True when it has been sent before: then it is answered. While the earlier try is still under
// way it is parked instead, and `handler` runs again.
bool sent_already(chan& c, void (*handler)(chan&));

// Answers the current request, which has been carried out, and the same way whoever tries it again. After a refusal
// this is not called, so that a later try may succeed.
void sent_reply(chan& c, const sent_answer& answer);

// ---- For what goes on after its handler has returned, perhaps with nobody left to be answered

sent_mark sent_mark_of_request();
// The current request is under way for as long as somebody holds this. Null when it has no mark.
std::shared_ptr<const sent_mark> sent_begin();
void sent_remember(const sent_mark& mark, sent_answer answer);  // once it has succeeded
