/*
 * Keeps marked lines in a ring: said_already looks there for the current request's line, and
 * said_remember puts it in.
 */
#include "conversation/said_once.h"

#include <algorithm>
#include <array>

#include "web/form.h"
#include "web/request.h"

namespace {

struct marked_line {
    int hid, uid, mark;
    bool operator==(const marked_line&) const = default;
};

std::array<marked_line, 10'000> latest;
size_t next_place = 0;

marked_line current_line() {
    return {cur.user.hid, cur.user.uid, form_find_int("mark")};
}

}  // namespace

bool said_already() {
    const marked_line line = current_line();
    return line.mark != 0 && std::ranges::count(latest, line) > 0;
}

void said_remember() {
    const marked_line line = current_line();
    // Once all places are taken, the oldest mark gives way: 10,000 % 10,000 is 0.
    if (line.mark != 0) latest[next_place++ % latest.size()] = line;
}
